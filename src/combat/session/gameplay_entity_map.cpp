#include "combat/session/gameplay_entity_map.h"

namespace game {

// UNBUILT: everything in this file must do what its header says.

std::shared_ptr<GameplayEntityMap> GameplayEntityMap::Create(GameplayAbilitySystemWorld&) {
    return {};
}
void GameplayEntityMap::RegisterRoot(SceneObject*, EntityHandle) {}
void GameplayEntityMap::RegisterAlias(SceneObject*, EntityHandle) {}
void GameplayEntityMap::RebindRoot(SceneObject*, EntityHandle, std::span<const Ref<SceneObject>>) {}
bool GameplayEntityMap::DetachRoot(const SceneObject*, EntityHandle) {
    return {};
}
void GameplayEntityMap::UnregisterObject(const SceneObject*) {}
void GameplayEntityMap::UnregisterEntity(EntityHandle) {}
void GameplayEntityMap::RemoveObjectId(EntityHandle, std::int32_t) {}
EntityHandle GameplayEntityMap::GetEntity(const SceneObject*) const {
    return {};
}
EntityHandle GameplayEntityMap::GetRegisteredEntity(const SceneObject*) const {
    return {};
}
SceneObject* GameplayEntityMap::TryGetObject(EntityHandle) const {
    return {};
}
IDamageable* GameplayEntityMap::TryGetDamageable(EntityHandle) const {
    return {};
}
TowerBase* GameplayEntityMap::TryGetTower(EntityHandle) const {
    return {};
}
EnemyBase* GameplayEntityMap::TryGetEnemy(EntityHandle) const {
    return {};
}
GeneBase* GameplayEntityMap::TryGetGene(EntityHandle) const {
    return {};
}
bool GameplayEntityMap::TryGetMovement(EntityHandle, Transform*&, LightBody2D*&,
                                       IGameplayMovementLock*&) const {
    return {};
}
std::string_view GameplayEntityMap::ResolveSourceId(EntityHandle) const {
    return {};
}

}  // namespace game
