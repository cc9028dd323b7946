#pragma once

#include "engine/base/vector.h"
#include "engine/input/key_codes.h"

#include <array>
#include <span>
#include <string>
#include <variant>
#include <vector>

namespace engine {

// What comes in from a window, a test or a replay. Positions are pixels of the drawn picture from its lower
// left corner.
struct KeyInput {
    std::int32_t code;
    bool isDown;
};
struct PointerInput {
    Vector2 position;
};
struct WheelInput {
    // Notches: y is positive away from the user.
    Vector2 delta;
};
struct TouchInput {
    enum class Kind { Begin, Move, End, Cancel };
    std::int64_t finger;
    Kind kind;
    Vector2 position;
};
struct TextInput {
    std::string text;
};
struct FocusInput {
    bool hasFocus;
};
using InputRecord = std::variant<KeyInput, PointerInput, WheelInput, TouchInput, TextInput, FocusInput>;

enum class TouchPhase { Began, Moved, Stationary, Ended, Cancelled };
struct Touch {
    // Small and stable while the finger is down.
    std::int32_t id = 0;
    TouchPhase phase = TouchPhase::Began;
    Vector2 position;
    Vector2 delta;
    // As with a button, see Input::HeldSeconds.
    double heldSeconds = 0;
};

// The state of all devices, constant within a frame. Everything enters through Push and is taken up by
// BeginFrame, so that a recorded run plays again. A key changes at most once a frame: a press shorter than
// that is down and held in one frame and up in the next. Nobody misses it, nobody sees both at once.
class Input {
public:
    // The devices of the running game. Tests of pure logic may own one of their own.
    static Input& Shared();

    void Push(InputRecord record) { queue_.push_back(std::move(record)); }
    // `seconds` is how long the frame took in which all that came in.
    void BeginFrame(double seconds = 0);

    // By key or mouse button code; an unknown code answers false.
    bool WentDown(std::int32_t code) const { return Has(down_, code); }
    bool IsHeld(std::int32_t code) const { return Has(held_, code); }
    bool WentUp(std::int32_t code) const { return Has(up_, code); }
    bool AnyWentDown() const { return anyDown_; }
    // How long a key or button has surely been held, still to be asked when it goes up. The frames in which
    // it went down and up don't count, since it was held for a part of them only, and one that hung counts as
    // a short one. So a click is a click at any frame rate, and no hang makes a long press of it.
    double HeldSeconds(std::int32_t code) const {
        return code > 0 && code < key::kLast ? heldSeconds_[static_cast<std::size_t>(code)] : 0;
    }
    // 0 left, 1 right, 2 middle, 3 and 4 extra.
    bool MouseWentDown(int button) const { return WentDown(key::kMouse0 + button); }
    bool IsMouseHeld(int button) const { return IsHeld(key::kMouse0 + button); }
    bool MouseWentUp(int button) const { return WentUp(key::kMouse0 + button); }

    // Where the pointer was when the button last went down or up: a fast hand moves on within the frame.
    Vector2 MouseDownPlace(int button) const { return downPlaces_.at(static_cast<std::size_t>(button)); }
    Vector2 MouseUpPlace(int button) const { return upPlaces_.at(static_cast<std::size_t>(button)); }
    // Asked when the button went up: no hand let go of it, but the window lost the focus. What was pressed or
    // dragged is then given up.
    bool WasMouseTaken(int button) const { return areTaken_.at(static_cast<std::size_t>(button)); }

    // Keeps its last place outside the window.
    Vector2 Pointer() const { return pointer_; }
    Vector2 Wheel() const { return wheel_; }

    // In order of their beginning. An ended touch is listed for one more frame.
    std::span<const Touch> Touches() const { return touches_; }
    // From a touch until the mouse is used again.
    bool IsTouchMode() const { return isTouchMode_; }

    // What was typed this frame, with Backspace and Return as control characters.
    const std::string& TypedText() const { return typed_; }
    // Told by text fields.
    void SetTextFieldFocus(bool hasFocus) { hasTextField_ = hasFocus; }
    // Whether the system's input method runs. It must not while nobody types: it swallows the movement keys.
    bool TakesText() const { return hasTextField_; }
    // Where the input method may open its window.
    Vector2 TextPlace() const { return textPlace_; }
    void SetTextPlace(Vector2 place) { textPlace_ = place; }

    bool IsCursorVisible() const { return isCursorVisible_; }
    void SetCursorVisible(bool visible) { isCursorVisible_ = visible; }

    // Forgets everything, for the next test.
    void Reset() { *this = Input(); }

private:
    using Keys = std::array<bool, key::kLast>;
    static bool Has(const Keys& keys, std::int32_t code) {
        return code > 0 && code < key::kLast && keys[static_cast<std::size_t>(code)];
    }
    struct Finger {
        std::int64_t finger;
        Touch touch;
        bool hasEnded = false;
        bool isCancelled = false;
    };

    void Take(const KeyInput& input);
    void Take(const PointerInput& input);
    void Take(const WheelInput& input);
    void Take(const TouchInput& input);
    void Take(const TextInput& input) { typed_ += input.text; }
    void Take(const FocusInput& input);
    void Change(std::size_t code, bool isDown);
    void AgeTouches();
    void CountHeld(double seconds);

    std::vector<InputRecord> queue_;
    Keys down_{}, held_{}, up_{};
    std::array<double, key::kLast> heldSeconds_{};
    // Changes that came when the key had changed in that frame already, one for each of the next frames.
    std::array<std::uint8_t, key::kLast> waiting_{};
    bool anyDown_ = false;
    Vector2 pointer_, wheel_;
    std::array<Vector2, 5> downPlaces_, upPlaces_;
    std::array<bool, 5> areTaken_{};
    std::vector<Finger> fingers_;
    std::vector<Touch> touches_;
    bool isTouchMode_ = false;
    std::string typed_;
    bool hasTextField_ = false;
    Vector2 textPlace_;
    bool isCursorVisible_ = true;
};

}  // namespace engine
