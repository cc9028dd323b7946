#include "catalog/records/tower_data.h"
#include "testing/family_trial.h"
#include "testing/play_mechanisms.h"
#include "testing/play_units.h"

namespace game {
namespace {

class ArchersReach : public MechanismFixture {};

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
        const struct {
            const char* kind;
            float height;
        } archers[] = {{"Archer", -0.5f}, {"Archer", 0}, {"Archer", 0.5f}, {"Mage", 0}, {"Wizard", 0}};
        for (const auto& [kind, height] : archers) {
            EnemyBase& archer = PutEnemy(*this, kind, gun.Transform().Position().XY() + Vector2{-6, height});
            archer.FillHpTo(kDummyHealth);
            gun.SetHp(gun.MaxHp());
            if (!RunUntil([&] { return gun.Hp() < gun.MaxHp(); }, 15)) continue;
            if (!RunUntil([&] { return archer.Hp() != kDummyHealth; }, 8))
                return Format("is shot down by an enemy whom it doesn't reach: {0}", kind);
            archer.Recycle();
            Run(0.1);
        }
        return "";
    };
    const FamilyException exceptions[] = {{"T_DiscoBall", "it shoots wherever it likes"},
                                          {"T_MagPolestar", "its shots fly round itself"}};
    EXPECT_EQ(FaultsAmong(SomeOf(cheap, 6, {"T_Pistol", "T_Revolver", "T_DoublePistol"}), trial, exceptions),
              "");
}

}  // namespace
}  // namespace game
