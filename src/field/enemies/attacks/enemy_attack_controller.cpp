#include "field/enemies/attacks/enemy_attack_controller.h"

#include "combat/ability_system/attributes/attribute_debug.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/registry/register.h"
#include "field/enemies/attacks/direct_attack_strategies.h"
#include "field/enemies/attacks/rider_charge_attack_strategy.h"
#include "field/enemies/attacks/support_attack_strategies.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/enemies/traits/enemy_trait_queries.h"
#include "field/entities/obstacle_base.h"
#include "field/grid/enemy_flow_field.h"
#include "field/grid/grid_map_manager.h"
#include "field/physics2d/light_collider.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(EnemyAttackController);

namespace {

template <class Strategy>
std::unique_ptr<EnemyAttackStrategy> Make() {
    return std::make_unique<Strategy>();
}

// By EnemyAttackType.
constexpr std::unique_ptr<EnemyAttackStrategy> (*kStrategyFactories[])() = {
    Make<MeleeAttackStrategy>,
    Make<RangedAttackStrategy>,
    Make<SuicideAttackStrategy>,
    Make<AuraAttackStrategy>,
    Make<DisableProjectileAttackStrategy>,
    Make<SummonAttackStrategy>,
    Make<EngineerBuildAttackStrategy>,
    Make<RiderChargeAttackStrategy>};

}  // namespace

EnemyAttackController::EnemyAttackController() = default;
EnemyAttackController::~EnemyAttackController() = default;

void EnemyAttackController::Bind(EnemyBase* enemy) {
    owner_ = enemy;
    const std::vector<DetectTargetCompBase*> detectors = Object().GetAllBelow<DetectTargetCompBase>(true);
    cachedDetectors_.assign(detectors.begin(), detectors.end());
}

EnemyAttackStrategy* EnemyAttackController::GetCachedStrategy(EnemyAttackType type) {
    static_assert(std::size(kStrategyFactories) == kTypeCount);
    const auto index = static_cast<std::size_t>(type);
    if (index >= kTypeCount) {
        GameLog::ErrorOnce(Format("{0}缺少攻击策略组件：{1}", Name(), static_cast<std::int32_t>(type)));
        return nullptr;
    }
    if (!cachedStrategies_[index]) cachedStrategies_[index] = kStrategyFactories[index]();
    return cachedStrategies_[index].get();
}

EnemyAttackStrategy* EnemyAttackController::TryGetActive(EnemyAttackType type) const {
    EnemyAttackStrategy* strategy = cachedStrategies_[static_cast<std::size_t>(type)].get();
    return strategy && std::ranges::count(attackStrategies_, strategy) > 0 ? strategy : nullptr;
}

void EnemyAttackController::ForEachCachedStrategy(void (EnemyAttackStrategy::*step)()) {
    for (const auto& strategy : cachedStrategies_)
        if (strategy) (*strategy.*step)();
}

std::vector<EnemyAttackType> EnemyAttackController::GetAttackTypes() const {
    std::vector<EnemyAttackType> types;
    if (owner_ && owner_->Data())
        for (const EnemyAttackType type : owner_->Data()->AttackType)
            if (std::ranges::find(types, type) == types.end()) types.push_back(type);
    if (types.empty()) types.push_back(EnemyAttackType::Melee);
    return types;
}

// ---- one life

