#include "player/weapon_manager.h"

#include "engine/registry/register.h"

namespace game {

REGISTER_TYPE(WeaponManager);

}  // namespace game
