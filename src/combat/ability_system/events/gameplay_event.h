#pragma once

#include "combat/ability_system/flags.h"
#include "combat/ability_system/interned_text.h"
#include "combat/ability_system/values/handles.h"

#include <cstdint>

namespace game {

class ProjectileEffectSpecWriter;

enum class GameplayEventType : std::int32_t {
    Custom,  // with an id of its own
    AttackStarted,
    ProjectileBuilding,  // to the shooter, while the shot can still be changed
    ProjectileSpawned,
    HitValidated,
    DamagePreparing,   // the last chance to refuse a hit
    DamageCalculated,  // the last chance to change its amount and flags
    HealthCommitted,
    DamageCommitted,
    KillConfirmed,
    ProjectileEnded,
    EffectAdded,
    EffectMerged,
    EffectStackChanged,
    EffectPeriodic,
    EffectRemoved,
    EffectRejected,
    AbilityActivated,
    AbilityEnded,
    AbilityCancelled,
    DamageRejected,
    CombatStarted,
    CombatEnded,
};
inline constexpr std::int32_t kGameplayEventTypeCount = 23;

enum class GameplayEventFlags : std::int32_t {
    None = 0,
    Rejected = 1,
    Critical = 2,
    Periodic = 4,
    Killed = 8,
    DirectWeaponHit = 16,
    TriggeredByFrozen = 32,
};
template <>
inline constexpr bool kIsFlagSet<GameplayEventFlags> = true;

// What a listener of ProjectileBuilding may write to besides the effects. The bullets' own writers derive
// from these; listeners ask for the type they know.
class IProjectileRuleWriter {
public:
    virtual ~IProjectileRuleWriter() = default;
};
class IProjectileModifierWriter {
public:
    virtual ~IProjectileModifierWriter() = default;
};

// One event. It is large: pass it by reference. Listeners are called one after the other with the same
// record, and see what those before them changed.
struct GameplayEvent {
    GameplayEventType type = GameplayEventType::Custom;
    std::int32_t customEventId = 0;
    EntityHandle source;
    EntityHandle target;
    AbilityHandle ability;
    AbilityExecutionHandle abilityExecution;
    EffectHandle effect;
    ProjectileHandle projectile;

    // Only during ProjectileBuilding, and not to be kept.
    ProjectileEffectSpecWriter* projectileEffects = nullptr;
    IProjectileRuleWriter* projectileRules = nullptr;
    IProjectileModifierWriter* projectileModifiers = nullptr;

    float value = 0;  // damage or magnitude
    float bypassArmorDamage = 0;
    std::int32_t intValue = 0;  // the hit's payload, the stacks, the reason: by type
    GameplayEventFlags flags = GameplayEventFlags::None;

    // Of a committed hit; filled when the flag is set.
    bool hasIntegerResourceAmounts = false;
    std::int64_t healthLost = 0;
    std::int64_t armorAbsorbed = 0;
    std::int64_t overkill = 0;

    // Which damage this belongs to, which one led to it, and which began the chain.
    std::int64_t causeId = 0;
    std::int64_t parentCauseId = 0;
    std::int64_t rootCauseId = 0;
    std::int32_t damageTypeId = 0;
    std::int32_t damageSourceType = 0;
    InternedText contentId;
};

}  // namespace game
