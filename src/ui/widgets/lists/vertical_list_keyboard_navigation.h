#pragma once

#include "core/prelude.h"

#include <cstdint>

namespace engine {
class Button;
class SceneObject;
class ScrollView;
}  // namespace engine

namespace game {

// How the camp's lists and grids are driven by keys. A panel asks once a frame:
//
//     if (int step; Keys::TryGetDirection(step)) Select(Keys::GetNextIndex(selected, count, step));
//     if (Keys::TryConfirm(buyButton)) buyButton->Click();
//
// The keys are fixed, and work while the gameplay's input is locked. −1 means no selection.
class VerticalListKeyboardNavigation {
public:
    // The panel does it all by itself from now on.
    static void DisableAutomaticButtonNavigation(SceneObject& root);
    static bool IsEditingText();

    // −1 for up or left, 1 for down or right. False for none, for both at once, and while the player writes.
    static bool TryGetDirection(std::int32_t& step);
    static bool TryGetHorizontalDirection(std::int32_t& step);

    // From the last entry to the first, and back.
    static std::int32_t GetNextIndex(std::int32_t current, std::int32_t count, std::int32_t direction);
    // Row by row, and never over the edge. A vertical step wins over a horizontal one.
    static std::int32_t GetGridNextIndex(std::int32_t current, std::int32_t count, std::int32_t columns,
                                         std::int32_t horizontal, std::int32_t vertical);

    // Whether the button is to be pressed now. One that keys have selected presses itself.
    static bool TryConfirm(const Button* actionButton);
    // Up and down only.
    static void ScrollIntoView(ScrollView* scrollView, const SceneObject* target);
};

}  // namespace game
