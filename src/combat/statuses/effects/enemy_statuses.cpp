/*
 * Registers the effects by which enemies gain immunities, regenerate, hit harder or dash, along
 * with the marker for acid on the ground. Each content struct registers its definitions in its
 * constructor and keeps the ids that come back; its Create methods check their arguments and build
 * specs from those ids. Once a spec is applied, the logic object in the definition acts on the
 * target through a host or a command. Level and magnitude are what the two halves share, so a
 * Create method and its logic class must read them in the same way.
 */
#include "combat/statuses/effects/enemy_statuses.h"

#include <algorithm>
#include <array>

#include "combat/statuses/effects/status_parts.h"

namespace game {

using namespace status_parts;

namespace {

// Turns percentages into fractions, both for the regeneration pulse and for attack buffs of the
// TotalPercent kind.
constexpr float kPercent = 0.01f;
// By EnemyAttackBonusKind, which an attack buff carries as its level.
constexpr std::array kAttackOperations = {AttributeModifierOperation::BaseValueAdd,
                                          AttributeModifierOperation::FlatAdd,
                                          AttributeModifierOperation::TotalPercentAdd};

// Guards the use of a level as an index into kAttackOperations. std::ssize is signed, so a level
// of -1 fails the test instead of turning into a huge unsigned number. Levels 0, 1 and 2 pass.
bool IsAttackBonusKind(std::int32_t level) {
    return level >= 0 && level < std::ssize(kAttackOperations);
}

// Serves both the timed debuff immunity and the rider charge. They differ in blocksForcedMovement:
// only with it set does the host hear about forced movement.
class DebuffImmunityGameplayEffect final : public ProjectedEffectLogic {
public:
    DebuffImmunityGameplayEffect(GameplayTagId debuffRoot, IControlImmunityStatusHost& host,
                                 bool blocksForcedMovement)
        : debuffRoot_(debuffRoot), host_(host), blocksForcedMovement_(blocksForcedMovement) {}

    // This replaces the base class's hook, so it has to call SwitchOn itself. The immunity is
    // switched on first and the debuffs that are already there go afterwards.
    void OnAdded(const Context& context, const GameplayEffectSpec& spec) override {
        SwitchOn(context, spec);
        Cleanse(context);
    }
    // A repeated application finds the switch already on, so it only clears debuffs again.
    void OnMerged(const Context& context, const GameplayEffectSpec&, std::int32_t, std::int32_t) override {
        Cleanse(context);
    }

private:
    // Debuffs live in two places: as effects with the debuff tag, and as statuses that the host
    // keeps itself. Leaving out either call would let that half outlast the immunity.
    void Cleanse(const Context& context) {
        context.DispelEffectsWithTag(debuffRoot_);
        host_.CleanseDebuffStatuses(TargetOf(context));
    }
    void SwitchOn(const Context& context, const GameplayEffectSpec&) override {
        if (blocksForcedMovement_) host_.SetForcedMovementImmunityActive(TargetOf(context), true);
    }
    // Must mirror SwitchOn, with the same condition, so that a plain debuff immunity that ends
    // leaves the host's forced movement switch alone.
    void SwitchOff(const Context& context) override {
        if (blocksForcedMovement_) host_.SetForcedMovementImmunityActive(TargetOf(context), false);
    }

    GameplayTagId debuffRoot_;
    IControlImmunityStatusHost& host_;
    bool blocksForcedMovement_;
};

// Uses its own host switch, apart from the forced movement switch of the rider charge, and leaves
// existing debuffs in place.
class KnockbackImmunityGameplayEffect final : public ProjectedEffectLogic {
public:
    explicit KnockbackImmunityGameplayEffect(IControlImmunityStatusHost& host) : host_(host) {}

private:
    void SwitchOn(const Context& context, const GameplayEffectSpec&) override {
        host_.SetKnockbackImmunityActive(TargetOf(context), true);
    }
    void SwitchOff(const Context& context) override {
        host_.SetKnockbackImmunityActive(TargetOf(context), false);
    }

