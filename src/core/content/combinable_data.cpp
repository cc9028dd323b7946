/*
 * Registers recipes and the asset that holds them, tying each field to the name used for it in the
 * registry.
 */
#include "core/content/combinable_data.h"

#include "engine/registry/register.h"

namespace game {

REGISTER_TYPE(CombinableData)
    .Field("sourceIDs", &CombinableData::sourceIDs)
    .Field("targetID", &CombinableData::targetID);
REGISTER_TYPE(CombinableDataBase).Field("data", &CombinableDataBase::data);

}  // namespace game
