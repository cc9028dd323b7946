#pragma once

#include <string>
#include <vector>

namespace game {

// Everything that a profile can come to have: people, their facilities, altars, weapons, tokens, items,
// bonds, each level of the upgrades and weapon skills, lands and skins. It goes by the records and not by the
// windows, so what no window offers stays wanted.
struct CampGoods {
    std::vector<std::string> had, wanted;

    // Only in the camp, where the altars are.
    static CampGoods OfProfile();
    bool Has(std::string_view name) const;
};

}  // namespace game
