#pragma once

#include <cstdint>

namespace engine {

enum class Ease : std::int32_t {
    Linear,
    InSine,
    OutSine,
    InOutSine,
    InQuad,
    OutQuad,
    InOutQuad,
    InCubic,
    OutCubic,
    InOutCubic,
    InQuart,
    OutQuart,
    InOutQuart,
    InQuint,
    OutQuint,
    InOutQuint,
    InBounce,
    OutBounce,
    InOutBounce,
    InBack,
    OutBack,
    InOutBack,
    InElastic,
    OutElastic,
    InOutElastic,
};

constexpr float kDefaultOvershoot = 1.70158f;

// How far a movement is after this part (0 to 1) of its time. 0 gives 0 and 1 gives 1 exactly.
float Evaluate(Ease ease, float part, float overshoot = kDefaultOvershoot);

}  // namespace engine
