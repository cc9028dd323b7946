/*
 * Builds the effect and ability definitions that a combat session works with, and returns their
 * ids and contents in two structs. The poison part is registered first, because the factory takes
 * its result as an argument; the factory then adds the unit statuses, the shot effects, cold
 * venom, the weapons and two control-rule effects. The logic classes here keep nothing about a
 * target: they forward to the poison service or the status host, which they hold by reference.
 * Some contents are built from others, so the order of the calls matters beyond the ids.
 */
#include "combat/statuses/gameplay_status_catalog.h"

#include "combat/ability_system/definitions/ability_definition.h"
#include "combat/content/rules/projectile_status_specs.h"
#include "combat/statuses/effects/status_parts.h"
#include "combat/statuses/gameplay_status_host_service.h"
#include "combat/statuses/poison_gameplay_service.h"
#include "combat/statuses/projectile_status_service.h"
#include "combat/unit_state/schema/combat_attribute_schema.h"
#include "mechanics/genes/mana_gene_runtime_service.h"

namespace game {

using namespace status_parts;

namespace {

// In seconds, like the tick below it: 2 / 0.2 makes ten tick intervals in a poison of default
// length, before ExtendDuration has had its say.
constexpr float kPoisonSeconds = 2;
constexpr float kPoisonTickSeconds = 0.2f;
constexpr std::int32_t kPoisonDamageType = 2;

// A placeholder is never applied as it is.
class ResolverOnlyGameplayEffect final : public GameplayEffectLogic {
public:
    // A placeholder that reaches a target without having been turned into a real status by the
    // host's TryResolve is refused here and adds nothing.
    bool CanApply(AbilitySystemComponent&, const GameplayEffectSpec&) override { return false; }
};

// Its stack delta is the number of settled stacks that earn armor, its level the armor that they earn.
class PoisonSettlementGameplayEffectLogic final : public GameplayEffectLogic {
public:
    // The service is kept by reference and not owned, as are the hosts and services in the classes
    // below.
    explicit PoisonSettlementGameplayEffectLogic(PoisonGameplayService& service) : service_(service) {}

    // The two numbers travel in ordinary fields of the spec, so whoever builds it must fill both:
    // a stack delta of 3 with a level of 5 reaches the service as 3 and 5.
    void OnInstant(const Context& context, const GameplayEffectSpec& spec) override {
        service_.SettlePoisonAndGrantArmor(TargetOf(context), spec.source.entity, spec.stackDelta,
                                           spec.level);
    }

private:
    PoisonGameplayService& service_;
};

// These two make an element hurt an enemy more. A further application only renews the time.
class FireDamageTakenGameplayEffect final : public ProjectedEffectLogic {
public:
    explicit FireDamageTakenGameplayEffect(GameplayStatusHostService& host) : host_(host) {}

    // A magnitude of zero or less is refused, so a bonus in force is positive and 0 stays free to
    // mean that there is none, which is what the host sets on removal.
    bool CanApply(const Context& context, const GameplayEffectSpec& spec) override {
        return spec.magnitude > 0 && host_.CanApplyFireDamageTaken(TargetOf(context));
    }

private:
    // The host records the handle of this effect beside the bonus. SwitchOff gives the same handle
    // back, so the late end of a replaced effect cannot clear the bonus of its successor.
    void SwitchOn(const Context& context, const GameplayEffectSpec& spec) override {
        host_.AddFireDamageTaken(TargetOf(context), context.effect, spec.magnitude);
    }
    void SwitchOff(const Context& context) override {
        host_.RemoveFireDamageTaken(TargetOf(context), context.effect);
    }

    GameplayStatusHostService& host_;
};

// Separate from the fire one because the host keeps a handle and a bonus for each element: both
// can be on one enemy, and the end of one leaves the other in force.
class IceDamageTakenGameplayEffect final : public ProjectedEffectLogic {
public:
    explicit IceDamageTakenGameplayEffect(GameplayStatusHostService& host) : host_(host) {}

