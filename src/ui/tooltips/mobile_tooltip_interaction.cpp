#include "ui/tooltips/mobile_tooltip_interaction.h"

#include "engine/input/input.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/world.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/window/screen.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/input_helper.h"
#include "run/loop/level_manager.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(MobileTooltipInteraction);

namespace {

// Of the shorter side of the screen. Less than a unit's press may wander: who strokes a thing isn't reading
// it.
constexpr float kTravelOfTap = 0.025f;

Ref<Tracked> owner;
Ref<Tracked> pressedOwner;  // What was pinned when this touch began.
std::function<void()> dismiss;
std::int32_t pressedFinger = -1;  // The one that came down last.
bool hasWandered = false;
Ref<MobileTooltipInteraction> instance;

REGISTER_HOOK(ProcessStage::Reset, "MobileTooltipInteraction", [] {
    owner = pressedOwner = nullptr;
    dismiss = nullptr;
    pressedFinger = -1;
    hasWandered = false;
    instance = nullptr;
});
REGISTER_HOOK(ProcessStage::AfterFirstScene, "MobileTooltipInteraction", [] {
    if (instance) return;
    SceneObject& holder = World::Current().Create("MobileTooltipInteraction");
    holder.World().KeepAcrossScenes(holder);
    instance = holder.Add<MobileTooltipInteraction>();
});

}  // namespace

bool MobileTooltipInteraction::Enabled() {
    return InputHelper::IsTouchInUse();
}

bool MobileTooltipInteraction::IsPinned(const Tracked* target) {
    return target && owner.Get() == target;
}

bool MobileTooltipInteraction::IsSecondTap(const Tracked* target) {
    return target && pressedOwner.Get() == target;
}

bool MobileTooltipInteraction::Toggle(Tracked* target, std::function<void()> onDismiss) {
    // The touch of this tap has closed the tooltip already, and the tap must not open it again.
    const bool wasOpen = IsPinned(target) || IsSecondTap(target);
    CancelGesture();
    if (wasOpen || hasWandered || !target) return false;
    owner = target;
    dismiss = std::move(onDismiss);
    return true;
}

void MobileTooltipInteraction::HandleClick(Tracked& target, const PointerEvent* click,
                                           const std::function<void()>& show, std::function<void()> hide) {
    if (!Enabled() || (click && click->isDragging)) return;
    // A pin may outlive its target for a frame.
    const auto hideIfAlive = [self = Ref(target), hide = std::move(hide)] {
        if (self) hide();
    };
    if (Toggle(&target, hideIfAlive)) show();
}

void MobileTooltipInteraction::Dismiss() {
    owner = nullptr;
    if (const std::function<void()> action = std::exchange(dismiss, nullptr)) action();
}

void MobileTooltipInteraction::BeginGesture() {
    pressedOwner = owner;
    Dismiss();
}

void MobileTooltipInteraction::CancelGesture() {
    Dismiss();
    pressedOwner = nullptr;
}

void MobileTooltipInteraction::OnUpdate() {
    const LevelManager* level = LevelManager::TryGetExisting();
    const auto state = level ? std::optional(level->State()) : std::nullopt;
    const bool isNewPhase = std::exchange(phase, state) != state;
    // The cards of a chest also open without a touch, when a thumb walks the princess into it.
    const bool wasWindowOpen = std::exchange(isWindowOpen, GameplayInputGate::IsHoverLocked());
    // Once the mouse has taken over, no further touch would take a pinned tooltip down.
    if (isNewPhase || (isWindowOpen && !wasWindowOpen) || !Enabled()) CancelGesture();
    if (!owner) Dismiss();

    const Vector2 screen = World().Module<Screen>().Size();
    const float limit = kTravelOfTap * std::min(screen.x, screen.y);
    for (const Touch& touch : Input::Shared().Touches()) {
        if (touch.phase == TouchPhase::Began) {
            pressPosition = touch.position;
            pressedFinger = touch.id;
            hasWandered = false;
            BeginGesture();
        } else if (touch.id == pressedFinger && (touch.position - pressPosition).Length() > limit) {
            hasWandered = true;
            CancelGesture();
        }
    }
}

}  // namespace game
