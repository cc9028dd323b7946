// The order in which the session's services are made, and the order in which they are shut down.

#include "combat/session/combat_session.h"
#include "combat/session/session_service_headers.h"
#include "engine/base/cleanup_batch.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "mechanics/links/link_manager.h"
#include "run/loop/level_manager.h"

namespace game {

// The small functions through which services reach their session. Each reads the session when it is called,
// so its target may be made later than the service that holds it.
class CombatSession::Hooks {
public:
    explicit Hooks(CombatSession& session) : s(session) {}

    // Declared before the hooks because members are initialised in order and the initialisers
    // below read it. They bind to the session itself and not to this member, so copies of the
    // hooks stay usable after Hooks is gone.
    CombatSession& s;

    // False while the services are being built, true once the last phase is done, and false again
    // from the start of Shutdown.
    const std::function<bool()> isActive = [&s = s] { return s.active_; };
    const std::function<bool()> isCombatPhaseActive = [&s = s] { return s.combatPhaseActive_; };
    // Binds a plain pointer. A service that keeps this hook does not keep the session alive, so
    // the two form no ownership cycle.
    const std::function<AbilitySystemComponent*(SceneObject*)> ensureAbilitySystem =
        std::bind_front(&CombatSession::EnsureSessionAbilitySystem, &s);
    const std::function<void(EnemyBase*)> registerEnemy = std::bind_front(&CombatSession::RegisterEnemy, &s);

    // For a hook whose answer is its type's default, or nothing at all, unless the session is active.
    template <class Function>
    auto WhileActive(Function function) const {
        // The function is copied into the hook and gets the session as its first argument. An
        // inactive session yields a value-initialised answer: false for a bool, zero for a number,
        // null for a pointer. For void, Answer() is a valid expression that does nothing, so the
        // same line serves both kinds.
        return [&s = s, function](auto&&... arguments) {
            using Answer = decltype(function(s, arguments...));
            return s.active_ ? function(s, arguments...) : Answer();
        };
    }
};

// Makes the services, each from those before it.
class CombatSession::Builder {
public:
    // Dereferences content, world and entity map at once, so the session's constructor must have
    // set all three before a Builder is made.
    explicit Builder(CombatSession& session)
        : s(session), content(*s.content_), world(*s.world_), map(*s.entityMap_), hooks(session) {}

    // The order is binding. Many constructors take a reference to an earlier service, and
    // dereferencing a slot that is not filled yet would be undefined.
    void Build() {
        BuildSelfContained();
        InitializeSessionSupport();
        Initialize();
    }

private:
    void Initialize() {
        BuildBonusServices();
        BuildProtectionAndSkills();
        BuildFrostAndPoison();
        BuildShotsAndStatuses();
        BuildTowerMechanics();
        BuildLinksAndGenes();
        // Set last, so hooks made by WhileActive give their default answers as long as some
        // service may still be missing.
        s.active_ = true;
    }

    // The session's list shares ownership, and the slots are plain pointers into it. A slot stays
    // valid only as long as owned_ holds its service.
    template <class T>
    T* Keep(std::shared_ptr<T> service) {
        s.owned_.push_back(service);
        return service.get();
    }
    // The slot is assigned after the constructor has succeeded and the service is in owned_. A
    // constructor that throws leaves the slot as it was, which the null tests in Shutdown depend
    // on.
    template <class T, class... Arguments>
    void Make(T*& slot, Arguments&&... arguments) {
        slot = Keep(std::make_shared<T>(std::forward<Arguments>(arguments)...));
    }

    void BuildSelfContained();
    void InitializeSessionSupport();
    void BuildBonusServices();
    void BuildProtectionAndSkills();
    void BuildFrostAndPoison();
    void BuildShotsAndStatuses();
    void InitializeLinkedProjectileGameplay();
    void InitializeSheepGameplay();
    void InitializeLinkedCombatServices();
    void BuildTowerMechanics();
    void BuildLinksAndGenes();

