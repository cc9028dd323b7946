/*
 * Registers the effect definitions of the timed skill statuses and of two rules that a player can
 * hold, and makes the specs and grants that apply them. The plain buffs are one attribute modifier
 * each, while radar tracking and puff spikes carry a logic object that turns something on in the
 * host and off again. The constructor fills the effect ids that the spec methods later read. For
 * the two rules, RegisterEffect comes first, and CreateGrant wraps the id it returned together
 * with a value in an ability set.
 */
#include "combat/statuses/effects/skill_statuses.h"

#include "combat/ability_system/abilities/ability_set.h"
#include "combat/statuses/effects/status_parts.h"
#include "combat/unit_state/schema/control_rule_schema.h"
#include "engine/base/format.h"
#include "engine/base/parse.h"

namespace game {

using namespace status_parts;

namespace {

// The base class calls SwitchOn on adding and restoring, and SwitchOff on removal and on both
// rollbacks. Both pass the same effect handle, so the host can match a removal to its start.
class RadarTrackingGameplayEffect final : public ProjectedEffectLogic {
public:
    explicit RadarTrackingGameplayEffect(ITimedSkillStatusHost& host) : host_(host) {}

    bool CanApply(const Context& context, const GameplayEffectSpec&) override {
        return host_.CanApplyRadarTracking(TargetOf(context));
    }

private:
    void SwitchOn(const Context& context, const GameplayEffectSpec&) override {
        host_.AddRadarTracking(TargetOf(context), context.effect);
    }
    void SwitchOff(const Context& context) override {
        host_.RemoveRadarTracking(TargetOf(context), context.effect);
    }

    ITimedSkillStatusHost& host_;
};

struct PuffSpikesEffectState final : ICustomEffectState {
    std::int32_t AppliedStack = 0;

    // The pool calls this when a state comes back, so the next effect to rent it doesn't inherit
    // the old count.
    void Reset() override { AppliedStack = 0; }
    std::string Capture(IGameplayPersistentEntityResolver&) const { return ToText(AppliedStack); }
    void Restore(const std::string& data, IGameplayPersistentEntityResolver&) {
        AppliedStack = ParseInt32(data);
    }
};
using PuffSpikesEffectStateFactory = SavedStatePool<PuffSpikesEffectState>;

// A further application only adds time: the stacks stay those of the first.
class PuffSpikesGameplayEffect final : public ProjectedEffectLogic {
public:
    explicit PuffSpikesGameplayEffect(ITimedSkillStatusHost& host) : host_(host) {}

    bool CanApply(const Context& context, const GameplayEffectSpec& spec) override {
        // Rounded the same way as in OnAdded, so the host judges the count that will be stored. A
        // magnitude of 0.3 rounds to 0 and is refused; 2.8 counts as 3.
        const std::int32_t stack = RoundToInt(spec.magnitude);
        return stack >= 1 && host_.CanApplyPuffSpikes(TargetOf(context), stack);
    }
    void OnAdded(const Context& context, const GameplayEffectSpec& spec) override {
        // Must come before SwitchOn, which takes the count from the state and not from the spec.
        // After a load the base class goes straight to SwitchOn, and the count is then the one
        // that Restore parsed.
        StateOf<PuffSpikesEffectState>(context).AppliedStack = RoundToInt(spec.magnitude);
        SwitchOn(context, spec);
    }

private:
    void SwitchOn(const Context& context, const GameplayEffectSpec&) override {
        host_.AddPuffSpikes(TargetOf(context), context.effect,
                            StateOf<PuffSpikesEffectState>(context).AppliedStack);
    }
    void SwitchOff(const Context& context) override {
        host_.RemovePuffSpikes(TargetOf(context), context.effect);
    }

    ITimedSkillStatusHost& host_;
};

class FrostEyeControlRuleEffectLogic final : public GameplayEffectLogic {
public:
    explicit FrostEyeControlRuleEffectLogic(GameplayAttributeId slowWeakening)
        : slowWeakening_(slowWeakening) {}

