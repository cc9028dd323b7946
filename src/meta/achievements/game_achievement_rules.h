#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"

#include <string_view>

namespace game {

// Turns named events of the game into entries of a plain list of milestones, which is kept with this
// machine's preferences. It has nothing to do with the achievements that the player is shown.
class GameAchievementRules : public Component {
public:
    struct AchievementIDs {
        static constexpr std::string_view CompleteTutorial = "1";
    };
    static constexpr std::string_view kTutorialCompleteEvent = "TutorialComplete";

    static Event<std::string_view> OnGameEvent;

    static bool IsUnlocked(std::string_view id);
    static void UnlockTutorialComplete();

    void OnEnable() override;
    void OnDisable() override { gameEvents_ = {}; }

private:
    Subscription gameEvents_;
};

}  // namespace game
