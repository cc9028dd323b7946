/*
 * Keeps one binding for each tower object and decides when it is created, called and dropped. A
 * configuration is stored by entity first; the passive ability then activates the mechanism, waits
 * on the guard routine and takes everything down when that ends. Combat, kill, fruit and seed tick
 * events go through DispatchTo, which works on a copy of the chosen bindings, since handlers may
 * change the map. The getters look up a tower's binding and answer 0 or null without one. After
 * DisposeRuntime the service stays out of use, as disposed_ is never reset here.
 */
#include "mechanics/towers/tower_mechanic_runtime_service.h"

#include "combat/ability_system/abilities/ability_context.h"
#include "combat/ability_system/definitions/ability.h"
#include "combat/ability_system/definitions/ability_definition.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/session/session_screen_bounds_cache.h"
#include "combat/statuses/frozen_effect_service.h"
#include "combat/statuses/gameplay_ability_owner_resolver.h"
#include "combat/statuses/status_session.h"
#include "core/events/events_manager.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/scope_exit.h"
#include "engine/time/waits.h"
#include "field/bullets/bullet_runtime.h"
#include "field/enemies/enemy_boss.h"
#include "field/entities/tower_base.h"
#include "mechanics/links/connector_runtime_service.h"
#include "mechanics/towers/guard_combat_runtime_service.h"
#include "mechanics/towers/tower_mechanic_runtime_binding.h"
#include "mechanics/towers/trap_runtime_service.h"
#include "run/loop/level_manager.h"

namespace game {
namespace {

using Kind = TowerMechanicKind;

// Registration and InitializeTowerMechanicGameplay both use this id, so the ability that is
// resolved is the one registered here.
constexpr std::string_view kPassiveAbilityAssetId = "GameplayAbility.Passive.TowerMechanic";
constexpr int kBloodLaserEffectPoolCapacity = 32;
// Used for a fresh freeze only; a refresh passes on the mass factor that the enemy's freeze
// already has.
constexpr float kBeamFreezeMassFactor = 2;

// Even with this choice DispatchTo leaves out bindings that are no longer active.
constexpr auto kEveryBinding = [](const TowerMechanicRuntimeBinding&) { return true; };

}  // namespace

// While it runs, the tower's mechanism, laser, traps and connectors are switched on, and a guard keeps watch.
class TowerMechanicPassiveAbility final : public GameplayAbility {
public:
    bool CanRebuildPassiveFromSave() const override { return true; }