    CombatSession& s;
    const CombatSessionContent& content;
    GameplayAbilitySystemWorld& world;
    GameplayEntityMap& map;
    // Held by value. The Builder is a temporary in Create, and services are left with copies that
    // refer to the session.
    const Hooks hooks;
    // What all status services see of the session.
    const StatusSession* status = nullptr;
};

namespace {

// The freeze of a fruit makes an enemy twice as heavy.
constexpr float kFrozenMassFactor = 2;

// The session comes first because WhileActive passes it there. In an inactive session the hook
// returns without calling this.
void Freeze(CombatSession& s, EnemyBase* enemy, TowerBase* tower, SceneObject* source, float seconds) {
    // TryApply needs somewhere to report to, but the result is not passed on, so a caller cannot
    // learn whether the freeze took hold.
    bool applied = false;
    s.FrozenEffects()->TryApply(enemy, tower, source, seconds, kFrozenMassFactor, false, applied);
}

}  // namespace

// A row a line, however long: these are tables.
// clang-format off

void CombatSession::Builder::BuildSelfContained() {
    // Comes first because the status bundle below takes this system's owner. The poison service is
    // dereferenced there as well and must already exist before the build starts.
    s.environmentSource_ = world.CreateAbilitySystem();
    // Nearly all later services take this one bundle by reference. It goes into owned_ like a
    // service, so it outlives the Builder, whose own pointer to it is only a shortcut.
    status = Keep(std::make_shared<StatusSession>(StatusSession{world, map, s, *s.poisonService_, s.environmentSource_->Owner(), hooks.isActive, hooks.isCombatPhaseActive, hooks.ensureAbilitySystem, hooks.registerEnemy}));
    Make(s.manaChanges_);
    Make(s.bulletCountMultipliers_);
    Make(s.electronicScaleModifiers_);
    Make(s.lifeStealRecovery_, *status);
    Make(s.toxicAcidPools_);
    Make(s.cursedVaultCurses_);
    Make(s.lavaSpawns_);
    Make(s.iceCreamArmor_);
    Make(s.linkedProjectiles_, *status);
    Make(s.linkedProjectileState_, *status);
    Make(s.dynamicGenes_, *status);
    Make(s.guards_);
    Make(s.sheepRuntime_, *status, std::bind_front(&CombatSession::ResolveSheepGameplaySource, &s));
    Make(s.towerMechanics_, *status);
    Make(s.towerTags_, *status);
    Make(s.destroyedItemWeightGrowth_);
    // These three belong to guards_ and are only borrowed. They have no rows of their own in
    // Shutdown, so they must not be used once guards_ is gone.
    s.guardFormations_ = s.guards_->Formations();
    s.guardPhantoms_ = s.guards_->Phantoms();
    s.guardCommanderMarks_ = s.guards_->CommanderMarks();
    // This and the next are held by the session's content and not by owned_. The content must
    // therefore live as long as the slots are in use.
    s.timedSkillProjections_ = content.timedSkillProjections.get();
    s.projectileStatuses_ = content.projectileStatuses.get();
}

void CombatSession::Builder::InitializeSessionSupport() {
    Make(s.mortgages_);
    Make(s.unitStates_, world, content.combatAttributes);
    Make(s.healingRemovals_, world);
    Make(s.fixedWeights_);
    Make(s.economyCharge_, *status);
    Make(s.spikes_, *status);
    // Needs spikes_ from just above, since the pointer is handed over by value and would still be
    // unset any earlier.
    s.timedSkillProjections_->Bind(&map, s.spikes_);
    Make(s.linkedSpikes_, *status);
    // damageLifecycle_ is made on the next line, so the lambda captures the session and reads the
    // slot when called. Binding the pointer itself here would fix it before it is set.
    Make(s.simulatedDestruction_, [&s = s](SceneObject* owner) { s.damageLifecycle_->Damaged(owner); });
    Make(s.damageLifecycle_, *status, std::bind_front(&CombatSession::ReflectDamageLifecyclePoison, &s));
    Make(s.passiveSkillProjectiles_, *status);
    Make(s.geneLaserNetworks_, *s.toxicAcidPools_);
    Make(s.fixedAssets_);
    Make(s.coatingRuntime_, *status);
    Make(s.coatings_, *status, content.coatingDefinitions);
}

void CombatSession::Builder::BuildBonusServices() {
    // The slot is a field of dynamicGenes_, but the session's list owns the service too. Shutdown
    // has a separate row for it, which tests both pointers.
    Make(s.dynamicGenes_->DirectionalGenes, *status);
    // The lambda only turns the reference into the pointer that EnsureSessionAbilitySystem takes.
    // The unit states are bound by the pointer's present value, so they must be made before this
    // line.
    s.attributeContributions_ = Keep(AttributeContributionService::Create(world, [&s = s](SceneObject& owner) { return s.EnsureSessionAbilitySystem(&owner); }, std::bind_front(&UnitStateService::TryGetByEntity, s.unitStates_)));
    Make(s.traps_, *status);
    Make(s.topologyGenes_, *status);
    Make(s.obstacles_, *s.attributeContributions_, *s.cursedVaultCurses_);
    Make(s.coldResistance_, *status, content.statusDefinitions.ColdResistance);
    Make(s.enemyTraits_, *status, content.statusDefinitions, content.poisonDefinitions.PoisonResistance);
    s.poisonService_->AttachRuntime(world, map, content.statusDefinitions.DebuffImmunityTag);
}

void CombatSession::Builder::BuildProtectionAndSkills() {
    const auto keepArmorPercent = hooks.WhileActive([](CombatSession& s, SceneObject* owner) { return s.towerMechanics_->GetTowerMechanicKeepArmorPercent(owner); });
    const auto isLaser = [&s = s](TowerBase* tower) { return s.towerMechanics_->LaserTowers()->HasConfig(s.entityMap_->GetRegisteredEntity(&tower->Object())); };
    // projectileRuntime_ is made two phases later. That works because the slot is read at the
    // call, and a call before the session is active never reaches it.
    const auto appendExplosion = hooks.WhileActive([](CombatSession& s, auto&&... arguments) { s.projectileRuntime_->AppendExplosionRule(arguments...); });
    const auto rentBoundaryBounce = [&s = s](float bonusPercent, std::int32_t count) { return ProjectileBoundaryBounceRuntimeEffect::Rent(s.linkedProjectileState_->EffectPools(), bonusPercent, count); };
    // Answers false for any owner until the session is active, so a question asked during the
    // build does not touch the linked projectiles.
    const auto hasTargetChasing = hooks.WhileActive([](CombatSession& s, SceneObject* owner) { return s.linkedProjectiles_->TargetHasProvider(owner, LinkedProjectileRuleKind::TargetChasing); });

    Make(s.wallHitArmor_, *status);
    Make(s.damageNegation_, *status, content.statusDefinitions.DamageNegate);
    Make(s.connectors_, *status);
    Make(s.armorRetention_, *status, content.statusDefinitions.Armor, keepArmorPercent);
    Make(s.invincibility_, *status);
    Make(s.chargingCompensation_, *status);
    Make(s.reverseMovement_, *status);
    Make(s.campFood_, *status, CampFoodService::Hooks{isLaser, rentBoundaryBounce, appendExplosion});
    Make(s.nextAttackExplosions_, *status);
    Make(s.woundRetaliations_, *status);
    Make(s.timedSkills_, *status, content.statusDefinitions.TimedSkills, *s.timedSkillProjections_, hasTargetChasing);
}

void CombatSession::Builder::BuildFrostAndPoison() {
    // The two arguments bind differently. coldResistance_ is copied as a pointer now and has to
    // exist, while playerRules_ is made at the very end and is read through the hook at each call.
    Make(s.freezing_, std::bind_front(&ColdResistanceService::GetFrozenDurationScale, s.coldResistance_), hooks.WhileActive([](CombatSession& s) { return s.playerRules_->FrozenExtension(); }));
    Make(s.frozenEffects_, *status, content.statusDefinitions.Frozen, *s.statusHostService_);
    // The second hook leads to Freeze above, which fetches the frozen effects from the session
    // when a fruit goes off.
    Make(s.fruitActivations_, hooks.WhileActive([](CombatSession& s, TowerBase* tower) { return s.dynamicGenes_->ResolveGeneFruitFreezeDuration(tower); }), hooks.WhileActive(Freeze));
    Make(s.waterPuddles_, *status, *s.freezing_);
    Make(s.poisonRuntime_, *status, content.poisonDefinitions);
}

void CombatSession::Builder::InitializeLinkedProjectileGameplay() {
    Make(s.projectileRuntime_, s, world, map, hooks.isActive);
    s.projectileRuntime_->Initialize();
    Make(s.linkedProjectileBindings_, *status);
    // The bridge belongs to the content and is made elsewhere. It can be given its target only
    // here, once the bindings exist.
    content.linkedProjectileBindingBridge->Bind(s.linkedProjectileBindings_);
}

void CombatSession::Builder::BuildShotsAndStatuses() {
    s.geneLaserNetworks_->Clear();
    InitializeLinkedProjectileGameplay();
    Make(s.statusRuntime_, *status, *s.statusHostService_, *s.projectileStatuses_);
    // Both this and the next slot point into statusRuntime_, so they share its lifetime and have
    // no rows in Shutdown.
    s.wounds_ = s.statusRuntime_->Wounds();
    s.iceLava_ = s.statusRuntime_->IceLava();
    Make(s.manaRuntime_, *status);
    s.guards_->Initialize();
    s.manaRuntime_->InitializeManaGameplay(content.manaDefinitions);
    s.manaResources_ = s.manaRuntime_->ManaResources();
    s.manaRuntime_->InitializeManaGeneGameplay(content.manaGeneDefinitions);
    InitializeSheepGameplay();
    InitializeLinkedCombatServices();
}

void CombatSession::Builder::InitializeSheepGameplay() {
    Make(s.sheepIntegration_, *s.sheepRuntime_);
    s.sheepIntegration_->Initialize(content.sheepDefinitions);
}

void CombatSession::Builder::InitializeLinkedCombatServices() {
    Make(s.linkedCombat_, *status);
    s.linkedCombat_->BindLevel(LevelManager::TryGetExisting());
}

void CombatSession::Builder::BuildTowerMechanics() {
    s.towerMechanics_->InitializeTowerMechanicGameplay();
    // Dereferences the projectile runtime, which ties this phase to come after the shots. The rage
    // hook binds the result of Modifiers() at once, so towerMechanics_ must be able to supply it
    // by now.
    Make(s.guardCombat_, *s.guards_, map, *s.projectileRuntime_, hooks.isActive, std::bind_front(&TowerModifierRuntimeService::AddTemporaryRage, s.towerMechanics_->Modifiers()));
    s.towerMechanics_->LaserTowers()->InitializeLaserTowerGameplay();
    // The status runtime was made in the phase before, but its definitions are applied only here,
    // after the guards, tower mechanics and laser towers have been set up.
    s.statusRuntime_->InitializeStatusGameplay(content.statusDefinitions, content.poisonDefinitions);
}

void CombatSession::Builder::BuildLinksAndGenes() {
    Make(s.attributeRuntime_, *status);
    s.attributeRuntime_->Initialize();
    s.dynamicGenes_->InitializeDynamicGeneGameplay();
    Make(s.geneRegistration_, *status, std::bind_front(&CombatSession::RegisterUnitDefinition, &s));
    Make(s.tooltip_, *status);
    // Last in line, so the hook that asks for the frozen extension must not read it before the
    // session is active.
    s.playerRules_ = Keep(PlayerRuleService::Create(world, content.statusDefinitions));
}

// After a failed construction some services are missing; their rows do nothing.
#define END(service, ...) [](CombatSession& s) { if (auto* it = s.service) { __VA_ARGS__; } }
// As the lambda captures nothing, a row becomes a plain function pointer and the table can be
// constexpr. Services that end in another way than by Dispose are written with END directly.
#define DISPOSE(service) END(service, it->Dispose())

// The order is a sequence of its own and not the construction reversed. Mana ends in two rows, its
// genes before the status runtime and the rest after the sheep integration, and dynamicGenes_ also
// gives up its directional genes in a later row. The units are forgotten once the guards are gone.
// shutdownCompleted_ is a row as well, so it is already set when the fixed weights are disposed.
void CombatSession::Shutdown() {
    static constexpr void (*kSteps[])(CombatSession&) = {
        DISPOSE(traps_),
        DISPOSE(simulatedDestruction_),
        DISPOSE(enemyTraits_),
        DISPOSE(coldResistance_),
        DISPOSE(invincibility_),
        DISPOSE(timedSkillProjections_),
        DISPOSE(armorRetention_),
        DISPOSE(damageNegation_),
        DISPOSE(wallHitArmor_),
        DISPOSE(fruitActivations_),
        DISPOSE(frozenEffects_),
        DISPOSE(obstacles_),
        DISPOSE(cursedVaultCurses_),
        DISPOSE(lifeStealRecovery_),
        DISPOSE(geneRegistration_),
        DISPOSE(geneLaserNetworks_),
        END(toxicAcidPools_, it->Clear()),
        DISPOSE(timedSkills_),
        DISPOSE(playerRules_),
        DISPOSE(reverseMovement_),
        DISPOSE(passiveSkillProjectiles_),
        DISPOSE(woundRetaliations_),
        DISPOSE(campFood_),
        DISPOSE(nextAttackExplosions_),
        DISPOSE(chargingCompensation_),
        DISPOSE(topologyGenes_),
        DISPOSE(electronicScaleModifiers_),
        DISPOSE(guardCombat_),
        DISPOSE(connectors_),
        DISPOSE(coatings_),
        DISPOSE(coatingRuntime_),
        END(towerMechanics_, it->DisposeRuntime()),
        DISPOSE(towerTags_),
        DISPOSE(lavaSpawns_),
        END(manaRuntime_, it->ShutdownManaGeneGameplay()),
        END(statusRuntime_, it->DisposeRuntime()),
        DISPOSE(sheepIntegration_),
        END(manaRuntime_, it->ShutdownManaGameplay()),
        DISPOSE(fixedAssets_),
        DISPOSE(attributeContributions_),
        END(dynamicGenes_, it->DisposeRuntime()),
        DISPOSE(economyCharge_),
        DISPOSE(mortgages_),
        DISPOSE(healingRemovals_),
        DISPOSE(destroyedItemWeightGrowth_),
        DISPOSE(damageLifecycle_),
        DISPOSE(linkedCombat_),
        DISPOSE(linkedProjectileBindings_),
        DISPOSE(projectileRuntime_),
        END(linkedProjectiles_, it->Clear()),
        DISPOSE(linkedProjectileState_),
        DISPOSE(attributeRuntime_),
        END(dynamicGenes_, if (it->DirectionalGenes) it->DirectionalGenes->Dispose()),
        DISPOSE(bulletCountMultipliers_),
        DISPOSE(manaChanges_),
        DISPOSE(guards_),
        [](CombatSession& s) { s.ForgetUnits(); },
        DISPOSE(freezing_),
        DISPOSE(poisonRuntime_),
        END(poisonService_, it->Clear()),
        [](CombatSession& s) { s.shutdownCompleted_ = true; },
        DISPOSE(fixedWeights_),
    };
    // The flag is raised before any step runs. A call from inside a step, or one after a shutdown
    // that threw, returns at once, so no row runs twice.
    if (std::exchange(shutdownStarted_, true)) return;
    // Cleared before the first row, so hooks and unit releases that the teardown sets off find an
    // inactive session and do not reach into services that are already disposed.
    active_ = false;
    CombatCleanupBatch batch;
    // Each row goes through the batch, and the failures are thrown only after the last one, so one
    // broken service does not keep the others from being shut down.
    for (const auto step : kSteps) batch.Run(*this, step);
    batch.ThrowIfFailed();
}

#undef DISPOSE
#undef END
// clang-format on

void CombatSession::ForgetUnits() {
    // Drops the session's own tables by unit and both phase flags. It runs as a row of Shutdown
    // and calls no service, so it cannot depend on one that is already gone.
    towerPassiveAbilities_.clear();
    reusableAbilitySystems_.clear();
    migratedTowerObjectIds_.clear();
    combatPhaseActive_ = gameplayPaused_ = false;
}

// Either returns a session with all its services or throws. A failure during the build is cleaned
// up here, so the caller never sees a half-built session.
std::shared_ptr<CombatSession> CombatSession::Create(CombatSessionContent content) {
    auto session = std::make_shared<CombatSession>(Key(), std::move(content));
    // Set before the build, so it already holds when a failed build leads to Dispose below.
    session->runtimeInitialized_ = true;
    try {
        Builder(*session).Build();
    } catch (...) {
        // Kept now, because inside the inner handler current_exception names the cleanup's error,
        // and the first cause would be missing from the aggregate.
        const std::exception_ptr failure = std::current_exception();
        try {
            session->Dispose();
        } catch (...) {
            throw Error(ErrorKind::Aggregate, "战斗初始化失败，清理时也发生异常。", {},
                        {failure, std::current_exception()});
        }
        // The inner try has ended by now, so this rethrows the error of the build itself.
        throw;
    }
    // Opened only when all services stand. The failure path above never gets this far.
    session->lifecycle_.Open();
    return session;
}

}  // namespace game
