/*
 * Switches a button between its normal and highlighted look, and offers helpers that decide which
 * parts take the pointer and whether it has really left. Attach records the normal colour and
 * scales, and Set works from those records, so Attach must run first and while the element looks
 * normal.
 */
#include "ui/hud/hover_highlight.h"

#include "engine/base/numbers.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/selectable.h"

namespace game {

void HoverHighlight::Attach(const SceneObject& element, Label* label) {
    visual_ = FindPart(element, "Visual");
    const auto* button = element.TryGet<Selectable>();
    if (!visual_ && button && button->TargetGraphic()) visual_ = button->TargetGraphic()->Object();
    // Scaling the element itself would scale its label and pointer area too, so then no picture is
    // scaled.
    if (visual_ == &element) visual_ = nullptr;
    if (visual_) normalVisualScale_ = visual_->Transform().LocalScale();
    label_ = label;
    if (!label) return;
    label->SetPointerTarget(false);
    normalColor_ = label->Color();
    normalScale_ = label->Transform().LocalScale();
}

void HoverHighlight::Set(bool isHighlighted, const Look& look) {
    // Repeated calls with the same state do nothing, so a different look takes effect at the next
    // switch.
    if (std::exchange(isHighlighted_, isHighlighted) == isHighlighted) return;
    // The factor applies to the recorded scale and so does not build up: 0.8 with a factor of 1.1
    // gives 0.88 each time. A factor of 1 leaves the scale untouched.
    if (visual_ && !Approximately(look.visualScale, 1.0f))
        visual_->Transform().SetLocalScale(normalVisualScale_ * (isHighlighted ? look.visualScale : 1));
    if (!label_) return;
    label_->SetColor(isHighlighted ? look.labelColor : normalColor_);
    if (!Approximately(look.labelScale, 1.0f))
        label_->Transform().SetLocalScale(normalScale_ * (isHighlighted ? look.labelScale : 1));
}

SceneObject* HoverHighlight::FindPart(const SceneObject& element, std::string_view name) {
    if (SceneObject* own = element.FindChild(name)) return own;
    const SceneObject* motion = element.FindChild("Motion");
    return motion ? motion->FindChild(name) : nullptr;
}

void HoverHighlight::LetOnlyElementTakePointer(const SceneObject& element) {
    const Graphic* own = element.TryGet<Graphic>();
    if (!own) return;
    // It lies round the whole element, so the pointer never passes from one to the other.
    const SceneObject* touchArea = element.FindChild("TouchArea");
    for (Graphic* graphic : element.GetAllBelow<Graphic>(true))
        if (graphic != own && &graphic->Object() != touchArea) graphic->SetPointerTarget(false);
}

bool HoverHighlight::IsPointerStillInside(const Component& element, const PointerEvent* event) {
    const RectTransform* rect = element.Transform().TryRect();
    // An exit without an event counts as a real one.
    return event && !event->isTouch && !event->hit.graphic && rect &&
           ContainsScreenPoint(*rect, event->position, CameraOf(element.Transform()));
}

}  // namespace game
