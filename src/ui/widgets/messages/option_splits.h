#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

#include <functional>
#include <span>
#include <vector>

namespace engine {
class RectTransform;
class SceneObject;
}  // namespace engine

namespace game {

// Moves cards apart; the animator of the skill selection does it.
class OptionSplitAnimator {
public:
    virtual void PlayOptionSplit(std::span<RectTransform* const> cards, std::int32_t activeCount,
                                 std::function<void()> completed) = 0;

protected:
    ~OptionSplitAnimator() = default;
};

// The cards of a selection. Only those that are switched on are moved.
class OptionSplits : public Component {
public:
    std::vector<Ref<SceneObject>> options;
    Ref<OptionSplitAnimator> animator;

    void PlayOptionSplit();
};

}  // namespace game
