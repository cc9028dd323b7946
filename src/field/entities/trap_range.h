#pragma once

#include "engine/base/event.h"
#include "engine/scene/component.h"

namespace game {

// Shows how far a trap bursts while the pointer is on it. Guns show their range by their target detector.
class TrapRange : public Component {
public:
    Ref<SceneObject> circle;

    // As wide as the trap bursts now.
    SceneObject& SizedCircle() const;

    void OnCreate() override;

private:
    SubscriptionBag pointer_;
};

}  // namespace game
