/*
 * Scales the opacity of a branch of the scene and switches its widgets and pointer hits, each
 * object's result being gathered by a walk from it up through its parents.
 */
#include "engine/ui/canvas/canvas_group.h"

#include "engine/base/numbers.h"
#include "engine/scene/object.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/widgets/selectable.h"

namespace engine {

void CanvasGroup::SetAlpha(float alpha) {
    alpha_ = Clamp01(alpha);
}

void CanvasGroup::SetInteractable(bool isInteractable) {
    if (isInteractable_ == isInteractable) return;
    isInteractable_ = isInteractable;
    TellWidgets();
}

void CanvasGroup::SetIgnoresParents(bool ignores) {
    if (ignoresParents_ == ignores) return;
    ignoresParents_ = ignores;
    MarkCanvasOf(Object());
    TellWidgets();
}

void CanvasGroup::OnLiveChanged(bool) {
    MarkCanvasOf(Object());
    // Who is switched on or off with the object finds out by itself.
    if (Object().IsActive()) TellWidgets();
}

void CanvasGroup::TellWidgets() {
    for (Selectable* widget : Object().GetAllBelow<Selectable>(true))
        if (widget->IsLive()) widget->RefreshLook();
}

// Starts at the object itself. A disabled group is passed over along with its wish to ignore
// parents, while one that ignores them still counts itself before the walk ends. Alphas 0.5 and
// 0.5 give 0.25.
CanvasGroup::Combined CanvasGroup::Above(const SceneObject& object) {
    Combined all;
    for (const SceneObject* at = &object; at; at = at->Parent()) {
        const auto* group = at->TryGet<CanvasGroup>();
        if (!group || !group->IsEnabled()) continue;
        all.alpha *= group->alpha_;
        all.isInteractable &= group->isInteractable_;
        all.blocksPointer &= group->blocksPointer_;
        if (group->ignoresParents_) break;
    }
    return all;
}

}  // namespace engine
