#pragma once

#include "combat/ability_system/damage/gameplay_source.h"
#include "combat/session/combat_entity_lifecycle.h"
#include "combat/session/combat_host_services.h"
#include "combat/session/combat_session_lifecycle.h"
#include "engine/base/event.h"
#include "engine/base/ordered_map.h"
#include "engine/base/ref.h"

#include <functional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace game {

class AbilitySystemComponent;
class CombatAttributeSchema;
class GameplayAbilitySystemWorld;
class GameplayEntityMap;
class GameplayStatusHostService;
class ProjectileHitRuleWriter;
class LightPhysicsQueries;
class PoisonGameplayService;
class UnitStateService;
struct CombatRuntimeRow;
struct CombatRuntimeServiceCounts;
struct CombatSessionContent;
struct GameplayEvent;

// Everything that fights during one visit of the gameplay scene. It owns the combat services (see
// CombatHostServices), ticks them in a fixed order, and takes units in and out of them.
//
// Reach it through LevelManager::GameplaySession(); remember it as a std::weak_ptr or std::shared_ptr.
class CombatSession final : public CombatHostServices,
                            public ICombatEntityLifecycle,
                            public std::enable_shared_from_this<CombatSession> {
    struct Key {};

public:
    // An open session. After a failure, what was built is shut down and the world disposed.
    static std::shared_ptr<CombatSession> Create(CombatSessionContent content);
    // For Create alone.
    CombatSession(Key, CombatSessionContent content);
    ~CombatSession();

    // Every step runs, whatever fails; the failures are thrown together at the end.
    void Dispose();

    bool Active() const { return active_; }
    bool IsCurrentSession() const { return !disposed_ && lifecycle_.IsOpen() && active_; }
    bool ShutdownStarted() const { return shutdownStarted_; }
    bool ShutdownCompleted() const { return shutdownCompleted_; }
    // What the units were last told.
    bool CombatPhaseActive() const { return combatPhaseActive_; }
    bool GameplayPaused() const { return gameplayPaused_; }
    void SetGameplayPaused(bool paused);

    // ---- each frame
    // A service that fails is logged once, and the others go on.
    void Tick(bool inCombat);
    // All units are told; then the first failure is thrown again.
    void SetCombatPhase(bool inCombat);
    // After the bullets of a frame; failures are dealt with as in Tick.
    void FlushWeightConsumers();

    // ---- parts beside the services
    CombatHostServicesPtr HostServices() const { return shared_from_this(); }
    UnitStateService* UnitStates() const { return unitStates_; }
    const std::shared_ptr<const CombatAttributeSchema>& UnitAttributeSchema() const;
    LightPhysicsQueries* ProjectileQueries() const;
    // The ids of everything that was registered for this session.
    const CombatSessionContent& Content() const { return *content_; }
    // These four are null after the shutdown.
    GameplayAbilitySystemWorld* World() const { return shutdownCompleted_ ? nullptr : world_; }
    GameplayEntityMap* EntityMap() const { return shutdownCompleted_ ? nullptr : entityMap_; }
    PoisonGameplayService* Service() const { return shutdownCompleted_ ? nullptr : poisonService_; }
    // The source of what no unit has caused.
    AbilitySystemComponent* EnvironmentSource() const {
        return shutdownCompleted_ ? nullptr : environmentSource_.get();
    }

    // Other names under which three services are known.
    SpikeTargetRegistry* SpikeTargets() const { return spikes_; }
    TowerMechanicRuntimeService* TowerMechanicRuntime() const { return towerMechanics_; }
    DynamicGeneRuntimeService* DynamicGeneRuntime() const { return dynamicGenes_; }

    // ---- units
    bool IsCurrentEntity(const SceneObject* owner, EntityHandle entity) const override;
    std::shared_ptr<UnitState> BindUnitState(EntityWithData* host,
                                             const std::shared_ptr<const GameplayUnitDefinition>& definition,
                                             UnitContext context) override;
    bool RegisterTower(TowerBase* tower, const TowerMechanismDefinition& definition) override;
    bool IsTowerMechanicManaged(const TowerBase* tower) const override;
    void RegisterEnemy(EnemyBase* enemy) override;
    void MarkEnemyDead(EnemyBase* enemy) override;
    void NotifyEnemyDying(EnemyBase* enemy, EntityHandle deathEntity,
                          SceneObject* killingSourceObject) override;
    void ReleaseEntity(SceneObject* owner, bool forgetReusableState) override;

    // Gives the object an entity, and its unit the services, unless it has them. The invalid handle (or null)
    // while the session is not active or the object's last entity still waits for its end.
    EntityHandle EnsureSessionEntity(SceneObject* owner);
    AbilitySystemComponent* EnsureSessionAbilitySystem(SceneObject* owner);
    AbilitySystemComponent* ResolveTowerAbilitySystem(TowerBase* tower);
    bool IsValidEntity(EntityHandle entity) const;
    bool IsSessionEntityValid(EntityHandle entity) const { return IsValidEntity(entity); }
    void RegisterUnitDefinition(const std::shared_ptr<const GameplayUnitDefinition>& definition);
    // The unit's part in the services of skills, its bonuses included.
    void ReleaseSkillSupport(SceneObject* owner);
    void ClearLinkedProjectileProviders(SceneObject* target);

    // ---- sheep; each asks the service that the unit itself was given
    bool TryBeginSheepTransform(EnemyBase* enemy, TowerBase* source, const std::string& sheepEnemyId,
                                std::function<void(EnemyBase*)> completed);
    bool IsPendingSheepTransform(EnemyBase* enemy) const;
    void CancelPendingSheepTransform(SceneObject* target);
    void PrepareSheepTowerForLoad(TowerBase* tower);
    GameplaySource ResolveSheepGameplaySource(TowerBase* source, SceneObject* fallback);

    // ---- rules of shots and damage; without an active session they change nothing
    void AppendManaWeaponRules(ProjectileHitRuleWriter& rules, EntityHandle entity);
    void AppendManaMechanicProjectileRules(EntityHandle entity, GameplayEvent& event);
    float ResolveManafireTNTBonusDamagePercent(SceneObject* source) const;
    std::int32_t ResolveManablightProjectilePoisonStack(SceneObject* source, std::int32_t baseStack) const;
    std::int32_t ResolveDynamicGeneProjectileStacks(SceneObject* source, TowerBase* tower) const;
    void ReflectDamageLifecyclePoison(EnemyBase* enemy, TowerBase* tower, SceneObject* owner);
    // The handler hears the unit, what it gained or lost, and its mana now.
    [[nodiscard]] Subscription SubscribeManaDelta(
        std::function<void(SceneObject*, std::int32_t, std::int32_t)> handler);

    // ---- diagnostics
    CombatRuntimeServiceCounts CaptureRuntimeServiceCounts() const;
    void CaptureRuntimeRows(std::vector<CombatRuntimeRow>& rows) const;
    // Whether the session's own tables still name the object.
    bool Remembers(std::int32_t objectId) const;

private:
    // Each of these holds one of the session's orders, in a file of its own.
    class Builder;
    class Hooks;
    class EntityReleaseContext;
    class TowerRegistration;

    struct TowerPassiveAbilityRegistration {
        AbilityHandle PoisonGunAbility, SheepWeaponAbility, ManaWeaponAbility, ManaMechanicAbility,
            TowerMechanicAbility;

        bool IsEmpty() const;
    };
    // An object that comes back gets the same component again.
    struct ReusableAbilitySystemRegistration {
        Ref<SceneObject> OwnerObject;
        std::shared_ptr<AbilitySystemComponent> AbilitySystem;
    };

    struct FrameStep;

    bool MayTick() const;
    void RunIsolated(std::span<const FrameStep> steps, std::uint32_t& failedSteps);
    void DispatchCombatPhase(bool inCombat, std::exception_ptr& firstFailure);
    void ShutdownSessionServices();
    void Shutdown();
    void ForgetUnits();

    AbilitySystemComponent* TryEnsureEntity(SceneObject& owner);
    AbilitySystemComponent& CreateReusableAbilitySystem(SceneObject& owner);
    void RemoveTowerPassiveAbilities(EntityHandle entity, AbilitySystemComponent& abilitySystem);

    std::unique_ptr<CombatSessionContent> content_;
    // The services in the order of their making. They end in the reverse order, so each may keep plain
    // references to those before it.
    std::vector<std::shared_ptr<void>> owned_;

    GameplayAbilitySystemWorld* world_ = nullptr;
    GameplayEntityMap* entityMap_ = nullptr;
    PoisonGameplayService* poisonService_ = nullptr;
    GameplayStatusHostService* statusHostService_ = nullptr;
    UnitStateService* unitStates_ = nullptr;
    std::shared_ptr<AbilitySystemComponent> environmentSource_;

    std::unordered_map<EntityHandle, TowerPassiveAbilityRegistration> towerPassiveAbilities_;
    // By the object's id. Its order is the one in which units hear of the combat phase.
    OrderedMap<std::int32_t, ReusableAbilitySystemRegistration> reusableAbilitySystems_;
    std::unordered_set<std::int32_t> migratedTowerObjectIds_;
    std::vector<EntityHandle> combatPhaseTargets_;

    CombatSessionLifecycle lifecycle_;
    // One bit for each step of the frame whose failure has been logged.
    std::uint32_t failedTickSteps_ = 0, failedFlushSteps_ = 0;
    bool active_ = false;
    bool runtimeInitialized_ = false;
    bool disposed_ = false;
    bool shutdownStarted_ = false;
    bool shutdownCompleted_ = false;
    bool combatPhaseActive_ = false;
    bool gameplayPaused_ = false;
};

}  // namespace game
