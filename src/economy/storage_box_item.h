#pragma once

#include "combat/unit_state/service/unit_state_service.h"
#include "core/prelude.h"
#include "engine/bodies/body_contact.h"
#include "engine/scene/component.h"
#include "field/entities/unit.h"
#include "mechanics/links/coating_companions.h"

#include <memory>
#include <optional>

namespace engine {
class Body;
class BoxCollider;
}  // namespace engine

namespace game {

class CombinableUnit;
class StorageBoxGridUnit;
class UnitPersistenceBinding;

// A unit in the storage box: a body that tumbles in the tray, and the owner of the unit's state until it is
// placed, combined or sold.
class StorageBoxItem : public Component,
                       public ISalable,
                       public ContactEnteredHandler,
                       public ContactStayingHandler {
public:
    static constexpr std::int32_t DefaultWarpPortalRepairCost = 3;
    static constexpr std::int32_t DefaultWarpPortalRepairHp = 10;

    // The unit's number in the saved run.
    std::int32_t entityID = 0;
    std::int32_t FixedAssetCoinValue = 0;

    float maxSpeed = 10;
    // The pop that throws a new item into the tray; angles are degrees.
    float minForce = 2, maxForce = 5;
    float startAngle = 0, angleRange = 180;
    float minTorque = 10, maxTorque = 30;
    // Tells a unit that must be repaired from a whole one.
    Ref<SceneObject> repairBadge;

    void Init(const std::string& id);
    const std::string& ID() const { return id_; }
    StorageBoxGridUnit* GridUnit() const;
    game::CombinableUnit* CombinableUnit() const;
    float Reward() const override { return reward_; }
    void SetReward(float reward) override { reward_ = reward; }

    // ---- the unit's state
    game::UnitState* UnitState() const { return state_.get(); }
    UnitPersistenceBinding* Persistence() const { return persistence_.get(); }
    std::optional<UnitPersistentSnapshot> PersistentSnapshot() const;
    void BindPreparedState(UnitStateService& owner, UnitStatePtr state,
                           std::shared_ptr<UnitPersistenceBinding> inputs);
    void PublishPreparedState();
    void CommitStorage(const UnitStatePtr& previous, std::int64_t expectedVersion);
    void CommitPlacement(const UnitStatePtr& replacement);
    [[nodiscard]] UnitStateService::TransitionScope BeginTransition();
    void ReleaseStorageOwnership();

    // Empty is no coating.
    std::string CoatingID() const;
    void SetCoatingID(const std::string& coatingId);
    void SetStoredResources(std::int64_t health, std::int64_t armor);

    // ---- a unit that a warp portal rescued must be repaired when it is placed, and sells for nothing
    bool WasWarpPortalDestroyed() const { return wasWarpPortalDestroyed_; }
    std::int32_t WarpPortalRepairCost() const { return warpPortalRepairCost_; }
    std::int32_t WarpPortalRepairHp() const { return warpPortalRepairHp_; }
    void MarkAsWarpPortalDestroyed(std::int32_t repairCost = DefaultWarpPortalRepairCost,
                                   std::int32_t repairHp = DefaultWarpPortalRepairHp);
    void RestoreWarpPortalDestroyedState(bool destroyed, std::int32_t repairCost, std::int32_t repairHp);
    static void ValidateWarpPortalSnapshot(bool destroyed, std::int32_t repairCost, std::int32_t repairHp);

    // ---- the body
    void ApplyPopForce() { ApplyPopForceByAngleRange(startAngle, angleRange); }
    void ApplyPopForce(Vector2 centerDirection, float range) {
        ApplyPopForce(centerDirection, range, minTorque, maxTorque);
    }
    void ApplyPopForce(Vector2 centerDirection, float range, float leastTorque, float mostTorque);
    void ApplyPopForceByAngleRange(float fromAngle, float range) {
        ApplyPopForceByAngleRange(fromAngle, range, minTorque, maxTorque);
    }
    void ApplyPopForceByAngleRange(float fromAngle, float range, float leastTorque, float mostTorque);
    void ResetVelocity();
    void RefreshDamageMask();

    // The result of a combination can't be picked until it has landed.
    void PlayCombinationResultEffect();
    bool IsCombinationInteractionLocked() const { return isCombinationInteractionLocked_; }
    BoxCollider* SelectionCollider() const;
    void SetSelectionColliderEnabled(bool isEnabled);
    void FitSelectionArea();

    void OnCreate() override;
    void OnUpdate() override;
    void OnFixedUpdate() override;
    void OnDestroy() override;
    void OnContactEntered(const BodyContact& contact) override { UnlockWhenLanded(contact); }
    void OnContactStaying(const BodyContact& contact) override { UnlockWhenLanded(contact); }

private:
    UnitStateService* TryStateOwner() const;
    UnitStateService& StateOwner() const;
    void UnlockWhenLanded(const BodyContact& contact);
    Routine FitSelectionAreaNextFrame();

    std::string id_;
    float reward_ = 0;
    std::shared_ptr<UnitPersistenceBinding> persistence_;
    UnitStatePtr state_;
    // Only compared with the box's service: the session may end before its items do.
    const UnitStateService* stateOwner_ = nullptr;
    bool ownsState_ = false;

    bool wasWarpPortalDestroyed_ = false;
    std::int32_t warpPortalRepairCost_ = DefaultWarpPortalRepairCost;
    std::int32_t warpPortalRepairHp_ = DefaultWarpPortalRepairHp;

    std::string shownCoating_;
    std::optional<CoatingOverlayView> coatingView_;

    Ref<Body> body_;
    bool isCombinationInteractionLocked_ = false;
    bool hasStartedFallingAfterCombination_ = false;
};

}  // namespace game
