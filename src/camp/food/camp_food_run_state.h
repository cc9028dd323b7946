#pragma once

#include <cstdint>

namespace game {

enum class CampFoodType : std::int32_t {
    None,
    Wine,
    MushroomSoup,
    HeartySkewer,
    Sashimi,
    Hardtack,
    HoneyPancake,
    ColdCafe,
    SpicyCrayfish,
    Salad,
    PopRocks,
    SlowCookedSoup,
    NutEnergyBar
};

// The dish that still works in a run.
struct CampFoodRuntimeSaveData {
    CampFoodType Food = CampFoodType::None;
    std::int32_t RemainingRounds = 0;
};

// What the cook offers during one stay in the camp.
class CampFoodRunState {
public:
    // UNBUILT: must begin an offer with nothing reserved and nothing eaten.
    static void BeginCampOfferSession() {}
};

}  // namespace game
