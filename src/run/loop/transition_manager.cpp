#include "run/loop/transition_manager.h"

namespace game {

// UNBUILT: everything in this file must do what its header says.

Event<std::int32_t> TransitionManager::OnBeforeTransBeforeFade, TransitionManager::OnBeforeTransAfterFade,
    TransitionManager::OnAfterTransBeforeFade, TransitionManager::OnAfterTransAfterFade;
bool TransitionManager::TransByIndex(std::int32_t) {
    return {};
}
Routine TransitionManager::PlayScreenFadeToBlack() {
    co_return;
}
Routine TransitionManager::PlayScreenFadeFromBlack() {
    co_return;
}
Routine TransitionManager::LoadSceneSetActive(std::int32_t) {
    co_return;
}
void TransitionManager::SetLastSceneActive() {}
void TransitionManager::OnCreate() {}
void TransitionManager::OnStart() {}

}  // namespace game
