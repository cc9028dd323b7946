/*
 * Applies poison to enemies, finds, settles and removes it, and answers what the running effect
 * asks: how many stacks land, how hard ticks hit, how much they slow and who gets the credit. The
 * runtime service binds itself to the gameplay service when constructed and finds an enemy's
 * poison through the effect handle registered there. Credit travels as a source type number, which
 * is turned back into a content id when damage is reported. AttachRuntime must come before poison
 * can be allowed on a target. The positions of active acid pools are kept in a separate list.
 */
#include <algorithm>
#include <cmath>

#include "catalog/damage/damage_int_math.h"
#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/gameplay_status_catalog.h"
#include "combat/statuses/poison_gameplay_service.h"
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/status_session.h"
#include "combat/statuses/toxic_acid_pool_registry.h"
#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "core/events/events_manager.h"
#include "engine/base/random.h"
#include "field/bullets/bullet_runtime.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "meta/achievement_events.h"
#include "skills/bonds/skill_bond_combat_effects.h"
#include "skills/catalogue/global_bonus_skills.h"

namespace game {
namespace {

constexpr std::int32_t kMostStacks = std::numeric_limits<std::int32_t>::max();

float ToPositiveFloat(double value) {
    // Zero, negative numbers and NaN all give 0, since NaN fails the comparison. The upper limit
    // matters because converting a double beyond the range of float is undefined.
    constexpr double kLargest = std::numeric_limits<float>::max();
    return value > 0 ? static_cast<float>(std::min(value, kLargest)) : 0;
}

// The default value for a key that isn't there.
template <class Map>
typename Map::mapped_type ValueOf(const Map& map, EntityHandle key) {
    const auto found = map.find(key);
    return found != map.end() ? found->second : typename Map::mapped_type();
}

}  // namespace

// ---- PoisonGameplayService

float PoisonGameplayService::ExtendDuration(float baseDuration) {
    // A negative bonus counts as 0, so the bonus can lengthen the poison but not shorten it.
    return std::max(0.0f, Skill_ClingFilm::GlobalPoisonDurationBonus) + baseDuration;
}

void PoisonGameplayService::AttachRuntime(GameplayAbilitySystemWorld& world, GameplayEntityMap& entityMap,
                                          GameplayTagId debuffImmunityTag) {
    // Both are borrowed, not owned, and must stay alive while this service uses them.
    world_ = &world;
    entityMap_ = &entityMap;
    debuffImmunityTag_ = debuffImmunityTag;
}

void PoisonGameplayService::UnbindRuntime(const PoisonRuntimeService* runtime) {
    // Only the bound runtime can unbind itself. If a new one has been bound before the old one is
    // disposed, the new one stays.
    if (IsRuntimeBound(runtime)) runtimeService_ = nullptr;
}

// Forgets the registered effects without removing them from their targets. Source type numbers
// start again from 1 afterwards, so numbers given out earlier must not be used any more.
void PoisonGameplayService::Clear() {
    effectsByTarget_.clear();
    poisonGunStacks_.clear();
    sourceTypeByEntity_.clear();
    sourceIds_.clear();
    runtimeService_ = nullptr;
    entityMap_ = nullptr;
    // The slows are real contributions on enemies and have to be taken back, not just forgotten. A
    // percent of 0 needs no entity map, so this works although the map is already cleared.
    // SetSlowPercent takes the entry out before it calls the contribution service, so the loop
    // comes to an end even when a removal fails.
    CombatCleanupBatch batch;
    while (!slowSources_.empty()) batch.Run([&] { SetSlowPercent(slowSources_.begin()->first, 0); });
    batch.ThrowIfFailed();
}

std::int32_t PoisonGameplayService::RegisterSource(EntityHandle entity, std::string_view contentId) {
    const std::string_view id = contentId.empty() ? "Poison" : contentId;
    // A new entity gets the entry 0 here, which fails the test below and is then filled in. The
    // reference stays good through SourceTypeOf, which touches only sourceIds_.
    std::int32_t& type = sourceTypeByEntity_[entity];
    // Each shot of a tower comes here, nearly always with the id that it has already.
    if (type > 0 && sourceIds_[static_cast<std::size_t>(type - 1)].Text() == id) return type;
    return type = SourceTypeOf(id);
}

std::int32_t PoisonGameplayService::SourceTypeOf(std::string_view contentId) {
    const auto known = std::ranges::find(sourceIds_, contentId, &InternedText::Text);
    // The number is worked out before the id is added, because adding may invalidate the iterator.
    // With two ids known, a third one is found at the end, at index 2, and gets the number 3. Ids
    // are not removed one by one, as that would shift the numbers of those behind.
    const auto type = static_cast<std::int32_t>(known - sourceIds_.begin()) + 1;
    if (known == sourceIds_.end()) sourceIds_.emplace_back(contentId);
    return type;
}

// The content id keeps its number, so poison that this entity has already applied can still be
// credited.
void PoisonGameplayService::UnregisterSource(EntityHandle entity) {
    sourceTypeByEntity_.erase(entity);
    poisonGunStacks_.erase(entity);
}

std::int32_t PoisonGameplayService::GetSourceTypeId(EntityHandle entity) const {
    return ValueOf(sourceTypeByEntity_, entity);
}

void PoisonGameplayService::SetPoisonGunStack(EntityHandle tower, std::int32_t stacks) {
    // A count below 1 is not stored, so a missing entry and 0 stacks read the same.
    if (stacks >= 1)
        poisonGunStacks_[tower] = stacks;
    else
        poisonGunStacks_.erase(tower);
}

std::int32_t PoisonGameplayService::GetPoisonGunStack(EntityHandle tower) const {
    return ValueOf(poisonGunStacks_, tower);
}

EffectHandle PoisonGameplayService::TryGetEffect(EntityHandle target) const {
    return ValueOf(effectsByTarget_, target);
}

void PoisonGameplayService::RegisterEffect(EntityHandle target, EffectHandle effect) {
    effectsByTarget_[target] = effect;
}

void PoisonGameplayService::UnregisterEffect(EntityHandle target, EffectHandle effect) {
    // The handles are compared so that an old effect that ends late doesn't erase the entry of a
    // newer one on the same target.
    if (TryGetEffect(target) == effect) effectsByTarget_.erase(target);
}

void PoisonGameplayService::SettlePoisonAndGrantArmor(EntityHandle target, EntityHandle source,
                                                      std::int32_t settledStacksPerArmor,
                                                      std::int32_t armorPerSettledStack) {
    if (runtimeService_)
        runtimeService_->SettlePoisonAndGrantArmor(target, source, settledStacksPerArmor,
                                                   armorPerSettledStack);
}

bool PoisonGameplayService::CanApplyPoison(EntityHandle target) {
    // The check of the map covers world_ too: AttachRuntime sets both, and Clear resets the map. A
    // target that is no enemy, or has no ability system, can't be poisoned.
    if (!entityMap_ || !entityMap_->TryGetEnemy(target)) return false;
    const AbilitySystemComponent* system = world_->Entities().TryGetAbilitySystem(target);
    return system && !system->Tags().HasTag(debuffImmunityTag_);
}

std::int32_t PoisonGameplayService::ResolveIncomingPoisonStacks(std::int32_t stacks) {
    const float chance = Skill_BioSample::GlobalExtraPoisonStackChance;
    // The upper bound keeps stacks + 1 from overflowing. The chance is rolled once per application
    // and adds a single stack, whatever the size: 50 stacks become 51, not more. No random number
    // is drawn when nothing could be added.
    const bool mayGrow = stacks >= 1 && stacks < kMostStacks && chance > 0;
    return mayGrow && Random::Shared().Unit() < chance ? stacks + 1 : stacks;
}

// The base damage comes from the effective stacks, the bond's multiplier from the total ones.
// Fractions are dealt with per tick and not on the sum, so settling several ticks together gives
// as much as dealing them singly. With 7 stacks at 1.5 damage a tick is 10.5, cut to 10; a
// multiplier of 1.2 makes it 12, and 3 triggers deal 36.
std::int32_t PoisonGameplayService::ResolvePeriodicDamage(EntityHandle, std::int32_t effectiveStack,
                                                          std::int32_t totalStack, float damagePerStack,
                                                          std::int32_t triggerCount) {
    if (effectiveStack < 1 || triggerCount < 1 || !std::isfinite(damagePerStack) || damagePerStack <= 0)
        return 0;
    std::int32_t tick =
        DamageIntMath::TruncateToDamageInt(effectiveStack * static_cast<double>(damagePerStack));
    const float multiplier =
        SkillBondCombatEffects::ResolveToxicDragDamageMultiplier(std::max(0, totalStack));
    if (!Approximately(multiplier, 1))
        tick = DamageIntMath::RoundToDamageInt(tick * static_cast<double>(multiplier));
    // The product is taken in 64 bits, where two 32-bit factors can't overflow, and only then
    // clamped.
    return DamageIntMath::ClampToDamageInt(std::int64_t{triggerCount} * tick);
}

float PoisonGameplayService::ResolveCriticalChance() {
    // The skill holds a fraction and the result is in percent: 0.15 becomes 15.
    return std::max(0.0f, Skill_VileSpore::GlobalPoisonCritChance * 100);
}

float PoisonGameplayService::ResolveCriticalMultiplier() {
    // At least 1, so a critical tick is never weaker than a plain one.
    return std::max(1.0f, Skill_VileSpore::GlobalPoisonCritMultiplier);
}

float PoisonGameplayService::ResolveSlowPercent(std::int32_t totalStack) {
    const double perStack = std::max(0.0f, Skill_MoldyBread::GlobalPoisonSlowPerStack);
    // The result is in percent, as SetSlowPercent takes it: 5 stacks at 0.02 each slow by 10. No
    // cap is set here besides the range of float.
    return ToPositiveFloat(std::max(0, totalStack) * perStack * 100);
}

void PoisonGameplayService::SetSlowPercent(EntityHandle target, float percent) {
    if (percent == 0) {
        // Taking the entry out first means that the target has no slow on record while the
        // contribution is being removed. A target without one is left alone.
        if (const auto slow = slowSources_.extract(target))
            slow.mapped().Contributions->Remove(slow.mapped().Handle);
        return;
    }
    const EnemyBase* enemy = entityMap_ ? entityMap_->TryGetEnemy(target) : nullptr;
    if (!enemy || !enemy->AttributeContributions()) return;
    PoisonSlowSource& slow = slowSources_[target];
    slow.Contributions = enemy->AttributeContributions();
    // The percent is negated because the contribution is a bonus to move speed. The handle stays
    // in the target's entry, so a later call for the same target passes it again instead of
    // starting with an empty one.
    slow.Contributions->SetSource(slow.Handle, &enemy->Object(), target, "Status.Poison.StackSlow",
                                  EUnitProperty::MoveSpeed, EPropertyBonusType::Percent, -percent);
}

void PoisonGameplayService::NotifyStackChanged(EntityHandle target, std::int32_t, std::int32_t current,
                                               std::int32_t) {
    if (EnemyBase* enemy = entityMap_ ? entityMap_->TryGetEnemy(target) : nullptr)
        AchievementEvents::TriggerPoisonStackChanged(enemy, std::max(0, current));
}

std::optional<PoisonDamageSource> PoisonGameplayService::TryResolveDamageSource(
    const PoisonSourceContribution& contribution) {
    InternedText id;
    // The number goes first, as it names the content even when the entity is gone or is the
    // environment. Only a number outside 1 to the count of known ids, such as 0, falls back to the
    // entity's own id.
    if (contribution.SourceTypeId >= 1 && contribution.SourceTypeId <= std::ssize(sourceIds_))
        id = sourceIds_[static_cast<std::size_t>(contribution.SourceTypeId - 1)];
    else if (const auto own = entityMap_ ? entityMap_->ResolveSourceId(contribution.Source) : "";
             !own.empty())
        id = own;
    // Damage without a usable id is credited to nobody, and ReportDamage then sends no event.
    if (id.Text().empty() || id.Text() == "Unknown") return {};
    return PoisonDamageSource{contribution.Source, id};
}

void PoisonGameplayService::ReportDamage(EntityHandle, const PoisonSourceContribution& contribution,
                                         std::int32_t damage) {
    const auto source = TryResolveDamageSource(contribution);
    if (damage <= 0 || !source) return;
    EventsManager::CallEvent<EventType::T2_OnPoisonDamage>(source->SourceId.Text(), damage,
                                                           contribution.Stacks);
    // The event for the single tower needs the tower to be still on the field; the one by content
    // id above does not.
    if (const TowerBase* tower = entityMap_ ? entityMap_->TryGetTower(contribution.Source) : nullptr)
        EventsManager::CallEvent<EventType::T2_OnPoisonDamageIndividual>(tower->Persistence()->EntityID(),
                                                                         damage);
}

// ---- PoisonRuntimeService

PoisonRuntimeService::PoisonRuntimeService(const StatusSession& session,
                                           const PoisonGameplayDefinitions& definitions)
    : session_(session), poison_(definitions.Status) {
    // From here on the gameplay service holds a plain pointer to this object, so Dispose must run
    // before it is destroyed.
    session_.sourceTypes.BindRuntime(this);
}

void PoisonRuntimeService::Dispose() {
    active_ = false;
    session_.sourceTypes.UnbindRuntime(this);
}

bool PoisonRuntimeService::TryApplyPoison(EnemyBase* enemy, TowerBase* sourceTower, SceneObject* sourceObject,
                                          std::int32_t stackDelta) {
    return TryApplyPoison(enemy, sourceTower, sourceObject, stackDelta,
                          PoisonGameplayService::ExtendDuration(poison_->Config.DefaultDuration), 1);
}

bool PoisonRuntimeService::TryApplyPoison(EnemyBase* enemy, TowerBase* sourceTower, SceneObject* sourceObject,
                                          std::int32_t stackDelta, float duration, float damagePerStack) {
    if (!active_ || !enemy) return false;
    // The enemy is set up in the session even for a delta of 0; only the applying is skipped.
    if (!session_.EnsureEnemy(enemy) || stackDelta == 0) return true;
    if (stackDelta < 0) {
        // The clamp is for the lowest int32, whose absolute value is one more than an int32 can
        // hold.
        RemovePoisonStacks(enemy, ClampToInt32(AbsoluteValue(stackDelta)));
        return true;
    }
    // A charm that is struck may poison too, with spikes that a neighbor makes venomous.
    FieldItem* item = sourceTower;
    // The source object is looked at only when no tower was given.
    if (!item && sourceObject) item = sourceObject->TryGet<FieldItem>();
    const EntityHandle entity = session_.EnsureEntity(item ? &item->Object() : nullptr);
    // A source without a valid entity is credited to the environment. For a tower with one, the
    // source made by TowerSource replaces this.
    GameplaySource source = session_.SourceOf(entity.IsValid() ? entity : session_.environment);
    if (const auto* tower = dynamic_cast<const TowerBase*>(item); tower && entity.IsValid())
        source = session_.TowerSource(*tower, entity);
    Apply(*enemy, source, stackDelta, duration, damagePerStack);
    return true;
}

void PoisonRuntimeService::ApplySkillPoison(EnemyBase& enemy, std::string_view skillId, std::int32_t stacks) {
    // The entity is the environment, so the credit rests on the skill's source type number, which
    // SourceTypeOf creates on first use.
    if (active_ && stacks > 0)
        Apply(enemy, {session_.environment, session_.sourceTypes.SourceTypeOf(skillId), 0}, stacks,
              PoisonGameplayService::ExtendDuration(poison_->Config.DefaultDuration), 1);
}

void PoisonRuntimeService::Apply(EnemyBase& enemy, const GameplaySource& source, std::int32_t stacks,
                                 float duration, float damagePerStack) {
    if (AbilitySystemComponent* target = session_.EnsureEnemy(&enemy))
        target->ApplyEffect(poison_->CreateUncheckedSpec(source, stacks, duration, damagePerStack,
                                                         GameplayEffectSpecFlags::PeriodicDamage));
}

PoisonRuntimeService::PoisonEffect PoisonRuntimeService::TryGetPoisonEffect(const EnemyBase* enemy) const {
    AbilitySystemComponent* system = active_ ? session_.Find(enemy) : nullptr;
    const ActiveGameplayEffect* effect =
        system ? system->TryGetActiveEffect(session_.sourceTypes.TryGetEffect(system->Owner())) : nullptr;
    if (!effect) return {};
    // The state is null when the effect carries another kind of state. The result then counts as
    // no poison although its other two pointers are set, so callers must test the result itself.
    return {system, effect, dynamic_cast<const PoisonEffectState*>(effect->customState)};
}

std::int32_t PoisonRuntimeService::GetPoisonStack(const EnemyBase* enemy) const {
    const PoisonEffect poison = TryGetPoisonEffect(enemy);
    return poison ? poison.state->TotalStackCount() : 0;
}

float PoisonRuntimeService::GetRemainingDamageMultiplier(const EnemyBase* enemy) const {
    const PoisonEffect poison = TryGetPoisonEffect(enemy);
    if (!poison) return 0;
    // Remaining ticks times damage per stack: 4 ticks at 1.5 give 6. Multipliers that
    // ResolvePeriodicDamage adds are not included.
    return ToPositiveFloat(
        PoisonGameplayEffectLogic::GetRemainingTriggerCount(*poison.effect, poison_->Config) *
        static_cast<double>(poison.state->DamagePerStack()));
}

std::int32_t PoisonRuntimeService::GetPoisonGunStack(const TowerBase* tower) const {
    if (!active_ || !tower) return 0;
    return session_.sourceTypes.GetPoisonGunStack(session_.entityMap.GetEntity(&tower->Object()));
}

std::int32_t PoisonRuntimeService::SettleRemainingDamage(EnemyBase* enemy) {
    const PoisonEffect poison = TryGetPoisonEffect(enemy);
    if (!poison) return 0;
    // The stacks are read before the damage is dealt, because settling may change or end the
    // poison and leave these pointers stale.
    const std::int32_t stacks = poison.state->TotalStackCount();
    const std::int32_t ticks =
        PoisonGameplayEffectLogic::GetRemainingTriggerCount(*poison.effect, poison_->Config);
    return poison_->Logic->SettleDamage(*poison.abilitySystem, *poison.effect, poison_->Config, ticks)
               ? stacks
               : 0;
}

void PoisonRuntimeService::SettlePoisonAndGrantArmor(EntityHandle target, EntityHandle source,
                                                     std::int32_t settledStacksPerArmor,
                                                     std::int32_t armorPerSettledStack) {
    if (!active_) return;
    const std::int32_t settled = SettleRemainingDamage(session_.entityMap.TryGetEnemy(target));
    // The division drops the remainder: 17 stacks at 5 per armor give 3 steps, and at 2 armor per
    // step 6 armor. When settledStacksPerArmor is below 1, each stack gives one armor and
    // armorPerSettledStack is ignored.
    const std::int32_t armor =
        settledStacksPerArmor >= 1
            ? MultiplySaturating(settled / settledStacksPerArmor, std::max(1, armorPerSettledStack))
            : settled;
    // The tower is looked up only after settling, so one that the damage has caused to vanish gets
    // nothing.
    if (TowerBase* tower = session_.entityMap.TryGetTower(source); tower && armor >= 1)
        tower->AddArmor(armor);
}

std::int32_t PoisonRuntimeService::RemovePoisonStacks(EnemyBase* enemy, std::int32_t requested) {
    const PoisonEffect poison = TryGetPoisonEffect(enemy);
    if (!poison) return 0;
    return poison_->Logic->RemoveStacks(*poison.abilitySystem, *poison.effect, requested,
                                        GameplayEffectRemovalReason::Dispelled);
}

void PoisonRuntimeService::RemovePoison(SceneObject* target) {
    // Takes all stacks away by removing the whole effect. An object that is no enemy is passed on
    // as null, so session_.Find has to accept null.
    if (const PoisonEffect poison = TryGetPoisonEffect(target ? target->TryGet<EnemyBase>() : nullptr))
        poison.abilitySystem->RemoveEffect(poison.effect->handle, GameplayEffectRemovalReason::Dispelled);
}

// ---- ToxicAcidPoolRegistry

void ToxicAcidPoolRegistry::RegisterRuntimePool(const BulletRuntime* bullet) {
    if (!bullet || bullet->Identity.InstanceId == 0) return;
    const ToxicAcidPoolSnapshot pool{bullet->Identity.InstanceId, bullet->Motion.Position};
    const auto known = std::ranges::find(activePools_, pool.InstanceId, &ToxicAcidPoolSnapshot::InstanceId);
    // A pool that is already known gets its new position in place, so an id occurs once and the
    // order of registration is kept.
    if (known != activePools_.end())
        *known = pool;
    else
        activePools_.push_back(pool);
}

void ToxicAcidPoolRegistry::UnregisterRuntimePool(const BulletRuntime* bullet) {
    if (!bullet) return;
    std::erase_if(activePools_,
                  [&](const auto& pool) { return pool.InstanceId == bullet->Identity.InstanceId; });
}

void ToxicAcidPoolRegistry::AppendActivePools(std::vector<ToxicAcidPoolSnapshot>& pools,
                                              std::int32_t maximumCount) const {
    // A negative maximum copies nothing, and one above the number of pools copies them all. With 5
    // pools and a maximum of 3, the three registered earliest are added behind what the caller's
    // list already holds.
    const auto count = std::clamp<std::ptrdiff_t>(maximumCount, 0, std::ssize(activePools_));
    pools.insert(pools.end(), activePools_.begin(), activePools_.begin() + count);
}

}  // namespace game
