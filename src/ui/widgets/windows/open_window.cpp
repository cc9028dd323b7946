/*
 * Keeps one list for the whole process of the windows that are open, in the order in which they
 * entered. CloseLast and CloseAll don't take a window off the list themselves: they call its
 * function, and it stays listed until it calls Leave or is destroyed.
 */
#include "ui/widgets/windows/open_window.h"

#include "engine/scene/process_hooks.h"

#include <algorithm>
#include <vector>

namespace game {
namespace {

// The last one lies on top.
std::vector<OpenWindow*> openWindows;
REGISTER_HOOK(ProcessStage::Reset, "OpenWindow", [] { openWindows.clear(); });

bool IsListed(const OpenWindow* window) {
    return std::ranges::count(openWindows, window) > 0;
}

}  // namespace

OpenWindow::OpenWindow(std::function<void()> onEscape, Manner manner)
    : onEscape_(std::move(onEscape)), manner_(manner) {}

bool OpenWindow::IsOpen() const {
    return IsListed(this);
}

bool OpenWindow::Enter() {
    if (IsOpen()) return false;
    openWindows.push_back(this);
    return true;
}

bool OpenWindow::Leave() {
    return std::erase(openWindows, this) > 0;
}

void OpenWindow::Escape() const {
    // It may end the component that owns both.
    const auto onEscape = onEscape_;
    onEscape();
}

bool OpenWindow::IsAny() {
    return !openWindows.empty();
}

bool OpenWindow::CloseLast() {
    if (openWindows.empty()) return false;
    openWindows.back()->Escape();
    return true;
}

void OpenWindow::CloseAll() {
    // A copy, since the functions change the list during the walk. IsListed then skips a window
    // that has left or been destroyed meanwhile.
    const std::vector<OpenWindow*> all = openWindows;
    for (auto window = all.rbegin(); window != all.rend(); ++window)
        if (IsListed(*window)) (*window)->Escape();
}

// Also true when no window is open.
bool OpenWindow::MayMakeWay() {
    return std::ranges::all_of(openWindows,
                               [](const OpenWindow* it) { return it->manner_ == Manner::GivesWay; });
}

}  // namespace game
