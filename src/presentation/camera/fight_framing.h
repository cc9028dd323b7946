#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

#include <optional>

namespace game {

// Moves the combat shot to where most of the fight is seen, when some of it is beyond the edge of the
// picture. The princess stays well in view. It sits on the shot's virtual camera.
class FightFraming : public Component {
public:
    // An enemy as near as this to a unit is fighting it, or soon will be. Archers stand some 4 tiles off.
    float fightingDistance = 6;
    // A boss counts as so many enemies.
    float bossWeight = 10;
    // Between whoever is shown and the edge of the picture.
    float enemyMargin = 0.75f, princessMargin = 2.3f;
    float smoothSeconds = 0.6f;
    // For so long it stays where nobody is left.
    float lingerSeconds = 2;

    void OnCreate() override;
    void OnUpdate() override;
    void OnDisable() override { Release(); }

private:
    struct View {
        Vector2 halfSize;
        // Where its middle may be, and where it is without a fight.
        Vector2 least, most, home;
    };
    // Gives the shot back as it was.
    void Release();
    void LookForFights(const View& view);
    void PointAt(Vector2 middle, Vector2 princess, Vector2 halfSize);

    // Where the fight is seen best, when that isn't the picture's home.
    std::optional<Vector2> place_;
    // How far the picture is from its home.
    Vector2 shift_, velocity_, home_;
    float untilLook_ = 0, linger_ = 0;
    // The shot's own.
    Vector2 damping_;
};

}  // namespace game
