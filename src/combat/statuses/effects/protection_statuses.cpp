/*
 * Defines three statuses that protect a target in different ways. Invincibility grants tags for a
 * limited time and tells its host when it starts and stops. Magic protection counts hits in its
 * custom state, listens for damage being prepared, cancels one hit per charge and removes itself
 * with the last one. Damage negation has no logic of its own and only feeds a chance attribute
 * that callers read.
 */
#include "combat/statuses/effects/protection_statuses.h"

#include "combat/statuses/effects/status_parts.h"
#include "engine/base/format.h"
#include "engine/base/parse.h"

namespace game {

using namespace status_parts;

namespace {

// Only passes on and off to the host; the tags come from the definition and need no code here.
class InvincibleGameplayEffect final : public ProjectedEffectLogic {
public:
    explicit InvincibleGameplayEffect(IInvincibleStatusHost& host) : host_(host) {}

private:
    void SwitchOn(const Context& context, const GameplayEffectSpec&) override {
        host_.SetInvincibleActive(TargetOf(context), true);
    }
    void SwitchOff(const Context& context) override { host_.SetInvincibleActive(TargetOf(context), false); }

    IInvincibleStatusHost& host_;
};

struct MagicProtectionEffectState final : ICustomEffectState {
    std::int32_t RemainingHits = 0;

