// In survivor mode the gun in the princess's hand is lifted and put back like those on the board.

#include "catalog/black_board/game_black_board.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/coin_manager.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_controls.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "engine/input/input.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/gene_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "meta/meta_progress_runtime.h"
#include "player/weapon_skill_data.h"
#include "player/weapon_skill_reward_catalog.h"
#include "run/modes/game_mode_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "save/save_manager.h"
#include "skills/catalogue/skill_rocket_model.h"
#include "skills/loot/skill_spawn_kit.h"
#include "testing/board_numbers.h"
#include "testing/family_trial.h"
#include "testing/finger_fixture.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

class SurvivorHands : public PlayFixture {
protected:
    void Begin() {
        StartOnOpenBoard(*this);
        Find<GameModeManager>().SetMode(EGameMode::Survivor);
        Run(0.5);
    }
    static SurvivorWeaponSlot& Slot() { return *Ref(SurvivorWeaponSlot::Current()); }
    static std::string HeldId() { return Slot().HeldTower() ? Slot().HeldTower()->ContentId() : ""; }
    static std::size_t StoredCount() { return StorageBoxController::Instance()->Items().size(); }
    static std::vector<std::string> GunsForHer() {
        std::vector<std::string> guns = MembersOf(Family::Guns);
        std::erase_if(guns, [](const std::string& id) { return !Slot().CanEquip(id); });
        return guns;
    }
    void HandOver(const std::string& id) {
        const UnwatchedTime wait(*this);
        Drag(PutUnit(*this, id, {0, 0}), Aim::InWorld(Slot().HintPosition()));
        for (StorageBoxItem* old : StorageBoxController::Instance()->Items()) old->Get<GridUnit>().Destroy();
        Run(0.4);
        if (HeldId() != id) ThrowInvalidOperation("She doesn't take the gun.");
    }
    // By shares of its picture's width and height.
    static Aim PlaceOnGun(Vector2 share) {
        const SpriteRenderer& gun = *Slot().HeldTower()->gridUnit->SR();
        return Aim::InWorld(gun.Transform().PointToWorld(Vector3(gun.Sprite()->Size() * share)));
    }
};

TEST_F(SurvivorHands, AGunThatIsLiftedAndPutBackIsHersAgainWhereverItIsTouched) {
    Begin();
    const auto trial = [&](const std::string& id) {
        HandOver(id);
        const UnitNumbers before = ReadNumbers(*Slot().HeldTower());
        for (const Vector2 share : {Vector2{0, 0}, {0.45f, 0}, {-0.45f, 0}, {0.45f, 0.4f}, {0.1f, -0.4f}}) {
            const Aim place = Aim::OnScreen(PlaceOnGun(share).Pixel(World()));
            BeginDrag(place);
            if (!GridUnitPlaceHolder::Instance()->IsHoldingUnit())
                return Format("not lifted at {0}", share.x);
            DragTo(AimAtCell({1, 1}));
            DragTo(place);
            Drop();
            Run(0.3);
            if (HeldId() != id) return Format("lost at {0}, {1}", share.x, share.y);
        }
        if (StoredCount() != 0) return std::string("it is in the storage box too");
        return DescribeDifferences({{id, before}}, {{id, ReadNumbers(*Slot().HeldTower())}});
    };
    EXPECT_EQ(FaultsAmong(SomeOf(GunsForHer(), 12, {"T_SniperRifle", "T_AK47"}), trial), "");
}
ALSO_BY_FINGER(SurvivorHands, AGunThatIsLiftedAndPutBackIsHersAgainWhereverItIsTouched);

