#pragma once

#include "catalog/damage/damage_info.h"
#include "engine/base/event.h"

namespace game {

// What a hit did to its target. The default one means that nothing was committed.
struct HostDamageResult {
    std::int32_t ResolvedDamage = 0;  // What was left after the target's own rules.
    std::int32_t AppliedDamage = 0;   // The part of it that health could take.
    bool Killed = false;
    bool Committed = false;  // Some damage reached the target's health.
    bool operator==(const HostDamageResult&) const = default;
};

// Whatever has health and can be hit. Sources deliver their hits through HostDamageCommit.
class IDamageable {
public:
    virtual ~IDamageable() = default;

    virtual std::int32_t Hp() const = 0;
    virtual void SetHp(std::int32_t hp) = 0;
    virtual std::int32_t MaxHp() const = 0;
    virtual void SetMaxHp(std::int32_t maxHp) = 0;
    virtual bool IsDead() const = 0;

    // Both are raised only for hits that come from outside the combat commit. The first false vetoes.
    Event<DamageInfo&> OnUnitHurt;
    Question<bool, DamageInfo&> OnUnitHitBefore;

    virtual void TakeDamage(DamageInfo& hit) = 0;
    virtual void RecoverHp(std::int32_t amount) = 0;
    virtual UnitHealingResult RecoverHpWithResult(std::int32_t amount) = 0;
    // False when the hit is vetoed.
    virtual bool BeforeHitted(DamageInfo& hit) = 0;
};

// The target's side of the two steps of HostDamageCommit: first the veto, then the damage.
class ICombatDamageHost {
public:
    virtual ~ICombatDamageHost() = default;

    // Raised after armor and before health falls; a listener may still change the damage.
    Event<DamageInfo&> OnCombatDamageResolving;
    // The first false vetoes the hit.
    Question<bool, DamageInfo&> OnCombatDamageBefore;

    virtual bool BeforeCombatDamage(DamageInfo& hit) = 0;
    virtual void TakeCombatDamage(DamageInfo& hit) { TakeCombatDamageWithResult(hit); }
    virtual HostDamageResult TakeCombatDamageWithResult(DamageInfo& hit) = 0;
};

}  // namespace game
