#pragma once

#include "combat/ability_system/abilities/ability_set.h"
#include "combat/ability_system/values/service_set.h"

#include <memory>

namespace game {

class AbilitySystemComponent;
class ControlRuleSchema;
class GameplayAbilitySystemWorld;
struct GameplayStatusCatalog;

// The rules that skills set for the whole fight: weaker slows, longer freezes, deeper wounds. They lie on an
// ability system of their own, which is the world's source of global attributes.
class PlayerRuleService final : public IGameplayGlobalAttributeSource {
public:
    static std::shared_ptr<PlayerRuleService> Create(GameplayAbilitySystemWorld& world,
                                                     const GameplayStatusCatalog& definitions);
    PlayerRuleService(GameplayAbilitySystemWorld& world, const GameplayStatusCatalog& definitions);
    void Dispose();

    float GetCurrentValue(GameplayAttributeId attribute) override;
    // Seconds that every freeze lasts longer.
    float FrozenExtension() const;
    // 1 while nothing weakens slows.
    float SlowStrength() const;
    // What each stack of a wound adds beyond its usual damage.
    std::int32_t WoundDamageBonus() const;

    // A rule that is set replaces its earlier value.
    void SetFrostEye(float extraFrozenTime);
    void ClearFrostEye() { Clear(frostEye); }
    void SetMineralSalts(std::int32_t bonusDamagePerStack);
    void ClearMineralSalts() { Clear(mineralSalts); }

private:
    struct Grant {
        EffectRuntimeId effect;
        AbilitySetHandle handle;
        // Counts the clearings, by which a grant notices that a listener has overtaken it.
        std::int32_t revision = 0;
    };

    void Set(Grant& grant, std::shared_ptr<const GameplayAbilitySet> rule);
    void Clear(Grant& grant);
    float Read(GameplayAttributeId attribute) const;

    GameplayAbilitySystemWorld& world;
    std::shared_ptr<AbilitySystemComponent> player;
    std::shared_ptr<const ControlRuleSchema> controlRules_;
    Grant frostEye, mineralSalts;
    bool disposed = false;
};

}  // namespace game
