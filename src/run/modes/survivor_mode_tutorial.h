#pragma once

#include <memory>
#include <string_view>

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

inline namespace TutorialSystem {
struct TutorialConfig;
}

// Explains survivor mode in the shop, until it has been read or skipped once on this machine, and always
// while the guide is on. A fight breaks it off, and the next shop begins it anew.
class SurvivorModeTutorial : public Component {
public:
    static constexpr std::string_view CompletedPreferenceKey = "SurvivorTutorialCompleted";

    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    bool IsRunning() const;
    bool IsWanted() const;
    void Start();

    std::shared_ptr<TutorialSystem::TutorialConfig> config_;
    SubscriptionBag subscriptions_;
    bool hasCompletedTutorial_ = false;
};

}  // namespace game
