#pragma once

#include "core/prelude.h"
#include "core/vocabulary/level_state.h"
#include "engine/base/rect.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"

namespace game {

// The invisible walls of the field: one rectangle that holds the princess, and in combat a wider one that
// holds the enemies. The phases between a fight and its shop count as loot. The systems that enforce them are
// in airwall_systems.h.
class AirwallController : public Component {
public:
    // Centre and sizes are in the object's own space.
    Vector2 localCenterOffset{0.15f, 0};
    Vector2 shopPlayerSize{14.6f, 14}, lootPlayerSize{14.6f, 14}, combatPlayerSize{28, 16};
    // What the storage box hides at the right of the shop's rectangle.
    float shopHiddenWidth = 0;
    bool constrainCombatPlayerToCamera = true;
    float combatPlayerScreenPadding = 0.5f;
    // The same at the bottom of the view, where no bars lie; it counts when it is smaller.
    float combatPlayerBottomPadding = 0.5f;
    Vector2 combatEnemySize{33, 21};
    // Seconds in which the princess's rectangle grows or shrinks.
    float moveDuration = 1.6f;
    Ease easeType = Ease::OutQuad;

    Bounds CurrentWorldBounds() { return CurrentPlayerWorldBounds(); }
    Bounds CurrentPlayerWorldBounds();
    Bounds CurrentEnemyWorldBounds();
    // These answer whether the rectangle has an area. The enemies' has none in the shop.
    bool TryGetPlayerWorldBounds(Bounds& bounds);
    bool TryGetEnemyWorldBounds(Bounds& bounds);
    bool TryGetCombatEnemyWorldBounds(Bounds& bounds) const;
    // Where the princess's rectangle comes to rest after a fight; it takes a while to shrink that far.
    bool TryGetShopPlayerWorldBounds(Bounds& bounds) const;

    void HandleLevelStateChange(LevelState state);
    void UpdateAirwall(LevelState state);
    void ApplyStateImmediately(LevelState state);
    void ApplyConfigurationLimits();

    static Bounds ClipPlayerBoundsToCamera(const Bounds& bounds, Vector2 cameraCenter, float halfHeight,
                                           float aspect, float inset);

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    void EnsureInitialized();
    void RefreshRuntimeBoundsCache();
    void MoveAirwallToState(LevelState state);
    void FinishMove(Vector2 size);
    Vector2 GetWorldCenter() const;
    Vector2 GetWorldSize(Vector2 localSize) const;
    Vector2 GetPlayerLocalSize(LevelState state) const;
    Vector2 GetEnemyLocalSize(LevelState state) const;
    float GetHiddenWidth(LevelState state) const;
    Bounds BuildPlayerBounds(Vector2 localSize, float hiddenWidth) const;

    // The layout reached and the one approached differ only during a resize.
    LevelState currentState = LevelState::Shop, targetState = LevelState::Shop;
    Vector2 currentPlayerLocalSize{14.6f, 14}, currentEnemyLocalSize;
    float currentHiddenWidth_ = 0;
    Bounds playerBounds_, enemyBounds_;
    Tween moveTween;
    bool isInitialized = false;
};

}  // namespace game
