/*
 * Makes the piggy bank's checkpoint record known to the type registry, field by field, and
 * declares the save field that stores a vector of such records, so a checkpoint can hold several
 * banks at once.
 */
#include "skills/night_market_piggy_bank_save_data.h"

#include "engine/registry/register.h"
#include "save/format/save_fields.h"

namespace game {

REGISTER_TYPE(NightMarketPiggyBankSaveData)
    .Field("gridPosition", &NightMarketPiggyBankSaveData::gridPosition)
    .Field("reward", &NightMarketPiggyBankSaveData::reward)
    .Field("growthRoundInterval", &NightMarketPiggyBankSaveData::growthRoundInterval)
    .Field("growthPerInterval", &NightMarketPiggyBankSaveData::growthPerInterval)
    .Field("pendingRoundCount", &NightMarketPiggyBankSaveData::pendingRoundCount)
    .Field("lastObservedRound", &NightMarketPiggyBankSaveData::lastObservedRound);
// The element type named here is the one registered above.
REGISTER_SAVE_FIELDS({SaveField::Of<std::vector<NightMarketPiggyBankSaveData>>("NightMarketPiggyBanks",
                                                                               {.run = 33}, RunOnlyKeys)});

}  // namespace game
