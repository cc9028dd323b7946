#include "catalog/records/enemy_data.h"
#include "catalog/records/tower_data.h"
#include "field/grid/grid_cells_group.h"
#include "testing/family_trial.h"
#include "testing/play_mechanisms.h"
#include "testing/play_units.h"

namespace game {
namespace {

class ArchersReach : public MechanismFixture {
protected:
    // A step of this length is nobody's complaint.
    static constexpr float kNearlyInReach = 0.15f;

    static bool IsNearlyInReach(const TowerBase& gun, const EnemyBase& archer) {
        return Distance(gun.Transform().Position().XY(), archer.Transform().Position().XY()) <
               gun.ReadPropertyValue(EUnitProperty::AttackRange) + kNearlyInReach;
    }
};

// Whoever buys one of his first guns expects that it defends at least itself. A shotgun says on its card how
// near its enemies have to come.
TEST_F(ArchersReach, ACheapGunAnswersTheArchersWhoShootIt) {
    std::vector<std::string> cheap;
    for (const std::string& id : MembersOf(Family::Guns)) {
        const TowerDataSO& record = *Load<TowerDataSO>("SO/Towers/" + id).Get();
        if (record.RankLevel <= EItemRarity::Rank2 && record.AttackRange >= 3.5f) cheap.push_back(id);
    }
    Fight();
    const auto trial = [&](const std::string& id) -> std::string {
        ClearField();
        TowerBase& gun = PutTower(*this, id, {2, 3});
        // Who comes aslant stands farther off: he shoots at the gun's corner.
        const struct {
            const char* kind;
            Vector2 from;
        } archers[] = {{"Archer", {-6, -0.5f}}, {"Archer", {-6, 0}},  {"Archer", {-6, 0.5f}},
                       {"Mage", {-6, 0}},       {"Wizard", {-6, 0}},  {"Archer", {-5, -3}},
                       {"Archer", {-4, -4}},    {"Archer", {-3, -5}}, {"Archer", {-4, -4}}};
        for (const auto& [kind, from] : archers) {
            EnemyBase& archer = PutEnemy(*this, kind, gun.Transform().Position().XY() + from);
            archer.FillHpTo(kDummyHealth);
            gun.SetHp(gun.MaxHp());
            if (!RunUntil([&] { return gun.Hp() < gun.MaxHp(); }, 15)) continue;
            if (!RunUntil([&] { return archer.Hp() != kDummyHealth; }, 8) && !IsNearlyInReach(gun, archer))
                return Format("is shot down by an enemy whom it doesn't reach: {0}", kind);
            archer.Recycle();
            Run(0.1);
        }
        return "";
    };
    const FamilyException exceptions[] = {{"T_MagPolestar", "its shots fly round itself"}};
    EXPECT_EQ(FaultsAmong(SomeOf(cheap, 6, {"T_Pistol", "T_Revolver", "T_AegisGuard"}), trial, exceptions),
              "");
}

// Whoever combines his gun would else see enemies stand safe whom it answered before.
TEST_F(ArchersReach, WhatAGunBecomesReachesAsFar) {
    const auto rangeOf = [](const std::string& id) {
        return Load<TowerDataSO>("SO/Towers/" + id)->AttackRange;
    };
    const std::vector<std::string> guns = MembersOf(Family::Guns);
    const auto trial = [&](const std::string& id) -> std::string {
        for (const std::string& part : Load<TowerDataSO>("SO/Towers/" + id)->CombFormula)
            if (std::ranges::count(guns, part) > 0 && rangeOf(part) > rangeOf(id))
                return Format("reaches {0} tiles, and {1} did {2}", rangeOf(id), part, rangeOf(part));
        return "";
    };
    const FamilyException exceptions[] = {{"T_FrostAssaultCannon", "it has the range of its rifle"}};
    EXPECT_EQ(FaultsAmong(guns, trial, exceptions), "");
}

// An archer's reach counts from the edge of what he shoots at, a gun's range from its middle.
TEST_F(ArchersReach, ALongerGunAnswersThemAsItsPartDid) {
    const float reach = Load<EnemyDataSO>("SO/Enemys/E_3_Archer")->RangedAttackRange;
    const auto answers = [&](const std::string& id) {
        const Ref<TowerDataSO> gun = Load<TowerDataSO>("SO/Towers/" + id);
        const IntMatrix cells = GridCellsGroup::MatrixOf(gun->Shape);
        const auto length = static_cast<float>(std::max(cells.Rows(), cells.Columns()));
        return gun->AttackRange - length / 2 > reach - kNearlyInReach;
    };
    const std::vector<std::string> guns = MembersOf(Family::Guns);
    for (const std::string& id : guns)
        for (const std::string& part : Load<TowerDataSO>("SO/Towers/" + id)->CombFormula)
            if (std::ranges::count(guns, part) > 0 && answers(part)) EXPECT_TRUE(answers(id)) << id;
}

}  // namespace
}  // namespace game
