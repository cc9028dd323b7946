/*
 * Registers three statuses and builds the specs that apply them. Two of them act through the host:
 * their logic asks it first whether the target may be affected, sets the change when the effect
 * switches on and takes it back when it switches off. The mana lock has no logic at all; its
 * granted tag is the whole status, and BlocksManaGain reads it. The constructor fills in the ids
 * and tags on which the other methods rely.
 */
#include "combat/statuses/effects/item_disruption_statuses.h"

#include "combat/statuses/effects/status_parts.h"

namespace game {

using namespace status_parts;

namespace {

// NaN fails both comparisons, so it is refused along with values outside the range; 0 and 1
// themselves are allowed.
bool IsChance(float value) {
    return value >= 0 && value <= 1;
}

class DisabledItemGameplayEffect final : public ProjectedEffectLogic {
public:
    explicit DisabledItemGameplayEffect(IItemDisruptionStatusHost& host) : host_(host) {}

    bool CanApply(const Context& context, const GameplayEffectSpec&) override {
        return host_.CanDisableAutomaticAttacks(TargetOf(context));
    }

private:
    void SwitchOn(const Context& context, const GameplayEffectSpec&) override {
        host_.SetAutomaticAttacksDisabled(TargetOf(context), true);
    }
    void SwitchOff(const Context& context) override {
        host_.SetAutomaticAttacksDisabled(TargetOf(context), false);
    }

    IItemDisruptionStatusHost& host_;
};

class CripplingGameplayEffect final : public ProjectedEffectLogic {
public:
    explicit CripplingGameplayEffect(IItemDisruptionStatusHost& host) : host_(host) {}

    // The chance is checked here as well as in CreateCripplingSpec, because a spec can also be
    // built without that method.
    bool CanApply(const Context& context, const GameplayEffectSpec& spec) override {
        return IsChance(spec.magnitude) && host_.CanApplyCrippling(TargetOf(context));
    }
    // Hands the host the chance of the spec passed in, without comparing it with the one set
    // before.
    void OnMerged(const Context& context, const GameplayEffectSpec& spec, std::int32_t,
                  std::int32_t) override {
        SwitchOn(context, spec);
    }

private:
    void SwitchOn(const Context& context, const GameplayEffectSpec& spec) override {
        host_.SetCripplingChance(TargetOf(context), spec.magnitude);
    }
    void SwitchOff(const Context& context) override { host_.RemoveCrippling(TargetOf(context)); }

    IItemDisruptionStatusHost& host_;
};

// The common ground of all three statuses. The duration of 1 belongs to the definition only, as
// timed specs bring their own. A null logic leaves an effect that works by its tag alone.
GameplayEffectDefinitionBuilder Disruption(std::string assetId, GameplayTagId tag,
                                           std::shared_ptr<GameplayEffectLogic> logic) {
    return {.assetId = std::move(assetId),
            .durationType = DurationType::Duration,
            .duration = 1,
            .effectTags = {tag},
            .grantedTags = {tag},
            .stacking = OneStack(DurationRefresh::Always),
            .logic = std::move(logic)};
}

GameplayEffectSpec MakeTimedSpec(EffectRuntimeId effect, const GameplaySource& source, float duration) {
    if (!IsPositive(duration)) ThrowArgument("物品干扰状态时长必须为有限正数。", "duration");
    return MakeSpec(effect, source, duration);
}

}  // namespace

ItemDisruptionStatusContent::ItemDisruptionStatusContent(GameplayCatalogSet& catalogs,
                                                         GameplayTagId combatPhase,
                                                         IItemDisruptionStatusHost& host) {
    // Crippling has no timer to end it, so it can't do without a valid phase tag.
    if (!combatPhase.IsValid()) ThrowArgument("物品干扰状态缺少战斗 Tag 或宿主。");
    ManaGainLockTag = catalogs.tags.Register("State.Item.ManaGainLocked");
    DisabledItemTag = catalogs.tags.Register("State.Item.AutomaticAttackDisabled");
    const GameplayTagId cripplingTag = catalogs.tags.Register("State.Item.Crippling");

    ManaGainLock = Register(catalogs, Disruption("GE_EnemyManaGainLock", ManaGainLockTag, nullptr));
    DisabledItem = Register(catalogs, Disruption("GE_EnemyDisabledItem", DisabledItemTag,
                                                 std::make_shared<DisabledItemGameplayEffect>(host)));
    auto crippling =
        Disruption("GE_CripplingDebuff", cripplingTag, std::make_shared<CripplingGameplayEffect>(host));
    // These changes must come before Register, which takes the finished builder.
    crippling.durationType = DurationType::Infinite;
    LimitToCombat(crippling, combatPhase);
    Crippling = Register(catalogs, crippling);
}

GameplayEffectSpec ItemDisruptionStatusContent::CreateManaGainLockSpec(const GameplaySource& source,
                                                                       float duration) const {
    return MakeTimedSpec(ManaGainLock, source, duration);
}

GameplayEffectSpec ItemDisruptionStatusContent::CreateDisabledItemSpec(const GameplaySource& source,
                                                                       float duration) const {
    return MakeTimedSpec(DisabledItem, source, duration);
}

GameplayEffectSpec ItemDisruptionStatusContent::CreateCripplingSpec(const GameplaySource& source,
                                                                    float blockChance) const {
    if (!IsChance(blockChance)) ThrowOutOfRange("blockChance");
    // The chance travels as the magnitude, where CanApply and SwitchOn read it; −1 fills the
    // duration slot of an infinite effect.
    return MakeSpec(Crippling, source, -1, blockChance);
}

// A null target counts as not blocked.
bool ItemDisruptionStatusContent::BlocksManaGain(const AbilitySystemComponent* target) const {
    return target && target->Tags().HasTag(ManaGainLockTag);
}

}  // namespace game
