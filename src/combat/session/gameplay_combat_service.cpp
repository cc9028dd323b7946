/*
 * Turns damage and healing requests into hits on field units, in two phases. A calculation rents a
 * slot, fills its hit record, lets the attacker and target react and settles the critical roll;
 * the caller gets back numbers plus the slot's index and generation. Commit finds the slot by that
 * pair, copies the caller's final numbers into the record and applies it. An accepted calculation
 * keeps its slot until it is committed or cancelled, so each one needs one of the two calls.
 * Healing takes no slot and goes straight to the unit.
 */
#include "combat/session/gameplay_combat_service.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/host_damage_commit.h"
#include "engine/base/enumerators.h"
#include "engine/base/holds.h"
#include "engine/base/random.h"
#include "engine/base/scope_exit.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/traits/enemy_trait_service.h"
#include "field/entities/tower_base.h"

#include <limits>

namespace game {
namespace {

// Index -1 becomes a huge number when cast to size_t, so TryGetContext finds no slot and
// committing or cancelling a rejected calculation does nothing.
const GameplayDamageCalculation kRejected(0, false, true, -1, 0);

}  // namespace

GameplayCombatService::GameplayCombatService(GameplayEntityMap& entityMap,
                                             std::int32_t initialContextCapacity)
    : entityMap_(entityMap), contextSlots_(static_cast<std::size_t>(std::max(4, initialContextCapacity))) {
    // Pushed from high to low because RentContext takes from the back: with four slots the list is
    // 3, 2, 1, 0 and slot 0 goes out first.
    for (auto index = static_cast<std::int32_t>(contextSlots_.size()); index-- > 0;)
        freeContexts_.push_back(index);
}

// With no free slot, one is added at the end and its index passes through the free list, so both
// cases share the code below. Slots are never removed; their number stays at the highest count in
// use at once.
std::int32_t GameplayCombatService::RentContext() {
    if (freeContexts_.empty()) {
        freeContexts_.push_back(static_cast<std::int32_t>(contextSlots_.size()));
        contextSlots_.emplace_back();
    }
    const std::int32_t index = freeContexts_.back();
    freeContexts_.pop_back();
    contextSlots_[static_cast<std::size_t>(index)].Active = true;
    return index;
}

// The generation tells a current calculation from an old one for the same slot. If slot 0 was
// rented at generation 1 and released, it now stands at 2, and the old pair (0, 1) yields null
// even when the slot is rented again.
GameplayCombatService::DamageContextSlot* GameplayCombatService::TryGetContext(
    const GameplayDamageCalculation& calculation) {
    const auto index = static_cast<std::size_t>(calculation.serviceContextIndex);
    if (index >= contextSlots_.size()) return nullptr;
    DamageContextSlot& slot = contextSlots_[index];
    return slot.Active && slot.Generation == calculation.serviceContextGeneration ? &slot : nullptr;
}

// Also the release step of CommitDamage and of a failed CalculateDamage. A second call for the
// same calculation finds no slot, so an index cannot enter the free list twice.
void GameplayCombatService::CancelDamage(const GameplayDamageCalculation& calculation) {
    DamageContextSlot* slot = TryGetContext(calculation);
    if (!slot) return;
    slot->Hit.Reset();
    slot->Damageable = nullptr;
    slot->Active = false;
    // Raising the generation makes all copies of the calculation stale. At the largest int it
    // starts again at 1, which avoids signed overflow.
    slot->Generation =
        slot->Generation == std::numeric_limits<std::int32_t>::max() ? 1 : slot->Generation + 1;
    freeContexts_.push_back(calculation.serviceContextIndex);
}

// A stated source type wins. For Unknown, an enemy as source comes before a projectile, and a
// projectile before an ability or effect; an enemy's projectile with type Unknown therefore counts
// as EnemyAttack.
DamageSourceKind GameplayCombatService::ResolveSourceKind(const GameplayDamageRequest& request,
                                                          bool isFromEnemy) {
    switch (request.sourceType) {
        case GameplayDamageSourceType::EnemyAttack: return DamageSourceKind::EnemyAttack;
        case GameplayDamageSourceType::Projectile: return DamageSourceKind::Bullet;
        case GameplayDamageSourceType::Ability:
        case GameplayDamageSourceType::Effect: return DamageSourceKind::Skill;
        case GameplayDamageSourceType::Seed: return DamageSourceKind::Seed;
        case GameplayDamageSourceType::Unknown:
            if (isFromEnemy) return DamageSourceKind::EnemyAttack;
            break;
    }
    if (request.projectile.IsValid()) return DamageSourceKind::Bullet;
    return request.ability.IsValid() || request.effect.IsValid() ? DamageSourceKind::Skill
                                                                 : DamageSourceKind::Unknown;
}

// An id that is no listed DamageType becomes Normal, so later code does not meet an undefined enum
// value.
DamageType GameplayCombatService::ResolveDamageType(std::int32_t id) {
    const auto type = static_cast<DamageType>(id);
    return Holds(kEvery<DamageType>, type) ? type : DamageType::Normal;
}

void GameplayCombatService::FillDamageInfo(DamageInfo& hit, const GameplayDamageRequest& request,
                                           float preparedDamage, SceneObject* target,
                                           DamageSourceKind sourceKind) const {
    hit.damage = DamageIntMath::RoundToDamageInt(preparedDamage);
    // A multiplier of zero or less becomes 1, so a critical hit without a usable multiplier keeps
    // its damage instead of losing it.
    hit.CriHitDamage = request.criticalMultiplier > 0 ? request.criticalMultiplier : 1;
    hit.CriHitRate = std::max(0.0f, request.criticalChance);
    hit.isCrit = HasAny(request.flags, GameplayEventFlags::Critical);
    hit.isDotDamage = HasAny(request.flags, GameplayEventFlags::Periodic);
    hit.damageType = ResolveDamageType(request.damageTypeId);
    const std::string_view sourceId = request.sourceId.Text();
    hit.sourceID = sourceId.empty() ? entityMap_.ResolveSourceId(request.source) : sourceId;
    hit.targetObj = hit.hitObj = target;
    hit.hitPosition = request.hitPosition;
    hit.dir = request.direction;
    hit.sourceKind = sourceKind;
    hit.showZeroDamageText = hit.triggerDamagedEventWhenZeroDamage = false;
    // The source object and tower are written only when found; otherwise the record keeps what it
    // held, so it should arrive reset.
    if (SceneObject* source = entityMap_.TryGetObject(request.source)) hit.sourceObj = source;
    if (TowerBase* tower = entityMap_.TryGetTower(request.source)) hit.sourceTower = tower;
}

// The returned damage is read after the hooks have run, but this service has not yet applied the
// critical multiplier to it. A missing or dead target is rejected before a slot is rented.
GameplayDamageCalculation GameplayCombatService::CalculateDamage(const GameplayDamageRequest& request,
                                                                 float preparedDamage) {
    IDamageable* target = entityMap_.TryGetDamageable(request.target);
    if (!target || target->IsDead()) return kRejected;

    const std::int32_t index = RentContext();
    DamageContextSlot& slot = contextSlots_[static_cast<std::size_t>(index)];
    slot.Damageable = target;
    GameplayDamageCalculation calculation(0, false, false, index, slot.Generation);
    bool isAccepted = false;
    // Gives the slot back when Prepare refuses the hit or throws. Once accepted, the guard does
    // nothing and the slot stays rented for the commit.
    const ScopeExit release([&] {
        if (!isAccepted) CancelDamage(calculation);
    });
    isAccepted = Prepare(slot, request, preparedDamage);
    if (!isAccepted) return kRejected;
    calculation.damage = static_cast<float>(slot.Hit.damage);
    calculation.isCritical = slot.Hit.isCrit;
    return calculation;
}

// The order matters: the attacker's hook runs on the filled hit, then the target may refuse it,
// and only then is the critical hit rolled. A refused hit thus draws no random number here.
bool GameplayCombatService::Prepare(DamageContextSlot& slot, const GameplayDamageRequest& request,
                                    float preparedDamage) {
    DamageInfo& hit = slot.Hit;
    EnemyBase* attacker = entityMap_.TryGetEnemy(request.source);
    FillDamageInfo(hit, request, preparedDamage, entityMap_.TryGetObject(request.target),
                   ResolveSourceKind(request, attacker != nullptr));
    if (attacker && hit.sourceKind == DamageSourceKind::EnemyAttack) attacker->ProcessCombatAttackBefore(hit);
    if (!HostDamageCommit::BeforeDamage(slot.Damageable.Get(), hit)) return false;

    // The chance is a percentage: 25 is compared as 0.25. A hit already marked critical, one
    // without damage or one with no chance skips the draw.
    if (!hit.isCrit && hit.damage > 0 && hit.CriHitRate > 0)
        hit.isCrit = Random::Shared().Unit() < hit.CriHitRate / 100;
    hit.criticalRollResolved = true;
    // Runs after the roll, so that the enemy's traits judge the settled result, including a
    // critical hit that the request itself demanded.
    if (auto* enemy = slot.Damageable.As<EnemyBase>(); enemy && enemy->EnemyTraits())
        enemy->EnemyTraits()->ResolveCriticalImmunity(enemy, hit);
    return true;
}

// The request is not read again; everything needed is in the slot and the calculation. A stale or
// rejected calculation, or a target that died since the calculation, gives an empty result.
GameplayDamageResult GameplayCombatService::CommitDamage(const GameplayDamageRequest&,
                                                         const GameplayDamageCalculation& calculation) {
    DamageContextSlot* slot = TryGetContext(calculation);
    if (!slot) return {};
    // Releases the slot on every way out, even by an exception. Until then it stays active, so
    // hits caused by this one rent other slots and leave its record alone.
    const ScopeExit release([&] { CancelDamage(calculation); });
    IDamageable* target = slot->Damageable.Get();
    if (calculation.rejected || !target || target->IsDead()) return {};

    DamageInfo& hit = slot->Hit;
    // The calculation overrides the record, which lets the caller change damage and critical state
    // between the two phases. Armor-bypassing damage is added to the wound bonus instead of
    // replacing it.
    hit.damage = DamageIntMath::RoundToDamageInt(calculation.damage);
    hit.woundBonusDamage = DamageIntMath::Add(hit.woundBonusDamage,
                                              DamageIntMath::RoundToDamageInt(calculation.bypassArmorDamage));
    hit.isCrit = calculation.isCritical;

    // Only an enemy multiplies a critical hit by itself.
    auto* enemy = slot->Damageable.As<EnemyBase>();
    // The exchange leaves 1 behind so that later code cannot multiply again: damage 10 with
    // multiplier 2 goes on as 20 with multiplier 1.
    if (!enemy && hit.isCrit)
        hit.damage = DamageIntMath::Multiply(hit.damage, std::exchange(hit.CriHitDamage, 1.0f));
    const HostDamageResult result =
        enemy ? enemy->TakeCombatDamageWithResult(hit) : HostDamageCommit::CommitDamage(target, hit);
    return {static_cast<float>(result.AppliedDamage), result.Killed, result.Committed};
}

// The source has no influence. A missing or dead unit gets nothing, so healing cannot revive.
GameplayHealingResult GameplayCombatService::CommitHealing(EntityHandle /*source*/, EntityHandle target,
                                                           float amount) {
    IDamageable* unit = entityMap_.TryGetDamageable(target);
    if (!unit || unit->IsDead()) return {};
    const UnitHealingResult healed = unit->RecoverHpWithResult(DamageIntMath::RoundToDamageInt(amount));
    return {static_cast<float>(healed.RequestedHealing), static_cast<float>(healed.AppliedHealing),
            static_cast<float>(healed.Overhealing)};
}

}  // namespace game
