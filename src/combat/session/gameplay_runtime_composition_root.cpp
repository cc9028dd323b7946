/*
 * Builds the combat runtime, keeps the scene's managers supplied with the session's services,
 * drives the session and takes it all down again. Compose makes the bullets first, then the
 * session and its bindings, and hands the bullet world to the driver last. OnUpdate looks for
 * replaced managers before it ticks the session. Release goes the other way round: managers give
 * their services back, then the session goes, then the bullets. Three flags carry the state
 * between these calls, because a release that is asked for during a bullet tick waits until that
 * tick ends.
 */
#include "combat/session/gameplay_runtime_composition_root.h"

#include "combat/ability_system/definitions/projectile_effects.h"
#include "combat/session/combat_session.h"
#include "combat/session/combat_session_content.h"
#include "combat/statuses/combat_runtime_row.h"
#include "economy/storage_box_controller.h"
#include "engine/base/cleanup_batch.h"
#include "engine/registry/register.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/bullets/gameplay_bullets.h"
#include "field/entities/entity_with_data.h"
#include "field/entities/player_controller.h"
#include "field/physics2d/light_physics_system.h"
#include "mechanics/links/link_manager.h"
#include "player/weapon_manager.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"
#include "seeds/seed_manager.h"
#include "seeds/seed_world_driver.h"
#include "skills/skill_manager.h"

#include <limits>

namespace game {

using Root = GameplayRuntimeCompositionRoot;

REGISTER_TYPE(GameplayRuntimeCompositionRoot)
    .Field("lightPhysicsSystem", &Root::lightPhysicsSystem)
    .Field("bulletWorldDriver", &Root::bulletWorldDriver)
    .Field("bulletPrewarmCount", &Root::bulletPrewarmCount)
    .Field("bulletReserveCount", &Root::bulletReserveCount)
    .Field("bulletPrewarmPerFrame", &Root::bulletPrewarmPerFrame)
    .Field("maxSnapshotsPerBullet", &Root::maxSnapshotsPerBullet);

// Which manager of the scene holds which services of the session. A manager that is replaced gives them back
// before its successor gets them.
class Root::ManagerBindings {
public:
    explicit ManagerBindings(CombatSession& session);

    // Runs at composition and on each update. A binding whose manager is still the one found costs
    // only the comparison; a manager that appears late or is swapped gets its services here.
    void Refresh() {
        for (Binding& binding : bindings_) {
            Component* found = binding.find();
            if (binding.manager == found) continue;
            Release(binding);
            // Stored before the bind call, so that a bind that throws halfway is still undone by
            // the next release.
            binding.manager = found;
            if (found) binding.bind(*found);
        }
    }
    void ReleaseAll(CombatCleanupBatch& batch) {
        for (Binding& binding : bindings_) batch.Run(binding, Release);
    }

private:
    // Several bindings can name the same manager, one for each service, and each keeps its own
    // reference to the manager it last served.
    struct Binding {
        Component* (*find)();
        std::function<void(Component&)> bind, unbind;
        Ref<Component> manager = {};
    };

    // The reference is emptied before the unbind call, so a second release of the same binding
    // does nothing, even when the first one threw.
    static void Release(Binding& binding) {
        if (Component* manager = std::exchange(binding.manager, nullptr).Get()) binding.unbind(*manager);
    }
    template <class Manager>
    static Component* Find() {
        if constexpr (std::is_same_v<Manager, PlayerController>)
            return PlayerController::MainPlayer();
        else if constexpr (std::is_same_v<Manager, SeedWorldDriver>)
            return SeedWorldDriver::Current();
        else
            return Manager::TryGetExisting();
    }
    // `unbind` is handed `given` too, or null where the manager has no call of its own for it.
    template <class Manager, class Service, class Bind, class Unbind>
    void Add(Bind Manager::*bind, Unbind Manager::*unbind, Service* given, Service* handedBack) {
        // The lambdas hold the service as a plain pointer, so the session must outlive the release
        // of the bindings. The downcast holds because the manager comes from Find with the same
        // type.
        bindings_.push_back(
            {&Find<Manager>, [=](Component& manager) { (static_cast<Manager&>(manager).*bind)(given); },
             [=](Component& manager) { (static_cast<Manager&>(manager).*unbind)(handedBack); }});
    }
    template <class Manager, class Service, class Bind, class Unbind>
    void Add(Bind Manager::*bind, Unbind Manager::*unbind, Service* service) {
        Add(bind, unbind, service, service);
    }
    // For a manager with a single setter: releasing calls the same setter with null. The cast
    // gives that null the service's pointer type, which the template needs to deduce Service.
    template <class Manager, class Service, class Set>
    void Add(Set Manager::*set, Service* service) {
        Add(set, set, service, static_cast<Service*>(nullptr));
    }

