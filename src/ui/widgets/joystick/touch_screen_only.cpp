#include "core/prelude.h"
#include "engine/platform/platform.h"
#include "engine/registry/register.h"
#include "engine/scene/component.h"

namespace game {

// Switches its object off where the game is played with mouse and keys.
class TouchScreenOnly final : public Component {
public:
    void OnStart() override { Object().SetActive(Platform::IsMobile()); }
};

REGISTER_TYPE(TouchScreenOnly);

}  // namespace game
