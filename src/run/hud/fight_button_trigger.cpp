/*
 * Makes the component and its two references known to the type registry; no other code runs here.
 */
#include "run/hud/fight_button_trigger.h"

#include "engine/registry/register.h"
#include "engine/ui/widgets/button.h"
#include "run/hud/fight_button.h"

namespace game {

REGISTER_TYPE(FightButtonTrigger)
    .Field("fightButton", &FightButtonTrigger::fightButton)
    .Field("enterCombatBtn", &FightButtonTrigger::enterCombatBtn);

}  // namespace game
