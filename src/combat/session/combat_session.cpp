#include "combat/session/combat_session.h"

namespace game {

// UNBUILT: everything in this file must do what its header says.

struct CombatSessionContent {};
CombatSession::~CombatSession() = default;
void CombatSession::Dispose() {}
void CombatSession::SetGameplayPaused(bool) {}
void CombatSession::Tick(bool) {}
void CombatSession::SetCombatPhase(bool) {}
void CombatSession::FlushWeightConsumers() {}
LightPhysicsQueries* CombatSession::ProjectileQueries() const {
    return {};
}
bool CombatSession::IsCurrentEntity(const SceneObject*, EntityHandle) const {
    return {};
}
std::shared_ptr<UnitState> CombatSession::BindUnitState(EntityWithData*,
                                                        const std::shared_ptr<const GameplayUnitDefinition>&,
                                                        UnitContext) {
    return {};
}
bool CombatSession::RegisterTower(TowerBase*, const TowerMechanismDefinition&) {
    return {};
}
bool CombatSession::IsTowerMechanicManaged(const TowerBase*) const {
    return {};
}
void CombatSession::RegisterEnemy(EnemyBase*) {}
void CombatSession::MarkEnemyDead(EnemyBase*) {}
void CombatSession::NotifyEnemyDying(EnemyBase*, EntityHandle, SceneObject*) {}
void CombatSession::ReleaseEntity(SceneObject*, bool) {}
EntityHandle CombatSession::EnsureSessionEntity(SceneObject*) {
    return {};
}
AbilitySystemComponent* CombatSession::EnsureSessionAbilitySystem(SceneObject*) {
    return {};
}
AbilitySystemComponent* CombatSession::ResolveTowerAbilitySystem(TowerBase*) {
    return {};
}
bool CombatSession::IsValidEntity(EntityHandle) const {
    return {};
}
void CombatSession::RegisterUnitDefinition(const std::shared_ptr<const GameplayUnitDefinition>&) {}
void CombatSession::ReleaseSkillSupport(SceneObject*) {}
void CombatSession::ClearLinkedProjectileProviders(SceneObject*) {}
bool CombatSession::TryBeginSheepTransform(EnemyBase*, TowerBase*, const std::string&,
                                           std::function<void(EnemyBase*)>) {
    return {};
}
bool CombatSession::IsPendingSheepTransform(EnemyBase*) const {
    return {};
}
void CombatSession::CancelPendingSheepTransform(SceneObject*) {}
void CombatSession::PrepareSheepTowerForLoad(TowerBase*) {}
GameplaySource CombatSession::ResolveSheepGameplaySource(TowerBase*, SceneObject*) {
    return {};
}
void CombatSession::AppendManaWeaponRules(IProjectileRuleWriter&, EntityHandle) {}
void CombatSession::AppendManaMechanicProjectileRules(EntityHandle, GameplayEvent&) {}
float CombatSession::ResolveManafireTNTBonusDamagePercent(SceneObject*) const {
    return {};
}
std::int32_t CombatSession::ResolveManablightProjectilePoisonStack(SceneObject*, std::int32_t) const {
    return {};
}
std::int32_t CombatSession::ResolveDynamicGeneProjectileStacks(SceneObject*, TowerBase*) const {
    return {};
}
void CombatSession::ReflectDamageLifecyclePoison(EnemyBase*, TowerBase*, SceneObject*) {}
Subscription CombatSession::SubscribeManaDelta(
    std::function<void(SceneObject*, std::int32_t, std::int32_t)>) {
    return {};
}
void CombatSession::CaptureRuntimeRows(std::vector<CombatRuntimeRow>&) const {}
bool CombatSession::Remembers(std::int32_t) const {
    return {};
}

}  // namespace game