    Task<void> ActivateAsync(AbilityContext context, CancellationToken token) override {
        const Ref<EntityWithData> owner = GameplayAbilityOwnerResolver::Resolve(context);
        // Leaving here is harmless for the cleanup, as the run has no number yet and has switched
        // nothing on.
        if (!owner || !owner->Services()) co_return;
        // Holding the services keeps them, however late this run ends.
        const std::shared_ptr<const CombatHostServices> services = owner->Services();
        TowerMechanicRuntimeService& mechanics = *services->TowerMechanics();
        const EntityHandle entity = context.Owner();
        // The newest run of an entity owns its mechanisms. Say run 7 still waits when run 8 starts
        // for the same entity: the map then holds 8, so when 7 ends it finds a number that isn't
        // its own and leaves what 8 has switched on alone.
        const std::uint64_t run = mechanics.passiveRuns_[entity] = ++mechanics.lastPassiveRun_;
        // The owner is tested again on each call, because it may have gone while the coroutine was
        // suspended or during one of the steps.
        const auto isCurrent = [&] {
            return owner && mechanics.session_.IsCurrent(&owner->Object(), entity);
        };
        const auto goesOn = [&] { return isCurrent() && !token.IsCancelled(); };

        CombatCleanupBatch batch;
        try {
            // Each step asks goesOn anew, since the one before it may have removed the unit or
            // cancelled the run.
            if (goesOn()) mechanics.ActivateTowerMechanic(entity);
            if (goesOn()) mechanics.LaserTowers()->ActivateLaserTowerMechanic(entity);
            if (goesOn()) services->Traps()->Activate(entity);
            if (goesOn()) services->Connectors()->Activate(entity);
            // The run stays suspended here for as long as the guard routine lasts. The cleanup
            // below follows as soon as it returns, so this wait sets how long the mechanisms stay
            // on.
            if (goesOn()) co_await services->GuardCombat()->RunGuardMechanicAsync(entity, token);
        } catch (...) {
            // The failure is kept until the cleanup is done. After a cancellation whatever was
            // thrown is dropped, because an exception is then the expected way out of the wait.
            if (!token.IsCancelled()) batch.Record(std::current_exception());
        }

        const auto latest = mechanics.passiveRuns_.find(entity);
        if (latest != mechanics.passiveRuns_.end() && latest->second == run) {
            // Erased before the calls below, so that an entry written by a new run during them
            // isn't removed by this one.
            mechanics.passiveRuns_.erase(latest);
            // The release of a unit that is no longer current has seen to the rest.
            batch.Run([&] { services->Traps()->Deactivate(entity); });
            // Each step may release the unit, hence the fresh test before the next.
            if (isCurrent()) batch.Run([&] { services->Connectors()->Deactivate(entity); });
            if (isCurrent())
                batch.Run([&] { mechanics.LaserTowers()->DeactivateLaserTowerMechanic(entity); });
            // The tower's own mechanism was switched on first and goes last.
            if (isCurrent()) batch.Run([&] { mechanics.DeactivateTowerMechanic(entity); });
        }
        // Thrown only now, so that a failure in one step doesn't keep the later ones from running.
        batch.ThrowIfFailed();
    }
};

void TowerMechanicRuntimeService::RegisterTowerMechanicGameplayDefinitions(GameplayCatalogSet& catalogs) {
    // The ability class has no fields; what a run needs is in its coroutine frame and in
    // passiveRuns_. Runs of several towers can therefore overlap on one logic object.
    const GameplayAbilityDefinitionBuilder builder{.assetId = std::string(kPassiveAbilityAssetId),
                                                   .executionPolicy = GameplayAbilityExecutionPolicy::Passive,
                                                   .logic = std::make_shared<TowerMechanicPassiveAbility>()};
    catalogs.abilities.Register(builder.Build());
}

// The modifiers and the laser tower callback get this while the service is still being built. They
// may store it, but mustn't call through it before construction is over.
TowerMechanicRuntimeService::TowerMechanicRuntimeService(const StatusSession& session)
    : session_(session),
      modifiers_(session, *this),
      laserTowers_(session, [this](EntityHandle entity) { return HasLivePassiveAbility(entity); }),
      seedActivations_(session),
      bloodLaserBoundsCache_(std::make_shared<SessionScreenBoundsCache>()) {}

TowerMechanicRuntimeService::~TowerMechanicRuntimeService() = default;

bool TowerMechanicRuntimeService::IsSessionCurrent() const {
    return !disposed_ && session_.isActive();
}

void TowerMechanicRuntimeService::InitializeTowerMechanicGameplay() {
    // The definitions must have been registered in the catalogs by now, or there is nothing to
    // resolve.
    passiveAbilityId_ = session_.world.Catalogs().abilities.Resolve(kPassiveAbilityAssetId);
    bloodLaserEffectPool_.Initialize(kBloodLaserEffectPoolCapacity);
    seedActivations_.Initialize();
    // There may be no level yet. Activating or configuring a mechanism tries again later.
    EnsureTowerMechanicLevelEvents();
    using Self = TowerMechanicRuntimeService;
    // Both listeners need their counterpart in DisposeRuntime, with the same event type and
    // method, or events would still reach a service that is gone.
    EventsManager::AddEventListening<EventType::T2_OnEnemyDeadIndividual>(
        this, &Self::DispatchTowerMechanicEnemyKilled);
    EventsManager::AddEventListening<EventType::T2_OnEnemyDead>(this,
                                                                &Self::DispatchTowerMechanicAnyEnemyDead);
    fruitCreated_ = SeedManager::OnFruitCreated.Subscribe(
        [this](const auto&...) { DispatchTowerMechanicFruitCreated(); });
    dispatch_.StartListening();
}

void TowerMechanicRuntimeService::DisposeRuntime() {
    // Makes a second call do nothing. It also turns IsSessionCurrent false before anything is
    // taken down, so events raised by the teardown no longer reach a binding through DispatchTo.
    if (std::exchange(disposed_, true)) return;
    using Self = TowerMechanicRuntimeService;
    EventsManager::RemoveEvent<EventType::T2_OnEnemyDeadIndividual>(this,
                                                                    &Self::DispatchTowerMechanicEnemyKilled);
    EventsManager::RemoveEvent<EventType::T2_OnEnemyDead>(this, &Self::DispatchTowerMechanicAnyEnemyDead);
    fruitCreated_.Disconnect();
    levelEvents_.Clear();
    configurations_.clear();
    passiveAbilityId_ = {};

    CombatCleanupBatch batch;
    batch.Dispose(&laserTowers_);
    batch.Dispose(&dispatch_);
    // The map is emptied before the first binding is disposed, so a teardown that calls back finds
    // neither itself nor its neighbours. The loop holds the old map until it ends.
    for (const auto& entry : std::exchange(bindings_, {})) batch.Dispose(entry.second);
    batch.Dispose(&modifiers_);
    bloodLaserEffectPool_.Shutdown();
    batch.Dispose(&seedActivations_);
    batch.ThrowIfFailed();
}

// ---- the life of a mechanism

TowerMechanicRuntimeService::BindingPtr TowerMechanicRuntimeService::FindBinding(
    std::int32_t objectId) const {
    // The pointer leads into the map; the shared_ptr is copied out so that the caller's binding
    // survives its removal.
    const BindingPtr* binding = bindings_.Find(objectId);
    return binding ? *binding : nullptr;
}

TowerMechanicRuntimeService::BindingPtr TowerMechanicRuntimeService::FindBinding(
    const SceneObject* owner) const {
    return owner ? FindBinding(owner->InstanceId()) : nullptr;
}

TowerMechanicRuntimeService::BindingPtr TowerMechanicRuntimeService::TryGetTowerMechanicBinding(
    const TowerBase* tower) const {
    // Unlike FindBinding this needs a live session. The teardown uses FindBinding, so it still
    // works when the session has ended.
    return tower && IsSessionCurrent() ? FindBinding(&tower->Object()) : nullptr;
}

bool TowerMechanicRuntimeService::IsActive(const Binding& binding) const {
    // A binding can outlast its entity, so the handle is checked as well as the tower.
    return IsSessionCurrent() && binding.IsAlive() && session_.world.Entities().IsValid(binding.Entity);
}

void TowerMechanicRuntimeService::DisposeBinding(std::int32_t objectId) {
    const BindingPtr binding = FindBinding(objectId);
    if (!binding) return;
    // Removed before it is disposed: calls that come back during the teardown find no binding and
    // can't dispose it twice. The local pointer keeps it alive until the end.
    bindings_.Remove(objectId);
    binding->Dispose();
}

void TowerMechanicRuntimeService::SetTowerMechanicPassiveConfig(
    EntityHandle entity, const TowerMechanicConfiguration& configuration) {
    if (disposed_) return;
    // Stored first, because ActivateTowerMechanic reads it from here.
    configurations_.insert_or_assign(entity, configuration);
    const BindingPtr binding = TryGetTowerMechanicBinding(session_.entityMap.TryGetTower(entity));
    // A binding of this very entity is changed in place. If there is none, or it belongs to
    // another entity of the same object, a running passive ability calls for a new one. Without
    // such an ability the configuration just waits until one starts.
    if (binding && binding->Entity == entity)
        binding->Reconfigure(configuration);
    else if (HasLivePassiveAbility(entity))
        ActivateTowerMechanic(entity);
    EnsureTowerMechanicLevelEvents();
}

void TowerMechanicRuntimeService::RemoveTowerMechanicPassiveConfig(EntityHandle entity) {
    // Erased first, so that an activation set off by the teardown finds no configuration and
    // stops.
    configurations_.erase(entity);
    DeactivateTowerMechanic(entity);
}

void TowerMechanicRuntimeService::ActivateTowerMechanic(EntityHandle entity) {
    const Ref<TowerBase> tower = session_.entityMap.TryGetTower(entity);
    // Asked twice, since disposing the old binding may call out and end the session, the unit or
    // its configuration.
    const auto canActivate = [&] {
        return IsSessionCurrent() && configurations_.contains(entity) && tower &&
               session_.IsCurrent(&tower->Object(), entity);
    };
    if (!canActivate()) return;
    const std::int32_t key = tower->Object().InstanceId();
    DisposeBinding(key);
    // An activation nested in that disposal may already have put a binding under this key; that
    // one stays.
    if (!canActivate() || bindings_.Contains(key)) return;

    const auto binding = std::make_shared<Binding>(*this, *tower, entity, configurations_.at(entity));
    // Entered before Activate, so that calls back into the service during the activation find the
    // binding.
    bindings_.InsertOrAssign(key, binding);
    CombatCleanupBatch batch;
    batch.Run([&] {
        binding->Activate();
        modifiers_.RestoreRetainedRage(tower.Get());
        EnsureTowerMechanicLevelEvents();
    });
    // Takes back only its own binding. If another has replaced it during the failed activation,
    // that one is left alone.
    if (batch.HasFailures() && FindBinding(key) == binding) batch.Run([&] { DisposeBinding(key); });
    batch.ThrowIfFailed();
}

void TowerMechanicRuntimeService::DeactivateTowerMechanic(EntityHandle entity) {
    const TowerBase* tower = session_.entityMap.TryGetTower(entity);
    const BindingPtr binding = tower ? FindBinding(&tower->Object()) : nullptr;
    // A late call for an earlier entity of the same object mustn't take down the binding of the
    // present one.
    if (!binding || binding->Entity != entity) return;
    CombatCleanupBatch batch;
    batch.Run([&] { DisposeBinding(binding->OwnerId); });
    // The modifiers are released only if no new binding has taken the place meanwhile and the unit
    // is still current. For a unit that has been released, OnTowerMechanicEntityReleased does
    // this.
    if (!bindings_.Contains(binding->OwnerId) && session_.IsCurrent(binding->OwnerObject.Get(), entity))
        batch.Run([&] { modifiers_.OnEntityReleased(binding->OwnerId); });
    batch.ThrowIfFailed();
}

// Goes by the object alone, whatever entity the binding was made for. The modifiers are released
// even if the disposal fails.
void TowerMechanicRuntimeService::OnTowerMechanicEntityReleased(std::int32_t objectId, bool) {
    CombatCleanupBatch batch;
    batch.Run([&] { DisposeBinding(objectId); });
    batch.Run([&] { modifiers_.OnEntityReleased(objectId); });
    batch.ThrowIfFailed();
}

void TowerMechanicRuntimeService::SetTowerMechanicTagMagnitudes(const TowerBase* tower, float magnitude,
                                                                float secondaryMagnitude) {
    // Without a binding the values are dropped, not stored, and a new binding starts at 0 until
    // they are sent again.
    if (const BindingPtr binding = TryGetTowerMechanicBinding(tower))
        binding->SetTagMagnitudes(magnitude, secondaryMagnitude);
}

void TowerMechanicRuntimeService::PrepareTowerForReload(TowerBase* tower) {
    if (!IsSessionCurrent() || !tower) return;
    modifiers_.PrepareForUnitReload(tower);
    // Looked up only after the call to the modifiers, in case that has removed the binding.
    if (const BindingPtr binding = TryGetTowerMechanicBinding(tower)) binding->PrepareForUnitReload();
    laserTowers_.PrepareLaserTowerForReload(tower);
}

void TowerMechanicRuntimeService::NotifyTowerRestored(TowerBase* tower) {
    if (!IsSessionCurrent() || !tower) return;
    modifiers_.NotifyUnitRestored(tower);
    if (const BindingPtr binding = TryGetTowerMechanicBinding(tower)) binding->NotifyUnitRestored();
    laserTowers_.NotifyLaserTowerRestored(tower);
}

void TowerMechanicRuntimeService::RefreshTowerMechanicLinkDependentBonuses(TowerBase* tower) {
    if (const BindingPtr binding = TryGetTowerMechanicBinding(tower)) binding->RefreshLinkDependentBonuses();
    laserTowers_.RefreshLaserTowerAdjacentRecipients(tower);
}

// ---- the events of the level

void TowerMechanicRuntimeService::EnsureTowerMechanicLevelEvents() {
    LevelManager* level = LevelManager::TryGetExisting();
    // Nothing happens while the level is the same, so this can be called often without subscribing
    // twice.
    if (disposed_ || level == levelManager_.Get()) return;
    // Drops the handlers on the previous level before those on the new one are added.
    levelEvents_.Clear();
    levelManager_ = level;
    if (!level) return;
    levelEvents_.Add(level->OnCombatStart.Subscribe([this] { DispatchTowerMechanicCombatStart(); }));
    levelEvents_.Add(level->OnCombatEnd.Subscribe([this] { DispatchTowerMechanicCombatEnd(); }));
}

void TowerMechanicRuntimeService::DispatchTo(FunctionRef<bool(const Binding&)> isChosen,
                                             FunctionRef<void(Binding&)> handle) {
    // workspace_ is shared like a stack. If the outer dispatch holds entries 0 to 2 and a handler
    // sets off another, the inner one starts at 3 and cuts the list back to 3 when it is done. The
    // copied pointers also keep the bindings alive meanwhile.
    const std::size_t first = workspace_.size();
    // Runs on the throwing way out too, so that an outer dispatch finds its own entries and no
    // more.
    const ScopeExit giveBack([&] { workspace_.resize(first); });
    // Choosing is finished before the first handler runs, since a handler may add or remove
    // bindings and so disturb this loop.
    for (const auto& [id, binding] : bindings_)
        if (isChosen(*binding)) workspace_.push_back(binding);
    CombatCleanupBatch batch;
    // Goes by index because a nested dispatch may make the vector grow and move. Activity is
    // checked right before each call, as an earlier handler may have killed or sold this tower.
    for (std::size_t i = first; i < workspace_.size(); ++i)
        if (IsActive(*workspace_[i])) batch.Run([&] { handle(*workspace_[i]); });
    batch.ThrowIfFailed();
}

void TowerMechanicRuntimeService::DispatchTowerMechanicCombatStart() {
    DispatchTo(kEveryBinding, [](Binding& binding) { binding.HandleCombatStart(); });
    // A second pass, so the start armor comes only after the combat start handlers of all chosen
    // bindings have had their turn.
    DispatchTo(
        [](const Binding& binding) {
            return binding.Is(Kind::CarapacePoisonGun) && binding.Config.startArmor > 0;
        },
        [](Binding& binding) { binding.Tower->AddArmor(binding.Config.startArmor); });
}

void TowerMechanicRuntimeService::DispatchTowerMechanicCombatEnd() {
    CombatCleanupBatch batch;
    // In a batch, so that a failing handler doesn't stop the temporary modifiers from advancing.
    batch.Run([&] { DispatchTo(kEveryBinding, [](Binding& binding) { binding.HandleCombatEnd(); }); });
    // Tested again, as one of the handlers may have ended the session.
    if (IsSessionCurrent()) batch.Run([&] { modifiers_.AdvanceTemporaryCombatModifiers(); });
    batch.ThrowIfFailed();
}

void TowerMechanicRuntimeService::DispatchTowerMechanicEnemyKilled(EnemyBase* enemy,
                                                                   std::int32_t killerEntityId) {
    DispatchTo(
        [&](const Binding& binding) {
            // The killer is given by its persistent id, which is neither the object id that keys
            // bindings_ nor the entity handle.
            return binding.Is(Kind::SelfArmorOnKill, Kind::AdjacentArmorOnKill, Kind::BloodlettingLifesteal,
                              Kind::ShareAttackArmor) &&
                   binding.Tower && binding.Tower->Persistence()->EntityID() == killerEntityId;
        },
        [&](Binding& binding) { binding.HandleEnemyKilled(enemy); });
}

void TowerMechanicRuntimeService::DispatchTowerMechanicAnyEnemyDead(EnemyBase* enemy, const std::string&) {
    DispatchTo([](const Binding& binding) { return binding.IsWall(WallMechanicKind::Blood); },
               [&](Binding& binding) { binding.HandleAnyEnemyDead(enemy); });
}

void TowerMechanicRuntimeService::DispatchTowerMechanicFruitCreated() {
    DispatchTo([](const Binding& binding) { return binding.Is(Kind::ElderwoodAegis); },
               [](Binding& binding) { binding.HandleFruitCreated(); });
}

// ---- seeds

void TowerMechanicRuntimeService::TickSeedActivationGameplay() {
    // Not forced, so the binding's own limit of one refresh a second holds however often this tick
    // comes.
    DispatchTo([](const Binding& binding) { return binding.Is(Kind::GoldConeGun); },
               [](Binding& binding) { binding.RefreshGoldConeCoin(false); });
}

TowerBase* TowerMechanicRuntimeService::TryResolveSeedActivationTarget(const SceneObject* owner,
                                                                       EntityHandle entity, Kind kind) const {
    const BindingPtr binding = FindBinding(owner);
    // Entity and kind must still be those the seed activation started with. If the tower has been
    // reloaded or given another kind since, the answer is null and the late result is dropped.
    return binding && IsActive(*binding) && binding->Entity == entity && binding->Is(kind)
               ? binding->Tower.Get()
               : nullptr;
}

void TowerMechanicRuntimeService::NotifySeedActivationCompleted(const SceneObject* owner, EntityHandle entity,
                                                                Kind kind, std::int32_t activatedCount,
                                                                std::span<const SeedHandle> createdHandles) {
    // A target means that the owner has a binding, so the second lookup needs no test.
    if (TryResolveSeedActivationTarget(owner, entity, kind))
        FindBinding(owner)->HandleActivatedSeeds(activatedCount, createdHandles);
}

void TowerMechanicRuntimeService::ExecuteTowerSeedActivationFirstHit(SceneObject* owner, EntityHandle entity,
                                                                     Kind kind, BulletRuntime& bullet,
                                                                     const BulletHitContext& hit,
                                                                     float radius,
                                                                     SeedActivationBuffers& buffers) {
    seedActivations_.ExecuteFirstHit(owner, entity, kind, bullet, hit, radius, buffers);
}

// ---- what a tower has from its mechanism

const TowerMechanicConfiguration* TowerMechanicRuntimeService::TryGetConfiguration(
    const TowerBase* tower) const {
    const BindingPtr binding = TryGetTowerMechanicBinding(tower);
    // Points into the binding, so use it at once: it is good only while that binding lives, and
    // Reconfigure may change what it shows.
    return binding ? &binding->Config : nullptr;
}

float TowerMechanicRuntimeService::GetTowerWeightAttackBonus(const TowerBase* tower) const {
    const BindingPtr binding = TryGetTowerMechanicBinding(tower);
    return binding ? binding->BonusOf(Binding::Source::WeightAttack) : 0;
}

float TowerMechanicRuntimeService::GetTowerCoinAttackPercent(const TowerBase* tower) const {
    const BindingPtr binding = TryGetTowerMechanicBinding(tower);
    // A negative percentage is reported as 0, so this source can't lower the attack.
    return binding ? std::max(0.f, binding->ResolveCoinAttackPercent()) : 0;
}

float TowerMechanicRuntimeService::GetTowerNeighborSellAttackBonus(const TowerBase* tower) const {
    const BindingPtr binding = TryGetTowerMechanicBinding(tower);
    return binding ? binding->BonusOf(Binding::Source::NeighborSellAttack) : 0;
}

float TowerMechanicRuntimeService::GetTowerArmorAttackBonus(const TowerBase* tower) const {
    const BindingPtr binding = TryGetTowerMechanicBinding(tower);
    return binding ? binding->BonusOf(Binding::Source::ArmorAttack) : 0;
}

float TowerMechanicRuntimeService::GetCrimsonDetonatorExplosionRadiusBonusPct(const TowerBase* tower) const {
    const BindingPtr binding = TryGetTowerMechanicBinding(tower);
    return binding ? std::max(0.f, binding->CrimsonDetonatorRadiusBonusPct()) : 0;
}

std::int32_t TowerMechanicRuntimeService::GetBloodLaserRageBounceBonus(const TowerBase* tower) const {
    const BindingPtr binding = TryGetTowerMechanicBinding(tower);
    return binding ? binding->ResolveBloodLaserBounceBonus() : 0;
}

float TowerMechanicRuntimeService::GetTowerMechanicProjectileTagMagnitude(const TowerBase* tower) const {
    const BindingPtr binding = TryGetTowerMechanicBinding(tower);
    // For other kinds the answer is 0 even if they have a tag magnitude.
    return binding && binding->Is(Kind::CarapacePoisonGun, Kind::BloodyReaper) ? binding->TagMagnitude() : 0;
}

float TowerMechanicRuntimeService::GetTowerTemporaryCombatWeight(const TowerBase* tower) const {
    const BindingPtr binding = TryGetTowerMechanicBinding(tower);
    return binding ? binding->TemporaryCombatWeight() : 0;
}

// ---- towers that protect the armor of their neighbours

bool TowerMechanicRuntimeService::HasTowerMechanicLinkProvider(std::int32_t objectId,
                                                               const SceneObject* source) const {
    // The provider is found by objectId; source only has to be non-null.
    const BindingPtr binding = source && IsSessionCurrent() ? FindBinding(objectId) : nullptr;
    return binding && binding->ProvidesLinkEffects() && session_.world.Entities().IsValid(binding->Entity);
}

void TowerMechanicRuntimeService::ApplyTowerMechanicLinkProvider(SceneObject* target, AbilitySystemComponent*,
                                                                 std::int32_t sourceId, std::int32_t count) {
    if (const BindingPtr binding = FindBinding(sourceId))
        modifiers_.ApplyTowerMechanicLinkProvider(target, binding->OwnerObject.Get(), count);
}

float TowerMechanicRuntimeService::ResolveKeepArmorPercent(const TowerMechanicConfiguration& configuration,
                                                           float tagMagnitude, bool isFrostItem) {
    // The tag adds to the first two kinds only. With keepArmor 20, a tag of 5 gives 25. The heavy
    // gun's value is passed on as configured.
    switch (configuration.kind) {
        case Kind::AegisGuard:
        case Kind::AegisBulwark: return std::max(0.f, configuration.keepArmor + tagMagnitude);
        case Kind::HeavyAegisGun: return configuration.keepArmor;
        // A target with the Freeze tag gets the multiplied share: keepArmor 10 and a multiplier of
        // 2 give 20, while other targets get 10.
        case Kind::FrostAegis:
            return std::max(0.f,
                            configuration.keepArmor * (isFrostItem ? configuration.frostKeepMultiplier : 1));
        default: return 0;
    }
}

float TowerMechanicRuntimeService::ResolveOrdinaryKeepArmorPercent(const SceneObject* source,
                                                                   const SceneObject* target) const {
    const BindingPtr binding = FindBinding(source);
    const auto* item = target ? target->TryGet<FieldItem>() : nullptr;
    if (!binding || !item) return 0;
    // The Freeze tag is looked for on the protected item, not on the tower that protects it.
    return ResolveKeepArmorPercent(binding->Config, binding->TagMagnitude(), item->HasTag(EItemTag::Freeze));
}

float TowerMechanicRuntimeService::ResolveOrdinaryDamageNegateChance(const SceneObject* source) const {
    const BindingPtr binding = FindBinding(source);
    return binding ? std::max(0.f, binding->Config.adjacentDamageNegateChancePct) : 0;
}

void TowerMechanicRuntimeService::ApplyVeskBeamFreezeAndGrowDamage(BulletRuntime& bullet, EnemyBase* enemy,
                                                                   DamageInfo& hit,
                                                                   const ProjectileHitRuleSpec& rule) {
    // Without a duration the hit is left as it is; the damage doesn't grow either.
    if (!IsSessionCurrent() || !enemy || rule.Duration <= 0) return;
    // Freezing may destroy the enemy, so it is tested again through this reference before the
    // damage grows.
    const Ref<EnemyBase> target = enemy;
    // The tower named by the rule goes before the one that the bullet carries.
    TowerBase* tower = rule.SourceTower ? rule.SourceTower.Get() : bullet.Refs.SourceTower.Get();
    // The bullet's source object comes first; the tower's own source steps in only if the bullet
    // has none.
    SceneObject* source =
        bullet.Refs.SourceObject || !tower ? bullet.Refs.SourceObject.Get() : tower->GetSource();
    FrozenEffectService& freezes = *session_.services.FrozenEffects();
    FrozenStatusSnapshot frozen;
    bool applied = false;
    // An enemy that isn't frozen gets a new freeze, and a frozen one has its freeze refreshed,
    // unless it is a boss: its freeze isn't prolonged by further hits.
    if (!enemy->TryGetFrozenSnapshot(frozen))
        freezes.TryApply(enemy, tower, source, rule.Duration, kBeamFreezeMassFactor, false, applied);
    else if (!dynamic_cast<const EnemyBoss*>(enemy))
        freezes.TryRefresh(enemy, tower, source, rule.Duration, frozen.MassFactor, applied);

    // What counts is that the enemy is frozen now, whether by this hit or an earlier one. A boss
    // whose freeze wasn't refreshed thus still lets the damage grow.
    if (!target || !target->HasFrozenStatus() || rule.Percent <= 0) return;
    // A Percent of 25 gives a factor of 1.25, which turns 100 damage into 125.
    const float factor = 1 + rule.Percent * 0.01f;
    hit.damage = DamageIntMath::CeilMultiply(hit.damage, factor);
    // The bullet keeps its raised damage, so the growth compounds over hits: at 50 percent, 100
    // becomes 150 and then 225.
    bullet.Combat.Damage = DamageIntMath::CeilMultiply(bullet.Combat.Damage, factor);
}

}  // namespace game