    IControlImmunityStatusHost& host_;
};

// The effect has a modifier of each kind; only the one that its level names counts.
class EnemyAttackBuffEffect final : public GameplayEffectLogic {
public:
    // Zero and negative magnitudes pass, so the same effect can also lower attack; only NaN and
    // infinity are turned away.
    bool CanApply(const Context&, const GameplayEffectSpec& spec) override {
        return IsAttackBonusKind(spec.level) && std::isfinite(spec.magnitude);
    }
    // Runs for one modifier at a time. At level 1 the FlatAdd modifier keeps its magnitude while
    // BaseValueAdd and TotalPercentAdd give 0, so a single definition covers three kinds of bonus.
    float CalculateModifierMagnitude(const ActiveGameplayEffect& effect,
                                     const AttributeModifierDefinition& modifier,
                                     float scaledMagnitude) override {
        // CanApply looked at the spec, but this level comes from the active effect and indexes the
        // array next, so it is checked again.
        if (!IsAttackBonusKind(effect.level)) ThrowInvalidOperation("敌人攻击 Buff 的操作无效。");
        const auto chosen = kAttackOperations[static_cast<std::size_t>(effect.level)];
        return modifier.operation == chosen ? scaledMagnitude : 0;
    }
};

// Level 1 heals a percentage of maximum health, level 0 an amount.
class EnemyRegenerationPulseEffect final : public GameplayEffectLogic {
public:
    explicit EnemyRegenerationPulseEffect(IEnemyStatusHost& host) : host_(host) {}

    bool CanApply(const Context&, const GameplayEffectSpec& spec) override {
        return IsPositive(spec.magnitude) && (spec.level == 0 || spec.level == 1);
    }
    // Rounds up and heals at least 1. With 1230 maximum health, a level 1 pulse of 2 gives 24.6
    // and heals 25; a level 0 pulse of 0.3 heals 1. The upper clamp bounds very large results.
    void OnInstant(const Context& context, const GameplayEffectSpec& spec) override {
        const auto maximum = static_cast<float>(host_.GetMaximumHealth(TargetOf(context)));
        const float raw = spec.level == 1 ? spec.magnitude * maximum * kPercent : spec.magnitude;
        context.Commands().SubmitHealing(spec.source.entity, TargetOf(context),
                                         std::clamp(std::ceil(raw), 1.0f, kMostStacksAsFloat));
    }

private:
    IEnemyStatusHost& host_;
};

// Hands the bonus to the host in addition to the move speed modifier in the definition, so the two
// have to stay in step when the effect is applied again.
class HeatPowerSpeedBoostEffect final : public ProjectedEffectLogic {
public:
    explicit HeatPowerSpeedBoostEffect(IHeatPowerStatusHost& host) : host_(host) {}

    bool CanApply(const Context&, const GameplayEffectSpec& spec) override {
        return IsNonNegative(spec.magnitude);
    }
    // A merge can change the magnitude, so the host is given the new value at once; otherwise it
    // would go on with the earlier bonus.
    void OnMerged(const Context& context, const GameplayEffectSpec& spec, std::int32_t,
                  std::int32_t) override {
        SwitchOn(context, spec);
    }

private:
    void SwitchOn(const Context& context, const GameplayEffectSpec&) override {
        // The bonus is read from the active effect and not from the spec, so the host gets the
        // value that the effect really holds after a merge.
        const ActiveGameplayEffect* effect = ActiveOf(context);
        if (!effect) ThrowInvalidOperation("热动力加速缺少活动效果状态。");
        host_.ApplyHeatPowerBoost(TargetOf(context), effect->magnitude);
    }
    void SwitchOff(const Context& context) override { host_.RemoveHeatPowerBoost(TargetOf(context)); }