void EnemyAttackController::InitializeAttacks() {
    blockingObstacle_ = nullptr;
    ForEachCachedStrategy(&EnemyAttackStrategy::ResetLifecycleState);
    runtimeAttackDamageMultiplier_ = std::max(0.0f, owner_->RuntimeEnemyAttackDamageMultiplier());
    clownMaskAttackDamageMultiplier_ = 1;
    SetRuntimeFlyTrait(EnemyTraitQueries::HasTrait(owner_.Get(), "GE_ET_Fly"));

    resolvedAttackRanges_ = {};
    attackStrategies_.clear();
    for (const EnemyAttackType type : GetAttackTypes()) {
        EnemyAttackStrategy* strategy = GetCachedStrategy(type);
        if (!strategy) continue;
        resolvedAttackRanges_[static_cast<std::size_t>(type)] =
            owner_->Data()->GetRandomizedAttackRange(type);
        attackStrategies_.push_back(strategy);
    }
    PrepareAttackDetectors(static_cast<std::size_t>(
        std::ranges::count_if(attackStrategies_, &EnemyAttackStrategy::RequiresDetector)));
    std::size_t next = 0;
    for (EnemyAttackStrategy* strategy : attackStrategies_) {
        const bool getsDetector = strategy->RequiresDetector() && next < attackDetectors_.size();
        strategy->Init(*owner_, *this, getsDetector ? attackDetectors_[next++].Get() : nullptr);
    }
    RefreshFlyAttackDetectorOffset();
}

void EnemyAttackController::PrepareAttackDetectors(std::size_t count) {
    attackDetectors_.clear();
    if (count == 0) return;
    if (cachedDetectors_.empty())
        return GameLog::ErrorOnce(Name() + " 缺少 AtkDetector prefab 节点，无法初始化攻击 detector。");
    if (cachedDetectors_.size() < count)
        GameLog::ErrorOnce(
            Format("{0} prefab 需要 {1} 个 AtkDetector，但当前只有 {2} 个。请在 prefab "
                   "中补齐，运行期不再自动实例化 detector。",
                   Name(), count, cachedDetectors_.size()));
    DeactivateDetectors();
    for (std::size_t i = 0; i < std::min(count, cachedDetectors_.size()); ++i) {
        cachedDetectors_[i]->Object().SetName(i == 0 ? "AtkDetector" : Format("AtkDetector_{0}", i));
        attackDetectors_.push_back(cachedDetectors_[i]);
    }
    SetAllAttackDetectorOffsets(0, 0);
}

void EnemyAttackController::DeactivateDetectors() {
    for (const Ref<DetectTargetCompBase>& detector : cachedDetectors_) {
        if (!detector) continue;
        detector->ResetRuntimeState();
        EnemyAttackStrategy::SetDetectorActive(*detector, false);
    }
}

void EnemyAttackController::CleanupBeforeRecycle() {
    blockingObstacle_ = nullptr;
    obstacleApproachPosition_ = {};
    ForEachCachedStrategy(&EnemyAttackStrategy::ResetLifecycleState);
    resolvedAttackRanges_ = {};
    hasFlyTag_ = false;
    currentFlyAttackDetectorYOffset_.reset();
    attackSuppressionCount_ = 0;
    DeactivateDetectors();
}

// ---- the fixed tick

void EnemyAttackController::UpdateAttack() {
    RefreshFlyAttackDetectorOffset();
    RefreshBlockingObstacle();
    for (EnemyAttackStrategy* strategy : attackStrategies_) {
        strategy->RefreshObstacleDetection();
        strategy->UpdatePassiveState();
    }
    if (const EnemyMovementController* movement = owner_->MovementController();
        movement && movement->IsFrozen())
        return;
    if (IsAttackSuppressed())
        ForEachCachedStrategy(&EnemyAttackStrategy::ResetRuntimeState);
    else
        UpdateAttackStrategies();
}

// By index: an attack that kills the enemy may bring its object back at once, with a new list.
void EnemyAttackController::UpdateAttackStrategies() {
    bool isExclusiveActionActive = false;
    for (const bool exclusiveOnes : {true, false})
        for (std::size_t i = 0; i < attackStrategies_.size(); ++i) {
            EnemyAttackStrategy& strategy = *attackStrategies_[i];
            if (strategy.HasExclusiveAttackPriority() != exclusiveOnes) continue;
            if (isExclusiveActionActive) {
                strategy.SuspendForExclusiveAction();
            } else {
                strategy.UpdateAttack();
                isExclusiveActionActive = strategy.IsExclusiveActionActive();
            }
        }
}

