#include "core/events/events_manager.h"
#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_grid_unit.h"
#include "economy/shop_item.h"
#include "economy/shop_sell_slot.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "engine/base/log.h"
#include "engine/base/random.h"
#include "engine/base/test_mode.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/weight/weight_manager.h"
#include "run/loop/time_manager.h"
#include "run/waves/spawn_manager.h"
#include "save/save_manager.h"
#include "testing/board_numbers.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_shop.h"

#include <set>

namespace game {
namespace {

// Guns that combine, genes of every kind of link effect, and coatings.
const std::vector<std::string> kCatalogue{
    "T_Pistol",        "T_Pistol",         "T_Pistol",          "T_AK47",           "T_SapphireWall",
    "P_Spring",        "P_Scope",          "P_PoisonPowder",    "P_Connector1",     "P_Connector1",
    "P_IronThorn",     "P_ReinforcedBeam", "P_ElectronicScale", "P_DiamondCoating", "P_AlloyCoating",
    "P_GildedCoating", "P_ChromaCoating"};

// One of the player's units, on the field or in the tray.
struct Owned {
    std::string id, coating;
    std::int32_t worth = 0;
    std::vector<UnitId> parents;
    Ref<GridUnit> unit;
};
using Stock = std::map<UnitId, Owned>;

std::vector<FieldItem*> FieldUnits() {
    std::vector<FieldItem*> units;
    for (const auto& tower : SpawnManager::Instance()->TowerList())
        if (tower && !tower->IsBasement()) units.push_back(tower.Get());
    for (const auto& gene : SpawnManager::Instance()->GeneList())
        if (gene) units.push_back(gene.Get());
    return units;
}

Stock TakeStock() {
    Stock stock;
    const auto add = [&](const Component& unit, const UnitState& state, const std::string& id) {
        Owned owned{id,
                    state.GetAttachmentContentId(UnitAttachmentSlot::Coating),
                    static_cast<std::int32_t>(unit.Get<ISalable>().Reward()),
                    {},
                    unit.TryGet<GridUnit>()};
        if (const auto& lineage = state.Metadata().Lineage())
            owned.parents.assign(lineage->Parents().begin(), lineage->Parents().end());
        EXPECT_TRUE(stock.emplace(state.Id(), owned).second) << id << " is there twice";
    };
    for (const FieldItem* unit : FieldUnits()) {
        add(*unit, *unit->UnitState(), unit->ContentId());
        EXPECT_EQ(unit->Coatings()->GetExistingCoatingID(&unit->Object()),
                  stock[unit->UnitState()->Id()].coating);
    }
    for (const StorageBoxItem* item : StorageBoxController::Instance()->Items())
        add(*item, *item->UnitState(), item->ID());
    return stock;
}

// What links, coatings and weight make of the units. New ones have neither scratches nor a history.
BoardNumbers DescribeBoard() {
    BoardNumbers board = ReadBoardNumbers();
    for (auto& [unit, numbers] : board)
        for (const char* own : {"health", "armor", "mana", "price"}) numbers.erase(own);
    return board;
}

// A listener that fails once, at the n-th time that it hears of something.
class PlantedFailure : public Receiver {
public:
    enum class Site { None, LinkUpdate, Coins, Weight, Stored, Coating, Combination, Count };

    PlantedFailure(Site site, int turn) : turnsLeft_(turn) {
        const auto fail = [this](auto&&...) { Hear(); };
        if (site == Site::LinkUpdate) listening_ = LinkManager::Instance()->OnUpdateLinks.Subscribe(fail);
        if (site == Site::Coins) listening_ = CoinManager::OnUpdateCoin.Subscribe(fail);
        if (site == Site::Weight) listening_ = WeightManager::OnWeightChanged.Subscribe(fail);
        if (site == Site::Stored) listening_ = StorageBoxController::OnUnitStored.Subscribe(fail);
        if (site == Site::Coating)
            listening_ = DragonUnit().Get<TowerBase>().Coatings()->OnCoatingChanged.Subscribe(fail);
        if (site == Site::Combination)
            EventsManager::AddEventListening<EventType::T0_OnCombination>(this, &PlantedFailure::Hear);
    }
    ~PlantedFailure() {
        EventsManager::RemoveEvent<EventType::T0_OnCombination>(this, &PlantedFailure::Hear);
    }
    bool HasFailed() const { return turnsLeft_ <= 0; }

private:
    void Hear() {
        if (--turnsLeft_ == 0) ThrowInvalidOperation("planted");
    }

