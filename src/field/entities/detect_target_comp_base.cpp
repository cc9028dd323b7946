/*
 * Collider contacts fill a list of candidates, and the queries read targets out of it. An entering
 * collider is resolved to the unit above it, checked against the wanted sides and the ghosted
 * units, and stored with a contact count; the matching exits count it down again. Since units can
 * vanish without an exit, most queries first prune the list once per frame, and Accepts then tests
 * a candidate before it is handed out. Sides must be set before contacts arrive, because both
 * entering and leaving resolve units through them. The ghosted set is static and shared by all
 * sensors.
 */
#include "field/entities/detect_target_comp_base.h"

#include "core/logging/game_log.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/world.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/procedural_attack_range_signer.h"
#include "field/physics2d/light_collider.h"
#include "player/weapon_base.h"

#include <limits>

namespace game {

REGISTER_ENUM(DetectionSortingMode).All();

REGISTER_TYPE(DetectTargetCompBase)
    .Field("searchInterval", &DetectTargetCompBase::searchInterval)
    .Field("sortingMode", &DetectTargetCompBase::sortingMode)
    .Field("preferID", &DetectTargetCompBase::preferID);

OrderedSet<Ref<SceneObject>> DetectTargetCompBase::GhostedUnits;

namespace {

REGISTER_HOOK(ProcessStage::Reset, "DetectTargetCompBase",
              [] { DetectTargetCompBase::GhostedUnits.clear(); });

// The set outlives scenes, but their units don't.
REGISTER_HOOK(ProcessStage::BeforeFirstScene, "DetectTargetCompBase", [] {
    // Without a world there is no unload event to join, so the set is then left as it is.
    World* world = World::TryCurrent();
    if (!world) return;
    world->sceneUnloaded.Add(+[](Scene&) {
        auto& ghosts = DetectTargetCompBase::GhostedUnits;
        // The loop runs over a copy, because removing from the set while walking it would disturb
        // the walk.
        for (const Ref<SceneObject>& unit : TargetList(ghosts.begin(), ghosts.end()))
            if (!unit) ghosts.Remove(unit);
    });
});

}  // namespace

bool DetectTargetCompBase::IsGhosted(SceneObject* unit) {
    return unit && !GhostedUnits.empty() && GhostedUnits.Contains(Ref(unit));
}

// A unit without a damageable still counts as available; the question of damage is put only to
// those that have one.
bool DetectTargetCompBase::TargetRuntimeCache::IsAvailable() const {
    return object && object->IsActive() && (!damageable.Get() || damageable.CanReceiveDamage());
}

void DetectTargetCompBase::OnCreate() {
    detectColl2d_ = TryGet<LightCollider2D>();
    if (!detectColl2d_) {
        GameLog::LogError(Name() + " 缺少 LightCollider2D，DetectTargetCompBase 无法工作。");
        // Switching itself off keeps a sensor without a collider from going on; the lines below
        // would use the missing collider.
        return SetEnabled(false);
    }
    detectColl2d_->SetTrigger(true);
    // Without children the signer stays null, and SetSignerVisible then does nothing.
    detectorSigner_ = Object().ChildCount() > 0 ? &Object().Child(0) : nullptr;
    ProceduralAttackRangeSigner::Install(detectorSigner_.Get());
}

void DetectTargetCompBase::OnEnable() {
    // Starts empty: from here on a unit gets into the list only through a new enter contact.
    foundedTargets_.clear();
    foundedTargetsCleanFrame_ = -1;
}

void DetectTargetCompBase::ResetRuntimeState() {
    targetFilter_ = nullptr;
    // Zero makes the next sorting due at once. The sorting mode, the interval and the detection
    // switch are kept. As the sides are emptied too, no unit is accepted until they are set again.
    searchTimer_ = 0;
    foundedTargets_.clear();
    preferTargets.clear();
    targetStandPoints_.clear();
    preferID.clear();
    ownerStandPoint_ = UnitStandPoint::none;
    foundedTargetsCleanFrame_ = -1;
}

void DetectTargetCompBase::AddTargetStandPoint(UnitStandPoint side) {
    if (std::ranges::count(targetStandPoints_, side) == 0) targetStandPoints_.push_back(side);
}

void DetectTargetCompBase::SetSignerVisible(bool isVisible) {
    if (detectorSigner_) detectorSigner_->SetActive(isVisible);
}

// ---- coming and going

// The unit behind the other collider, when it is of a side that counts; else an empty candidate.
DetectTargetCompBase::TargetRuntimeCache DetectTargetCompBase::TryResolveTargetUnit(
    const LightCollisionInfo& contact) const {
    // The collider may sit on a child, so the search climbs through the parents. The first unit
    // found decides: if its side isn't wanted the climb stops, and a unit further up is not
    // considered.
    for (SceneObject* object = contact.Other ? &contact.Other->Object() : nullptr; object;
         object = object->Parent()) {
        auto* unit = object->TryGet<IUnit>();
        if (!unit) continue;
        if (std::ranges::count(targetStandPoints_, unit->StandPoint()) == 0) break;
        return {.object = object, .unit = unit};
    }
    return {};
}

void DetectTargetCompBase::OnLightCollisionEnter(const LightCollisionInfo& contact) {
    if (!enableDetect_) return;
    TargetRuntimeCache candidate = TryResolveTargetUnit(contact);
    if (!candidate.object || IsGhosted(candidate.object.Get())) return;
    const auto known = std::ranges::find(foundedTargets_, candidate.object, &TargetRuntimeCache::object);
    if (known != foundedTargets_.end()) {
        // Counts a further collider of a known unit. With two colliders inside, contacts goes from
        // 1 to 2; the first exit brings it to 1 and the second to 0, which removes the unit.
        ++known->contacts;
        return;
    }
    candidate.damageable = DamageTarget(candidate.object->TryGet<IDamageable>());
    foundedTargets_.push_back(std::move(candidate));
    // Resets the frame mark so that the next query prunes again, even if one has already done so
    // in this frame.
    foundedTargetsCleanFrame_ = -1;
}

// A unit of several colliders stays in range until the last of them has left.
void DetectTargetCompBase::OnLightCollisionExit(const LightCollisionInfo& contact) {
    // Exits are handled even while enableDetect_ is off, so units noticed earlier can still leave.
    const TargetRuntimeCache leaving = TryResolveTargetUnit(contact);
    if (!leaving.object) return;
    const auto known = std::ranges::find(foundedTargets_, leaving.object, &TargetRuntimeCache::object);
    if (known != foundedTargets_.end() && --known->contacts <= 0) RemoveTarget(leaving.object.Get());
}

void DetectTargetCompBase::RemoveTarget(const SceneObject* target) {
    const TargetRuntimeCache* known = TryFind(target);
    if (!known) return;
    // TryFind returns a pointer into the vector, which is turned into an index here. Such a
    // pointer must not be used after a candidate is added, erased or sorted.
    foundedTargets_.erase(foundedTargets_.begin() + (known - foundedTargets_.data()));
    foundedTargetsCleanFrame_ = -1;
}

const DetectTargetCompBase::TargetRuntimeCache* DetectTargetCompBase::TryFind(
    const SceneObject* target) const {
    if (!target) return nullptr;
    for (const TargetRuntimeCache& candidate : foundedTargets_)
        if (candidate.object.Get() == target) return &candidate;
    return nullptr;
}

// Units that die or go back to their pool send no exit. Every candidate of every gun passes here, so the dear
// question whether it can be hurt is left to the queries, which ask it only of those that they would choose.
void DetectTargetCompBase::EnsureFoundedTargetsClean() {
    if (foundedTargets_.empty()) return;
    // Prunes at most once per frame unless the mark was reset. In frame 120 the first query finds
    // -1, stores 120 and prunes; the second finds 120 and returns.
    if (std::exchange(foundedTargetsCleanFrame_, Clock().Frame()) == Clock().Frame()) return;
    std::erase_if(foundedTargets_, [](const TargetRuntimeCache& candidate) {
        return !candidate.object || !candidate.object->IsActive() ||
               (candidate.damageable.Get() && candidate.damageable.Get()->IsDead());
    });
}

// ---- queries

bool DetectTargetCompBase::Accepts(const TargetRuntimeCache& candidate) const {
    // The filter comes last, so it is called only with the unit of a living, active object.
    return candidate.IsAvailable() && (!targetFilter_ || targetFilter_(candidate.unit));
}

bool DetectTargetCompBase::IsTargetAvailable(const SceneObject* target) const {
    // This one doesn't prune, so the list may hold a stale entry; Accepts turns it down.
    const TargetRuntimeCache* known = TryFind(target);
    return known && Accepts(*known);
}

IDamageable* DetectTargetCompBase::TryGetTargetDamageable(const SceneObject* target) {
    if (!target) return nullptr;
    EnsureFoundedTargetsClean();
    const TargetRuntimeCache* known = TryFind(target);
    return known && Accepts(*known) ? known->damageable.Get() : nullptr;
}

SceneObject* DetectTargetCompBase::GetFirstTarget() {
    EnsureFoundedTargetsClean();
    // List order decides, which is the order of entering until a sorting has changed it.
    for (const TargetRuntimeCache& candidate : foundedTargets_)
        if (Accepts(candidate)) return candidate.object.Get();
    return nullptr;
}

SceneObject* DetectTargetCompBase::FindNearestTargetFromThis() const {
    return FindNearestTo(Transform().Position());
}

SceneObject* DetectTargetCompBase::FindNearestTo(Vector3 point) const {
    SceneObject* nearest = nullptr;
    float nearestSquared = std::numeric_limits<float>::max();
    for (const TargetRuntimeCache& candidate : foundedTargets_) {
        if (!candidate.object) continue;
        // The distance comes first: it is the cheaper test.
        const float squared = (candidate.object->Transform().Position() - point).SquaredLength();
        // On equal distance the earlier candidate stays. A candidate that isn't accepted leaves
        // nearestSquared alone, so a farther one can still win.
        if (squared >= nearestSquared || !Accepts(candidate)) continue;
        nearest = candidate.object.Get();
        nearestSquared = squared;
    }
    return nearest;
}

SceneObject* DetectTargetCompBase::GetNearestLivingEnemy() {
    EnsureFoundedTargetsClean();
    // Distance is measured in the XY plane here, unlike FindNearestTo, which includes Z.
    const Vector2 origin = Transform().Position().XY();
    SceneObject* nearest = nullptr;
    float nearestSquared = std::numeric_limits<float>::max();
    for (const TargetRuntimeCache& candidate : foundedTargets_) {
        // Accepts must come first: it makes sure that the object exists before its EnemyBase is
        // looked up.
        if (!Accepts(candidate) || !WeaponBase::IsLivingHostileEnemy(candidate.object->TryGet<EnemyBase>()))
            continue;
        const float squared = (candidate.object->Transform().Position().XY() - origin).SquaredLength();
        if (squared >= nearestSquared) continue;
        nearest = candidate.object.Get();
        nearestSquared = squared;
    }
    return nearest;
}

SceneObject* DetectTargetCompBase::FindSingleTarget() {
    if (sortingMode == DetectionSortingMode::ByDistanceFromThis) return FindNearestTargetFromThis();
    if (sortingMode == DetectionSortingMode::ByDistanceFromBasement) return FindNearestTargetFromBasement();
    // Reached for none and Queue; GetSortedFirstTarget deals with SpecifiedID before it calls
    // this.
    return GetFirstTarget();
}

void DetectTargetCompBase::SortWhenDue() {
    if (Clock().Time() < searchTimer_) return;
    // A sorting at time 5.0 with an interval of 0.1 holds until 5.1. Until then distances may be
    // out of date, and newcomers stay at the end of the list. The timer also moves on in modes
    // that don't sort.
    searchTimer_ = Clock().Time() + searchInterval;
    const bool fromThis = sortingMode == DetectionSortingMode::ByDistanceFromThis;
    if (!fromThis && sortingMode != DetectionSortingMode::ByDistanceFromBasement) return;
    // The basement is taken to be at the world's origin, as in FindNearestTargetFromBasement.
    const Vector3 origin = fromThis ? Transform().Position() : Vector3::Zero();
    // Keys are worked out once before the sort, so comparisons don't have to ask for positions.
    // Vanished objects get the largest key and go to the end.
    for (TargetRuntimeCache& candidate : foundedTargets_)
        candidate.sortKey = candidate.object
                                ? (candidate.object->Transform().Position() - origin).SquaredLength()
                                : std::numeric_limits<float>::max();
    std::ranges::sort(foundedTargets_, {}, &TargetRuntimeCache::sortKey);
}

void DetectTargetCompBase::GetSortedFirstTarget(TargetList& targets, std::int32_t maxAttackTargetNum) {
    targets.clear();
    EnsureFoundedTargetsClean();
    if (foundedTargets_.empty()) return;
    std::erase_if(preferTargets,
                  [](const Ref<SceneObject>& target) { return !target || !target->IsActiveSelf(); });

    // With a limit of 0 or less the list is full from the start, so the multi-target and
    // SpecifiedID paths give nothing.
    const auto isFull = [&] { return std::ssize(targets) >= maxAttackTargetNum; };
    // This mode ignores preferTargets and distances, and an empty preferID matches nothing.
    if (sortingMode == DetectionSortingMode::SpecifiedID) {
        for (const TargetRuntimeCache& candidate : foundedTargets_)
            if (!isFull() && !preferID.empty() && Accepts(candidate) && candidate.object->Name() == preferID)
                targets.push_back(candidate.object);
        return;
    }
    // A single target needs no sorted list: one pass over current positions finds it, and the
    // sorting timer is left untouched.
    if (maxAttackTargetNum == 1 && preferTargets.empty()) {
        if (SceneObject* target = FindSingleTarget()) targets.emplace_back(target);
        return;
    }

    SortWhenDue();
    // Preferred targets go first, but only if they are in range and accepted. With a limit of 3, B
    // preferred and the order A, B, C, the result is B, A, C: the second loop skips B because it
    // is already listed.
    for (const Ref<SceneObject>& target : preferTargets)
        if (!isFull() && IsTargetAvailable(target.Get())) targets.push_back(target);
    for (const TargetRuntimeCache& candidate : foundedTargets_) {
        if (isFull()) break;
        if (Accepts(candidate) && std::ranges::count(targets, candidate.object) == 0)
            targets.push_back(candidate.object);
    }
}

bool DetectTargetCompBase::TryGetTargets(TargetList& targets, std::int32_t max) {
    GetSortedFirstTarget(targets, max);
    return !targets.empty();
}

TargetList DetectTargetCompBase::GetTargets(std::int32_t max) {
    TargetList targets;
    GetSortedFirstTarget(targets, max);
    return targets;
}

}  // namespace game
