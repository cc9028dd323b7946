#pragma once

#include "mechanics/towers/guard_formation_registry.h"
#include "mechanics/towers/guard_tower_runtime_query.h"

#include <memory>

namespace engine {
class SpriteRenderer;
}

namespace game {

class GuardDetachedBody;
class PlayerController;

// Moves one guard: on an arc over the princess in combat, and home after it.
class GuardFormationService : public std::enable_shared_from_this<GuardFormationService> {
public:
    static constexpr float DefaultFormationRadius = 1.35f;
    static constexpr float DefaultMoveSpeed = 12, DefaultReturnSpeedMultiplier = 1.15f;
    static constexpr float DefaultFollowSmoothTime = 0.18f;
    static constexpr float DefaultVerticalFloatAmplitude = 0.18f, DefaultVerticalFloatFrequency = 1.6f;

    explicit GuardFormationService(GuardFormationRegistry& registry);
    ~GuardFormationService();

    void Start(TowerBase& tower);
    void Tick();
    void Dispose();

    // A counted hold that keeps the guard at home. After the last one it follows again from the next combat
    // on.
    void AddCombatFollowSuppression(bool animateReturnHome);
    void RemoveCombatFollowSuppression();
    bool IsCombatFollowSuppressed() const { return combatFollowSuppressionCount_ > 0; }
    bool IsActiveFormationMember() const { return isCombatActive_ && IsAlive(); }
    bool IsCombatFollowActive() const { return IsActiveFormationMember() && !IsCombatFollowSuppressed(); }
    bool IsStationaryWhileFollowing() const { return IsCombatFollowActive() && isStationaryWhileFollowing_; }
    // In combat: the princess stands still, or the guard is held at home.
    bool IsStationaryForGuardEffects() const;

    // Neither answers for a dead tower.
    std::optional<Vector2> TryGetCurrentWorldPosition() const;
    SpriteRenderer* TryGetCurrentVisualSpriteRenderer() const;

private:
    struct CombatTarget {
        Vector2 position;
        // Only on a patrol.
        std::optional<float> patrolSpeed;
    };

    bool IsAlive() const;
    PlayerController* FindPlayer();
    void HandleCombatStart();
    void HandleCombatEnd();
    void LeaveFormation();
    void TickAtHome();
    void TickFollowing(const PlayerController& player);
    CombatTarget ResolveCombatTargetPosition(const PlayerController& player);
    bool IsAwayFromHome() const;
    Vector2 GetFollowPosition() const;
    void SetFollowPosition(Vector2 position);
    void MoveFollowTowards(Vector2 target, float speed);
    void SyncDetachedGuardSkillFeedback() const;

    GuardFormationRegistry& registry_;
    Ref<TowerBase> tower_;
    std::int32_t towerInstanceId_ = 0;
    Ref<PlayerController> player_;
    // Without one the tower itself walks.
    std::unique_ptr<GuardDetachedBody> body_;
    SubscriptionBag subscriptions_;

    Vector2 homePosition_, followVelocity_;
    std::optional<Vector2> lastFollowAnchorPosition_;
    float floatPhaseOffset_ = 0;
    std::int32_t combatFollowSuppressionCount_ = 0;
    bool isCombatActive_ = false, isReturningHome_ = false;
    bool isStationaryWhileFollowing_ = false;
};

}  // namespace game
