#pragma once

#include "combat/statuses/status_session.h"
#include "field/bullets/bullet_runtime_effects.h"

namespace game {

// The templates and effect pools of linked shots.
class LinkedProjectileRuntimeState {
public:
    explicit LinkedProjectileRuntimeState(const StatusSession&) {}

    BulletEffectPools& EffectPools() { return effectPools_; }
    void Dispose() { effectPools_.Shutdown(); }

private:
    BulletEffectPools effectPools_;
};

}  // namespace game
