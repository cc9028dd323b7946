#pragma once

#include "core/prelude.h"
#include "engine/base/ref.h"

#include <memory>
#include <string>
#include <typeindex>

namespace game {

class TowerAttackSolver_Bullet;

// One way to carry out a tower's attack.
class IAttackSolver {
public:
    virtual ~IAttackSolver() = default;
    virtual void ExecuteAttack() = 0;
};
// Shared, because a chain of strategies may be replaced by the very attack that runs through it.
using AttackSolverPtr = std::shared_ptr<IAttackSolver>;

// By these a modifier is found again when its owner takes it back.
class IModifierIdentifier {
public:
    virtual ~IModifierIdentifier() = default;
    virtual const std::string& ModifierID() const = 0;
    virtual std::type_index ModifierType() const = 0;
};

// A strategy that wraps the next one. The one that is registered with a solver is only a pattern: each
// rebuild of the chain asks it for a fresh decorator, so counters in decorators start again then.
class AttackDecorator : public IAttackSolver, public IModifierIdentifier {
public:
    const std::string& ModifierID() const override { return modifierID_; }
    std::type_index ModifierType() const override { return typeid(*this); }
    virtual AttackSolverPtr Rebuild(AttackSolverPtr wrapped, TowerAttackSolver_Bullet* solver) = 0;

protected:
    AttackDecorator(AttackSolverPtr wrapped, TowerAttackSolver_Bullet* solver);

    AttackSolverPtr _wrapped;
    Ref<TowerAttackSolver_Bullet> _solver;

private:
    std::string modifierID_;
};

}  // namespace game