    bool CanApply(const Context& context, const GameplayEffectSpec& spec) override {
        return spec.magnitude > 0 && host_.CanApplyIceDamageTaken(TargetOf(context));
    }

private:
    void SwitchOn(const Context& context, const GameplayEffectSpec& spec) override {
        host_.AddIceDamageTaken(TargetOf(context), context.effect, spec.magnitude);
    }
    void SwitchOff(const Context& context) override {
        host_.RemoveIceDamageTaken(TargetOf(context), context.effect);
    }

    GameplayStatusHostService& host_;
};

// Adds the tower's poison to the effects of a shot. It stores no stacks of its own but asks the
// poison service whenever a shot is put together.
class PoisonGunPassiveAbility final : public WeaponPassiveAbility {
public:
    PoisonGunPassiveAbility(PoisonGameplayService& service, std::shared_ptr<const PoisonStatusContent> poison)
        : service_(service), poison_(std::move(poison)) {}

private:
    void AppendToShot(GameplayEvent& shot, EntityHandle tower) override {
        // Read anew for each shot, so a change in the tower's stacks shows from the next shot on,
        // while shots already made keep what they carry.
        const std::int32_t stacks = service_.GetPoisonGunStack(tower);
        // A tower without stacks leaves the shot as it is, so no poison spec with zero stacks gets
        // into the list.
        if (stacks < 1) return;
        const GameplaySource source(tower, service_.GetSourceTypeId(tower), 0);
        // The extension is worked out while the shot is made. The host's resolver returns a plain
        // poison spec unchanged, so extending it there as well would count twice.
        const float duration = PoisonGameplayService::ExtendDuration(poison_->Config.DefaultDuration);
        // PeriodicDamage is also the flag that the host's AsPoison sets, so poison from this gun
        // and poison from a placeholder agree in it.
        ProjectileStatusSpecRules::AppendSpec(
            shot.projectileEffects,
            poison_->CreateSpec(source, stacks, duration, 1,
                                SpecFlags::PeriodicDamage | SpecFlags::FromProjectile));
    }

