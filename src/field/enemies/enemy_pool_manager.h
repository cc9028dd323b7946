#pragma once

#include "core/prelude.h"
#include "engine/content/instantiate.h"

#include <deque>
#include <functional>
#include <unordered_map>

namespace game {

class EnemyBase;
class EnemyDataSO;

// Keeps the enemies that are not on the field, one queue for each template, and fills the queues ahead of a
// wave, so that no enemy is instantiated in the middle of a fight.
class EnemyPoolManager {
public:
    using EnemyCallback = std::function<void(EnemyBase*)>;
    struct Hooks {
        EnemyCallback registerEnemy, unregisterEnemy;
        // Asked at each spawn. They answer with an empty function while nobody listens.
        std::function<EnemyCallback()> getOnEnemyLoaded, getOnEnemySpawned;
    };

    static constexpr std::int32_t AsyncPrewarmBatchSize = 16;
    static constexpr double PrewarmIntegrationBudgetSeconds = 0.001;

    EnemyPoolManager(SceneObject& poolRootParent, Hooks hooks);

    // The enemy is loaded, registered and active. Null when the template holds no enemy.
    EnemyBase* Spawn(EnemyDataSO& data, std::string_view id, Vector3 position, const Quaternion& rotation);
    // An inactive enemy at that place.
    EnemyBase* Get(EnemyDataSO& data, Vector3 position, const Quaternion& rotation);
    void Recycle(EnemyBase* enemy);
    std::int32_t PooledCount(const EnemyDataSO& data) const;

    // Fills the kind's queue at once.
    void Prewarm(EnemyDataSO* data, std::int32_t count);
    void ResetPrewarmTargets() { prewarmTargets_.clear(); }
    void AddPrewarmTarget(EnemyDataSO* data, std::int32_t count);
    // A frame's share of the work towards the targets.
    void TickPrewarm();
    void CompletePrewarm();
    void CancelPrewarm();

private:
    using PoolKey = std::int32_t;
    struct PrewarmTarget {
        Ref<EnemyDataSO> Data;
        std::int32_t Count = 0;
    };
    struct Batch {
        BackgroundCopies copies;
        PoolKey key = 0;
        std::size_t nextResult = 0;
    };

    EnemyBase* CreateEnemy(const SceneObject& prefab, Vector3 position, const Quaternion& rotation);
    void PushToPool(EnemyBase& enemy, PoolKey key);
    PoolKey KeyOf(const EnemyBase& enemy) const;
    SceneObject& PoolRootFor(const SceneObject& enemy);
    SceneObject& StagingRoot();
    std::int32_t MissingCount(const EnemyDataSO* data, std::int32_t target) const;
    void FillPoolSynchronously(const EnemyDataSO* data, std::int32_t target);
    void CompletePendingPrewarm();
    void IntegratePrewarmResults(double budgetSeconds);

    Ref<SceneObject> poolRootParent_, prewarmStagingRoot_;
    Hooks hooks_;
    std::unordered_map<PoolKey, std::deque<Ref<EnemyBase>>> enemyPools_;
    // By the enemy's instance id.
    std::unordered_map<std::int32_t, PoolKey> enemyPoolKeys_;
    std::vector<PrewarmTarget> prewarmTargets_;
    std::optional<Batch> prewarmOperation_;
};

}  // namespace game
