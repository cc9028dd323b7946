#pragma once

#include "core/content/entity_data.h"

namespace game {

// The skill that a weapon brings with it.
class WeaponSkillDataSO : public EntityDataSO {
public:
    // UNBUILT: the name from the table "WeaponSkill".
    std::string GetLocalizedName() const { return Name; }
    // UNBUILT: the description with the numbers of the level filled in.
    std::string GetDescription(std::int32_t /*level*/, bool /*highlight*/) const { return Description; }
    // UNBUILT: the skill's icon, or else its weapon's.
    Ref<Sprite> GetDisplayIcon() const { return nullptr; }
};

}  // namespace game
