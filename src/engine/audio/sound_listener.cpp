#include "engine/audio/sound_system.h"
#include "engine/registry/register.h"
#include "engine/scene/component.h"

namespace engine {
namespace {

// Sits where the player's ears are. The one that was switched on last counts.
class SoundListener : public Component {
public:
    void OnEnable() override { SoundSystem::Shared().SetListener(Object()); }
};
REGISTER_TYPE(SoundListener);

}  // namespace

}  // namespace engine