// An enemy with several attacks walks on until every one of them is busy.
bool EnemyAttackController::ShouldStopMovementForAttack() const {
    if (IsAttackSuppressed()) return false;
    bool hasBusyOne = false, hasIdleOne = false;
    for (const EnemyAttackStrategy* strategy : attackStrategies_) {
        if (strategy->IsExclusiveActionActive()) return true;
        if (strategy->AttackType() != EnemyAttackType::Aura)
            (strategy->BlocksMovement() ? hasBusyOne : hasIdleOne) = true;
    }
    return hasBusyOne && !hasIdleOne;
}

void EnemyAttackController::RefreshBlockingObstacle() {
    blockingObstacle_ = nullptr;
    obstacleApproachPosition_ = {};
    if (hasFlyTag_ || owner_->StandPoint() != UnitStandPoint::Monster || !owner_->BasementTower()) return;
    const GridMapManager* grid = GridMapManager::TryGetExisting();
    EnemyFlowField* field = grid ? grid->EnemyFlowField() : nullptr;
    ObstacleBase* obstacle = nullptr;
    if (field && field->TryGetBreachRoute(Transform().Position().XY(), obstacle, obstacleApproachPosition_))
        blockingObstacle_ = obstacle;
}

bool EnemyAttackController::IsBreachAttackTargetAllowed(const IUnit& target) const {
    return target.StandPoint() != UnitStandPoint::Obstacle || &target == blockingObstacle_.Get();
}

// ---- detectors

void EnemyAttackController::RefreshAttackDetectorStandPoints() {
    for (EnemyAttackStrategy* strategy : attackStrategies_) strategy->ConfigureDetector();
}

void EnemyAttackController::SetAllAttackDetectorOffsets(float x, float y) {
    for (const Ref<DetectTargetCompBase>& detector :
         attackDetectors_.empty() ? cachedDetectors_ : attackDetectors_)
        if (auto* collider = detector ? detector->TryGet<LightCollider2D>() : nullptr)
            collider->SetOffset({x, y});
}

void EnemyAttackController::SetRuntimeFlyTrait(bool isApplied) {
    hasFlyTag_ = isApplied;
    currentFlyAttackDetectorYOffset_.reset();
    SetAllAttackDetectorOffsets(0, isApplied ? FlyAttackDetectorYOffset : 0);
}

void EnemyAttackController::RefreshFlyAttackDetectorOffset() {
    if (!hasFlyTag_ || !owner_->BasementTower()) return;
    const bool isBaseAbove = owner_->BasementTower()->Transform().Position().y >= Transform().Position().y;
    const float wanted = isBaseAbove ? FlyAttackDetectorYOffset : -FlyAttackDetectorYOffset;
    if (std::exchange(currentFlyAttackDetectorYOffset_, wanted) != wanted)
        SetAllAttackDetectorOffsets(0, wanted);
}

// ---- what weakens it

void EnemyAttackController::AddAttackSuppression() {
    ++attackSuppressionCount_;
    ForEachCachedStrategy(&EnemyAttackStrategy::ResetRuntimeState);
}

void EnemyAttackController::RemoveAttackSuppression() {
    if (attackSuppressionCount_ > 0 && --attackSuppressionCount_ == 0)
        ForEachCachedStrategy(&EnemyAttackStrategy::ResetRuntimeState);
}

void EnemyAttackController::SetClownMaskAttackDamageMultiplier(float multiplier) {
    clownMaskAttackDamageMultiplier_ = std::max(0.0f, multiplier);
}

// ---- numbers

