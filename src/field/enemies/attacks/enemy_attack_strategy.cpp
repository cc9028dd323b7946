#include "field/enemies/attacks/enemy_attack_strategy.h"

#include "core/helpers/game_utils.h"
#include "engine/base/scratch_list.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/enemies/enemy_base.h"
#include "field/physics2d/light_collider.h"
#include "skills/catalogue/decoy_puppet_armor.h"

#include <limits>

namespace game {
namespace {

constexpr std::uint32_t kObstacles = LayerMask{Layers::kObstacle}.bits;

}  // namespace

void EnemyAttackStrategy::Init(EnemyBase& owner, EnemyAttackController& controller,
                               DetectTargetCompBase* detector) {
    owner_ = owner;
    attackController_ = controller;
    detector_ = detector;
    detectorCollider_ = detector ? detector->TryGet<LightCollider2D>() : nullptr;
    targetBuffer_.reserve(1);
    ResetRuntimeState();
    ConfigureDetector();
}

void EnemyAttackStrategy::ResetRuntimeState() {
    attackTimer_ = 0;
    isAttacking_ = false;
    targetBuffer_.clear();
}

void EnemyAttackStrategy::UpdateAttack() {
    if (CanContinueAttackRuntime())
        HandleAttackLogic();
    else
        isAttacking_ = false;
}

bool EnemyAttackStrategy::CanContinueAttackRuntime() const {
    return owner_ && !owner_->IsDead() && owner_->UnitState() && owner_->Object().IsActive();
}

const EnemyDataSO& EnemyAttackStrategy::Data() const {
    return *owner_->Data();
}

void EnemyAttackStrategy::SetDetectorActive(DetectTargetCompBase& detector, bool isActive) {
    detector.SetEnableDetect(isActive);
    detector.SetEnabled(isActive);
    if (auto* collider = detector.TryGet<LightCollider2D>()) collider->SetEnabled(isActive);
    detector.Object().SetActive(isActive);
}

void EnemyAttackStrategy::ConfigureDetector() {
    if (!detector_) return;
    const UnitStandPoint side = owner_->StandPoint();
    detector_->Transform().SetLocalScale(Vector3::One());
    detector_->SetOwnerStandPoint(side);
    detector_->SetTargetStandPoint(GameUtils::GetOppsiteStandPoint(side));
    detector_->SetTargetFilter({});
    if (CanAttackBlockingObstacles()) {
        detector_->AddTargetStandPoint(UnitStandPoint::Obstacle);
        detector_->SetTargetFilter([controller = attackController_](IUnit* target) {
            return controller && target && controller->IsBreachAttackTargetAllowed(*target);
        });
    }
    detector_->preferID.clear();
    detector_->SetSortingMode(DetectionSortingMode::ByDistanceFromThis);
    if (detectorCollider_) {
        detectorCollider_->SetCollisionMask(IUnit::GetIUnitOppositeLayer(side));
        sensesObstacles_ = (detectorCollider_->CollisionMask().bits & kObstacles) != 0;
        RefreshObstacleDetection();
        detectorCollider_->SetTrigger(true);
    }
    if (auto* circle = detector_->TryGet<LightCircleCollider2D>()) circle->SetRadius(GetDetectorRange());
    SetDetectorActive(*detector_, true);
}

void EnemyAttackStrategy::RefreshObstacleDetection() {
    const bool isBlocked = attackController_->BlockingObstacle() != nullptr;
    if (isBlocked == sensesObstacles_ || !CanAttackBlockingObstacles() || !detectorCollider_) return;
    sensesObstacles_ = isBlocked;
    const std::uint32_t others = detectorCollider_->CollisionMask().bits & ~kObstacles;
    detectorCollider_->SetCollisionMask(LayerMask(isBlocked ? others | kObstacles : others));
}

float EnemyAttackStrategy::GetDetectorRange() const {
    return attackController_->GetResolvedAttackRange(AttackType());
}

float EnemyAttackStrategy::GetAttackValue() const {
    return attackController_->GetFinalAttackValue(AttackType());
}

std::int32_t EnemyAttackStrategy::GetAttackDamage() const {
    return RoundToInt(GetAttackValue());
}

float EnemyAttackStrategy::GetAttackInterval() const {
    const float speed = CanContinueAttackRuntime() ? attackController_->GetFinalAttackSpeed(AttackType()) : 0;
    return speed > 0 ? 1 / speed : std::numeric_limits<float>::max();
}

bool EnemyAttackStrategy::TryGetDetectorTargets(TargetList& targets, std::int32_t maxAttackTargetNum) {
    targets.clear();
    if (!detector_) return false;
    const bool hasTargets = detector_->TryGetTargets(targets, maxAttackTargetNum);
    SceneObject* puppet = DecoyPuppetArmor::TryGetTauntTarget(owner_.Get());
    if (!puppet || !detector_->ContainsTarget(puppet)) return hasTargets;
    std::erase(targets, puppet);
    targets.emplace(targets.begin(), puppet);
    targets.resize(std::min(targets.size(), static_cast<std::size_t>(std::max(1, maxAttackTargetNum))));
    return true;
}

SceneObject* EnemyAttackStrategy::TryGetAimTarget() {
    if (!detector_ || !detector_->IsActiveAndEnabled()) return nullptr;
    ScratchList<Ref<SceneObject>> targets;
    return TryGetDetectorTargets(*targets, 1) ? targets[0].Get() : nullptr;
}

DamageInfo EnemyAttackStrategy::CreateHit(SceneObject& target) const {
    DamageInfo hit;
    hit.damage = GetAttackDamage();
    hit.sourceID = Data().ID;
    hit.sourceObj = owner_->Object();
    hit.hitObj = hit.targetObj = target;
    hit.hitPosition = target.Transform().Position();
    hit.sourceKind = DamageSourceKind::EnemyAttack;
    return hit;
}

void EnemyAttackStrategy::NotifyAttackPerformed(SceneObject* primaryTarget, std::int32_t targetCount) const {
    if (!owner_ || !attackController_) return;
    attackController_->NotifyAttackPerformed(
        {owner_, AttackType(), owner_->Transform().Position(), primaryTarget, targetCount});
}

}  // namespace game
