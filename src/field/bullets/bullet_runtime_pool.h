#pragma once

#include "field/bullets/bullet_runtime.h"

namespace game {

// Owns a world's bullet records, the active and the idle ones. A record keeps its address for good.
class BulletRuntimePool {
public:
    // Far below the ids of scene objects, with which they meet in the physics world.
    static constexpr std::int32_t RuntimeInstanceIdBase = -2000000000;

    // Makes bullets until so many are idle.
    void Prewarm(std::int32_t count);
    void PrepareReserve(std::int32_t minimumTotal, std::int32_t spareCount, std::int32_t budget);

    std::int32_t NextInstanceId() { return nextInstanceId_++; }
    std::int32_t NextVersion() { return versionSeed_++; }
    BulletRuntime& Rent();
    void ReturnUnactivated(BulletRuntime& bullet);
    void Activate(BulletRuntime& bullet);
    // The last active bullet moves into the gap.
    void RecycleAt(std::int32_t index);

    std::int32_t ActiveCount() const { return static_cast<std::int32_t>(activeBullets_.size()); }
    std::int32_t PoolCount() const { return static_cast<std::int32_t>(idleBullets_.size()); }
    std::int32_t DirectActiveCount() const { return directActiveCount_; }
    const std::vector<BulletRuntime*>& ActiveBullets() const { return activeBullets_; }
    BulletRuntime& ActiveAt(std::int32_t index) const {
        return *activeBullets_[static_cast<std::size_t>(index)];
    }
    BulletRuntime* InstanceIdToBullet(std::int32_t instanceId) const;

private:
    std::vector<std::unique_ptr<BulletRuntime>> records_;
    std::vector<BulletRuntime*> activeBullets_;
    std::vector<BulletRuntime*> idleBullets_;
    std::int32_t nextInstanceId_ = RuntimeInstanceIdBase;
    std::int32_t versionSeed_ = 1;
    std::int32_t peakActiveCount_ = 0;
    std::int32_t directActiveCount_ = 0;
};

}  // namespace game
