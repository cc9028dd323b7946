/*
 * Passes an enemy's events and state on to the views of its body, traits and weapon. Bind finds
 * those views and the ice sprites and has to come first, because without an owner nothing is
 * subscribed. Damage, death, turns and attacks arrive as events and are handed on at once, while
 * the weapon's lasting state is read from the enemy anew in each OnUpdate. Freezing touches both
 * paths: it lights an ice sprite, and it holds the weapon still for as long as the body reports
 * itself frozen.
 */
#include "field/enemies/presentation/enemy_view_controller.h"

#include "catalog/black_board/game_black_board.h"
#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/enemies/presentation/enemy_body_view.h"
#include "field/enemies/presentation/enemy_weapon_view.h"

namespace game {

REGISTER_TYPE(EnemyViewController);

// The enemy must not be null. The weapon is bound before the facing is handed on, because its Bind
// records the rest pose that later poses are built from.
void EnemyViewController::Bind(EnemyBase* enemy) {
    owner_ = enemy;
    bodyView_ = TryGet<EnemyBodyView>();
    tagView_ = TryGet<EnemyTagView>();
    weaponView_ = TryGet<EnemyWeaponView>();
    if (weaponView_) weaponView_->Bind(bodyView_ ? bodyView_->BodyRoot() : nullptr, bodyView_.Get());
    HandleFlipChanged(enemy->FacingLeft());
    RefreshEventBindings();
    // The names count from 1, so FreezeIce1 to FreezeIce3 fill slots 0 to 2. A missing sprite
    // leaves its slot null, and the code that uses the slots skips it.
    for (std::size_t i = 0; i < freezeSprites_.size(); ++i) {
        const SceneObject* ice = Object().FindBelowBreadthFirst(Format("FreezeIce{0}", i + 1));
        freezeSprites_[i] = ice ? ice->TryGet<SpriteRenderer>() : nullptr;
    }
    ClearFrozenLook();
}

// A recycled enemy drops its listeners, so they are added again for each life.
void EnemyViewController::OnEnable() {
    RefreshEventBindings();
}

void EnemyViewController::RefreshEventBindings() {
    // Emptying the bag first keeps a second call from subscribing twice, since both Bind and
    // OnEnable come here.
    bindings_.Clear();
    if (!owner_) return;
    bindings_ += owner_->OnHPChanged.Subscribe(this, &EnemyViewController::HandleDamaged);
    bindings_ += owner_->OnUnitDead.Subscribe(this, &EnemyViewController::HandleDead);
    bindings_ += owner_->IfUnitFlip.Subscribe(this, &EnemyViewController::HandleFlipChanged);
    if (EnemyAttackController* attacks = owner_->AttackController())
        bindings_ += attacks->OnAttackPerformed.Subscribe(this, &EnemyViewController::HandleAttackPerformed);
}

void EnemyViewController::OnUpdate() {
    if (!weaponView_) return;
    // A dead or missing owner gives no attacks. Every flag below is then false, so the same calls
    // that switch the weapon's states on also switch them off.
    EnemyAttackController* attacks = owner_ && !owner_->IsDead() ? owner_->AttackController() : nullptr;
    float countdown = 0, duration = 0;
    const bool isFuseLit = attacks && attacks->TryGetSuicideExplodeTiming(countdown, duration);
    // Ice stops everything but the fuse.
    const bool isActing = attacks && !(bodyView_ && bodyView_->IsFrozen());
    const bool isCasting = isActing && attacks->IsSummonCasting();
    const bool isFleeing =
        isActing && owner_->MovementController() && owner_->MovementController()->IsReverseMoving();

    weaponView_->SetMoveVisualActive(isActing && !isFuseLit && !attacks->ShouldStopMovementForAttack());
    weaponView_->SetSummonCasting(isCasting);
    // Casting and fleeing take the target away, and without one the weapon returns to its rest
    // angle.
    const bool isAiming = weaponView_->aimAtTarget && isActing && !isCasting && !isFleeing;
    weaponView_->SetAimTarget(isAiming ? attacks->TryGetCurrentAimTarget() : nullptr);
    weaponView_->SetSuicideExploding(isFuseLit, countdown, duration);
    weaponView_->SetEmpoweredAttackReady(isActing && attacks->IsDisableProjectileEmpoweredReady());
}

void EnemyViewController::ApplyDataVisuals() {
    // This only ever switches to flight. With the flag off the body keeps the movement it has.
    if (bodyView_ && owner_ && owner_->Data() && owner_->Data()->UseFlyMoveVisual)
        bodyView_->SetMoveWayToFly();
}

void EnemyViewController::RefreshBaseTransforms() {
    // A new life faces right without an event.
    if (owner_) HandleFlipChanged(owner_->FacingLeft());
    // The weapon reads the body root's scale last, so it records what the steps before it have
    // left there.
    if (bodyView_) bodyView_->RefreshBaseTransforms();
    if (weaponView_) weaponView_->RefreshRuntimeAnchors();
}

void EnemyViewController::SetFrozenVisual(bool isFrozen) {
    if (bodyView_) bodyView_->SetFrozenVisual(isFrozen);
    // Clearing first leaves at most one ice sprite lit, even when an enemy that is already frozen
    // is frozen again.
    ClearFrozenLook();
    if (!isFrozen || (owner_ && owner_->specifiedID == GameBlackBoard::ENEMY_BODY_ID)) return;
    if (const Ref<SpriteRenderer>& ice = Random::Shared().Pick(freezeSprites_)) ice->SetEnabled(true);
}

void EnemyViewController::ClearFrozenLook() {
    for (const Ref<SpriteRenderer>& ice : freezeSprites_)
        if (ice) ice->SetEnabled(false);
}

void EnemyViewController::SetPlaguedVisual(bool isPlagued) {
    if (bodyView_) bodyView_->SetPlaguedVisual(isPlagued);
}

// This stops a burning fuse too, but the next OnUpdate lights it again if the attacks still report
// its timing.
void EnemyViewController::HandleFrozenStatusApplied() {
    if (weaponView_) weaponView_->StopAllEffects();
}

void EnemyViewController::HandleEnemyTraitChanged(std::string_view id, bool isApplied) {
    if (tagView_) tagView_->HandleEnemyTraitChanged(id, isApplied);
    // Anger is the one trait that also changes the weapon; the others end at the tag view.
    if (weaponView_ && id == "GE_ET_Angry") weaponView_->SetAngryVisual(isApplied);
}

void EnemyViewController::StopAllEffects() {
    ClearFrozenLook();
    if (bodyView_) bodyView_->StopAllEffects();
    if (weaponView_) weaponView_->StopAllEffects();
}

Vector2 EnemyViewController::BodyOffset() const {
    const engine::Transform* body = bodyView_ ? bodyView_->BodyRoot() : nullptr;
    return body ? (body->Position() - Transform().Position()).XY() : Vector2();
}

bool EnemyViewController::IsDrawnAt(Vector2 point) const {
    const engine::Transform* body = bodyView_ ? bodyView_->BodyRoot() : nullptr;
    if (!body) return false;
    // The corners of these pictures are empty.
    return std::ranges::any_of(body->Object().GetAllBelow<SpriteRenderer>(), [&](const SpriteRenderer* part) {
        // The test uses the ellipse that fits inside the box. With extents 2 and 1, a point 1.5
        // and 0.5 away gives 0.5625 + 0.25 = 0.81 and hits, while 1.9 and 0.9 gives 1.71 and
        // misses, though it lies within the box. The extents are checked first, so an empty box
        // never divides by zero.
        const Bounds box = part->Bounds();
        const Vector2 away = point - box.center.XY();
        return part->IsActiveAndEnabled() && box.extents.x > 0 && box.extents.y > 0 &&
               Vector2{away.x / box.extents.x, away.y / box.extents.y}.SquaredLength() <= 1;
    });
}

bool EnemyViewController::TryGetRangedBulletSpawnPosition(Vector3& position) const {
    position = {};
    return weaponView_ && weaponView_->TryGetBulletSpawnPosition(position);
}

bool EnemyViewController::IsEmpoweredGlowFullyVisible() const {
    return weaponView_ && weaponView_->IsEmpoweredGlowFullyVisible();
}

void EnemyViewController::HandleDamaged(DamageInfo& hit) {
    if (bodyView_) bodyView_->HandleDamaged(hit);
}

void EnemyViewController::HandleDead() {
    if (bodyView_) bodyView_->HandleDead();
    // OnUpdate keeps the weapon off from here on, because a dead owner gives no attacks.
    if (weaponView_) weaponView_->StopAllEffects();
}

void EnemyViewController::HandleFlipChanged(bool facingLeft) {
    if (bodyView_) bodyView_->HandleFlipChanged(facingLeft);
    if (weaponView_) weaponView_->HandleFlipChanged(facingLeft);
}

void EnemyViewController::HandleAttackPerformed(const EnemyAttackContext& context) {
    using enum EnemyAttackType;
    // These three play no weapon movement. The fuse of a suicide is shown through OnUpdate
    // instead.
    if (context.AttackType != Suicide && context.AttackType != Aura && context.AttackType != Build)
        PlayAttackEffect(context.AttackType);
}

void EnemyViewController::PlayAttackEffect(EnemyAttackType type) {
    if (weaponView_ && !(bodyView_ && bodyView_->IsFrozen())) weaponView_->PlayAttackEffect(type);
}

}  // namespace game
