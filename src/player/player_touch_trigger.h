#pragma once

#include "core/prelude.h"
#include "core/vocabulary/level_state.h"
#include "core/vocabulary/skill_kinds.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"

#include <vector>

namespace game {

class LightBody2D;
class LightCircleCollider2D;
class PlayerController;

// A circle a little wider than the princess. In combat it tells the skills, in every frame, of each tower,
// gene and enemy inside it, and of the gun in a survivor's hands.
class PlayerTouchTrigger final : public Component {
public:
    bool dispatchSkillEvents = true;

    void OnCreate() override { Initialize(); }
    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

    // Empty outside combat.
    void GetActiveTouchTargets(std::vector<Ref<SceneObject>>& results);
    void SetDispatchEnabled(bool isEnabled) { dispatchSkillEvents = isEnabled; }
    // The circle, put where the body is by now; null while it is switched off.
    LightCircleCollider2D* TryGetRuntimeInterceptionCollider(const LightBody2D* rootBody);

private:
    struct TouchTargetState {
        Ref<SceneObject> object;
        ESkillTriggerType triggerType;
    };

    void Initialize();
    void FollowTouchRadius(float radius);
    void OnLevelStateChanged(LevelState state);
    void ClearTouches();
    // False, and nothing is touched, outside combat.
    bool Refresh();

    Ref<LightCircleCollider2D> triggerCollider_;
    Ref<PlayerController> playerController_;
    std::vector<TouchTargetState> touches_;
    SubscriptionBag subscriptions_;
    std::int32_t lastRefreshFrame_ = -1;
    bool isInitialized_ = false;
    bool isInCombat_ = false;
};

}  // namespace game
