#pragma once

#include "core/prelude.h"
#include "engine/base/rect.h"
#include "engine/scene/component.h"

#include <optional>
#include <span>
#include <vector>

namespace engine {
class Camera;
}

namespace game {

// Points the combat shot. The picture rests on the board and follows the princess only when she comes near
// its edge. When some of the fight is out of sight, it goes to where most is seen. She is never behind a part
// of the interface. It sits on the shot's virtual camera.
class FightFraming : public Component {
public:
    // An enemy as near as this to a unit is fighting it, or soon will be. Archers stand some 4 tiles off.
    float fightingDistance = 5;
    // A boss counts as so many enemies, wherever he is.
    float bossWeight = 20;
    // Between whoever is shown and the edge of the picture.
    float enemyMargin = 0.8f, princessMargin = 2.3f;
    // Sideways, and up or down: the land that she always sees ahead of her.
    Vector2 sight{6, 4};
    // Both ways from the middle of the board. There the picture ends, unless the interface would hide her.
    float usualEdge = 13.5f;
    float smoothSeconds = 0.6f;
    // For so long it stays where nobody is left.
    float lingerSeconds = 2;

    // When a fight begins, or the screen or the shot's height has changed.
    void Refit() { Point(0); }

    void OnCreate() override;
    void OnUpdate() override;
    void OnDisable() override { Release(); }

private:
    // Offsets from the picture's middle, in tiles.
    struct View {
        Vector2 halfSize;
        // Where she may be.
        Vector2 least, most;
        // Where the interface leaves the field free.
        Vector2 freeMiddle;
    };
    // What the interface takes from the left and the lower edge of the picture, and from the two others, in
    // half heights.
    struct Strips {
        Vector2 low, high;
        // From the lower edge where she is. The buttons lie in a corner. If the picture made room for them
        // all along it, the board's upper row would be behind the round's bar while she fights below.
        float underPrincess = 0;
    };

    void Forget();
    // Gives the shot back as it was.
    void Release();
    void Point(float seconds);
    void FindCovers(const Camera& camera, Vector2 princess);
    static Strips StripsOf(std::span<const Rect> covers, Vector2 halfSize);
    void MakeRoom(float seconds);
    View MakeView(const Camera& camera) const;
    Vector2 RestingPlace(const View& view, Vector2 princess) const;
    void LookForFights(const View& view, Vector2 princess);
    void Follow(const View& view, Vector2 princess, Vector2 middle);

    // In half heights of the picture.
    std::vector<Rect> covers_;
    Strips strips_;
    // What is left free for them. It follows gently: a boss's bar may come up where she stands.
    std::optional<Strips> room_;
    Strips roomVelocity_;
    // Where the fight is seen best, when that isn't where the picture rests.
    std::optional<Vector2> place_;
    Vector2 home_;
    // How far the picture is from its home.
    Vector2 shift_, velocity_;
    float untilLook_ = 0, linger_ = 0;
    // The shot's own.
    Vector2 damping_;
};

}  // namespace game
