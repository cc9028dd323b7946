#pragma once

#include "player/weapon_skill_runtime.h"
#include "skills/skill_interfaces.h"

namespace game {

class GridUnit;
enum class LevelState : std::int32_t;

// Lets the player move obstacles and the dragon a few times in each round.
class WeaponSkill_Jack final : public WeaponSkillRuntime, public ICheckpointSkillProgress {
public:
    static constexpr std::string_view CheckpointKey = "WeaponSkill_JackMoveTimes";

    // A run that is being continued passes through the shop without getting its moves back.
    static bool ShouldResetMoveTimes(LevelState state, bool restoring);

    WeaponSkill_Jack(WeaponSkillDataSO& data, std::int32_t level);
    void Cleanup() override;

    bool CanMoveObstacle() const { return currentMoveTimes_ < maxMoveTimesPerRound_; }
    std::int32_t CheckpointProgress() const override { return currentMoveTimes_; }
    void SetCheckpointProgress(std::int32_t value) override;

private:
    void OnUnitMoved(GridUnit* unit);
    void OnLevelStateChanged(LevelState state);
    void Grant(bool mayMove) const;

    std::int32_t maxMoveTimesPerRound_;
    std::int32_t currentMoveTimes_ = 0;
};

}  // namespace game
