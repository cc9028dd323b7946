#pragma once

#include "core/scene/singleton.h"
#include "engine/base/vector.h"

namespace game {

enum class BulletEffectPositionMode : std::int32_t { BulletPosition, HitPoint, TargetCenter, AreaCenter };
enum class BulletEffectScaleMode : std::int32_t { Template, BulletRootScale, AreaRadius };

struct BulletVisualEffectRequest {
    bool Enabled = false;
    Ref<SceneObject> Template;
    BulletEffectPositionMode PositionMode = BulletEffectPositionMode::BulletPosition;
    BulletEffectScaleMode ScaleMode = BulletEffectScaleMode::Template;
    Vector3 BulletPosition, RootScale;
    float WorldZ = 0;
};

// Plays the effects of bullets from the object pool.
class BulletEffectManager : public Singleton<BulletEffectManager> {
public:
    // UNBUILT: must play the template where the request says.
    void Play(const BulletVisualEffectRequest& /*request*/) {}
};

}  // namespace game
