/*
 * Puts statuses on shots, either as effect specs that travel with the bullet or as hit rules that
 * take effect on impact. Weapon configs are kept per tower: SynchronizeAbilities grants or removes
 * the matching passive abilities and drops the config of one that isn't held, and the
 * configuration methods turn a config into specs and rules on a shot's event. The TryAppend
 * methods add a single status for other callers. Repeated statuses are often merged instead of
 * listed twice. Appending needs the binding that Initialize makes and Dispose drops; without it,
 * nothing is added.
 */
#include "combat/statuses/projectile_status_service.h"

#include <algorithm>

#include "catalog/damage/damage_int_math.h"
#include "combat/content/rules/projectile_status_specs.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/effects/status_parts.h"
#include "combat/statuses/gameplay_status_catalog.h"
#include "combat/statuses/gameplay_tooltip_service.h"
#include "combat/statuses/ice_lava_service.h"
#include "combat/statuses/poison_gameplay_service.h"
#include "combat/statuses/status_session.h"
#include "combat/statuses/water_puddle_service.h"
#include "core/logging/game_log.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/entities/tower_base.h"

namespace game {

using status_parts::MakeSpec;
using status_parts::SpecFlags;

// What the service needs from its session, made by Initialize and dropped by Dispose. The catalog
// and the poison definitions are held by value, but the session is a reference, so it must live
// until Dispose has run.
struct ProjectileStatusService::Binding {
    const StatusSession& session;
    GameplayStatusCatalog statuses;
    PoisonGameplayDefinitions poison;

