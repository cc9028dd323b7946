#pragma once

#include "engine/base/random.h"
#include "field/entities/tower_attack_solver_bullet.h"

namespace game {

// Lets an attack fire one more shot, by chance. Each skill names itself as `Giver`, so that it can tell its
// own decorators from those of its twin.
template <class Giver>
class ExtraBulletDecorator final : public AttackDecorator {
public:
    static constexpr std::int32_t ExtraBulletBonus = 1;

    ExtraBulletDecorator(AttackSolverPtr wrapped, TowerAttackSolver_Bullet* solver, float extraChance)
        : AttackDecorator(std::move(wrapped), solver), chance(extraChance) {}

    AttackSolverPtr Rebuild(AttackSolverPtr wrapped, TowerAttackSolver_Bullet* solver) override {
        return std::make_shared<ExtraBulletDecorator>(std::move(wrapped), solver, chance);
    }
    void ExecuteAttack() override {
        if (_solver && _solver->parentTower && Random::Shared().Unit() < chance)
            _solver->ExecuteWithAdditionalProjectiles(*_wrapped, ExtraBulletBonus);
        else
            _wrapped->ExecuteAttack();
    }

private:
    float chance;
};

}  // namespace game
