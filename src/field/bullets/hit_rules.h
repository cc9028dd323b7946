#pragma once

#include "field/bullets/bullet_runtime.h"

#include <span>

namespace game {

class CombatHostServices;
class EnemyBase;
class GameplayBulletHitSink;
struct GameplayTooltipSnapshot;

// A bullet's hit, or its end, while a rule runs on it.
struct HitRuleRun {
    const CombatHostServices& services;
    BulletRuntime& bullet;
    BulletWorld& world;
    const BulletHitContext& hit;
    // Both only in the stages of a hit on an enemy, which also has its damage record.
    EnemyBase* enemy = nullptr;
    GameplayBulletHitSink* sink = nullptr;
    bool hasStolenLife = false;

    // The rule's own tower, else that of the bullet; null when both are gone.
    TowerBase* TowerOf(const ProjectileHitRuleSpec& rule) const;
    // The tower's object, else what has fired.
    SceneObject* SourceOf(const ProjectileHitRuleSpec& rule) const;
    // Where it was hit, else the middle of the target. Both lie at the bullet's depth.
    Vector3 Position() const;
    Vector3 TargetCenter() const;
};

// What a type of rule does, and when: one row, in the file of its kind.
struct HitRule {
    ProjectileHitRuleType type;
    ProjectileHitRuleStage when;
    void (*run)(HitRuleRun& run, const ProjectileHitRuleSpec& rule);
    // Adds what the first hit brings by it to the card of its gun. Null for a rule without poison, wounds and
    // life steal, and for one that leaves them on the ground.
    void (*tell)(GameplayTooltipSnapshot& card, const ProjectileHitRuleSpec& rule) = nullptr;
    // It is built like a shot of the gun, and brings once more what the hit has brought.
    bool isAnotherShot = false;

    static const HitRule& Of(ProjectileHitRuleType type);

    static std::span<const HitRule> OfDamage();  // staged_hit_rules.cpp
    static std::span<const HitRule> OfAreas();   // area_hit_rules.cpp
    static std::span<const HitRule> OfField();   // field_hit_rules.cpp
};

// Takes the rules of the first hit, or those of the end, off the bullet and runs them.
void TriggerProjectileLifecycleHitRules(const CombatHostServices& services, BulletRuntime& bullet,
                                        const BulletHitContext& hit, BulletWorld& world, bool isRefused);
void TriggerProjectileLifecycleEndRules(const CombatHostServices& services, BulletRuntime& bullet,
                                        const BulletHitContext& end, BulletWorld& world);

}  // namespace game