    void Reset() override { RemainingHits = 0; }
    std::string Capture(IGameplayPersistentEntityResolver&) const { return ToText(RemainingHits); }
    void Restore(const std::string& data, IGameplayPersistentEntityResolver&) {
        // The effect is removed as soon as the count reaches 0, so a saved count is at least 1 and
        // anything lower is refused as damaged data.
        if (!TryParseInt32(data, RemainingHits) || RemainingHits <= 0)
            ThrowArgument("魔力护罩存档中的剩余次数无效。", "data");
    }
};
using MagicProtectionEffectStateFactory = SavedStatePool<MagicProtectionEffectState>;

}  // namespace

InvincibleStatusContent::InvincibleStatusContent(GameplayCatalogSet& catalogs, GameplayTagId damageImmunity,
                                                 IInvincibleStatusHost& host) {
    StateTag = catalogs.tags.Register("State.Buff.Invincible");
    // The duration here is only the definition's own value; CreateSpec passes the wanted one with
    // each spec.
    Effect = Register(catalogs, {.assetId = "GE_Invincible",
                                 .durationType = DurationType::Duration,
                                 .duration = 1,
                                 .grantedTags = {StateTag, damageImmunity},
                                 .stacking = OneStack(DurationRefresh::Always),
                                 .logic = std::make_shared<InvincibleGameplayEffect>(host)});
}

GameplayEffectSpec InvincibleStatusContent::CreateSpec(const GameplaySource& source, float duration) const {
    if (!IsPositive(duration)) ThrowArgument("无敌持续时间必须为有限正数。");
    return MakeSpec(Effect, source, duration, 1, SpecFlags::AccumulateDurationOnRefresh);
}

bool MagicProtectionGameplayEffect::CanApply(const Context&, const GameplayEffectSpec& spec) {
    // The magnitude is the number of hits as a float. Below 1 there would be no charge to spend,
    // and the upper bound keeps the later conversion to an integer in range. NaN fails both
    // comparisons.
    return spec.magnitude >= 1 && spec.magnitude <= kMostStacksAsFloat;
}

void MagicProtectionGameplayEffect::ChargeAndCleanse(const Context& context, const GameplayEffectSpec& spec) {
    // The count is replaced, not added to: with 2 hits left, a new protection of 5 gives 5, and
    // one of 1 gives 1.
    StateOf<MagicProtectionEffectState>(context).RemainingHits = RoundToInt(spec.magnitude);
    // Debuffs that exist as effects go by their tag; the host then clears those it keeps itself.
    context.DispelEffectsWithTag(debuffRoot_);
    host_.CleanseMagicProtectionDebuffs(TargetOf(context));
}

void MagicProtectionGameplayEffect::OnAdded(const Context& context, const GameplayEffectSpec& spec) {
    ChargeAndCleanse(context, spec);
    context.RegisterEvent(GameplayEventType::DamagePreparing, 0, 0, this);
}

void MagicProtectionGameplayEffect::OnRestored(const Context& context, const GameplayEffectSpec&) {
    // Only the listener has to be set up again. The count comes from the saved state, and charging
    // or cleansing here would turn a load into a new application.
    context.RegisterEvent(GameplayEventType::DamagePreparing, 0, 0, this);
}

void MagicProtectionGameplayEffect::OnMerged(const Context& context, const GameplayEffectSpec& spec,
                                             std::int32_t, std::int32_t) {
    // The listener from OnAdded or OnRestored is still in place, so it is not registered a second
    // time.
    ChargeAndCleanse(context, spec);
}

void MagicProtectionGameplayEffect::ReceiveGameplayEvent(AbilitySystemComponent& owner,
                                                         GameplayEvent& event) {
    bool depleted = false;
    // The target is compared first, so that no charge is spent on a hit aimed at somebody else.
    // TryConsume changes the count, so it must run at most once per hit.
    if (event.target != owner.Owner() || !TryConsume(&owner, event.value, depleted)) return;
    event.value = 0;
    event.flags |= GameplayEventFlags::Rejected;
}

bool MagicProtectionGameplayEffect::TryConsume(AbilitySystemComponent* owner, float incomingDamage,
                                               bool& depleted) {
    depleted = false;
    // Hits of zero, negative or NaN damage cost no charge, and neither does a call without an
    // owner.
    if (!owner || !(incomingDamage > 0)) return false;
    const ActiveGameplayEffect* effect = owner->TryGetTargetEffect(definition_);
    auto* state = TryStateOf<MagicProtectionEffectState>(effect);
    if (!state || state->RemainingHits <= 0) return false;

    // Copied before the host is called, since the host may change the target's effects and the
    // pointer may then no longer hold.
    const EffectHandle handle = effect->handle;
    // Counted down before the notification, so that a nested call sees the new number. Going from
    // 2 to 1 is not depleted; going from 1 to 0 is, and that last charge still blocks its hit.
    depleted = --state->RemainingHits == 0;
    host_.NotifyMagicProtectionConsumed(owner->Owner(), depleted);
    if (depleted) owner->RemoveEffect(handle, RemovalReason::Consumed);
    return true;
}

MagicProtectionStatusContent::MagicProtectionStatusContent(GameplayCatalogSet& catalogs,
                                                           IMagicProtectionStatusHost& host) {
    const GameplayTagId debuffImmunity = catalogs.tags.Register("Immunity.Debuff");
    const GameplayTagId debuffRoot = catalogs.tags.Register(kDebuffRootTag);
    StateTag = catalogs.tags.Register("State.Buff.MagicProtection");
    // The logic needs the id of its own effect to find it on a target, but the effect is
    // registered only afterwards. The next free id is therefore taken in advance, and no other
    // effect may be registered between these two statements.
    Logic = std::make_shared<MagicProtectionGameplayEffect>(debuffRoot, host, NextEffectId(catalogs));
    Effect = Register(catalogs, {.assetId = "GE_ET_MagicProtection",
                                 .durationType = DurationType::Infinite,
                                 .effectTags = {StateTag},
                                 .grantedTags = {StateTag, debuffImmunity},
                                 .logic = Logic,
                                 .customStateFactory = std::make_shared<MagicProtectionEffectStateFactory>(
                                     "NewGAS.MagicProtection.State", 1, 128)});
}

GameplayEffectSpec MagicProtectionStatusContent::CreateSpec(const GameplaySource& source,
                                                            std::int32_t protectionHits) const {
    if (protectionHits < 1) ThrowOutOfRange("protectionHits", "魔力护罩次数必须为正数。");
    // The duration of -1 goes with the infinite duration type. Counts too large for the float are
    // not refused here but by CanApply.
    return MakeSpec(Effect, source, -1, static_cast<float>(protectionHits));
}

DamageNegateStatusContent::DamageNegateStatusContent(GameplayCatalogSet& catalogs) {
    ChancePercent = catalogs.attributes.Register(
        GameplayAttributeDefinition("Combat.EnemyAttackDamageNegateChancePercent", 0, MaximumChancePercent,
                                    false, -std::numeric_limits<float>::infinity(), false));
    // Each provider holds an effect of its own, so chances from several providers add up, for
    // example 10 and 15 to 25, and RemoveProvider can take one back without touching the rest.
    Effect = Register(catalogs, {.assetId = "GE_ChanceNegateEnemyAttackDamage",
                                 .durationType = DurationType::Infinite,
                                 .modifiers = {{ChancePercent, AttributeModifierOperation::FlatAdd, 1}},
                                 .stacking = OneStackPer(GameplayEffectStackingScope::Provider)});
}

GameplayEffectSpec DamageNegateStatusContent::CreateSpec(const GameplaySource& source,
                                                         float chancePercent) const {
    // Unlike the hit count above, 0 is accepted; it simply adds nothing.
    if (!IsNonNegative(chancePercent)) ThrowArgument("伤害抵消概率必须为有限非负数。", "chancePercent");
    return MakeSpec(Effect, source, -1, chancePercent);
}

float DamageNegateStatusContent::GetChancePercent(const AbilitySystemComponent* system) const {
    // A missing system counts as a chance of 0, so callers need no null check.
    return system ? system->Attributes().GetCurrentValue(ChancePercent) : 0;
}

bool DamageNegateStatusContent::RemoveProvider(AbilitySystemComponent& system,
                                               std::int32_t providerId) const {
    const ActiveGameplayEffect* effect = system.TryGetProviderEffect(Effect, providerId);
    // False if this provider has no such effect on the system, so a repeated removal does nothing.
    return effect && system.RemoveEffect(effect->handle, RemovalReason::SourceRemoved);
}

}  // namespace game
