/*
 * Carries the statuses of the ability system over to the units on the field: mass, movement,
 * damage bonuses, visuals, armor and the hooks on damage. Effect logic reports beginnings, changes
 * and ends here. For freezes, slows, wounds and the elements the tables keep the handle in force,
 * so the end of a replaced effect changes nothing. Attach must come first, since it supplies the
 * world and the map and opens the service to updates; Clear closes it, swaps the tables and undoes
 * on the units what they recorded.
 */
#include "combat/statuses/gameplay_status_host_service.h"

#include <algorithm>

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/freezing_service.h"
#include "combat/statuses/invincibility_service.h"
#include "combat/statuses/poison_gameplay_service.h"
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/pooled_map.h"
#include "combat/statuses/status_host_bindings.h"
#include "combat/statuses/status_runtime_service.h"
#include "engine/base/cleanup_batch.h"
#include "engine/render/material.h"
#include "field/enemies/enemy_boss.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/enemies/presentation/enemy_view_controller.h"
#include "field/enemies/traits/enemy_trait_service.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stat_limits.h"
#include "field/physics2d/light_body.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/towers/guard_commander_mark_service.h"
#include "mechanics/towers/sheep_runtime_integration_service.h"
#include "skills/services/reverse_movement_service.h"

namespace game {
namespace {

// The speed bonus is set and taken back under this one key, so both must use the same text.
constexpr std::string_view kHeatPowerSpeedLimitSource = "Status.HeatPower";
// Slower than this, an enemy counts as standing and dashes the way it faces.
constexpr float kStandingSpeedSquared = 1e-4f;

// The statuses of one enemy that others ask about.
struct StatusRegistration {
    // Tells whether the freeze is in force. The next three fields keep their old values after its
    // end and mean nothing then.
    EffectHandle FrozenEffect;
    float FrozenMassFactor = 0;
    std::int32_t FrozenLastAppliedFrame = 0;
    Ref<SceneObject> FrozenSourceObject;
    EffectHandle SlowDownEffect;
    std::int32_t SlowDownStacks = 0;
    EffectHandle WoundEffect;
    std::int32_t WoundStacks = 0;
    EffectHandle FireDamageTakenEffect;
    EffectHandle IceDamageTakenEffect;

    // Looks at handles alone, since leftover stacks or a leftover mass factor must not keep a
    // record alive. A new handle field has to be added here too, or its record could be erased
    // while in use.
    bool IsEmpty() const {
        return !FrozenEffect.IsValid() && !SlowDownEffect.IsValid() && !WoundEffect.IsValid() &&
               !FireDamageTakenEffect.IsValid() && !IceDamageTakenEffect.IsValid();
    }
};

using ProjectionCounts = PooledMap<EntityHandle, std::int32_t>;

// Overlapping immunities: true when this is the first to begin or the last to end.
bool CountProjection(ProjectionCounts& counts, EntityHandle target, bool active) {
    // Two overlapping immunities take the count through 1, 2, 1, 0, and only the first and the
    // last step return true. An end without a beginning returns false and adds no entry.
    if (active) return ++counts[target] == 1;
    const auto count = counts.find(target);
    if (count == counts.end() || --count->second > 0) return false;
    counts.erase(count);
    return true;
}

// Undoes the factor that AddFrozen multiplied in: with a factor of 4 a mass of 2 became 8 and is
// now 2 again. Since it multiplies and does not restore a stored mass, other changes made
// meanwhile are kept. A factor of zero or less has no usable inverse, so the mass is left alone.
void Thaw(EnemyBase& enemy, float massFactor) {
    if (auto* movement = enemy.MovementController()) movement->SetFrozen(false);
    if (auto* body = enemy.Rb(); body && massFactor > 0) body->SetMass(body->Mass() * (1 / massFactor));
}

void ShowPlagued(const EnemyBase& enemy, bool isPlagued) {
    if (auto* view = enemy.ViewController()) view->SetPlaguedVisual(isPlagued);
}

void SetHeatPowerBonus(const EnemyBase& enemy, float bonus) {
    if (auto* movement = enemy.MovementController())
        movement->SetStatusMaxSpeedBonus(kHeatPowerSpeedLimitSource, bonus);
}

}  // namespace

// The state kept per target, in one object so that Clear can swap it as a whole. A Slot names one
// of the handle fields of a record, which lets Holding and Drop serve all five statuses.
struct GameplayStatusHostService::Tables {
    using Slot = EffectHandle StatusRegistration::*;

