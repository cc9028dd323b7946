// What the rules of difficulty do to the player's items, from purchase to repair.

#include "catalog/records/gene_data.h"
#include "economy/coin_manager.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "engine/content/assets.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "presentation/effects/status_marks.h"
#include "run/modes/difficulty_manager.h"
#include "testing/family_trial.h"
#include "testing/play_difficulty.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_units.h"

namespace game {
namespace {

// Plays the shop, the tray and the fights through the fixture and judges items by the text that
// Describe gives: equal texts mean equal health, equal loss per hit and, for towers, equal attack
// and range. The tests therefore compare an item with itself, before and after something has
// happened to it, and need few fixed numbers.
class DifficultyOfItems : public PlayFixture {
protected:
    static Aim Handle(const GridUnit& unit) { return Aim::InWorld(unit.CellsGroup()->GetValidWorldPos()); }
    static Aim Tray() { return *StorageBoxController::Instance()->Slot(); }

    static std::string Describe(FieldItem& item) {
        const std::int32_t health = item.Hp();
        // A wall shrugs off one hit in five.
        std::int32_t lost = 0;
        // The largest loss of nine hits counts, so hits that a wall shrugs off don't change the
        // text: losses of 2, 0, 2 and so on give 2.
        for (int hits = 0; hits < 9; ++hits) {
            Hurt(item, 2);
            lost = std::max(lost, health - item.Hp());
            // Health is put back after each hit. The losses don't add up, and the item leaves this
            // method with the health it came with, so it can be described twice.
            item.SetHp(health);
        }
        std::string text = Format("{0} of {1} health, {2} lost by a hit of 2", health, item.MaxHp(), lost);
        if (const auto* tower = dynamic_cast<const TowerBase*>(&item))
            text += Format(", attack {0}, range {1}", tower->ReadPropertyValue(EUnitProperty::Atk),
                           tower->ReadPropertyValue(EUnitProperty::AttackRange));
        return text;
    }
    // The next shop makes all rules anew. Whatever that changes was missing until then.
    std::string DescribeWhatWasMissing(FieldItem& item) {
        // An empty answer means that the refresh changed nothing, so the item had obeyed all rules
        // already. Otherwise both texts are given, and the difference shows which rule came late.
        const std::string before = Describe(item);
        Find<DifficultyManager>().RefreshLiveDifficultyEffects();
        const std::string after = Describe(item);
        return before == after ? "" : Format("{0}; after a refresh {1}", before, after);
    }
    FieldItem& TakeFromTray(Vector2 spot) {
        // Takes the first item in the tray, so a test must see to it that the wanted one lies
        // there.
        Drag(Handle(StorageBoxController::Instance()->Items().front()->Get<GridUnit>()), Aim::InWorld(spot));
        Run(0.5);
        // Gives whatever stands on the spot once the drop has settled. If the spot was taken
        // before, that may be a combined item.
        return UnitAtSpot(spot)->Get<FieldItem>();
    }

