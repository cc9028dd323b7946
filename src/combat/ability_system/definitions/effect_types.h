/*
 * Holds the vocabulary that the effect code shares: how an effect lasts, stacks and ends, what one
 * application carries, and what comes of it. A GameplayEffectSpec describes one application, a
 * GameplayEffectStackingPolicy says how it combines with earlier ones, an EffectStackKey tells
 * which ones may combine, and an EffectApplyResult reports the outcome. A resolver can make a spec
 * for a particular target out of a template before it is applied. These are plain values, mostly
 * compared member by member, and some defaults carry a meaning, such as a period of -1.
 */
#pragma once

#include "combat/ability_system/damage/gameplay_source.h"
#include "combat/ability_system/flags.h"
#include "combat/ability_system/values/handles.h"

#include <cstdint>
#include <string_view>

namespace game {

// Diagnostics reads Infinite to print ∞ in place of the remaining seconds.
enum class GameplayEffectDurationType : std::int32_t { Instant, Duration, Infinite };
// What a long frame does with the periods that it missed.
enum class GameplayEffectPeriodExecutionPolicy : std::int32_t { CatchUp, OncePerTick };
// Which part of the source decides whether two applications merge.
enum class GameplayEffectStackingScope : std::int32_t {
    // These five stand in the same order as kScopes in effect_types.cpp, which names them.
    Target,
    SourceEntity,
    SourceType,
    Provider,
    Independent
};
// How stack counts combine. The magnitude is always the latest one's.
enum class GameplayEffectStackMagnitudePolicy : std::int32_t { Add, Replace, Maximum, Minimum, Custom };
enum class GameplayEffectOverflowPolicy : std::int32_t { Clamp, Reject, RemoveEffect, ExecuteLogic };
// kDurationRefreshes in effect_types.cpp follows this order. Always is 3 there and here, so a new
// policy is easiest to add at the end.
enum class GameplayEffectDurationRefreshPolicy : std::int32_t {
    Never,
    OnSuccessfulApplication,
    OnStackChanged,
    Always,
    OnSuccessfulApplicationPreserveLongest,
};
enum class GameplayEffectPeriodRefreshPolicy : std::int32_t { Never, Reset };
enum class GameplayEffectSourceInvalidationPolicy : std::int32_t { Keep, RemoveContribution, RemoveEffect };
enum class GameplayEffectRemovalReason : std::int32_t {
    Expired,
    Dispelled,
    SourceRemoved,
    OwnerDisabled,
    OwnerDied,
    OwnerRecycled,
    Overflow,
    RemovalTagMatched,
    Replaced,
    ExecutionFailed,
    Consumed,
};
// Succeeded() in EffectApplyResult draws the line: Rejected is a failure, Overflowed is one if a
// reason is given, and the rest are successes.
enum class EffectApplyStatus : std::int32_t { Rejected, Queued, Executed, Added, Merged, Overflowed };
enum class EffectRejectReason : std::int32_t {
    // Stays first: an EffectApplyResult starts with it, and Succeeded() takes it to mean that
    // nothing was refused.
    None,
    InvalidSource,
    InvalidTarget,
    InvalidDefinition,
    ApplicationTags,
    BlockedTags,
    Immunity,
    CustomRule,
    Overflow,
};

// For diagnostics.
std::string_view NameOf(GameplayEffectStackingScope value);
std::string_view NameOf(GameplayEffectDurationRefreshPolicy value);
std::string_view NameOf(GameplayEffectPeriodRefreshPolicy value);
std::string_view NameOf(GameplayEffectSourceInvalidationPolicy value);
std::string_view NameOf(EffectRejectReason value);

// The container looks at the two about duration; the status rules set and read the others.
enum class GameplayEffectSpecFlags : std::int32_t {
    // Each flag is one bit, so that flags combine without loss: PeriodicDamage with
    // InfiniteDuration is 1 + 8 = 9. The next free bit is 256.
    None = 0,
    PeriodicDamage = 1,
    IgnoreResistance = 2,
    FromProjectile = 4,
    InfiniteDuration = 8,
    AccumulateDurationOnRefresh = 16,
    AfterCriticalHit = 32,
    TriggeredByFrozen = 64,
    FromWaterPuddlePropagation = 128,
};
// Marks the enum as a set of bits, unlike the enums above, whose values exclude one another.
template <>
inline constexpr bool kIsFlagSet<GameplayEffectSpecFlags> = true;

// Not interchangeable with GameplayEffectSpecFlags: AfterCriticalHit is 1 here but 32 there, where
// 1 means PeriodicDamage. Translate flag by flag, don't cast.
enum class GameplayEffectSpecResolveContextFlags : std::int32_t {
    None = 0,
    AfterCriticalHit = 1,
    CriticalHit = 2
};
template <>
inline constexpr bool kIsFlagSet<GameplayEffectSpecResolveContextFlags> = true;

// How repeated applications of one effect combine.
struct GameplayEffectStackingPolicy {
    // The defaults from here on make up the policy that SingleTarget() returns.
    GameplayEffectStackingScope scope = GameplayEffectStackingScope::Target;
    GameplayEffectStackMagnitudePolicy magnitudePolicy = GameplayEffectStackMagnitudePolicy::Replace;
    GameplayEffectOverflowPolicy overflowPolicy = GameplayEffectOverflowPolicy::Clamp;
    GameplayEffectDurationRefreshPolicy durationRefreshPolicy =
        GameplayEffectDurationRefreshPolicy::OnSuccessfulApplication;
    GameplayEffectPeriodRefreshPolicy periodRefreshPolicy = GameplayEffectPeriodRefreshPolicy::Never;
    GameplayEffectSourceInvalidationPolicy sourceInvalidationPolicy =
        GameplayEffectSourceInvalidationPolicy::Keep;
    // Must be 1 or more. The long constructor checks that.
    std::int32_t maximumStacks = 1;
    bool refreshDurationOnOverflow = false;

