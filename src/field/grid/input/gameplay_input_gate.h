#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"

#include <type_traits>
#include <unordered_set>

namespace game {

// Who holds a lock: any object, known by its address alone and never looked into. A component is the same
// locker through all of its base classes.
class Locker {
public:
    Locker(std::nullptr_t) {}
    template <class T>
    Locker(const T* object) {
        if constexpr (std::is_polymorphic_v<T>)
            identity_ = dynamic_cast<const void*>(object);
        else
            identity_ = object;
    }
    const void* Identity() const { return identity_; }
    explicit operator bool() const { return identity_ != nullptr; }

private:
    const void* identity_ = nullptr;
};

// Keeps the player's pointer and keys away from the field while windows are open. Actions (presses, drags,
// keys) and hover are locked apart; each is free again once all its lockers have let go. A scene change lets
// go of everything.
//
//     GameplayInputGate::LockAll(this);      // when a window opens
//     GameplayInputGate::UnlockAll(this);    // when it closes, is disabled or destroyed
class GameplayInputGate {
public:
    static bool IsLocked() { return IsActionLocked(); }
    static bool IsActionLocked() { return !actionLockers.empty(); }
    static bool IsHoverLocked() { return !hoverLockers.empty(); }
    static bool CanHandleGameplayPointer() { return !IsActionLocked(); }
    static bool CanHandleGameplayPointerAction() { return !IsActionLocked(); }
    static bool CanHandleGameplayHover() { return !IsHoverLocked(); }

    // A second lock by the same locker changes nothing, and null is ignored.
    static void Lock(Locker locker) { LockAction(locker); }
    static void Unlock(Locker locker) { UnlockAction(locker); }
    static void LockAction(Locker locker);
    static void UnlockAction(Locker locker);
    static void LockHover(Locker locker);
    static void UnlockHover(Locker locker);
    static void LockAll(Locker locker);
    static void UnlockAll(Locker locker);
    static void Clear();

    // ---- the primary pointer, as far as it may act; pixels of the screen
    // Never locked.
    static Vector3 PointerScreenPosition();
    static bool PrimaryPointerDownThisFrame();
    static bool PrimaryPointerHeld();
    static bool PrimaryPointerUpThisFrame();
    static float GetPrimaryPointerDistanceFrom(Vector3 startScreenPosition);
    static bool HasPrimaryPointerDragged(Vector3 startScreenPosition, float dragThreshold);
    // `pressTime` in unscaled seconds. The longest duration is still a click, the longest distance no more.
    static bool IsPrimaryPointerClick(float pressTime, Vector3 pressScreenPosition, float maxDuration,
                                      float maxDistance);

private:
    using Lockers = std::unordered_set<const void*>;
    static Lockers actionLockers, hoverLockers;
};

}  // namespace game
