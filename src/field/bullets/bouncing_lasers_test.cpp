#include "catalog/black_board/game_black_board.h"
#include "economy/coin_manager.h"
#include "engine/base/text.h"
#include "field/bullets/bullet_runtime.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "skills/skill.h"
#include "skills/skill_manager.h"
#include "skills/skill_utils.h"
#include "testing/family_trial.h"
#include "testing/play_mechanisms.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

// The cards for bounces speak of lasers, and mean every gun of that family.
class BouncingLasers : public MechanismFixture {
protected:
    static std::vector<std::string> Lasers() {
        std::vector<std::string> guns = MembersOf(Family::Guns);
        const std::vector<std::string> guards = MembersOf(Family::Guards);
        std::erase_if(guns, [&](const std::string& id) {
            const TowerDataSO& gun = *GameBlackBoard::Instance()->GetTowerData(id);
            return std::ranges::count(gun.Tags, EItemTag::Laser) == 0 || std::ranges::count(guards, id) > 0;
        });
        return guns;
    }
    // Of the shots whose target is gone before they reach it.
    int MostBounces(const std::string& id, bool isBesidePaddle) {
        ClearField();
        TowerBase& gun = PutTower(*this, id, {1, 3});
        if (isBesidePaddle)
            PutGene(*this, "P_TTPaddle", CellsHeldBy(*gun.gridUnit).front() - Vector2Int{0, 1});
        const Ref<EnemyBase> target = &DummyNear(gun, {-2, 0.5f});
        std::map<std::int32_t, std::pair<Vector2, int>> shots;
        int most = 0;
        for (int frame = 0; frame < 400; ++frame) {
            Step();
            for (const BulletRuntime* shot : Bullets()) {
                const auto [known, isNew] =
                    shots.try_emplace(shot->Identity.InstanceId, shot->Motion.Direction, 0);
                auto& [direction, bounces] = known->second;
                if (Dot(direction, shot->Motion.Direction) < 0.99f) most = std::max(most, ++bounces);
                direction = shot->Motion.Direction;
            }
            if (target && !shots.empty()) target->Recycle();
        }
        return most;
    }
};

TEST_F(BouncingLasers, BounceMoreOftenWithEachCardForThem) {
    CoinManager::Instance()->SetCoin(26);
    Fight();
    const std::vector<std::string> guns = SomeOf(Lasers(), 1, {"T_CoinRicochet", "T_BloodLaserRifle"});
    std::map<std::string, int> usual;
    for (const std::string& gun : guns) usual[gun] = MostBounces(gun, true);

    Skill& mirror = GrantSkill(*this, "S_InfinityMirror");
    EXPECT_EQ(FaultsAmong(guns,
                          [&](const std::string& gun) -> std::string {
                              mirror.ResetResources();
                              mirror.Execute();
                              const int bounces = MostBounces(gun, true);
                              return bounces > usual[gun] + 1
                                         ? ""
                                         : Format("{0} bounces before the mirror, {1} in it", usual[gun],
                                                  bounces);
                          }),
              "");
    Run(5);
    GrantSkill(*this, "S_Skillet");
    EXPECT_EQ(FaultsAmong(guns,
                          [&](const std::string& gun) -> std::string {
                              const int bounces = MostBounces(gun, true);
                              return bounces > usual[gun]
                                         ? ""
                                         : Format("{0} bounces before the skillet, {1} with it", usual[gun],
                                                  bounces);
                          }),
              "");
}

}  // namespace
}  // namespace game
