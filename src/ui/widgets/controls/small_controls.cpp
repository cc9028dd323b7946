/*
 * Three small components that pass something on to a neighbour. SwichButton keeps an on/off state
 * and shows the matching sprite, SyncStateToParent hands its pointer events to the parent object,
 * and UIScroller shifts the visible part of a texture every update. Each works without its
 * neighbour: the reference is then empty and the call does nothing to the screen.
 */
#include "ui/widgets/controls/small_controls.h"

#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/object.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/graphics/raw_image.h"
#include "engine/ui/widgets/selectable.h"

namespace game {

REGISTER_TYPE(SwichButton)
    .Field("img", &SwichButton::img)
    .Field("defaultOnOff", &SwichButton::defaultOnOff)
    .Field("onSprite", &SwichButton::onSprite)
    .Field("offSprite", &SwichButton::offSprite)
    .Operation("SetIsOnWithoutNotify", &SwichButton::SetIsOnWithoutNotify)
    .Operation("OnClick", &SwichButton::OnClick);
REGISTER_TYPE(SyncStateToParent);
REGISTER_TYPE(UIScroller).Field("xSpeed", &UIScroller::xSpeed).Field("ySpeed", &UIScroller::ySpeed);

void SwichButton::SetIsOnWithoutNotify(bool isOn) {
    // The field is both the starting value and the current state, which OnClick reads to turn it
    // round. It is stored even if there is no image to show it.
    defaultOnOff = isOn;
    if (!img) img = TryGet<Image>();
    if (img) img->SetSprite(isOn ? onSprite : offSprite);
}

void SyncStateToParent::OnCreate() {
    // Only the direct parent is asked, and only once, so its components must exist by now; later
    // changes of parent aren't followed.
    const SceneObject* parent = Object().Parent();
    if (!parent) return;
    parentSelectable = parent->TryGet<Selectable>();
    parentClickHandler = parent->TryGet<PointerClickHandler>();
}
void SyncStateToParent::OnPointerDown(PointerEvent* event) {
    if (parentSelectable) parentSelectable->OnPointerDown(event);
}
void SyncStateToParent::OnPointerUp(PointerEvent* event) {
    if (parentSelectable) parentSelectable->OnPointerUp(event);
}
void SyncStateToParent::OnPointerEnter(PointerEvent* event) {
    if (parentSelectable) parentSelectable->OnPointerEnter(event);
}
void SyncStateToParent::OnPointerExit(PointerEvent* event) {
    if (parentSelectable) parentSelectable->OnPointerExit(event);
}
void SyncStateToParent::OnPointerClick(PointerEvent* event) {
    if (parentClickHandler) parentClickHandler->OnPointerClick(event);
}

void UIScroller::OnCreate() {
    image = TryGet<RawImage>();
}
void UIScroller::OnUpdate() {
    if (!image) return;
    Rect part = image->UvRect();
    // Speed is in texture widths a second: 0.5 over a step of 0.02 s moves x by 0.01. Width and
    // height stay as they were.
    part.x += xSpeed * Clock().Delta();
    part.y += ySpeed * Clock().Delta();
    image->SetUvRect(part);
}

}  // namespace game
