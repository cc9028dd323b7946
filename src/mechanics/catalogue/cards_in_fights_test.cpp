// A gun is bought for the figures on its card. Enemies walk in, its shots are counted, and it must be as
// quick, as strong and reach as far as it says, or its text tells why not. What its own rules add only makes
// it better.
#include "catalog/black_board/unit_texts.h"
#include "catalog/records/tower_data.h"
#include "field/bullets/bullet_runtime.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"
#include "ui/tooltips/tooltip_data.h"

namespace game {
namespace {

class CardsInFights : public PlayFixture {
protected:
    struct Deeds {
        // In seconds, with a target all the time; 0 when there was none so long.
        double shortestWait = 0;
        float farthestTarget = 0;
        std::int32_t hardestHit = 0;  // Without critical ones.
    };

    Deeds Fight(TowerBase& gun, float range) {
        constexpr int kSeconds = 16;
        Deeds deeds;
        double wait = 0;
        bool hadTargets = false;
        const Vector2 place = gun.Transform().Position().XY();
        const auto noteShot = [&] {
            if (hadTargets && (deeds.shortestWait == 0 || wait < deeds.shortestWait))
                deeds.shortestWait = wait;
            hadTargets = true;
            wait = 0;
            for (const Ref<SceneObject>& target : gun.attackSolver->lockedTargets)
                deeds.farthestTarget =
                    std::max(deeds.farthestTarget, Distance(target->Transform().Position().XY(), place));
        };
        const auto noteHit = [&](const DamageInfo& hit) {
            if (hit.sourceTower == &gun && hit.sourceRuntimeBullet && !hit.isCrit)
                deeds.hardestHit = std::max(deeds.hardestHit, hit.damage);
        };
        const Subscription shots = gun.OnTowerAttack.Subscribe(noteShot);
        SubscriptionBag hits;
        // From the near edge, unless the gun reaches beyond it.
        const float way = place.x - range - 1 > -9 ? -range - 1 : range + 1;
        for (int frame = 0; frame < 60 * kSeconds; ++frame) {
            if (frame % 60 == 0) {
                EnemyBase& enemy = PutEnemy(*this, "Common", place + Vector2{way, 0});
                enemy.FillHpTo(100'000);
                hits += enemy.OnHPChanged.Subscribe(noteHit);
            }
            wait += kFrameSeconds;
            Step();
            hadTargets = hadTargets && std::ranges::any_of(EnemiesOnField(), [&](const EnemyBase* enemy) {
                             return gun.attackSolver->IsTargetInAttackRange(&enemy->Object());
                         });
        }
        return deeds;
    }

    std::string Compare(const std::string& id) {
        StartOnOpenBoard(*this);
        auto& gun = PutUnit(*this, id, {1, 6}).Get<TowerBase>();
        StartEmptyFight(*this);
        CeaseFire(*this);
        for (TowerBase* unit : {&gun, &DragonUnit().Get<TowerBase>()}) {
            unit->SetMaxHp(1'000'000);
            unit->SetHp(1'000'000);
        }
        TowerTooltipData card;
        card.Fill(*gun.Data());
        card.SetLiveFigures(gun.UnitState());
        const Deeds deeds = Fight(gun, card.AttackRange);

        constexpr float kNearly = 0.95f;
        const float wait = card.UsesChargeTimeDisplay ? card.AttackSpeed : 1 / card.AttackSpeed;
        const std::string rest = Format("{0} s after each shot", gun.Data()->LoadDuration);
        if (kNearly * deeds.shortestWait > wait && UnitTexts::Description(id).find(rest) == std::string::npos)
            return Format("waits {0:F2} s, not {1:F2}", deeds.shortestWait, wait);
        if (deeds.farthestTarget < kNearly * card.AttackRange)
            return Format("reaches {0:F2} tiles, not {1:F2}", deeds.farthestTarget, card.AttackRange);
        if (deeds.hardestHit < std::floor(card.Attack))
            return Format("hits for {0}, not {1}", deeds.hardestHit, card.Attack);
        return "";
    }
};

TEST_F(CardsInFights, AGunIsAsQuickAsStrongAndReachesAsFarAsItSays) {
    std::vector<std::string> guns = MembersOf(Family::Guns);
    // They don't shoot from where they stand.
    std::erase_if(guns, [guards = MembersOf(Family::Guards)](const std::string& id) {
        return std::ranges::count(guards, id) > 0;
    });
    EXPECT_EQ(FaultsAmong(SomeOf(guns, 4), [&](const std::string& id) { return Compare(id); }), "");
}

}  // namespace
}  // namespace game
