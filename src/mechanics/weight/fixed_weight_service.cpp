/*
 * Remembers which units it has pinned, by instance id, and unpins them on Release or Dispose.
 * Registering a unit again releases the old pin first, and after Dispose it throws.
 */
#include "mechanics/weight/fixed_weight_service.h"

#include "engine/scene/object.h"
#include "mechanics/weight/weight_manager.h"

namespace game {

FixedWeightService::FixedWeightService()
    : FixedWeightService(WeightManager::SetFixedWeight, WeightManager::RemoveFixedWeight) {}

void FixedWeightService::Register(SceneObject* unit, float weight) {
    if (disposed_) ThrowDisposed("FixedWeightService");
    if (!unit) return;
    Release(unit->InstanceId());
    // A listener of the unpinning may have ended the session.
    if (disposed_) return;
    owners_.InsertOrAssign(unit->InstanceId(), unit);
    // A negative weight is pinned as 0.
    apply_(unit, std::max(0.0f, weight));
}

void FixedWeightService::Release(std::int32_t objectId) {
    const Ref<SceneObject>* registered = owners_.Find(objectId);
    if (!registered) return;
    SceneObject* unit = registered->Get();
    // The entry goes before remove_ runs, so a listener that calls back finds the unit already
    // released.
    owners_.Remove(objectId);
    if (unit) remove_(unit);
}

void FixedWeightService::Dispose() {
    if (std::exchange(disposed_, true)) return;
    std::vector<std::exception_ptr> failures;
    // A failing removal doesn't keep the others from being unpinned; the failures are thrown
    // together at the end.
    for (const auto& [id, unit] : std::exchange(owners_, {})) {
        try {
            if (unit) remove_(unit.Get());
        } catch (...) {
            failures.push_back(std::current_exception());
        }
    }
    if (!failures.empty())
        throw Error(ErrorKind::Aggregate, "固定质量宿主清理失败。", {}, std::move(failures));
}

}  // namespace game
