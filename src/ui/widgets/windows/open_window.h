#pragma once

#include "core/prelude.h"
#include "engine/scene/world.h"

#include <functional>

namespace game {

// The place of a window among those that are open, in the order in which they opened. Each window has one:
//
//     OpenWindow place_{[this] { Close(); }};
//
//     if (place_.Enter()) …    // when it opens
//     if (place_.Leave()) …    // when it closes or is switched off
//
// So nobody lists windows by name: Escape closes the last one, and a settlement all of them.
class OpenWindow {
public:
    enum class Manner {
        Stays,
        // Settings and handbook take its place when somebody clicks their buttons.
        GivesWay,
    };

    // Escape calls the function. A window that wants an answer does nothing then.
    explicit OpenWindow(std::function<void()> onEscape, Manner manner = Manner::Stays);
    ~OpenWindow() { Leave(); }
    OpenWindow(const OpenWindow&) = delete;
    OpenWindow& operator=(const OpenWindow&) = delete;

    // Both are false when that is so already.
    bool Enter();
    bool Leave();
    bool IsOpen() const;

    static bool IsAny();
    // False when none is open.
    static bool CloseLast();
    static void CloseAll();
    static bool MayMakeWay();

private:
    void Escape() const;

    std::function<void()> onEscape_;
    Manner manner_;
};

// Closes all open windows of one kind, also where their part of the scene is hidden. False when none was
// open.
template <class Window>
bool CloseAllOf() {
    bool wasAnyOpen = false;
    for (Window* window : World::Current().FindAll<Window>(true)) {
        if (!window->IsOpen()) continue;
        window->Close();
        wasAnyOpen = true;
    }
    return wasAnyOpen;
}

}  // namespace game
