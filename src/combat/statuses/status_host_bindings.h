#pragma once

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"
#include "engine/base/event.h"

// The hooks by which statuses reach into a unit's hits, gains and attacks. Each lets go of its unit when it
// ends, and does nothing once its entity is no longer that unit's. They listen with their own address, so
// they stay where they were made.
namespace game {

class EnemyBase;
class FieldItem;
class GameplayEntityMap;
class TowerAttackSolver_Bullet;
struct DamageInfo;

// Writes the bonus of an enemy's wounds into the hits that profit from them.
class WoundDamageHostBinding {
public:
    explicit WoundDamageHostBinding(const GameplayEntityMap& entityMap) : entityMap_(entityMap) {}
    WoundDamageHostBinding(const WoundDamageHostBinding&) = delete;

    static bool CanApplyWoundBonus(const DamageInfo& hit);

    void Attach(EnemyBase& enemy, EntityHandle entity, std::int32_t stacks);
    bool IsBoundTo(EntityHandle entity) const { return entity_ == entity; }
    // With 0 it rests, and goes on listening: wounds that heal often come back in the same life.
    void SetStackCount(std::int32_t stacks) { stackCount_ = stacks; }

private:
    bool ModifyDamage(DamageInfo& hit) const;

    const GameplayEntityMap& entityMap_;
    EntityHandle entity_;
    std::int32_t stackCount_ = 0;
    Subscription damageHandler_;
};

// Takes the damage out of every hit whose bullet carries acid.
class CorrosionDamageHostBinding {
public:
    CorrosionDamageHostBinding(const GameplayEntityMap& entityMap, EffectRuntimeId acidGrounded,
                               EffectRuntimeId acidPoison)
        : entityMap_(entityMap), acidGrounded_(acidGrounded), acidPoison_(acidPoison) {}
    CorrosionDamageHostBinding(const CorrosionDamageHostBinding&) = delete;

    void Attach(EnemyBase& enemy, EntityHandle entity);

private:
    bool CarriesAcid(const DamageInfo& hit) const;

    const GameplayEntityMap& entityMap_;
    EffectRuntimeId acidGrounded_;
    EffectRuntimeId acidPoison_;
    Subscription damageHandler_;
};

// Holds a tower's fire. The solver counts its suppressions, so each is made once and taken back once.
class DisabledItemHostBinding {
public:
    void Attach(TowerAttackSolver_Bullet& solver);
    // Runs the tower's own code, so it is called by hand and not by a destructor.
    void Forget();

private:
    Ref<TowerAttackSolver_Bullet> attackSolver_;
};

// Lets each armor gain and each heal of a tower or gene fail by chance.
class CripplingHostBinding {
public:
    explicit CripplingHostBinding(const GameplayEntityMap& entityMap) : entityMap_(entityMap) {}
    CripplingHostBinding(const CripplingHostBinding&) = delete;

    // The chance runs from 0 to 1.
    void Attach(FieldItem& item, EntityHandle entity, float blockChance);

private:
    std::int32_t FilterPositiveGain(std::int32_t amount) const;

    const GameplayEntityMap& entityMap_;
    EntityHandle entity_;
    float blockChance_ = 0;
    Subscription armorFilter_;
    Subscription healFilter_;
};

}  // namespace game
