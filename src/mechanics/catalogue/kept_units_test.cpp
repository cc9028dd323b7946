// What a unit has after a fight, it keeps: in the tray, and when the run is continued.

#include "economy/coin_manager.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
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
