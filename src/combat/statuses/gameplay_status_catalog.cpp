#include "combat/statuses/gameplay_status_catalog.h"

#include <functional>

#include "combat/ability_system/definitions/ability.h"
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

constexpr float kPoisonSeconds = 2;
constexpr float kPoisonTickSeconds = 0.2f;
constexpr std::int32_t kPoisonDamageType = 2;

// A placeholder is never applied as it is.
class ResolverOnlyGameplayEffect final : public GameplayEffectLogic {
public:
    bool CanApply(AbilitySystemComponent&, const GameplayEffectSpec&) override { return false; }
};

// Its stack delta is the number of settled stacks that earn armor, its level the armor that they earn.
class PoisonSettlementGameplayEffectLogic final : public GameplayEffectLogic {
public:
    explicit PoisonSettlementGameplayEffectLogic(PoisonGameplayService& service) : service_(service) {}

    void OnInstant(const Context& context, const GameplayEffectSpec& spec) override {
        service_.SettlePoisonAndGrantArmor(TargetOf(context), spec.source.entity, spec.stackDelta,
                                           spec.level);
    }

private:
    PoisonGameplayService& service_;
};

// Makes fire, or ice, hurt an enemy more. A further application only renews the time.
class ElementalDamageTakenGameplayEffect final : public ProjectedEffectLogic {
public:
    ElementalDamageTakenGameplayEffect(GameplayStatusHostService& host, bool isFire)
        : host_(host), isFire_(isFire) {}

    bool CanApply(const Context& context, const GameplayEffectSpec& spec) override {
        const EntityHandle target = TargetOf(context);
        return spec.magnitude > 0 &&
               (isFire_ ? host_.CanApplyFireDamageTaken(target) : host_.CanApplyIceDamageTaken(target));
    }

private:
    void SwitchOn(const Context& context, const GameplayEffectSpec& spec) override {
        if (isFire_)
            host_.AddFireDamageTaken(TargetOf(context), context.effect, spec.magnitude);
        else
            host_.AddIceDamageTaken(TargetOf(context), context.effect, spec.magnitude);
    }
    void SwitchOff(const Context& context) override {
        if (isFire_)
            host_.RemoveFireDamageTaken(TargetOf(context), context.effect);
        else
            host_.RemoveIceDamageTaken(TargetOf(context), context.effect);
    }

    GameplayStatusHostService& host_;
    bool isFire_;
};

// A tower's weapon: it adds something to each shot that the tower builds.
class WeaponPassiveAbility final : public GameplayEventAbility {
public:
    using Append = std::function<void(GameplayEvent&, EntityHandle)>;

    explicit WeaponPassiveAbility(Append append)
        : GameplayEventAbility(GameplayEventType::ProjectileBuilding), append_(std::move(append)) {}

    void ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) override {
        if (event.type == GameplayEventType::ProjectileBuilding) append_(event, owner.Owner());
    }

private:
    Append append_;
};

AbilityRuntimeId RegisterWeapon(GameplayCatalogSet& catalogs, std::string assetId,
                                WeaponPassiveAbility::Append append) {
    const GameplayAbilityDefinitionBuilder builder{
        .assetId = std::move(assetId),
        .executionPolicy = GameplayAbilityExecutionPolicy::Passive,
        .logic = std::make_shared<WeaponPassiveAbility>(std::move(append))};
    return catalogs.abilities.Register(builder.Build());
}

