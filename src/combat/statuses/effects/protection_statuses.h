#pragma once

#include <memory>

#include "combat/ability_system/definitions/effect_logic.h"
#include "combat/ability_system/events/event_router.h"
#include "combat/statuses/effects/status_hosts.h"

// The statuses by which a unit escapes damage.
namespace game {

class GameplayCatalogSet;

// A further application adds its time to what is left.
struct InvincibleStatusContent {
    InvincibleStatusContent(GameplayCatalogSet& catalogs, GameplayTagId damageImmunity,
                            IInvincibleStatusHost& host);

    GameplayEffectSpec CreateSpec(const GameplaySource& source, float duration) const;

    EffectRuntimeId Effect;
    GameplayTagId StateTag;
};

// Swallows whole hits, one charge each, and keeps every debuff away until the last charge is gone.
class MagicProtectionGameplayEffect final : public GameplayEffectLogic, public IGameplayEventReceiver {
public:
    MagicProtectionGameplayEffect(GameplayTagId debuffRoot, IMagicProtectionStatusHost& host,
                                  EffectRuntimeId definition)
        : debuffRoot_(debuffRoot), host_(host), definition_(definition) {}

    // True when a charge took the hit; `depleted` when it was the last.
    bool TryConsume(AbilitySystemComponent* owner, float incomingDamage, bool& depleted);

    using GameplayEffectLogic::CanApply;
    bool CanApply(const Context& context, const GameplayEffectSpec& spec) override;
    void OnAdded(const Context& context, const GameplayEffectSpec& spec) override;
    void OnRestored(const Context& context, const GameplayEffectSpec& spec) override;
    void OnMerged(const Context& context, const GameplayEffectSpec& spec, std::int32_t previous,
                  std::int32_t current) override;
    void ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) override;

private:
    void ChargeAndCleanse(const Context& context, const GameplayEffectSpec& spec);

    GameplayTagId debuffRoot_;
    IMagicProtectionStatusHost& host_;
    EffectRuntimeId definition_;
};

struct MagicProtectionStatusContent {
    MagicProtectionStatusContent(GameplayCatalogSet& catalogs, IMagicProtectionStatusHost& host);

    GameplayEffectSpec CreateSpec(const GameplaySource& source, std::int32_t protectionHits) const;

    EffectRuntimeId Effect;
    GameplayTagId StateTag;
    std::shared_ptr<MagicProtectionGameplayEffect> Logic;
};

// The chance that an enemy's attack does nothing: the sum over all providers, up to a limit.
struct DamageNegateStatusContent {
    static constexpr float MaximumChancePercent = 50;

    explicit DamageNegateStatusContent(GameplayCatalogSet& catalogs);

    GameplayEffectSpec CreateSpec(const GameplaySource& source, float chancePercent) const;
    float GetChancePercent(const AbilitySystemComponent* system) const;
    bool RemoveProvider(AbilitySystemComponent& system, std::int32_t providerId) const;

    GameplayAttributeId ChancePercent;
    EffectRuntimeId Effect;
};

}  // namespace game
