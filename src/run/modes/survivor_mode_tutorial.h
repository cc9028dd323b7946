#pragma once

#include <memory>

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

inline namespace TutorialSystem {
struct TutorialConfig;
}

// Explains survivor mode in the shop while the guide is on. A fight breaks it off, and the next shop begins
// it anew.
class SurvivorModeTutorial : public Component {
public:
    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    bool IsRunning() const;
    void Start();

    std::shared_ptr<TutorialSystem::TutorialConfig> config_;
    SubscriptionBag subscriptions_;
    bool hasCompletedTutorial_ = false;
};

}  // namespace game
