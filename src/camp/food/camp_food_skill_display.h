#pragma once

#include "camp/food/camp_food_run_state.h"

#include <string>

namespace game {

// Shows the dish among the player's skills, with the rounds that it has left.
class CampFoodSkillDisplay {
public:
    static constexpr const char* StatusId = "CampFood";
    static constexpr const char* LocalizationTable = "Food";
    static constexpr const char* GenericNameKey = "Food_Name";
    static constexpr const char* RemainingRoundsKey = "RemainingRounds";

    static void Show(CampFoodType food, std::int32_t remainingRounds);
    static void Hide();
    static void ResetState();
    static std::string GetDisplayName(CampFoodType food);
    static std::string GetDescription(CampFoodType food, std::int32_t remainingRounds);
};

}  // namespace game