    // The default poison duration goes through the same ExtendDuration as a duration given by a
    // caller, so both kinds can be compared when specs merge.
    float PoisonDuration() const {
        return PoisonGameplayService::ExtendDuration(poison.Status->Config.DefaultDuration);
    }
    // It becomes poison, or nothing, at the hit.
    GameplayEffectSpec PoisonPlaceholder(EffectRuntimeId effect, const GameplaySource& source,
                                         std::int32_t stacks, float duration, float magnitude,
                                         SpecFlags flags) const {
        // The spec is built as ordinary poison first, so it gets the config and fields of that
        // status, and only then is its effect id swapped. Because of the swap IsPoison doesn't
        // match it, and code that counts poison has to ask for the placeholder ids as well.
        GameplayEffectSpec spec =
            poison.Status->CreateUncheckedSpec(source, stacks, duration, magnitude, flags);
        spec.effectRuntimeId = effect;
        return spec;
    }
    // Both the effect and its config must match. This finds real poison on a shot, and passes over
    // the placeholders, which carry another effect id.
    bool IsPoison(const GameplayEffectSpec& spec) const {
        return spec.effectRuntimeId == poison.Status->Effect &&
               spec.effectConfigHandle == poison.Status->ConfigHandle;
    }
};

namespace {

using Rules = ProjectileStatusSpecRules;
using RuleType = ProjectileHitRuleType;

// For statuses that the hit applies without a chance or condition of their own.
constexpr SpecFlags kOnHit = SpecFlags::FromProjectile;
// For specs that carry a chance or a condition, such as freezing by chance or poison after wounds.
// They are marked to be handled after the critical roll, since some of them depend on its result.
constexpr SpecFlags kAfterCriticalRoll = SpecFlags::FromProjectile | SpecFlags::AfterCriticalHit;
// Real poison is marked as periodic damage too. The placeholders made here don't carry that flag.
constexpr SpecFlags kPoisonOnHit = SpecFlags::FromProjectile | SpecFlags::PeriodicDamage;

// Returns a copy, not a pointer into the map. The bonus setters rely on this: they read a config,
// derive a new one and store it under the same key.
template <class Config>
std::optional<Config> TryGet(const std::unordered_map<EntityHandle, Config>& configurations,
                             EntityHandle tower) {
    const auto found = configurations.find(tower);
    return found != configurations.end() ? std::optional(found->second) : std::nullopt;
}

// Changes the shot's first rule of that type; false when it has none.
template <class Merge>
bool TryMergeRule(ProjectileHitRuleWriter& rules, RuleType type, Merge merge) {
    for (std::int32_t index = 0; index < rules.Count(); ++index) {
        // The rule is a local copy, so the merge has no effect on the shot until Replace writes it
        // back under the same index.
        ProjectileHitRuleSpec rule = rules.GetRule(index);
        if (rule.Type != type) continue;
        merge(rule);
        rules.Replace(index, rule);
        // Stops at the first match. As callers add a rule only when this returns false, their own
        // calls keep a single rule of the type on a shot.
        return true;
    }
    return false;
}

// The chance travels in the magnitude of the spec and the freeze time in its duration. A chance of
// 0 or below, or a duration of about zero, adds nothing; a negative duration still passes this
// check.
void AppendFreezeByChance(ShotStatusSlot shot, EffectRuntimeId placeholder, const GameplaySource& source,
                          float chancePercent, float frozenDuration) {
    if (chancePercent > 0 && !ApproximatelyZero(frozenDuration))
        Rules::AppendSpec(shot.writer,
                          MakeSpec(placeholder, source, frozenDuration, chancePercent, kAfterCriticalRoll));
}

// The bonus percent travels as the magnitude. Each call appends its own spec without looking for
// an equal one, and a bonus of 0 or below is dropped here, so callers needn't check it.
void AppendDamageTaken(ShotStatusSlot shot, EffectRuntimeId effect, const GameplaySource& source,
                       float duration, float bonusPercent) {
    if (bonusPercent > 0)
        Rules::AppendSpec(shot.writer, MakeSpec(effect, source, duration, bonusPercent, kOnHit));
}

}  // namespace

// Slot() gives the pointer itself by reference. The writer may still be null here and is made by
// the first append, which must reach the owner of the specs although methods take a ShotStatusSlot
// by value.
ShotStatusSlot::ShotStatusSlot(ProjectileEffectSpecs& specs) : writer(specs.Slot()) {}

ShotStatusSlot::ShotStatusSlot(BulletRuntimeSpawnCapture& capture) : ShotStatusSlot(capture.HitEffectSpecs) {}

// The constructor and destructor are defined here and not in the header because the service owns a
// Binding, and destroying one needs the complete type, which this source has.
ProjectileStatusService::ProjectileStatusService() = default;

ProjectileStatusService::~ProjectileStatusService() = default;

// Guards Initialize and the config setters. The appending methods don't call it: after Dispose
// they find no binding and return without doing anything.
void ProjectileStatusService::ThrowIfDisposed() const {
    if (disposed_) ThrowDisposed("ProjectileStatusService");
}

void ProjectileStatusService::Initialize(const StatusSession& session,
                                         const GameplayStatusCatalog& statusDefinitions,
                                         const PoisonGameplayDefinitions& poisonDefinitions) {
    ThrowIfDisposed();
    // One binding for the life of the service: a second call throws, and so does a call after
    // Dispose.
    if (binding_) ThrowInvalidOperation("投射物状态服务不能重复绑定会话。");
    // Configs stored before the binding are discarded, so towers have to be configured after
    // Initialize.
    ClearConfigurations();
    binding_ = std::make_unique<Binding>(Binding{session, statusDefinitions, poisonDefinitions});
}

void ProjectileStatusService::Dispose() {
    // The order matters. The flag makes the setters throw and the missing binding makes
    // SynchronizeAbilities return at once, so code that runs while abilities are being removed
    // can't register a tower again. Each Release takes one entry out of the map, so the loop comes
    // to an end.
    disposed_ = true;
    binding_.reset();
    while (!passiveAbilities_.empty()) Release(passiveAbilities_.begin()->first);
    // Release clears the configs of towers with registered abilities. This drops the rest, which
    // were set for a tower that was never synchronized.
    ClearConfigurations();
}

// Empties the four config maps but leaves passiveAbilities_ alone, since granted abilities must
// first be taken back from their owner through Release.
void ProjectileStatusService::ClearConfigurations() {
    configurations_.clear();
    plagueGunConfigurations_.clear();
    acidPoolConfigurations_.clear();
    lavaPoolConfigurations_.clear();
}

// Finds who is credited with a status. The tower given by the caller wins; without one, the object
// is asked for its tower part, and only then is it looked up as a plain entity. If no valid entity
// comes out, the session's environment is the source, so a bound service still gets a usable
// source when both arguments are null.
GameplaySource ProjectileStatusService::ResolveStatusSource(TowerBase* sourceTower,
                                                            SceneObject* sourceObject) const {
    if (!binding_) return {};
    const StatusSession& session = binding_->session;
    if (!sourceTower && sourceObject) sourceTower = sourceObject->TryGet<TowerBase>();
    // For a tower EnsureEntity is used, while another object is only looked up, so a tower doesn't
    // depend on an earlier lookup having succeeded.
    const EntityHandle entity = sourceTower ? session.EnsureEntity(&sourceTower->Object())
                                            : session.entityMap.GetEntity(sourceObject);
    if (!entity.IsValid()) return session.SourceOf(session.environment);
    return sourceTower ? session.TowerSource(*sourceTower, entity) : session.SourceOf(entity);
}

// ---- the weapons of towers

void ProjectileStatusService::SetConfig(EntityHandle tower, const ProjectileStatusPassiveConfig& config) {
    ThrowIfDisposed();
    // Replaces the whole config of the tower, and needs no binding. It becomes visible through
    // TryGetRegisteredConfig only while the service is bound.
    configurations_[tower] = config;
}

void ProjectileStatusService::SetPlagueGunConfig(EntityHandle tower, float radius, float duration) {
    ThrowIfDisposed();
    plagueGunConfigurations_[tower] = {.radius = radius, .duration = duration};
}

void ProjectileStatusService::SetAcidPoolConfig(EntityHandle tower,
                                                const AcidPoolWeaponPassiveConfig& config) {
    ThrowIfDisposed();
    acidPoolConfigurations_[tower] = config;
}

void ProjectileStatusService::SetLavaPoolConfig(EntityHandle tower,
                                                const LavaPoolWeaponPassiveConfig& config) {
    ThrowIfDisposed();
    lavaPoolConfigurations_[tower] = config;
}

std::optional<ProjectileStatusPassiveConfig> ProjectileStatusService::TryGetRegisteredConfig(
    EntityHandle tower) const {
    // Hides stored configs from callers while there is no session, because they couldn't be put on
    // a shot then.
    return binding_ ? TryGet(configurations_, tower) : std::nullopt;
}

std::optional<PlagueGunPassiveConfig> ProjectileStatusService::TryGetRegisteredPlagueGunConfig(
    EntityHandle tower) const {
    return binding_ ? TryGet(plagueGunConfigurations_, tower) : std::nullopt;
}

std::optional<AcidPoolWeaponPassiveConfig> ProjectileStatusService::TryGetRegisteredAcidPoolConfig(
    EntityHandle tower) const {
    return binding_ ? TryGet(acidPoolConfigurations_, tower) : std::nullopt;
}

std::optional<LavaPoolWeaponPassiveConfig> ProjectileStatusService::TryGetRegisteredLavaPoolConfig(
    EntityHandle tower) const {
    return binding_ ? TryGet(lavaPoolConfigurations_, tower) : std::nullopt;
}

void ProjectileStatusService::SetAcidPoolDurationBonus(EntityHandle tower, float bonus) {
    // A tower without this config is left alone, so a bonus can't create a weapon by itself. This
    // also keeps the call from throwing after Dispose: the map is empty then, and the throwing
    // setter isn't reached.
    if (const auto config = TryGet(acidPoolConfigurations_, tower))
        SetAcidPoolConfig(tower, config->WithLinkedDurationBonus(bonus));
}

void ProjectileStatusService::SetLavaPoolDurationBonus(EntityHandle tower, float bonus) {
    // Same rule as for acid pools: only a config that is already there takes the bonus.
    if (const auto config = TryGet(lavaPoolConfigurations_, tower))
        SetLavaPoolConfig(tower, config->WithLinkedDurationBonus(bonus));
}

void ProjectileStatusService::SetAreaBonuses(EntityHandle tower, float durationBonus,
                                             std::int32_t damageBonus) {
    // Both bonuses go into the stored config and are added to the base values when a shot is made,
    // in AppendFirstHitAreas.
    if (const auto config = TryGet(configurations_, tower))
        SetConfig(tower, config->WithAreaBonuses(durationBonus, damageBonus));
}

// Brings the granted abilities in line with the four flags. A config survives only if its ability
// is required and could be started, so a failed start also takes the weapon's effect off later
// shots. Configs themselves aren't created here; they come from the setters.
void ProjectileStatusService::SynchronizeAbilities(AbilitySystemComponent& owner,
                                                   const GameplaySource& source, bool plague, bool acid,
                                                   bool lava, bool status) {
    if (!binding_) return;
    const EntityHandle tower = owner.Owner();
    const GameplayStatusCatalog& ids = binding_->statuses;
    // The order fixes the slot numbers used below and in the registration: 0 plague, 1 acid, 2
    // lava, 3 status. Changing it here alone would pair a flag with the wrong ability and config.
    const AbilityRuntimeId abilities[] = {ids.PlagueGunAbilityId, ids.AcidPoolWeaponAbilityId,
                                          ids.LavaPoolWeaponAbilityId, ids.ProjectileStatusAbilityId};
    // Creates the registration that SynchronizeAbility looks up; without it every slot would count
    // as released. The owner is held weakly, so the service doesn't keep the component alive.
    passiveAbilities_[tower].Owner = owner.weak_from_this();
    const auto keeps = [&](std::size_t slot, bool required) {
        return SynchronizeAbility(owner, tower, slot, required, abilities[slot], source);
    };
    if (!keeps(0, plague)) RemovePlagueGunConfig(tower);
    if (!keeps(1, acid)) RemoveAcidPoolConfig(tower);
    if (!keeps(2, lava)) RemoveLavaPoolConfig(tower);
    if (!keeps(3, status)) RemoveConfig(tower);
}

// Returns whether the slot holds a running ability afterwards. Repeating the call with the same
// flag is harmless: a valid handle is kept and not granted again.
bool ProjectileStatusService::SynchronizeAbility(AbilitySystemComponent& owner, EntityHandle entity,
                                                 std::size_t slot, bool required, AbilityRuntimeId abilityId,
                                                 const GameplaySource& source) {
    // Starting an ability runs foreign code, which may release the tower.
    const auto findSlot = [&]() -> AbilityHandle* {
        // Looked up anew on each call instead of keeping one pointer, since the entry may be
        // erased in between. It also fails when the component has meanwhile passed to another
        // entity, so that abilities aren't booked on the wrong tower.
        const auto registration = passiveAbilities_.find(entity);
        const bool isOwned = registration != passiveAbilities_.end() && owner.Owner() == entity;
        return isOwned ? &registration->second.abilities[slot] : nullptr;
    };
    AbilityHandle* held = findSlot();
    if (!held) return false;
    // The owner may have dropped the ability on its own. Clearing the stale handle lets the code
    // below treat the slot as empty and grant again.
    if (!owner.IsAbilityHandleValid(*held)) *held = {};
    if (!required) {
        // The slot is emptied before the ability is removed, so code that runs during the removal
        // doesn't see a handle that is about to become invalid.
        if (const AbilityHandle old = std::exchange(*held, {}); old.IsValid()) owner.RemoveAbility(old);
        return false;
    }
    if (held->IsValid()) return true;

    // The handle is stored before activation. If activating the ability releases the tower,
    // Release finds it in the slot and can remove it.
    const AbilityHandle granted = *held =
        owner.GrantAbility({.abilityRuntimeId = abilityId, .source = source, .level = 1});
    const AbilityActivationResult result = owner.ActivateAbility(granted);
    if (result.Succeeded()) return true;
    owner.RemoveAbility(granted);
    // The pointer from before may dangle by now, as activation or removal may have erased the
    // registration. So the slot is searched again and cleared only if it still exists.
    if ((held = findSlot())) *held = {};
    GameLog::LogWarningFormat("投射物被动能力启动失败：{0}/{1}", abilityId.value, NameOf(result.status));
    return false;
}

// Forgets a tower completely: configs first, then abilities. It needs no binding, which lets
// Dispose call it after dropping the session, and an unknown tower is simply ignored.
void ProjectileStatusService::Release(EntityHandle tower) {
    RemoveConfig(tower);
    RemovePlagueGunConfig(tower);
    RemoveAcidPoolConfig(tower);
    RemoveLavaPoolConfig(tower);
    // Taking the node out of the map first means that code run by RemoveAbility no longer finds
    // the registration, while the handles stay alive in the local node for the loop below.
    const auto registration = passiveAbilities_.extract(tower);
    const auto owner = registration ? registration.mapped().Owner.lock() : nullptr;
    if (!owner) return;
    // The component may have gone to another entity or lost some abilities already. Both are
    // checked for each handle, because removing one ability can change the answer for the next.
    for (const AbilityHandle ability : registration.mapped().abilities)
        if (owner->Owner() == tower && owner->IsAbilityHandleValid(ability)) owner->RemoveAbility(ability);
}

void ProjectileStatusService::AppendPlagueGunConfiguration(GameplayEvent& event, EntityHandle tower,
                                                           const PlagueGunPassiveConfig& config) {
    // Not every event carries a rule writer. Without one, or without a binding, the shot simply
    // gets no fog.
    if (auto* rules = ProjectileHitRuleWriter::Of(event); binding_ && rules)
        AppendProjectilePlagueFogRule(*rules, binding_->session.SourceOf(tower), config.radius,
                                      config.duration);
}

void ProjectileStatusService::AppendAcidPoolConfiguration(GameplayEvent& event, EntityHandle tower,
                                                          const AcidPoolWeaponPassiveConfig& config) {
    // The tower is looked up apart from the source, since the rule carries both: the source for
    // credit and the tower for the pool made at the hit.
    if (auto* rules = ProjectileHitRuleWriter::Of(event); binding_ && rules)
        AppendProjectileAcidPoolWeaponRule(*rules, binding_->session.SourceOf(tower),
                                           binding_->session.entityMap.TryGetTower(tower), config);
}

void ProjectileStatusService::AppendLavaPoolConfiguration(GameplayEvent& event, EntityHandle tower,
                                                          const LavaPoolWeaponPassiveConfig& config) {
    if (auto* rules = ProjectileHitRuleWriter::Of(event); binding_ && rules)
        AppendProjectileLavaPoolWeaponRule(*rules, binding_->session.SourceOf(tower),
                                           binding_->session.entityMap.TryGetTower(tower), config);
}

// Turns the status config of a tower into specs and rules for one shot. Effect specs can be added
// to any event, but the execute and percent damage entries need a rule writer and are left out
// when the event has none.
void ProjectileStatusService::AppendConfiguration(GameplayEvent& event, EntityHandle tower,
                                                  const ProjectileStatusPassiveConfig& config) {
    using Has = ProjectileStatusPassiveFlags;
    if (!binding_) return;
    const auto has = [&](Has flag) { return HasAny(config.flags, flag); };
    const GameplayStatusCatalog& statuses = binding_->statuses;
    const GameplaySource source = binding_->session.SourceOf(tower);
    ProjectileHitRuleWriter* rules = ProjectileHitRuleWriter::Of(event);
    // A reference to the event's own pointer: the first status that creates a writer stores it in
    // the event, and the following ones add to the same writer.
    ProjectileEffectSpecWriter*& effects = event.projectileEffects;

    // The bonus only lengthens a duration of zero or more: 2 with a bonus of 0.5 gives 2.5, while
    // -1 stays -1. A negative value isn't near zero, so it still passes the check below and is
    // appended.
    const float frozenDuration =
        config.frozenDuration + (config.frozenDuration >= 0 ? config.frozenDurationBonus : 0);
    if (has(Has::Frozen) && !ApproximatelyZero(frozenDuration))
        Rules::AppendOrMergeFrozen(
            effects, statuses.Frozen->CreateSpec(source, frozenDuration,
                                                 FrozenStatusContent::DefaultMassFactor, false, kOnHit));
    if (has(Has::SlowDown) && config.slowDownStacks > 0)
        Rules::AppendOrMergeSlowDown(effects, statuses.Slow->CreateSpec(source, config.slowDownStacks,
                                                                        config.slowDownDuration, 1, kOnHit));
    if (has(Has::ExecuteByChance) && rules && config.executeChance > 0)
        rules->Add(
            {.Type = RuleType::ExecuteByChance, .Chance = config.executeChance, .ProjectileStatuses = this});
    // Either flag is enough, but at most one spec is added here; if both are set, the greater form
    // wins.
    if (has(Has::ColdVenom | Has::GreaterColdVenom))
        AppendColdVenom(effects, source, has(Has::GreaterColdVenom));
    if (has(Has::Poison)) {
        // Both lookups are passed on because the entity needn't be a tower. The poison method then
        // falls back to the object when it works out the source.
        const GameplayEntityMap& map = binding_->session.entityMap;
        TryAppendProjectilePoison(effects, map.TryGetTower(tower), map.TryGetObject(tower),
                                  config.poisonStacks);
    }
    // Only the base percent decides whether the rule is added. With a base of 10 and a bonus of 5
    // the rule gets 15; with a base of 0 the bonus alone adds no rule.
    if (has(Has::PercentDamageOnPoison) && rules && !ApproximatelyZero(config.poisonDamagePercent))
        rules->Add({.Type = RuleType::PercentDamageOnPoison,
                    .Percent = config.poisonDamagePercent + config.poisonDamagePercentBonus,
                    .Requirement = config.requiredPoisonStacks,
                    .ProjectileStatuses = this});
    AppendFirstHitAreas(event, config);
}

// Called from AppendConfiguration after its binding check, and relies on that: the binding is used
// here without another test.
void ProjectileStatusService::AppendFirstHitAreas(GameplayEvent& event,
                                                  const ProjectileStatusPassiveConfig& config) {
    ProjectileSpawnModifierWriter* modifiers = ProjectileSpawnModifierWriter::Of(event);
    if (!modifiers) return;
    const auto add = [&](const std::shared_ptr<PooledBulletEffect>& effect) {
        // The effect is rented from a pool. If the shot doesn't take it, it has to go back at
        // once, or nobody would return it.
        if (!modifiers->AddRuntimeEffect(effect)) effect->Recycle();
    };
    const CombatHostServices& services = binding_->session.services;
    if (HasAny(config.flags, ProjectileStatusPassiveFlags::WaterPuddleOnFirstHit))
        add(services.WaterPuddles()->RentFirstHitEffect(config.areaScale, config.areaDuration));
    // The area bonuses are added at this point, not in the stored base values. A damage of 10 with
    // a bonus of 5 becomes 15, and a sum beyond the integer range is saturated instead of wrapping
    // around.
    if (HasAny(config.flags, ProjectileStatusPassiveFlags::IceLavaOnFirstHit))
        add(services.IceLava()->RentFirstHitEffect(config.areaScale, config.areaTickInterval,
                                                   AddSaturating(config.areaDamage, config.areaDamageBonus),
                                                   config.areaDuration + config.areaDurationBonus));
}

// ---- statuses on a shot

bool ProjectileStatusService::TryAppendProjectilePoison(ShotStatusSlot shot, TowerBase* sourceTower,
                                                        SceneObject* sourceObject, std::int32_t stackDelta,
                                                        float baseDuration, float damagePerStack) {
    // In the TryAppend methods false means that the service isn't bound. Having nothing to add, as
    // with 0 stacks here, counts as success.
    if (!binding_) return false;
    if (stackDelta <= 0) return true;
    const GameplayEffectSpec spec = binding_->poison.Status->CreateUncheckedSpec(
        ResolveStatusSource(sourceTower, sourceObject), stackDelta,
        PoisonGameplayService::ExtendDuration(baseDuration), damagePerStack, kPoisonOnHit);
    // Also works while the shot has no writer yet: the result is then negative, and AppendSpec
    // fills the slot.
    const std::int32_t index = Rules::FindEquivalent(shot.writer, spec);
    if (index < 0) {
        Rules::AppendSpec(shot.writer, spec);
        return true;
    }
    GameplayEffectSpec merged = shot.writer->Specs()[static_cast<std::size_t>(index)];
    // Stacks add up, while duration and level take the larger value. Poison of 3 stacks for 4
    // seconds and 2 stacks for 6 seconds becomes 5 stacks for 6 seconds, both durations being
    // compared after their extension.
    merged.stackDelta = Rules::SaturatingAddPositive(merged.stackDelta, stackDelta);
    merged.duration = std::max(merged.duration, spec.duration);
    merged.level = std::max(merged.level, spec.level);
    merged.flags |= spec.flags;
    shot.writer->ReplaceCaptureSpec(index, merged);
    return true;
}

bool ProjectileStatusService::TryAppendProjectilePoisonSettlement(ShotStatusSlot shot, TowerBase* sourceTower,
                                                                  SceneObject* sourceObject,
                                                                  std::int32_t poisonStack,
                                                                  std::int32_t settledPoisonStackPerArmor,
                                                                  std::int32_t armorPerSettledPoisonStack) {
    // The poison goes on the shot before the settlement spec. This call also does the binding
    // check, so the binding can be used freely further down.
    if (!TryAppendProjectilePoison(shot, sourceTower, sourceObject, poisonStack)) return false;
    if (poisonStack <= 0) return true;
    GameplayEffectSpec spec = MakeSpec(binding_->poison.SettlementEffectId,
                                       ResolveStatusSource(sourceTower, sourceObject), -1, 1, kOnHit);
    // General spec fields carry the two rates of the settlement: stackDelta holds the settled
    // poison stacks per armor and level the armor per settled stack. Negative rates become 0.
    spec.stackDelta = std::max(0, settledPoisonStackPerArmor);
    spec.level = std::max(0, armorPerSettledPoisonStack);
    Rules::AppendSpec(shot.writer, spec);
    return true;
}

bool ProjectileStatusService::TryAppendProjectilePoisonAfterWound(
    ShotStatusSlot shot, TowerBase* sourceTower, SceneObject* sourceObject, std::int32_t poisonStack,
    std::int32_t woundStack, std::int32_t woundThreshold, float poisonMultiplier) {
    // Wounds are added even when there is no poison to go with them. As above, this call is also
    // the binding check.
    if (!TryAppendProjectileWound(shot, sourceTower, sourceObject, woundStack)) return false;
    if (poisonStack <= 0) return true;
    // The stacks stay unmultiplied in the spec. The multiplier travels as magnitude, at least 1,
    // and the threshold as level, so the choice is left until the wounds are known. Tell shows the
    // meaning: 2 stacks with multiplier 3 and threshold 4 count as 6 at 4 or more wounds, and as 2
    // below that.
    GameplayEffectSpec spec = binding_->PoisonPlaceholder(
        binding_->statuses.ConditionalPoisonEffectId, ResolveStatusSource(sourceTower, sourceObject),
        poisonStack, binding_->PoisonDuration(), std::max(1.0f, poisonMultiplier), kAfterCriticalRoll);
    spec.level = std::max(0, woundThreshold);
    Rules::AppendSpec(shot.writer, spec);
    return true;
}

void ProjectileStatusService::AppendProjectilePoisonChances(
    ShotStatusSlot shot, TowerBase* sourceTower, std::span<const ProjectilePoisonChanceConfig> configs) {
    if (!binding_ || configs.empty()) return;
    const GameplaySource source = ResolveStatusSource(sourceTower, nullptr);
    // Each config gets its own spec, even if two are equal, so that every chance stays separate
    // instead of being merged into one. The chance travels as magnitude.
    for (const ProjectilePoisonChanceConfig& config : configs)
        Rules::AppendSpec(shot.writer,
                          binding_->PoisonPlaceholder(binding_->statuses.ChancePoisonEffectId, source,
                                                      config.stacks, binding_->PoisonDuration(),
                                                      config.chancePercent, kAfterCriticalRoll));
}

bool ProjectileStatusService::TryAppendProjectileFrozen(ShotStatusSlot shot, TowerBase* sourceTower,
                                                        SceneObject* sourceObject, float duration,
                                                        float massFactor, bool accumulateDuration) {
    if (!binding_) return false;
    // About zero means no freeze, but a negative duration is passed on, as in AppendConfiguration.
    if (!ApproximatelyZero(duration))
        Rules::AppendOrMergeFrozen(shot.writer, binding_->statuses.Frozen->CreateSpec(
                                                    ResolveStatusSource(sourceTower, sourceObject), duration,
                                                    massFactor, accumulateDuration, kOnHit));
    return true;
}

bool ProjectileStatusService::TryAppendProjectileFrozenOnSlowDown(ShotStatusSlot shot, TowerBase* sourceTower,
                                                                  SceneObject* sourceObject,
                                                                  float chancePercent, float frozenDuration) {
    if (!binding_) return false;
    AppendFreezeByChance(shot, binding_->statuses.FrozenOnSlowDownEffectId,
                         ResolveStatusSource(sourceTower, sourceObject), chancePercent, frozenDuration);
    return true;
}

bool ProjectileStatusService::TryAppendProjectileFrozenOnCriticalHit(ShotStatusSlot shot,
                                                                     TowerBase* sourceTower,
                                                                     SceneObject* sourceObject,
                                                                     float chancePercent,
                                                                     float frozenDuration) {
    if (!binding_) return false;
    AppendFreezeByChance(shot, binding_->statuses.FrozenOnCriticalHitEffectId,
                         ResolveStatusSource(sourceTower, sourceObject), chancePercent, frozenDuration);
    return true;
}

bool ProjectileStatusService::TryAppendProjectileFrozenOnPoison(ShotStatusSlot shot, TowerBase* sourceTower,
                                                                SceneObject* sourceObject,
                                                                float frozenDuration,
                                                                std::int32_t requiredPoisonStacks) {
    if (!binding_) return false;
    if (ApproximatelyZero(frozenDuration)) return true;
    GameplayEffectSpec spec =
        MakeSpec(binding_->statuses.FrozenOnPoisonEffectId, ResolveStatusSource(sourceTower, sourceObject),
                 frozenDuration, 1, kAfterCriticalRoll);
    // The number of poison stacks the target must have travels in the level, and a negative
    // requirement becomes 0.
    spec.level = std::max(0, requiredPoisonStacks);
    Rules::AppendSpec(shot.writer, spec);
    return true;
}

bool ProjectileStatusService::TryAppendProjectileSlowDown(ShotStatusSlot shot, TowerBase* sourceTower,
                                                          SceneObject* sourceObject, std::int32_t stackDelta,
                                                          float duration) {
    if (!binding_) return false;
    // Merging is left to the rules, so several sources of slowness on one shot don't need to know
    // of each other.
    if (stackDelta > 0)
        Rules::AppendOrMergeSlowDown(
            shot.writer, binding_->statuses.Slow->CreateSpec(ResolveStatusSource(sourceTower, sourceObject),
                                                             stackDelta, duration, 1, kOnHit));
    return true;
}

bool ProjectileStatusService::TryAppendProjectileWound(ShotStatusSlot shot, TowerBase* sourceTower,
                                                       SceneObject* sourceObject, std::int32_t stackDelta) {
    if (!binding_) return false;
    if (stackDelta > 0)
        Rules::AppendOrMergeWound(
            shot.writer, binding_->statuses.Wound->CreateSpec(ResolveStatusSource(sourceTower, sourceObject),
                                                              stackDelta, kOnHit));
    return true;
}

// Cold venom has no stacks to add up, so an equal spec already on the shot makes this call do
// nothing.
void ProjectileStatusService::AppendColdVenom(ShotStatusSlot shot, const GameplaySource& source,
                                              bool greater) {
    GameplayEffectSpec spec = binding_->statuses.ColdVenom->CreateSpec(source, greater);
    spec.flags = kOnHit;
    if (Rules::FindEquivalent(shot.writer, spec) < 0) Rules::AppendSpec(shot.writer, spec);
}

bool ProjectileStatusService::TryAppendProjectileColdVenom(ShotStatusSlot shot, TowerBase* sourceTower,
                                                           SceneObject* sourceObject, bool greater) {
    if (!binding_) return false;
    AppendColdVenom(shot, ResolveStatusSource(sourceTower, sourceObject), greater);
    return true;
}

void ProjectileStatusService::AppendSkillAcidEffects(ShotStatusSlot shot, std::string_view skillId,
                                                     float groundedDuration, std::int32_t poisonStack) {
    if (!binding_) return;
    const StatusSession& session = binding_->session;
    // A skill has no tower behind it. Its effects are credited to the environment entity, with the
    // source type that belongs to the skill id.
    AppendProjectileAcidEffects(shot, {session.environment, session.sourceTypes.SourceTypeOf(skillId), 0},
                                groundedDuration, poisonStack);
}

void ProjectileStatusService::AppendProjectileAcidEffects(ShotStatusSlot shot, const GameplaySource& source,
                                                          float groundedDuration, std::int32_t poisonStack,
                                                          float poisonBaseDuration,
                                                          float poisonDamagePerStack) {
    if (!binding_) return;
    const GameplayStatusCatalog& statuses = binding_->statuses;
    // The two parts are independent: either can be left out by passing 0, and each merges with its
    // own kind only.
    if (groundedDuration > 0)
        Rules::AppendOrMergeAcidGrounded(
            shot.writer, statuses.EnemyStatuses->CreateAcidGroundedSpec(source, groundedDuration, kOnHit));
    if (poisonStack >= 1)
        Rules::AppendOrMergeAcidPoison(
            shot.writer,
            binding_->PoisonPlaceholder(statuses.AcidPoisonEffectId, source, poisonStack,
                                        PoisonGameplayService::ExtendDuration(poisonBaseDuration),
                                        poisonDamagePerStack, kOnHit));
}

bool ProjectileStatusService::TryAppendProjectileFireDamageTaken(ShotStatusSlot shot, TowerBase* sourceTower,
                                                                 SceneObject* sourceObject, float duration,
                                                                 float bonusPercent) {
    if (!binding_) return false;
    AppendDamageTaken(shot, binding_->statuses.FireDamageTakenEffectId,
                      ResolveStatusSource(sourceTower, sourceObject), duration, bonusPercent);
    return true;
}

bool ProjectileStatusService::TryAppendProjectileIceDamageTaken(ShotStatusSlot shot, TowerBase* sourceTower,
                                                                SceneObject* sourceObject, float duration,
                                                                float bonusPercent) {
    if (!binding_) return false;
    AppendDamageTaken(shot, binding_->statuses.IceDamageTakenEffectId,
                      ResolveStatusSource(sourceTower, sourceObject), duration, bonusPercent);
    return true;
}

// Adds up the wounds and poison that a list of specs promises and puts them on a tooltip card. The
// totals are added to what the card already shows, so several lists can be told to one card.
void ProjectileStatusService::Tell(GameplayTooltipSnapshot& card,
                                   std::span<const GameplayEffectSpec> statuses) const {
    if (!binding_) return;
    const GameplayStatusCatalog& known = binding_->statuses;
    const auto poisonOf = [&](const GameplayEffectSpec& spec) {
        const EffectRuntimeId effect = spec.effectRuntimeId;
        // Poison by chance is shown only if it is certain: 5 stacks at 100 percent count as 5, and
        // at 60 percent as 0.
        if (effect == known.ChancePoisonEffectId) return spec.magnitude >= 100 ? spec.stackDelta : 0;
        // The wounds of the same hit count for it.
        if (effect == known.ConditionalPoisonEffectId && spec.level > 0 && card.Wound >= spec.level)
            return MultiplySaturating(spec.stackDelta, ToInt32(static_cast<double>(spec.magnitude)));
        // Conditional poison that misses its threshold, or has a threshold of 0, ends up here and
        // counts with its plain stacks.
        const bool isPoison = binding_->IsPoison(spec) || effect == known.ConditionalPoisonEffectId ||
                              effect == known.AcidPoisonEffectId;
        return isPoison ? spec.stackDelta : 0;
    };
    // Wounds need a pass of their own before the poison. Otherwise conditional poison listed ahead
    // of the wounds would be compared with too small a number.
    for (const GameplayEffectSpec& spec : statuses)
        if (spec.effectRuntimeId == known.Wound->Application)
            card.Wound = DamageIntMath::Add(card.Wound, spec.stackDelta);
    for (const GameplayEffectSpec& spec : statuses)
        card.Poison = DamageIntMath::Add(card.Poison, poisonOf(spec));
}

// ---- statuses on a flying bullet

bool ProjectileStatusService::TryAppendRuntimeProjectilePoison(BulletRuntime* bullet, TowerBase* sourceTower,
                                                               std::int32_t stackDelta) {
    // Unlike a shot that is still being prepared, a bullet in flight is changed through the
    // writer's projectile methods. A missing bullet is answered like a missing binding.
    if (!binding_ || !bullet) return false;
    if (stackDelta <= 0) return true;
    const GameplayEffectSpec spec = binding_->poison.Status->CreateUncheckedSpec(
        ResolveStatusSource(sourceTower, bullet->Refs.SourceObject.Get()), stackDelta,
        binding_->PoisonDuration(), 1, kPoisonOnHit);
    ProjectileEffectSpecWriter*& writer = bullet->HitEffectSpecs.Slot();
    if (!writer) {
        // A bullet without statuses has no writer. AppendSpec makes one, still in the state of a
        // shot being prepared, so it must be handed over to the projectile before anything else is
        // done with it.
        Rules::AppendSpec(writer, spec);
        writer->TransferToProjectile();
    } else if (const std::int32_t index = Rules::FindEquivalent(writer, spec); index < 0) {
        writer->AddToProjectile(spec);
    } else {
        GameplayEffectSpec merged = writer->Specs()[static_cast<std::size_t>(index)];
        merged.stackDelta = Rules::SaturatingAddPositive(merged.stackDelta, stackDelta);
        merged.duration = std::max(merged.duration, spec.duration);
        writer->ReplaceProjectileSpec(index, merged);
    }
    return true;
}

bool ProjectileStatusService::MultiplyRuntimeProjectilePoisonStacks(BulletRuntime* bullet, float multiplier) {
    // The writer stays null without a binding, a bullet or statuses. The loop then doesn't run and
    // the result is false, so the binding is present whenever IsPoison is asked.
    ProjectileEffectSpecWriter* writer = binding_ && bullet ? bullet->HitEffectSpecs.Slot() : nullptr;
    bool changed = false;
    for (std::int32_t index = 0; writer && index < writer->Count(); ++index) {
        GameplayEffectSpec spec = writer->Specs()[static_cast<std::size_t>(index)];
        if (!binding_->IsPoison(spec)) continue;
        // The product is formed in double and halves round to the even number: 3 stacks times 1.5
        // is 4.5 and becomes 4, while 7 times 0.5 is 3.5 and also becomes 4. A negative multiplier
        // counts as 0.
        const double product = static_cast<double>(std::max(0.0f, multiplier)) * spec.stackDelta;
        spec.stackDelta = std::max(0, ToInt32(RoundHalfToEven(product)));
        // A spec that falls to 0 stacks is kept, so the indices of the loop stay valid. The result
        // tells that poison was found, even if the multiplier was 1 and no number changed.
        writer->ReplaceProjectileSpec(index, spec);
        changed = true;
    }
    return changed;
}

// ---- areas

void ProjectileStatusService::AppendProjectilePlagueFogRule(ProjectileHitRuleWriter& rules,
                                                            const GameplaySource& source, float radius,
                                                            float plaguedDuration) {
    constexpr RuleType kType = RuleType::PlagueFogOnFirstHit;
    // Fogs don't add up: radii of 2 and 3 give one fog of radius 3. The duration and source of the
    // first fog stay.
    if (TryMergeRule(rules, kType, [&](auto& rule) { rule.Radius = std::max(rule.Radius, radius); })) return;
    rules.Add({.Type = kType,
               .Radius = radius,
               .Source = source,
               .ProjectileStatuses = this,
               .Duration = plaguedDuration});
}

void ProjectileStatusService::AppendProjectileAcidPoolWeaponRule(ProjectileHitRuleWriter& rules,
                                                                 const GameplaySource& source,
                                                                 TowerBase* sourceTower,
                                                                 const AcidPoolWeaponPassiveConfig& config) {
    // Plain and toxic pools have different rule types, so a shot can carry one rule of each and
    // they don't merge with one another.
    const RuleType type = config.isToxic ? RuleType::ToxicAcidPoolOnFirstHit : RuleType::AcidPoolOnFirstHit;
    // Plain pools grow with each source; of toxic ones there are only more.
    const auto combine = [&](float old, float added) {
        // Plain pools of 4 and 3 seconds give 7 seconds, toxic ones stay at 4. The same goes for
        // the radius, while the pool count adds up for both kinds.
        return config.isToxic ? std::max(old, added) : old + added;
    };
    const bool merged = TryMergeRule(rules, type, [&](ProjectileHitRuleSpec& rule) {
        rule.Count = Rules::SaturatingAddPositive(rule.Count, config.poolCount);
        rule.Duration = combine(rule.Duration, config.Duration());
        rule.Radius = combine(rule.Radius, config.scale);
        // The three values for extra pools belong together and are taken as a set from the first
        // source that has them. Leaving early skips only these; the count, duration and radius set
        // above are still written back by TryMergeRule. Damage, tick interval and source remain
        // those of the first rule.
        if (rule.PoisonStacksPerExtraPool >= 1) return;
        rule.PoisonStacksPerExtraPool = config.poisonStacksPerExtraPool;
        rule.ExtraPoolsPerStep = config.extraPoolsPerStep;
        rule.MaxExtraPools = config.maxExtraPools;
    });
    if (merged) return;
    rules.Add({.Type = type,
               .Radius = config.scale,
               .Damage = config.damage,
               .Stacks = config.poisonStacks,
               .Count = config.poolCount,
               .SourceTower = sourceTower,
               .Source = source,
               .ProjectileStatuses = this,
               .Duration = config.Duration(),
               .TickInterval = config.tickInterval,
               .PoisonStacksPerExtraPool = config.poisonStacksPerExtraPool,
               .ExtraPoolsPerStep = config.extraPoolsPerStep,
               .MaxExtraPools = config.maxExtraPools});
}

void ProjectileStatusService::AppendProjectileLavaPoolWeaponRule(ProjectileHitRuleWriter& rules,
                                                                 const GameplaySource& source,
                                                                 TowerBase* sourceTower,
                                                                 const LavaPoolWeaponPassiveConfig& config) {
    constexpr RuleType kType = RuleType::LavaPoolOnFirstHit;
    // A further lava source only makes the pool last longer: 3 and 2 seconds give 5. Its radius,
    // damage and tick interval don't count.
    if (TryMergeRule(rules, kType, [&](auto& rule) { rule.Duration += config.Duration(); })) return;
    rules.Add({.Type = kType,
               .Radius = config.scale,
               .Damage = config.damage,
               .SourceTower = sourceTower,
               .Source = source,
               .ProjectileStatuses = this,
               .Duration = config.Duration(),
               .TickInterval = config.tickInterval});
}

bool ProjectileStatusService::TryAppendProjectilePlagueFog(BulletRuntimeSpawnCapture& capture,
                                                           TowerBase* sourceTower, SceneObject* sourceObject,
                                                           float radius, float plaguedDuration) {
    if (!binding_) return false;
    ProjectileHitRuleWriter rules(capture.HitRules);
    AppendProjectilePlagueFogRule(rules, ResolveStatusSource(sourceTower, sourceObject), radius,
                                  plaguedDuration);
    return true;
}

bool ProjectileStatusService::TryAppendProjectileAcidPool(BulletRuntimeSpawnCapture& capture,
                                                          TowerBase* sourceTower, SceneObject* sourceObject,
                                                          float scale, float tickInterval,
                                                          std::int32_t damage, float duration) {
    if (!binding_) return false;
    ProjectileHitRuleWriter rules(capture.HitRules);
    // A single pool is described as a weapon config, so it follows the same merge rules as the
    // pools of towers. Fields not named here keep the defaults of the config.
    AppendProjectileAcidPoolWeaponRule(
        rules, ResolveStatusSource(sourceTower, sourceObject), sourceTower,
        {.scale = scale, .tickInterval = tickInterval, .damage = damage, .baseDuration = duration});
    return true;
}

bool ProjectileStatusService::TryAppendProjectileToxicAcidPool(BulletRuntimeSpawnCapture& capture,
                                                               TowerBase* sourceTower,
                                                               SceneObject* sourceObject, float scale,
                                                               float tickInterval, std::int32_t damage,
                                                               float duration, std::int32_t poisonStacks,
                                                               std::int32_t poolCount) {
    if (!binding_) return false;
    ProjectileHitRuleWriter rules(capture.HitRules);
    // Counts are brought into range before merging: at least one pool and no negative poison
    // stacks, so a careless caller can't shrink what the shot already has.
    AppendProjectileAcidPoolWeaponRule(rules, ResolveStatusSource(sourceTower, sourceObject), sourceTower,
                                       {.isToxic = true,
                                        .scale = scale,
                                        .tickInterval = tickInterval,
                                        .damage = damage,
                                        .baseDuration = duration,
                                        .poisonStacks = std::max(0, poisonStacks),
                                        .poolCount = std::max(1, poolCount)});
    return true;
}

bool ProjectileStatusService::TryAppendProjectileLavaPool(BulletRuntimeSpawnCapture& capture,
                                                          TowerBase* sourceTower, SceneObject* sourceObject,
                                                          float scale, float tickInterval,
                                                          std::int32_t damage, float duration) {
    if (!binding_) return false;
    ProjectileHitRuleWriter rules(capture.HitRules);
    AppendProjectileLavaPoolWeaponRule(
        rules, ResolveStatusSource(sourceTower, sourceObject), sourceTower,
        {.scale = scale, .tickInterval = tickInterval, .damage = damage, .baseDuration = duration});
    return true;
}

bool ProjectileStatusService::TryAppendProjectileHitRule(BulletRuntimeSpawnCapture& capture,
                                                         const ProjectileHitRuleSpec& rule) {
    // The rule is added exactly as given, without looking for one of the same type. Callers that
    // want merging use the methods for the areas above.
    if (binding_) capture.HitRules.push_back(rule);
    return binding_ != nullptr;
}

}  // namespace game
