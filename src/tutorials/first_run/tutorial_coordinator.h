#pragma once

#include "core/scene/singleton.h"
#include "tutorials/steps/tutorial_config.h"

namespace game {

class FightButton;

// Knows which tutorial runs, and is the tutorials' hand on the fight sign.
class TutorialCoordinator : public Singleton<TutorialCoordinator> {
public:
    bool debugMode = false;
    // The player has skipped a tutorial since the scene began.
    bool isGuideRefused = false;

    const TutorialConfig* CurrentRunningTutorial() const { return running_; }
    bool IsTutorialRunning() const { return running_ != nullptr; }

    FightButton* GetFightButton() const;
    void RetractFightButton();
    void RetractFightButtonWithFade();
    void ShowFightButton();
    // While it may not move, it neither drops nor retracts, whoever asks.
    void SetFightButtonAllowMove(bool allow);
    // Lets the sign move, and shows it.
    void ResetAllUI();

    void OnEnable() override;
    void OnDisable() override { subscriptions_.Clear(); }

private:
    void Trace(const std::string& text) const;

    const TutorialConfig* running_ = nullptr;
    SubscriptionBag subscriptions_;
};

}  // namespace game
