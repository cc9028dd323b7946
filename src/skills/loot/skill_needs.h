#pragma once

#include "catalog/records/skill_data.h"
#include "economy/items_to_be_had.h"

#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace game {

class SkillBondDataSO;

// Whether skills can be of use in this run. Ask a new one when items, tokens or skills may have changed.
class SkillNeeds {
public:
    bool AreMetFor(const SkillDataSO& skill);

private:
    bool AreMetFor(const SkillDataSO& skill, std::span<const ESkillNeed> brought);
    // Whether it is of use with the bond's other skills, which are owned or wait for this one.
    bool HelpsBond(const SkillDataSO& skill, const SkillBondDataSO& bond);
    bool IsMet(ESkillNeed need, const SkillDataSO& skill, ItemsToBeHad& items);
    const std::vector<std::string>& ItemsFor(ESkillNeed need, bool areHelped);

    std::map<std::pair<ESkillNeed, bool>, std::vector<std::string>> items_;
};

}  // namespace game
