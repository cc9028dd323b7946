#pragma once

#include <array>
#include <cstdint>

namespace engine {

class SceneObject;

// Where an object stands among all that is drawn: by the sprite or sorting group on itself, else below it,
// else by that of its next parent, within the groups around that.
class DrawRank {
public:
    static DrawRank Of(const SceneObject& object);
    // Above 0 when this one is drawn over the other; 0 when both go by the same thing.
    int Compare(const DrawRank& other) const;
    std::int32_t Layer() const { return steps_[0].layer; }
    std::int32_t Order() const { return steps_[0].order; }

private:
    struct Step {
        std::int32_t layer = 0;
        int layerRank = 0;
        std::int32_t order = 0;
        float z = 0;
        std::int32_t id = 0;
    };
    // Groups within groups beyond that are beyond counting.
    static constexpr int kMostSteps = 4;
    // The outermost group first.
    std::array<Step, kMostSteps> steps_;
    int count_ = 0;
};

}  // namespace engine
