#pragma once

#include "combat/ability_system/definitions/effect_types.h"
#include "combat/statuses/effects/status_hosts.h"
#include "combat/unit_state/contributions/contribution_handles.h"

namespace game {

class GameplayCatalogSet;

// Armor that a unit keeps after a fight, or gets when one starts or ends. Each is the sum of its sources'
// amounts; a source that applies again replaces its own.
class ArmorStatusContent final : public IArmorContributions {
public:
    ArmorStatusContent(GameplayCatalogSet& catalogs, IArmorStatusHost& host);

    GameplayEffectSpec CreateSpec(ArmorContributionKind kind, const GameplaySource& source,
                                  std::int32_t armor) const;
    GameplayEffectSpec CreateKeepArmorSpec(const GameplaySource& source, std::int32_t armor) const {
        return CreateSpec(ArmorContributionKind::Keep, source, armor);
    }
    GameplayEffectSpec CreateCombatStartSpec(const GameplaySource& source, std::int32_t armor) const {
        return CreateSpec(ArmorContributionKind::CombatStart, source, armor);
    }
    GameplayEffectSpec CreateCombatEndSpec(const GameplaySource& source, std::int32_t armor) const {
        return CreateSpec(ArmorContributionKind::CombatEnd, source, armor);
    }
    EffectRuntimeId ResolveDefinition(ArmorContributionKind kind) const;

    std::int64_t GetKeepArmor(const AbilitySystemComponent& owner) const;
    std::int32_t GetContribution(const AbilitySystemComponent& owner, ArmorContributionKind kind,
                                 const GameplaySource& source) const;
    // An invalid `expectedEffect` accepts any.
    bool RemoveContribution(AbilitySystemComponent& owner, ArmorContributionKind kind,
                            const GameplaySource& source, EffectHandle expectedEffect) override;
    // Lowers the unit's armor to what it keeps.
    void ClampAfterCombat(const AbilitySystemComponent& owner) const;

    EffectRuntimeId KeepArmor;
    EffectRuntimeId ArmorOnCombatStart;
    EffectRuntimeId ArmorOnCombatEnd;

private:
    IArmorStatusHost& host_;
};

}  // namespace game