TEST_F(SurvivorHands, TheGunLeavesHerOnlyForAPlaceThatTakesIt) {
    Begin();
    HandOver("T_AK47");
    const auto lift = [&](const Aim& to) {
        BeginDrag(PlaceOnGun({0, 0}));
        DragTo(to);
    };
    // Called away, and over a place that refuses it.
    lift(AimAtCell({1, 1}));
    PressKey(key::kEscape);
    Drop();
    PressKey(key::kEscape);
    Run(0.5);
    EXPECT_EQ(HeldId(), "T_AK47");
    lift(DragonUnit());
    Drop();
    Run(0.5);
    EXPECT_EQ(HeldId(), "T_AK47");
    lift(AimAtCell({1, 1}));
    Input::Shared().Push(FocusInput{false});
    Run(0.5);
    EXPECT_EQ(HeldId(), "T_AK47");
    EXPECT_EQ(StoredCount(), 0u);

    // "Store all items" clears the board for who builds it anew, and she fights on.
    PutUnit(*this, "T_Pistol", {1, 1});
    Find<StorageBoxMagnet>().StoreAllItems();
    Run(1);
    EXPECT_EQ(HeldId(), "T_AK47");
    EXPECT_EQ(StoredCount(), 1u);

    // A quick drag may be over within a frame.
    const Aim tile = AimAtCell({1, 1});
    MoveTo(PlaceOnGun({0, 0}));
    Input::Shared().Push(KeyInput{key::kMouse0, true});
    Input::Shared().Push(PointerInput{tile.Pixel(World())});
    Input::Shared().Push(KeyInput{key::kMouse0, false});
    StepFor(0.25);
    Run(0.5);
    EXPECT_EQ(HeldId(), "");
    EXPECT_EQ(GridUnitManager::GetUnitID(UnitOnCell({1, 1})), "T_AK47");

    HandOver("T_AK47");
    lift(*StorageBoxController::Instance()->Slot());
    Drop();
    Run(1);
    EXPECT_EQ(HeldId(), "");
    // In the storage box it is an item like any other, and refused it stays there.
    Drag(*StorageBoxController::Instance()->Items().back(), DragonUnit());
    Run(0.5);
    EXPECT_EQ(HeldId(), "");
}

// At the right end of the shop's room the gun in her hand is behind the box, and half of her, too.
TEST_F(SurvivorHands, TheStorageBoxTakesWhatIsDoneToItThoughSheStandsBehindIt) {
    Begin();
    HandOver("T_AK47");
    PlayerController& princess = *PlayerController::MainPlayer();
    princess.TeleportTo({5, -3.5f});
    HoldKey('d');
    Run(1);
    ReleaseKey('d');
    Run(0.3);
    const Vector2 gun = PlaceOnGun({0, 0}).Pixel(World());
    const Aim box = Aim::OnScreen(gun), edge = Aim::OnScreen({gun.x - 35, gun.y});
    BeginDrag(box);
    EXPECT_FALSE(GridUnitPlaceHolder::Instance()->IsHoldingUnit());
    Drop();
    Drag(PutUnit(*this, "T_Pistol", {1, 1}), edge);
    SavePicture("survivor_behind_box");
    Run(1);
    EXPECT_EQ(HeldId(), "T_AK47");
    ASSERT_EQ(StoredCount(), 1u);
    // Where she can be seen she takes it. A finger that aims there is on the button for a reroll.
    Drag(*StorageBoxController::Instance()->Items().front(), princess);
    Run(0.5);
    EXPECT_EQ(HeldId(), "T_Pistol");
}
ALSO_BY_FINGER(SurvivorHands, TheStorageBoxTakesWhatIsDoneToItThoughSheStandsBehindIt);

// The square above her then lies over the gun's own tile.
TEST_F(SurvivorHands, AGunOfTheBoardStaysOnItsTilesThoughSheCouldTakeIt) {
    Begin();
    const auto trial = [&](const std::string& id) -> std::string {
        HandOver("T_Pistol");
        GridUnit& gun = PutUnit(*this, id, {2, 2});
        const std::vector<Vector2Int> cells = CellsHeldBy(gun);
        const BoardNumbers before = ReadBoardNumbers();
        for (const Vector2Int cell : cells)
            for (const Vector2 side : {Vector2{0, -1}, {0, 1}, {-1, 0}, {1, 0}}) {
                const Vector2 tile = Board().GridPosToWorldPos(cell);
                PlayerController::MainPlayer()->TeleportTo(NearestPlaceToStand(*this, tile, side));
                Run(0.1);
                Drag(AimAtCell(cell), AimAtCell(cell));
                Run(0.4);
                if (HeldId() != "T_Pistol" || CellsHeldBy(gun) != cells)
                    return Format("not back at {0}, {1} with her at {2}, {3}", cell.x, cell.y, side.x,
                                  side.y);
            }
        const std::string changes = DescribeDifferences(before, ReadBoardNumbers());
        gun.Destroy();
        return changes;
    };
    EXPECT_EQ(FaultsAmong(SomeOf(GunsForHer(), 8, {"T_SniperRifle"}), trial), "");
}
ALSO_BY_FINGER(SurvivorHands, AGunOfTheBoardStaysOnItsTilesThoughSheCouldTakeIt);

