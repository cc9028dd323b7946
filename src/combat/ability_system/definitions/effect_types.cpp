/*
 * Gives five of the effect enums their names for diagnostics and builds a checked stacking policy.
 * Each NameOf pairs its value with a table through NameIn, and the entries of a table stand in the
 * order of the enumerators in the header, so a table and its enum have to change together. The
 * constructor copies its arguments and then refuses a stack limit below 1.
 */
#include "combat/ability_system/definitions/effect_types.h"

#include "combat/ability_system/enum_names.h"
#include "engine/base/error.h"

namespace game {
namespace {

// SourceType has the value 2 and its name is the third entry. An enumerator put in the middle of
// the enum needs its name at the same place here, or the later names no longer fit.
constexpr std::array<std::string_view, 5> kScopes = {"Target", "SourceEntity", "SourceType", "Provider",
                                                     "Independent"};
constexpr std::array<std::string_view, 5> kDurationRefreshes = {
    "Never", "OnSuccessfulApplication", "OnStackChanged", "Always", "OnSuccessfulApplicationPreserveLongest"};
constexpr std::array<std::string_view, 2> kPeriodRefreshes = {"Never", "Reset"};
constexpr std::array<std::string_view, 3> kInvalidations = {"Keep", "RemoveContribution", "RemoveEffect"};
// The size is written out: a tenth name would not compile, but a name left out would leave an
// empty text at the end.
constexpr std::array<std::string_view, 9> kRejections = {
    "None",        "InvalidSource", "InvalidTarget", "InvalidDefinition", "ApplicationTags",
    "BlockedTags", "Immunity",      "CustomRule",    "Overflow"};

}  // namespace

std::string_view NameOf(GameplayEffectStackingScope value) {
    return NameIn(kScopes, value);
}
std::string_view NameOf(GameplayEffectDurationRefreshPolicy value) {
    return NameIn(kDurationRefreshes, value);
}
std::string_view NameOf(GameplayEffectPeriodRefreshPolicy value) {
    return NameIn(kPeriodRefreshes, value);
}
std::string_view NameOf(GameplayEffectSourceInvalidationPolicy value) {
    return NameIn(kInvalidations, value);
}
std::string_view NameOf(EffectRejectReason value) {
    return NameIn(kRejections, value);
}

GameplayEffectStackingPolicy::GameplayEffectStackingPolicy(
    GameplayEffectStackingScope scope_, GameplayEffectStackMagnitudePolicy magnitudePolicy_,
    std::int32_t maximumStacks_, GameplayEffectOverflowPolicy overflowPolicy_,
    GameplayEffectDurationRefreshPolicy durationRefreshPolicy_,
    GameplayEffectPeriodRefreshPolicy periodRefreshPolicy_,
    GameplayEffectSourceInvalidationPolicy sourceInvalidationPolicy_, bool refreshDurationOnOverflow_)
    : scope(scope_),
      magnitudePolicy(magnitudePolicy_),
      overflowPolicy(overflowPolicy_),
      durationRefreshPolicy(durationRefreshPolicy_),
      periodRefreshPolicy(periodRefreshPolicy_),
      sourceInvalidationPolicy(sourceInvalidationPolicy_),
      maximumStacks(maximumStacks_),
      refreshDurationOnOverflow(refreshDurationOnOverflow_) {
    // A limit of 0 or -3 throws, 1 passes. Later assignments to the public field are not checked.
    if (maximumStacks < 1) engine::ThrowOutOfRange("maximumStacks");
}

}  // namespace game
