#pragma once

#include "core/prelude.h"
#include "engine/base/ordered_map.h"
#include "engine/scene/routine.h"

namespace game {

class LinkManager;

// The part of the link manager that tells of changes in weight. They are collected, and shown a frame later
// in whole numbers; what is left over waits for the unit's next change.
class LinkAuxiliaryTexts {
public:
    explicit LinkAuxiliaryTexts(LinkManager& manager) : manager_(manager) {}

    void OnUnitWeightChanged(SceneObject* object, float oldWeight, float newWeight);
    void ScheduleDeferredWeightFloatingFlush();
    void Forget(SceneObject& object);
    void Clear();

    // While a scope is open, single changes are ignored; each unit's net change is taken when it closes.
    bool IsScopeOpen() const { return auxiliaryFloatingTextSuppressDepth_ > 0; }
    void BeginScope();
    void EndScope();
    void CaptureAuxiliaryWeightBaseline(SceneObject* object);

private:
    using Weights = OrderedMap<Ref<SceneObject>, float>;

    bool MayShow(const SceneObject* object, bool ignoreScope = false) const;
    void DeferWeightFloatingChange(SceneObject& object, float change);
    Routine FlushNextFrame();
    void FlushDeferredWeightFloatingChangesCore();
    void ShowWeightFloatingChange(SceneObject& object, float change);

    LinkManager& manager_;
    Weights pendingWeightFloatingDeltaByUnit_;
    Weights deferredWeightFloatingChanges_;
    Weights auxiliaryWeightBaseline_;
    RoutineHandle flush_;
    std::int32_t auxiliaryFloatingTextSuppressDepth_ = 0;
};

}  // namespace game
