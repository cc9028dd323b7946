/*
 * Gives towers a laser attack by keeping one binding per tower object, stored by the object's id,
 * beside configurations stored by entity handle. A binding needs both a configuration and a live
 * passive ability; these may come in either order, and the later one creates it. Kills and coin
 * changes are passed on to the live bindings, while the other calls look up one tower's binding
 * and forward to it. The loaded assets double as the mark that the service is running, so
 * initialization must come before activation.
 */
#include "field/bullets/laser_tower_runtime_service.h"

#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/content/towers/laser_tower_theme.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/session/session_screen_bounds_cache.h"
#include "core/events/events_manager.h"
#include "economy/coin_manager.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/scratch_list.h"
#include "engine/content/assets.h"
#include "field/bullets/laser_tower_binding.h"
#include "field/entities/tower_base.h"
#include "presentation/effects/area_sprite_variant_utility.h"

namespace game {
namespace {

constexpr std::string_view kLaserTrailBulletResourcePath = "Prefabs/Bullet/Laser_Bullet/Laser_Bullet_Red";
constexpr std::string_view kLaserTrailBulletTemplateResourcePath =
    "SO/BulletRuntime/Templates/Projectile/TrailBullet_RuntimeTemplate";
constexpr std::string_view kLaserLavaAreaResourcePath = "Prefabs/Bullet/Bullet_LavaArea";
constexpr std::string_view kLaserExplosionResourcePath = "Prefabs/Bullet/Bullet_Explosion";

}  // namespace

using Service = LaserTowerRuntimeService;

Service::LaserTowerRuntimeService(const StatusSession& session,
                                  std::function<bool(EntityHandle)> hasLivePassiveAbility)
    : session_(session), hasLivePassiveAbility_(std::move(hasLivePassiveAbility)) {}

void Service::InitializeLaserTowerGameplay() {
    // Without this a second initialization would keep the bindings and listeners of the one
    // before.
    Dispose();
    laserEffectPool_.Initialize(LaserProjectileEffect::InitialPoolCount);
    laserBoundsCache_ = std::make_shared<SessionScreenBoundsCache>();
    const Ref<SceneObject> lava = Load<SceneObject>(kLaserLavaAreaResourcePath);
    assets_ = std::make_shared<LaserTowerAssets>(LaserTowerAssets{
        .TrailBullet = Load<SceneObject>(kLaserTrailBulletResourcePath),
        .TrailBulletTemplate = Load<BulletTemplateAsset>(kLaserTrailBulletTemplateResourcePath),
        .LavaArea = lava,
        .LavaVariants = AreaSpriteVariantUtility::ResolveVariantSprites(lava.Get()),
        .Explosion = Load<SceneObject>(kLaserExplosionResourcePath)});
    for (const auto& [start, end] : LaserTowerVisualTheme::All)
        BulletTrailVisualProxy::PrewarmTintGradient(start, end);
    EventsManager::AddEventListening<EventType::T2_OnEnemyDeadIndividual>(
        this, &Service::DispatchLaserTowerEnemyKilled);
    CoinManager::OnUpdateCoin.Add(this, &Service::DispatchLaserTowerCoinChanged);
    VirtualCoinManager::OnVirtualCoinChanged.Add(this, &Service::DispatchLaserTowerCoinChanged);
}

// The listeners go first, so that no kill or coin change is dispatched during the teardown, and
// the bindings go while the pool and the assets still exist. The batch holds failures back until
// the end, so one binding that throws doesn't stop the rest of the cleanup.
void Service::Dispose() {
    EventsManager::RemoveEvent<EventType::T2_OnEnemyDeadIndividual>(this,
                                                                    &Service::DispatchLaserTowerEnemyKilled);
    CoinManager::OnUpdateCoin.Remove(this, &Service::DispatchLaserTowerCoinChanged);
    VirtualCoinManager::OnVirtualCoinChanged.Remove(this, &Service::DispatchLaserTowerCoinChanged);
    CombatCleanupBatch batch;
    // The map is emptied before the first binding is disposed, so code called from a disposal
    // finds no binding and can't change the map under the loop.
    for (const auto& [id, binding] : std::exchange(laserTowerBindings_, {})) batch.Dispose(binding);
    laserTowerConfigs_.clear();
    laserEffectPool_.Shutdown();
    assets_ = nullptr;
    batch.ThrowIfFailed();
}

void Service::SetLaserTowerPassiveConfig(EntityHandle entity, const LaserTowerConfiguration& config) {
    // Stored first, since activation requires it, and kept even when the ability isn't live yet.
    laserTowerConfigs_[entity] = config;
    const BindingPtr binding = FindBinding(session_.entityMap.TryGetTower(entity));
    // An object can still carry the binding of an earlier entity. That one isn't reconfigured but
    // replaced, through activation.
    if (binding && binding->Entity() == entity)
        binding->Reconfigure(config);
    else if (hasLivePassiveAbility_(entity))
        ActivateLaserTowerMechanic(entity);
}

void Service::RemoveLaserTowerPassiveConfig(EntityHandle entity) {
    // Erased before the binding goes, so that a listener told by the disposal can't activate the
    // laser again.
    laserTowerConfigs_.erase(entity);
    DeactivateLaserTowerMechanic(entity);
}

void Service::ActivateLaserTowerMechanic(EntityHandle entity) {
    const Ref<TowerBase> tower = session_.entityMap.TryGetTower(entity);
    // Asked twice, because disposing the old binding can run listeners that remove the
    // configuration or the tower, or end the session.
    const auto canActivate = [&] {
        return IsSessionCurrent() && HasConfig(entity) && tower &&
               session_.IsCurrent(&tower->Object(), entity);
    };
    if (!canActivate()) return;
    const std::int32_t key = tower->Object().InstanceId();
    DisposeBinding(key);
    // Taking back the old bonus has told the tower's listeners.
    if (!canActivate() || laserTowerBindings_.Find(key)) return;

    const auto binding = std::make_shared<LaserTowerBinding>(*this, *tower, entity);
    // Stored before it is configured, so that code called by Reconfigure already finds it. If
    // Reconfigure throws, the binding is taken out again before the failure is passed on.
    laserTowerBindings_.InsertOrAssign(key, binding);
    CombatCleanupBatch batch;
    batch.Run([&] { binding->Reconfigure(laserTowerConfigs_.at(entity)); });
    if (batch.HasFailures()) batch.Run([&] { DisposeBinding(key); });
    batch.ThrowIfFailed();
}

// Finds the binding by object and so without the session check, which lets a laser be removed
// after the session has stopped being active. A binding that belongs to another entity on the same
// object stays.
void Service::DeactivateLaserTowerMechanic(EntityHandle entity) {
    const SceneObject* owner = session_.entityMap.TryGetObject(entity);
    if (const BindingPtr binding = FindBinding(owner); binding && binding->Entity() == entity)
        DisposeBinding(owner->InstanceId());
}

void Service::OnLaserTowerEntityReleased(std::int32_t objectId, bool /*forget*/) {
    // Only the object's id is given, so the entity must be read from the binding before that is
    // disposed.
    if (const BindingPtr* binding = laserTowerBindings_.Find(objectId))
        laserTowerConfigs_.erase((*binding)->Entity());
    DisposeBinding(objectId);
}

void Service::DisposeBinding(std::int32_t objectId) {
    const BindingPtr* stored = laserTowerBindings_.Find(objectId);
    if (!stored) return;
    // The copy keeps the binding alive once its map entry is gone. The entry goes first, so a
    // nested call for the same id finds nothing and returns.
    const BindingPtr binding = *stored;
    laserTowerBindings_.Remove(objectId);
    binding->Dispose();
}

Service::BindingPtr Service::FindBinding(const SceneObject* towerObject) const {
    const BindingPtr* binding = towerObject ? laserTowerBindings_.Find(towerObject->InstanceId()) : nullptr;
    return binding ? *binding : nullptr;
}

// Unlike the lookup by object, this one fails outside a current session. With an inactive session
// GetBounceCount can still answer from a stored binding, while GetLaserTowerExtraShotBonus gives
// 0.
Service::BindingPtr Service::FindBinding(const TowerBase* tower) const {
    return tower && IsSessionCurrent() ? FindBinding(&tower->Object()) : nullptr;
}

bool Service::HasActiveBinding(const SceneObject* towerObject) const {
    return IsSessionCurrent() && FindBinding(towerObject);
}

std::int32_t Service::GetBounceCount(const SceneObject* towerObject) const {
    const BindingPtr binding = FindBinding(towerObject);
    return binding ? binding->ResolveBounceCount() : 0;
}

std::int32_t Service::GetPoisonStack(const SceneObject* towerObject) const {
    const BindingPtr binding = FindBinding(towerObject);
    return binding ? binding->ResolvePoisonStack() : 0;
}

std::int32_t Service::GetLaserTowerExtraShotBonus(const TowerBase* tower) const {
    const BindingPtr binding = FindBinding(tower);
    return binding ? binding->ResolveExtraShotBonus() : 0;
}

float Service::GetLaserTowerCoinAttackPercent(const TowerBase* tower) const {
    const BindingPtr binding = FindBinding(tower);
    return binding ? binding->ResolveCoinAttackPercent() : 0;
}

std::int32_t Service::GetLaserTowerArmorBounceBonus(const TowerBase* tower) const {
    const BindingPtr binding = FindBinding(tower);
    return binding ? binding->ResolveArmorBounceBonus() : 0;
}

void Service::SetLaserTowerTagMagnitudes(TowerBase* tower, float primary, float secondary) {
    if (const BindingPtr binding = FindBinding(tower)) binding->SetTagMagnitudes(primary, secondary);
}

void Service::PrepareLaserTowerForReload(TowerBase* tower) {
    if (const BindingPtr binding = FindBinding(tower)) binding->RemoveCoinAttackSource();
}

void Service::NotifyLaserTowerRestored(TowerBase* tower) {
    if (const BindingPtr binding = FindBinding(tower)) binding->RefreshCoinAttackBonus();
}

void Service::RefreshLaserTowerAdjacentRecipients(TowerBase* tower) {
    if (const BindingPtr binding = FindBinding(tower)) binding->RefreshAdjacentRecipients();
}

// Walks a copy of the pointers. A binding disposed during the walk is still visited, so its
// methods must bear a call after Dispose; one added meanwhile waits for the next event.
void Service::ForEachLiveBinding(FunctionRef<void(LaserTowerBinding&)> visit) const {
    if (!IsSessionCurrent()) return;
    const ScratchList<BindingPtr> live;
    for (const auto& [id, binding] : laserTowerBindings_)
        if (session_.world.Entities().IsValid(binding->Entity())) live->push_back(binding);
    for (const BindingPtr& binding : live) visit(*binding);
}

void Service::DispatchLaserTowerEnemyKilled(EnemyBase*, std::int32_t sourceEntityId) {
    ForEachLiveBinding([&](LaserTowerBinding& binding) { binding.HandleEnemyKilled(sourceEntityId); });
}

// Listens to both coin managers and ignores the amount passed, so each binding has to find the
// current sums itself.
void Service::DispatchLaserTowerCoinChanged(std::int32_t) {
    ForEachLiveBinding([](LaserTowerBinding& binding) { binding.RefreshCoinAttackBonus(); });
}

}  // namespace game