    std::vector<Binding> bindings_;
};

// Only fills the table. No manager is touched until Refresh runs.
Root::ManagerBindings::ManagerBindings(CombatSession& s) {
    using Skills = SkillManager;
    using Player = PlayerController;
    // clang-format off
    Add(&StorageBoxController::BindUnitStates, s.UnitStates());
    Add(&LinkManager::BindGameplaySession, &LinkManager::UnbindGameplaySession, &s);
    Add(&Skills::BindGuardPhantoms, &Skills::UnbindGuardPhantoms, s.GuardPhantoms());
    Add(&Skills::BindCoatingService, &Skills::UnbindCoatingService, s.Coatings());
    Add(&Skills::BindConnectorService, &Skills::UnbindConnectorService, s.Connectors());
    Add(&Skills::BindManaSession, &Skills::UnbindManaSession, &s);
    Add(&Skills::BindIceCreamArmorRule, &Skills::UnbindIceCreamArmorRule, s.IceCreamArmor());
    Add(&Skills::BindDestroyedItemWeightGrowth, &Skills::UnbindDestroyedItemWeightGrowth, s.DestroyedItemWeightGrowth());
    Add(&Skills::BindPlayerRules, &Skills::UnbindPlayerRules, s.PlayerRules());
    Add(&Skills::BindArmorRetention, &Skills::UnbindArmorRetention, s.ArmorRetention());
    Add(&Skills::BindDamageNegation, &Skills::UnbindDamageNegation, s.DamageNegation());
    Add(&Skills::BindWallHitArmor, &Skills::UnbindWallHitArmor, s.WallHitArmor());
    Add(&Skills::BindCursedVaultCurses, &Skills::UnbindCursedVaultCurses, s.CursedVaultCurses());
    Add(&Skills::BindElectronicScaleModifiers, &Skills::UnbindElectronicScaleModifiers, s.ElectronicScaleModifiers());
    Add(&Skills::BindObstacles, &Skills::UnbindObstacles, s.Obstacles());
    Add(&WeaponManager::BindConnectorService, &WeaponManager::UnbindConnectorService, s.Connectors());
    Add(&Player::BindProjectileStatuses, &Player::UnbindProjectileStatuses, s.ProjectileStatuses());
    Add(&Player::BindCampFood, &Player::UnbindCampFood, s.CampFood());
    Add(&SeedManager::BindFruitActivations, &SeedManager::UnbindFruitActivations, s.FruitActivations());
    Add(&SeedWorldDriver::BindFruitActivations, &SeedWorldDriver::UnbindFruitActivations, s.FruitActivations());
    Add(&SaveManager::BindUnitStates, s.UnitStates());
    Add(&SaveManager::BindEnemyTraitPersistence, &SaveManager::UnbindEnemyTraitPersistence, s.EnemyTraits());
    Add(&SaveManager::BindCursedVaultCurses, &SaveManager::UnbindCursedVaultCurses, s.CursedVaultCurses());
    Add(&LevelManager::BindGameplaySession, &LevelManager::UnbindGameplaySession, &s);
    // clang-format on
}

// Defined here because the header only declares ManagerBindings and GameplayBullets, and a
// unique_ptr needs the complete type to destroy them.
Root::GameplayRuntimeCompositionRoot() = default;
Root::~GameplayRuntimeCompositionRoot() = default;

GameplayAbilitySystemWorld* Root::GameplayWorld() const {
    return gameplaySession_ ? gameplaySession_->World() : nullptr;
}

GameplayEntityMap* Root::GameplayEntityMap() const {
    return gameplaySession_ ? gameplaySession_->EntityMap() : nullptr;
}

void Root::BindEntityForContentLoad(EntityWithData* host) {
    if (gameplaySession_ && host) gameplaySession_->EnsureSessionEntity(&host->Object());
}

// The rows are emptied first, so false comes with an empty list, while true with an empty list
// means a session that had nothing to add.
bool Root::TryCaptureRuntimeRows(std::vector<CombatRuntimeRow>& rows) const {
    rows.clear();
    if (gameplaySession_) gameplaySession_->CaptureRuntimeRows(rows);
    return gameplaySession_ != nullptr;
}

CombatRuntimeServiceCounts Root::CaptureRuntimeServiceCounts() const {
    return gameplaySession_ ? gameplaySession_->CaptureRuntimeServiceCounts() : CombatRuntimeServiceCounts();
}

// ---- building

void Root::OnEnable() {
    // The release that is under way composes anew when it ends.
    if (releasingDependencies_ || (shutdownRequested_ && gameplaySession_)) return;
    // Cleared so that the next DisposeRuntimeSystems releases again; while it is set, that call
    // skips the release.
    shutdownRequested_ = false;
    if (!lightPhysicsSystem || !bulletWorldDriver) {
        GameLog::LogError("GameplayRuntimeCompositionRoot 缺少运行时系统引用。", this);
        return SetEnabled(false);
    }
    try {
        Compose();
    } catch (...) {
        GameLog::LogException(std::current_exception(), this);
    }
    // Compose may have thrown, or the driver may have refused the world. Either way the flag is
    // still false, and the parts already built are released before the component switches itself
    // off.
    if (initialized_) return;
    DisposeRuntimeSystems();
    SetEnabled(false);
}

// The order matters: the session must exist before its host services can be bound to the bullets,
// and the flag is set by the last building step, so an exception anywhere earlier leaves it false.
void Root::Compose() {
    bullets_ = std::make_unique<GameplayBullets>(*lightPhysicsSystem, maxSnapshotsPerBullet);
    bullets_->World().Prewarm(bulletPrewarmCount);
    // Passes the largest 32-bit value where TopUpBulletPools passes its share per frame, so this
    // call isn't held to that share.
    ProjectileEffectSpecWriter::Prewarm(bulletPrewarmCount, std::numeric_limits<std::int32_t>::max());
    InitializeGameplayAbilitySystem();
    bullets_->Bind(gameplaySession_->HostServices());
    initialized_ = bulletWorldDriver->Initialize(&bullets_->World(), &bullets_->CollisionBackend());
    if (initialized_)
        bulletWorldDriver->FrameCompleted.Add(this, &Root::FlushWeightConsumersAfterProjectiles);
}

void Root::InitializeGameplayAbilitySystem() {
    gameplaySession_ = CombatSession::Create(CombatSessionContent::Build(&lightPhysicsSystem->Queries()));
    bindings_ = std::make_unique<ManagerBindings>(*gameplaySession_);
    // Managers that already exist get their services now instead of at the first update.
    bindings_->Refresh();
}

// ---- the frame

void Root::OnUpdate() {
    if (shutdownRequested_ || !gameplaySession_) return;
    bindings_->Refresh();
    // Without a state the optional equals neither value below: no pool is topped up, and the
    // session is ticked as outside combat.
    const std::optional<LevelState> state = LevelManager::CurrentState();
    if (initialized_ && state == LevelState::Shop) TopUpBulletPools();
    gameplaySession_->Tick(state == LevelState::Combat);
}

void Root::TopUpBulletPools() {
    bullets_->World().PrepareReserve(bulletPrewarmCount, bulletReserveCount, bulletPrewarmPerFrame);
    // Follows the pool's present size, so the effect specs are prepared for the bullets that the
    // line above has added.
    ProjectileEffectSpecWriter::Prewarm(bullets_->World().PoolCount(), bulletPrewarmPerFrame);
}

// Called when the bullet driver completes a frame, so weight changes caused by that frame's
// projectiles reach their consumers without waiting for another update.
void Root::FlushWeightConsumersAfterProjectiles() {
    if (!shutdownRequested_ && gameplaySession_) gameplaySession_->FlushWeightConsumers();
}

// ---- releasing

void Root::OnDisable() {
    if (initialized_ && bulletWorldDriver) bulletWorldDriver->Shutdown();
    DisposeRuntimeSystems();
}

void Root::DisposeRuntimeSystems() {
    if (bulletWorldDriver) bulletWorldDriver->FrameCompleted.RemoveAll(this);
    // The exchange lets only the first request through, as OnDisable may follow a release that
    // OnEnable has already asked for.
    if (!std::exchange(shutdownRequested_, true)) ReleaseRuntimeDependencies();
}

// When it has to wait, it changes nothing and is called again at the end of the tick. Say the
// component is disabled and enabled within one tick: OnEnable returns early because the old
// session is still there, then this releases it, finds that it was running and is live, and
// composes anew.
void Root::ReleaseRuntimeDependencies() {
    // Asked for from inside a bullet's hit: the bullet world must outlive its own tick.
    if (bulletWorldDriver && bulletWorldDriver->IsTicking())
        return bulletWorldDriver->TickCompleted.Replace(this, &Root::ReleaseRuntimeDependencies);
    if (std::exchange(releasingDependencies_, true)) return;
    // After a failed composition this is false, so the release doesn't start another attempt that
    // could fail in the same way without end.
    const bool wasRunning = std::exchange(initialized_, false);
    {
        // Moved into locals first, so that anything asking for the session during the teardown
        // gets null instead of one that is half released.
        const auto session = std::move(gameplaySession_);
        const auto bindings = std::move(bindings_);
        const auto bullets = std::move(bullets_);
        CombatCleanupBatch batch;
        if (bindings) bindings->ReleaseAll(batch);
        batch.Dispose(session);
        batch.Dispose(bullets);
        // Failures end in the log, so that the flag below is still reset; if it stayed set,
        // OnEnable would return early from then on.
        try {
            batch.ThrowIfFailed();
        } catch (...) {
            GameLog::LogException(std::current_exception(), this);
        }
    }
    releasingDependencies_ = false;
    // It was switched on again while the release waited.
    if (wasRunning && IsLive()) OnEnable();
}

}  // namespace game
