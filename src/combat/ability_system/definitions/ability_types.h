#pragma once

#include "combat/ability_system/damage/gameplay_source.h"
#include "combat/ability_system/values/handles.h"
#include "engine/base/vector.h"

#include <cstdint>
#include <string_view>

namespace game {

enum class GameplayAbilityExecutionPolicy : std::int32_t {
    Instant,  // runs inside the activation
    Async,    // runs on until it ends or is cancelled
    Passive,  // as Async, but once at a time; may be rebuilt from a saved game
};
// What an activation does while the ability already runs.
enum class GameplayAbilityReactivationPolicy : std::int32_t {
    AllowConcurrent,
    RejectWhileRunning,
    CancelPrevious
};
enum class AbilityActivationStatus : std::int32_t {
    Activated,
    Completed,
    InvalidHandle,
    OwnerInactive,
    BlockedByTags,
    MissingRequiredTags,
    CostFailed,
    CooldownFailed,
    CustomRuleFailed,
    ExecutionFailed,
    AlreadyRunning,
};
// When several reasons come together, the largest wins.
enum class AbilityEndReason : std::int32_t {
    Completed,
    Cancelled,
    Failed,
    AbilityRemoved,
    OwnerDisabled,
    OwnerDied,
    OwnerRecycled,
};
std::string_view NameOf(AbilityActivationStatus value);

// Chosen for one activation; all zero means no target.
struct GameplayAbilityTargetData {
    EntityHandle target;
    engine::Vector2 position;
    engine::Vector2 direction;
};

// An ability as granted to one owner.
struct GameplayAbilitySpec {
    AbilityRuntimeId abilityRuntimeId;
    GameplaySource source;
    std::int32_t level = 0;
    // For the ability's own use.
    std::int32_t inputBindingId = 0;
    // Of the current activation; zero in a granted spec.
    GameplayAbilityTargetData targetData;
};

// A price paid at activation, from a float or an integer attribute.
struct GameplayAbilityCost {
    GameplayAttributeId attribute;
    float amount = 0;
    IntegerAttributeId integerAttribute;
    std::int64_t integerAmount = 0;

    GameplayAbilityCost() = default;
    GameplayAbilityCost(GameplayAttributeId attribute, float amount);
    GameplayAbilityCost(IntegerAttributeId attribute, std::int64_t amount);
    bool IsInteger() const { return integerAttribute.value > 0; }
};

struct AbilityActivationResult {
    AbilityActivationStatus status = AbilityActivationStatus::Activated;
    AbilityExecutionHandle execution;

    bool Succeeded() const { return status <= AbilityActivationStatus::Completed; }
};

}  // namespace game
