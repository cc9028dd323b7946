#pragma once

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"
#include "engine/base/event.h"

#include <functional>
#include <string>

namespace engine {
class SceneObject;
}

namespace game {

class BombSheepSnapshot;
class EnemyBase;
class SheepRuntimeService;
class TowerBase;
struct SheepCatalogDefinitions;

// Ties the sheep services to the session's units and to the deaths of enemies.
class SheepRuntimeIntegrationService {
public:
    explicit SheepRuntimeIntegrationService(SheepRuntimeService& runtime) : runtime_(runtime) {}

    void Initialize(const SheepCatalogDefinitions& definitions);
    void Dispose() { ClearRuntimeServices(); }

    bool TryBeginSheepTransform(EnemyBase* enemy, TowerBase* source, const std::string& sheepEnemyId,
                                const std::function<void(EnemyBase*)>& onTransformed);
    bool IsPendingSheepTransform(const EnemyBase* enemy) const;
    void CancelPendingSheepTransform(SceneObject* target);
    void ArmBombSheep(EnemyBase* enemy, const BombSheepSnapshot& snapshot);
    bool TryExplodeDyingSheep(EnemyBase* enemy, EntityHandle deathEntity);
    void PrepareSheepTowerForLoad(TowerBase* tower);
    void ReleaseSheepRegistrations(std::int32_t objectId);

    // For the event bus.
    const engine::Life& GetLife() const { return life_; }

private:
    void ClearRuntimeServices();
    void NotifyEnemyDead(EnemyBase* enemy, const std::string& sourceId);
    void NotifyIndividualEnemyDead(EnemyBase* enemy, std::int32_t killerEntityId);

    SheepRuntimeService& runtime_;
    engine::Life life_;
};

// The same for code that has only the enemy.
class SheepGameplayRuntime {
public:
    // It is a sheep, or is about to be one.
    static bool IsSheep(const EnemyBase* enemy);
    static void BeginSheepTransform(EnemyBase* enemy, TowerBase* source, const std::string& sheepEnemyId,
                                    const std::function<void(EnemyBase*)>& onTransformed = {});
};

}  // namespace game
