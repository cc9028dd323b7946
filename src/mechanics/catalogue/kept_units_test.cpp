// What a unit has after a fight, it keeps: in the tray, and when the run is continued.

#include "economy/coin_manager.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "economy/unit_moves.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_unit.h"
#include "mechanics/genes/mana_resource_service.h"
#include "testing/board_numbers.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_next_run.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

class KeptUnits : public PlayFixture {
protected:
    // A charm has a gun below it.
    static constexpr Vector2Int kUnit{1, 3}, kGun{1, 2};
    static inline const FamilyException kExceptions[] = {
        {"P_BlightedManaOrb", "Its charges are those of the place where it stands"},
        {"P_Rangefinder", "It measures how far off the princess is, and she begins elsewhere"},
    };

    static std::vector<std::string> Units() {
        std::vector<std::string> units = MembersOf(Family::Towers);
        // Whether it has just doubled its next volley is up to the moment at which the fight ends.
        std::erase(units, "T_ShepherdsWhisper");
        for (std::string& charm : MembersOf(Family::Charms)) units.push_back(std::move(charm));
        // It is thrown, and never stands anywhere.
        std::erase(units, "P_HandGrenade");
        return units;
    }

    // Both shoot and are struck, gain armor and mana, and kill, and an item is lost.
    void FightOnce() {
        StartQuietFight(*this);
        CeaseFire(*this);
        PutTower(*this, "T_SapphireWall", {9, 6}).Dead();
        for (int second = 0; second < 6; ++second) {
            for (const Vector2Int cell : {kUnit, kGun})
                if (GridUnit* held = UnitOnCell(cell)) {
                    FieldItem& item = held->Get<FieldItem>();
                    item.AddArmor(20);
                    item.ManaResources()->AddMana(&item.Object(), 10);
                    if (second == 3) Hurt(item, item.Armor() + item.MaxHp() / 2);
                    if (second == 4) item.RecoverHp(item.MaxHp());
                    PutEnemy(
                        *this, "Common",
                        NearestPlaceToStand(*this, item.Transform().Position().XY() + Vector2{2, 0}, {0, -1}))
                        .SetHp(3);
                }
            Run(1);
        }
        WinFight(*this);
        PlayToNextShop(*this);
        // Some items are worth more with each coin on the counter, to which the round's pay still flies.
        const CoinManager& coins = *CoinManager::Instance();
        ASSERT_TRUE(RunUntil([&] { return coins.DisplayCoin() == coins.Coin(); }));
        Run(1);
    }

    void PassThroughTray() {
        for (const Vector2Int cell : {kUnit, kGun}) {
            if (!UnitOnCell(cell)) continue;
            const Vector3 place = UnitOnCell(cell)->Transform().Position();
            Drag(AimAtCell(cell), *StorageBoxController::Instance()->Slot());
            Run(1.5);
            const std::vector<StorageBoxItem*> stored = StorageBoxController::Instance()->Items();
            if (stored.empty()) continue;
            Drag(*stored.back(), Aim::InWorld(place));
            Run(0.5);
        }
    }

    // The same unit as new, with neither armor nor mana, as the old one is by then.
    void Renew(Vector2Int cell) {
        const std::string id = UnitOnCell(cell)->Get<FieldItem>().ContentId();
        const Vector2Int corner = CellsHeldBy(*UnitOnCell(cell)).front();
        UnitOnCell(cell)->Destroy();
        Step(2);
        PutUnit(*this, id, corner);
        Calm(cell);
    }
    void Calm(Vector2Int cell) {
        FieldItem& item = UnitOnCell(cell)->Get<FieldItem>();
        item.AddArmor(-item.Armor());
        item.RecoverHp(item.MaxHp() - item.Hp());
        item.ManaResources()->Restore(&item.Object(), 0);
        CoinManager::Instance()->SetCoin(30);
        Run(1);
    }
};

TEST_F(KeptUnits, AreAfterTheTrayAndTheTitleWhatTheFightHasMadeThem) {
    const auto trial = [&](const std::string& id) {
        StartOnOpenBoard(*this);
        GrantSkill(*this, "S_BerserkPotion");
        // It heals everything once the fight is won.
        GrantSkill(*this, "S_Defect");
        PutUnit(*this, id, kUnit);
        if (id.starts_with("P_")) PutTower(*this, "T_Pistol", kGun);
        FightOnce();
        const BoardNumbers before = ReadBoardNumbers();
        PassThroughTray();
        std::string faults = DescribeDifferences(before, ReadBoardNumbers());
        if (!faults.empty()) faults = "tray: " + faults;
        SaveAndContinueInShop(*this);
        if (const std::string lost = DescribeDifferences(before, ReadBoardNumbers()); !lost.empty())
            faults += "continued: " + lost;
        return faults;
    };
    const std::vector<std::string> always{"T_HeavyAegisGun", "T_MartyrSpikes", "P_IronBloodfang",
                                          "T_BloodboundSentry"};
    EXPECT_EQ(FaultsAmong(SomeOf(Units(), 9, always), trial, kExceptions), "");
}

// A combination makes a new item, and whoever is about to combine one that has grown is warned.
TEST_F(KeptUnits, AreKnownToHaveGrownWhereNewOnesAreWorthLess) {
    const auto trial = [&](const std::string& id) {
        StartOnOpenBoard(*this);
        PutUnit(*this, id, kUnit);
        if (id.starts_with("P_")) PutTower(*this, "T_Pistol", kGun);
        FightOnce();
        std::string faults;
        for (const Vector2Int cell : {kUnit, kGun}) {
            if (!UnitOnCell(cell)) continue;
            Calm(cell);
            const UnitPersistenceBinding& kept = *unit_moves::BindingOf(UnitOnCell(cell));
            const bool isKnown = kept.PersistenceMetadata()->HasGrown();
            const BoardNumbers before = ReadBoardNumbers();
            Renew(cell);
            const std::string lost = DescribeDifferences(before, ReadBoardNumbers());
            if (lost.empty() == isKnown) faults += isKnown ? "has not grown" : "nobody is told: " + lost;
        }
        return faults;
    };
    const std::vector<std::string> always{"T_FracturedSpike", "P_GlitchyThorn", "P_ManafireTNT",
                                          "P_BloodPact"};
    EXPECT_EQ(FaultsAmong(SomeOf(Units(), 12, always), trial, std::span(kExceptions).first(1)), "");
}

TEST_F(KeptUnits, ShowNothingOfTheLastFightOnceTheBoardHasChanged) {
    const auto trial = [&](const std::string& id) {
        StartOnOpenBoard(*this);
        PutUnit(*this, id, kUnit);
        if (id.starts_with("P_")) PutTower(*this, "T_Pistol", kGun);
        FightOnce();
        PutUnit(*this, "P_HeavyWeight", {8, 5});
        CoinManager::Instance()->SetCoin(30);
        Run(1);
        const BoardNumbers before = ReadBoardNumbers();
        SaveAndContinueInShop(*this);
        return DescribeDifferences(before, ReadBoardNumbers());
    };
    EXPECT_EQ(FaultsAmong(SomeOf(Units(), 3, {"P_TemperedGlass"}), trial, kExceptions), "");
}

}  // namespace
}  // namespace game
