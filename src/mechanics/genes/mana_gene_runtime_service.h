#pragma once

#include <optional>
#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"

#include <cstdint>

namespace engine {
class SceneObject;
}

namespace game {

struct ManaGeneRuntimeDefinitions;
class EnemyBase;
class TowerBase;

class AbilitySystemComponent;
class GameplayCatalogSet;
class GeneBase;
struct ManaGeneGrowthConfiguration;
struct ManaGeneRuntimeConfiguration;

// Genes that earn mana, spend it or grow with it.
class ManaGeneRuntimeService {
public:
    // UNBUILT: must register the ability "GameplayAbility.Passive.ManaGeneProjectile".
    static AbilityRuntimeId RegisterManaGeneGameplayDefinitions(GameplayCatalogSet&) { return {}; }
    // UNBUILT: must answer the source's manafire growth.
    float ResolveManafireTNTBonusDamagePercent(SceneObject* /*source*/) const { return {}; }
    // UNBUILT: must add the source's manablight growth.
    std::int32_t ResolveManablightProjectilePoisonStack(SceneObject* /*source*/,
                                                        std::int32_t baseStack) const {
        return baseStack;
    }
    // UNBUILT: must say whether the gene gives something to its neighbours.
    bool TryGetManaGeneLinkSource(std::int32_t /*objectId*/, SceneObject* /*source*/) const { return {}; }
    // UNBUILT: must give it.
    void ApplyManaGeneLink(SceneObject* /*target*/, AbilitySystemComponent*, std::int32_t /*sourceId*/,
                           std::int32_t /*count*/) {}
    // UNBUILT: must take it all back.
    void ClearManaGeneLinks(SceneObject* /*target*/) {}
    // UNBUILT: must let the gene grow with mana.
    void RegisterManaGeneGrowthSource(GeneBase*, const ManaGeneGrowthConfiguration&) {}
    // UNBUILT: must end that.
    void RemoveManaGeneGrowthSource(std::int32_t /*objectId*/) {}
    // UNBUILT: must start the gene's mechanism.
    void RegisterManaGeneRuntimeSource(GeneBase*, EntityHandle, const ManaGeneRuntimeConfiguration&) {}
    // UNBUILT: must stop it.
    void RemoveManaGeneRuntimeSource(std::int32_t /*objectId*/) {}
    // UNBUILT: must take up a restored gene's mana and growth.
    void NotifyManaGeneRestored(GeneBase*) {}
    // UNBUILT: must let the tower's blighted orb settle this attack on the enemy.
    void TryConsumeBlightedManaSettlement(TowerBase*, std::int32_t /*sourceObjectId*/,
                                          std::int32_t /*attackSerial*/, EnemyBase*) {}

    // UNBUILT: must listen to mana, weight and the level.
    void InitializeManaGeneGameplay(const ManaGeneRuntimeDefinitions&) {}
    // UNBUILT: both must stop every gene.
    void ShutdownManaGeneGameplay() {}
    void Shutdown() {}
    // UNBUILT: must forget the gene and its links.
    void OnManaGeneGameplayEntityReleased(std::int32_t /*objectId*/, bool /*forget*/) {}
    // UNBUILT: these two must give the attack that the item holds ready, or gives this round.
    std::optional<float> TryGetManaWateringCanPendingAttack(const SceneObject*) const { return {}; }
    std::optional<float> TryGetManaNestRoundAttack(const SceneObject*) const { return {}; }
};

}  // namespace game
