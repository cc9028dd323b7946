/*
 * Keeps what an immediate-mode interface must remember between frames: window states, their order,
 * and what is being dragged or focused. BeginFrame clears the draw lists and layout, widgets then
 * fill them and ask for ids, and EndFrame builds the meshes and settles who gets the mouse.
 * Everything goes through the one context of Current().
 */
#include "debug_console/ui/vesk_context.h"

#include "engine/base/hash.h"

namespace game {
namespace {

constexpr float kScreenMargin = 10;

std::unique_ptr<VeskContext> current;
// A reference from Current() must not be kept across a reset; the next call makes a new context.
REGISTER_HOOK(ProcessStage::Reset, "VeskContext", [] { current.reset(); });

template <class Stack>
void RequireNotEmpty(const Stack& stack) {
    if (stack.empty()) ThrowInvalidOperation("Stack empty.");
}

}  // namespace

VeskContext& VeskContext::Current() {
    if (!current) current = std::make_unique<VeskContext>();
    return *current;
}

void VeskContext::BeginFrame() {
    ++frame_;
    currentItemIndex_ = 0;
    // One root entry of 0 lets ParentId() work outside any pushed id.
    idStack_.assign(1, 0);
    for (VeskDrawList* list : {&DrawListBackground, &DrawListForeground, &DrawListOverlay})
        list->Clear(ScreenSize);
    for (VeskTextRenderer* text : {&TextRenderer, &TextRendererOverlay}) text->Clear(ScreenSize);
    interactiveRects_.clear();
    WantCaptureMouse = false;
    CaretPosition.reset();

    // A closed window is neither ended nor drawn again, so nothing of it may stay behind.
    windowStack_.clear();
    if (!MouseDown) DraggingWindowId = 0;
    hoveredWindow_ = nullptr;
    // Uses the windows drawn last frame, so it must run before they are cleared. The last match
    // wins, being drawn on top.
    for (const WindowState* window : drawnWindows_)
        if (window->IsOpen && window->Rect.Contains(MousePosition)) hoveredWindow_ = window;
    drawnWindows_.clear();

    LastItemEndX = StartX;
    LastItemY = kScreenMargin;
    CursorPosition = {StartX, kScreenMargin};
    CurrentLineHeight = 0;
}

void VeskContext::EndFrame() {
    for (VeskDrawList* list : {&DrawListBackground, &DrawListForeground, &DrawListOverlay}) list->BuildMesh();
    for (VeskTextRenderer* text : {&TextRenderer, &TextRendererOverlay}) text->BuildMesh();
    WantCaptureMouse = IsOverInterface(MousePosition) || DraggingWindowId != 0;
    if (FocusedInputId != 0) WantCaptureKeyboard = true;
}

bool VeskContext::IsOverInterface(Vector2 point) const {
    return std::ranges::any_of(interactiveRects_, [&](const Rect& rect) { return rect.Contains(point); });
}

// The running index separates equal labels, but it also ties an id to the number of items before
// it.
std::int32_t VeskContext::GetId(std::string_view label) {
    return HashCombine(HashCombine(ParentId(), HashLabel(label)), currentItemIndex_++);
}

std::int32_t VeskContext::HashLabel(std::string_view label) {
    return static_cast<std::int32_t>(std::hash<std::string_view>()(label));
}

// Calculates unsigned, so overflow wraps; only the right shift keeps the sign.
std::int32_t VeskContext::HashCombine(std::int32_t seed, std::int32_t value) {
    const auto bits = [](std::int32_t number) { return static_cast<std::uint32_t>(number); };
    return static_cast<std::int32_t>(bits(seed) ^
                                     (bits(value) + 0x9E3779B9u + (bits(seed) << 6) + bits(seed >> 2)));
}

std::int32_t VeskContext::ParentId() const {
    RequireNotEmpty(idStack_);
    return idStack_.back();
}

void VeskContext::PopId() {
    RequireNotEmpty(idStack_);
    idStack_.pop_back();
}

WindowState& VeskContext::GetWindowState(std::int32_t id) {
    WindowState& state = windowStates_[id];
    state.Id = id;
    return state;
}

// Moves the id to the end: [3, 5, 7] becomes [5, 7, 3] for 3.
void VeskContext::BringWindowToFront(std::int32_t id) {
    std::erase(windowOrder_, id);
    windowOrder_.push_back(id);
}

// An unknown id gives 0, like the rearmost window.
int VeskContext::GetWindowZOrder(std::int32_t id) const {
    const auto found = std::ranges::find(windowOrder_, id);
    return found == windowOrder_.end() ? 0 : static_cast<int>(found - windowOrder_.begin());
}

void VeskContext::PushWindow(WindowState& window) {
    windowStack_.push_back(&window);
    drawnWindows_.push_back(&window);
}

void VeskContext::PopWindow() {
    RequireNotEmpty(windowStack_);
    windowStack_.pop_back();
}

}  // namespace game