    // Looks up without inserting, so a question leaves no empty record behind.
    const StatusRegistration* Find(EntityHandle target) const {
        const auto found = statusByEntity.find(target);
        return found != statusByEntity.end() ? &found->second : nullptr;
    }
    // Null unless the record holds this very effect.
    StatusRegistration* Holding(EntityHandle target, Slot slot, EffectHandle effect) {
        const auto found = statusByEntity.find(target);
        // The test for a valid handle matters: an empty slot holds an invalid handle, which would
        // otherwise match an invalid argument.
        const bool holds = found != statusByEntity.end() && effect.IsValid() && found->second.*slot == effect;
        return holds ? &found->second : nullptr;
    }
    // True when the record held it.
    bool Drop(EntityHandle target, Slot slot, EffectHandle effect) {
        // The record goes with its last handle, so a pointer to it must not be used after a drop.
        StatusRegistration* record = Holding(target, slot, effect);
        if (!record) return false;
        record->*slot = {};
        if (record->IsEmpty()) statusByEntity.erase(target);
        return true;
    }

    PooledMap<EntityHandle, StatusRegistration> statusByEntity;
    // By the id of the enemy's object.
    PooledMap<std::int32_t, WoundDamageHostBinding> woundBindings;
    // This and the next two tables own the hooks of a target, and erasing an entry is how the
    // corrosion and crippling ones are ended.
    PooledMap<EntityHandle, CorrosionDamageHostBinding> corrosionBindings;
    PooledMap<EntityHandle, DisabledItemHostBinding> disabledItemBindings;
    PooledMap<EntityHandle, CripplingHostBinding> cripplingBindings;
    // Remembered for Clear; whether an enemy has the plague is asked of its ability system.
    PooledSet<EntityHandle> plaguedTargets;
    PooledSet<EntityHandle> heatPowerTargets;
    // Kept from PrepareInvincible until the invincibility is switched off.
    PooledMap<EntityHandle, Ref<Material>> invincibleMaterials;
    // How many immunities overlap on a target. One without any has no entry.
    ProjectionCounts forcedMovementProjectionCounts;
    ProjectionCounts knockbackProjectionCounts;
};

GameplayStatusHostService::GameplayStatusHostService() : tables_(std::make_unique<Tables>()) {}

// Defined here, where Tables is complete, because unique_ptr must know the type to delete it.
GameplayStatusHostService::~GameplayStatusHostService() = default;

// World, map and freezing service are kept as plain pointers that Clear does not reset, so they
// must live for as long as this service is asked anything.
void GameplayStatusHostService::Attach(GameplayAbilitySystemWorld& world, GameplayEntityMap& entityMap,
                                       const GameplayStatusCatalog& statusCatalog,
                                       const PoisonGameplayDefinitions& poisonDefinitions,
                                       FreezingService& freezing) {
    world_ = &world;
    entityMap_ = &entityMap;
    freezing_ = &freezing;
    // A copy, but one that shares its contents with the caller's catalog.
    definitions_ = statusCatalog;
    poisonEffectId_ = poisonDefinitions.Status->Effect;
    poisonConfigHandle_ = poisonDefinitions.Status->ConfigHandle;
    acceptingUpdates_ = true;
}

void GameplayStatusHostService::Clear() {
    // The flag falls before anything is undone, so an update that a unit sends back during the
    // cleanup is refused. A second call finds it down already and returns.
    if (!std::exchange(acceptingUpdates_, false)) return;
    // The hooks on units end with these tables.
    const std::unique_ptr<Tables> taken = std::exchange(tables_, std::make_unique<Tables>());
    Tables& left = *taken;
    // Each step runs through the batch, and ThrowIfFailed raises a failure at the end, after the
    // other units have had their turn.
    CombatCleanupBatch batch;
    // Targets that the map no longer knows are skipped, since nothing is left on them to undo.
    const auto undo = [&](EntityHandle target, auto step) {
        if (EnemyBase* enemy = TryGetEnemy(target)) batch.Run([&] { step(*enemy); });
    };
    // One call ends the immunity of a target, however many effects still overlap in its count.
    const auto undoMovement = [&](const ProjectionCounts& counts, auto setImmune) {
        for (const auto& entry : counts)
            undo(entry.first, [&](EnemyBase& enemy) {
                if (auto* movement = enemy.MovementController()) (movement->*setImmune)(false);
            });
    };
    for (const auto& entry : left.statusByEntity)
        undo(entry.first, [&](EnemyBase& enemy) {
            // Both bonuses are reset for each recorded enemy, since 0 is their resting value
            // anyway. The thaw needs the valid handle: the leftover factor of a freeze that has
            // ended would change the mass a second time.
            enemy.SetRuntimeFireDamageTakenBonus(0);
            enemy.SetRuntimeIceDamageTakenBonus(0);
            if (entry.second.FrozenEffect.IsValid()) Thaw(enemy, entry.second.FrozenMassFactor);
        });
    for (auto& entry : left.disabledItemBindings) batch.Run([&] { entry.second.Forget(); });
    for (const EntityHandle target : left.plaguedTargets)
        undo(target, [](EnemyBase& enemy) { ShowPlagued(enemy, false); });
    undoMovement(left.forcedMovementProjectionCounts, &EnemyMovementController::SetForcedMovementImmune);
    // TryGetItem finds towers and genes, so an entry for another kind of unit is passed over here.
    for (const auto& entry : left.invincibleMaterials)
        if (FieldItem* item = TryGetItem(entry.first); item && item->Invincibility())
            batch.Run([&] { item->Invincibility()->Release(&item->Object()); });
    for (const EntityHandle target : left.heatPowerTargets)
        undo(target, [](EnemyBase& enemy) { SetHeatPowerBonus(enemy, 0); });
    undoMovement(left.knockbackProjectionCounts, &EnemyMovementController::SetStatusKnockbackImmune);
    // If this throws, `taken` still destroys the old tables on the way out, so the hooks end in
    // that case too.
    batch.ThrowIfFailed();
}

// RemoveWound leaves the binding in place with zero stacks, so it outlives its effect and has to
// be dropped when the object goes.
void GameplayStatusHostService::ForgetObject(std::int32_t objectId) {
    tables_->woundBindings.erase(objectId);
}

// Still answers after Clear, whose own steps rely on that. Updates use TryAcceptEnemy, which gives
// null from then on.
EnemyBase* GameplayStatusHostService::TryGetEnemy(EntityHandle target) const {
    return entityMap_ ? entityMap_->TryGetEnemy(target) : nullptr;
}

EnemyBase* GameplayStatusHostService::TryAcceptEnemy(EntityHandle target) const {
    return acceptingUpdates_ ? TryGetEnemy(target) : nullptr;
}

// Covers towers and genes, the tower being tried first. An enemy's handle gives null.
FieldItem* GameplayStatusHostService::TryGetItem(EntityHandle target) const {
    if (!entityMap_) return nullptr;
    if (TowerBase* tower = entityMap_->TryGetTower(target)) return tower;
    return entityMap_->TryGetGene(target);
}

AbilitySystemComponent* GameplayStatusHostService::TryGetAbilitySystem(EntityHandle target) const {
    return world_ ? world_->Entities().TryGetAbilitySystem(target) : nullptr;
}

// Without an ability system there are no tags, so such a target counts as not immune.
bool GameplayStatusHostService::HasDebuffImmunity(EntityHandle target) const {
    const AbilitySystemComponent* system = TryGetAbilitySystem(target);
    return system && system->Tags().HasTag(definitions_.DebuffImmunityTag);
}

bool GameplayStatusHostService::TakesDebuffs(EntityHandle target) const {
    return TryAcceptEnemy(target) && !HasDebuffImmunity(target);
}

// An item that is both disabled and crippled counts twice.
std::int32_t GameplayStatusHostService::ItemDisruptionProjectionCount() const {
    return static_cast<std::int32_t>(tables_->disabledItemBindings.size() +
                                     tables_->cripplingBindings.size());
}

// ---- frost

bool GameplayStatusHostService::PassesFreezeCheck(EntityHandle target, const EnemyBase& enemy) const {
    // A boss has a say of its own, by the time on its clock. MergeFrozen reports each freeze to it
    // with that same clock, so the two times can be compared.
    const auto* boss = dynamic_cast<const EnemyBoss*>(&enemy);
    return !HasDebuffImmunity(target) && (!boss || boss->CanApplyFrozen(enemy.Clock().Time()));
}

bool GameplayStatusHostService::CanApplyFrozen(EntityHandle target) {
    const EnemyBase* enemy = TryAcceptEnemy(target);
    return enemy && PassesFreezeCheck(target, *enemy);
}

void GameplayStatusHostService::AddFrozen(EntityHandle target, EffectHandle effect, float massFactor,
                                          EntityHandle source, bool fromWaterPuddlePropagation) {
    // After Clear a late call passes silently, while a missing enemy during the session is an
    // error and throws.
    if (!acceptingUpdates_) return;
    EnemyBase* enemy = TryGetEnemy(target);
    if (!enemy) ThrowInvalidOperation("冰冻目标没有对应 EnemyBase。");
    StatusRegistration& record = tables_->statusByEntity[target];
    // Must be set before the call to MergeFrozen below, which throws unless the record holds this
    // very effect.
    record.FrozenEffect = effect;
    record.FrozenMassFactor = massFactor;
    // The mass changes here and not in MergeFrozen, so renewing a freeze does not make the enemy
    // heavier again: with a factor of 4 a mass of 2 becomes 8 and stays there until the thaw.
    if (auto* body = enemy->Rb()) body->SetMass(body->Mass() * massFactor);
    MergeFrozen(target, effect, source, fromWaterPuddlePropagation);
}

// Runs for a new freeze and for each renewal: it notes the latest frame and source and makes sure
// that movement stands still.
void GameplayStatusHostService::MergeFrozen(EntityHandle target, EffectHandle effect, EntityHandle source,
                                            bool fromWaterPuddlePropagation) {
    if (!acceptingUpdates_) return;
    StatusRegistration* record = tables_->Holding(target, &StatusRegistration::FrozenEffect, effect);
    EnemyBase* enemy = TryGetEnemy(target);
    // Stricter than the removals, which ignore a handle that is not in force: a renewal without
    // its freeze is taken as an error.
    if (!record || !enemy) ThrowInvalidOperation("冰冻 Merge 缺少已登记的目标状态。");
    SceneObject* sourceObject = entityMap_->TryGetObject(source);
    record->FrozenLastAppliedFrame = enemy->Clock().Frame();
    record->FrozenSourceObject = sourceObject;

    if (auto* movement = enemy->MovementController(); movement && !movement->IsFrozen())
        movement->SetFrozen(true);
    if (auto* boss = dynamic_cast<EnemyBoss*>(enemy)) boss->MarkFrozenApplied(enemy->Clock().Time());
    // Comes last, when record, movement and boss are up to date, so whoever reacts to the news and
    // asks for the freeze gets the new values.
    freezing_->NotifyEnemyFrozen(enemy, sourceObject, fromWaterPuddlePropagation);
}

void GameplayStatusHostService::RemoveFrozen(EntityHandle target, EffectHandle effect) {
    const StatusRegistration* record = tables_->Holding(target, &StatusRegistration::FrozenEffect, effect);
    if (!record) return;
    // Thawing needs the mass factor in the record, so it comes before the drop, which may erase
    // that record. If the enemy is gone, the table is still tidied.
    if (EnemyBase* enemy = TryGetEnemy(target)) Thaw(*enemy, record->FrozenMassFactor);
    tables_->Drop(target, &StatusRegistration::FrozenEffect, effect);
}

// Needs both the record and an effect that is still active, and leaves empty outputs when either
// is lacking.
bool GameplayStatusHostService::TryGetFrozen(EntityHandle target, EffectHandle& effect,
                                             FrozenStatusSnapshot& snapshot) const {
    effect = {};
    snapshot = {};
    const StatusRegistration* record = tables_->Find(target);
    const AbilitySystemComponent* system = record ? TryGetAbilitySystem(target) : nullptr;
    const ActiveGameplayEffect* active = system ? system->TryGetActiveEffect(record->FrozenEffect) : nullptr;
    if (!active) return false;
    effect = record->FrozenEffect;
    // An expiration at 12.5 with the clock at 10 leaves 2.5. An effect that is past its time but
    // not yet removed gives 0 and no negative value, and an endless one stays at infinity.
    const double remaining = std::max(0.0, active->expirationTime - world_->Clock().Time());
    snapshot = {record->FrozenLastAppliedFrame, record->FrozenMassFactor, static_cast<float>(remaining),
                record->FrozenSourceObject};
    return true;
}

bool GameplayStatusHostService::PassesSlowCheck(EntityHandle target, const EnemyBase& enemy) const {
    const auto* boss = dynamic_cast<const EnemyBoss*>(&enemy);
    if (boss && boss->IsImmuneToGameplayEffect("GE_SlowDown")) return false;
    // Unlike the freeze check this refuses a target without an ability system, because cold
    // resistance can only be asked through one.
    const AbilitySystemComponent* system = TryGetAbilitySystem(target);
    return system && !HasDebuffImmunity(target) && !definitions_.ColdResistance->BlocksSlowDown(*system);
}

bool GameplayStatusHostService::CanApplySlowDown(EntityHandle target) {
    const EnemyBase* enemy = TryAcceptEnemy(target);
    return enemy && PassesSlowCheck(target, *enemy);
}

// Only the record changes here, not the speed. It answers questions such as that of the
// placeholder that freezes slowed enemies. A new effect takes the place of the old one, whose
// handle then matches nothing.
void GameplayStatusHostService::AddSlowDown(EntityHandle target, EffectHandle effect, std::int32_t stacks) {
    if (!acceptingUpdates_) return;
    StatusRegistration& record = tables_->statusByEntity[target];
    record.SlowDownEffect = effect;
    record.SlowDownStacks = stacks;
}

void GameplayStatusHostService::SetSlowDownStacks(EntityHandle target, EffectHandle effect,
                                                  std::int32_t stacks) {
    if (auto* record = tables_->Holding(target, &StatusRegistration::SlowDownEffect, effect))
        record->SlowDownStacks = stacks;
}

void GameplayStatusHostService::RemoveSlowDown(EntityHandle target, EffectHandle effect) {
    // The stacks go to zero before the drop, because the record may live on for another status and
    // TryGetSlowDown would still report the old number.
    SetSlowDownStacks(target, effect, 0);
    tables_->Drop(target, &StatusRegistration::SlowDownEffect, effect);
}

bool GameplayStatusHostService::TryGetSlowDown(EntityHandle target, EffectHandle& effect,
                                               std::int32_t& stacks) const {
    const StatusRegistration* record = tables_->Find(target);
    effect = record ? record->SlowDownEffect : EffectHandle();
    stacks = record ? record->SlowDownStacks : 0;
    return effect.IsValid();
}

float GameplayStatusHostService::ResolveColdVenomFrozenDuration(EntityHandle target, float baseDuration) {
    EnemyBase* enemy = TryGetEnemy(target);
    // A target that is no enemy gets 0, so it has no freezing time.
    return enemy ? freezing_->ResolveIncomingFrozenDuration(enemy, baseDuration) : 0;
}

float GameplayStatusHostService::ResolveColdVenomPoisonDuration(EntityHandle, float baseDuration) {
    // The same extension that the poison gun applies to its shots, so both poisons grow alike.
    return PoisonGameplayService::ExtendDuration(baseDuration);
}

void GameplayStatusHostService::RemoveColdVenomEffects(EntityHandle, AbilitySystemComponent& abilitySystem,
                                                       GameplayEffectRemovalReason reason) {
    if (!acceptingUpdates_) return;
    // The two forms have different ids, so each is looked up and removed if present, with the
    // reason of the caller.
    for (const EffectRuntimeId form : {definitions_.ColdVenom->Effect, definitions_.ColdVenom->GreaterEffect})
        if (const ActiveGameplayEffect* effect = abilitySystem.TryGetTargetEffect(form))
            abilitySystem.RemoveEffect(effect->handle, reason);
}

// ---- wounds, plague and the elements

void GameplayStatusHostService::AddWound(EntityHandle target, EffectHandle effect, std::int32_t stacks) {
    if (!acceptingUpdates_) return;
    EnemyBase* enemy = TryGetEnemy(target);
    if (!enemy) ThrowInvalidOperation("伤口目标没有对应 EnemyBase。");
    StatusRegistration& record = tables_->statusByEntity[target];
    record.WoundEffect = effect;
    record.WoundStacks = stacks;
    // Hooks go by object id, so an enemy object has at most one. An existing hook is kept and
    // attached again with the current handle and stacks.
    auto& binding =
        tables_->woundBindings.try_emplace(enemy->Object().InstanceId(), *entityMap_).first->second;
    binding.Attach(*enemy, target, stacks);
}

void GameplayStatusHostService::SetWoundStacks(EntityHandle target, EffectHandle effect,
                                               std::int32_t stacks) {
    // A handle that is not in force, or an enemy that has left the map, makes this do nothing.
    auto* record = tables_->Holding(target, &StatusRegistration::WoundEffect, effect);
    const EnemyBase* enemy = record ? TryGetEnemy(target) : nullptr;
    if (!enemy) return;
    record->WoundStacks = stacks;
    const auto binding = tables_->woundBindings.find(enemy->Object().InstanceId());
    // The hook found under this object id may have been attached for another handle since; its
    // stacks are then not for this effect to change.
    if (binding != tables_->woundBindings.end() && binding->second.IsBoundTo(target))
        binding->second.SetStackCount(stacks);
}

void GameplayStatusHostService::RemoveWound(EntityHandle target, EffectHandle effect) {
    auto* record = tables_->Holding(target, &StatusRegistration::WoundEffect, effect);
    if (!record) return;
    // Tells the hook that no stacks are left. It must come before the drop, as it looks for the
    // handle in the record.
    SetWoundStacks(target, effect, 0);
    // Repeated because SetWoundStacks returns early when the enemy is gone, and the record may
    // stay for another status.
    record->WoundStacks = 0;
    tables_->Drop(target, &StatusRegistration::WoundEffect, effect);
}

bool GameplayStatusHostService::TryGetWound(EntityHandle target, EffectHandle& effect,
                                            std::int32_t& stacks) const {
    const StatusRegistration* record = tables_->Find(target);
    effect = record ? record->WoundEffect : EffectHandle();
    stacks = record ? record->WoundStacks : 0;
    return effect.IsValid();
}

// The count that the resolver compares with the threshold of a conditional poison.
std::int32_t GameplayStatusHostService::GetRegisteredWoundStack(EntityHandle target) const {
    const StatusRegistration* record = tables_->Find(target);
    return record ? std::max(0, record->WoundStacks) : 0;
}

void GameplayStatusHostService::SetPlaguedActive(EntityHandle target, bool active) {
    if (!acceptingUpdates_) return;
    const EnemyBase* enemy = TryGetEnemy(target);
    // An end is accepted for an enemy that has left the map, so that its entry can go; only a
    // beginning needs the enemy.
    if (active && !enemy) ThrowInvalidOperation("瘟疫目标没有对应 EnemyBase。");
    if (active)
        tables_->plaguedTargets.insert(target);
    else
        tables_->plaguedTargets.erase(target);
    if (enemy) ShowPlagued(*enemy, active);
}

// Asks the ability system by tag, so the answer follows the effect itself and not the set that is
// kept for Clear.
bool GameplayStatusHostService::TryGetPlagued(EntityHandle target, EffectHandle& effect,
                                              float& damageMultiplier) const {
    const AbilitySystemComponent* system = TryGetAbilitySystem(target);
    const ActiveGameplayEffect* plagued =
        system ? system->TryGetActiveEffectWithTag(definitions_.Plagued->StateTag) : nullptr;
    effect = plagued ? plagued->handle : EffectHandle();
    damageMultiplier = plagued ? PlaguedStatusContent::GetDamageMultiplierPercent(*plagued) : 0;
    return plagued != nullptr;
}

void GameplayStatusHostService::AddFireDamageTaken(EntityHandle target, EffectHandle effect,
                                                   float bonusPercent) {
    if (!acceptingUpdates_) return;
    EnemyBase* enemy = TryGetEnemy(target);
    if (!enemy) ThrowInvalidOperation("火伤易伤目标没有对应 EnemyBase。");
    // The newest handle takes the slot, which turns the later end of an older effect into a no-op.
    tables_->statusByEntity[target].FireDamageTakenEffect = effect;
    // Sets the bonus and does not add to it: 20 after 30 leaves 20.
    enemy->SetRuntimeFireDamageTakenBonus(bonusPercent);
}

void GameplayStatusHostService::AddIceDamageTaken(EntityHandle target, EffectHandle effect,
                                                  float bonusPercent) {
    if (!acceptingUpdates_) return;
    EnemyBase* enemy = TryGetEnemy(target);
    if (!enemy) ThrowInvalidOperation("冰伤易伤目标没有对应 EnemyBase。");
    tables_->statusByEntity[target].IceDamageTakenEffect = effect;
    enemy->SetRuntimeIceDamageTakenBonus(bonusPercent);
}

void GameplayStatusHostService::RemoveFireDamageTaken(EntityHandle target, EffectHandle effect) {
    // Only the effect in force gets past this line, so an older one cannot take the bonus of its
    // successor. The slot is cleared even if the enemy is gone.
    if (!tables_->Drop(target, &StatusRegistration::FireDamageTakenEffect, effect)) return;
    if (EnemyBase* enemy = TryGetEnemy(target)) enemy->SetRuntimeFireDamageTakenBonus(0);
}

void GameplayStatusHostService::RemoveIceDamageTaken(EntityHandle target, EffectHandle effect) {
    // The ice slot is its own, so a fire bonus on the same enemy is untouched.
    if (!tables_->Drop(target, &StatusRegistration::IceDamageTakenEffect, effect)) return;
    if (EnemyBase* enemy = TryGetEnemy(target)) enemy->SetRuntimeIceDamageTakenBonus(0);
}

// ---- what enemies do for themselves

void GameplayStatusHostService::NotifyMagicProtectionConsumed(EntityHandle target, bool depleted) {
    EnemyBase* enemy = TryAcceptEnemy(target);
    if (enemy && enemy->EnemyTraits()) enemy->EnemyTraits()->NotifyMagicProtectionConsumed(enemy, depleted);
}

void GameplayStatusHostService::CleanseDebuffStatuses(EntityHandle target) {
    const EnemyBase* enemy = TryAcceptEnemy(target);
    // Null for a refused target or an enemy without services, and then nothing is cleansed.
    const CombatHostServicesPtr services = enemy ? enemy->Services() : nullptr;
    if (!services) return;
    SceneObject* object = &enemy->Object();
    // Poison, other debuffs, a pending sheep transformation, reversed movement and commander marks
    // are kept by five services, so each has to be told. They go by scene object and not by
    // handle.
    services->PoisonRuntime()->RemovePoison(object);
    services->StatusRuntime()->RemoveDebuffStatuses(object);
    services->SheepIntegration()->CancelPendingSheepTransform(object);
    services->ReverseMovement()->Clear(object);
    services->GuardCommanderMarks()->Remove(object);
}

// The counts also follow an enemy that has left the map already, or they would stay for good.
void GameplayStatusHostService::SetForcedMovementImmunityActive(EntityHandle target, bool active) {
    const EnemyBase* enemy = TryAcceptEnemy(target);
    // A beginning for an unknown enemy is turned away before it is counted; an end is counted in
    // any case. Past this test come the first beginning and the last end, so movement is not told
    // of the overlaps between them.
    if ((active && !enemy) || !CountProjection(tables_->forcedMovementProjectionCounts, target, active))
        return;
    if (enemy && enemy->MovementController()) enemy->MovementController()->SetForcedMovementImmune(active);
}

void GameplayStatusHostService::SetKnockbackImmunityActive(EntityHandle target, bool active) {
    const EnemyBase* enemy = TryAcceptEnemy(target);
    // The same rule as for forced movement, with a count of its own, so the end of one kind of
    // immunity leaves the other.
    if ((active && !enemy) || !CountProjection(tables_->knockbackProjectionCounts, target, active)) return;
    if (enemy && enemy->MovementController()) enemy->MovementController()->SetStatusKnockbackImmune(active);
}

std::int64_t GameplayStatusHostService::GetMaximumHealth(EntityHandle target) {
    const EnemyBase* enemy = TryGetEnemy(target);
    // An unknown enemy and a negative maximum both give 0, so callers can take shares of it
    // without a sign check.
    return enemy ? std::max<std::int64_t>(0, enemy->MaximumHealth()) : 0;
}

void GameplayStatusHostService::SetCorrosionActive(EntityHandle target, bool active) {
    // Done before the enemy is looked up, so the hook ends even for one that has left the map or
    // after Clear.
    if (!active) tables_->corrosionBindings.erase(target);
    EnemyBase* enemy = active ? TryAcceptEnemy(target) : nullptr;
    if (!enemy) return;
    // An existing hook is kept and only attached again. It gets the acid placeholder and not the
    // poison itself, which leaves the decision to the resolver.
    const auto binding = tables_->corrosionBindings.try_emplace(
        target, *entityMap_, definitions_.EnemyStatuses->AcidGrounded, definitions_.AcidPoisonEffectId);
    binding.first->second.Attach(*enemy, target);
}

// Raises the enemy's speed limit and then sends it off at its full move speed in the direction in
// which it is going. Without a body only the limit changes.
void GameplayStatusHostService::ApplyHeatPowerBoost(EntityHandle target, float bonusSpeed) {
    const EnemyBase* enemy = TryAcceptEnemy(target);
    if (!enemy) return;
    tables_->heatPowerTargets.insert(target);
    SetHeatPowerBonus(*enemy, bonusSpeed);
    LightBody2D* body = enemy->Rb();
    if (!body) return;
    const Vector2 velocity = body->LinearVelocity();
    // The threshold is a squared speed, so 1e-4 stands for a speed of 0.01. Below that the
    // velocity gives no useful direction.
    const Vector2 direction = velocity.SquaredLength() > kStandingSpeedSquared
                                  ? velocity.Normalized()
                                  : Vector2(enemy->FacingLeft() ? -1.0f : 1.0f, 0);
    // Replaces the velocity: moving at (3, 4) with a move speed of 10 gives the direction (0.6,
    // 0.8) and a new velocity of (6, 8). The floor of 0 keeps a negative speed from turning the
    // enemy round.
    body->SetLinearVelocity(direction * std::max(0.0f, enemy->ReadPropertyValue(EUnitProperty::MoveSpeed)));
}

void GameplayStatusHostService::RemoveHeatPowerBoost(EntityHandle target) {
    // Erased in any case. After Clear the enemy is not accepted any more, but Clear has reset its
    // bonus already.
    tables_->heatPowerTargets.erase(target);
    if (const EnemyBase* enemy = TryAcceptEnemy(target)) SetHeatPowerBonus(*enemy, 0);
}

// ---- towers and genes

void GameplayStatusHostService::PrepareInvincible(EntityHandle target, Material* material) {
    // Has to come before SetInvincibleActive, which takes the material from this table.
    if (acceptingUpdates_) tables_->invincibleMaterials[target] = material;
}

void GameplayStatusHostService::SetInvincibleActive(EntityHandle target, bool active) {
    if (!acceptingUpdates_) return;
    // Goes by the scene object, so this serves any unit that has an invincibility service and not
    // just towers and genes.
    SceneObject* object = entityMap_->TryGetObject(target);
    const auto* unit = object ? object->TryGet<EntityWithData>() : nullptr;
    if (unit && unit->Invincibility())
        unit->Invincibility()->SetActive(object, active, tables_->invincibleMaterials[target].Get());
    // Switching off is given the material as well, so the entry goes only after that call.
    if (!active) tables_->invincibleMaterials.erase(target);
}

bool GameplayStatusHostService::CanDisableAutomaticAttacks(EntityHandle target) {
    const TowerBase* tower = acceptingUpdates_ ? entityMap_->TryGetTower(target) : nullptr;
    // A tower without an attack solver has nothing to disable and refuses the status.
    return tower && tower->attackSolver;
}

void GameplayStatusHostService::SetAutomaticAttacksDisabled(EntityHandle target, bool active) {
    auto& bindings = tables_->disabledItemBindings;
    if (active) {
        if (CanDisableAutomaticAttacks(target))
            bindings[target].Attach(*entityMap_->TryGetTower(target)->attackSolver);
    } else if (const auto binding = bindings.extract(target)) {
        // The binding has left the table by now, but the extracted node keeps it alive for this
        // call.
        binding.mapped().Forget();
        LinkManager* links = acceptingUpdates_ ? LinkManager::TryGetExisting() : nullptr;
        // What the tower missed is handed over once its block is gone, and only while the session
        // runs and a link manager exists.
        if (const SceneObject* tower = links ? entityMap_->TryGetObject(target) : nullptr)
            links->GiveWhatWasMissed(*tower);
    }
}

bool GameplayStatusHostService::CanApplyCrippling(EntityHandle target) {
    return acceptingUpdates_ && TryGetItem(target);
}

void GameplayStatusHostService::SetCripplingChance(EntityHandle target, float blockChance) {
    if (!CanApplyCrippling(target)) return;
    // A repeated call finds the same hook and attaches it again with the new chance.
    auto& binding = tables_->cripplingBindings.try_emplace(target, *entityMap_).first->second;
    binding.Attach(*TryGetItem(target), target, blockChance);
}

void GameplayStatusHostService::RemoveCrippling(EntityHandle target) {
    tables_->cripplingBindings.erase(target);
}

std::int64_t GameplayStatusHostService::GetArmor(EntityHandle target) {
    // Enemies have no armor here: a handle that is neither tower nor gene gives 0.
    const FieldItem* item = TryGetItem(target);
    return item ? item->Armor() : 0;
}

void GameplayStatusHostService::SetArmor(EntityHandle target, std::int64_t armor) {
    // The value is clamped before the item sees it, and after Clear the armor is left as it is.
    if (FieldItem* item = TryGetItem(target); item && acceptingUpdates_)
        item->SetArmor(TowerStatLimits::ClampArmor(armor));
}

void GameplayStatusHostService::AddArmor(EntityHandle target, std::int64_t armor) {
    // The clamp applies to the amount that is added, not to the sum.
    if (FieldItem* item = TryGetItem(target); item && acceptingUpdates_)
        item->AddArmor(TowerStatLimits::ClampArmor(armor));
}

}  // namespace game
