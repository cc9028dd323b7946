#pragma once

namespace engine {
class SceneObject;
struct Vector2;
}  // namespace engine

namespace game {

class BulletRuntimeSpawnCapture;

// What every shot of the princess carries, whether it leaves a weapon of hers or a gun in her hands.
struct PrincessShots {
    // Nothing for the shots of others.
    static void AppendEffects(engine::SceneObject* source, BulletRuntimeSpawnCapture& capture);
    // Whether a shot that begins there is hers and not one of her weapon's phantoms.
    static bool IsWithinMuzzleReach(engine::Vector2 start);
};

}  // namespace game