    // One fight with each of these charms beside a gun of its own, as many as the board holds. All stay
    // wounded. Gives the number of charms.
    std::size_t Heal(std::span<const std::string> charms, const DifficultyModifiers& rules,
                     std::map<std::string, std::int32_t>& healed) {
        StartOnOpenBoard(*this);
        ImposeDifficulty(*this, rules);
        std::vector<Ref<FieldItem>> items;
        SubscriptionBag subscriptions;
        std::size_t count = 0;
        // Each pair takes a gun's cell and the charm's cell above it in y. Steps of 2 and 3 leave
        // a free column and a free row between pairs: (0,0) with (0,1), then (2,0) with (2,1), and
        // the next row of pairs starts at y = 3. The height is cut by one because a charm needs y
        // + 1.
        for (int y = 0; y < Board().gridTilesMap.Height() - 1; y += 3)
            for (int x = 0; x < Board().gridTilesMap.Width() && count < charms.size(); x += 2) {
                // A pair is skipped when either of its cells is taken. The charm isn't used up by
                // that, for count moves on only below.
                if (UnitOnCell({x, y}) || UnitOnCell({x, y + 1})) continue;
                const std::string& id = charms[count++];
                for (const Ref<FieldItem>& item : {PutUnit(*this, "T_Pistol", {x, y}).TryGet<FieldItem>(),
                                                   PutUnit(*this, id, {x, y + 1}).TryGet<FieldItem>()}) {
                    items.emplace_back(item);
                    // Healing of the gun and of the charm itself both count for the charm's id.
                    // The listener hands the amount back unchanged, so counting doesn't alter the
                    // healing.
                    subscriptions += item->OnRecovering.Subscribe([&healed, id](std::int32_t amount) {
                        healed[id] += amount;
                        return amount;
                    });
                }
            }
        StartQuietFight(*this);
        CeaseFire(*this);
        // Once a second all items go back to half their health, rounded up: 5 gives 3. A charm
        // thus finds something to heal through all 20 seconds, and an item healed to the full
        // doesn't end the count.
        for (int second = 0; second < 20; ++second) {
            for (const Ref<FieldItem>& item : items)
                if (item) item->SetHp((item->MaxHp() + 1) / 2);
            Run(1);
        }
        // The caller goes on from here with the charms that found no room.
        return count;
    }
};

TEST_F(DifficultyOfItems, EachItemObeysFromTheMomentItStands) {
    StartOnOpenBoard(*this);
    ImposeDifficulty(*this, {{"Item_Durability_Sub", "45"}, {"Weapon_Range_Sub", "30"}});
    std::vector<std::string> items = MembersOf(Family::Towers);
    std::erase_if(items, [](const std::string& id) { return !id.starts_with("T_") || id == "T_MiniDragon"; });
    std::ranges::copy_if(MembersOf(Family::Charms), std::back_inserter(items), [](const std::string& id) {
        return !id.ends_with("Coating") && id != "P_HandGrenade";
    });
    const Vector2 spot = Board().GridPosToWorldPos(Vector2Int{5, 5});
    // Searches the whole world by id, so a purchase that did not yield the item shows as null and
    // the tray is tried instead.
    const auto find = [&](const std::string& id) -> FieldItem* {
        for (FieldItem* item : World().FindAll<FieldItem>())
            if (item->ContentId() == id) return item;
        return nullptr;
    };
    const auto get = [&](const std::string& id) -> std::string {
        // The purse is filled again for each item, so that earlier purchases can't make a later
        // one fail.
        CoinManager::Instance()->SetCoin(99);
        BuyOnto(*this, id, spot);
        if (!find(id)) {
            // The shop doesn't sell what is only to be combined.
            DropIntoTray(*this, id);
            Drag(Handle(StorageBoxController::Instance()->Items().front()->Get<GridUnit>()),
                 Aim::InWorld(spot));
            Run(0.5);
        }
        FieldItem* item = find(id);
        if (!item) return "it wasn't set down";
        std::string fault = DescribeWhatWasMissing(*item);
        // The next item needs the same spot, and find must not meet this one again. The two steps
        // let the removal take effect.
        item->gridUnit->Destroy();
        Step(2);
        return fault;
    };
    EXPECT_EQ(FaultsAmong(SomeOf(items, 2, {"T_AK47", "P_Spring"}), get), "");
}

TEST_F(DifficultyOfItems, SoDoesOneThatWasStoredOrCombined) {
    StartOnOpenBoard(*this);
    ImposeDifficulty(*this, {{"Item_Durability_Sub", "45"}, {"Weapon_Range_Sub", "30"}});
    const Vector2 spot = FreeSpot();
    DropIntoTray(*this, "T_Pistol");
    // The stored pistol stays on the spot, where the next purchase is to combine with it.
    EXPECT_EQ(DescribeWhatWasMissing(TakeFromTray(spot)), "");
    // A second pistol dropped on the first makes T_DoublePistol, a new item that has to obey the
    // rules on its own account.
    BuyOnto(*this, "T_Pistol", spot);
    Run(1);
    auto& combined = UnitAtSpot(spot)->Get<FieldItem>();
    EXPECT_EQ(combined.ContentId(), "T_DoublePistol");
    EXPECT_EQ(DescribeWhatWasMissing(combined), "");
}

TEST_F(DifficultyOfItems, WhatARoundsRuleHasStruckStaysStruckThroughTheTray) {
    StartOnOpenBoard(*this);
    // The value is the number of items to strike. 9 is more than the three on the board, so none
    // is spared by chance.
    ImposeDifficulty(*this, {{"Shop_Item_Fragile", "9"}, {"Shop_Weapon_Debuff", "9"}});
    // Far apart, so that none gives another one anything.
    const std::pair<const char*, Vector2Int> kItems[] = {
        {"T_AK47", {2, 2}}, {"P_Spring", {2, 6}}, {"T_SapphireWall", {8, 7}}};
    for (const auto& [id, cell] : kItems) BuyOnto(*this, id, Board().GridPosToWorldPos(cell));
    // The rules strike on entering a shop, and these items were bought after the first entry. One
    // fight leads to the next.
    StartFight(*this);
    WinFight(*this);
    PlayToNextShop(*this);
    for (const auto& [id, cell] : kItems) {
        const Vector2 spot = Board().GridPosToWorldPos(cell);
        auto& item = UnitAtSpot(spot)->Get<FieldItem>();
        const std::string struck = Describe(item);
        // Makes sure first that the item was struck at all: a hit of 2 costs 4. Without this, an
        // item that was never struck would pass the comparison below.
        EXPECT_NE(struck.find("4 lost by a hit of 2"), std::string::npos) << struck;
        Drag(Handle(*item.gridUnit), Tray());
        Run(2);
        EXPECT_EQ(Describe(TakeFromTray(spot)), struck);
    }
}

TEST_F(DifficultyOfItems, WhomARoundsRuleStrikesIsMarkedOnTheBoard) {
    for (const char* rule : {"Shop_Item_Fragile", "Shop_Weapon_Debuff"}) {
        SCOPED_TRACE(rule);
        StartOnOpenBoard(*this);
        ImposeDifficulty(*this, {{rule, "2"}});
        for (const int x : {1, 4, 7, 10}) PutUnit(*this, "T_AK47", {x, 1});
        // Taken before the shop is entered, while no gun has been struck; all four are of one
        // kind, so one text stands for all.
        const std::string usual = Describe(UnitOnCell({1, 1})->Get<FieldItem>());
        Find<DifficultyManager>().NotifyEnterShop();
        Step(2);
        std::set<int> marked, struck;
        for (const SpriteRenderer* badge : Find<StatusMarks>().Shown())
            marked.insert(Board().WorldPosToGridPos(badge->Transform().Position().XY()).x);
        // The badge is expected one column to the right of the cell the gun was put on. A struck
        // gun at x = 4 therefore gives 5, to match the badge's column.
        for (const int x : {1, 4, 7, 10})
            if (Describe(UnitOnCell({x, 1})->Get<FieldItem>()) != usual) struck.insert(x + 1);
        EXPECT_EQ(struck.size(), 2u);
        EXPECT_EQ(marked, struck);
    }
}

TEST_F(DifficultyOfItems, TheMarkOfDoubleDamageLiesOnTheItemAndNotInItsEmptyCorner) {
    StartOnOpenBoard(*this);
    ImposeDifficulty(*this, {{"Shop_Item_Fragile", "9"}});
    std::set<GridUnit*> guns, marked;
    // The same gun in its four turns, at x = 0, 3, 6 and 9. The empty corner lies elsewhere in
    // each, so a fixed offset for the badge would miss at least one.
    for (const int turns : {0, 1, 2, 3}) guns.insert(&PutUnit(*this, "T_AegisGuard", {3 * turns, 0}, turns));
    Find<DifficultyManager>().NotifyEnterShop();
    Step(2);
    // Asks which unit lies under each badge. A badge over an empty corner would give no unit or a
    // neighbour, and the sets would differ.
    for (const SpriteRenderer* badge : Find<StatusMarks>().Shown())
        marked.insert(UnitAtSpot(badge->Transform().Position().XY()));
    EXPECT_EQ(marked, guns);
}

TEST_F(DifficultyOfItems, ARoundsRuleStrikesNowThisGunNowThatOne) {
    StartOnOpenBoard(*this);
    ImposeDifficulty(*this, {{"Shop_Weapon_Debuff", "1"}});
    TowerBase* guns[] = {&PutTower(*this, "T_AK47", {1, 1}), &PutTower(*this, "T_AK47", {7, 1})};
    std::string struck;
    for (int round = 0; round < 8; ++round) {
        StartFight(*this);
        WinFight(*this);
        PlayToNextShop(*this);
        // Reads the attack afresh after every round, since the rule may have moved from one gun to
        // the other.
        const auto attack = [&](int gun) { return guns[gun]->ReadPropertyValue(EUnitProperty::Atk); };
        // With one strike between two equal guns the attacks must differ. Equal values would leave
        // the letter below without meaning.
        ASSERT_NE(attack(0), attack(1));
        struck += attack(0) < attack(1) ? 'A' : 'B';
    }
    // Both letters have to turn up within eight rounds: AABABBAA passes, eight times A fails.
    EXPECT_NE(struck.find('A'), std::string::npos) << struck;
    EXPECT_NE(struck.find('B'), std::string::npos) << struck;
}

TEST_F(DifficultyOfItems, EveryCharmThatHealsStillHealsWhenRepairsRestoreLess) {
    std::vector<std::string> charms = MembersOf(Family::Charms);
    // Whether a gun steals life is left to chance.
    std::erase_if(charms, [](const std::string& id) {
        // Heal gives a charm a single cell, so larger shapes are left out as well.
        const GeneDataSO& record = *Load<GeneDataSO>("SO/Genes/" + id);
        return record.Shape != GridCellsShape::s1x1 || id.ends_with("Coating") ||
               std::ranges::count(record.MechanismExplanationTypes, MechanismExplanationType::Lifesteal) > 0;
    });
    charms = SomeOf(charms, 0, {"P_WhiteLily"});
    std::map<std::string, std::int32_t> plain, reduced;
    // Both fights get the same remaining charms on a fresh board, so plain and reduced cover the
    // same ids. done moves on by what the second fight placed.
    for (std::size_t done = 0; done < charms.size();) {
        const auto left = std::span(charms).subspan(done);
        Heal(left, {}, plain);
        done += Heal(left, {{"Item_Repair_Sub", "30"}}, reduced);
    }
    // A charm known to heal guards the test: if nothing healed at all, the comparison below would
    // pass for every id.
    EXPECT_GT(plain["P_WhiteLily"], 0);
    const auto compare = [&](const std::string& id) -> std::string {
        // A repair cut of 30 should leave about 70 of 100, and the band from half to nine tenths
        // allows for rounding and timing. 70 passes, 95 and 45 fail. A charm that healed nothing
        // in the plain fight isn't judged.
        const bool isReduced = reduced[id] * 2 >= plain[id] && reduced[id] * 10 <= plain[id] * 9;
        return plain[id] < 1 || isReduced ? "" : Format("{0} instead of {1}", reduced[id], plain[id]);
    };
    EXPECT_EQ(FaultsAmong(charms, compare), "");
}

}  // namespace
}  // namespace game
