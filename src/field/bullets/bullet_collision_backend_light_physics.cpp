/*
 * Turns the last step of each flying bullet into sample shapes, runs them against the colliders of
 * the physics world and reports the touches that are new. Simulate drives it: AppendSnapshots
 * fills two parallel lists, the shapes and their bullets, and CollectHits maps the raw results
 * back through them. The sorted pair keys of one call are kept for the next, to tell a new touch
 * from a lasting one. A bullet left out of a call therefore counts as new when it comes back.
 */
#include "field/bullets/bullet_collision_backend_light_physics.h"

#include "engine/base/numbers.h"
#include "field/bullets/bullet_runtime.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_physics_system.h"
#include "field/physics2d/world/grid_utility.h"

namespace game {
namespace {

constexpr float kMinMotionSampleSpacing = 0.1f;
constexpr float kMaxMotionSampleSpacing = 0.25f;
constexpr std::int32_t kDefaultMaxSnapshotsPerBullet = 4;
// Enough to cross the whole field in one frame.
constexpr std::int32_t kMaxSnapshotsOfFastBullet = 256;

// The way that one sample covers, whichever way the bullet is turned.
float Thickness(const BulletCollisionState& shape) {
    return shape.ShapeType == LightColliderShapeType::Box ? std::min(shape.Size.x, shape.Size.y)
                                                          : 2 * shape.Radius;
}

}  // namespace

BulletCollisionBackend_LightPhysics::BulletCollisionBackend_LightPhysics(LightPhysicsSystem* physicsSystem,
                                                                         std::int32_t maxSnapshotsPerBullet)
    : physicsSystem_(physicsSystem),
      maxSnapshotsPerBullet_(ResolveMaxSnapshotsPerBullet(maxSnapshotsPerBullet)) {}

std::int32_t BulletCollisionBackend_LightPhysics::ResolveMaxSnapshotsPerBullet(std::int32_t wanted) {
    return wanted == 1 || wanted == 2 || wanted == 6 ? wanted : kDefaultMaxSnapshotsPerBullet;
}

std::int32_t BulletCollisionBackend_LightPhysics::GetSnapshotCount(const BulletRuntime& bullet, float spacing,
                                                                   std::int32_t maximum) {
    const float distance = Distance(bullet.Motion.PrevPosition, bullet.Motion.Position);
    if (spacing >= distance) return 1;
    // Both ends are sampled, so n gaps need n + 1 samples: a step of 1 at a spacing of 0.25 gives
    // 5, which a maximum of 4 cuts to 4.
    return std::min(std::max(AddSaturating(CeilToInt(distance / spacing), 1), 2), maximum);
}

bool BulletCollisionBackend_LightPhysics::ShouldSimulateSnapshot(const BulletRuntime* bullet) {
    return bullet && bullet->IsFlying() && bullet->Identity.Kind != BulletKind::Area;
}

void BulletCollisionBackend_LightPhysics::Simulate(std::span<BulletRuntime* const> bullets,
                                                   std::vector<BulletHitEvent>& hitEvents) {
    hitEvents.clear();
    snapshots_.clear();
    samples_.clear();
    currentCollisionKeys_.clear();
    if (physicsSystem_) {
        const float spacing = physicsSystem_->Queries().ResolveSweepSampleSpacing(kMinMotionSampleSpacing,
                                                                                  kMaxMotionSampleSpacing);
        for (BulletRuntime* bullet : bullets)
            if (ShouldSimulateSnapshot(bullet)) AppendSnapshots(*bullet, spacing);
    }
    if (!snapshots_.empty()) {
        physicsSystem_->SimulateInjectedRawOnly(snapshots_,
                                                CollisionPipeline::Pairs::InjectedAgainstColliders);
        CollectHits(hitEvents);
    }
    // Swapped even when nothing was simulated, so a bullet that left a collider for a frame can
    // hit it again.
    previousCollisionKeys_.swap(currentCollisionKeys_);
}

void BulletCollisionBackend_LightPhysics::AppendSnapshots(BulletRuntime& bullet, float spacing) {
    const BulletMotion& motion = bullet.Motion;
    const std::int32_t usual = GetSnapshotCount(bullet, spacing, maxSnapshotsPerBullet_);
    // A count below the cap already keeps the spacing. At the cap it is counted anew with the
    // bullet's thickness as the spacing: a step of 2 at a spacing of 0.1 is capped at 4, but a
    // thickness of 0.25 asks for 9, and 9 are taken. With a thickness of 1 it asks for 3, and the
    // 4 stay.
    const std::int32_t gapless =
        usual < maxSnapshotsPerBullet_
            ? usual
            : GetSnapshotCount(bullet, std::max(spacing, Thickness(bullet.Collision)),
                               kMaxSnapshotsOfFastBullet);
    const std::int32_t count = std::max(usual, gapless);
    for (std::int32_t i = 0; i < count; ++i) {
        const Vector2 sample = count == 1
                                   ? motion.Position
                                   : LerpUnclamped(motion.PrevPosition, motion.Position,
                                                   static_cast<float>(i) / static_cast<float>(count - 1));
        LightColliderSnapshot& snapshot = snapshots_.emplace_back(bullet.ShapeAt(sample));
        snapshot.InstanceId = bullet.Identity.InstanceId;
        snapshot.Layer = bullet.Collision.Layer;
        snapshot.CollisionMask = static_cast<std::int32_t>(bullet.Collision.Mask.bits);
        snapshot.IsStatic = 0;
        // Only a bullet that got extra samples numbers them; for others the order of the raw
        // results decides.
        samples_.push_back({&bullet, gapless > usual ? i : 0});
    }
    // The last sample lies at the bullet's present position.
    bullet.Collision.Snapshot = snapshots_.back();
}

void BulletCollisionBackend_LightPhysics::CollectHits(std::vector<BulletHitEvent>& hitEvents) {
    const std::vector<LightRawCollisionResult>& results = physicsSystem_->CurrentRawCollisionResults();
    // In the pass the samples stand behind all colliders, so a pair's larger index is its bullet's.
    const std::int32_t firstSample = physicsSystem_->ActiveColliderCount();
    // Entry i of samples_ belongs to snapshot i, so the index less the number of colliders finds
    // the bullet.
    const auto sampleOf = [&](const LightRawCollisionResult& result) {
        return samples_.at(
            static_cast<std::size_t>(std::max(result.FirstIndex, result.SecondIndex) - firstSample));
    };
    contacts_.clear();
    for (std::size_t i = 0; i < results.size(); ++i)
        contacts_.push_back({LightPhysicsGridUtility::BuildStablePairKey(results[i].FirstInstanceId,
                                                                         results[i].SecondInstanceId),
                             sampleOf(results[i]).stepOnPath, i});
    // Sorted by pair, then step, then result, so that the samples of one pair lie side by side
    // with the earliest first.
    std::ranges::sort(contacts_);

    // Of the samples of one pair the first one counts, and only if the pair is new.
    newContacts_.clear();
    for (const Contact& contact : contacts_) {
        if (!currentCollisionKeys_.empty() && currentCollisionKeys_.back() == contact.pairKey) continue;
        // The keys come in sorted order, which the binary search of the next frame needs.
        currentCollisionKeys_.push_back(contact.pairKey);
        if (!std::ranges::binary_search(previousCollisionKeys_, contact.pairKey))
            newContacts_.push_back(contact);
    }
    // Puts hits back in order along the path: a collider met at step 2 is reported before one met
    // at step 5, whatever their keys.
    std::ranges::sort(newContacts_, {},
                      [](const Contact& it) { return std::pair(it.stepOnPath, it.resultIndex); });

    for (const Contact& contact : newContacts_) {
        const LightRawCollisionResult& result = results[contact.resultIndex];
        const bool isBulletFirst = result.FirstIndex > result.SecondIndex;
        const std::int32_t colliderIndex = std::min(result.FirstIndex, result.SecondIndex);
        LightCollider2D* collider = physicsSystem_->TryGetComponentColliderByCombinedIndex(colliderIndex);
        if (!collider) continue;
        // The normal is turned where needed so that it has the same sense for each hit, seen from
        // the bullet.
        hitEvents.push_back({sampleOf(result).bullet, collider,
                             isBulletFirst ? result.SecondInstanceId : result.FirstInstanceId,
                             isBulletFirst ? result.Normal : -result.Normal, result.ContactPoint, true});
    }
}

// Bullets still touching a collider count as new after this, since the old keys are gone.
void BulletCollisionBackend_LightPhysics::Dispose() {
    snapshots_ = {};
    samples_ = {};
    previousCollisionKeys_.clear();
    currentCollisionKeys_.clear();
}

}  // namespace game
