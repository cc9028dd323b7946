#pragma once

#include "skills/skill.h"

namespace game {

// A token opens a family of items and skills: while it is owned, the shop sells what carries its tags and
// chests offer what needs them.
class Skill_TagTokenBase : public PassiveSkill {
public:
    Skill_TagTokenBase(SkillDataSO& data, std::vector<EItemTag> tags);

    const std::vector<EItemTag>& TokenTags() const { return tokenTags; }
    using PassiveSkill::Execute;
    SkillValue Execute(const SkillValue& value) override { return value; }

private:
    static void RegisterTokenTags(const std::vector<EItemTag>& tags);

    std::vector<EItemTag> tokenTags;
};

}  // namespace game
