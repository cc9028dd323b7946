#include "skills/services/timed_skill_projection_service.h"

#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/combat_runtime_utility.h"
#include "combat/statuses/spike_target_registry.h"
#include "field/entities/tower_base.h"

#include <algorithm>
#include <optional>

namespace game {
namespace {

template <class List, class Key>
auto FindIn(List& projections, const Key& key) {
    return std::ranges::find_if(projections, [&](const auto& projection) { return projection.key == key; });
}

template <class Projection, class Key>
std::optional<Projection> TakeFrom(std::vector<Projection>& projections, const Key& key) {
    const auto found = FindIn(projections, key);
    if (found == projections.end()) return std::nullopt;
    Projection taken = std::move(*found);
    projections.erase(found);
    return taken;
}

}  // namespace

void TimedSkillProjectionService::Bind(GameplayEntityMap* entityMap, SpikeTargetRegistry* spikes) {
    entityMap_ = entityMap;
    spikes_ = spikes;
}

TowerBase* TimedSkillProjectionService::TryGetTower(EntityHandle target) const {
    return entityMap_ ? entityMap_->TryGetTower(target) : nullptr;
}

SceneObject* TimedSkillProjectionService::TryGetObject(EntityHandle target) const {
    return entityMap_ ? entityMap_->TryGetObject(target) : nullptr;
}

bool TimedSkillProjectionService::CanApplyRadarTracking(EntityHandle target) {
    const TowerBase* tower = disposed ? nullptr : TryGetTower(target);
    return tower && !tower->IsDead();
}

void TimedSkillProjectionService::AddRadarTracking(EntityHandle target, EffectHandle effect) {
    const TimedSkillProjectionKey key{target, effect};
    if (disposed || FindIn(radars_, key) != radars_.end()) return;
    TowerBase* tower = TryGetTower(target);
    if (!tower) ThrowInvalidOperation("雷达追踪 Effect 找不到塔宿主。");
    radars_.push_back({key, tower, std::exchange(tower->isChaseTarget, true)});
}

void TimedSkillProjectionService::RemoveRadarTracking(EntityHandle target, EffectHandle effect) {
    if (const auto projection = TakeFrom(radars_, TimedSkillProjectionKey{target, effect})) Undo(*projection);
}

void TimedSkillProjectionService::Undo(const RadarTrackingProjection& projection) const {
    if (projection.Tower && projection.Tower == TryGetTower(projection.key.Target))
        projection.Tower->isChaseTarget = projection.OriginalTracking;
}

bool TimedSkillProjectionService::TryGetOriginalTracking(EntityHandle target, EffectHandle effect,
                                                         bool& tracking) const {
    const auto found = FindIn(radars_, TimedSkillProjectionKey{target, effect});
    if (found != radars_.end()) tracking = found->OriginalTracking;
    return found != radars_.end();
}

bool TimedSkillProjectionService::CanApplyPuffSpikes(EntityHandle target, std::int32_t stack) {
    const SceneObject* owner = disposed || stack <= 0 ? nullptr : TryGetObject(target);
    std::int32_t stacks = 0, damage = 0;
    return owner && SpikeHostQuery::TryGetState(owner, stacks, damage) && stacks > 0;
}

void TimedSkillProjectionService::AddPuffSpikes(EntityHandle target, EffectHandle effect,
                                                std::int32_t stack) {
    const TimedSkillProjectionKey key{target, effect};
    if (disposed || FindIn(puffs_, key) != puffs_.end()) return;
    SceneObject* owner = TryGetObject(target);
    if (!owner) ThrowInvalidOperation("膨化尖刺 Effect 找不到有效尖刺宿主。");
    const std::int32_t applied = spikes_->ApplyRuntimeStack(owner, stack);
    PuffSpikesProjection projection{key, owner, spikes_->CaptureRemovalWithResult(owner, applied)};
    if (disposed)
        Undo(projection);
    else
        puffs_.push_back(std::move(projection));
}

void TimedSkillProjectionService::RemovePuffSpikes(EntityHandle target, EffectHandle effect) {
    if (const auto projection = TakeFrom(puffs_, TimedSkillProjectionKey{target, effect})) Undo(*projection);
}

void TimedSkillProjectionService::Undo(const PuffSpikesProjection& projection) {
    const std::int32_t change = projection.Release ? projection.Release() : 0;
    if (projection.Owner)
        GameplayRuntimeUtility::ShowSpikeFloatingText(projection.Owner->Transform().Position(), change);
}

void TimedSkillProjectionService::Clear() {
    const auto puffs = std::exchange(puffs_, {});
    for (const RadarTrackingProjection& projection : std::exchange(radars_, {})) Undo(projection);
    std::vector<std::exception_ptr> failures;
    for (const PuffSpikesProjection& projection : puffs) {
        try {
            Undo(projection);
        } catch (...) {
            failures.push_back(std::current_exception());
        }
    }
    if (!failures.empty()) throw Error(ErrorKind::Aggregate, "定时技能投影清理失败。", {}, failures);
}

void TimedSkillProjectionService::Dispose() {
    if (!std::exchange(disposed, true)) Clear();
}

}  // namespace game
