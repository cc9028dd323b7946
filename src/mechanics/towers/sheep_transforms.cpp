// From the weapon's shot to the sheep on the field: the rule, the hit, the request and the replacement.

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/ability.h"
#include "combat/ability_system/definitions/ability_definition.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/content/rules/sheep_projectile_rules.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/gameplay_ability_owner_resolver.h"
#include "combat/statuses/status_session.h"
#include "core/logging/game_log.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/random.h"
#include "engine/base/scratch_list.h"
#include "field/bullets/projectile_hit_rule.h"
#include "field/enemies/enemy_debuff_utility.h"
#include "field/entities/tower_base.h"
#include "mechanics/towers/sheep_identity.h"
#include "mechanics/towers/sheep_runtime_service.h"
#include "run/waves/spawn_manager.h"

namespace game {
namespace {

using Registration = PendingSheepTransformRegistration;

// Puts a tower's transform rule on its shot while the shot is being built. The instance made in
// Register is shared by the towers that have the ability, so it keeps no state and asks the unit's
// own runtime for the tower's chance.
class SheepWeaponPassiveAbility final : public GameplayEventAbility {
public:
    SheepWeaponPassiveAbility() : GameplayEventAbility(GameplayEventType::ProjectileBuilding) {}

    void ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) override {
        const EntityWithData* unit = GameplayAbilityOwnerResolver::Resolve(&owner);
        ProjectileHitRuleWriter* writer = ProjectileHitRuleWriter::Of(event);
        // An event without a writer, or an owner outside a sheep runtime, leaves the shot as it
        // is.
        if (writer && unit && unit->SheepRuntime())
            unit->SheepRuntime()->SheepWeaponRules()->Append(owner, *writer);
    }
};

}  // namespace

SheepCatalogDefinitions SheepCatalogDefinitions::Register(GameplayCatalogSet& catalogs) {
    SheepCatalogDefinitions ids;
    // The tag is registered before the effect, which needs its id.
    ids.PendingTransformTag = catalogs.tags.Register("Effect.Debuff.Sheep.PendingTransform");
    GameplayEffectDefinitionBuilder pending;
    pending.assetId = "GameplayEffect.Debuff.Sheep.PendingTransform";
    // It doesn't run out by itself. Completing, cancelling or clearing takes it off through the
    // registration; if something else takes it off sooner, the transform is called off.
    pending.durationType = GameplayEffectDurationType::Infinite;
    pending.effectTags = pending.grantedTags = {ids.PendingTransformTag};
    pending.stacking = GameplayEffectStackingPolicy::SingleTarget();
    ids.PendingTransformEffectId = catalogs.effects.Register(pending.Build());
    GameplayAbilityDefinitionBuilder weapon;
    weapon.assetId = "GameplayAbility.Passive.SheepWeapon";
    weapon.executionPolicy = GameplayAbilityExecutionPolicy::Passive;
    weapon.logic = std::make_shared<SheepWeaponPassiveAbility>();
    ids.SheepWeaponAbilityId = catalogs.abilities.Register(weapon.Build());
    return ids;
}

// ---- the weapon and its hits

void SheepWeaponRuleService::Set(EntityHandle tower, const SheepWeaponConfiguration& configuration) {
    // Ignored while inactive, so nothing is stored after ClearRuntimeServices has emptied the map.
    if (runtime_.IsActive()) configurations_[tower] = configuration;
}

void SheepWeaponRuleService::Append(const AbilitySystemComponent& owner,
                                    ProjectileHitRuleWriter& writer) const {
    const auto configuration = configurations_.find(owner.Owner());
    if (!runtime_.IsActive() || !owner.IsOperational() || configuration == configurations_.end()) return;
    ProjectileHitRuleSpec rule;
    rule.Type = ProjectileHitRuleType::SheepTransform;
    rule.Chance = configuration->second.transformChance;
    rule.SourceTower = runtime_.Session().entityMap.TryGetTower(owner.Owner());
    // No rule is added once the entity map knows no tower for the owner.
    if (rule.SourceTower) SheepProjectileRules::AppendOrMergeInto(writer, rule);
}

bool SheepTransformHitService::CanHit(const EnemyBase* enemy, float chance) const {
    // The roll comes last, so a null or dead target doesn't use up a random number.
    return runtime_.IsInPlay(enemy) && Random::Shared().Chance(chance);
}

void SheepTransformHitService::ApplySheep(EnemyBase* enemy, TowerBase* sourceTower, float chance) {
    if (CanHit(enemy, chance))
        runtime_.SheepTransformRequests()->Begin(enemy, sourceTower, SheepCatalog::SheepEnemyId);
}

