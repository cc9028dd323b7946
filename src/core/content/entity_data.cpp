/*
 * Registers the three texts that content records share, under their field names.
 */
#include "core/content/entity_data.h"
#include "engine/registry/register.h"

namespace game {

REGISTER_TYPE(EntityDataSO)
    .Field("ID", &EntityDataSO::ID)
    .Field("Name", &EntityDataSO::Name)
    .Field("Description", &EntityDataSO::Description);

}  // namespace game
