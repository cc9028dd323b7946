/*
 * Lets statuses change what happens to a unit by listening to its events or holding its attack
 * solver. Wounds add a bonus to a hit, corrosion sets its damage to 0, and crippling may cancel a
 * gain. These three look their entity up at the moment of the event and change nothing if it isn't
 * found.
 */
#include "combat/statuses/status_host_bindings.h"

#include <algorithm>

#include "combat/ability_system/definitions/projectile_effects.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/wound_runtime_service.h"
#include "engine/base/random.h"
#include "field/bullets/bullet_runtime.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/field_item.h"
#include "field/entities/tower_attack_solver_bullet.h"

namespace game {

bool WoundDamageHostBinding::CanApplyWoundBonus(const DamageInfo& hit) {
    if (hit.isDotDamage) return false;
    const BulletRuntime* bullet = hit.sourceRuntimeBullet;
    // Without a bullet the hit must itself be marked as a direct weapon hit. An area bullet needs
    // the flag, and other kinds count as they are.
    if (!bullet) return hit.isDirectWeaponHit;
    return bullet->Identity.Kind != BulletKind::Area || bullet->HasFlag(BulletFlags::CountsAsDirectWeaponHit);
}

void WoundDamageHostBinding::Attach(EnemyBase& enemy, EntityHandle entity, std::int32_t stacks) {
    stackCount_ = stacks;
    // The same entity only gets its new count; subscribing is left to a change of entity.
    if (std::exchange(entity_, entity) == entity) return;
    damageHandler_ =
        enemy.OnCombatDamageBefore.Subscribe([this](DamageInfo& hit) { return ModifyDamage(hit); });
}

// This runs before the hit's own rules, so it counts the stacks that the enemy had before the hit.
bool WoundDamageHostBinding::ModifyDamage(DamageInfo& hit) const {
    if (stackCount_ < 1 || !CanApplyWoundBonus(hit)) return true;
    if (const EnemyBase* enemy = entityMap_.TryGetEnemy(entity_))
        hit.woundBonusDamage = WoundDamageRules::BonusDamage(*enemy, stackCount_);
    return true;
}

void CorrosionDamageHostBinding::Attach(EnemyBase& enemy, EntityHandle entity) {
    damageHandler_ = enemy.OnCombatDamageBefore.Subscribe([this, entity](DamageInfo& hit) {
        if (CarriesAcid(hit) && entityMap_.TryGetEnemy(entity)) hit.damage = 0;
        return true;
    });
}

bool CorrosionDamageHostBinding::CarriesAcid(const DamageInfo& hit) const {
    const BulletRuntime* bullet = hit.sourceRuntimeBullet;
    return bullet && std::ranges::any_of(bullet->HitEffectSpecs.Specs(), [&](const GameplayEffectSpec& spec) {
               return spec.effectRuntimeId == acidGrounded_ || spec.effectRuntimeId == acidPoison_;
           });
}

void DisabledItemHostBinding::Attach(TowerAttackSolver_Bullet& solver) {
    // A repeated call must not suppress again, since Forget restores only once.
    if (attackSolver_.Get() == &solver) return;
    Forget();
    attackSolver_ = &solver;
    solver.SuppressAutomaticAttacks();
}

void DisabledItemHostBinding::Forget() {
    // The reference is cleared before the call, so a second Forget restores nothing.
    if (const auto solver = std::exchange(attackSolver_, nullptr)) solver->RestoreAutomaticAttacks();
}

void CripplingHostBinding::Attach(FieldItem& item, EntityHandle entity, float blockChance) {
    blockChance_ = blockChance;
    if (std::exchange(entity_, entity) == entity) return;
    const auto gainFilter = [this](std::int32_t amount) { return FilterPositiveGain(amount); };
    armorFilter_ = item.OnArmorChanging.Subscribe(gainFilter);
    healFilter_ = item.OnRecovering.Subscribe(gainFilter);
}

std::int32_t CripplingHostBinding::FilterPositiveGain(std::int32_t amount) const {
    // Losses and zero pass without drawing a random number.
    const bool mayFail = amount >= 1 && blockChance_ > 0 && entityMap_.TryGetObject(entity_);
    // All or nothing: at a chance of 0.3, a draw of 0.2 makes the gain 0, and 0.5 lets it through
    // whole.
    return mayFail && Random::Shared().Unit() < blockChance_ ? 0 : amount;
}

}  // namespace game