    PoisonGameplayService& service_;
    // Shared with the definitions, so the content lives at least as long as the ability that reads
    // it at each shot.
    std::shared_ptr<const PoisonStatusContent> poison_;
};

// Builds the logic from the arguments and registers it as a passive ability. The arguments are
// passed on as lvalues: a service reaches the constructor as the very same object, while a shared
// pointer is copied and the caller keeps its own.
template <class Weapon, class... Arguments>
AbilityRuntimeId RegisterWeapon(GameplayCatalogSet& catalogs, std::string assetId, Arguments&... arguments) {
    const GameplayAbilityDefinitionBuilder builder{.assetId = std::move(assetId),
                                                   .executionPolicy = GameplayAbilityExecutionPolicy::Passive,
                                                   .logic = std::make_shared<Weapon>(arguments...)};
    return catalogs.abilities.Register(builder.Build());
}

// Some contents need earlier ones: ColdResistance dereferences ControlRules, Debridement reads the
// state of Wound, and Corrosion takes the acid effect and its tag from EnemyStatuses. Moved before
// its source, any of these would dereference a null pointer.
void RegisterUnitStatuses(GameplayStatusCatalog& statuses, GameplayCatalogSet& catalogs,
                          GameplayStatusHostService& host, const CombatAttributeSchema& attributes,
                          ITimedSkillStatusHost& timedSkills) {
    // Stored in the catalog as well as passed on, because the status host looks for this tag on a
    // target through its own copy of the catalog.
    const GameplayTagId debuffImmunity = statuses.DebuffImmunityTag = attributes.DebuffImmunity;
    const GameplayTagId combatPhase = statuses.CombatPhaseTag = attributes.CombatPhase;
    // Cold resistance and the two skill rules at the end of the factory are all registered against
    // this one schema.
    statuses.ControlRules = std::make_shared<ControlRuleSchema>(catalogs.attributes);
    statuses.ColdResistance = std::make_shared<ColdResistanceStatusContent>(catalogs, *statuses.ControlRules);
    statuses.Frozen = std::make_shared<FrozenStatusContent>(catalogs, host, debuffImmunity);
    statuses.Slow = std::make_shared<SlowStatusContent>(catalogs, attributes.MoveSpeed, host, debuffImmunity);
    statuses.Wound = std::make_shared<WoundStatusContent>(catalogs, host, debuffImmunity);
    statuses.MagicProtection = std::make_shared<MagicProtectionStatusContent>(catalogs, host);
    statuses.Regeneration = std::make_shared<RegenerationStatusContent>(catalogs, combatPhase);
    statuses.Invincible =
        std::make_shared<InvincibleStatusContent>(catalogs, attributes.DamageImmunity, host);
    statuses.Debridement = std::make_shared<DebridementStatusContent>(catalogs, host, statuses.Wound->State);
    statuses.HeatPower = std::make_shared<HeatPowerStatusContent>(catalogs, attributes.MoveSpeed, host);
    statuses.ControlImmunity = std::make_shared<ControlImmunityStatusContent>(
        catalogs, debuffImmunity, attributes.ForcedMovementImmunity, host);
    statuses.EnemyStatuses =
        std::make_shared<EnemyStatusContent>(catalogs, host, attributes.Attack, debuffImmunity);
    statuses.Corrosion = std::make_shared<CorrosionStatusContent>(
        catalogs, host, statuses.EnemyStatuses->AcidGrounded, statuses.EnemyStatuses->AcidGroundedTag);
    statuses.DamageNegate = std::make_shared<DamageNegateStatusContent>(catalogs);
    statuses.ItemDisruption = std::make_shared<ItemDisruptionStatusContent>(catalogs, combatPhase, host);
    statuses.Armor = std::make_shared<ArmorStatusContent>(catalogs, host);
    statuses.TimedSkills = std::make_shared<TimedSkillStatusContent>(
        catalogs, attributes.Attack, attributes.AttackSpeed, combatPhase, timedSkills);
}

// Adds six placeholders and two real debuffs. The debuffs stand between the placeholders, and
// pulling the groups apart would shift the ids of those that follow.
void RegisterShotEffects(GameplayStatusCatalog& statuses, GameplayCatalogSet& catalogs,
                         GameplayStatusHostService& host) {
    // One instance serves all six placeholders, as it has no state.
    const auto refusing = std::make_shared<ResolverOnlyGameplayEffect>();
    const auto placeholder = [&](std::string assetId) {
        return Register(catalogs, {.assetId = std::move(assetId), .logic = refusing});
    };
    // There is one stack, and its time starts again at each application: with the duration of 1
    // set here, a second application 0.6 after the first leaves one effect that ends at 1.6.
    const auto damageTaken = [&](std::string assetId, std::shared_ptr<GameplayEffectLogic> logic) {
        return Register(catalogs, {.assetId = std::move(assetId),
                                   .durationType = DurationType::Duration,
                                   .duration = 1,
                                   .stacking = OneStack(DurationRefresh::Always),
                                   .logic = std::move(logic)});
    };
    statuses.ConditionalPoisonEffectId = placeholder("GameplayEffect.Projectile.ConditionalPoison");
    statuses.AcidPoisonEffectId = placeholder("GameplayEffect.Projectile.AcidPoison");
    statuses.FireDamageTakenEffectId = damageTaken("GameplayEffect.Debuff.FireDamageTaken",
                                                   std::make_shared<FireDamageTakenGameplayEffect>(host));
    statuses.IceDamageTakenEffectId = damageTaken("GameplayEffect.Debuff.IceDamageTaken",
                                                  std::make_shared<IceDamageTakenGameplayEffect>(host));
    statuses.ChancePoisonEffectId = placeholder("GameplayEffect.Projectile.ChancePoison");
    statuses.FrozenOnSlowDownEffectId = placeholder("GameplayEffect.Projectile.FrozenOnSlowDown");
    statuses.FrozenOnCriticalHitEffectId = placeholder("GameplayEffect.Projectile.FrozenOnCriticalHit");
    statuses.FrozenOnPoisonEffectId = placeholder("GameplayEffect.Projectile.FrozenOnPoison");
}

// Each ability gets a logic object of its own, but all four work through the same shot service,
// which must outlive them.
void RegisterWeapons(GameplayStatusCatalog& statuses, GameplayCatalogSet& catalogs,
                     ProjectileStatusService& shots) {
    statuses.PlagueGunAbilityId =
        RegisterWeapon<PlagueGunPassiveAbility>(catalogs, "GameplayAbility.Passive.PlagueGun", shots);
    statuses.AcidPoolWeaponAbilityId = RegisterWeapon<AcidPoolWeaponPassiveAbility>(
        catalogs, "GameplayAbility.Passive.AcidPoolWeapon", shots);
    statuses.LavaPoolWeaponAbilityId = RegisterWeapon<LavaPoolWeaponPassiveAbility>(
        catalogs, "GameplayAbility.Passive.LavaPoolWeapon", shots);
    statuses.ProjectileStatusAbilityId = RegisterWeapon<ProjectileStatusPassiveAbility>(
        catalogs, "GameplayAbility.Passive.ProjectileStatus", shots);
}

}  // namespace

// Must run before the factory's Register on the same catalogs, since cold venom and the catalog's
// Plagued come from this result.
PoisonGameplayDefinitions GameplayCatalogRegistration::RegisterDefinitions(
    GameplayCatalogSet& catalogs, PoisonGameplayService& poison, GameplayStatusHostService& statusHost) {
    PoisonGameplayDefinitions definitions;
    definitions.Plagued = std::make_shared<PlaguedStatusContent>(catalogs, statusHost);
    definitions.PoisonResistance = std::make_shared<PoisonResistanceStatusContent>(catalogs);
    definitions.Status = std::make_shared<PoisonStatusContent>(
        catalogs, poison, PoisonConfig(kPoisonSeconds, kPoisonTickSeconds, kPoisonDamageType));
    definitions.SettlementEffectId =
        Register(catalogs, {.assetId = "GameplayEffect.Poison.SettleAndGrantArmor",
                            .logic = std::make_shared<PoisonSettlementGameplayEffectLogic>(poison)});
    // The ability copies the pointer in definitions.Status, so Status has to be set by now; an
    // ability registered earlier would keep a null pointer and fail at its first poisoned shot.
    definitions.AbilityId = RegisterWeapon<PoisonGunPassiveAbility>(
        catalogs, "GameplayAbility.Passive.PoisonGun", poison, definitions.Status);
    return definitions;
}

AbilityRuntimeId GameplayCatalogRegistration::RegisterManaGeneGameplayDefinitions(
    GameplayCatalogSet& catalogs) {
    return ManaGeneRuntimeService::RegisterManaGeneGameplayDefinitions(catalogs);
}

GameplayStatusCatalog GameplayStatusCatalogFactory::Register(
    GameplayCatalogSet& catalogs, GameplayStatusHostService& statusHost,
    const CombatAttributeSchema& attributes, const PoisonGameplayDefinitions& poisonDefinitions,
    ITimedSkillStatusHost& timedSkills, ProjectileStatusService& projectileStatuses) {
    GameplayStatusCatalog statuses;
    // Taken over and not registered again, so that both structs name the same effect.
    statuses.Plagued = poisonDefinitions.Plagued;
    RegisterUnitStatuses(statuses, catalogs, statusHost, attributes, timedSkills);
    RegisterShotEffects(statuses, catalogs, statusHost);
    // Built on both the poison and the freeze, hence after RegisterUnitStatuses has set Frozen.
    statuses.ColdVenom = std::make_shared<ColdVenomStatusContent>(catalogs, poisonDefinitions.Status,
                                                                  statuses.Frozen->Effect, statusHost);
    RegisterWeapons(statuses, catalogs, projectileStatuses);
    // Both skills put their rule into the session's ControlRules, which RegisterUnitStatuses has
    // made.
    statuses.FrostEyeControlRuleEffect =
        FrostEyeContent::RegisterEffect(catalogs, *statuses.ControlRules, "Skill.FrostEye");
    statuses.MineralSaltsControlRuleEffect =
        MineralSaltsContent::RegisterEffect(catalogs, *statuses.ControlRules, "Skill.MineralSalts");
    return statuses;
}

}  // namespace game
