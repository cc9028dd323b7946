#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

class EnemyBase;
class LightCircleCollider2D;

// Makes an enemy's colliders and transforms ready for a life, and undoes that life before the pool takes it.
class EnemyLifecycleController : public Component {
public:
    void Bind(EnemyBase* enemy, LightCircleCollider2D* triggerBox);
    void ResetAfterLoad();
    void ResetBodyColliderMode();
    void ResetTransforms();
    void CleanupBeforeRecycle();

private:
    void SetTriggerBoxActive(bool isActive);

    Ref<EnemyBase> owner_;
    Ref<LightCircleCollider2D> triggerBox_;
};

}  // namespace game