    // The effect's magnitude is the extra frozen time.
    float CalculateModifierMagnitude(const ActiveGameplayEffect& effect,
                                     const AttributeModifierDefinition& modifier, float) override {
        // One effect sets two attributes but has one magnitude, so one of them gets a constant.
        // With a magnitude of 1.5, slow weakening becomes 0.5 and the extra frozen time 1.5. The
        // modifier's own 1.0 plays no part here.
        return modifier.attribute == slowWeakening_ ? kSlowWeakening : effect.magnitude;
    }

private:
    static constexpr float kSlowWeakening = 0.5f;

    GameplayAttributeId slowWeakening_;
};

// Each grant has an effect of its own, which sets these attributes of the player.
GameplayEffectDefinitionBuilder Rule(std::string assetId,
                                     std::initializer_list<GameplayAttributeId> attributes) {
    GameplayEffectDefinitionBuilder rule{.assetId = std::move(assetId),
                                         .durationType = DurationType::Infinite};
    rule.stacking.scope = GameplayEffectStackingScope::Independent;
    for (const GameplayAttributeId attribute : attributes)
        rule.modifiers.emplace_back(attribute, AttributeModifierOperation::Override, 1.0f);
    return rule;
}

// The set holds no abilities, just one effect spec. It has an empty source, and its duration of −1
// leaves the definition's infinite one in force; the value travels as the magnitude.
std::shared_ptr<const GameplayAbilitySet> MakeRuleGrant(std::string id, EffectRuntimeId rule, float value) {
    return std::make_shared<GameplayAbilitySet>(std::move(id), std::vector<AbilitySetAbility>(),
                                                std::vector{MakeSpec(rule, {}, -1, value)});
}

}  // namespace

TimedSkillStatusContent::TimedSkillStatusContent(GameplayCatalogSet& catalogs, GameplayAttributeId attack,
                                                 GameplayAttributeId attackSpeed, GameplayTagId combatPhase,
                                                 ITimedSkillStatusHost& host) {
    // Checked before the first registration, so an invalid id throws while the catalog is still
    // untouched.
    if (!attack.IsValid() || !attackSpeed.IsValid() || !combatPhase.IsValid())
        ThrowArgument("限时技能状态缺少属性、战斗 Tag 或宿主。");
    // The duration of 1 is a default for specs that pass −1. CreateSpec refuses such a duration,
    // so the caller's own time counts for these statuses.
    const auto timed = [&](std::string assetId, DurationRefresh refresh = DurationRefresh::Always) {
        GameplayEffectDefinitionBuilder builder{.assetId = std::move(assetId),
                                                .durationType = DurationType::Duration,
                                                .duration = 1,
                                                .stacking = OneStack(refresh)};
        LimitToCombat(builder, combatPhase);
        return builder;
    };
    const auto registerBuff = [&](GameplayEffectDefinitionBuilder builder, GameplayAttributeId attribute) {
        // The factor turns percent into a fraction: a magnitude of 20 adds 0.2 of the base value.
        builder.modifiers = {{attribute, AttributeModifierOperation::BasePercentAdd, 0.01f}};
        return Register(catalogs, builder);
    };
    CoalAttack = registerBuff(timed("GameplayEffect.Skill.Coal.Attack"), attack);
    CoalAttackSpeed = registerBuff(timed("GameplayEffect.Skill.Coal.AttackSpeed"), attackSpeed);
    GildedFire = registerBuff(timed("GameplayEffect.SkillBond.GildedFire"), attack);
    // Never refreshing belongs together with the missing accumulate flag in CreateSpec; change
    // both or neither, or a further application will no longer leave the end where it was.
    EdibleOil = registerBuff(timed("GameplayEffect.Skill.EdibleOil", DurationRefresh::Never), attackSpeed);
    RadarDamage = registerBuff(timed("GameplayEffect.Skill.RadarDamage"), attack);

    auto tracking = timed("GameplayEffect.Skill.RadarTracking");
    tracking.logic = std::make_shared<RadarTrackingGameplayEffect>(host);
    RadarTracking = Register(catalogs, tracking);

    auto spikes = timed("GE_PuffSpikes");
    spikes.logic = std::make_shared<PuffSpikesGameplayEffect>(host);
    // StateOf casts without a check, so this factory must make the very state type that the logic
    // reads. The text is the id under which the state is saved.
    spikes.customStateFactory = std::make_shared<PuffSpikesEffectStateFactory>("Content.Skill.PuffSpikes");
    PuffSpikes = Register(catalogs, spikes);
}

GameplayEffectSpec TimedSkillStatusContent::CreateSpec(EffectRuntimeId effect, const GameplaySource& source,
                                                       float duration, float magnitude) const {
    // Zero, negative, infinite and NaN durations all throw. The magnitude need only be finite, so
    // zero and negative values pass.
    if (!IsPositive(duration) || !std::isfinite(magnitude)) ThrowArgument("限时技能状态的时长或数值无效。");
    // With the flag, 4 left and a further 6 make 10.
    return MakeSpec(effect, source, duration, magnitude,
                    effect == EdibleOil ? SpecFlags::None : SpecFlags::AccumulateDurationOnRefresh);
}

GameplayEffectSpec TimedSkillStatusContent::CreatePuffSpikesSpec(const GameplaySource& source, float duration,
                                                                 std::int32_t stack) const {
    // The same lower bound as in CanApply, but here a bad count throws instead of being refused
    // quietly. The count then travels as a float, which is exact up to 16777216.
    if (stack < 1) ThrowOutOfRange("stack");
    return CreateSpec(PuffSpikes, source, duration, static_cast<float>(stack));
}

bool TimedSkillStatusContent::HasRadarTracking(const AbilitySystemComponent* target) const {
    // A null target counts as not tracked.
    return target && target->TryGetTargetEffect(RadarTracking);
}

EffectRuntimeId FrostEyeContent::RegisterEffect(GameplayCatalogSet& catalogs,
                                                const ControlRuleSchema& controlRules,
                                                const std::string& id) {
    auto rule = Rule(id + ".ControlRules", {controlRules.SlowWeakening, controlRules.ExtraFrozenTime});
    // The logic needs the same attribute id that the rule lists, since comparing the two decides
    // which modifier gets the constant.
    rule.logic = std::make_shared<FrostEyeControlRuleEffectLogic>(controlRules.SlowWeakening);
    return Register(catalogs, rule);
}

std::shared_ptr<const GameplayAbilitySet> FrostEyeContent::CreateGrant(std::string id,
                                                                       EffectRuntimeId contribution,
                                                                       float extraFrozenTime) {
    // Zero is allowed: the grant then adds no frozen time but still weakens slows.
    if (!IsNonNegative(extraFrozenTime)) ThrowArgument("寒霜之眼的额外冰冻时间无效。");
    return MakeRuleGrant(std::move(id), contribution, extraFrozenTime);
}

EffectRuntimeId MineralSaltsContent::RegisterEffect(GameplayCatalogSet& catalogs,
                                                    const ControlRuleSchema& controlRules,
                                                    const std::string& id) {
    // A single attribute needs no logic of its own; the spec's magnitude carries the bonus.
    return Register(catalogs, Rule(id + ".WoundDamageRule", {controlRules.WoundDamageBonusPerStack}));
}

std::shared_ptr<const GameplayAbilitySet> MineralSaltsContent::CreateGrant(std::string id,
                                                                           EffectRuntimeId contribution,
                                                                           std::int32_t bonusDamagePerStack) {
    // Zero passes and gives a rule without a bonus.
    if (bonusDamagePerStack < 0) ThrowArgument("矿物盐每层加伤不能为负数。");
    return MakeRuleGrant(std::move(id), contribution, static_cast<float>(bonusDamagePerStack));
}

}  // namespace game
