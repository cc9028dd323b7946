#include "camp/food/camp_food_run_state.h"

#include "engine/registry/register.h"
#include "save/format/save_fields.h"

namespace game {

REGISTER_ENUM(CampFoodType)
    .Value("None", CampFoodType::None)
    .Value("Wine", CampFoodType::Wine)
    .Value("MushroomSoup", CampFoodType::MushroomSoup)
    .Value("HeartySkewer", CampFoodType::HeartySkewer)
    .Value("Sashimi", CampFoodType::Sashimi)
    .Value("Hardtack", CampFoodType::Hardtack)
    .Value("HoneyPancake", CampFoodType::HoneyPancake)
    .Value("ColdCafe", CampFoodType::ColdCafe)
    .Value("SpicyCrayfish", CampFoodType::SpicyCrayfish)
    .Value("Salad", CampFoodType::Salad)
    .Value("PopRocks", CampFoodType::PopRocks)
    .Value("SlowCookedSoup", CampFoodType::SlowCookedSoup)
    .Value("NutEnergyBar", CampFoodType::NutEnergyBar);
REGISTER_TYPE(CampFoodRuntimeSaveData)
    .Field("Food", &CampFoodRuntimeSaveData::Food)
    .Field("RemainingRounds", &CampFoodRuntimeSaveData::RemainingRounds);
REGISTER_SAVE_FIELDS({SaveField::Of<CampFoodRuntimeSaveData>("CampFoodRuntimeState", {.run = 46},
                                                             RunOnlyKeys)});

}  // namespace game
