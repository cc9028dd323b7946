#pragma once

#include "combat/content/obstacles/obstacle_configuration.h"
#include "core/vocabulary/level_state.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"
#include "field/obstacles/biome_obstacle_behaviour.h"

#include <memory>
#include <span>
#include <string>

namespace game {

class CursedVaultCurseService;
struct DamageInfo;
class ObstacleBase;
class ObstacleRuntimeService;
class RoundRuntimeData;

// Hands out what broken obstacles leave: coins at once, items into the storage box.
class ObstacleRewardService {
public:
    void QueueShopRewards(std::int32_t count);
    void DeliverPendingShopRewards();
    std::int32_t PendingShopRewards() const { return pendingShopRewards; }
    void ClearPending() { pendingShopRewards = 0; }

    static void DropReward(bool isRare);
    static void DropRareReward() { DropReward(true); }
    static void GiveCoin(Vector3 position, std::int32_t amount);

private:
    std::int32_t pendingShopRewards = 0;
};

// The behaviour of one obstacle, from its registration until it is released.
class ObstacleRuntimeBinding : public Receiver, public std::enable_shared_from_this<ObstacleRuntimeBinding> {
public:
    ObstacleRuntimeBinding(ObstacleRuntimeService& owner, ObstacleRewardService& rewards,
                           CursedVaultCurseService& curses, ObstacleBase& obstacle,
                           const ObstacleRuntimeConfiguration& configuration);

    ObstacleBase* Obstacle() const;
    // The content id without the number of a variant.
    const std::string& Id() const { return configuration.contentId; }
    const ObstacleRuntimeConfiguration& Configuration() const { return configuration; }
    bool Disposed() const { return isDisposed_; }
    // Whether it is an obstacle of this kind that still stands.
    bool IsLive(std::string_view id) const;

    void Initialize();
    void Tick(float deltaTime);
    void OnLevelState(LevelState state);
    void OnCombatEnd();
    // A creep spore spreads to one free tile beside it.
    void Grow();
    void Dispose();

private:
    void HandleDamageResolving(DamageInfo& hit);
    void HandleDead();
    void PlanGhosts();
    void SpawnDueGhosts(float deltaTime);
    void GiveCoin(std::int32_t amount) const;

    ObstacleRuntimeService& owner;
    ObstacleRewardService& rewards;
    CursedVaultCurseService& cursedVaultCurses;
    Ref<ObstacleBase> obstacle_;
    ObstacleRuntimeConfiguration configuration;
    std::unique_ptr<BiomeObstacleBehaviour> biome;
    SubscriptionBag subscriptions_;
    bool isDisposed_ = false;

    // A gold mine pays once at half health, a safe for every so much damage.
    bool halfRewardGranted = false;
    std::int32_t accumulatedDamage = 0;
    // A tomb stone's ghosts in this combat.
    std::int32_t ghostRemaining = 0;
    float ghostTimer = 0, ghostInterval = 0;
};

// Turns a day's wave toward the utopias on the field.
class ObstacleWaveOverrideService {
public:
    // Their angles, and the share of the wave that comes from there.
    struct Pull {
        std::vector<float> angles;
        float share = 0;
    };

    static Pull PullOf(std::span<const std::shared_ptr<ObstacleRuntimeBinding>> bindings);
    void Refresh(std::span<const std::shared_ptr<ObstacleRuntimeBinding>> bindings);
    void Restore();

private:
    // Rounds never change: the wave runs on a bent copy, and gets the original back afterwards.
    std::shared_ptr<RoundRuntimeData> originalWave, overriddenWave;
};

}  // namespace game
