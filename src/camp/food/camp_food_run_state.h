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

// What the cook offers during one stay in the camp: at most one dish, which the next run takes over. None of
// it is saved before that run begins.
class CampFoodRunState {
public:
    // In combats.
    static std::int32_t GetDurationRounds(CampFoodType food);

    static void BeginCampOfferSession();
    static void EnsureCampOfferSession();
    static bool TryReserveRandomOffer(CampFoodType& food);
    static bool TryReserveOffer(CampFoodType food);
    // For a dish that could not be thrown after all.
    static void ReleaseReservedOffer(CampFoodType food);
    static bool TryPickUp(CampFoodType food);
    static bool HasEatenThisVisit() { return EatenThisVisit() != CampFoodType::None; }
    static CampFoodType EatenThisVisit();

    // Both end the stay. The first gives the eaten dish, the second that of a continued run.
    static CampFoodRuntimeSaveData BeginGameplayRun();
    static CampFoodRuntimeSaveData LoadGameplayRun();
    static void SaveGameplayRun(CampFoodType food, std::int32_t remainingRounds);
    static void ResetStaticState();
};

}  // namespace game
