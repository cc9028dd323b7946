#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// The collider by which bullets find a mirror crystal.
class MirrorCrystalBulletProxy : public Component {
public:
    // UNBUILT: must find or make the proxy below the unit.
    static MirrorCrystalBulletProxy* AttachTo(SceneObject* /*unit*/) { return nullptr; }
    // UNBUILT: must switch the collider off.
    void Release() {}
};

}  // namespace game