    int turnsLeft_;
    Subscription listening_;
};

class RandomTrading : public PlayFixture {
protected:
    static CoinManager& Coins() { return *CoinManager::Instance(); }
    static Aim Tray() { return *StorageBoxController::Instance()->Slot(); }

    void MakeMove(Random& random) {
        constexpr std::int32_t kPurse = 50;
        Coins().SetCoin(kPurse);
        StockShop(*this, {random.Pick(kCatalogue)});
        Stock before = TakeStock();
        const Ref<ShopItem> offer = ShopSlotAt(0).ShopItem();
        const Vector3 shelf = offer->Transform().Position();
        const std::int32_t price = offer->Cost();
        const UnitId offeredUnit = offer->Persistence()->LogicalId();
        const std::string offeredId = offer->ID();

        std::vector<Ref<GridUnit>> units;
        for (const auto& [id, owned] : before) units.push_back(owned.unit);
        const bool buys = units.size() < 4 || (units.size() < 11 && random.Chance(55));
        const Aim from = buys ? Aim(*offer) : Aim(*random.Pick(units));
        const bool sells = !buys && random.Chance(units.size() > 9 ? 45 : 12);
        const Aim to = sells ? Aim(*ShopController::Instance()->SellSlot())
                             : ChoosePlace(random, before, buys ? offeredId : "");
        const bool hasFailed = DropWithFailure(random, from, to);

        const bool wasBought = !offer;
        if (wasBought)
            before[offeredUnit] = {.id = offeredId};
        else
            EXPECT_LT(Distance(offer->Transform().Position().XY(), shelf.XY()), 0.1f)
                << "the offer has left its slot";
        const std::int32_t earned = AccountFor(before, TakeStock(), sells);
        EmptyTheHand();
        Coins().CreditPickupsInFlight();
        EXPECT_EQ(Coins().Coin(), kPurse - (wasBought ? price : 0) + earned);
        EXPECT_EQ(DescribeBoardFaults(), "");
        for (const Ref<GridTile>& tile : Board().gridTiles)
            EXPECT_TRUE(!tile->gridUnit || tile->gridUnit->TryGet<EntityWithData>())
                << "a tile holds what is no unit";
        EXPECT_FALSE(StorageBoxController::Instance()->HasPendingUnitTransitions());
        if (wasBought) happened.insert("bought");
        if (hasFailed) happened.insert(buys && !wasBought ? "purchase undone" : "failed");
    }

    // The same units, set down one by one on an empty board, have the same numbers.
    void ExpectEqualToANewBoard() {
        Run(2.5);
        const auto played = DescribeBoard();
        struct Placed {
            std::string id, coating;
            Vector2Int corner;
            int turns;
        };
        std::vector<Placed> plan;
        for (FieldItem* unit : FieldUnits()) {
            Vector2Int corner = Board().mapSize;
            for (const Vector2Int cell : CellsHeldBy(*unit->gridUnit)) {
                corner = {std::min(corner.x, cell.x), std::min(corner.y, cell.y)};
                Board().GetTileByGridPos(cell)->ResetGridUnit();
            }
            plan.push_back({unit->ContentId(), unit->Coatings()->GetExistingCoatingID(&unit->Object()),
                            corner, unit->gridUnit->GetRotationTimes()});
            unit->gridUnit->Destroy();
        }
        Step(2);
        for (const Placed& placed : plan) {
            GridUnit& unit = PutUnit(*this, placed.id, placed.corner, placed.turns);
            if (!placed.coating.empty())
                unit.Get<FieldItem>().Coatings()->ApplyCoating(&unit, placed.coating, false);
        }
        Step(3);
        EXPECT_EQ(DescribeDifferences(played, DescribeBoard()), "");
    }

