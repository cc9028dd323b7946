#pragma once

#include "field/bullets/bullet_world_ports.h"
#include "field/physics2d/world/collider_data.h"

namespace game {

class LightPhysicsSystem;

// Sweeps all projectiles in one pass of the light physics world, each as a few samples along its last step.
// A bullet so fast that its samples would leave gaps gets more, and meets what lies on its way in order.
// A bullet and a collider give a hit only in the frame in which they begin to touch.
class BulletCollisionBackend_LightPhysics final : public IBulletCollisionBackend {
public:
    BulletCollisionBackend_LightPhysics(LightPhysicsSystem* physicsSystem,
                                        std::int32_t maxSnapshotsPerBullet);

    // 1, 2 and 6 stay; all else is 4.
    static std::int32_t ResolveMaxSnapshotsPerBullet(std::int32_t wanted);
    static std::int32_t GetSnapshotCount(const BulletRuntime& bullet, float spacing, std::int32_t maximum);
    static bool ShouldSimulateSnapshot(const BulletRuntime* bullet);

    void Simulate(std::span<BulletRuntime* const> bullets, std::vector<BulletHitEvent>& hitEvents) override;
    void Dispose();

private:
    struct Contact {
        std::uint64_t pairKey;
        // Which sample of a fast bullet has touched; 0 for all others.
        std::int32_t stepOnPath;
        std::size_t resultIndex;
        auto operator<=>(const Contact&) const = default;
    };

    struct Sample {
        BulletRuntime* bullet;
        std::int32_t stepOnPath;
    };

    void AppendSnapshots(BulletRuntime& bullet, float spacing);
    void CollectHits(std::vector<BulletHitEvent>& hitEvents);

    Ref<LightPhysicsSystem> physicsSystem_;
    std::int32_t maxSnapshotsPerBullet_;
    std::vector<LightColliderSnapshot> snapshots_;
    std::vector<Sample> samples_;
    // The keys are kept sorted, not in sets, so that a frame allocates nothing.
    std::vector<std::uint64_t> previousCollisionKeys_, currentCollisionKeys_;
    std::vector<Contact> contacts_, newContacts_;
};

}  // namespace game
