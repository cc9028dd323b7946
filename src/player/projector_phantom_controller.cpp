/*
 * Hovers, draws and fires a phantom of a tower until its time is up. Initialize takes over the
 * tower's look and sets the lifetime; after that OnUpdate counts down, lets enemies shorten the
 * life, refreshes the sprite and fires through the source tower's own attack solver. A phantom
 * whose time simply runs out dims over its last moments and is destroyed. BeginFadeOut ends it
 * early: once fadeOutStartAlpha_ is set, it no longer fires or reacts to enemies.
 */
#include "player/projector_phantom_controller.h"

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/sprite_renderer.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/traits/enemy_trait_queries.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_damage_mask_utility.h"
#include "mechanics/towers/guard_combat_runtime_service.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"

#include <cmath>
#include <numbers>

namespace game {

REGISTER_TYPE(ProjectorPhantomController);

namespace {

constexpr float kFullTurn = 2 * std::numbers::pi_v<float>;
constexpr float kShortestLife = 0.1f;
constexpr const char* kPlaceScanlineAmountProperty = "_ShaftAmount";

// Gives at least 1, also without a tower: 0.3 becomes 1 and 2.6 becomes 3. The check for a finite
// value comes first because NaN or infinity has no valid integer to round to.
std::int32_t ReadCount(const TowerBase* tower, EUnitProperty property) {
    const float value = tower ? tower->ReadPropertyValue(property) : 1;
    return std::isfinite(value) ? std::max(1, RoundToInt(value)) : 1;
}

bool IsPresent(const Ref<EnemyBase>& enemy) {
    return enemy && !enemy->IsDead() && enemy->Object().IsActive();
}

// A guard is shown by the figure that walks for it, not by its token.
SpriteRenderer* FindSourceRenderer(TowerBase& tower) {
    const GuardCombatRuntimeService* guards = tower.GuardCombat();
    SpriteRenderer* figure = guards ? guards->TryGetGuardVisualRenderer(&tower) : nullptr;
    return figure ? figure : tower.Object().TryGetBelow<SpriteRenderer>();
}

}  // namespace

void ProjectorPhantomController::OnCreate() {
    // A change to any state but Combat ends the phantom, whatever lifetime it was given.
    levelStates_ = LevelManager::OnSwitchLevelState.Subscribe(this, [this](LevelState state) {
        if (state != LevelState::Combat) BeginFadeOut();
    });
}

void ProjectorPhantomController::Initialize(TowerBase* tower, float phantomLifetime,
                                            std::function<bool()> isValid) {
    validityCheck_ = std::move(isValid);
    untilCombatEnds_ = phantomLifetime < 0;
    sourceTower_ = tower;
    sourceRenderer_ = tower ? FindSourceRenderer(*tower) : nullptr;
    anchorPosition_ = Transform().Position().XY();
    // Infinity lets the countdown in OnUpdate run without ever reaching zero, and the fade formula
    // then sees a full life. A lifetime of 0 is not endless: it is raised to 0.1 seconds.
    remainingLifetime_ =
        untilCombatEnds_ ? std::numeric_limits<float>::infinity() : std::max(kShortestLife, phantomLifetime);
    // Phantoms in different places don't bob in step.
    phaseOffset_ = Repeat(std::abs(0.73f * anchorPosition_.x + 1.37f * anchorPosition_.y), kFullTurn);
    remainingAmmo_ = ReadCount(tower, EUnitProperty::ClipCapacity);
    // Has to be there before CopyLook, which writes to it unchecked.
    phantomRenderer_ = Object().GetOrAdd<SpriteRenderer>();
    if (sourceRenderer_) CopyLook();
    RefreshVisualState();
}

void ProjectorPhantomController::CopyLook() {
    Object().SetLayer(sourceRenderer_->Object().Layer());
    Transform().SetLocalScale(sourceRenderer_->Transform().WorldScale());
    phantomRenderer_->SetSortingLayer(sourceRenderer_->SortingLayer());
    phantomRenderer_->SetSortingOrder(sourceRenderer_->SortingOrder() + 1);
    phantomRenderer_->CopyMaterialsFrom(*sourceRenderer_);
    // The changes to the material come after the copy, which would otherwise bring the tower's own
    // values back.
    Material& material = phantomRenderer_->OwnMaterial();
    UnitDamageMaskUtility::DisableDamageMask(&material);
    material.SetFloat(PropertyIdOf(kPlaceScanlineAmountProperty), 0);
}

void ProjectorPhantomController::OnUpdate() {
    // May run in several frames in a row, which is harmless because BeginFadeOut returns at once
    // after its first call. A tower that is gone also starts the fade, and TickAttack relies on
    // that.
    if (!sourceTower_ || sourceTower_->IsDead() || (validityCheck_ && !validityCheck_())) BeginFadeOut();
    const float seconds = Clock().Delta();
    remainingLifetime_ -= seconds;
    elapsedLifetime_ += seconds;
    if (remainingLifetime_ <= 0) return World().Destroy(Object());
    if (!fadeOutStartAlpha_ && !untilCombatEnds_) TickShadowPurge();
    RefreshVisualState();
    // Asked again because TickShadowPurge may have begun the fade in this very frame. With no fade
    // under way the source tower is known to exist, so TickAttack uses it without a check.
    if (!fadeOutStartAlpha_) TickAttack(seconds);
}

// ---- its look and its end

Vector2 ProjectorPhantomController::ResolveCurrentAnchorPosition() const {
    // Only the fraction of the cycle is narrowed to float, so the movement stays smooth when the
    // clock has run for long. At 10 seconds there have been 13.5 cycles, which leaves a phase of
    // 0.5, half a turn.
    const auto phase = static_cast<float>(std::fmod(Clock().Time() * HoverFrequency, 1.0));
    return anchorPosition_ + Vector2{0, exact::Sin(phaseOffset_ + phase * kFullTurn) * HoverAmplitude};
}

void ProjectorPhantomController::RefreshVisualState() {
    const Vector2 position = ResolveCurrentAnchorPosition();
    Transform().SetPosition({position.x, position.y, 0});
    if (!phantomRenderer_) return;
    // Copied in each frame so that the phantom follows the tower's animation. Once the source
    // renderer is gone, the last sprite stays for the fade.
    if (sourceRenderer_) {
        phantomRenderer_->SetSprite(sourceRenderer_->Sprite());
        phantomRenderer_->SetFlipX(sourceRenderer_->FlipX());
        phantomRenderer_->SetFlipY(sourceRenderer_->FlipY());
    }
    const float left = Clamp01(remainingLifetime_ / FadeDuration);
    Color color = PhantomTint;
    // An early fade scales down from the alpha it started at: from 0.3, half the fade gives 0.15.
    // Otherwise the smaller of fade-in and fade-out counts, times the tint's 0.5: 0.05 seconds
    // after the start that is 0.25 * 0.5 = 0.125. A life of 0.1 seconds therefore never reaches
    // the full tint.
    color.a = fadeOutStartAlpha_ ? left * *fadeOutStartAlpha_
                                 : std::min(Clamp01(elapsedLifetime_ / FadeDuration), left) * PhantomTint.a;
    phantomRenderer_->SetColor(color);
}

void ProjectorPhantomController::BeginFadeOut() {
    if (fadeOutStartAlpha_) return;
    validityCheck_ = nullptr;
    untilCombatEnds_ = false;
    // Read from the renderer, so a phantom that is still fading in does not jump to a brighter
    // alpha.
    fadeOutStartAlpha_ = phantomRenderer_ ? phantomRenderer_->Color().a : 0;
    // Replaces whatever time was left, be it infinite, nearly over or below zero, so the fade has
    // its full length.
    remainingLifetime_ = FadeDuration;
    Object().SetParent(nullptr, true);
}

// With 1 second left, a reduction of 0.4 leaves 0.6. One of 2 starts the fade and does not let
// OnUpdate destroy the phantom without it.
void ProjectorPhantomController::ReduceRemainingLifetime(float seconds) {
    if (seconds <= 0 || fadeOutStartAlpha_ || untilCombatEnds_) return;
    remainingLifetime_ -= seconds;
    if (remainingLifetime_ <= 0) BeginFadeOut();
}

// An enemy counts once for each time that it comes into touch.
void ProjectorPhantomController::TickShadowPurge() {
    const auto* spawns = SpawnManager::TryGetExisting();
    if (!spawns) return;
    const Vector2 position = Transform().Position().XY();
    for (const Ref<EnemyBase>& enemy : spawns->EnemyList()) {
        // The fade can begin in the middle of this loop; the remaining enemies are then passed
        // over.
        if (!enemy || fadeOutStartAlpha_) continue;
        const float reduction =
            IsPresent(enemy) ? EnemyTraitQueries::GetPhantomLifetimeReduction(enemy.Get()) : 0;
        if (reduction <= 0 || (enemy->Transform().Position().XY() - position).Length() >
                                  enemy->BodyRadius() + ShadowPurgeBaseRange) {
            // Looked up with find, so enemies that never came near get no entry. Dead or inactive
            // ones come here too, as their reduction is 0, and so their touch ends.
            if (const auto known = shadowPurgeContacts_.find(enemy->InstanceId());
                known != shadowPurgeContacts_.end())
                known->second.isTouching = false;
            continue;
        }
        PurgeContact& contact = shadowPurgeContacts_[enemy->InstanceId()];
        // The touch is noted even while the cooldown blocks it. An enemy that touches at 1.0,
        // leaves and returns at 1.3 is too early, as the cooldown lasts until 1.5; staying on does
        // not help it, and it must leave and come back later to count.
        if (std::exchange(contact.isTouching, true) || contact.shadowPurgeCooldownUntil > Clock().Time())
            continue;
        contact.shadowPurgeCooldownUntil = Clock().Time() + ShadowPurgeRepeatCooldown;
        ReduceRemainingLifetime(reduction);
    }
}

// ---- firing

void ProjectorPhantomController::FindTargets() {
    targets_.clear();
    const auto* spawns = SpawnManager::TryGetExisting();
    const float range = sourceTower_->ReadPropertyValue(EUnitProperty::AttackRange);
    // A negative range has to be stopped here, since squaring it below would make it positive.
    if (!spawns || range <= 0) return;
    const auto squaredDistanceTo = [here = Transform().Position().XY()](const auto& target) {
        return (target->Transform().Position().XY() - here).SquaredLength();
    };
    for (const Ref<EnemyBase>& enemy : spawns->EnemyList())
        if (IsPresent(enemy) && squaredDistanceTo(enemy) <= range * range)
            targets_.emplace_back(enemy->Object());
    const auto count =
        static_cast<std::size_t>(ReadCount(sourceTower_.Get(), EUnitProperty::TargetNumToAttack));
    const auto last = targets_.begin() + static_cast<std::ptrdiff_t>(std::min(count, targets_.size()));
    // Only the part that is kept gets sorted: of 7 enemies in range with a count of 3, the 3
    // nearest remain, nearest first.
    std::ranges::partial_sort(targets_, last, {}, squaredDistanceTo);
    targets_.erase(last, targets_.end());
}

void ProjectorPhantomController::TickAttack(float seconds) {
    TowerAttackSolver_Bullet* solver = sourceTower_->attackSolver.Get();
    // Without a solver the rate is 0 and the method returns, so the code below may use the solver
    // unchecked.
    const float rate = solver ? solver->ResolveAttackTimerRate() : 0;
    if (rate <= 0) return;
    // The wait is measured in shots, not seconds: at a rate of 2, a wait of 1 lasts half a second.
    if (!attackWait_.Advance(rate * seconds)) return;
    FindTargets();
    // Without a target no ammo is spent and no new wait begins.
    if (targets_.empty()) return attackWait_.StayReady();
    float wait = 1;
    // The clip is refilled at once and the loading time goes into the wait instead. With a clip of
    // 3, the first two shots are followed by a wait of 1 and the third by the loading wait.
    if (--remainingAmmo_ <= 0) {
        remainingAmmo_ = ReadCount(sourceTower_.Get(), EUnitProperty::ClipCapacity);
        wait = solver->ResolveLoadCompletionThreshold() + std::max(0.0f, solver->ResolveCurrentLoadTimer());
    }
    attackWait_.Begin(wait);
    GuardCombatRuntimeService* guards = sourceTower_->GuardCombat();
    // Held in a local because the solver gets a pointer into it; that pointer is null when there
    // is no guard service or it returns nothing.
    const std::optional<BulletInfo> shot =
        guards ? guards->BuildExternalPhantomBulletInfo(sourceTower_.Get()) : std::nullopt;
    solver->ExecuteExternalAttack(targets_, Transform().Position(), &Transform(), shot ? &*shot : nullptr, 0);
}

}  // namespace game
