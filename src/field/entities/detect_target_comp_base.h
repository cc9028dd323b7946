#pragma once

#include "combat/statuses/host_damage_commit.h"
#include "core/vocabulary/unit_stand_point.h"
#include "engine/base/ordered_set.h"
#include "engine/scene/component.h"
#include "field/physics2d/contact_listeners.h"

#include <functional>
#include <span>
#include <string>
#include <vector>

namespace game {

class IUnit;

enum class DetectionSortingMode : std::int32_t {
    none,
    Queue,
    ByDistanceFromThis,
    ByDistanceFromBasement,
    SpecifiedID
};

using TargetList = std::vector<Ref<SceneObject>>;

// The range sensor of a unit that attacks. It remembers the opponents inside the trigger collider beside it,
// and hands them out in order. The scale of its object is the range; its first child shows it.
class DetectTargetCompBase : public Component,
                             public ILightCollisionEnterListener2D,
                             public ILightCollisionExitListener2D {
public:
    // Units that nothing may target.
    static OrderedSet<Ref<SceneObject>> GhostedUnits;
    static bool IsGhosted(SceneObject* unit);

    // Seconds between two sortings of the candidates.
    float searchInterval = 0.1f;
    DetectionSortingMode sortingMode = DetectionSortingMode::ByDistanceFromThis;
    // The name of the wanted objects in the mode SpecifiedID.
    std::string preferID;
    // These come first while they are in range.
    TargetList preferTargets;

    void OnCreate() override;
    void OnEnable() override;
    void OnLightCollisionEnter(const LightCollisionInfo& contact) override;
    void OnLightCollisionExit(const LightCollisionInfo& contact) override;

    // ---- queries; none of them answers a unit that is gone or can't be hurt

    // Clears the list first.
    void GetSortedFirstTarget(TargetList& targets, std::int32_t maxAttackTargetNum);
    void GetTargets(TargetList& targets, std::int32_t max) { GetSortedFirstTarget(targets, max); }
    bool TryGetTargets(TargetList& targets, std::int32_t max);
    TargetList GetTargets(std::int32_t max);
    SceneObject* GetFirstTarget();
    bool HasFoundedTargets() { return GetFirstTarget() != nullptr; }
    virtual SceneObject* GetNearestLivingEnemy();
    bool ContainsTarget(const SceneObject* target) const { return IsTargetAvailable(target); }
    bool IsTargetAvailable(const SceneObject* target) const;
    // Null unless the target is an available candidate that has health.
    IDamageable* TryGetTargetDamageable(const SceneObject* target);
    SceneObject* FindNearestTargetFromThis() const;
    SceneObject* FindNearestTargetFromBasement() const { return FindNearestTo({}); }
    SceneObject* FindNearestTargetPreferWithoutTag() const { return FindNearestTargetFromThis(); }

    // ---- settings

    DetectionSortingMode SortingMode() const { return sortingMode; }
    void SetSortingMode(DetectionSortingMode mode) { sortingMode = mode; }
    // A further test that every target must pass; may be empty.
    const std::function<bool(IUnit*)>& TargetFilter() const { return targetFilter_; }
    void SetTargetFilter(std::function<bool(IUnit*)> filter) { targetFilter_ = std::move(filter); }
    // A unit that enters while this is off stays unseen until it enters again.
    bool EnableDetect() const { return enableDetect_; }
    void SetEnableDetect(bool isEnabled) { enableDetect_ = isEnabled; }
    const std::vector<UnitStandPoint>& TargetStandPoints() const { return targetStandPoints_; }
    void SetTargetStandPoint(std::vector<UnitStandPoint> sides) { targetStandPoints_ = std::move(sides); }
    void AddTargetStandPoint(UnitStandPoint side);
    UnitStandPoint OwnerStandPoint() const { return ownerStandPoint_; }
    void SetOwnerStandPoint(UnitStandPoint side) { ownerStandPoint_ = side; }
    void RemoveTarget(const SceneObject* target);
    // Forgets candidates, sides, filter and preferences.
    void ResetRuntimeState();

    LightCollider2D* DetectColl2d() const { return detectColl2d_.Get(); }
    SceneObject* DetectorSigner() const { return detectorSigner_.Get(); }
    void SetSignerVisible(bool isVisible);

private:
    // Unit and damageable are parts of the object, and are only asked while it lives.
    struct TargetRuntimeCache {
        Ref<SceneObject> object;
        IUnit* unit = nullptr;
        DamageTarget damageable;
        float sortKey = 0;
        // How many of its colliders are inside.
        std::int32_t contacts = 1;

        bool IsAvailable() const;
    };

    TargetRuntimeCache TryResolveTargetUnit(const LightCollisionInfo& contact) const;
    const TargetRuntimeCache* TryFind(const SceneObject* target) const;
    bool Accepts(const TargetRuntimeCache& candidate) const;
    void EnsureFoundedTargetsClean();
    void SortWhenDue();
    SceneObject* FindSingleTarget();
    SceneObject* FindNearestTo(Vector3 point) const;

    // In order of entering, or of the last sorting.
    std::vector<TargetRuntimeCache> foundedTargets_;
    std::vector<UnitStandPoint> targetStandPoints_;
    std::function<bool(IUnit*)> targetFilter_;
    Ref<LightCollider2D> detectColl2d_;
    Ref<SceneObject> detectorSigner_;
    double searchTimer_ = 0;
    std::int32_t foundedTargetsCleanFrame_ = -1;
    UnitStandPoint ownerStandPoint_ = UnitStandPoint::none;
    bool enableDetect_ = true;
};

}  // namespace game