// What stands beside the dragon is its neighbour, whoever asks.
TEST_F(SurvivorHands, SkillsForNeighboursCountWhatStandsBesideTheDragon) {
    constexpr struct {
        const char *skill, *gun, *neighbour;
    } kRows[] = {{"S_Lubricant", "T_BurstRifle", "P_LuckyClip"},
                 {"S_CoiledRoots", "T_CrimsonVineGun", "T_SeedSower"},
                 {"S_CrimsonChain", "T_CrimsonVineGun", "T_BloodPistol"}};
    for (const auto& [skill, gun, neighbour] : kRows) {
        SCOPED_TRACE(skill);
        Begin();
        HandOver(gun);
        const auto numbers = [gun](FieldItem& item) { return BoardNumbers{{gun, ReadNumbers(item)}}; };
        FieldItem &held = *Slot().HeldTower(), &standing = PutTower(*this, gun, {0, 0});
        PutUnit(*this, neighbour, {0, 1});
        PutUnit(*this, neighbour, CellsHeldBy(DragonUnit()).front() - Vector2Int{0, 1});
        Run(0.3);
        const BoardNumbers heldBefore = numbers(held), standingBefore = numbers(standing);
        GrantSkill(*this, skill);
        Run(0.3);
        const std::string gain = DescribeDifferences(standingBefore, numbers(standing));
        EXPECT_NE(gain, "");
        EXPECT_EQ(DescribeDifferences(heldBefore, numbers(held)), gain);
    }

    Begin();
    HandOver("T_RocketLauncher");
    GrantSkill(*this, "S_RocketModel");
    const auto explosion = [] {
        return Skill_RocketModel::GetModifiedExplosionDamage(100, &Slot().HeldTower()->Object());
    };
    EXPECT_EQ(explosion(), 100);
    PutUnit(*this, "P_BlastLeadBag", CellsHeldBy(DragonUnit()).front() - Vector2Int{0, 1});
    EXPECT_GT(explosion(), 100);
}

TEST_F(SurvivorHands, AKillOfHerPrismGivesToWhatStandsBesideTheDragon) {
    for (const char* gun : {"T_PrismAegis", "T_ArcPrism"}) {
        SCOPED_TRACE(gun);
        Begin();
        HandOver(gun);
        GeneBase& charm = PutGene(*this, "P_ManaOrb", CellsHeldBy(DragonUnit()).front() - Vector2Int{1, 0});
        StartEmptyFight(*this);
        const auto gifts = [](const FieldItem& item) { return item.Armor() + item.UnitState()->ReadMana(); };
        const auto before = gifts(charm), hersBefore = gifts(*Slot().HeldTower());
        PutDummy(*this, PlayerController::MainPlayer()->BodyPosition() - Vector2{1.5f, 0}, 1);
        Run(4);
        EXPECT_GT(gifts(*Slot().HeldTower()), hersBefore);
        EXPECT_GT(gifts(charm), before);
    }
}

TEST_F(SurvivorHands, ASkillForOneItemTakesTheGunThatSheHoldsAndNotTheTrapUnderHerFeet) {
    Begin();
    HandOver("T_AK47");
    const FieldItem& spikes = PutTower(*this, "T_RustySpikes", {2, 1});
    GrantSkill(*this, "S_GoldIngot");
    StartEmptyFight(*this);
    CoinManager::Instance()->SetCoin(50);
    PlayerController::MainPlayer()->TeleportTo(spikes.Transform().Position().XY());
    Run(0.3);
    const auto attackOf = [](const FieldItem& item) { return item.ReadPropertyValue(EUnitProperty::Atk); };
    const float attackOfSpikes = attackOf(spikes), attackOfHers = attackOf(*Slot().HeldTower());
    PressKey(key::kSpace);
    Run(0.3);
    EXPECT_EQ(attackOf(spikes), attackOfSpikes);
    EXPECT_NE(attackOf(*Slot().HeldTower()), attackOfHers);
}

// It shows phantoms of guns that stand on the board.
TEST_F(SurvivorHands, TheProjectorIsOfferedOnceAPhantomCanCome) {
    Begin();
    SaveManager::ActiveProgressInputs()->SetMetaProgressLevels(
        {{"WS_Projector", WeaponSkillDataSO::MaxLevel}});
    MetaProgressRuntime::Instance()->ReloadUnlockedIds();
    const auto isOffered = [] {
        return SkillSpawnKit::PassesRuntimeSkillFilters(WeaponSkillRewardCatalog::Get("WS_Projector"));
    };
    HandOver("T_AK47");
    EXPECT_FALSE(isOffered());
    PutTower(*this, "T_SapphireWall", {2, 4});
    EXPECT_FALSE(isOffered());
    PutTower(*this, "T_Pistol", {2, 1});
    EXPECT_TRUE(isOffered());
}

}  // namespace
}  // namespace game
