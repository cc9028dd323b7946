#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace engine {
class Button;
}

namespace game {

class FightButton;

// Names the fight sign and its button for the scene. It does nothing itself.
class FightButtonTrigger : public Component {
public:
    Ref<FightButton> fightButton;
    Ref<Button> enterCombatBtn;
};

}  // namespace game