void SheepTransformHitService::ApplyBombSheep(EnemyBase* enemy, const ProjectileHitRuleSpec& rule) {
    if (!CanHit(enemy, rule.Chance)) return;
    const BombSheepSnapshot bomb = BombSheepSnapshot::FromHitRule(rule);
    // One roll covers both ways. Begin would turn a sheep down, so it gets the bomb directly,
    // while for another enemy the bomb waits in the request until the sheep has spawned.
    if (SheepIdentity::IsActualSheep(enemy))
        runtime_.BombSheepRegistry()->Arm(enemy, bomb);
    else
        runtime_.SheepTransformRequests()->Begin(enemy, rule.SourceTower.Get(),
                                                 SheepCatalog::BombSheepEnemyId, {}, bomb);
}

// ---- the queue

bool Registration::IsEffectActive() const {
    // The system is held weakly, so it may be gone. Comparing the owner catches one that by now
    // serves another entity, whose effect must not be mistaken for this one.
    const auto system = AbilitySystem.lock();
    return system && system->IsOperational() && system->Owner() == Entity &&
           system->TryGetActiveEffect(Effect);
}

void Registration::RemoveEffect() const {
    // Does nothing when the effect is already off, so it may be called twice, as happens in Tick.
    if (IsEffectActive()) AbilitySystem.lock()->RemoveEffect(Effect, GameplayEffectRemovalReason::Dispelled);
}

std::optional<Registration> PendingSheepTransformQueue::TryTake(std::int32_t objectId) {
    Registration* found = items_.Find(objectId);
    if (!found) return {};
    // Moved out before Remove, which ends the entry that found points to.
    Registration taken = std::move(*found);
    items_.Remove(objectId);
    return taken;
}

void PendingSheepTransformQueue::TakeDue(std::int32_t frame, std::vector<Registration>& destination) {
    // Ids are gathered first, since TryTake removes from items_ and would upset the loop over it.
    // Overdue entries are taken too: one due at frame 101 goes at 103 if no tick came between.
    ScratchList<std::int32_t> due;
    for (const auto& [objectId, registration] : items_)
        if (registration.DueFrame <= frame) due->push_back(objectId);
    for (const std::int32_t objectId : due) destination.push_back(*TryTake(objectId));
}

bool PendingSheepTransformQueue::IsPending(const EnemyBase* enemy) {
    const Registration* found = enemy ? items_.Find(enemy->Object().InstanceId()) : nullptr;
    if (!found) return false;
    // A dead enemy stays pending even without its effect, so that NotifyEnemyDead can still count
    // it for the vial. A live one must still have the effect, and another enemy under the same
    // object id doesn't match.
    if (found->Enemy == enemy && (enemy->IsDead() || found->IsEffectActive())) return true;
    // Dropped here, so that the enemy now using this id can be given a request of its own.
    items_.Remove(enemy->Object().InstanceId());
    return false;
}

void PendingSheepTransformQueue::Cancel(const SceneObject* target) {
    // Off the queue first, so code that reacts to the effect's removal no longer finds the enemy
    // pending.
    if (const auto registration = target ? TryTake(target->InstanceId()) : std::nullopt)
        registration->RemoveEffect();
}

// ---- requests

bool SheepTransformRequestService::CanStart(EnemyBase* enemy, bool rollDifficultyResistance) const {
    // Begin asks for the resistance roll; ReleasePending checks again without it, so a request has
    // to beat the resistance only once.
    return runtime_.IsActive() && EnemyBase::IsAliveOnField(enemy) && !runtime_.IsSheep(enemy) &&
           EnemyDebuffUtility::CanApplySheepTransform(enemy, rollDifficultyResistance);
}

bool SheepTransformRequestService::Begin(EnemyBase* enemy, TowerBase* sourceTower,
                                         std::string_view sheepEnemyId,
                                         std::function<void(EnemyBase*)> onTransformed,
                                         std::optional<BombSheepSnapshot> bombConfig) {
    AbilitySystemComponent* found =
        CanStart(enemy, true) ? runtime_.Session().Ensure(&enemy->Object()) : nullptr;
    if (!found) return false;
    // Holds the system through the calls below, which may run code that lets go of it.
    const std::shared_ptr<AbilitySystemComponent> system = found->shared_from_this();
    const EnemyLife life(enemy);
    // Asked after resolving the source and again after applying the effect, because either may end
    // the session or the enemy's life.
    const auto isUnchanged = [&] {
        return runtime_.IsActive() && life.IsSameEntity() && system->IsOperational() &&
               system->Owner() == life.Entity();
    };

    GameplayEffectSpec spec;
    spec.effectRuntimeId = runtime_.Definitions().PendingTransformEffectId;
    spec.source = resolveSource_(sourceTower, &enemy->Object());
    spec.stackDelta = spec.level = 1;
    spec.duration = -1;
    spec.magnitude = 1;
    spec.flags = GameplayEffectSpecFlags::InfiniteDuration;
    if (!spec.source.entity.IsValid() || !isUnchanged()) return false;
    const std::int32_t objectId = enemy->Object().InstanceId();
    // Filled before the effect goes on, while the enemy is known to be the one asked for. The due
    // frame is the next on the enemy's clock: a request made at frame 100 is due at 101.
    Registration registration{
        .Enemy = enemy,
        .Entity = life.Entity(),
        .Effect = {},
        .AbilitySystem = system,
        .SheepEnemyId = std::string(sheepEnemyId.empty() ? SheepCatalog::SheepEnemyId : sheepEnemyId),
        .OnTransformed = std::move(onTransformed),
        .BombConfig = std::move(bombConfig),
        .DueFrame = enemy->Clock().Frame() + 1};
    const EffectApplyResult result = system->ApplyEffect(spec);
    if (!result.Succeeded() || !result.handle.IsValid()) return false;
    registration.Effect = result.handle;

    PendingSheepTransformQueue& queue = *runtime_.PendingSheepTransforms();
    // Applying the effect may set off code that removes it, ends the enemy or queues another
    // request for it. This request then takes its effect back, and one queued earlier stays.
    if (!isUnchanged() || !registration.IsEffectActive() || queue.Contains(objectId)) {
        registration.RemoveEffect();
        return false;
    }
    queue.Add(objectId, std::move(registration));
    return true;
}

