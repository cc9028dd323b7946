#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"

namespace engine {
class Image;
class Sprite;
}  // namespace engine

namespace game {

// The look that the switches of the camp's windows share. The knob moves in real time.
class SlidingKnob : public Component {
public:
    static constexpr float OffPosX = -16, OnPosX = 16;

    Ref<SceneObject> switchRect;
    Ref<Image> bgImage;
    Ref<Sprite> bgOn, bgOff;
    float moveDuration = 0.18f;
    Ease moveEase = Ease::OutCubic;

    void OnDisable() override { move_.Kill(); }

protected:
    void ApplyVisualState(bool isOn, bool animate);

private:
    Tween move_;
};

}  // namespace game
