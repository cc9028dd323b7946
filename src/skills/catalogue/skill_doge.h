#pragma once

#include "skills/skill.h"

namespace game {

class DogeFollowerController;

// A dog follows the princess, and sometimes digs up a second chest.
class Skill_Doge : public PassiveSkill {
public:
    // From 0 to 1. It depends on nothing else, so that loading a run again brings no new luck.
    static float GetDeterministicChestRoll(std::int32_t seed, std::int32_t waveNumber);

    using PassiveSkill::Execute;
    using PassiveSkill::PassiveSkill;
    void LogicUpdate() override;
    void Execute() override;
    void Cleanup() override;

private:
    Ref<DogeFollowerController> dogeFollower;
};

}  // namespace game
