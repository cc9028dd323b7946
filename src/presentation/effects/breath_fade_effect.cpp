/*
 * Swings the opacity of its object's sprite along a sine of the clock's time and keeps the rest of
 * its colour.
 */
#include "presentation/effects/breath_fade_effect.h"

#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/object.h"

namespace game {

REGISTER_TYPE(BreathFadeEffect)
    .Field("minAlpha", &BreathFadeEffect::minAlpha)
    .Field("maxAlpha", &BreathFadeEffect::maxAlpha)
    .Field("cycleTime", &BreathFadeEffect::cycleTime);

void BreathFadeEffect::GetSettings(float& least, float& most, float& cycleSeconds) const {
    least = minAlpha;
    most = maxAlpha;
    cycleSeconds = cycleTime;
}

void BreathFadeEffect::OnStart() {
    spriteRenderer_ = Object().GetOrAdd<SpriteRenderer>();
}

void BreathFadeEffect::OnUpdate() {
    if (!spriteRenderer_) return;
    // cycleTime must not be zero. With 2 seconds, the wave peaks at 0.5, giving maxAlpha, and
    // bottoms out at 1.5, giving minAlpha.
    const auto wave = static_cast<float>(std::sin(Clock().Time() / cycleTime * 2 * kPi));
    spriteRenderer_->SetColor(spriteRenderer_->Color().WithAlpha(Lerp(minAlpha, maxAlpha, (wave + 1) / 2)));
}

}  // namespace game
