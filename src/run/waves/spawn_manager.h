#pragma once

#include "core/scene/singleton.h"
#include "core/vocabulary/unit_stand_point.h"
#include "engine/base/quaternion.h"
#include "run/difficulty/difficulty_enemy.h"

#include <functional>
#include <memory>
#include <typeinfo>

namespace game {

class EnemyBase;
class EnemyDataSO;
class EnemyPoolManager;
class EnemyWorld;
class EntityWithData;
class GeneBase;
class TowerBase;

// Makes every tower, gene and enemy of the gameplay scene from its content id, and knows which ones exist.
// Its fixed step is the only place where enemies are ticked.
class SpawnManager : public Singleton<SpawnManager>, public IDifficultyEnemySource {
public:
    static constexpr int kOrder = -30;
    // Prepares a new unit's state before it takes part in play.
    using StateInitializer = std::function<void(EntityWithData*)>;

    SpawnManager();
    ~SpawnManager() override;

    // An enemy has loaded, is registered and is active.
    Event<EnemyBase*> OnEnemySpawned;
    // An enemy is loading, and its health can still be multiplied.
    Event<IDifficultyEnemy&>& OnEnemyLoaded() override { return onEnemyLoaded_; }

    // ---- towers and genes

    // Null for an unknown id. A unit made with an initializer is announced by its caller, through
    // PublishPreparedSpawn.
    TowerBase* SpawnTower(std::string_view id, StateInitializer initializer = {});
    GeneBase* SpawnGene(std::string_view id, StateInitializer initializer = {});
    // The kind goes by the id's first character. Most enemy ids have no such prefix: call SpawnEnemy for
    // them.
    EntityWithData* SpawnEntity(std::string_view id, StateInitializer initializer = {});
    static const std::type_info* GetEntityType(std::string_view id);
    void PublishPreparedSpawn(EntityWithData* entity);
    // Placed and stored ones. Whoever retires a unit takes it out of its list.
    std::vector<Ref<TowerBase>>& TowerList() { return towerList_; }
    std::vector<Ref<GeneBase>>& GeneList() { return geneList_; }

    // ---- enemies

    // Null, and a warning, without a record or a template.
    EnemyBase* SpawnEnemy(std::string_view id, Vector3 position = {}, const Quaternion& rotation = {});
    void RecycleEnemy(EnemyBase* enemy);
    // The live lists: a kill changes them, so copy them before dealing damage. EnemyList has empty slots
    // while the enemies are being ticked.
    const std::vector<Ref<EnemyBase>>& EnemyList() const;
    const std::vector<Ref<EnemyBase>>& GetEnemiesByStandPoint(UnitStandPoint side) const;
    // The results are emptied first.
    void GetEnemiesInRange(UnitStandPoint side, Vector3 center, float range,
                           std::vector<Ref<EnemyBase>>& results);
    void GetEnemiesInRange(UnitStandPoint side, Vector3 center, float range,
                           std::vector<EnemyBase*>& results);
    EnemyWorld& Enemies() { return *enemyWorld_; }

    void RegisterEnemy(EnemyBase* enemy);
    void UnregisterEnemy(EnemyBase* enemy);
    void MoveEnemyStandPoint(EnemyBase* enemy, UnitStandPoint from, UnitStandPoint to);

    // ---- filling the enemy pools ahead

    // At once.
    void PrewarmEnemy(std::string_view id, std::int32_t count);
    // Targets are met over the following frames, or at once by CompleteEnemyPoolPrewarm.
    void ResetEnemyPoolPrewarmTargets();
    void AddEnemyPoolPrewarmTarget(EnemyDataSO* data, std::int32_t count);
    void CompleteEnemyPoolPrewarm();
    // The kind's record; null, and a warning, when no pool can be filled for it.
    static EnemyDataSO* TryGetPrewarmRecord(std::string_view id);

    void OnFixedUpdate() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    EnemyPoolManager& Pool();
    void PublishUnlessPrepared(EntityWithData* entity, bool wasPrepared);

    std::vector<Ref<TowerBase>> towerList_;
    std::vector<Ref<GeneBase>> geneList_;
    std::unique_ptr<EnemyWorld> enemyWorld_;
    std::unique_ptr<EnemyPoolManager> enemyPoolManager_;
    Event<IDifficultyEnemy&> onEnemyLoaded_;
};

}  // namespace game
