#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// Moves the combat shot up or down to where the units are fighting, when that is beyond the edge of the
// picture. The princess stays well in view. It sits on the shot's virtual camera.
class FightFraming : public Component {
public:
    // An enemy as near as this to a unit is fighting it, or soon will be. Archers stand some 4 tiles off.
    float fightingDistance = 6;
    // Between whoever is shown and the edge of the picture.
    float enemyMargin = 1.5f, princessMargin = 2.3f;
    float smoothSeconds = 0.6f;
    // For so long it stays where nobody is left.
    float lingerSeconds = 1.5f;

    void OnCreate() override;
    void OnUpdate() override;
    void OnDisable() override { Release(); }

private:
    // Gives the shot back as it was.
    void Release();
    // How far the picture must move from this height to show most of those beyond its edge.
    void LookForFights(float center, float halfHeight);

    float shift_ = 0, wanted_ = 0, velocity_ = 0, linger_ = 0;
    // The shot's own.
    float damping_ = 0;
    bool looksUp_ = false;
};

}  // namespace game
