#pragma once

#include <vector>

#include "combat/ability_system/values/handles.h"
#include "field/bullets/bullet_runtime_effect.h"
#include "seeds/seed_manager.h"

namespace game {

struct StatusSession;
enum class TowerMechanicKind : std::uint8_t;

// What one activation has found and made.
struct SeedActivationBuffers {
    std::vector<SeedHandle> seeds, createdHandles;
    std::vector<Vector3> activatedPositions;
};

struct SeedActivationExecutor {
    // UNBUILT: must turn the seeds within the radius into fruits, and tell how many.
    static std::int32_t Activate(TowerBase*, SeedManager&, Vector3 /*center*/, float /*radius*/,
                                 std::int32_t /*damage*/, bool /*gold*/, float /*damageBonusPercent*/,
                                 SeedActivationBuffers&) {
        return 0;
    }
};

// The lightning from a hit to the seeds that it has activated.
class SeedActivationLightningPool {
public:
    // UNBUILT: these two must open and close the pool.
    void Initialize() {}
    void Shutdown() {}
    // UNBUILT: must link the origin to every target for a quarter of a second.
    void Play(Vector3 /*origin*/, const std::vector<Vector3>& /*targets*/, bool /*gold*/) {}
};

// Lets the bullets of some towers activate the seeds around their first hit.
class SeedActivationRuntimeService {
public:
    explicit SeedActivationRuntimeService(const StatusSession&) {}

    // UNBUILT: these two must open and close the pools.
    void Initialize() {}
    void Dispose() {}
    // UNBUILT: must hand out the effect for one bullet.
    BulletEffectPtr RentFirstHitEffect(SceneObject* /*owner*/, EntityHandle, TowerMechanicKind,
                                       float /*radius*/) {
        return nullptr;
    }
    // UNBUILT: must activate the seeds for TowerMechanics()->TryResolveSeedActivationTarget, and report to
    // its NotifySeedActivationCompleted.
    void ExecuteFirstHit(SceneObject* /*owner*/, EntityHandle, TowerMechanicKind, BulletRuntime&,
                         const BulletHitContext&, float /*radius*/, SeedActivationBuffers&) {}
    SeedActivationLightningPool* LightningPool() { return &lightningPool_; }

private:
    SeedActivationLightningPool lightningPool_;
};

}  // namespace game
