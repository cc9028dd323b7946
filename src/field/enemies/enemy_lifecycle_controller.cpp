/*
 * Puts an enemy's colliders, scale and facing into their starting state after loading, and takes
 * its running state apart before it goes back to the pool. The trigger box is on from
 * ResetAfterLoad until CleanupBeforeRecycle. Both paths reset the transforms first and only then
 * let the view refresh its base transforms, so that the view starts from unit scale.
 */
#include "field/enemies/enemy_lifecycle_controller.h"

#include "combat/session/combat_entity_lifecycle.h"
#include "engine/registry/register.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/presentation/enemy_view_controller.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_composite_collider.h"

namespace game {

REGISTER_TYPE(EnemyLifecycleController);

void EnemyLifecycleController::Bind(EnemyBase* enemy, LightCircleCollider2D* triggerBox) {
    owner_ = enemy;
    triggerBox_ = triggerBox;
}

void EnemyLifecycleController::ResetAfterLoad() {
    ResetBodyColliderMode();
    SetTriggerBoxActive(true);
    ResetTransforms();
    if (EnemyViewController* view = owner_->ViewController()) view->RefreshBaseTransforms();
}

// The body is made solid, enabled and no trigger, in contrast to the trigger box. A body may have
// a single collider, a composite or both, and each is handled by itself.
void EnemyLifecycleController::ResetBodyColliderMode() {
    const LightBody2D* body = owner_->Rb();
    if (!body) return;
    if (LightCollider2D* collider = body->AttachedCollider()) {
        collider->SetEnabled(true);
        collider->SetTrigger(false);
    }
    if (LightCompositeCollider2D* composite = body->AttachedCompositeCollider()) {
        composite->SetRuntimeCollidersActive(true);
        composite->SetTrigger(false);
    }
}

void EnemyLifecycleController::ResetTransforms() {
    Transform().SetLocalScale(Vector3::One());
    if (engine::Transform* holder = owner_->BodyHolderRoot()) holder->SetLocalScale(Vector3::One());
    owner_->ApplyFacingVisual();
}

void EnemyLifecycleController::SetTriggerBoxActive(bool isActive) {
    if (!triggerBox_) return;
    triggerBox_->SetEnabled(isActive);
    triggerBox_->SetTrigger(isActive);
}

// The release from the session runs inside the batch, so that its failure does not stop the rest
// of the cleanup; it is thrown on at the end. A throw from a later step is not held back in this
// way.
void EnemyLifecycleController::CleanupBeforeRecycle() {
    CombatCleanupBatch batch;
    if (ICombatEntityLifecycle* session = owner_->EntityLifecycle())
        batch.Run([&] { session->ReleaseEntity(&Object(), false); });
    SetTriggerBoxActive(false);
    EnemyViewController* view = owner_->ViewController();
    if (view) view->StopAllEffects();
    owner_->ClearRuntimeStateForRecycle();
    if (EnemyAttackController* attacks = owner_->AttackController())
        attacks->SetAllAttackDetectorOffsets(0, 0);
    ResetTransforms();
    if (view) view->RefreshBaseTransforms();
    batch.ThrowIfFailed();
}

}  // namespace game
