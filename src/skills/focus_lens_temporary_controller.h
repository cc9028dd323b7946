#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// A lens that stands for a while and strengthens the bullets that pass it.
class FocusLensTemporaryController : public Component {
public:
    // UNBUILT: must fade in, boost bullets, fade out and go.
    void Initialize(float /*duration*/, float /*fadeIn*/, float /*fadeOut*/, float /*damageBonusPercent*/) {}
};

}  // namespace game
