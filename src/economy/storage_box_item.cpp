/*
 * Holds one stored unit as a body that tumbles in the tray and as the keeper of its combat state.
 * Init gives it content, picture and click area, while BindPreparedState hands it a state that is
 * then published or committed and later swapped for a placed one. The flag ownsState_ says whether
 * destruction still has to release that state. Calls to the state service go through a lookup that
 * finds nothing once the box has another service. A combination result is locked until physics
 * steps and contacts together show that it has landed.
 */
#include "economy/storage_box_item.h"

#include "combat/content/obstacles/coating_configuration.h"
#include "economy/combinable_unit.h"
#include "economy/item_record.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/unit_moves.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/exact_math.h"
#include "engine/base/random.h"
#include "engine/bodies/body.h"
#include "engine/bodies/collider.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/unit_damage_mask_utility.h"
#include "field/entities/unit_persistence_binding.h"
#include "presentation/effects/particle_manager.h"

namespace game {

REGISTER_TYPE(StorageBoxItem)
    .Field("maxSpeed", &StorageBoxItem::maxSpeed)
    .Field("minForce", &StorageBoxItem::minForce)
    .Field("maxForce", &StorageBoxItem::maxForce)
    .Field("startAngle", &StorageBoxItem::startAngle)
    .Field("angleRange", &StorageBoxItem::angleRange)
    .Field("minTorque", &StorageBoxItem::minTorque)
    .Field("maxTorque", &StorageBoxItem::maxTorque)
    .Field("repairBadge", &StorageBoxItem::repairBadge);

void StorageBoxItem::OnCreate() {
    body_ = TryGet<Body>();
    if (body_) body_->isInterpolated = true;
}

// After a placement ownsState_ is already false, so this withdraws at most the coin asset.
void StorageBoxItem::OnDestroy() {
    ReleaseStorageOwnership();
}

StorageBoxGridUnit* StorageBoxItem::GridUnit() const {
    return TryGet<StorageBoxGridUnit>();
}

CombinableUnit* StorageBoxItem::CombinableUnit() const {
    // The qualifier is needed because the method has the name of the type and hides it inside the
    // class.
    return TryGet<game::CombinableUnit>();
}

BoxCollider* StorageBoxItem::SelectionCollider() const {
    return TryGet<BoxCollider>();
}

void StorageBoxItem::Init(const std::string& id) {
    id_ = id;
    // An unknown id leaves picture, footprint and reward as they were, while the combinable part
    // still gets the id.
    if (const auto record = ItemRecord::TryFind(id)) {
        if (GridUnit()) GridUnit()->InitData(record->sprite, record->shape);
        reward_ = static_cast<float>(record->sellCost);
    }
    if (game::CombinableUnit* combinable = CombinableUnit()) {
        combinable->SetID(id);
        combinable->Init();
    }
    RefreshDamageMask();
    FitSelectionArea();
    if (Object().IsActive()) StartRoutine(FitSelectionAreaNextFrame());
}

// stateOwner_ may point to a service that is gone, so it is compared but not dereferenced. A
// different or disposed service counts as none. Cleanup uses this form; moves use StateOwner,
// which throws.
UnitStateService* StorageBoxItem::TryStateOwner() const {
    const auto* box = StorageBoxController::TryGetExisting();
    UnitStateService* service = box ? box->UnitStates() : nullptr;
    return service && service == stateOwner_ && !service->IsDisposed() ? service : nullptr;
}

UnitStateService& StorageBoxItem::StateOwner() const {
    UnitStateService* service = TryStateOwner();
    if (!service) ThrowInvalidOperation("储物箱尚未绑定本局状态服务。");
    return *service;
}

// Takes the state over without telling the service; PublishPreparedState or CommitStorage does
// that. From here on destruction releases the state, even if neither was reached. The inputs must
// not be null.
void StorageBoxItem::BindPreparedState(UnitStateService& owner, UnitStatePtr state,
                                       std::shared_ptr<UnitPersistenceBinding> inputs) {
    persistence_ = std::move(inputs);
    stateOwner_ = &owner;
    state_ = std::move(state);
    ownsState_ = true;
    persistence_->BindUnitState(state_);
}

void StorageBoxItem::PublishPreparedState() {
    StateOwner().PublishPrepared(state_);
    ownsState_ = true;
}

void StorageBoxItem::CommitStorage(const UnitStatePtr& previous, std::int64_t expectedVersion) {
    StateOwner().CommitFieldStorage(previous, state_, expectedVersion);
    ownsState_ = true;
}

// If the service throws on the commit, ownsState_ stays true and the item keeps its state.
void StorageBoxItem::CommitPlacement(const UnitStatePtr& replacement) {
    UnitStateService& owner = StateOwner();
    owner.CommitStoredPlacement(state_, replacement);
    // Cleared before the release, so that OnDestroy doesn't release the state again. The placement
    // already stands, so a failed release is logged and not thrown.
    ownsState_ = false;
    CombatCleanupBatch batch;
    batch.Run([&] { owner.ReleaseOwned(state_); });
    unit_moves::LogIfFailed(batch);
}

UnitStateService::TransitionScope StorageBoxItem::BeginTransition() {
    return StateOwner().BeginTransition();
}

// A second call finds nothing to do, because both markers are reset before the work. The steps run
// in a batch, so a failed state release doesn't keep the coin asset registered.
void StorageBoxItem::ReleaseStorageOwnership() {
    CombatCleanupBatch batch;
    // The exchange stands left of the && so that the flag falls even when the service is gone.
    if (UnitStateService* owner = TryStateOwner(); std::exchange(ownsState_, false) && owner)
        batch.Run([&] { owner->ReleaseOwned(state_); });
    if (std::exchange(FixedAssetCoinValue, 0) > 0)
        batch.Run([&] { VirtualCoinManager::UnregisterStorageAsset(InstanceId()); });
    batch.ThrowIfFailed();
}

std::optional<UnitPersistentSnapshot> StorageBoxItem::PersistentSnapshot() const {
    if (!state_) return std::nullopt;
    return state_->CapturePersistent();
}

std::string StorageBoxItem::CoatingID() const {
    return state_ ? state_->GetAttachmentContentId(UnitAttachmentSlot::Coating) : "";
}

void StorageBoxItem::SetCoatingID(const std::string& coatingId) {
    if (!state_) return;
    // The maximum is read before the attachment changes, so this must stay above the call below.
    // Setting the same coating again takes no new reading.
    if (CoatingRuntimeConfiguration::CreateDefault(coatingId).notesHealth && CoatingID() != coatingId)
        state_->SetDiamondCoatingHealthInput(state_->ReadMaximumHealth());
    state_->SetAttachmentContent(UnitAttachmentSlot::Coating, coatingId, "1");
}

void StorageBoxItem::SetStoredResources(std::int64_t health, std::int64_t armor) {
    if (!state_) ThrowInvalidOperation("储物箱单位缺少持久快照或属性视图。");
    if (health < 0) ThrowArgument("储物箱生命不能为负数。");
    // Mana is written back as it was read, because the call takes all three values together.
    state_->SetResources(health, armor, state_->ReadMana(),
                         unit_moves::ResourceReason(*state_, "Storage.Resources", "Set"));
}

void StorageBoxItem::ValidateWarpPortalSnapshot(bool destroyed, std::int32_t repairCost,
                                                std::int32_t repairHp) {
    if (destroyed && (repairCost < 0 || repairHp < 0)) ThrowArgument("传送门修理费用和恢复量不能为负数。");
}

void StorageBoxItem::MarkAsWarpPortalDestroyed(std::int32_t repairCost, std::int32_t repairHp) {
    RestoreWarpPortalDestroyedState(true, repairCost, repairHp);
}

// Init writes the reward from the item record, so a rescued unit has to be marked after it, or the
// zero is lost. With destroyed false the passed numbers are ignored and the defaults 3 and 10 come
// back.
void StorageBoxItem::RestoreWarpPortalDestroyedState(bool destroyed, std::int32_t repairCost,
                                                     std::int32_t repairHp) {
    // Checked before the first field changes, so a throw leaves the item as it was.
    ValidateWarpPortalSnapshot(destroyed, repairCost, repairHp);
    wasWarpPortalDestroyed_ = destroyed;
    warpPortalRepairCost_ = destroyed ? repairCost : DefaultWarpPortalRepairCost;
    warpPortalRepairHp_ = destroyed ? repairHp : DefaultWarpPortalRepairHp;
    if (destroyed) reward_ = 0;
    if (repairBadge) repairBadge->SetActive(destroyed);
}

void StorageBoxItem::ApplyPopForce(Vector2 centerDirection, float range, float leastTorque,
                                   float mostTorque) {
    // The direction is the middle of the fan: straight up is 90 degrees, and a range of 60 gives
    // angles from 60 to 120.
    const float center = exact::Atan2(centerDirection.y, centerDirection.x) * kRadiansToDegrees;
    ApplyPopForceByAngleRange(center - range / 2, range, leastTorque, mostTorque);
}

void StorageBoxItem::ApplyPopForceByAngleRange(float fromAngle, float range, float leastTorque,
                                               float mostTorque) {
    if (!body_) return;
    Random& random = Random::Shared();
    const float force = random.Range(minForce, maxForce);
    const float radians = (fromAngle + random.Range(0.0f, range)) * kDegreesToRadians;
    const Vector2 direction{exact::Cos(radians), exact::Sin(radians)};
    body_->AddImpulse(direction * force);
    const float torque = random.Range(leastTorque, mostTorque);
    // The torque's sign is opposite to the horizontal direction: 20 becomes -20 for an item thrown
    // to the right.
    body_->AddTorqueImpulse(direction.x > 0 ? -torque : torque);
}

void StorageBoxItem::ResetVelocity() {
    if (!body_) return;
    body_->velocity = {};
    body_->angularVelocity = 0;
}

void StorageBoxItem::RefreshDamageMask() {
    if (GridUnit()) UnitDamageMaskUtility::DisableDamageMask(GridUnit()->SR());
}

// A coated unit must not be taken for a plain one that lies beside it.
void StorageBoxItem::OnUpdate() {
    // The coating is polled, but the view is rebuilt only when the id differs from the shown one.
    // The old view goes first, so the face doesn't carry two.
    if (std::string coating = CoatingID(); coating != shownCoating_) {
        if (coatingView_) coatingView_->Dispose();
        coatingView_.reset();
        SpriteRenderer* face = GridUnit() ? GridUnit()->SR() : nullptr;
        if (face && !coating.empty()) coatingView_.emplace(face->Object(), coating);
        shownCoating_ = std::move(coating);
    }
    if (coatingView_) coatingView_->Tick(Clock().Delta());
}

void StorageBoxItem::OnFixedUpdate() {
    if (!body_) return;
    const float speed = body_->velocity.Length();
    // Keeps the direction and cuts the length: with a limit of 10, (12, 16) becomes (6, 8).
    if (speed > maxSpeed) body_->velocity = body_->velocity.Normalized() * maxSpeed;
    // Who falls must not end up inside another. In a heap it would keep all of them moving.
    constexpr float kFallingSpeed = 2;
    body_->isContinuous = speed > kFallingSpeed;
    // A fresh result may still touch something on its way up. Contacts can't unlock it until its
    // vertical speed has been zero or below once.
    if (isCombinationInteractionLocked_ && body_->velocity.y <= 0) hasStartedFallingAfterCombination_ = true;
}

void StorageBoxItem::PlayCombinationResultEffect() {
    // Set first, because SetSelectionColliderEnabled refuses to switch the area on while the lock
    // holds, even when FitSelectionArea asks for it.
    isCombinationInteractionLocked_ = true;
    hasStartedFallingAfterCombination_ = false;
    SetSelectionColliderEnabled(false);
    GridUnit()->PlayCombinationEffect();
    if (auto* particles = ParticleManager::TryGetExisting())
        particles->PlayOneShot(ParticleEffectId::OnTowerCombination, Transform().Position().XY());
}

void StorageBoxItem::UnlockWhenLanded(const BodyContact& contact) {
    // Steeper contacts are walls, not ground.
    constexpr float kGroundNormalY = 0.25f;
    if (!isCombinationInteractionLocked_ || !hasStartedFallingAfterCombination_) return;
    // One point is enough. A unit normal with y above 0.25 leans less than about 75 degrees from
    // straight up.
    if (std::ranges::none_of(contact.points,
                             [](const auto& point) { return point.normal.y > kGroundNormalY; }))
        return;
    // The lock has to go first, or the call below would leave the collider off.
    isCombinationInteractionLocked_ = false;
    SetSelectionColliderEnabled(true);
}

void StorageBoxItem::SetSelectionColliderEnabled(bool isEnabled) {
    if (BoxCollider* area = SelectionCollider())
        area->SetEnabled(isEnabled && !isCombinationInteractionLocked_);
}

// Covers footprint and picture, so that parts drawn outside the cells can be grabbed too. A shape
// of 2 rows and 3 columns gives half sizes of 1 and 1.5 before the picture widens them.
void StorageBoxItem::FitSelectionArea() {
    const StorageBoxGridUnit* face = GridUnit();
    BoxCollider* area = SelectionCollider();
    if (!face || !area || !face->CellsGroup()) return;
    // The collider turns with the item, so it is fitted to the footprint as it lies unturned.
    const IntMatrix cells = GridCellsGroup::MatrixOf(face->CellsGroup()->shape);
    Bounds bounds{{}, Vector2Int{cells.Rows(), cells.Columns()}.ToFloat() / 2};
    if (const SpriteRenderer* picture = face->SR(); picture && picture->Sprite()) {
        const Bounds& drawn = picture->Sprite()->Bounds();
        // The sprite's bounds are relative to the picture, whose local offset moves them into the
        // item's space.
        bounds = bounds.Including({drawn.center + picture->Transform().LocalPosition(), drawn.extents});
    }
    area->SetTrigger(true);
    area->SetOffset(bounds.center.XY());
    area->SetSize(bounds.Size().XY());
    // A refit during a drag must not switch the area on again.
    SetSelectionColliderEnabled(!face->isPicked);
}

Routine StorageBoxItem::FitSelectionAreaNextFrame() {
    co_await NextFrame();
    FitSelectionArea();
}

}  // namespace game
