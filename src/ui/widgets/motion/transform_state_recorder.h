#pragma once

#include "core/prelude.h"
#include "engine/base/quaternion.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <unordered_map>
#include <vector>

namespace game {

// Remembers how some objects lie, for as long as it lives, and puts them back whenever asked.
class TransformStateRecorder : public Component {
public:
    struct TransformState {
        Vector3 LocalPosition;
        Quaternion LocalRotation;
        Vector3 LocalScale;
    };
    struct RectTransformState {
        Vector2 AnchoredPosition, SizeDelta, Pivot, AnchorMin, AnchorMax;
        Vector3 LocalPosition;
        Quaternion LocalRotation;
        Vector3 LocalScale;
    };

    std::vector<Ref<SceneObject>> targetObjects;

    std::int32_t TargetCount() const { return static_cast<std::int32_t>(targetObjects.size()); }
    // Only the first call counts.
    void SaveState();
    void RestoreState();

private:
    bool hasStoredState = false;
    std::unordered_map<std::int32_t, TransformState> _storedTransformStates;
    std::unordered_map<std::int32_t, RectTransformState> _storedRectTransformStates;
};

}  // namespace game
