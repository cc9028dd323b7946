/*
 * Stores how the listed objects lie, once, under their ids, and writes it back at each
 * RestoreState. Objects with a rectangle have a map of their own, because they also need anchors,
 * pivot, anchored position and size. An object that joins the list after the save has no entry, so
 * a restore leaves it alone.
 */
#include "ui/widgets/motion/transform_state_recorder.h"

#include "engine/registry/register.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"

namespace game {

REGISTER_TYPE(TransformStateRecorder)
    .Field("targetObjects", &TransformStateRecorder::targetObjects)
    .Operation("SaveState", &TransformStateRecorder::SaveState)
    .Operation("RestoreState", &TransformStateRecorder::RestoreState);

namespace {

// A template, since the two kinds of state share these three fields but no base.
template <class State>
void PutBack(Transform& place, const State& state) {
    place.SetLocalPosition(state.LocalPosition);
    place.SetLocalRotation(state.LocalRotation);
    place.SetLocalScale(state.LocalScale);
}

}  // namespace

void TransformStateRecorder::SaveState() {
    if (hasStoredState) return;
    // Set even when the list is empty, so the list must be filled before the first save.
    hasStoredState = true;
    for (const Ref<SceneObject>& object : targetObjects) {
        if (!object) continue;
        const auto& at = object->Transform();
        if (const RectTransform* rect = at.TryRect())
            _storedRectTransformStates[object.Id()] = {
                rect->AnchoredPosition(), rect->SizeDelta(),  rect->Pivot(),      rect->AnchorMin(),
                rect->AnchorMax(),        at.LocalPosition(), at.LocalRotation(), at.LocalScale()};
        else
            _storedTransformStates[object.Id()] = {at.LocalPosition(), at.LocalRotation(), at.LocalScale()};
    }
}

void TransformStateRecorder::RestoreState() {
    for (const Ref<SceneObject>& object : targetObjects) {
        if (!object) continue;
        auto& at = object->Transform();
        const auto inRect = _storedRectTransformStates.find(object.Id());
        const auto plain = _storedTransformStates.find(object.Id());
        if (at.TryRect() && inRect != _storedRectTransformStates.end()) {
            const RectTransformState& state = inRect->second;
            // Anchors and pivot go back together with position and size, which are measured from
            // them.
            at.TryRect()->SetAll(state.AnchorMin, state.AnchorMax, state.Pivot, state.AnchoredPosition,
                                 state.SizeDelta);
            PutBack(at, state);
        } else if (plain != _storedTransformStates.end()) {
            PutBack(at, plain->second);
        }
    }
}

}  // namespace game
