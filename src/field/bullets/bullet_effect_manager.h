#pragma once

#include "core/scene/singleton.h"
#include "field/bullets/bullet_template_asset.h"

namespace game {

struct BulletVisualEffectRequest {
    bool Enabled = false;
    Ref<SceneObject> Template;
    BulletEffectPositionMode PositionMode = BulletEffectPositionMode::BulletPosition;
    BulletEffectScaleMode ScaleMode = BulletEffectScaleMode::ObjectTemplateScale;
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
