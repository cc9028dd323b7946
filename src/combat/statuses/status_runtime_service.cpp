/*
 * Puts status effects on towers and enemies and takes them off again. Applying follows one path:
 * check the duration or phase, get the target's ability system component through the session,
 * build a spec from the definitions and hand it over. Removing only looks a component up and never
 * creates one. InitializeStatusGameplay has to run before anything is applied, because the specs
 * come from the definitions it stores. DisposeRuntime empties them again, and the disposed flag
 * then keeps the apply and remove methods from reaching them.
 */
#include "combat/statuses/status_runtime_service.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/frozen_fog_runtime_service.h"
#include "combat/statuses/gameplay_status_host_service.h"
#include "combat/statuses/ice_lava_service.h"
#include "combat/statuses/projectile_status_service.h"
#include "combat/statuses/status_session.h"
#include "combat/statuses/water_puddle_service.h"
#include "combat/statuses/wound_runtime_service.h"
#include "engine/base/cleanup_batch.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"

namespace game {
namespace {

// For effects that have no outside giver: the unit is named as its own source.
GameplaySource Itself(const AbilitySystemComponent& unit) {
    return {unit.Owner(), 0, 0};
}

}  // namespace

GameplayStatusCatalog StatusRuntimeService::RegisterStatusDefinitions(
    GameplayCatalogSet& catalogs, GameplayStatusHostService& statusHost,
    const CombatAttributeSchema& attributes, const PoisonGameplayDefinitions& poisonDefinitions,
    ProjectileStatusService& projectileStatuses, ITimedSkillStatusHost& timedSkills) {
    return GameplayStatusCatalogFactory::Register(catalogs, statusHost, attributes, poisonDefinitions,
                                                  timedSkills, projectileStatuses);
}

StatusRuntimeService::StatusRuntimeService(const StatusSession& session,
                                           GameplayStatusHostService& statusHost,
                                           ProjectileStatusService& projectileStatuses)
    : session_(session),
      statusHost_(statusHost),
      projectileStatuses_(projectileStatuses),
      wounds_(std::make_unique<WoundRuntimeService>(session, statusHost)),
      frozenFog_(std::make_unique<FrozenFogRuntimeService>(session)),
      iceLava_(std::make_unique<IceLavaService>(projectileStatuses)) {}

// Defined here and not in the header, because the owned services are held by unique_ptr and their
// types must be complete where they are destroyed.
StatusRuntimeService::~StatusRuntimeService() = default;

void StatusRuntimeService::InitializeStatusGameplay(const GameplayStatusCatalog& definitions,
                                                    const PoisonGameplayDefinitions& poisonDefinitions) {
    definitions_ = definitions;
    wounds_->Initialize(definitions.Wound);
    projectileStatuses_.Initialize(session_, definitions, poisonDefinitions);
    // Called for its side effect: the prefab is fetched now and the result ignored.
    session_.services.WaterPuddles()->GetWaterAreaPrefab();
    statusHost_.Attach(session_.world, session_.entityMap, definitions, poisonDefinitions,
                       *session_.services.Freezing());
}

void StatusRuntimeService::DisposeRuntime() {
    // The flag is set before any work, so a second call returns at once and nothing new can be
    // applied while the parts are being taken down.
    if (std::exchange(disposed_, true)) return;
    CombatCleanupBatch batch;
    batch.Dispose(wounds_);
    batch.Dispose(frozenFog_);
    batch.Dispose(iceLava_);
    batch.Dispose(session_.services.WaterPuddles());
    batch.Run([&] { statusHost_.Clear(); });
    // The host is cleared first and the projectile statuses go last. From here on the definitions
    // hold nothing, so every use of them must stay behind a check of the disposed flag.
    definitions_ = {};
    batch.Dispose(&projectileStatuses_);
    // Comes after the last step, so a failure is reported only when the whole list has been worked
    // through.
    batch.ThrowIfFailed();
}

bool StatusRuntimeService::IsActive() const {
    return !disposed_ && session_.isActive();
}

bool StatusRuntimeService::CombatPhaseActive() const {
    return session_.isCombatPhaseActive();
}

std::int32_t StatusRuntimeService::ItemDisruptionProjectionCount() const {
    return statusHost_.ItemDisruptionProjectionCount();
}

// Looks for the giver in three places: the tower, given or found on the object; then the object's
// own entity; then the environment. A tower that has no valid entity falls through to the second,
// so the result always names some source.
GameplaySource StatusRuntimeService::ResolveStatusSource(TowerBase* sourceTower,
                                                         SceneObject* sourceObject) const {
    if (!sourceTower && sourceObject) sourceTower = sourceObject->TryGet<TowerBase>();
    if (sourceTower)
        if (const EntityHandle tower = session_.entityMap.GetEntity(&sourceTower->Object()); tower.IsValid())
            return session_.TowerSource(*sourceTower, tower);
    const EntityHandle entity = session_.entityMap.GetEntity(sourceObject);
    return session_.SourceOf(entity.IsValid() ? entity : session_.environment);
}

// Asks only whether the service is disposed, not whether a fight is on. Callers that need a fight
// must check for it themselves, as ApplyCrippling does.
AbilitySystemComponent* StatusRuntimeService::TryEnsureEntity(SceneObject* target) const {
    return disposed_ ? nullptr : session_.Ensure(target);
}

// The material is handed to the host before the effect is applied, so that it is there when the
// effect starts. If the effect is refused, the prepared state is switched off again. A duration of
// zero or less, or a target without a component, gives an empty handle.
EffectHandle StatusRuntimeService::ApplyInvincible(SceneObject* target, float duration, Material* material) {
    AbilitySystemComponent* unit = duration > 0 ? TryEnsureEntity(target) : nullptr;
    if (!unit) return {};
    const EntityHandle entity = unit->Owner();
    statusHost_.PrepareInvincible(entity, material);
    const EffectApplyResult result =
        unit->ApplyEffect(definitions_.Invincible->CreateSpec(Itself(*unit), duration));
    if (result.Succeeded()) return result.handle;
    statusHost_.SetInvincibleActive(entity, false);
    return {};
}

void StatusRuntimeService::RemoveInvincible(SceneObject* target) {
    AbilitySystemComponent* unit = IsActive() ? session_.Find(target) : nullptr;
    if (const auto* effect = unit ? unit->TryGetTargetEffect(definitions_.Invincible->Effect) : nullptr)
        unit->RemoveEffect(effect->handle, GameplayEffectRemovalReason::Dispelled);
}

void StatusRuntimeService::ApplyManaGainLock(SceneObject* target, float duration) {
    if (AbilitySystemComponent* unit = duration > 0 ? TryEnsureEntity(target) : nullptr)
        unit->ApplyEffect(definitions_.ItemDisruption->CreateManaGainLockSpec(Itself(*unit), duration));
}

void StatusRuntimeService::ApplyDisabledItem(SceneObject* target, float duration) {
    if (AbilitySystemComponent* unit = duration > 0 ? TryEnsureEntity(target) : nullptr)
        unit->ApplyEffect(definitions_.ItemDisruption->CreateDisabledItemSpec(Itself(*unit), duration));
}

// The chance is forced into 0..1, so 1.7 becomes 1 and -0.2 becomes 0. No duration is passed,
// unlike for the other two item disruptions.
void StatusRuntimeService::ApplyCrippling(SceneObject* target, float blockChance) {
    if (AbilitySystemComponent* unit = CombatPhaseActive() ? TryEnsureEntity(target) : nullptr)
        unit->ApplyEffect(
            definitions_.ItemDisruption->CreateCripplingSpec(Itself(*unit), Clamp01(blockChance)));
}

// Giver and taker must both have a component, and the giver is asked first. The spec is built only
// when both are there, so makeSpec may use the definitions freely. In every other case the handle
// is empty.
template <class MakeSpec>
EffectHandle StatusRuntimeService::ApplyBetweenEnemies(EnemyBase* target, EnemyBase* source,
                                                       MakeSpec makeSpec) {
    const AbilitySystemComponent* giver = IsActive() ? session_.EnsureEnemy(source) : nullptr;
    AbilitySystemComponent* taker = giver ? session_.EnsureEnemy(target) : nullptr;
    return taker ? taker->ApplyEffect(makeSpec(Itself(*giver))).handle : EffectHandle();
}

EffectHandle StatusRuntimeService::ApplyEnemyAuraAttackBuff(EnemyBase* target, EnemyBase* source, float value,
                                                            EPropertyBonusType bonusType, float duration) {
    // The range check keeps the cast below from making a kind that does not exist.
    if (bonusType < EPropertyBonusType::BaseValue || bonusType > EPropertyBonusType::Percent) return {};
    // The two enums are offset by one, so a bonus type of value 1 becomes kind 0. Reordering
    // either of them would break this.
    const auto kind = static_cast<EnemyAttackBonusKind>(static_cast<std::int32_t>(bonusType) - 1);
    return ApplyBetweenEnemies(target, source, [&](const GameplaySource& giver) {
        return definitions_.EnemyStatuses->CreateAttackBuffSpec(giver, value, kind, duration);
    });
}

EffectHandle StatusRuntimeService::ApplyEnemyAuraDebuffImmunity(EnemyBase* target, EnemyBase* source,
                                                                float duration) {
    return ApplyBetweenEnemies(target, source, [&](const GameplaySource& giver) {
        return definitions_.ControlImmunity->CreateDebuffImmunitySpec(giver, duration);
    });
}

EffectHandle StatusRuntimeService::ApplyEnemyAuraKnockbackImmunity(EnemyBase* target, EnemyBase* source,
                                                                   float duration) {
    return ApplyBetweenEnemies(target, source, [&](const GameplaySource& giver) {
        return definitions_.ControlImmunity->CreateKnockbackImmunitySpec(giver, duration);
    });
}

void StatusRuntimeService::ApplyEnemyAuraRegeneration(EnemyBase* target, EnemyBase* source, float amount,
                                                      EPropertyBonusType bonusType) {
    // Written this way round so that NaN is refused too, which a test for amount <= 0 would let
    // through.
    if (!(amount > 0)) return;
    // A pulse leaves nothing to take back later, so the handle is dropped.
    ApplyBetweenEnemies(target, source, [&](const GameplaySource& giver) {
        return definitions_.EnemyStatuses->CreateRegenerationPulseSpec(
            giver, amount, bonusType == EPropertyBonusType::Percent);
    });
}

// The rider is giver and taker in one. No duration is passed, and the handle returned lets the
// caller end the immunity through RemoveEnemyControlImmunity.
EffectHandle StatusRuntimeService::ApplyRiderChargeImmunity(EnemyBase* target) {
    return ApplyBetweenEnemies(target, target, [&](const GameplaySource& rider) {
        return definitions_.ControlImmunity->CreateRiderChargeImmunitySpec(rider);
    });
}

void StatusRuntimeService::RemoveEnemyControlImmunity(EnemyBase* target, EffectHandle effect) {
    // Removal goes by handle, so an immunity that the enemy has from another giver stays. An
    // invalid handle is ignored.
    if (AbilitySystemComponent* enemy = effect.IsValid() && IsActive() ? session_.Find(target) : nullptr)
        enemy->RemoveEffect(effect, GameplayEffectRemovalReason::SourceRemoved);
}

void StatusRuntimeService::RemoveDebuffStatuses(SceneObject* targetObject) {
    // A unit without a component can't carry a debuff, so it is looked up and not created.
    AbilitySystemComponent* unit = IsActive() ? session_.Find(targetObject) : nullptr;
    if (!unit) return;
    constexpr auto kReason = GameplayEffectRemovalReason::Dispelled;
    const EntityHandle entity = unit->Owner();
    // Only the debuffs named here and the cold venom below are lifted. Each is looked up just
    // before its removal, so no handle is kept across the removal of another.
    for (const EffectRuntimeId debuff : {definitions_.Frozen->Effect, definitions_.Slow->Effect,
                                         definitions_.Wound->State, definitions_.Plagued->Effect})
        if (const ActiveGameplayEffect* effect = unit->TryGetTargetEffect(debuff))
            unit->RemoveEffect(effect->handle, kReason);
    // Cold venom goes through the host, which is given the same reason, so that it too counts as
    // dispelled.
    statusHost_.RemoveColdVenomEffects(entity, *unit, kReason);
}

}  // namespace game
