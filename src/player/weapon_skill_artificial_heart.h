/*
 * Declares a weapon skill that turns each recovery of a basement tower into a damage bonus with an
 * end time, dropped when that time passes or the level leaves combat.
 */
#pragma once

#include "player/princess_weapon_bonus.h"
#include "player/weapon_skill_runtime.h"

namespace game {

class TowerBase;
enum class LevelState : std::int32_t;

// Lets repairs reach the dragon, and makes the princess stronger for a while after each of them.
class WeaponSkill_ArtificialHeart final : public WeaponSkillRuntime {
public:
    static constexpr std::string_view WeaponAttackSourceKey = "WeaponSkill.ArtificialHeart.WeaponAttack";

    static bool CanTreatBasement();

    WeaponSkill_ArtificialHeart(WeaponSkillDataSO& data, std::int32_t level);
    void LogicUpdate() override;
    void Cleanup() override;

private:
    void RefreshBasementSubscriptions();
    void Recalculate();
    void OnBasementRecovered(std::int32_t amount);
    void OnLevelStateChanged(LevelState state);
    void OnTowerDead(TowerBase* tower);

    float bonusDuration_;
    float damageBonusPercent_;
    // Measured on the level clock; 0 means that no bonus is pending.
    double bonusEndTime_ = 0;
    std::vector<Ref<TowerBase>> basementTowers_;
    PrincessWeaponBonus bonus_{"WeaponSkill.ArtificialHeart.Attack", WeaponAttackSourceKey};
    // Turns false in the first Cleanup, so a second one can't lower the shared count again.
    bool isSubscribed_ = true;
};

}  // namespace game
