#pragma once

namespace engine {
class SceneObject;
}

namespace game {

class BulletRuntimeSpawnCapture;

// What every shot of the princess carries, whether it leaves a weapon of hers or a gun in her hands.
struct PrincessShots {
    // Nothing for the shots of others.
    static void AppendEffects(engine::SceneObject* source, BulletRuntimeSpawnCapture& capture);
};

}  // namespace game
