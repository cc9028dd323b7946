#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

class UIPageController;

// Pages that each stand for a difficulty of the coming run. It begins with the easiest, whatever was chosen
// before.
class UIDifficultySelect : public Component {
public:
    Ref<UIPageController> _pageController;

    void OnStart() override;
    void OnDestroy() override;

private:
    // Again with its animation, each time the pages come up.
    void ShowCurrentPage();
    void OnPageChanged(std::int32_t index);
};

}  // namespace game
