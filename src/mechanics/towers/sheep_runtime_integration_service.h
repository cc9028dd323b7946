#pragma once

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"

#include <cstdint>
#include <functional>
#include <string>

namespace engine {
class SceneObject;
}

namespace game {

class EnemyBase;
struct SheepCatalogDefinitions;
class TowerBase;

// Ties the sheep services to the session's units.
class SheepRuntimeIntegrationService {
public:
    // UNBUILT: must keep the services and hooks that the session hands in.
    template <class... Dependencies>
    explicit SheepRuntimeIntegrationService(Dependencies&&...) {}

    // UNBUILT: must hand the ids to the sheep services.
    void Initialize(const SheepCatalogDefinitions&) {}
    // UNBUILT: must remove the tower's kill growth and infection.
    void PrepareSheepTowerForLoad(TowerBase*) {}
    // UNBUILT: must queue the transform.
    bool TryBeginSheepTransform(EnemyBase*, TowerBase* /*source*/, const std::string& /*sheepEnemyId*/,
                                const std::function<void(EnemyBase*)>& /*completed*/) {
        return {};
    }
    // UNBUILT: must say whether a transform is queued.
    bool IsPendingSheepTransform(const EnemyBase*) const { return {}; }
    // UNBUILT: must take it out of the queue.
    void CancelPendingSheepTransform(SceneObject* /*target*/) {}
    // UNBUILT: must let a bomb sheep explode.
    bool TryExplodeDyingSheep(EnemyBase*, EntityHandle) { return {}; }
    // UNBUILT: must forget the unit in every sheep service.
    void ReleaseSheepRegistrations(std::int32_t /*objectId*/) {}
    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
};

}  // namespace game
