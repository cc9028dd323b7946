#pragma once

#include "core/scene/singleton.h"

namespace engine {
class FeedbackPlayer;
}

namespace game {

// Plays the feedback of the run's great moments. A player that isn't set plays nothing.
class FeedbackManager : public Singleton<FeedbackManager> {
public:
    Ref<FeedbackPlayer> feedbackOnCombination, feedbackOnLastKill, feedbackOnChestOpen;

    void PlayCombinationFeedback();
    void PlayLastKillFeedback();
    void PlayChestOpenFeedback();
};

}  // namespace game
