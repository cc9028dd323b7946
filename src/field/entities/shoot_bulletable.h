#pragma once

#include "core/prelude.h"

namespace engine {
class SceneObject;
class Transform;
}  // namespace engine

namespace game {

struct BulletInfo;

// A source of shots: a tower or the princess's weapon.
class IShootBulletable {
public:
    virtual ~IShootBulletable() = default;

    // The numbers of a shot that is fired now.
    virtual BulletInfo GetBulletInfo() = 0;
    // The object that is credited with the shot.
    virtual SceneObject* GetSource() const = 0;
};

// The short twitch of a picture whose owner attacks.
void PlayAttackScalePunch(Transform& target);

}  // namespace game