    IHeatPowerStatusHost& host_;
};

// Lasts as long as its latest application says.
GameplayEffectDefinitionBuilder Timed(std::string assetId, std::vector<GameplayTagId> grantedTags,
                                      std::shared_ptr<GameplayEffectLogic> logic) {
    // The duration of 1 is just a starting value, since the Create methods for timed effects pass
    // their own. There is one stack, and a further application refreshes its time. The logic may
    // be null for an effect that matters only by its presence.
    return {.assetId = std::move(assetId),
            .durationType = DurationType::Duration,
            .duration = 1,
            .grantedTags = std::move(grantedTags),
            .stacking = OneStack(DurationRefresh::Always),
            .logic = std::move(logic)};
}

// Shared by the two timed immunities. The check keeps out a negative duration, which would
// otherwise mean one without end.
GameplayEffectSpec MakeImmunitySpec(EffectRuntimeId effect, const GameplaySource& source, float duration) {
    if (!IsPositive(duration)) ThrowArgument("免疫持续时间必须为有限正数。");
    return MakeSpec(effect, source, duration);
}

}  // namespace

// Both tags are checked before anything is registered, so a bad argument leaves the catalogs
// untouched.
ControlImmunityStatusContent::ControlImmunityStatusContent(GameplayCatalogSet& catalogs,
                                                           GameplayTagId debuffImmunity,
                                                           GameplayTagId forcedMovementImmunity,
                                                           IControlImmunityStatusHost& host) {
    if (!debuffImmunity.IsValid() || !forcedMovementImmunity.IsValid())
        ThrowArgument("控制免疫必须引用有效的语义 Tag。");
    const GameplayTagId debuffRoot = catalogs.tags.Register(kDebuffRootTag);
    DebuffImmunity =
        Register(catalogs, Timed("GE_ES_DebuffImmune", {debuffImmunity},
                                 std::make_shared<DebuffImmunityGameplayEffect>(debuffRoot, host, false)));
    // The charge grants both immunity tags and passes true, so tag queries and the host agree that
    // forced movement is blocked.
    auto charge = Timed("GE_ES_DebuffImmune_RiderCharge", {debuffImmunity, forcedMovementImmunity},
                        std::make_shared<DebuffImmunityGameplayEffect>(debuffRoot, host, true));
    // Overrides what Timed set. CreateRiderChargeImmunitySpec therefore passes no duration, and
    // whoever applies the effect has to remove it.
    charge.durationType = DurationType::Infinite;
    RiderChargeImmunity = Register(catalogs, charge);
    KnockbackImmunity = Register(catalogs, Timed("GE_ES_KnockbackImmune", {forcedMovementImmunity},
                                                 std::make_shared<KnockbackImmunityGameplayEffect>(host)));
}

GameplayEffectSpec ControlImmunityStatusContent::CreateDebuffImmunitySpec(const GameplaySource& source,
                                                                          float duration) const {
    return MakeImmunitySpec(DebuffImmunity, source, duration);
}

GameplayEffectSpec ControlImmunityStatusContent::CreateKnockbackImmunitySpec(const GameplaySource& source,
                                                                             float duration) const {
    return MakeImmunitySpec(KnockbackImmunity, source, duration);
}

GameplayEffectSpec ControlImmunityStatusContent::CreateRiderChargeImmunitySpec(
    const GameplaySource& source) const {
    return MakeSpec(RiderChargeImmunity, source);
}

// The acid marker has no logic of its own: other effects look for its tag or its id. The tag is
// both granted to the target and set on the effect itself, and debuff immunity blocks the
// application.
EnemyStatusContent::EnemyStatusContent(GameplayCatalogSet& catalogs, IEnemyStatusHost& host,
                                       GameplayAttributeId attack, GameplayTagId debuffImmunity) {
    if (!debuffImmunity.IsValid()) ThrowArgument("敌人状态必须引用有效的负面免疫 Tag。");
    AcidGroundedTag = catalogs.tags.Register("State.Debuff.AcidGrounded");
    auto grounded = Timed("GE_ES_AcidGrounded", {AcidGroundedTag}, nullptr);
    grounded.effectTags = {AcidGroundedTag};
    grounded.blockedByTags = AnyOf({debuffImmunity});
    AcidGrounded = Register(catalogs, grounded);

    RegenerationPulse = Register(catalogs, {.assetId = "GE_ES_RegenPulse",
                                            .logic = std::make_shared<EnemyRegenerationPulseEffect>(host)});

    auto buff = Timed("GE_ES_AttackBuff", {}, std::make_shared<EnemyAttackBuffEffect>());
    // Adds one modifier for each operation, all on the same attribute. EnemyAttackBuffEffect
    // zeroes the ones that the level does not name, so without that logic a buff would count three
    // times.
    for (const auto operation : kAttackOperations) buff.modifiers.emplace_back(attack, operation, 1.0f);
    AttackBuff = Register(catalogs, buff);
}

GameplayEffectSpec EnemyStatusContent::CreateAcidGroundedSpec(const GameplaySource& source, float duration,
                                                              SpecFlags flags) const {
    if (!IsPositive(duration)) ThrowArgument("酸液覆盖持续时间必须为有限正数。");
    return MakeSpec(AcidGrounded, source, duration, 1, flags);
}

// The amount keeps its unit and the level tells the logic how to read it: 5 with
// maximumHealthPercent set is level 1 and heals 5 % of maximum health; without it, 5 points.
GameplayEffectSpec EnemyStatusContent::CreateRegenerationPulseSpec(const GameplaySource& source, float amount,
                                                                   bool maximumHealthPercent) const {
    if (!IsPositive(amount)) ThrowArgument("敌人恢复量必须为有限正数。");
    GameplayEffectSpec spec = MakeSpec(RegenerationPulse, source, -1, amount);
    spec.level = maximumHealthPercent ? 1 : 0;
    return spec;
}

// The kind travels as the level, so the enum's order must match kAttackOperations. For
// TotalPercent a value of 20 becomes a magnitude of 0.2; the other two kinds keep the value as
// given.
GameplayEffectSpec EnemyStatusContent::CreateAttackBuffSpec(const GameplaySource& source, float value,
                                                            EnemyAttackBonusKind kind, float duration) const {
    const auto level = static_cast<std::int32_t>(kind);
    if (!IsAttackBonusKind(level) || !std::isfinite(value) || !IsPositive(duration))
        ThrowArgument("敌人攻击 Buff 的贡献通道、数值或持续时间无效。");
    GameplayEffectSpec spec = MakeSpec(AttackBuff, source, duration,
                                       kind == EnemyAttackBonusKind::TotalPercent ? value * kPercent : value);
    spec.level = level;
    return spec;
}

HeatPowerStatusContent::HeatPowerStatusContent(GameplayCatalogSet& catalogs, GameplayAttributeId moveSpeed,
                                               IHeatPowerStatusHost& host) {
    auto boost = Timed("GE_ES_HeatPowerSpeedBoost", {}, std::make_shared<HeatPowerSpeedBoostEffect>(host));
    // The factor of 1 lets the spec's magnitude stand for the flat speed bonus itself.
    boost.modifiers = {{moveSpeed, AttributeModifierOperation::FlatAdd, 1}};
    SpeedBoost = Register(catalogs, boost);
}

// A bonus of 0 is accepted, as it is in the logic's CanApply; the duration must be above 0.
GameplayEffectSpec HeatPowerStatusContent::CreateSpec(const GameplaySource& source, float bonusSpeed,
                                                      float duration) const {
    if (bonusSpeed < 0 || std::isinf(bonusSpeed) || !IsPositive(duration))
        ThrowArgument("热动力加速值必须非负，持续时间必须为有限正数。");
    return MakeSpec(SpeedBoost, source, duration, bonusSpeed);
}

}  // namespace game
