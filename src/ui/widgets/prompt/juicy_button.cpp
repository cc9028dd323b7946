/*
 * Drives a button's sprite, key label and scale from the pointer and the interact key. The pointer
 * hooks set flags; RefreshPressedState, run by them and by each update, joins those flags with the
 * key and turns a change into Press or Release. Either one replaces the single routine that owns
 * the scale, and the idle stretch follows once a release or pop-in is done. A click counts only
 * after a press that was allowed and not cancelled since.
 */
#include "ui/widgets/prompt/juicy_button.h"

#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/object.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/ui/text/label.h"
#include "field/grid/input/key_board_manager.h"

#include <algorithm>
#include <cmath>

namespace game {

REGISTER_TYPE(JuicyButton)
    .Field("background", &JuicyButton::background)
    .Field("normalSprite", &JuicyButton::normalSprite)
    .Field("hoveredSprite", &JuicyButton::hoveredSprite)
    .Field("pressedSprite", &JuicyButton::pressedSprite)
    .Field("buttonText", &JuicyButton::buttonText)
    .Field("mouse", &JuicyButton::mouse)
    .Field("animationSpeed", &JuicyButton::animationSpeed)
    .Field("baseScale", &JuicyButton::baseScale)
    .Field("pressedFactor", &JuicyButton::pressedFactor)
    .Field("idleStretchAmount", &JuicyButton::idleStretchAmount)
    .Field("idleSpeed", &JuicyButton::idleSpeed)
    .Field("bounceCurve", &JuicyButton::bounceCurve)
    .Operation("PlayPopIn", &JuicyButton::PlayPopIn);

namespace {

// Above the default animationSpeed of 12, so the button gives way faster than it comes back.
constexpr float kPressSpeed = 20;

bool IsPrimary(const PointerEvent* event) {
    // A missing event counts as the left button.
    return !event || event->button == PointerButton::Left;
}

}  // namespace

// ---- what it shows

void JuicyButton::RefreshKeyText() {
    const KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    if (!keys || !buttonText) return;
    // The tags go in two steps: "<b>E</b>" becomes "E</b>" here and "E" in the next line.
    const std::string name = ReplaceAll(keys->GetKeyName(EKeyBoardType::Interact), "<b>", "");
    buttonText->SetText(ReplaceAll(name, "</b>", ""));
    if (mouse) mouse->SetEnabled(name.empty());
}

void JuicyButton::OnKeyBindingChanged(EKeyBoardType action, EKeySlot, std::int32_t) {
    if (action == EKeyBoardType::Interact) RefreshKeyText();
}

void JuicyButton::RefreshSprite() {
    if (!background) return;
    // Pressed wins over hovered, and a missing sprite falls through: a pressed button without
    // pressedSprite can still show the hovered one.
    const bool isHovered = pointerHovered && hoveredSprite && InteractionAllowed();
    const Ref<Sprite>& sprite = isPressed && pressedSprite ? pressedSprite
                                : isHovered                ? hoveredSprite
                                                           : normalSprite;
    if (background->OverrideSprite() != sprite.Get()) background->SetOverrideSprite(sprite);
}

void JuicyButton::RefreshPressedState() {
    // The manager also cancels presses while the prompt is hidden, and no routine should start
    // then.
    if (!IsActiveAndEnabled()) return;
    const KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    const bool wantsPress =
        InteractionAllowed() && (pointerPressed || (keys && keys->GetKey(EKeyBoardType::Interact)));
    // Acts only on a change; otherwise the routine would begin anew in each frame of a held key.
    if (wantsPress && !isPressed) Press();
    if (!wantsPress && isPressed) Release();
}

void JuicyButton::Press() {
    isPressed = true;
    isIdle = false;
    Animate(ScaleRoutine({baseScale.x * pressedFactor.x, baseScale.y * pressedFactor.y, baseScale.z},
                         kPressSpeed));
    RefreshSprite();
}

void JuicyButton::Release() {
    isPressed = isIdle = false;
    Animate(ReleaseRoutine());
    RefreshSprite();
}

// ---- how it moves

void JuicyButton::Animate(Routine routine) {
    currentRoutine.Stop();
    currentRoutine = StartRoutine(std::move(routine));
}

Routine JuicyButton::ScaleRoutine(Vector3 target, float speed) {
    constexpr float kNear = 0.001f;
    for (;;) {
        const Vector3 scale = Transform().LocalScale();
        if ((target - scale).Length() <= kNear) break;
        // Covers a share of the remaining way: at speed 20 a frame of 0.02 s takes 0.4 of it. The
        // clamp lets a long frame land on the target instead of beyond it.
        const float part = std::clamp(Clock().UnscaledDelta() * speed, 0.0f, 1.0f);
        Transform().SetLocalScale(scale + (target - scale) * part);
        co_await NextFrame();
    }
    // The shares only draw near to the target, so the last bit within kNear is set outright.
    Transform().SetLocalScale(target);
}

Routine JuicyButton::ReleaseRoutine() {
    co_await ScaleRoutine(baseScale, animationSpeed);
    // Must be set before the await, or the idle loop ends at once.
    isIdle = true;
    co_await IdleRoutine();
}

Routine JuicyButton::PopInRoutine() {
    for (float t = 0; t < 1;) {
        // At the default speed of 12, t grows by 6 a second and the pop lasts about a sixth of a
        // second.
        t += Clock().UnscaledDelta() * animationSpeed * 0.5f;
        const float size = std::clamp(bounceCurve.Evaluate(t), 0.0f, 1.0f);
        Transform().SetLocalScale({baseScale.x * size, baseScale.y * 1.2f * size, baseScale.z});
        co_await NextFrame();
    }
    Transform().SetLocalScale(baseScale);
    isIdle = true;
    co_await IdleRoutine();
}

Routine JuicyButton::IdleRoutine() {
    while (isIdle) {
        // Width and height move against each other: with the defaults between 0.95 and 1.05, one
        // full swing in about 1.57 s.
        const auto stretch =
            static_cast<float>(std::sin(Clock().UnscaledTime() * static_cast<double>(idleSpeed))) *
            idleStretchAmount;
        Transform().SetLocalScale({baseScale.x + stretch, baseScale.y - stretch, baseScale.z});
        co_await NextFrame();
    }
}

void JuicyButton::PlayPopIn() {
    isIdle = false;
    Animate(PopInRoutine());
}

// ---- the pointer

void JuicyButton::ForgetPointer() {
    pointerPressed = clickEligible = false;
}

void JuicyButton::CancelPointerPress() {
    ForgetPointer();
    // If the interact key is held and interaction is allowed, the button stays pressed; only the
    // pointer's part ends.
    RefreshPressedState();
    RefreshSprite();
}

void JuicyButton::OnPointerEnter(PointerEvent*) {
    pointerHovered = true;
    RefreshSprite();
}

void JuicyButton::OnPointerExit(PointerEvent*) {
    pointerHovered = false;
    CancelPointerPress();
}

void JuicyButton::OnPointerDown(PointerEvent* event) {
    if (!IsPrimary(event) || !InteractionAllowed()) return;
    pointerPressed = clickEligible = true;
    RefreshPressedState();
    RefreshSprite();
}

void JuicyButton::OnPointerUp(PointerEvent* event) {
    if (!IsPrimary(event)) return;
    // clickEligible stays set, because the click arrives after the release.
    pointerPressed = false;
    RefreshPressedState();
    RefreshSprite();
}

void JuicyButton::OnPointerClick(PointerEvent* event) {
    if (!IsPrimary(event) || !clickEligible || !InteractionAllowed()) return;
    // Cleared before raising, so one press gives at most one click even if a listener comes back
    // here.
    clickEligible = false;
    Clicked.Raise();
}

// ---- hooks

void JuicyButton::OnUpdate() {
    // A press that loses its permission midway is forgotten, and doesn't revive when permission
    // returns.
    if (!InteractionAllowed()) ForgetPointer();
    RefreshPressedState();
    RefreshSprite();
}

void JuicyButton::OnEnable() {
    KeyBoardManager::OnKeyBindingChanged.Add(this, &JuicyButton::OnKeyBindingChanged);
    ForgetPointer();
    pointerHovered = isPressed = false;
    RefreshKeyText();
    RefreshSprite();
    PlayPopIn();
}

void JuicyButton::OnDisable() {
    KeyBoardManager::OnKeyBindingChanged.Remove(this, &JuicyButton::OnKeyBindingChanged);
    StopRoutines();
    currentRoutine = {};
    ForgetPointer();
    pointerHovered = isPressed = isIdle = false;
    RefreshSprite();
}

}  // namespace game
