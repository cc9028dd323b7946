#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

class WaveManager;

// Brings back enemies that were thrown out of the play area, where nothing could kill them and end the wave.
class EnemyTeleporter : public Component {
public:
    float minX = -22, maxX = 22, minY = -16, maxY = 16;
    // Seconds of game time.
    float checkInterval = 1;

    void OnUpdate() override;

private:
    void BringBackStrays();

    Ref<WaveManager> waveManager_;
    float timer_ = 0;
};

}  // namespace game