    // One stack for each target.
    GameplayEffectStackingPolicy() = default;
    // The order of the parameters differs from that of the fields: maximumStacks comes third here
    // but seventh there. Throws an out-of-range error if it is below 1.
    GameplayEffectStackingPolicy(GameplayEffectStackingScope scope,
                                 GameplayEffectStackMagnitudePolicy magnitudePolicy,
                                 std::int32_t maximumStacks, GameplayEffectOverflowPolicy overflowPolicy,
                                 GameplayEffectDurationRefreshPolicy durationRefreshPolicy,
                                 GameplayEffectPeriodRefreshPolicy periodRefreshPolicy,
                                 GameplayEffectSourceInvalidationPolicy sourceInvalidationPolicy,
                                 bool refreshDurationOnOverflow);
    // A name for the default policy: scope Target, magnitude Replace, overflow Clamp and one stack
    // at most.
    static GameplayEffectStackingPolicy SingleTarget() { return {}; }
    bool operator==(const GameplayEffectStackingPolicy&) const = default;
};

struct GameplayEffectCueSet {
    GameplayCueId added;
    GameplayCueId stackChanged;
    GameplayCueId periodic;
    GameplayCueId removed;
    // The `added` cue lasts as long as the effect.
    bool addedIsPersistent = false;
};

// One application of an effect.
struct GameplayEffectSpec {
    EffectRuntimeId effectRuntimeId;
    EffectConfigHandle effectConfigHandle;
    GameplaySource source;
    std::int32_t stackDelta = 0;  // below 1 counts as 1
    float duration = 0;           // seconds; 0 or less: as the definition says
    std::int32_t level = 0;
    float magnitude = 0;
    // The marker is narrower than that of `duration`: a period of 0 is a value of its own, whereas
    // a duration of 0 still leaves the choice to the definition.
    float period = -1;  // seconds; exactly −1: as the definition says
    GameplayEffectSpecFlags flags = GameplayEffectSpecFlags::None;
    std::int64_t rootCauseId = 0;

    // Compares every field, the floats exactly. The tests use it to see that a slot of a writer
    // has been reset to a default spec.
    bool operator==(const GameplayEffectSpec&) const = default;
};

// Applications of one entity's effects with equal keys merge.
struct EffectStackKey {
    // All five fields take part in equality, so two applications that differ in one of them, say
    // the source's generation, stay apart.
    std::int32_t effectRuntimeId = 0;
    EffectConfigHandle effectConfigHandle;
    std::int32_t sourceIndex = 0;
    std::int32_t sourceGeneration = 0;
    std::int32_t scopeValue = 0;

    constexpr bool operator==(const EffectStackKey&) const = default;
    // Folds in the fields that equality compares, so equal keys have equal hashes. A new field
    // joins the equality by itself but has to be added here by hand, or keys that differ in
    // nothing else would all collide.
    constexpr std::int32_t GetHashCode() const {
        std::int32_t hash = CombineHash(effectRuntimeId, effectConfigHandle.GetHashCode());
        hash = CombineHash(hash, sourceIndex);
        hash = CombineHash(hash, sourceGeneration);
        return CombineHash(hash, scopeValue);
    }
};

struct EffectApplyResult {
    // A result nobody filled in therefore reads as a failure, although it names no reason.
    EffectApplyStatus status = EffectApplyStatus::Rejected;
    EffectHandle handle;
    EffectRejectReason rejectReason = EffectRejectReason::None;
    std::int32_t previousStackCount = 0;
    std::int32_t currentStackCount = 0;

    // "Queued" counts as success, but nothing has happened yet.
    constexpr bool Succeeded() const {
        // Overflowed with reason None succeeds, Overflowed with reason Overflow fails, and
        // Rejected fails whatever its reason, even None.
        return status != EffectApplyStatus::Rejected &&
               (status != EffectApplyStatus::Overflowed || rejectReason == EffectRejectReason::None);
    }
    static constexpr EffectApplyResult Rejected(EffectRejectReason reason) {
        // The handle and both stack counts keep their defaults, so a rejection reports 0 stacks
        // before and after, not what the target really has.
        return {.status = EffectApplyStatus::Rejected, .rejectReason = reason};
    }
    static constexpr EffectApplyResult Queued() { return {.status = EffectApplyStatus::Queued}; }
};

struct GameplayEffectSpecResolveContext {
    GameplayEffectSpecResolveContextFlags flags = GameplayEffectSpecResolveContextFlags::None;

    // Tests one bit. With flags of 3, this and IsCriticalHit() are both true.
    constexpr bool IsAfterCriticalHit() const {
        return HasAny(flags, GameplayEffectSpecResolveContextFlags::AfterCriticalHit);
    }
    constexpr bool IsCriticalHit() const {
        return HasAny(flags, GameplayEffectSpecResolveContextFlags::CriticalHit);
    }
};

// Turns the template specs that a projectile carries into those for one target, or drops them.
class IGameplayEffectSpecResolver {
public:
    virtual ~IGameplayEffectSpecResolver() = default;
    // The return value tells whether `resolved` is to be used; false means that this target
    // doesn't get the spec. `source` is const because the same template serves for further
    // targets.
    virtual bool TryResolve(EntityHandle target, const GameplayEffectSpec& source,
                            GameplayEffectSpecResolveContext context, GameplayEffectSpec& resolved) = 0;
};

}  // namespace game