    std::set<std::string> happened;

private:
    // Near each other, so that they link; and often onto a unit, so that they combine, coat and push.
    static Aim ChoosePlace(Random& random, const Stock& stock, const std::string& boughtId) {
        if (random.Chance(15)) return Tray();
        for (const auto& [id, owned] : stock)
            if (random.Chance(owned.id == "T_Pistol" && boughtId == owned.id ? 60 : 5)) return *owned.unit;
        const int x = random.Below(4), y = random.Below(4);
        return AimAtCell({1 + x, 2 + y});
    }

    bool DropWithFailure(Random& random, const Aim& from, const Aim& to) {
        using Site = PlantedFailure::Site;
        BeginDrag(from);
        DragTo(to);
        Site site = Site::None;
        if (random.Chance(60))
            site = random.Chance(50) ? Site::LinkUpdate
                                     : static_cast<Site>(random.Below(static_cast<int>(Site::Count)));
        const int turn = site == Site::LinkUpdate && random.Chance(50) ? 2 + random.Below(4) : 1;
        const LogCapture log;
        bool hasFailed = false;
        {
            const PlantedFailure failure(site, turn);
            Drop();
            Step(5);
            hasFailed = failure.HasFailed();
        }
        for (const LogEntry& entry : log.Entries())
            if (entry.type == LogType::Error || entry.type == LogType::Exception)
                EXPECT_TRUE(hasFailed) << entry.message;
        // A move that can't be undone stops time and pointer, to keep the checkpoint. The books must be
        // right even so.
        if (World().Clock().TimeScale() == 0) {
            TimeManager::Instance()->ResumeGame();
            GameplayInputGate::UnlockAll(SaveManager::Instance());
        }
        Run(0.2);
        return hasFailed;
    }

    // A product for which there was no room stays in the hand. Putting it away is a move of its own: in the
    // tray it may fall on a partner and combine again.
    void EmptyTheHand() {
        if (!GridUnitPlaceHolder::Instance()->HasSelectedUnit()) return;
        const Stock before = TakeStock();
        Click(Tray());
        Run(0.2);
        AccountFor(before, TakeStock(), false);
    }

    // Every unit that is gone was sold, became part of a new one or coats another. Gives what was earned.
    std::int32_t AccountFor(Stock before, const Stock& after, bool maySell) {
        std::vector<std::string> newCoatings;
        std::vector<const Owned*> products;
        for (const auto& [id, owned] : after) {
            const auto known = before.extract(id);
            if (!known) {
                products.push_back(&owned);
                continue;
            }
            EXPECT_EQ(owned.id, known.mapped().id);
            if (owned.coating != known.mapped().coating) newCoatings.push_back(owned.coating);
            if (known.mapped().unit != owned.unit && owned.unit->TryGet<StorageBoxItem>())
                happened.insert("stored");
        }
        for (const Owned* product : products) {
            EXPECT_EQ(product->parents.size(), 2u) << product->id << " has come from nowhere";
            for (const UnitId& parent : product->parents)
                EXPECT_EQ(before.erase(parent), 1u) << product->id << " has left an ingredient";
            happened.insert("combined");
        }
        for (const std::string& coating : newCoatings) {
            EXPECT_EQ(std::erase_if(before, [&](const auto& gone) { return gone.second.id == coating; }), 1u)
                << "'" << coating << "' was not used up";
            happened.insert("coated");
        }
        if (before.empty()) return 0;
        EXPECT_TRUE(maySell && before.size() == 1) << before.begin()->second.id << " is lost";
        happened.insert("sold");
        return before.begin()->second.worth;
    }
};

TEST_F(RandomTrading, WithFailuresInTheMiddleKeepsCoinsUnitsAndNumbersRight) {
    const std::uint32_t runs = LongTests() ? 12 : 2;
    for (std::uint32_t seed = 1; seed <= runs && !HasFailure(); ++seed) {
        StartOnOpenBoard(*this, {.seed = seed});
        WaitForShop(*this);
        Random random(seed);
        for (int move = 1; move <= 120 && !HasFailure(); ++move) {
            SCOPED_TRACE(Format("seed {0}, move {1}", seed, move));
            MakeMove(random);
            if (move % 6 == 0 && !HasFailure()) ExpectEqualToANewBoard();
        }
    }
    EXPECT_EQ(happened, (std::set<std::string>{"bought", "coated", "combined", "failed", "purchase undone",
                                               "sold", "stored"}));
}

}  // namespace
}  // namespace game
