#pragma once

#include "combat/ability_system/values/handles.h"
#include "engine/base/color.h"
#include "field/bullets/bullet_info.h"
#include "field/bullets/bullet_runtime_effect.h"
#include "field/entities/attack_solver.h"

#include <optional>
#include <vector>

namespace game {

class TowerBase;

// A base strategy that sends a wave all round the tower, as wide as its range, in place of each bullet.
class ForceWaveAttackSolver final : public IAttackSolver {
public:
    ForceWaveAttackSolver(TowerBase* tower, TowerAttackSolver_Bullet* solver, SceneObject* bulletTemplate,
                          float freezeDuration, std::optional<Color> visualTint = {},
                          std::optional<Color> visualRippleTint = {});

    void ExecuteAttack() override;
    // False once it is released, or the tower has entered the session anew.
    bool IsCurrent() const;
    SceneObject* ResolvePrimaryTarget() const;
    void Release();

private:
    void SpawnWave(float range, SceneObject* target);

    Ref<TowerBase> tower_;
    Ref<TowerAttackSolver_Bullet> solver_;
    Ref<SceneObject> bulletPrefab_;
    float freezeDuration_;
    EntityHandle entity_;
    BulletInfo reusableBulletInfo_;
    std::vector<BulletEffectPtr> visualEffects_;
    bool released_ = false;
};

// Lets `interval` attacks pass, and makes the next one with another bullet, twice the attack and more push.
class IceColumnAttackDecorator final : public AttackDecorator {
public:
    IceColumnAttackDecorator(AttackSolverPtr wrapped, TowerAttackSolver_Bullet* solver, std::int32_t interval,
                             SceneObject* reinforcedBulletTemplate);

    AttackSolverPtr Rebuild(AttackSolverPtr wrapped, TowerAttackSolver_Bullet* solver) override;
    void ExecuteAttack() override;

private:
    std::int32_t interval_;
    std::int32_t remainingNormalAttacks_;
    Ref<SceneObject> reinforcedBulletPrefab_;
};

}  // namespace game
