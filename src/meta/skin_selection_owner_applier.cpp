#include "meta/skin_selection_owner_applier.h"

#include "engine/registry/register.h"

namespace game {

REGISTER_TYPE(SkinSelectionOwnerApplier);

}  // namespace game
