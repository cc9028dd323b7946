#pragma once

#include "skills/skill.h"

namespace game {

class WaterPuddleService;

// The skill under which thawing enemies leave puddles.
class Skill_Funnel : public StandingSkill {
public:
    using StandingSkill::StandingSkill;
    // UNBUILT: must leave a puddle where a frozen enemy was executed.
    void SpawnMeltwaterPuddle(Vector3 /*position*/, WaterPuddleService* /*puddles*/) {}
};

}  // namespace game