void SheepTransformRequestService::Tick(std::int32_t frame, SheepReplacementService& replacement) {
    if (runtime_.PendingSheepTransforms()->Count() == 0 || !runtime_.IsActive()) return;
    ScratchList<Registration> due;
    // The due ones leave the queue before the first is carried out, so a callback may queue new
    // requests without disturbing this loop.
    runtime_.PendingSheepTransforms()->TakeDue(frame, *due);
    CombatCleanupBatch batch;
    for (const Registration& registration : due) {
        batch.Run([&] { replacement.CompletePending(registration); });
        // ReleasePending has normally done this already. It matters when the services went
        // inactive or the completion failed.
        batch.Run([&] { registration.RemoveEffect(); });
    }
    batch.ThrowIfFailed();
}

// ---- the replacement

bool SheepReplacementService::ReleasePending(const Registration& registration) const {
    if (!runtime_.IsActive()) return false;
    // The object could be living again as another enemy, so its entity has to be the one
    // registered.
    const auto isSameLife = [&] {
        return runtime_.IsInPlay(registration.Enemy.Get()) &&
               registration.Enemy->CombatEntity() == registration.Entity;
    };
    EnemyBase* enemy = registration.Enemy.Get();
    const bool mayTransform =
        isSameLife() && EnemyBase::IsAliveOnField(enemy) && !SheepIdentity::IsActualSheep(enemy) &&
        EnemyDebuffUtility::CanApplySheepTransform(enemy, false) && registration.IsEffectActive();
    // Comes after the checks, since the effect being on is one of them. Its removal may run other
    // code, hence the second look at the life below.
    registration.RemoveEffect();
    return mayTransform && isSameLife();
}

void SheepReplacementService::CompletePending(const Registration& registration) {
    if (ReleasePending(registration))
        Transform(registration.Enemy.Get(), registration.SheepEnemyId, registration.OnTransformed,
                  registration.BombConfig);
}

EnemyBase* SheepReplacementService::Transform(EnemyBase* enemy, const std::string& sheepEnemyId,
                                              const std::function<void(EnemyBase*)>& onTransformed,
                                              const std::optional<BombSheepSnapshot>& bombConfig) {
    if (!runtime_.IsInPlay(enemy)) return nullptr;
    const EnemyLife replaced(enemy);
    SpawnManager* spawner = SpawnManager::TryGetExisting();
    // Spawned before the old enemy goes, so a failure leaves that one in play.
    EnemyBase* spawned = spawner ? spawner->SpawnEnemy(sheepEnemyId, enemy->Transform().Position(),
                                                       enemy->Transform().Rotation())
                                 : nullptr;
    if (!spawned) {
        GameLog::LogWarning("[SheepGameplay] 无法生成绵羊敌人: " + sheepEnemyId);
        return nullptr;
    }
    const EnemyLife sheep(spawned);
    const auto isSheepCurrent = [&] { return runtime_.IsInPlay(sheep.Get()); };
    if (!isSheepCurrent()) return nullptr;
    // The old enemy ended during the spawn, so there is nothing to replace and the newcomer is
    // taken back.
    if (!replaced.IsCurrent()) {
        spawned->Recycle();
        return nullptr;
    }
    // The sheep's death counts for the wave only if the enemy's would have.
    spawned->SetIgnoreWaveClearRequirementKill(enemy->IgnoreWaveClearRequirementKill());
    // Must come after its place and its wave flag have been read.
    enemy->Recycle();
    if (!isSheepCurrent()) return nullptr;
    // Armed before the callback, which thus finds the bomb in place. The callback may end the
    // sheep, and then null is returned.
    if (bombConfig && SheepIdentity::IsActualSheep(spawned))
        runtime_.BombSheepRegistry()->Arm(spawned, *bombConfig);
    if (onTransformed) onTransformed(spawned);
    return isSheepCurrent() ? spawned : nullptr;
}

}  // namespace game