void RegisterUnitStatuses(GameplayStatusCatalog& statuses, GameplayCatalogSet& catalogs,
                          GameplayStatusHostService& host, const CombatAttributeSchema& attributes,
                          ITimedSkillStatusHost& timedSkills) {
    const GameplayTagId debuffImmunity = statuses.DebuffImmunityTag = attributes.DebuffImmunity;
    const GameplayTagId combatPhase = statuses.CombatPhaseTag = attributes.CombatPhase;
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

void RegisterShotEffects(GameplayStatusCatalog& statuses, GameplayCatalogSet& catalogs,
                         GameplayStatusHostService& host) {
    const auto refusing = std::make_shared<ResolverOnlyGameplayEffect>();
    const auto placeholder = [&](std::string assetId) {
        return Register(catalogs, {.assetId = std::move(assetId), .logic = refusing});
    };
    const auto damageTaken = [&](std::string assetId, bool isFire) {
        return Register(catalogs,
                        {.assetId = std::move(assetId),
                         .durationType = DurationType::Duration,
                         .duration = 1,
                         .stacking = OneStack(DurationRefresh::Always),
                         .logic = std::make_shared<ElementalDamageTakenGameplayEffect>(host, isFire)});
    };
    statuses.ConditionalPoisonEffectId = placeholder("GameplayEffect.Projectile.ConditionalPoison");
    statuses.AcidPoisonEffectId = placeholder("GameplayEffect.Projectile.AcidPoison");
    statuses.FireDamageTakenEffectId = damageTaken("GameplayEffect.Debuff.FireDamageTaken", true);
    statuses.IceDamageTakenEffectId = damageTaken("GameplayEffect.Debuff.IceDamageTaken", false);
    statuses.ChancePoisonEffectId = placeholder("GameplayEffect.Projectile.ChancePoison");
    statuses.FrozenOnSlowDownEffectId = placeholder("GameplayEffect.Projectile.FrozenOnSlowDown");
    statuses.FrozenOnCriticalHitEffectId = placeholder("GameplayEffect.Projectile.FrozenOnCriticalHit");
    statuses.FrozenOnPoisonEffectId = placeholder("GameplayEffect.Projectile.FrozenOnPoison");
}

void RegisterWeapons(GameplayStatusCatalog& statuses, GameplayCatalogSet& catalogs,
                     ProjectileStatusService& shots) {
    const auto weapon = [&](std::string assetId, auto append) {
        return RegisterWeapon(catalogs, std::move(assetId), std::bind_front(append, &shots));
    };
    using Service = ProjectileStatusService;
    statuses.PlagueGunAbilityId =
        weapon("GameplayAbility.Passive.PlagueGun", &Service::AppendPlagueGunConfiguration);
    statuses.AcidPoolWeaponAbilityId =
        weapon("GameplayAbility.Passive.AcidPoolWeapon", &Service::AppendAcidPoolConfiguration);
    statuses.LavaPoolWeaponAbilityId =
        weapon("GameplayAbility.Passive.LavaPoolWeapon", &Service::AppendLavaPoolConfiguration);
    statuses.ProjectileStatusAbilityId =
        weapon("GameplayAbility.Passive.ProjectileStatus", &Service::AppendConfiguration);
}

}  // namespace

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
    definitions.AbilityId =
        RegisterWeapon(catalogs, "GameplayAbility.Passive.PoisonGun",
                       [&poison, content = definitions.Status](GameplayEvent& event, EntityHandle tower) {
                           const std::int32_t stacks = poison.GetPoisonGunStack(tower);
                           if (stacks < 1) return;
                           ProjectileStatusSpecRules::AppendSpec(
                               event.projectileEffects,
                               content->CreateSpec({tower, poison.GetSourceTypeId(tower), 0}, stacks,
                                                   PoisonGameplayService::ExtendDuration(kPoisonSeconds), 1,
                                                   SpecFlags::PeriodicDamage | SpecFlags::FromProjectile));
                       });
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
    statuses.Plagued = poisonDefinitions.Plagued;
    RegisterUnitStatuses(statuses, catalogs, statusHost, attributes, timedSkills);
    RegisterShotEffects(statuses, catalogs, statusHost);
    statuses.ColdVenom = std::make_shared<ColdVenomStatusContent>(catalogs, poisonDefinitions.Status,
                                                                  statuses.Frozen->Effect, statusHost);
    RegisterWeapons(statuses, catalogs, projectileStatuses);
    statuses.FrostEyeControlRuleEffect =
        FrostEyeContent::RegisterEffect(catalogs, *statuses.ControlRules, "Skill.FrostEye");
    statuses.MineralSaltsControlRuleEffect =
        MineralSaltsContent::RegisterEffect(catalogs, *statuses.ControlRules, "Skill.MineralSalts");
    return statuses;
}

}  // namespace game
