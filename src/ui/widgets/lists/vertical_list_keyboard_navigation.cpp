/*
 * Turns key presses into steps through a list or grid, a yes or no for confirming, and a scroll
 * that brings the chosen entry into view. Nothing is kept between calls: the keys come from the
 * shared input, the selection from the current world's pointer events, and the chosen index from
 * the caller. Reading steps and confirming both give way while a text field is selected. The index
 * functions are pure arithmetic and report an empty list as -1.
 */
#include "ui/widgets/lists/vertical_list_keyboard_navigation.h"

#include "engine/input/input.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvases.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/scroll_view.h"
#include "engine/ui/widgets/text_field.h"

#include <algorithm>
#include <cmath>

namespace game {
namespace {

// Null when there is no world, no pointer module or no selection; the callers treat the three
// alike.
SceneObject* SelectedObject() {
    const World* world = World::TryCurrent();
    const auto* events = world ? world->TryModule<PointerEvents>() : nullptr;
    return events ? events->Selected() : nullptr;
}

bool AnyWentDown(std::initializer_list<std::int32_t> codes) {
    return std::ranges::any_of(codes, [](std::int32_t code) { return Input::Shared().WentDown(code); });
}

bool ReadStep(std::initializer_list<std::int32_t> back, std::initializer_list<std::int32_t> on,
              std::int32_t& step) {
    // Cleared first, so the caller finds 0 whenever the answer is false.
    step = 0;
    if (VerticalListKeyboardNavigation::IsEditingText()) return false;
    // Each group counts once however many of its keys went down: 'w' with the up arrow gives -1,
    // not -2. One key from either group gives 1 - 1 = 0, and so no step.
    step = (AnyWentDown(on) ? 1 : 0) - (AnyWentDown(back) ? 1 : 0);
    return step != 0;
}

}  // namespace

void VerticalListKeyboardNavigation::DisableAutomaticButtonNavigation(SceneObject& root) {
    for (Button* button : root.GetAllBelow<Button>(true)) button->navigation = KeyNavigation::None;
    const SceneObject* selected = SelectedObject();
    // A selection elsewhere, as in another panel, is left alone.
    if (selected && (selected == &root || selected->IsBelow(root)))
        root.World().Module<PointerEvents>().Select(nullptr);
}

bool VerticalListKeyboardNavigation::IsEditingText() {
    const SceneObject* selected = SelectedObject();
    // Looks upwards from the selection, so an object inside a text field counts as writing too.
    return selected && selected->TryGetAbove<TextField>();
}

bool VerticalListKeyboardNavigation::TryGetDirection(std::int32_t& step) {
    return ReadStep({'w', key::kUp, key::kKeypad0 + 8}, {'s', key::kDown, key::kKeypad0 + 2}, step);
}

bool VerticalListKeyboardNavigation::TryGetHorizontalDirection(std::int32_t& step) {
    return ReadStep({'a', key::kLeft, key::kKeypad0 + 4}, {'d', key::kRight, key::kKeypad0 + 6}, step);
}

std::int32_t VerticalListKeyboardNavigation::GetNextIndex(std::int32_t current, std::int32_t count,
                                                          std::int32_t direction) {
    if (count < 1) return -1;
    // Nothing selected yet: a step back enters at the last entry, any other at the first.
    if (current < 0) return direction < 0 ? count - 1 : 0;
    // The remainder keeps its sign in C++, so count is added first: back from 0 of 5 is (0 + 5 -
    // 1) % 5 = 4. This holds for steps back of up to count.
    return (current + count + direction) % count;
}

std::int32_t VerticalListKeyboardNavigation::GetGridNextIndex(std::int32_t current, std::int32_t count,
                                                              std::int32_t columns, std::int32_t horizontal,
                                                              std::int32_t vertical) {
    if (count < 1) return -1;
    if (current < 0) return 0;
    // Keeps the divisions below away from zero.
    columns = std::max(columns, 1);
    if (vertical != 0) {
        const std::int32_t row = current / columns + vertical;
        // With 7 entries in 3 columns the last row is 6 / 3 = 2; a step beyond the first or last
        // row stays put.
        if (row < 0 || row > (count - 1) / columns) return current;
        // The last row may be shorter. Down from 4 of 7 in 3 columns is 1 + 3 * 2 = 7, which is
        // cut to 6.
        return std::min(current % columns + columns * row, count - 1);
    }
    const std::int32_t rowStart = columns * (current / columns);
    // The end of a short row is the last entry: from 6 of 7, min(6 + 3, 7) - 1 = 6.
    const std::int32_t rowEnd = std::min(rowStart + columns, count) - 1;
    return std::max(rowStart, std::min(current + horizontal, rowEnd));
}

bool VerticalListKeyboardNavigation::TryConfirm(const Button* actionButton) {
    if (!AnyWentDown({key::kReturn, key::kSpace, key::kKeypadEnter}) || IsEditingText()) return false;
    if (!actionButton || !actionButton->CanBeUsed() || !actionButton->TakesPress()) return false;
    const SceneObject* selected = SelectedObject();
    const SceneObject& button = actionButton->Object();
    // A button selected by keys answers the confirming key itself, so a yes here would press it
    // twice. One that was selected by a press doesn't, and is left to the caller.
    const bool pressesItself = selected && (selected == &button || selected->IsBelow(button)) &&
                               !button.World().Module<PointerEvents>().IsSelectedByPress();
    return !pressesItself;
}

void VerticalListKeyboardNavigation::ScrollIntoView(ScrollView* scrollView, const SceneObject* target) {
    const RectTransform* entry = target ? target->Transform().TryRect() : nullptr;
    if (!scrollView || !scrollView->Content() || !entry) return;
    // Entries may have been added or moved in this frame, and their places are measured below.
    scrollView->World().Module<Canvases>().UpdateAll();

    const RectTransform& view = scrollView->ViewRect();
    // Both are in the view's own space, so their edges can be compared directly.
    const Rect room = view.LocalRect(), box = BoundsIn(view, *entry);
    // Positive when the entry sticks out at the top, negative when it does at the bottom, and just
    // as far as it takes to bring that edge in.
    float way = 0;
    if (box.YMax() > room.YMax())
        way = box.YMax() - room.YMax();
    else if (box.y < room.y)
        way = box.y - room.y;
    // An entry already in view leaves a scroll under way untouched.
    if (way == 0) return;

    // Otherwise the speed left from an earlier scroll could carry the entry out again.
    scrollView->StopMovement();
    RectTransform& content = scrollView->Content()->Transform().MakeRect();
    // The content moves against the overhang: at -300 with a way of -200 it goes up to -100.
    content.SetAnchoredPosition(content.AnchoredPosition() - Vector2{0, way});
}

}  // namespace game
