#pragma once

#include "combat/unit_state/persistence/unit_snapshot.h"
#include "combat/unit_state/values/unit_definition.h"
#include "core/vocabulary/grid_cells_shape.h"

namespace game {

class EnemyDataSO;
class GeneDataSO;
class ObstacleDataSO;
class TowerDataSO;
struct TowerMechanismDefinition;

// Makes what units start with from their content records.
class UnitDefinitionFactory {
public:
    // A record whose numbers make no unit is an argument error, and so is a missing one.
    static GameplayUnitDefinitionPtr Create(const ObstacleDataSO* data);
    static GameplayUnitDefinitionPtr Create(const TowerDataSO* data,
                                            const TowerMechanismDefinition& mechanism);
    static GameplayUnitDefinitionPtr Create(const GeneDataSO* data);
    // The same one as long as the record stays as it is.
    static GameplayUnitDefinitionPtr Create(const EnemyDataSO* data);
    // A tower or gene of the content registry: what can be saved.
    static GameplayUnitDefinitionPtr Create(std::string_view contentId);

    static std::string ComputeVersion(const EnemyDataSO& data, float mass);
    static std::string ComputeVersion(const GeneDataSO& data, float mass);
    static std::string ComputeVersion(const TowerDataSO& data, float mass,
                                      std::span<const UnitAttributeBase> additionalAttributes,
                                      float attackSpeedMaximum);

    // By the cells that it covers.
    static float ResolveShapeMass(GridCellsShape shape);
    static std::int64_t ResolveEnemyHealth(float health);

    // Fits the saved health and armor to today's content. What can't be restored is an error.
    static void ValidateSnapshot(UnitPersistentSnapshot& snapshot, std::string_view expectedContentId);
    static void ValidateSnapshot(UnitPersistentSnapshot& snapshot,
                                 const GameplayUnitDefinitionPtr& definition);
    // The limits alone.
    static void NormalizeSnapshotResources(UnitPersistentSnapshot& snapshot, std::string_view contentId);
};

}  // namespace game