float EnemyAttackController::GetFinalAttackValue(EnemyAttackType type) const {
    const UnitState* state = owner_ ? owner_->UnitState() : nullptr;
    if (!state) return 0;
    return state->ReadStrategy(EUnitProperty::Atk, owner_->Data()->GetAttackDamage(type),
                               runtimeAttackDamageMultiplier_, clownMaskAttackDamageMultiplier_);
}

float EnemyAttackController::GetFinalAttackSpeed(EnemyAttackType type) const {
    const UnitState* state = owner_ ? owner_->UnitState() : nullptr;
    return state ? state->ReadStrategy(EUnitProperty::AttackSpeed, owner_->Data()->GetAttackSpeed(type), 1, 1)
                 : 0;
}

GameplayAttributeDebugSnapshot EnemyAttackController::ExplainAttack(EnemyAttackType type) const {
    return owner_->UnitState()->ExplainStrategy(EUnitProperty::Atk, owner_->Data()->GetAttackDamage(type),
                                                runtimeAttackDamageMultiplier_,
                                                clownMaskAttackDamageMultiplier_);
}

GameplayAttributeDebugSnapshot EnemyAttackController::ExplainAttackSpeed(EnemyAttackType type) const {
    return owner_->UnitState()->ExplainStrategy(EUnitProperty::AttackSpeed,
                                                owner_->Data()->GetAttackSpeed(type), 1, 1);
}

float EnemyAttackController::GetDebugAttackValue() const {
    float most = 0;
    for (const EnemyAttackStrategy* strategy : attackStrategies_)
        most = std::max(most, GetFinalAttackValue(strategy->AttackType()));
    return most;
}

float EnemyAttackController::GetResolvedAttackRange(EnemyAttackType type) const {
    const auto index = static_cast<std::size_t>(type);
    if (index < kTypeCount && resolvedAttackRanges_[index]) return *resolvedAttackRanges_[index];
    return owner_ && owner_->Data() ? owner_->Data()->GetRandomizedAttackRange(type) : 0;
}

// ---- for the view

SceneObject* EnemyAttackController::TryGetCurrentAimTarget() {
    for (const EnemyAttackType type : {EnemyAttackType::Ranged, EnemyAttackType::DisableProjectile})
        if (SceneObject* target = TryGetCurrentAimTarget(type)) return target;
    for (const EnemyAttackStrategy* strategy : attackStrategies_)
        if (SceneObject* target = TryGetCurrentAimTarget(strategy->AttackType())) return target;
    return nullptr;
}

SceneObject* EnemyAttackController::TryGetCurrentAimTarget(EnemyAttackType type) {
    EnemyAttackStrategy* strategy = TryGetActive(type);
    SceneObject* target = strategy ? strategy->TryGetAimTarget() : nullptr;
    return target && target->IsActiveSelf() ? target : nullptr;
}

bool EnemyAttackController::IsSummonCasting() const {
    const EnemyAttackStrategy* summon = TryGetActive(EnemyAttackType::Summon);
    return !IsAttackSuppressed() && summon && summon->IsAttacking();
}

bool EnemyAttackController::IsDisableProjectileEmpoweredReady() const {
    const auto* shot =
        static_cast<DisableProjectileAttackStrategy*>(TryGetActive(EnemyAttackType::DisableProjectile));
    return !IsAttackSuppressed() && shot && shot->IsEmpoweredReady();
}

bool EnemyAttackController::IsSuicideExploding() const {
    float countdown = 0, duration = 0;
    return TryGetSuicideExplodeTiming(countdown, duration);
}

bool EnemyAttackController::TryGetSuicideExplodeTiming(float& countdown, float& duration) const {
    const auto* suicide = static_cast<SuicideAttackStrategy*>(TryGetActive(EnemyAttackType::Suicide));
    const bool isExploding = suicide && suicide->IsExploding();
    countdown = isExploding ? suicide->ExplodeCountdown() : 0;
    duration = isExploding ? suicide->ExplodeDuration() : 0;
    return isExploding;
}

}  // namespace game
