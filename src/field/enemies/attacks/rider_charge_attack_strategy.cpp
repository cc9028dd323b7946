#include "field/enemies/attacks/rider_charge_attack_strategy.h"

#include "camp/event_objective_grid_unit.h"
#include "combat/statuses/status_runtime_service.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "engine/audio/sound_system.h"
#include "engine/render/camera.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/enemies/presentation/enemy_body_view.h"
#include "field/enemies/presentation/enemy_view_controller.h"
#include "field/entities/detect_target_comp_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/obstacle_placement_rules.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_collider.h"
#include "presentation/effects/particle_manager.h"

#include <limits>

namespace game {
namespace {

constexpr float kDefaultChargeSearchRange = 2.5f;
constexpr int kSearchCells = 2;
constexpr float kLeastAlignment = 0.35f;
// Distances closer than this count as equal.
constexpr float kDistanceTolerance = 0.01f;

constexpr float kRiderChargeSpeed = 8.5f, kRiderChargeMinDuration = 0.2f, kRiderChargeMaxDuration = 0.32f;
constexpr float kLeastWindupSeconds = 0.01f;
constexpr float kRiderChargeBackAccelerationRatio = 0.35f;
constexpr float kRiderChargeWindupScaleX = 0.92f, kRiderChargeWindupScaleY = 1.06f;
constexpr float kRiderChargeImpactScaleX = 0.88f, kRiderChargeImpactScaleY = 1.14f;
constexpr float kRiderChargeHeadUpRotation = 6, kRiderChargeHeadDownRotation = 10;
constexpr float kRiderChargePoseRecoverDuration = 0.12f, kRiderChargeImpactPoseRecoverDuration = 0.12f;
constexpr float kRiderChargeImpactBrakeDistance = 0.24f, kRiderChargeImpactBrakeDuration = 0.14f;
constexpr float kRiderChargeRecoilDistance = 0.45f, kRiderChargeRecoilDuration = 0.24f;
// The point of the body's sprite that stays put while the body is squashed and tilted.
constexpr Vector3 kRiderChargeHeadPivot{0.5f, 0.55f, 0};

constexpr float kRiderHitThrowDistance = 2.4f, kRiderHitThrowArcHeight = 1.25f, kRiderHitThrowDuration = 0.9f,
                kRiderHitThrowSpin = 180;
constexpr float kRiderHitDropMargin = 0.8f, kDropDepthWithoutCamera = 6;

float EvaluateRiderAccelerationProgress(float t) {
    return Clamp01(t) * Clamp01(t);
}

float EvaluateRiderDecelerationProgress(float t) {
    return 1 - EvaluateRiderAccelerationProgress(1 - t);
}

float EvaluateRiderSmoothProgress(float t) {
    return SmoothStep(t);
}

std::optional<Bounds> TryGetRiderChargeTargetBounds(const GridUnit& unit) {
    std::optional<Bounds> all;
    for (const Ref<LightCollider2D>& collider : unit.Colls()) {
        if (!collider || !collider->IsActiveAndEnabled()) continue;
        // A tower's range is among its colliders too, and the rider is already inside it.
        if (collider->TryGet<DetectTargetCompBase>()) continue;
        collider->RefreshWorldShape();
        const Bounds box = Bounds::FromMinMax(collider->WorldBounds().Min(), collider->WorldBounds().Max());
        all = all ? all->Including(box) : box;
    }
    return all;
}

// Where the way from a point to the box's centre enters the box; the point itself when it lies inside.
Vector2 ResolveRiderChargeHitPosition(Vector2 from, const Bounds& box) {
    const Vector2 way = box.center.XY() - from;
    const auto shareOutside = [](float length, float extent) {
        return std::abs(length) > extent ? 1 - extent / std::abs(length) : 0;
    };
    return from + way * std::max(shareOutside(way.x, box.extents.x), shareOutside(way.y, box.extents.y));
}

// Whether a body of this radius gets from here to there without a stone, or somebody who waits for rescue.
bool IsWayClear(const GridMapManager& grid, Vector2 from, Vector2 to, float radius) {
    constexpr float kStride = 0.1f;
    const Vector2 way = to - from, side = Vector2{-way.y, way.x}.Normalized() * radius;
    const int strides = CeilToInt(way.Length() / kStride);
    for (int i = 0; i < strides; ++i)
        for (const Vector2 edge : {side, -side}) {
            Vector2Int cell;
            const Vector2 place = from + way * (static_cast<float>(i) / static_cast<float>(strides)) + edge;
            const GridTile* tile =
                grid.TryWorldPosToGridPosNoClamp(place, cell) ? grid.GetTileByGridPos(cell) : nullptr;
            const GridUnit* unit = tile ? tile->gridUnit.Get() : nullptr;
            if (unit && (GridUnit::AffectsEnemyNavigation(unit) || EventObjectiveGridUnit::Is(unit)))
                return false;
        }
    return true;
}

// Where a charge from here ends.
Vector2 ResolveRiderChargeEnd(Vector2 from, const GridUnit& target) {
    const std::optional<Bounds> box = TryGetRiderChargeTargetBounds(target);
    return box ? ResolveRiderChargeHitPosition(from, *box) : target.GetPosition();
}

// Gives the box round what was copied; none when the unit shows nothing.
std::optional<Bounds> CopyVisibleSprites(const GridUnit& unit, SceneObject& root) {
    std::optional<Bounds> all;
    for (const SpriteRenderer* source : unit.Object().GetAllBelow<SpriteRenderer>()) {
        if (!source->IsActiveAndEnabled() || !source->Sprite()) continue;
        SceneObject& copy = root.World().Create(source->Name() + "_Visual");
        copy.SetLayer(source->Object().Layer());
        copy.Transform().SetPositionAndRotation(source->Transform().Position(),
                                                source->Transform().Rotation());
        copy.Transform().SetLocalScale(source->Transform().WorldScale());
        copy.SetParent(&root);
        copy.Add<SpriteRenderer>().CopyLookFrom(*source);
        all = all ? all->Including(source->Bounds()) : source->Bounds();
    }
    return all;
}

// Low enough for the copy to be out of sight.
float ResolveRiderHitDropTargetY(World& world, Vector3 throwTarget, float halfHeight) {
    if (const Camera* camera = world.Module<Cameras>().Main())
        return camera->ViewportToWorld({0.5f, 0}).y - halfHeight - kRiderHitDropMargin;
    return throwTarget.y - kRiderHitThrowArcHeight - kDropDepthWithoutCamera;
}

// The unit itself goes into the storage box at once; a copy of its sprites flies out of the picture.
void SpawnRiderHitKnockbackVisual(const GridUnit& unit, Vector2 direction) {
    SceneObject& root = unit.World().Create(unit.Name() + "_RiderHitVisual");
    Transform& place = root.Transform();
    const Vector3 start = unit.Transform().Position();
    place.SetPositionAndRotation(start, unit.Transform().Rotation());
    place.SetLocalScale(unit.Transform().WorldScale());
    const std::optional<Bounds> shown = CopyVisibleSprites(unit, root);
    if (!shown) return root.World().Destroy(root);

    const Vector3 end = start + direction * kRiderHitThrowDistance;
    const float landing = ResolveRiderHitDropTargetY(root.World(), end, shown->extents.y);
    const float drop = std::min(0.0f, landing - start.y);
    // With this speed the parabola peaks at the arc's height and ends at the landing.
    const float rise = 2 * kRiderHitThrowArcHeight +
                       2 * std::sqrt(kRiderHitThrowArcHeight * (kRiderHitThrowArcHeight - drop));
    const float angle = place.Angle();
    const float spin = direction.x >= -kDistanceTolerance ? -kRiderHitThrowSpin : kRiderHitThrowSpin;
    const auto remove = [object = Ref<SceneObject>(root)] {
        if (object) object->World().Destroy(*object);
    };
    Progress(kRiderHitThrowDuration,
             [=, &place](float p) {
                 Vector3 at = LerpUnclamped(start, end, EvaluateRiderDecelerationProgress(p));
                 at.y = start.y + rise * p - (rise - drop) * p * p;
                 place.SetPositionAndRotation(at, Quaternion::FromZ(angle + spin * p));
             })
        .SetEase(Ease::Linear)
        .SetTarget(place)
        .OnComplete(remove)
        .OnKill(remove);
}

}  // namespace

void RiderChargeAttackStrategy::Init(EnemyBase& owner, EnemyAttackController& controller,
                                     DetectTargetCompBase* detector) {
    riderHasCharged_ = false;
    EnemyAttackStrategy::Init(owner, controller, detector);
}

void RiderChargeAttackStrategy::ResetRuntimeState() {
    EnemyAttackStrategy::ResetRuntimeState();
    std::exchange(riderChargeSequence_, {}).Kill();
    EndCharge();
}

void RiderChargeAttackStrategy::HandleAttackLogic() {
    if (!riderHasCharged_ && !riderIsCharging_ && owner_->Rb())
        if (GridUnit* target = FindRiderChargeTarget()) ExecuteRiderCharge(*target);
    isAttacking_ = riderIsCharging_;
}

// The nearest unit ahead that he can reach; of equally near ones the one that lies most on the way to the
// dragon.
GridUnit* RiderChargeAttackStrategy::FindRiderChargeTarget() const {
    const GridMapManager* grid = GridMapManager::TryGetExisting();
    if (!grid || !grid->gridTilesMap) return nullptr;
    const Vector2 position = owner_->Transform().Position().XY();
    const Vector2Int cell = grid->WorldPosToGridPos(position);
    const Vector2 forward = owner_->ForwardDirection();
    const float radius = owner_->BodyRadius();
    GridUnit* best = nullptr;
    float bestDistance = std::numeric_limits<float>::max(), bestAlignment = 0;
    for (int x = -kSearchCells; x <= kSearchCells; ++x)
        for (int y = -kSearchCells; y <= kSearchCells; ++y) {
            const GridTile* tile = grid->GetTileByGridPos(cell + Vector2Int{x, y});
            GridUnit* unit = tile ? tile->gridUnit.Get() : nullptr;
            if (!unit || EventObjectiveGridUnit::Is(unit) ||
                DetectTargetCompBase::IsGhosted(&unit->Object()) ||
                ObstaclePlacementRules::IsMovementBlocked(unit) ||
                (unit->UnitType() != GridUnitType::Tower && unit->UnitType() != GridUnitType::Prop))
                continue;
            const Vector2 offset = unit->GetPosition() - position;
            const float distance = offset.Length(), alignment = Dot(forward, offset.Normalized());
            if (distance <= kDistanceTolerance || distance > kDefaultChargeSearchRange ||
                alignment <= kLeastAlignment)
                continue;
            if (distance > bestDistance + kDistanceTolerance) continue;
            if (std::abs(distance - bestDistance) <= kDistanceTolerance && alignment <= bestAlignment)
                continue;
            if (!IsWayClear(*grid, position, ResolveRiderChargeEnd(position, *unit), radius)) continue;
            best = unit;
            bestDistance = distance;
            bestAlignment = alignment;
        }
    return best;
}

void RiderChargeAttackStrategy::ExecuteRiderCharge(GridUnit& target) {
    const Vector2 ownerPosition = owner_->Rb()->Position();
    const std::optional<Bounds> box = TryGetRiderChargeTargetBounds(target);
    const Vector2 centre = box ? box->center.XY() : target.GetPosition();
    const Vector2 chargeEndPosition = ResolveRiderChargeEnd(ownerPosition, target);
    Vector2 direction = (centre - ownerPosition).Normalized();
    if (direction == Vector2::Zero()) direction = {owner_->FacingLeft() ? -1.0f : 1.0f, 0};
    BeginCharge();

    const bool goesLeft = std::abs(direction.x) > kDistanceTolerance ? direction.x < 0 : owner_->FacingLeft();
    const float sign = goesLeft ? 1 : -1;
    const Pose rest;
    const Pose windup{{kRiderChargeWindupScaleX, kRiderChargeWindupScaleY},
                      -kRiderChargeHeadUpRotation * sign};
    const Pose impact{{kRiderChargeImpactScaleX, kRiderChargeImpactScaleY},
                      kRiderChargeHeadDownRotation * sign};
    const float windupSeconds = std::max(kLeastWindupSeconds, Data().ChargeWindupDuration);
    const float backSeconds = windupSeconds * kRiderChargeBackAccelerationRatio;
    const float rearSeconds = windupSeconds - backSeconds;
    const float chargeDuration = Clamp(Distance(ownerPosition, chargeEndPosition) / kRiderChargeSpeed,
                                       kRiderChargeMinDuration, kRiderChargeMaxDuration);
    const Vector2 chargeStartPosition = ownerPosition - direction * Data().ChargeBackDistance;
    const Vector2 chargeBackAccelerationEndPosition =
        LerpUnclamped(ownerPosition, chargeStartPosition, kRiderChargeBackAccelerationRatio);
    const Vector2 impactStopPosition = chargeEndPosition + direction * kRiderChargeImpactBrakeDistance;
    const Vector2 recoilEndPosition = impactStopPosition - direction * kRiderChargeRecoilDistance;

    Sequence charge;
    charge.Append(Travel({backSeconds, ownerPosition, chargeBackAccelerationEndPosition,
                          EvaluateRiderAccelerationProgress, rest, rest, backSeconds}));
    charge.Append(Travel({rearSeconds, chargeBackAccelerationEndPosition, chargeStartPosition,
                          EvaluateRiderDecelerationProgress, rest, windup, rearSeconds}));
    charge.Append(Travel({chargeDuration, chargeStartPosition, chargeEndPosition,
                          EvaluateRiderAccelerationProgress, windup, rest, kRiderChargePoseRecoverDuration}));
    charge.AppendCall([this, targetGridUnit = Ref<GridUnit>(target), direction] {
        HandleRiderChargeHit(targetGridUnit.Get(), direction);
    });
    charge.Append(Travel({kRiderChargeImpactBrakeDuration, chargeEndPosition, impactStopPosition,
                          EvaluateRiderDecelerationProgress, rest, impact, kRiderChargeImpactBrakeDuration}));
    charge.Append(
        Travel({kRiderChargeRecoilDuration, impactStopPosition, recoilEndPosition,
                EvaluateRiderDecelerationProgress, impact, rest, kRiderChargeImpactPoseRecoverDuration}));
    // The strategy ends with its controller, which may be before the sequence hears of it.
    const auto end = [this, controller = attackController_] {
        if (controller) EndCharge();
    };
    riderChargeSequence_ = charge.SetEase(Ease::Linear)
                               .SetClock(TweenClock::Fixed)
                               .LinkTo(owner_->Object(), true)
                               .OnKill(end)
                               .OnComplete([this] {
                                   riderHasCharged_ = true;
                                   EndCharge();
                               });
}

void RiderChargeAttackStrategy::BeginCharge() {
    riderIsCharging_ = true;
    if (StatusRuntimeService* statuses = owner_->StatusRuntime())
        riderChargeImmunityEffect_ = statuses->ApplyRiderChargeImmunity(owner_.Get());
    if (EnemyMovementController* movement = owner_->MovementController()) movement->ClearExternalMotion();
    owner_->Rb()->SetLinearVelocity({});
    EnemyBodyView* view = owner_->ViewController() ? owner_->ViewController()->BodyView() : nullptr;
    if (!view || !view->BodyRoot()) return;
    riderBodyView_ = view;
    view->PauseMoveVisual();
    bodyBasePose_ = SerializeTransform(*view->BodyRoot());
}

void RiderChargeAttackStrategy::EndCharge() {
    riderIsCharging_ = isAttacking_ = false;
    RemoveRiderChargeImmunity();
    RestoreRiderChargeVisual();
}

void RiderChargeAttackStrategy::RemoveRiderChargeImmunity() {
    const EffectHandle immunity = std::exchange(riderChargeImmunityEffect_, {});
    if (immunity.IsValid() && owner_ && owner_->StatusRuntime())
        owner_->StatusRuntime()->RemoveEnemyControlImmunity(owner_.Get(), immunity);
}

void RiderChargeAttackStrategy::RestoreRiderChargeVisual() {
    const Ref<EnemyBodyView> view = std::exchange(riderBodyView_, nullptr);
    if (!view || !view->BodyRoot()) return;
    bodyBasePose_.ApplyToTransform(*view->BodyRoot());
    if (CanContinueAttackRuntime()) view->ResumeMoveVisual();
}

Tween RiderChargeAttackStrategy::Travel(const Leg& leg) {
    return Progress(leg.seconds,
                    [this, leg](float p) {
                        if (!riderIsCharging_) return;
                        owner_->Rb()->SetPosition(LerpUnclamped(leg.from, leg.to, leg.progress(p)));
                        const float share = EvaluateRiderSmoothProgress(p * leg.seconds / leg.poseSeconds);
                        ApplyRiderBodyPose({LerpUnclamped(leg.fromPose.scale, leg.toPose.scale, share),
                                            Lerp(leg.fromPose.tilt, leg.toPose.tilt, share)});
                    })
        .SetEase(Ease::Linear);
}

void RiderChargeAttackStrategy::ApplyRiderBodyPose(const Pose& pose) const {
    if (!riderBodyView_ || !riderBodyView_->BodyRoot()) return;
    const SerializeTransform& base = bodyBasePose_;
    SerializeTransform posed;
    posed.LocalScale = base.LocalScale * Vector3(pose.scale, 1);
    posed.LocalRotation = base.LocalRotation * Quaternion::FromZ(pose.tilt);
    posed.LocalPosition = base.LocalPosition +
                          base.LocalRotation * (base.LocalScale * kRiderChargeHeadPivot) -
                          posed.LocalRotation * (posed.LocalScale * kRiderChargeHeadPivot);
    posed.ApplyToTransform(*riderBodyView_->BodyRoot());
}

void RiderChargeAttackStrategy::HandleRiderChargeHit(GridUnit* target, Vector2 direction) const {
    // The unit may have died since the rider reared up.
    if (!target || target->Object().IsDoomed() || !target->Object().IsActive()) return;
    const Vector2 position = target->GetPosition();
    StorageBoxController* box = StorageBoxController::TryGetExisting();
    const auto fling = [&](GridUnit* unit) { SpawnRiderHitKnockbackVisual(*unit, direction); };
    if (StorageBoxItem* item = box ? box->StoreFromField(target, fling) : nullptr) {
        box->SetStorageBoxOnSpawnPoint(item->GridUnit());
        if (ParticleManager* particles = ParticleManager::TryGetExisting())
            particles->PlayOneShot(ParticleEffectId::OnChunkOpen, position);
        // A gun fewer on the board, and its owner may be looking elsewhere.
        static const SoundEventId blow = SoundEventId::OfPath("event:/Fight/ItemKnockedOff");
        SoundSystem::Shared().PlayOnce(blow);
    }
    if (!target->IsDestroyed()) NotifyAttackPerformed(&target->Object(), 1);
}

}  // namespace game
