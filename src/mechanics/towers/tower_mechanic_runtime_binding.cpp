#include "mechanics/towers/tower_mechanic_runtime_binding.h"

#include "combat/statuses/combat_runtime_utility.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/statuses/status_session.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/cleanup_batch.h"
#include "field/bullets/bullet_collision_relays.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "mechanics/weight/weight_manager.h"

namespace game {
namespace {

using Binding = TowerMechanicRuntimeBinding;

}  // namespace

Binding::TowerMechanicRuntimeBinding(TowerMechanicRuntimeService& service, TowerBase& tower,
                                     EntityHandle entity, const TowerMechanicConfiguration& configuration)
    : OwnerObject(&tower.Object()),
      OwnerId(tower.Object().InstanceId()),
      Entity(entity),
      Tower(&tower),
      Config(configuration),
      service_(service),
      session_(service.session_) {}

TowerMechanicRuntimeBinding::~TowerMechanicRuntimeBinding() = default;

const CombatHostServices& Binding::Services() const {
    return session_.services;
}

TowerAttackSolver_Bullet* Binding::Solver() const {
    return Tower ? Tower->attackSolver.Get() : nullptr;
}

std::int32_t Binding::Rounded(float magnitude) {
    return DamageIntMath::TruncateToDamageInt(static_cast<double>(RoundHalfToEven(magnitude)));
}

bool Binding::IsDispatchActive() const {
    return !disposed_ && Tower && Tower->CombatEntity() == Entity && service_.IsSessionCurrent();
}

void Binding::ForEachLinked(FunctionRef<void(FieldItem&)> visit) const {
    if (!Tower) return;
    const std::vector<Ref<ILinkable>> links(Tower->links.begin(), Tower->links.end());
    for (const Ref<ILinkable>& link : links) {
        auto* item = dynamic_cast<FieldItem*>(link.Get());
        if (Tower && item && item != Tower.Get()) visit(*item);
    }
}

void Binding::ForEachAdjacent(FunctionRef<void(FieldItem&)> visit) const {
    ForEachLinked([&](FieldItem& item) {
        if (!item.IsDead() && Tower->IsAdjacentLinkForGameplayRuntime(&item)) visit(item);
    });
}

void Binding::Activate() {
    if (disposed_ || !Tower) return;
    dispatchRegistration_ = service_.dispatch_.Register(*this);
    if (Is(Kind::OverhealWeight, Kind::HeavyAegisGun))
        state_.weightSourceKey =
            (Is(Kind::OverhealWeight) ? "Combat.HeavyBloodWheelWeight." : "Combat.HeavyAegisArmorWeight.") +
            Tower->Persistence()->LogicalId().ToString();
    if (Is(Kind::GoldConeGun, Kind::GoldenWall))
        state_.virtualCoinSourceKey = VirtualCoinManager::CreateSourceKey();

    if (Is(Kind::ShareAttackArmor)) Listen(Tower->OnAttackArmorGained, &Binding::GrantArmorToAdjacent);
    if (Is(Kind::AdjacentChargeSupport, Kind::RevivingGale) || Config.weightGainOnAttack > 0)
        Listen(Tower->OnTowerAttack, &Binding::OnTowerAttack);
    if (Is(Kind::BloodySaw, Kind::BloodyReaper, Kind::OverhealArmor, Kind::OverhealWeight) ||
        IsOverhealRageKind())
        Listen(Tower->OnOverheal, &Binding::OnOverheal);
    if (Is(Kind::AttackByArmor, Kind::HeavyAegisGun, Kind::GoldenWall))
        Listen(Tower->OnTowerArmorChanged, &Binding::OnArmorChanged);
    if (Is(Kind::AttackByNeighborSellValue, Kind::AttackByCoinAndNeighborSellValue)) {
        // A piggy bank's price grows while its links stay as they are.
        const auto onPriceChanged = [this](const FieldItem* item) {
            const auto self = shared_from_this();
            if (Tower && Tower->HasLink(item)) RefreshNeighborSellAttackBonus();
        };
        subscriptions_.Add(TowerBase::OnRewardChanged.Subscribe(onPriceChanged));
        subscriptions_.Add(GeneBase::OnRewardChanged.Subscribe(onPriceChanged));
    }

    if (Is(Kind::SpikeSiphoner))
        Listen(Services().Spikes()->namedStacksChanged, &Binding::OnNeighborSpikesChanged);

    if (TowerAttackSolver_Bullet* solver = Solver()) ActivateAttackMechanic(*solver);
    RefreshTowerSpike();
    if (IsFissionWallKind()) ActivateFissionWall();
    if (Is(Kind::WallMechanic) && Config.wallMechanic.isConfigured) ActivateWallMechanic();
    if (Is(Kind::GoldenWall)) ActivateGoldenWall();
    RefreshArmorWeightBonus();
    if (Config.selfWeight > 0 && !disposed_) {
        state_.fixedWeightApplied = true;
        WeightManager::SetFixedWeight(OwnerObject.Get(), Config.selfWeight);
    }
    RefreshScalingBonuses();
}

void Binding::Reconfigure(const TowerMechanicConfiguration& configuration) {
    DisposeRuntimeState();
    Config = configuration;
    Activate();
}

void Binding::Dispose() {
    if (!std::exchange(disposed_, true)) DisposeRuntimeState();
}

void Binding::DisposeRuntimeState() {
    dispatchRegistration_.Dispose();
    subscriptions_.Clear();
    SceneObject* owner = OwnerObject.Get();
    CombatCleanupBatch batch;
    batch.Run([&] { ReleaseAttackMechanic(); });
    if (state_.fissionRelay) batch.Run([&] { state_.fissionRelay->Release(); });
    if (state_.fissionProxy) batch.Run([&] { state_.fissionProxy->Release(); });
    if (IsTowerSpikeKind()) batch.Run([&] { Services().Spikes()->ClearSelf(owner, Entity); });
    if (state_.fixedWeightApplied) batch.Run([&] { WeightManager::RemoveFixedWeight(owner); });
    batch.Run([&] { RemoveTemporaryCombatWeight(); });
    batch.Run([&] { RemoveArmorWeightBonus(); });
    batch.Run([&] { RemoveFrozenForceWaveAdjacentWeight(); });
    batch.Run([&] { RemoveDerivedSources(); });
    if (state_.virtualCoinSourceKey != 0)
        batch.Run([&] {
            GameplayRuntimeUtility::ClearVirtualCoin(state_.registeredVirtualCoin,
                                                     state_.virtualCoinSourceKey);
        });
    batch.Run([&] { service_.modifiers_.RemoveTemporaryRageSource(OwnerId); });
    state_ = {};
    tagMagnitude_ = secondaryTagMagnitude_ = 0;
    batch.ThrowIfFailed();
}

void Binding::SetTagMagnitudes(float magnitude, float secondaryMagnitude) {
    magnitude = std::max(0.f, magnitude);
    secondaryMagnitude = std::max(0.f, secondaryMagnitude);
    if (Approximately(magnitude, tagMagnitude_) && Approximately(secondaryMagnitude, secondaryTagMagnitude_))
        return;
    tagMagnitude_ = magnitude;
    secondaryTagMagnitude_ = secondaryMagnitude;
    switch (Config.kind) {
        case Kind::IceColumnGun: return RefreshIntervalDecorator();
        case Kind::AttackByArmor: return RefreshArmorAttackBonus();
        case Kind::AttackByWeight: return RefreshWeightAttackBonus();
        case Kind::ExtraBulletByCoin: return RefreshCoinBulletBonus();
        case Kind::TowerSpike:
        case Kind::SpikeRangeAttack:
        case Kind::SpikeSiphoner: return RefreshTowerSpike();
        case Kind::FrozenForceWaveAttack: return RefreshFrozenForceWaveAdjacentWeight();
        case Kind::GoldenWall: return RefreshGoldenWallVirtualCoin();
        case Kind::TaggedBulletPenetration: return RefreshBulletPenetrationBonus();
        case Kind::BloodLaserRage: return RefreshBloodLaserBouncePresentation();
        case Kind::HeavyAegisGun: return RefreshArmorWeightBonus();
        case Kind::MyriadMirrors: return RefreshFissionWallDamage();
        default: return;
    }
}

void Binding::NotifyUnitRestored() {
    RefreshScalingBonuses();
    RefreshArmorWeightBonus();
    RefreshGoldenWallVirtualCoin();
}

void Binding::RefreshLinkDependentBonuses() {
    RefreshWeightAttackBonus();
    RefreshNeighborSellAttackBonus();
    if (Is(Kind::SpikeSiphoner)) RefreshTowerSpike();
    // The links tell whether the tower is pledged.
    RefreshGoldenWallVirtualCoin();
    if (state_.fissionRelay) state_.fissionRelay->SetEnabled(IsWorking());
}

void Binding::HandleCombatStart() {
    state_.activatedSeedCounter = 0;
    if (Is(Kind::GoldenWall)) GrantGoldenWallCombatStartArmor();
    if (IsWall(WallMechanicKind::Blood)) {
        state_.wallHealTimer = 0;
        state_.overhealAccumulator = 0;
        state_.combatActive = true;
    }
}

void Binding::HandleCombatEnd() {
    if (IsWall(WallMechanicKind::Blood) || Is(Kind::CrimsonDetonatorRageExplosion))
        state_.overhealAccumulator = 0;
    state_.wallHealTimer = 0;
    state_.combatActive = false;
    state_.displayedBloodLaserBounceBonus = 0;
    state_.crimsonDetonatorRadiusBonusPct = 0;
    ClearSeedActivationState();
    RemoveTemporaryCombatWeight();
}

}  // namespace game
