/*
 * Connects shots to the combat services at three moments: before spawning, during a hit and at the
 * end of a bullet's life. BuildSpawnCapture collects hit rules, effect specs and scale into the
 * capture, partly by sending an event through the tower's ability system. Later calls take a live
 * bullet and apply its specs, guard effects and lifecycle rules. Work on linked shots goes to
 * expansion_, deferred hits and gene values to hit_, and the rest to services found through the
 * shared bundle. IsUsable, which combines the disposed flag with the session callback, guards
 * nearly every entry.
 */
#include "field/bullets/projectile_runtime_service.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/projectile_effects.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/gameplay_status_host_service.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/statuses/toxic_acid_pool_registry.h"
#include "engine/base/scope_exit.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/bullets/projectile_hit_runtime_service.h"
#include "field/entities/tower_base.h"
#include "field/obstacles/obstacle_runtime_service.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/links/linked_projectile_expansion_service.h"
#include "mechanics/towers/guard_combat_runtime_service.h"
#include "mechanics/towers/guard_projectile_runtime_effect.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "skills/services/camp_food_service.h"
#include "skills/services/next_attack_explosion_service.h"
#include "skills/services/passive_skill_projectile_service.h"

namespace game {

// The bundle, world and entity map are held by reference, so they must outlive this object. An
// empty isActive counts as an inactive session, which leaves the guarded operations idle.
ProjectileRuntimeService::ProjectileRuntimeService(const CombatHostServices& services,
                                                   GameplayAbilitySystemWorld& world,
                                                   GameplayEntityMap& entityMap,
                                                   std::function<bool()> isActive)
    : services_(services),
      world_(world),
      entityMap_(entityMap),
      isActive_(std::move(isActive)),
      expansion_(std::make_unique<LinkedProjectileExpansionService>(services, entityMap)),
      hit_(std::make_unique<ProjectileHitRuntimeService>(services, entityMap)) {}

// Defined here, where the types held by the two unique_ptr members are complete; the header only
// forward-declares them, and deleting them there would not compile.
ProjectileRuntimeService::~ProjectileRuntimeService() = default;

// Also reverses Dispose, so the same object can serve again. hit_ is disposed first even if no
// Dispose came before, while expansion_ is left as it was.
void ProjectileRuntimeService::Initialize() {
    hit_->Dispose();
    disposed_ = false;
}

// Once the flag is set, IsUsable is false whatever the session callback says, until Initialize
// clears it.
void ProjectileRuntimeService::Dispose() {
    hit_->Dispose();
    disposed_ = true;
}

void ProjectileRuntimeService::Tick(std::int32_t currentFrame) {
    if (IsUsable()) hit_->TickDirectTowerProjectileDeferredGameplay(currentFrame);
}

// The order of the contributions is the order in which their rules run.
void ProjectileRuntimeService::BuildSpawnCapture(TowerBase* tower, BulletRuntimeSpawnCapture& capture) {
    // Both early returns leave the capture untouched, so the shot goes on with whatever it already
    // held.
    if (!IsUsable() || !tower) return;
    const EntityHandle entity = entityMap_.GetEntity(&tower->Object());
    AbilitySystemComponent* abilitySystem =
        entity.IsValid() ? world_.Entities().TryGetAbilitySystem(entity) : nullptr;
    // A tower without a valid entity has a null ability system and counts as not operational, but
    // it may still pass the next gate through temporary life steal.
    const bool isOperational = abilitySystem && abilitySystem->IsOperational();
    TowerModifierRuntimeService& modifiers = *services_.TowerMechanics()->Modifiers();
    const bool hasTemporaryLifeSteal = modifiers.HasTemporaryLifeSteal(tower);
    // This gate also covers the guard and skill contributions below: a tower with neither an
    // operational ability system nor temporary life steal gets none of them.
    if (!isOperational && !hasTemporaryLifeSteal) return;

    // One writer over the capture's rules serves the event's listeners and the later appenders
    // alike, so their rules land in a single list in call order.
    ProjectileHitRuleWriter rules(capture.HitRules);
    if (isOperational) {
        ProjectileSpawnModifierWriter shot(capture);
        // The tower is both source and target, since the event concerns its own shot. The event
        // points at the local writers, so a listener must not keep those pointers after the
        // dispatch.
        GameplayEvent event{.type = GameplayEventType::ProjectileBuilding,
                            .source = entity,
                            .target = entity,
                            .projectileEffects = capture.HitEffectSpecs.Slot(),
                            .projectileRules = &rules,
                            .projectileModifiers = &shot};
        // A listener may have rented the writer; the capture must get it even if a later one fails.
        const ScopeExit takeSpecs([&] { capture.HitEffectSpecs.Slot() = event.projectileEffects; });
        abilitySystem->DispatchMutableEvent(event);
        // Read only after the dispatch, because listeners may change the scale through shot. If
        // the dispatch throws, this line is skipped, although the effect writer is still handed
        // over.
        capture.RootScale = shot.RootScale();
    }
    // Uses the answer taken before the dispatch, so a listener that alters the tower's life steal
    // doesn't change whether this shot gets the rule.
    if (hasTemporaryLifeSteal) modifiers.AppendTemporaryLifeStealRule(tower, rules);
    services_.GuardCombat()->AppendGuardProjectileRules(tower, rules);
    services_.GuardCombat()->AppendGuardProjectileRuntimeEffects(tower, capture);
    AppendSkillSupport(tower, rules, capture);
}

void ProjectileRuntimeService::AppendSkillSupport(TowerBase* tower, ProjectileHitRuleWriter& rules,
                                                  BulletRuntimeSpawnCapture& capture) {
    // Passive skills come first and camp food last, with the wine range and the next-attack
    // explosion between them. The latter two add a rule only when their lookup succeeds. The
    // explosion reads capture.Info, which must therefore be set before the capture is built.
    services_.PassiveSkillProjectiles()->Append(tower, rules, capture);
    if (std::int32_t least = 0, most = 0; services_.Obstacles()->TryGetWineDamageRange(tower, least, most))
        rules.Add({.Type = ProjectileHitRuleType::FinalDamageRange, .Damage = least, .MostDamage = most});
    if (float radius = 0, percent = 0; services_.NextAttackExplosions()->TryGet(tower, radius, percent))
        AppendExplosionRule(rules, tower, capture.Info->damage, radius, percent);
    services_.CampFood()->Append(tower, rules, capture);
}

void ProjectileRuntimeService::PreloadResources(const LinkedProjectileRuleSet& rules) {
    if (IsUsable()) expansion_->PreloadResources(rules);
}

// effects is a reference to the caller's pointer, so a writer supplied during the expansion
// reaches the caller.
void ProjectileRuntimeService::Append(EntityHandle target, ProjectileEffectSpecWriter*& effects,
                                      ProjectileHitRuleWriter& rules,
                                      ProjectileSpawnModifierWriter& modifiers) {
    if (IsUsable()) expansion_->AppendProviders(target, effects, rules, modifiers);
}

void ProjectileRuntimeService::AppendLinkedExplosionRule(ProjectileHitRuleWriter& rules, TowerBase* tower,
                                                         std::int32_t projectileDamage,
                                                         const LinkedProjectileContribution& contribution) {
    if (IsUsable()) expansion_->AppendLinkedExplosionRule(rules, tower, projectileDamage, contribution);
}

// Packs radius and percent into a linked contribution, so plain and linked explosions share one
// path. The usability check is left to AppendLinkedExplosionRule.
void ProjectileRuntimeService::AppendExplosionRule(ProjectileHitRuleWriter& rules, TowerBase* tower,
                                                   std::int32_t projectileDamage, float radius,
                                                   float damagePercent) {
    AppendLinkedExplosionRule(rules, tower, projectileDamage,
                              {.Kind = LinkedProjectileRuleKind::ExplosiveGunpowderExplosion,
                               .Magnitude = radius,
                               .AuxiliaryMagnitude = damagePercent});
}

void ProjectileRuntimeService::AppendManaProjectileRules(EntityHandle source, bool isWeapon,
                                                         GameplayEvent& event) {
    if (!IsUsable()) return;
    // The mana mechanics receive the whole event, whereas the weapons need only its rule writer.
    // An event without one gets no weapon rules.
    if (!isWeapon)
        services_.ManaRuntime()->ManaMechanics()->AppendManaMechanicProjectileRules(source, event);
    else if (ProjectileHitRuleWriter* rules = ProjectileHitRuleWriter::Of(event))
        services_.ManaRuntime()->ManaWeapons()->AppendManaWeaponRules(*rules, source);
}

// Both bonuses are running totals owned by the caller; an unusable service leaves them as they
// came in.
void ProjectileRuntimeService::AccumulateExplosionRadiusBonuses(TowerBase* tower, const BulletInfo* info,
                                                                float& flatBonus, float& percentBonus) {
    if (IsUsable()) expansion_->AccumulateExplosionRadiusBonuses(tower, info, flatBonus, percentBonus);
}

void ProjectileRuntimeService::AccumulateExplosionDamageBonuses(TowerBase* tower, float& percentBonus) {
    if (IsUsable()) expansion_->AccumulateExplosionDamageBonuses(tower, percentBonus);
}

std::int32_t ProjectileRuntimeService::ResolveExplosionFlatDamage(TowerBase* tower) {
    return IsUsable() ? hit_->ResolveGeneExplosionFlatDamage(tower) : 0;
}

std::int32_t ProjectileRuntimeService::GetGeneProjectileBounceCount(TowerBase* tower) {
    return IsUsable() ? hit_->GetGeneProjectileBounceCount(tower) : 0;
}

bool ProjectileRuntimeService::TryRollExplosionCritical(TowerBase* tower, const BulletInfo* info,
                                                        float& criticalMultiplier) {
    // Set before the usability check, so a caller that multiplies by it without looking at the
    // result is unaffected when the service is unusable.
    criticalMultiplier = 1;
    return IsUsable() && expansion_->TryRollExplosionCritical(tower, info, criticalMultiplier);
}

void ProjectileRuntimeService::ApplyHitEffectSpecs(BulletRuntime& bullet, SceneObject* target) {
    ApplySpecs(bullet, target, false, false);
}

void ProjectileRuntimeService::ApplyPostCriticalHitEffectSpecs(BulletRuntime& bullet, SceneObject* target,
                                                               bool isCritical) {
    ApplySpecs(bullet, target, true, isCritical);
}

// Runs twice for a hit that uses both public entries: once before the critical roll with no flags,
// and once after it. The second pass sets AfterCriticalHit, plus CriticalHit if the roll
// succeeded, so the world can tell the passes apart.
void ProjectileRuntimeService::ApplySpecs(BulletRuntime& bullet, SceneObject* target, bool isAfterRoll,
                                          bool isCritical) {
    const ProjectileEffectSpecs& specs = bullet.HitEffectSpecs;
    // The empty check must precede the use of specs-> below, and it spares bullets without effects
    // the entity lookup.
    if (specs.Specs().empty() || !target || !IsUsable()) return;
    const EntityHandle entity = entityMap_.GetEntity(target);
    if (!entity.IsValid()) return;
    GameplayEffectSpecResolveContext context;
    if (isAfterRoll) context.flags |= GameplayEffectSpecResolveContextFlags::AfterCriticalHit;
    if (isCritical) context.flags |= GameplayEffectSpecResolveContextFlags::CriticalHit;
    world_.ApplyEffects(entity, specs->Items(), specs->Count(), context,
                        services_.StatusRuntime()->GameplayService());
}

void ProjectileRuntimeService::ExecuteGuardProjectileBeforeDamage(BulletRuntime& bullet, EnemyBase* enemy,
                                                                  DamageInfo& damageInfo) {
    if (!enemy || bullet.Effects.Count() == 0 || !IsUsable()) return;
    // Effects of other types come back null and are skipped. Guard effects run in stored order on
    // the same damageInfo, so a later one sees what an earlier one changed.
    for (std::int32_t i = 0; i < bullet.Effects.Count(); ++i)
        if (auto* guard = bullet.Effects.As<GuardProjectileRuntimeEffect>(i))
            guard->BeforeDamage(enemy, damageInfo);
}

void ProjectileRuntimeService::ApplyGuardProjectileMark(TowerBase* tower, EntityHandle source,
                                                        const GuardProjectileSnapshot& snapshot,
                                                        EnemyBase* enemy, DamageInfo& damageInfo) {
    if (IsUsable())
        services_.GuardCombat()->ApplyGuardProjectileMark(tower, source, snapshot, enemy, damageInfo);
}

void ProjectileRuntimeService::ApplyGuardProjectileHit(TowerBase* tower, EntityHandle source,
                                                       BulletRuntime& bullet, const BulletHitContext& hit,
                                                       const GuardProjectileSnapshot& snapshot,
                                                       bool isFirstHit, SeedActivationBuffers& buffers) {
    if (IsUsable())
        services_.GuardCombat()->ApplyGuardProjectileHit(tower, source, bullet, hit, snapshot, isFirstHit,
                                                         buffers);
}

void ProjectileRuntimeService::ExecuteTowerSeedActivationFirstHit(SceneObject* owner, EntityHandle entity,
                                                                  TowerMechanicKind kind,
                                                                  BulletRuntime& bullet,
                                                                  const BulletHitContext& hit, float radius,
                                                                  SeedActivationBuffers& buffers) {
    if (IsUsable())
        services_.TowerMechanics()->ExecuteTowerSeedActivationFirstHit(owner, entity, kind, bullet, hit,
                                                                       radius, buffers);
}

// The registry is given the bullet's address, so the bullet must stay in place while it is
// registered.
void ProjectileRuntimeService::RegisterToxicAcidPool(BulletRuntime& bullet) {
    if (IsUsable()) services_.ToxicAcidPools()->RegisterRuntimePool(&bullet);
}

void ProjectileRuntimeService::UnregisterToxicAcidPool(BulletRuntime& bullet) {
    // Checks only disposal, not the session, so a bullet that ends after the session has gone
    // inactive can still be taken out of the registry.
    if (!disposed_) services_.ToxicAcidPools()->UnregisterRuntimePool(&bullet);
}

void ProjectileRuntimeService::ApplyHitLifecycleRules(BulletRuntime& bullet, const BulletHitContext& hit,
                                                      BulletWorld& world, bool damageRejected) {
    if (IsUsable()) TriggerProjectileLifecycleHitRules(services_, bullet, hit, world, damageRejected);
}

void ProjectileRuntimeService::ApplyEndLifecycleRules(BulletRuntime& bullet, BulletEndReason reason,
                                                      SceneObject* target, Vector3 endPosition,
                                                      BulletWorld& world) {
    // Other end reasons trigger no rules here. The hit context is rebuilt from the end position
    // and the bullet's current direction, and is marked as final; fields not named keep their
    // defaults.
    if (IsUsable() && reason == BulletEndReason::FinalHit)
        TriggerProjectileLifecycleEndRules(services_, bullet,
                                           {.TargetObject = target,
                                            .HitPosition = endPosition,
                                            .BulletDirection = bullet.Motion.Direction,
                                            .IsFinalHit = true},
                                           world);
}

}  // namespace game
