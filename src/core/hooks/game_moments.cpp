/*
 * Defines the one event object that raisers and listeners share.
 */
#include "core/hooks/game_moments.h"

namespace game {

Event<bool> GameMoments::unlockerListSwitched;

}  // namespace game
