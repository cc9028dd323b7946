/*
 * Turns queued device records into a state that holds for one frame. BeginFrame clears what lasts
 * a single frame, ages the touches, lets through one waiting change per key and only then hands
 * the queue to the Take overloads. Held time is counted after that, when it is known what went
 * down or up, and the list of touches is copied last, so that it shows the result. KeyName stands
 * apart and gives key codes a readable name.
 */
#include "engine/input/input.h"

#include <algorithm>

namespace engine {
namespace {

// Whoever holds a button through a hang can't see what it does, nor when to let go.
constexpr double kLongestHeldFrame = 0.1;

bool IsEnter(std::int32_t code) {
    return code == key::kReturn || code == key::kKeypadEnter;
}

}  // namespace

Input& Input::Shared() {
    static Input input;
    return input;
}

void Input::BeginFrame(double seconds) {
    down_.fill(false);
    up_.fill(false);
    anyDown_ = false;
    wheel_ = {};
    typed_.clear();
    AgeTouches();
    // Waiting changes alternate, so the next one is the opposite of the present state. They go
    // before the queue: the key then counts as changed, and new records for it line up behind.
    for (std::size_t code = 0; code < waiting_.size(); ++code) {
        if (waiting_[code] == 0) continue;
        --waiting_[code];
        Change(code, !held_[code]);
    }
    for (const InputRecord& record : std::exchange(queue_, {}))
        std::visit([this](const auto& input) { Take(input); }, record);
    // A frame of 2 seconds adds 0.1.
    CountHeld(std::min(seconds, kLongestHeldFrame));
    touches_.clear();
    for (const Finger& finger : fingers_) touches_.push_back(finger.touch);
}

void Input::CountHeld(double seconds) {
    for (std::size_t code = 0; code < held_.size(); ++code) {
        // The reset comes with the press, not the release, so the sum can still be read when the
        // key goes up. Down in frame 1, held through 2 and 3 of 0.02 seconds each, up in frame 4:
        // the answer there is 0.04.
        if (down_[code]) heldSeconds_[code] = 0;
        if (held_[code] && !down_[code]) heldSeconds_[code] += seconds;
    }
    for (Finger& finger : fingers_)
        if (finger.touch.phase == TouchPhase::Moved || finger.touch.phase == TouchPhase::Stationary)
            finger.touch.heldSeconds += seconds;
}

void Input::Change(std::size_t code, bool isDown) {
    held_[code] = isDown;
    (isDown ? down_ : up_)[code] = true;
    anyDown_ |= isDown;
}

void Input::Take(const PointerInput& input) {
    // A report of the same position is no use of the mouse and leaves touch mode on.
    if (pointer_ != input.position) isTouchMode_ = false;
    pointer_ = input.position;
}

void Input::Take(const WheelInput& input) {
    wheel_ += input.delta;
    isTouchMode_ = false;
}

void Input::Take(const KeyInput& input) {
    if (input.code <= 0 || input.code >= key::kLast) return;
    const auto code = static_cast<std::size_t>(input.code);
    std::uint8_t& waiting = waiting_[code];
    // The state once all waiting changes are through: an odd number flips it. A held key with one
    // change waiting ends up released, with two it ends up held.
    const bool isDownInTheEnd = held_[code] != (waiting % 2 == 1);
    // The repeats of a held key are no presses.
    if (input.isDown == isDownInTheEnd) return;
    // Alt and Enter are how many ask for the full screen. That must answer no question and buy nothing.
    if (input.isDown && IsEnter(input.code) && (IsHeld(key::kLeftAlt) || IsHeld(key::kRightAlt))) return;
    if (input.isDown && input.code >= key::kMouse0) isTouchMode_ = false;
    const auto button = static_cast<std::size_t>(input.code - key::kMouse0);
    // The place is the pointer's at this point of the queue, so a move must be pushed before the
    // click that belongs to it. For keys below kMouse0 the subtraction wraps around, which is why
    // the code is tested first.
    if (input.code >= key::kMouse0 && button < downPlaces_.size()) {
        (input.isDown ? downPlaces_ : upPlaces_)[button] = pointer_;
        areTaken_[button] = false;
    }
    if (input.isDown && IsEnter(input.code)) typed_ += '\r';
    if (input.isDown && input.code == key::kBackspace) typed_ += '\b';
    // Down, up, down, up within one frame: the first applies now, then waiting goes 1, 2 and back
    // to 1. The key goes up in the next frame, and the last state is right although a press was
    // dropped.
    if (!down_[code] && !up_[code])
        Change(code, input.isDown);
    else
        // Never more than two frames late: of a wild series some presses are left out.
        waiting = waiting == 2 ? 1 : static_cast<std::uint8_t>(waiting + 1);
}

// Nobody tells us of releases while another window has the keyboard.
void Input::Take(const FocusInput& input) {
    if (input.hasFocus) return;
    // Mouse buttons are among these codes, and their release clears areTaken_. The fill below must
    // therefore come after this loop. A key that already changed in this frame goes up in the
    // next.
    for (std::int32_t code = 1; code < key::kLast; ++code) {
        waiting_[static_cast<std::size_t>(code)] = 0;
        if (held_[static_cast<std::size_t>(code)]) Take(KeyInput{code, false});
    }
    // Some systems tell of the releases themselves, just before.
    areTaken_.fill(true);
    for (Finger& finger : fingers_)
        if (!finger.hasEnded)
            Take(TouchInput{finger.finger, TouchInput::Kind::Cancel, finger.touch.position});
}

void Input::Take(const TouchInput& input) {
    // An ended touch may still be listed when the same finger comes down again, so only one that
    // is still down matches.
    const auto found = std::find_if(fingers_.begin(), fingers_.end(), [&](const Finger& finger) {
        return finger.finger == input.finger && !finger.hasEnded;
    });
    if (input.kind == TouchInput::Kind::Begin) {
        if (found != fingers_.end()) return;
        // Takes the smallest free number: with 0 and 2 in use, the new touch gets 1. Ended touches
        // keep theirs until they leave the list.
        std::int32_t id = 0;
        while (
            std::any_of(fingers_.begin(), fingers_.end(), [&](const Finger& f) { return f.touch.id == id; }))
            ++id;
        fingers_.push_back({input.finger, {id, TouchPhase::Began, input.position, {}}});
        isTouchMode_ = true;
        return;
    }
    if (found == fingers_.end()) return;
    Touch& touch = found->touch;
    if (touch.phase == TouchPhase::Began) {
        // It counts where it came down. How far a quick finger has gone on by then follows in the next frame.
        touch.delta = input.position - touch.position;
    } else {
        // Several moves in a frame add up here. In the first frame the position stays instead and
        // the delta is measured from it: down at x 10, then 14 and 19, gives position 10 and delta
        // 9.
        touch.delta += input.position - touch.position;
        touch.position = input.position;
    }
    if (input.kind == TouchInput::Kind::Move) {
        if (touch.phase == TouchPhase::Stationary) touch.phase = TouchPhase::Moved;
        return;
    }
    found->hasEnded = true;
    found->isCancelled = input.kind == TouchInput::Kind::Cancel;
    // A tap within one frame shows its beginning now and its end in the next.
    if (touch.phase != TouchPhase::Began)
        touch.phase = found->isCancelled ? TouchPhase::Cancelled : TouchPhase::Ended;
}

// Runs before the queue is taken, so that new moves add to a fresh delta. Touches that were
// already shown as ended go; one that ended while still Began stays for one more frame.
void Input::AgeTouches() {
    std::erase_if(fingers_, [](const Finger& finger) {
        return finger.hasEnded && finger.touch.phase != TouchPhase::Began;
    });
    for (Finger& finger : fingers_) {
        Touch& touch = finger.touch;
        // The way gone in the first frame is now added to the position, and its delta is kept as
        // this frame's movement.
        if (touch.phase == TouchPhase::Began)
            touch.position += touch.delta;
        else
            touch.delta = {};
        // Cancelled is asked first, because a cancelled finger has ended as well.
        touch.phase = finger.isCancelled         ? TouchPhase::Cancelled
                      : finger.hasEnded          ? TouchPhase::Ended
                      : touch.delta != Vector2{} ? TouchPhase::Moved
                                                 : TouchPhase::Stationary;
    }
}

std::string KeyName(std::int32_t code) {
    struct Named {
        std::int32_t code;
        const char* name;
    };
    static constexpr Named kNames[] = {
        {key::kBackspace, "Backspace"},
        {key::kTab, "Tab"},
        {key::kReturn, "Return"},
        {key::kPause, "Pause"},
        {key::kEscape, "Escape"},
        {key::kSpace, "Space"},
        {key::kDelete, "Delete"},
        {key::kUp, "UpArrow"},
        {key::kDown, "DownArrow"},
        {key::kRight, "RightArrow"},
        {key::kLeft, "LeftArrow"},
        {key::kInsert, "Insert"},
        {key::kHome, "Home"},
        {key::kEnd, "End"},
        {key::kPageUp, "PageUp"},
        {key::kPageDown, "PageDown"},
        {key::kNumLock, "Numlock"},
        {key::kCapsLock, "CapsLock"},
        {key::kScrollLock, "ScrollLock"},
        {key::kRightShift, "RightShift"},
        {key::kLeftShift, "LeftShift"},
        {key::kRightControl, "RightControl"},
        {key::kLeftControl, "LeftControl"},
        {key::kRightAlt, "RightAlt"},
        {key::kLeftAlt, "LeftAlt"},
        {key::kRightMeta, "RightMeta"},
        {key::kLeftMeta, "LeftMeta"},
        {key::kLeftWindows, "LeftWindows"},
        {key::kRightWindows, "RightWindows"},
        {key::kPrint, "Print"},
        {key::kMenu, "Menu"},
    };
    if (code >= 'a' && code <= 'z') return std::string(1, static_cast<char>(code - 'a' + 'A'));
    if (code >= key::kF1 && code <= key::kF12) return "F" + std::to_string(code - key::kF1 + 1);
    if (code >= key::kMouse0 && code <= key::kMouse4) return "Mouse" + std::to_string(code - key::kMouse0);
    for (const Named& named : kNames)
        if (named.code == code) return named.name;
    // A code without a name is given as its decimal number, so the result is never empty.
    return std::to_string(code);
}

}  // namespace engine
