/*
 * Registers the three feedback players under their field names and starts one of them per call.
 * The calls share no state, and the test before each Play is what lets a moment pass without a
 * player.
 */
#include "presentation/effects/feedback_manager.h"

#include "engine/animation/feedback_player.h"
#include "engine/registry/register.h"

namespace game {

REGISTER_TYPE(FeedbackManager)
    .Field("feedbackOnCombination", &FeedbackManager::feedbackOnCombination)
    .Field("feedbackOnLastKill", &FeedbackManager::feedbackOnLastKill)
    .Field("feedbackOnChestOpen", &FeedbackManager::feedbackOnChestOpen);

void FeedbackManager::PlayCombinationFeedback() {
    if (feedbackOnCombination) feedbackOnCombination->Play();
}

void FeedbackManager::PlayLastKillFeedback() {
    if (feedbackOnLastKill) feedbackOnLastKill->Play();
}

void FeedbackManager::PlayChestOpenFeedback() {
    if (feedbackOnChestOpen) feedbackOnChestOpen->Play();
}

}  // namespace game
