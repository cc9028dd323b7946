/*
 * Applies and reads wounds on enemies, wounds attackers in return, heals items from life steal and
 * takes back healing effects when the world allows it. WoundRetaliationService listens for damage
 * to its registered items and sends its wounds through WoundRuntimeService::TryApplyWound, the
 * same way in that other callers use. Each service checks whether it is still live before it acts,
 * so calls that arrive after Dispose fall through. Wound stacks come from the live effect first
 * and from a record taken at death second.
 */
#include <algorithm>

#include "catalog/damage/damage_int_math.h"
#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/gameplay_status_host_service.h"
#include "combat/statuses/life_steal_recovery_service.h"
#include "combat/statuses/periodic_healing_removal_service.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/statuses/status_session.h"
#include "combat/statuses/wound_retaliation_service.h"
#include "combat/statuses/wound_runtime_service.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/field_item.h"
#include "skills/services/player_rule_service.h"

namespace game {

// ---- WoundDamageRules

std::int32_t WoundDamageRules::BonusDamage(const EnemyBase& enemy, std::int32_t stacks) {
    // The sum is made in 64 bits and clamped at the end, so large stacks can't overflow on the
    // way. An enemy without player rules gets the base damage alone.
    const std::int64_t playerBonus = enemy.PlayerRules() ? enemy.PlayerRules()->WoundDamageBonus() : 0;
    // Stops a negative player bonus from turning wounds into a damage cut. With a base of 5, a
    // bonus of 2 and 3 stacks the result is 21; with a bonus of -8 it is 0.
    const std::int64_t perStack =
        std::max<std::int64_t>(0, WoundStatusContent::BaseDamagePerStack + playerBonus);
    return DamageIntMath::ClampToDamageInt(stacks * perStack);
}

// ---- WoundRuntimeService

void WoundRuntimeService::Dispose() {
    // Dropping the content is what switches the service off, since IsActive needs it.
    content_.reset();
    deathWoundStacks_.clear();
}

bool WoundRuntimeService::IsActive() const {
    return content_ && session_.isActive();
}

bool WoundRuntimeService::TryApplyWound(EnemyBase* target, TowerBase* sourceTower, SceneObject* sourceObject,
                                        std::int32_t stackDelta, bool& applied) {
    applied = false;
    if (!IsActive() || !target) return false;
    // A zero delta doesn't touch the enemy's ability system at all. It still returns true, with
    // `applied` false.
    AbilitySystemComponent* system = stackDelta != 0 ? session_.EnsureEnemy(target) : nullptr;
    if (!system) return true;

    if (stackDelta < 0) {
        EffectHandle wound;
        std::int32_t stacks = 0;
        // Healing more than there is stops at zero: 3 stacks with a delta of -5 ask for 0. An
        // enemy without a wound leaves `applied` false.
        applied = statusHost_.TryGetWound(system->Owner(), wound, stacks) &&
                  system->SetEffectStackCount(wound, std::max(0, stacks + stackDelta),
                                              GameplayEffectRemovalReason::Dispelled);
        return true;
    }
    // Compared with the count afterwards, because an effect that was accepted but added no stack
    // must not be reported as a change.
    const std::int32_t before = GetWoundStack(target);
    const GameplaySource source =
        session_.services.StatusRuntime()->ResolveStatusSource(sourceTower, sourceObject);
    applied = system->ApplyEffect(content_->CreateSpec(source, stackDelta)).Succeeded() &&
              GetWoundStack(target) > before;
    return true;
}

std::int32_t WoundRuntimeService::GetLiveWoundStack(const EnemyBase& enemy) const {
    return statusHost_.GetRegisteredWoundStack(session_.entityMap.GetEntity(&enemy.Object()));
}

std::int32_t WoundRuntimeService::GetWoundStack(const EnemyBase* enemy) const {
    if (!IsActive() || !enemy) return 0;
    // Live stacks win over the record. An enemy that died with 4 stacks and has lost its effects
    // since then still answers 4.
    if (const std::int32_t live = GetLiveWoundStack(*enemy); live > 0) return live;
    const auto atDeath = deathWoundStacks_.find(enemy->Object().InstanceId());
    return atDeath != deathWoundStacks_.end() ? atDeath->second : 0;
}

// An enemy that has no ability system in the world counts as having no stone skin.
bool WoundRuntimeService::HasStoneSkin(const EnemyBase* enemy) const {
    if (!IsActive() || !enemy) return false;
    const AbilitySystemComponent* system = session_.world.Entities().TryGetAbilitySystem(
        session_.entityMap.GetRegisteredEntity(&enemy->Object()));
    return system && system->Tags().HasTag(content_->StoneSkinTag);
}

// Has to run while the wound effect is still on the enemy. With no live stacks it erases the
// record, so an old number under the same object id can't be read as this enemy's.
void WoundRuntimeService::CaptureDeathWoundStack(const EnemyBase* enemy) {
    if (!IsActive() || !enemy) return;
    if (const std::int32_t stacks = GetLiveWoundStack(*enemy); stacks > 0)
        deathWoundStacks_[enemy->Object().InstanceId()] = stacks;
    else
        ClearDeathWoundStack(enemy->Object().InstanceId());
}

// ---- WoundRetaliationService

void WoundRetaliationService::Dispose() {
    disposed_ = true;
    registrations_.clear();
}

void WoundRetaliationService::Set(SceneObject* owner, std::int32_t stacks) {
    if (disposed_ || !owner) return;
    if (stacks < 1) return Release(owner);
    const EntityHandle entity = session_.EnsureEntity(owner);
    auto* item = owner->TryGet<FieldItem>();
    // Asks about `disposed_` again, because making the entity may run other code that disposes
    // this service.
    if (disposed_ || !entity.IsValid() || !item) return;

    Registration& registration = registrations_[owner->InstanceId()];
    registration.Stacks = stacks;
    // For the same entity only the stack count changes. Subscribing again isn't needed, as the
    // handler reads the count from the registration at each hit.
    if (registration.Entity == entity) return;
    registration.Owner = owner;
    registration.Entity = entity;
    // The handler may hold a reference into the map: an unordered_map keeps its elements in place
    // when it grows, and the subscription is erased together with its element.
    registration.hurt = item->OnCombatDamageResolving.Subscribe(
        [this, &registration](DamageInfo& hit) { Retaliate(registration, hit); });
}

void WoundRetaliationService::Release(const SceneObject* owner) {
    if (owner) registrations_.erase(owner->InstanceId());
}

void WoundRetaliationService::Retaliate(const Registration& registration, const DamageInfo& hit) const {
    SceneObject* owner = registration.Owner.Get();
    // Skips damage without a source object and owners whose entity is no longer the one
    // registered.
    if (!hit.sourceObj || !session_.IsCurrent(owner, registration.Entity)) return;
    const auto* item = owner->TryGet<FieldItem>();
    if (!item || item->IsMortgaged() || item->IsTemporarilyDisabled()) return;
    auto* enemy = hit.sourceObj->TryGetAbove<EnemyBase>();
    bool applied = false;
    if (enemy && !enemy->IsDead())
        session_.services.Wounds()->TryApplyWound(enemy, nullptr, owner, registration.Stacks, applied);
}

// ---- LifeStealRecoveryService

void LifeStealRecoveryService::Dispose() {
    disposed_ = true;
    nextAllowedRecoverTimeByUnit_.clear();
}

bool LifeStealRecoveryService::TryRecover(Component* unit, std::int32_t amount) {
    auto* item = dynamic_cast<FieldItem*>(unit);
    if (disposed_ || amount <= 0 || !item) return false;
    // A first request creates the entry with time 0, so it isn't held back by a cooldown.
    double& nextAllowed = nextAllowedRecoverTimeByUnit_[item->Object().InstanceId()];
    const double now = session_.Time();
    // The small tolerance keeps rounding in the clock from costing a frame. A refused amount is
    // lost, not saved up.
    if (now < nextAllowed - FrameClock::kDrift) return false;
    // Set before healing, so that a request raised by the healing itself is already refused.
    nextAllowed = now + CooldownSeconds;
    item->RecoverHp(amount);
    return true;
}

void LifeStealRecoveryService::Release(const SceneObject* owner) {
    if (owner) nextAllowedRecoverTimeByUnit_.erase(owner->InstanceId());
}

// ---- PeriodicHealingRemovalService

void PeriodicHealingRemovalService::Dispose() {
    disposed_ = true;
    Clear();
}

bool PeriodicHealingRemovalService::IsLive() const {
    return !disposed_ && !world_.IsDisposed();
}

void PeriodicHealingRemovalService::Remove(AbilitySystemComponent* target, EffectHandle effect,
                                           EntityHandle source) {
    // The last test makes sure that the world still knows this very system under its owner, and
    // not a successor.
    if (!IsLive() || !effect.IsValid() || !target || !target->IsOperational() ||
        world_.Entities().TryGetAbilitySystem(target->Owner()) != target)
        return;
    // Away from a safe point the removal waits, stored by owner handle, because the system may be
    // gone by the time it is carried out.
    if (world_.IsAtSafePoint())
        target->RemoveEffectSourceContribution(effect, source);
    else
        pending_.push_back({target->Owner(), effect, source});
}

void PeriodicHealingRemovalService::Flush() {
    if (!IsLive()) Clear();
    // Conditions are checked anew for each entry, since a removal can end the safe point or
    // dispose the world; the rest then waits or is dropped. The entry is taken off the queue
    // first, so a nested Flush can't handle it twice.
    while (IsLive() && world_.IsAtSafePoint() && !pending_.empty()) {
        const Removal removal = pending_.front();
        pending_.pop_front();
        Remove(world_.Entities().TryGetAbilitySystem(removal.target), removal.effect, removal.source);
    }
}

}  // namespace game
