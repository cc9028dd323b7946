#include "engine/ui/widgets/selectable.h"

#include "engine/render/sprite.h"
#include "engine/scene/object.h"
#include "engine/scene/routine.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/ui/pointer/pointer_events.h"

#include <algorithm>

namespace engine {
namespace {

Routine LightUpInTime(Ref<Selectable> widget) {
    while (!widget->TakesPress()) co_await NextFrame();
    widget->ShowLook(widget->Look(), false);
}

}  // namespace

bool Selectable::IsInteractable() const {
    return isInteractable_ && CanvasGroup::Above(Object()).isInteractable;
}

void Selectable::SetInteractable(bool isInteractable) {
    if (isInteractable_ == isInteractable) return;
    isInteractable_ = isInteractable;
    RefreshLook();
}

void Selectable::TakeNoPressFor(double seconds) {
    const double now = World().Module<PointerEvents>().SecondsToLook();
    // A double click in the time to read makes that no shorter.
    takesPressFrom_ = seconds > 0 ? std::max(takesPressFrom_, now + seconds) : now;
    if (isHovered_) RefreshLook();
}

bool Selectable::TakesPress() const {
    return World().Module<PointerEvents>().SecondsToLook() >= takesPressFrom_;
}

void Selectable::OnAttached() {
    target_ = TryGet<Graphic>();
}

void Selectable::SetTargetGraphic(Ref<Graphic> graphic) {
    target_ = std::move(graphic);
    RefreshLook(true);
}

void Selectable::SetTransition(LookTransition transition) {
    if (transition_ == transition) return;
    // What the old way has done to the graphic goes with it.
    if (IsLive()) ShowLook(WidgetLook::Normal, true);
    transition_ = transition;
    RefreshLook(true);
}

void Selectable::SetTints(const LookTints& tints) {
    tints_ = tints;
    RefreshLook(true);
}

void Selectable::SetSprites(const LookSprites& sprites) {
    sprites_ = sprites;
    RefreshLook(true);
}

WidgetLook Selectable::Look() const {
    if (!IsInteractable()) return WidgetLook::Disabled;
    if (isPressed_) return WidgetLook::Pressed;
    if (isSelected_ && !World().Module<PointerEvents>().IsSelectedByPress()) return WidgetLook::Selected;
    // Light invites to press.
    return isHovered_ && TakesPress() ? WidgetLook::Highlighted : WidgetLook::Normal;
}

void Selectable::RefreshLook(bool instantly) {
    if (!IsLive()) return;
    ShowLook(Look(), instantly);
    if (isHovered_ && !TakesPress()) StartRoutine(LightUpInTime(this));
}

void Selectable::ShowLook(WidgetLook look, bool instantly) {
    if (!target_.Id()) target_ = TryGet<Graphic>();
    Graphic* target = target_.Get();
    if (!target) return;
    if (transition_ == LookTransition::Tint) {
        const Color* tints[] = {&tints_.normal, &tints_.highlighted, &tints_.pressed, &tints_.selected,
                                &tints_.disabled};
        target->SetTint(*tints[static_cast<int>(look)] * tints_.multiplier,
                        instantly ? 0 : tints_.fadeSeconds);
    } else if (transition_ == LookTransition::SpriteSwap) {
        const Ref<Sprite> none;
        const Ref<Sprite>* sprites[] = {&none, &sprites_.highlighted, &sprites_.pressed, &sprites_.selected,
                                        &sprites_.disabled};
        if (auto* image = dynamic_cast<Image*>(target))
            image->SetOverrideSprite(*sprites[static_cast<int>(look)]);
        target->SetContentShift(look == WidgetLook::Pressed ? sprites_.pressedShift : Vector2{});
    }
}

void Selectable::Select() {
    World().Module<PointerEvents>().Select(&Object());
    RefreshLook();
}

void Selectable::OnPointerEnter(PointerEvent*) {
    isHovered_ = true;
    RefreshLook();
}

void Selectable::OnPointerExit(PointerEvent*) {
    isHovered_ = false;
    RefreshLook();
}

void Selectable::OnPointerDown(PointerEvent* event) {
    if (event && event->button != PointerButton::Left) return;
    isPressed_ = true;
    RefreshLook();
}

void Selectable::OnPointerUp(PointerEvent* event) {
    if (event && event->button != PointerButton::Left) return;
    isPressed_ = false;
    RefreshLook();
}

void Selectable::OnSelect() {
    isSelected_ = true;
    RefreshLook();
}

void Selectable::OnDeselect() {
    isSelected_ = false;
    RefreshLook();
}

void Selectable::OnLiveChanged(bool isLive) {
    auto& events = World().Module<PointerEvents>();
    if (isLive) return RefreshLook(true);
    // No exit and no release will come.
    isHovered_ = isPressed_ = isSelected_ = false;
    events.Forget(Object());
    ShowLook(WidgetLook::Normal, true);
}

}  // namespace engine
