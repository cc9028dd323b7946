#pragma once

#include "core/prelude.h"
#include "core/vocabulary/level_state.h"
#include "engine/base/event.h"
#include "engine/base/ordered_map.h"

#include <memory>
#include <vector>

namespace engine {
class SceneObject;
}

namespace game {

class AttributeContributionService;
class CursedVaultCurseService;
struct DamageInfo;
class GridUnit;
class ObstacleAdjacencyService;
class ObstacleBase;
class ObstacleRewardService;
class ObstacleRuntimeBinding;
struct ObstacleRuntimeConfiguration;
class ObstacleWaveOverrideService;
class TowerBase;

// Gives every obstacle on the field its behaviour, and answers what obstacles do to their neighbours. An
// obstacle registers itself when it has loaded its record. Once disposed it does nothing and answers false.
class ObstacleRuntimeService : public Receiver {
public:
    ObstacleRuntimeService(AttributeContributionService& attributeContributions,
                           CursedVaultCurseService& cursedVaultCurses);
    ObstacleRuntimeService(const ObstacleRuntimeService&) = delete;
    ~ObstacleRuntimeService();

    void Register(ObstacleBase* obstacle, const ObstacleRuntimeConfiguration& configuration);
    void Release(ObstacleBase* obstacle);
    std::int32_t Count() const { return static_cast<std::int32_t>(bindings.size()); }
    void Tick(float deltaTime);
    void HandleLevelState(LevelState state);
    void HandleCombatEnd();
    // It runs by itself in every update of the links.
    void RefreshAdjacency();
    void RefreshWaveOverride();
    // In degrees: from where the utopias on the field will draw the coming wave. None at night.
    std::vector<float> WaveDirections() const;
    // For a fruit tree, which bears at the end of a combat even on a field without obstacles.
    void EnsurePlantSubscriptions();
    void Clear();
    void Dispose();

    bool HasUniversalTags(const SceneObject* unit) const;
    bool HasSeekerTracking(const SceneObject* unit) const;
    // Lowers the hit. True when bushes absorbed all of it.
    bool ReduceIncomingDamage(const SceneObject* unit, DamageInfo& hit) const;
    // True when a wine bucket stands beside the tower.
    bool TryGetWineDamageRange(TowerBase* tower, std::int32_t& minimum, std::int32_t& maximum);
    // Mine shafts pay for a tower or gene that dies beside them.
    void NotifyItemDying(GridUnit* unit);
    bool IsActiveSkillBlocked() const { return !disposed && activeSilencePillarCount > 0; }
    void SetSilencePillarActive(bool isActive);

    // The items that broken legacy boxes still owe. Checkpoints keep the number.
    std::int32_t PendingShopRewards() const;
    void RestorePendingShopRewards(std::int32_t count);

private:
    // Shared, because a binding may be released while one of its own functions runs.
    using Binding = std::shared_ptr<ObstacleRuntimeBinding>;

    std::vector<Binding> CopyBindings() const;

    // By the instance id of the obstacle's object.
    OrderedMap<std::int32_t, Binding> bindings;
    std::vector<Binding> tickBuffer;
    CursedVaultCurseService& cursedVaultCurses;
    std::unique_ptr<ObstacleAdjacencyService> adjacency;
    std::unique_ptr<ObstacleRewardService> rewards;
    std::unique_ptr<ObstacleWaveOverrideService> waveOverride;
    SubscriptionBag subscriptions_;
    std::int32_t wineBucketCount = 0, activeSilencePillarCount = 0;
    bool subscribed = false, disposed = false;
};

}  // namespace game
