#pragma once

#include <memory>
#include <string>

#include "combat/ability_system/definitions/effect_types.h"
#include "combat/statuses/effects/status_hosts.h"

// The statuses that skills give: short buffs for towers, and rules for the whole run.
namespace game {

class AbilitySystemComponent;
class ControlRuleSchema;
class GameplayAbilitySet;
class GameplayCatalogSet;

// All of them exist during a fight only. Magnitudes are percentages of the base value. A further application
// adds its time, but for edible oil, which keeps its end.
struct TimedSkillStatusContent {
    TimedSkillStatusContent(GameplayCatalogSet& catalogs, GameplayAttributeId attack,
                            GameplayAttributeId attackSpeed, GameplayTagId combatPhase,
                            ITimedSkillStatusHost& host);

    GameplayEffectSpec CreateCoalAttackSpec(const GameplaySource& source, float duration,
                                            float magnitude) const {
        return CreateSpec(CoalAttack, source, duration, magnitude);
    }
    GameplayEffectSpec CreateCoalAttackSpeedSpec(const GameplaySource& source, float duration,
                                                 float magnitude) const {
        return CreateSpec(CoalAttackSpeed, source, duration, magnitude);
    }
    GameplayEffectSpec CreateGildedFireSpec(const GameplaySource& source, float duration,
                                            float magnitude) const {
        return CreateSpec(GildedFire, source, duration, magnitude);
    }
    GameplayEffectSpec CreateEdibleOilSpec(const GameplaySource& source, float duration,
                                           float magnitude) const {
        return CreateSpec(EdibleOil, source, duration, magnitude);
    }
    GameplayEffectSpec CreateRadarDamageSpec(const GameplaySource& source, float duration,
                                             float magnitude) const {
        return CreateSpec(RadarDamage, source, duration, magnitude);
    }
    GameplayEffectSpec CreateRadarTrackingSpec(const GameplaySource& source, float duration) const {
        return CreateSpec(RadarTracking, source, duration, 1);
    }
    GameplayEffectSpec CreatePuffSpikesSpec(const GameplaySource& source, float duration,
                                            std::int32_t stack) const;
    bool HasRadarTracking(const AbilitySystemComponent* target) const;

    EffectRuntimeId CoalAttack;
    EffectRuntimeId CoalAttackSpeed;
    EffectRuntimeId GildedFire;
    EffectRuntimeId EdibleOil;
    EffectRuntimeId RadarDamage;
    EffectRuntimeId RadarTracking;
    EffectRuntimeId PuffSpikes;

private:
    GameplayEffectSpec CreateSpec(EffectRuntimeId effect, const GameplaySource& source, float duration,
                                  float magnitude) const;
};

// While the player holds it, freezes last longer and the slows of shots are half as strong.
struct FrostEyeContent {
    static EffectRuntimeId RegisterEffect(GameplayCatalogSet& catalogs, const ControlRuleSchema& controlRules,
                                          const std::string& id);
    static std::shared_ptr<const GameplayAbilitySet> CreateGrant(std::string id, EffectRuntimeId contribution,
                                                                 float extraFrozenTime);
};

// While the player holds it, each wound stack adds more damage.
struct MineralSaltsContent {
    static EffectRuntimeId RegisterEffect(GameplayCatalogSet& catalogs, const ControlRuleSchema& controlRules,
                                          const std::string& id);
    static std::shared_ptr<const GameplayAbilitySet> CreateGrant(std::string id, EffectRuntimeId contribution,
                                                                 std::int32_t bonusDamagePerStack);
};

}  // namespace game
