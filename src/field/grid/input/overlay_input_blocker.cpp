#include "field/grid/input/overlay_input_blocker.h"

#include "core/hooks/game_questions.h"
#include "engine/registry/register.h"

namespace game {

REGISTER_TYPE(OverlayInputBlocker);

void OverlayInputBlocker::OnOverlayMouseEnter() {
    GameQuestions::Ask(GameQuestions::hideTooltips);
}

}  // namespace game
