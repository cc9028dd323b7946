#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/base/function_ref.h"

#include <memory>
#include <span>
#include <string_view>

namespace engine {
class SceneObject;
}

namespace game {

class AttributeSourceIdentity;
class UnitState;

// The weight of every unit: two for each cell or else its pinned weight, plus its persistent bonus, the bonus
// of all units and its runtime bonus. An absent unit weighs 0 and can't be changed.
//
// All listeners run even when one fails; the failures then reach whoever made the change.
class WeightManager {
public:
    static constexpr float WEIGHT_PER_CELL = 2;

    // After the events of the units, and after a change of a global value.
    static Event<> OnWeightChanged;
    // The unit, its old weight and its new one.
    static Event<SceneObject*, float, float> OnUnitWeightChanged;

    static float GetBaseWeight(const SceneObject* unit);
    static float GetWeight(const SceneObject* unit);
    static float GetWeightWithoutRuntimeBonus(const SceneObject* unit);
    static float GetRuntimeBonusWeight(const SceneObject* unit);
    static float GetRuntimeBonusWeight(const SceneObject* unit, std::string_view sourceKey);
    static float GetPersistentBonusWeight(const SceneObject* unit);
    static float GetWeightExcludingRuntimeBonusSource(const SceneObject* unit, std::string_view sourceKey);
    static float GetWeightExcludingRuntimeBonusSources(const SceneObject* unit,
                                                       std::span<const std::string_view> sourceKeys);

    // ---- a pinned weight replaces only that of the cells
    static bool HasFixedWeight(const SceneObject* unit);
    static void SetFixedWeight(SceneObject* unit, float weight);
    static void RemoveFixedWeight(SceneObject* unit);

    // ---- the runtime bonus; a key remembers which part of it a source gave
    static void AddBonusWeight(SceneObject* unit, float amount, std::string_view sourceKey = {});
    static void RemoveBonusWeight(SceneObject* unit, float amount, std::string_view sourceKey = {});
    // Forgets all keyed parts.
    static void SetBonusWeight(SceneObject* unit, float amount);
    static void SetBonusWeightContribution(SceneObject* unit, std::string_view sourceKey, float amount);
    static void RemoveBonusWeightContribution(SceneObject* unit, std::string_view sourceKey);

    // ---- the persistent bonus lives in the unit's state, and travels with it through saves and storage
    // Takes effect at the next safe point of the ability system.
    static void AddPersistentBonusWeight(SceneObject* unit, UnitState* state, float amount,
                                         const std::shared_ptr<const AttributeSourceIdentity>& source);
    static void RestorePersistentBonusWeight(SceneObject* unit, const UnitState* state);
    static void ReleasePersistentBonusWeight(const SceneObject* unit);

    static void SnapshotDestroyedWeight(const SceneObject* unit);
    // The present weight when none was recorded.
    static float GetDestroyedWeight(const SceneObject* unit);
    static void ClearDestroyedWeightSnapshot(const SceneObject* unit);

    // ---- all living towers and genes together
    static float GetTotalWeight();
    static void CaptureCombatStartTotalWeightSnapshot();
    static float GetCombatStartTotalWeightSnapshot();
    static void SetGlobalPerUnitBonusWeight(float amount);
    static float GetGlobalPerUnitBonusWeight();
    static void SetGlobalTotalWeightOffset(float amount);
    static float GetGlobalTotalWeightOffset();

    // Inside a batch each unit is told of once, at the end of the outermost one.
    static void BeginWeightChangeBatch();
    static void EndWeightChangeBatch();
    // Ends the batch also when the changes throw.
    static void RunWeightChangeBatch(FunctionRef<void()> changes);

    // Also drops all listeners.
    static void Clear();
};

}  // namespace game
