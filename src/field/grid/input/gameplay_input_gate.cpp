#include "field/grid/input/gameplay_input_gate.h"

#include "engine/time/time_service.h"
#include "field/grid/input/input_helper.h"

namespace game {

GameplayInputGate::Lockers GameplayInputGate::actionLockers, GameplayInputGate::hoverLockers;

void GameplayInputGate::LockAction(Locker locker) {
    if (locker) actionLockers.insert(locker.Identity());
}
void GameplayInputGate::UnlockAction(Locker locker) {
    actionLockers.erase(locker.Identity());
}
void GameplayInputGate::LockHover(Locker locker) {
    if (locker) hoverLockers.insert(locker.Identity());
}
void GameplayInputGate::UnlockHover(Locker locker) {
    hoverLockers.erase(locker.Identity());
}

void GameplayInputGate::LockAll(Locker locker) {
    LockAction(locker);
    LockHover(locker);
}
void GameplayInputGate::UnlockAll(Locker locker) {
    UnlockAction(locker);
    UnlockHover(locker);
}
void GameplayInputGate::Clear() {
    actionLockers.clear();
    hoverLockers.clear();
}

// ---- the primary pointer

Vector3 GameplayInputGate::PointerScreenPosition() {
    return InputHelper::InputPosition();
}
bool GameplayInputGate::PrimaryPointerDownThisFrame() {
    return !IsActionLocked() && InputHelper::GetInputDown();
}
bool GameplayInputGate::PrimaryPointerHeld() {
    return !IsActionLocked() && InputHelper::GetInput();
}
bool GameplayInputGate::PrimaryPointerUpThisFrame() {
    return !IsActionLocked() && InputHelper::GetInputUp();
}

float GameplayInputGate::GetPrimaryPointerDistanceFrom(Vector3 startScreenPosition) {
    return (PointerScreenPosition() - startScreenPosition).Length();
}

bool GameplayInputGate::HasPrimaryPointerDragged(Vector3 startScreenPosition, float dragThreshold) {
    return PrimaryPointerHeld() && GetPrimaryPointerDistanceFrom(startScreenPosition) >= dragThreshold;
}

bool GameplayInputGate::IsPrimaryPointerClick(float pressTime, Vector3 pressScreenPosition, float maxDuration,
                                              float maxDistance) {
    if (!PrimaryPointerUpThisFrame() || InputHelper::WasInputTaken() ||
        GetPrimaryPointerDistanceFrom(pressScreenPosition) >= maxDistance)
        return false;
    const auto now = static_cast<float>(TimeService::Current().Clock().UnscaledTime());
    return now - pressTime <= maxDuration;
}

}  // namespace game
