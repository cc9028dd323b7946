#include "mechanics/towers/tower_tag_runtime_service.h"

#include <algorithm>

#include "combat/content/towers/station_configurations.h"
#include "combat/content/towers/tower_tag_configuration.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/statuses/status_session.h"
#include "core/vocabulary/item_family.h"
#include "engine/base/holds.h"
#include "field/entities/tower_base.h"
#include "mechanics/links/connector_runtime_service.h"
#include "mechanics/towers/guard_combat_runtime_service.h"
#include "mechanics/towers/guard_runtime_configuration.h"
#include "mechanics/towers/trap_adjacency_utility.h"
#include "mechanics/towers/trap_runtime_service.h"

namespace game {
namespace {

using enum EItemTag;

void AddRequirement(std::vector<EItemTag>& tags, EItemTag tag) {
    if (tag != None && !Holds(tags, tag)) tags.push_back(tag);
}

void AddRequirements(std::vector<EItemTag>& tags, const TowerTagEffectConfig& effect) {
    AddRequirement(tags, effect.RequiredTag);
    AddRequirement(tags, effect.SecondaryRequiredTag);
}

// What traps, guards and connectors count for themselves.
std::vector<EItemTag> FamiliesCountedBy(std::string_view towerId) {
    if (TrapAdjacencyUtility::CountsMechanicalItems(towerId))
        return {std::begin(TrapAdjacencyUtility::MechanicalFallbackTags),
                std::end(TrapAdjacencyUtility::MechanicalFallbackTags)};
    if (const GuardTraits* guard = GuardTraits::Find(towerId); guard && guard->tag)
        return {Guard, guard->tag->secondaryTag};
    if (ConnectorTowerConfiguration::Table().TryFindRow(towerId, 0)) return {Defend};
    return {};
}

// An effect that needs a number of stacks is all or nothing.
float MagnitudeOf(std::int32_t stacks, std::int32_t required, float perStack) {
    return perStack * static_cast<float>(required < 1 ? stacks : stacks >= required);
}

}  // namespace

void TowerTagRuntimeService::Dispose() {
    disposed_ = true;
    towers_.clear();
}

bool TowerTagRuntimeService::IsActive() const {
    return !disposed_ && session_.isActive();
}

bool TowerTagRuntimeService::TryConfigure(TowerBase* tower, const TowerTagConfiguration& configuration,
                                          std::vector<EItemTag>& affectedTags) {
    if (!IsActive() || !tower) return false;
    const CombatHostServices& services = session_.services;
    if (services.Traps()->ConfigureTag(tower, configuration, affectedTags) ||
        services.GuardCombat()->TryConfigureGuardTag(tower, configuration, affectedTags) ||
        services.Connectors()->TryConfigureTag(tower, configuration, affectedTags))
        return true;
    const auto effect = StatusRuntimeService::TryResolveTowerTagEffectConfig(configuration);
    if (!effect) return false;
    towers_[tower->Object().InstanceId()].configuration = *effect;
    AddRequirements(affectedTags, *effect);
    return true;
}

bool TowerTagRuntimeService::TryGetPreviewRequirements(const TowerTagConfiguration& configuration,
                                                       std::vector<EItemTag>& affectedTags) {
    const std::vector<EItemTag> counted = FamiliesCountedBy(configuration.contentId);
    for (const EItemTag tag : counted) AddRequirement(affectedTags, tag);
    if (!counted.empty()) return true;
    const auto effect = StatusRuntimeService::TryResolveTowerTagEffectConfig(configuration);
    if (effect) AddRequirements(affectedTags, *effect);
    return effect.has_value();
}

void TowerTagRuntimeService::ApplyLinkSnapshot(TowerBase* tower, const LinkTopology& links,
                                               FunctionRef<bool(const ILinkable*)> isAdjacent) {
    const TowerTagEffectConfig* stored = tower ? TryGetConfiguration(&tower->Object()) : nullptr;
    if (!stored) return;
    const TowerTagEffectConfig effect = *stored;
    const bool isWorking = !tower->IsMortgaged() && !tower->IsTemporarilyDisabled();
    TowerTagEffectStackState stacks;
    for (const Ref<ILinkable>& unit : links) {
        if (!isWorking || !unit || !isAdjacent(unit.Get())) continue;
        const auto carries = [&](EItemTag tag) { return IsOfFamily(unit->Tags(), tag); };
        const bool first = carries(effect.RequiredTag), second = carries(effect.SecondaryRequiredTag);
        stacks.PrimaryStack += effect.CountRequiredTagsSeparately ? first : first || second;
        stacks.SecondaryStack += effect.CountRequiredTagsSeparately ? second : first || second;
    }
    towers_.at(tower->Object().InstanceId()).stacks = stacks;
    session_.services.StatusRuntime()->ApplyTowerTagEffectValues(
        *tower, effect, MagnitudeOf(stacks.PrimaryStack, effect.RequiredStack, effect.MagnitudePerStack),
        MagnitudeOf(stacks.SecondaryStack, effect.SecondaryRequiredStack, effect.SecondaryMagnitudePerStack));
}

void TowerTagRuntimeService::Reset(SceneObject* towerObject) {
    if (!TryGetConfiguration(towerObject)) return;
    Entry& entry = towers_.at(towerObject->InstanceId());
    entry.stacks.reset();
    const TowerTagEffectConfig effect = entry.configuration;
    session_.services.StatusRuntime()->ResetTowerTagEffectValues(*towerObject, effect);
}

std::int32_t TowerTagRuntimeService::GetEffectState(TowerBase* tower, std::int32_t applyIndex) const {
    if (!IsActive() || applyIndex < 0 || !tower) return NoSuchEffect;
    const CombatHostServices& services = session_.services;
    std::int32_t state = NoSuchEffect;
    if (services.Traps()->TryGetTagEffectState(tower, applyIndex, state) ||
        services.GuardCombat()->TryGetGuardTagEffectState(tower, applyIndex, state) ||
        services.Connectors()->TryGetTagEffectState(tower, applyIndex, state))
        return state;
    const TowerTagEffectConfig* effect = TryGetConfiguration(&tower->Object());
    if (!effect || applyIndex >= (effect->HasSecondaryPart() ? 2 : 1)) return NoSuchEffect;
    const TowerTagEffectStackState stacks =
        TryGetStackState(&tower->Object()).value_or(TowerTagEffectStackState());
    const std::int32_t current = applyIndex == 0 ? stacks.PrimaryStack : stacks.SecondaryStack;
    const std::int32_t required = applyIndex == 0 ? effect->RequiredStack : effect->SecondaryRequiredStack;
    if (current < std::max(1, required)) return Inactive;
    return required > 0 ? RequirementMet : current;
}

const TowerTagEffectConfig* TowerTagRuntimeService::TryGetConfiguration(const SceneObject* owner) const {
    const auto entry = owner && IsActive() ? towers_.find(owner->InstanceId()) : towers_.end();
    return entry == towers_.end() ? nullptr : &entry->second.configuration;
}

std::optional<TowerTagEffectStackState> TowerTagRuntimeService::TryGetStackState(
    const SceneObject* owner) const {
    return TryGetConfiguration(owner) ? towers_.at(owner->InstanceId()).stacks : std::nullopt;
}

bool TowerTagRuntimeService::TryGetEffectRequirements(const SceneObject* towerObject, EItemTag& requiredTag,
                                                      EItemTag& secondaryRequiredTag,
                                                      bool& countSeparately) const {
    const TowerTagEffectConfig* effect = TryGetConfiguration(towerObject);
    requiredTag = effect ? effect->RequiredTag : None;
    secondaryRequiredTag = effect ? effect->SecondaryRequiredTag : None;
    countSeparately = effect && effect->CountRequiredTagsSeparately;
    return effect != nullptr;
}

}  // namespace game
