#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace engine {
class SpriteRenderer;
}

namespace game {

// Lets its sprite's opacity swell and sink. All that breathe with one cycle do so in step.
class BreathFadeEffect : public Component {
public:
    float minAlpha = 0.05f, maxAlpha = 0.2f;
    float cycleTime = 2;

    void GetSettings(float& least, float& most, float& cycleSeconds) const;

    void OnStart() override;
    void OnUpdate() override;

private:
    Ref<SpriteRenderer> spriteRenderer_;
};

}  // namespace game
