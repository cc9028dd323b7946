#include "presentation/audio/death_sound.h"

#include "engine/registry/register.h"

namespace game::Audio {

REGISTER_TYPE(DeathSound).Field("key", &DeathSound::key);

}  // namespace game::Audio
