#include "catalog/records/achievement_key.h"

#include "core/prelude.h"
#include "engine/registry/register.h"

namespace game {

REGISTER_ENUM(AchievementKey).All();

}  // namespace game
