/*
 * Holds what one tower's mechanism needs while it runs: its configuration, its link tag
 * magnitudes, the stat contributions it has handed out and its event subscriptions.
 * TowerMechanicRuntimeService makes a binding with make_shared, puts it in its map, calls Activate
 * and later Dispose, and passes combat, kill, fruit and seed events to the Handle methods. Events
 * that the binding subscribes to itself enter through Listen. Handlers mostly branch on
 * Config.kind, keep their progress in state_ and publish numbers that the service reads back
 * through the public getters.
 */
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "engine/base/numbers.h"
#include "field/bullets/bullet_info.h"
#include "field/entities/tower_base.h"
#include "mechanics/towers/tower_mechanic_math.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"

namespace game {

class BulletRuntimeSpawnCapture;
class FissionWallBulletProxy;
class ForceWaveAttackSolver;
class IAttackSolver;
class SplitLensCollisionRelay;
struct AreaBulletSpawn;

// The live state of one tower's mechanism. Activation hooks up the routines of its kind; the teardown takes
// away all that they have given. The routines are in tower_mechanic_scaling, _walls, _attacks and
// _grants.cpp.
//
// Any call to the outside may kill, sell or reload the tower. The binding itself outlives its own routines.
class TowerMechanicRuntimeBinding final : public ITowerMechanicDispatchTarget,
                                          public std::enable_shared_from_this<TowerMechanicRuntimeBinding> {
public:
    using Kind = TowerMechanicKind;
    // The stat bonuses that a mechanism derives from armor, weight or money.
    enum class Source {
        // The values count up from 0, so Count is 8 and sizes sources_ with slots 0 to 7. A new
        // source has to stand before Count, or the array has no slot for it.
        ArmorAttack,
        WeightAttack,
        NeighborSellAttack,
        CoinAttack,
        CoinBullet,
        WeightImpulse,
        BulletPenetration,
        WeightRange,
        Count
    };

    // The binding keeps references to the service and its session, so both must outlive it. It has
    // to be owned by a shared_ptr before an event arrives, because Listen calls shared_from_this,
    // which throws without an owner and can't work inside this constructor. Hooking up therefore
    // belongs in Activate.
    TowerMechanicRuntimeBinding(TowerMechanicRuntimeService& service, TowerBase& tower, EntityHandle entity,
                                const TowerMechanicConfiguration& configuration);
    ~TowerMechanicRuntimeBinding();

    // These four are fixed for the life of the binding. When the same tower object gets another
    // entity handle, it needs a new binding; the service finds bindings by OwnerId and compares
    // Entity before it reconfigures or deactivates one.
    const Ref<SceneObject> OwnerObject;
    const std::int32_t OwnerId;
    const EntityHandle Entity;
    const Ref<TowerBase> Tower;
    // Is and IsWall read this on each call, so a changed kind takes effect at once in whatever
    // branches on them.
    TowerMechanicConfiguration Config;

    // The service calls this when the binding is already in its map, so calls that come back to
    // the service meanwhile can find it. If it throws, the service disposes the binding.
    void Activate();
    // The tag magnitudes are 0 until the next link update.
    void Reconfigure(const TowerMechanicConfiguration& configuration);
    // The service takes the binding out of its map before this call, so a lookup made during the
    // teardown no longer finds it.
    void Dispose();
    void SetTagMagnitudes(float magnitude, float secondaryMagnitude);
    // Counterpart of NotifyUnitRestored. In both, the service handles its modifiers first, then
    // this binding, then the laser towers.
    void PrepareForUnitReload() { RemoveDerivedSources(); }
    void NotifyUnitRestored();
    void RefreshLinkDependentBonuses();

    // The fold becomes a chain of ||: Is(A, B) tests kind == A, then kind == B, and stops at the
    // first match. With no arguments it is false.
    template <class... Kinds>
    bool Is(Kinds... kinds) const {
        return ((Config.kind == kinds) || ...);
    }
    // The outer kind is tested too, so wall settings left in the configuration of another kind
    // don't make it a wall.
    bool IsWall(WallMechanicKind kind) const {
        return Is(Kind::WallMechanic) && Config.wallMechanic.kind == kind;
    }
    // The same four kinds have their own case in the service's ResolveKeepArmorPercent, which
    // gives 0 for the rest. A new protecting kind has to be added in both places.
    bool ProvidesLinkEffects() const {
        return Is(Kind::AegisGuard, Kind::AegisBulwark, Kind::FrostAegis, Kind::HeavyAegisGun);
    }
    // The order matters: Tower is tested before it is dereferenced. The service's IsActive adds
    // the checks on session and entity handle.
    bool IsAlive() const { return !disposed_ && Tower && !Tower->IsDead(); }
    // A pledged tower keeps its numbers, but does nothing.
    bool IsWorking() const { return IsAlive() && !Tower->IsMortgaged(); }

    float TagMagnitude() const { return tagMagnitude_; }
    float BonusOf(Source source) const;
    // The service clamps this and the radius bonus at 0 for its callers; a direct caller gets the
    // number as it stands.
    float ResolveCoinAttackPercent() const;
    float CrimsonDetonatorRadiusBonusPct() const { return state_.crimsonDetonatorRadiusBonusPct; }
    float TemporaryCombatWeight() const { return state_.temporaryCombatWeight; }
    std::int32_t ResolveBloodLaserBounceBonus() const;
    static float CalculateArmorWeightBonus(std::int32_t armor, std::int32_t armorStep, float weightPerStep,
                                           std::int32_t tagArmorStep, float tagWeightPerStep);
    static std::int32_t RollCrimsonStormBonusStack(std::int64_t triggers, float chancePercent);

    // ---- from the session and the level
    bool IsDispatchActive() const override;
    void RefreshWeightDependentBonus() override;
    void RefreshCoinDependentBonus() override;
    void Tick(float deltaSeconds) override;
    void HandleCombatStart();
    void HandleCombatEnd();
    // The service sends a kill here only if the killer's persistent id is this tower's and the
    // kind is one of four that profit from kills. HandleAnyEnemyDead gets deaths whoever caused
    // them, but only for the blood wall.
    void HandleEnemyKilled(EnemyBase* enemy);
    void HandleAnyEnemyDead(EnemyBase* enemy);
    void HandleFruitCreated();
    // The span only borrows the caller's handles, so those needed after the call must be copied.
    void HandleActivatedSeeds(std::int32_t count, std::span<const SeedHandle> createdHandles);
    // Unless forced, at most once a second.
    void RefreshGoldConeCoin(bool force);

private:
    class BloodLaserAttackSolver;
    // Start value of both time stamps in State. It lies so far back that the first trigger isn't
    // held up: with the clock at 0, the time passed since then is already 9999.
    static constexpr double kNever = -9999;

    // All that starts anew with each activation.
    struct State {
        // Overheal that isn't converted yet.
        std::int64_t overhealAccumulator = 0;
        float temporaryCombatWeight = 0;
        float crimsonDetonatorRadiusBonusPct = 0;
        std::int32_t displayedBloodLaserBounceBonus = 0;
        float wallHealTimer = 0;
        double wallLastTriggerTime = kNever;
        bool combatActive = false;
        bool processingPeriodicSelfHeal = false;
        std::int64_t spawnedLavaCounter = 0, fruitCreatedCounter = 0, activatedSeedCounter = 0;
        // Of the golden wall's armor, or of the gold cone's fruits.
        std::int32_t virtualCoinSourceKey = 0, registeredVirtualCoin = 0;
        std::vector<SeedHandle> goldConeHandles;
        std::int32_t goldConeExtraCoinPerFruit = 0;
        double goldConeRefreshTime = kNever;
        std::string weightSourceKey;
        bool fixedWeightApplied = false;

        std::string intervalDecoratorId;
        // The solver classes are only declared in this header. A shared_ptr may hold such a type,
        // because its deleter is fixed where the object is created.
        std::shared_ptr<ForceWaveAttackSolver> forceWaveAttackSolver;
        std::shared_ptr<IAttackSolver> bloodLaserAttackSolver;
        Ref<SplitLensCollisionRelay> fissionRelay;
        Ref<FissionWallBulletProxy> fissionProxy;
        // The kind's own bullet, or its area; Steann has one for each tier.
        std::vector<Ref<SceneObject>> bulletTemplates;
        std::vector<Ref<Sprite>> lavaVariantSprites;
        // One of them goes on each bullet.
        std::vector<BulletEffectPtr> spriteEffects;
    };

    // Subscribes a member function for as long as subscriptions_ keeps the entry. The lambda
    // captures a plain this; a captured shared_ptr would make the binding own itself through its
    // own subscription, and it would never be freed.
    template <class List, class Method>
    void Listen(List& event, Method method) {
        subscriptions_.Add(event.Subscribe([this, method](auto&&... args) {
            // It looks unused, but it keeps the binding alive until the method returns, even if
            // the handler makes the service dispose the binding and drop its pointer.
            const auto self = shared_from_this();
            return (this->*method)(args...);
        }));
    }

    bool IsTowerSpikeKind() const {
        return Is(Kind::TowerSpike, Kind::SpikeRangeAttack, Kind::SpikeSiphoner);
    }
    bool IsFissionWallKind() const { return Is(Kind::FissionWall, Kind::MyriadMirrors); }
    bool IsSpecialProjectileKind() const {
        return Is(Kind::Steann, Kind::VenomSprayer, Kind::GoldConeGun, Kind::BastionGrove);
    }
    // This relies on the order of the enumerators: whatever stands between BloodPistolRage and
    // CrimsonVineRage counts as an overheal rage kind, so take care where a new kind is inserted.
    bool IsOverhealRageKind() const {
        return Config.kind >= Kind::BloodPistolRage && Config.kind <= Kind::CrimsonVineRage;
    }
    const CombatHostServices& Services() const;
    TowerAttackSolver_Bullet* Solver() const;
    // Gives the first template even if the kind has several, and null as long as there are none.
    SceneObject* BulletTemplate() const {
        return state_.bulletTemplates.empty() ? nullptr : state_.bulletTemplates[0].Get();
    }
    // Both a missing tower and negative armor count as 0, so armor of -5 can't turn a bonus
    // derived from it into a penalty.
    std::int32_t Armor() const { return Tower ? std::max(0, Tower->Armor()) : 0; }
    static std::int32_t Rounded(float magnitude);
    std::int32_t RoundedTag() const { return Rounded(tagMagnitude_); }
    std::int32_t RoundedSecondaryTag() const { return Rounded(secondaryTagMagnitude_); }
    // Both in link order, over a copy. The second leaves out the dead and those at the far end of a
    // connector.
    void ForEachLinked(FunctionRef<void(FieldItem&)> visit) const;
    void ForEachAdjacent(FunctionRef<void(FieldItem&)> visit) const;
    void DisposeRuntimeState();

    // ---- scaling
    void SetDerivedSource(Source source, float value);
    std::vector<AttributeDependencyInput> CollectInputs(Source source) const;
    void RemoveDerivedSources();
    void RefreshScalingBonuses();
    void RefreshArmorAttackBonus();
    void RefreshWeightAttackBonus();
    void RefreshWeightRangeBonus();
    void RefreshNeighborSellAttackBonus();
    void RefreshCoinAttackBonus();
    void RefreshCoinBulletBonus();
    void RefreshBulletPenetrationBonus();
    void RefreshArmorWeightBonus();
    void RemoveArmorWeightBonus();
    void OnArmorChanged(std::int32_t oldArmor, std::int32_t newArmor);

    // ---- walls
    void ActivateWallMechanic();
    void OnTowerHurt(const DamageInfo& hit);
    bool IsWallCoolingDown() const;
    BulletInfo PrepareWallBulletInfo(std::int32_t damage, DamageType damageType) const;
    AreaBulletSpawn PrepareWallArea(BulletInfo& info, float scale) const;
    void TriggerWoundArea();
    void ApplyWoundAreaDirect(float radius, std::int32_t stacks) const;
    void TriggerPoisonArea();
    void TriggerFrozenArea();
    void ApplyFrozenAreaDirect(float radius, float duration) const;
    void TriggerLavaAreas(const DamageInfo& hit);
    void SpawnLavaArea(Vector3 position, Sprite* sprite);
    Sprite* SelectLavaVariantSprite(std::int32_t spawnIndex, std::size_t batchStart) const;
    Vector3 ResolveLavaSpawnCenter(const DamageInfo& hit) const;
    Vector3 ResolveLavaSpawnPosition(Vector3 center, std::int32_t spawnIndex) const;
    void RegisterOwnedLavaSpawned();
    void OnEnemyFrozenBySource(const EnemyBase* enemy, SceneObject* source);
    bool IsSelfOrAdjacentSource(SceneObject* source) const;
    void ActivateGoldenWall();
    void RefreshGoldenWallVirtualCoin();
    void GrantGoldenWallCombatStartArmor();
    void TryDropGoldenWallCoin();
    void ActivateFissionWall();
    void RefreshFissionWallDamage();
    void OnFissionSplit();

    // ---- attacks
    void ActivateAttackMechanic(TowerAttackSolver_Bullet& solver);
    void ReleaseAttackMechanic();
    void RefreshIntervalDecorator();
    void RefreshTowerSpike();
    void OnNeighborSpikesChanged(const FieldItem* item);
    std::int32_t ResolveSiphonedNeighborSpikeStack() const;
    void OnTowerAttack();
    void ActivateSeedsInRange();
    void AddTemporaryCombatWeight(float gain);
    void RemoveTemporaryCombatWeight();
    void RefreshFrozenForceWaveAdjacentWeight();
    void RemoveFrozenForceWaveAdjacentWeight();
    void AccelerateAdjacentChargingTargets();
    void TryCompleteSelfReload();
    std::int32_t ResolveBloodLaserBounceCount() const;
    std::int32_t ResolveBloodLaserExternalBounceCount() const;
    void FireBloodLaserVolley();
    void FireSingleBloodLaser(Vector3 origin, Vector2 direction, SceneObject* target,
                              std::int32_t bounceCount, std::int32_t lifeSpanBounceCount);
    void RefreshBloodLaserBouncePresentation();
    void EnsureTowerMechanicSteannResources();
    void EnsureTowerMechanicVenomSprayerResources();
    SceneObject* ResolveMechanicBulletPrefab(SceneObject* defaultTemplate);
    void AttachMechanicRuntimeCapture(BulletRuntimeSpawnCapture& capture, SceneObject* bulletTemplate);
    SceneObject* ResolveSteannBulletPrefab(SceneObject* defaultTemplate) const;
    // 0 for a template that is no tier.
    std::int32_t ResolveSteannPercent(const SceneObject* bulletTemplate) const;
    void AttachSteannRuntimeRules(BulletRuntimeSpawnCapture& capture,
                                  const SceneObject* bulletTemplate) const;
    void AttachVenomSprayerRuntimeVisual(BulletRuntimeSpawnCapture& capture) const;

    // ---- grants
    void OnOverheal(std::int32_t amount);
    void GrantOverhealRage(std::int32_t amount);
    void GrantOverhealWeight(std::int32_t amount);
    void HealNeighbors(std::int32_t amount);
    void GrantKillArmor(std::int32_t amount);
    void GrantBloodlettingLifeSteal(const EnemyBase* enemy);
    void GrantArmorToSelfAndAdjacent(std::int32_t amount);
    void GrantArmorToAdjacent(std::int32_t amount);
    void ClearSeedActivationState();

    TowerMechanicRuntimeService& service_;
    const StatusSession& session_;
    TowerMechanicDispatchService::Registration dispatchRegistration_;
    SubscriptionBag subscriptions_;
    // One slot for each Source value; Count itself has none.
    std::array<AttributeContributionHandle, static_cast<std::size_t>(Source::Count)> sources_;
    State state_;
    // Never negative.
    float tagMagnitude_ = 0, secondaryTagMagnitude_ = 0;
    // IsAlive looks at this first, so once it is set the service's dispatch passes the binding
    // over, even if it was picked before.
    bool disposed_ = false;
};

}  // namespace game
