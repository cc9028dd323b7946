#include "combat/ability_system/definitions/effect_types.h"

#include "engine/base/error.h"

#include <array>

namespace game {
namespace {

template <class E, std::size_t N>
std::string_view Pick(const std::array<std::string_view, N>& names, E value) {
    const auto index = static_cast<std::size_t>(value);
    return index < N ? names[index] : "?";
}

constexpr std::array<std::string_view, 5> kScopes = {"Target", "SourceEntity", "SourceType", "Provider", "Independent"};
constexpr std::array<std::string_view, 5> kDurationRefreshes = {
    "Never", "OnSuccessfulApplication", "OnStackChanged", "Always", "OnSuccessfulApplicationPreserveLongest"};
constexpr std::array<std::string_view, 2> kPeriodRefreshes = {"Never", "Reset"};
constexpr std::array<std::string_view, 3> kInvalidations = {"Keep", "RemoveContribution", "RemoveEffect"};
constexpr std::array<std::string_view, 9> kRejections = {
    "None",        "InvalidSource", "InvalidTarget", "InvalidDefinition", "ApplicationTags",
    "BlockedTags", "Immunity",      "CustomRule",    "Overflow"};

}  // namespace

std::string_view NameOf(GameplayEffectStackingScope value) { return Pick(kScopes, value); }
std::string_view NameOf(GameplayEffectDurationRefreshPolicy value) { return Pick(kDurationRefreshes, value); }
std::string_view NameOf(GameplayEffectPeriodRefreshPolicy value) { return Pick(kPeriodRefreshes, value); }
std::string_view NameOf(GameplayEffectSourceInvalidationPolicy value) { return Pick(kInvalidations, value); }
std::string_view NameOf(EffectRejectReason value) { return Pick(kRejections, value); }

GameplayEffectStackingPolicy::GameplayEffectStackingPolicy(
    GameplayEffectStackingScope scope_, GameplayEffectStackMagnitudePolicy magnitudePolicy_,
    std::int32_t maximumStacks_, GameplayEffectOverflowPolicy overflowPolicy_,
    GameplayEffectDurationRefreshPolicy durationRefreshPolicy_, GameplayEffectPeriodRefreshPolicy periodRefreshPolicy_,
    GameplayEffectSourceInvalidationPolicy sourceInvalidationPolicy_, bool refreshDurationOnOverflow_)
    : scope(scope_),
      magnitudePolicy(magnitudePolicy_),
      overflowPolicy(overflowPolicy_),
      durationRefreshPolicy(durationRefreshPolicy_),
      periodRefreshPolicy(periodRefreshPolicy_),
      sourceInvalidationPolicy(sourceInvalidationPolicy_),
      maximumStacks(maximumStacks_),
      refreshDurationOnOverflow(refreshDurationOnOverflow_) {
    if (maximumStacks < 1) engine::ThrowOutOfRange("maximumStacks");
}

}  // namespace game
