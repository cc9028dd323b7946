#include "field/grid/input/input_config.h"

#include "engine/registry/register.h"
#include "field/grid/input/input_helper.h"

namespace game {

REGISTER_TYPE(InputConfig);

// Several fingers at once, and none of them taken for a mouse, are the engine's own way.
void InputConfig::OnUpdate() {
    InputHelper::UpdateState();
}

}  // namespace game
