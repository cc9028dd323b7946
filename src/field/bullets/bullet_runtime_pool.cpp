#include "field/bullets/bullet_runtime_pool.h"

#include "core/hooks/laser_performance_profiler.h"

#include <bit>

namespace game {
namespace {

// A record comes with room for the targets of one frame, so that its first hit allocates no more than the
// later ones.
std::unique_ptr<BulletRuntime> MakeRecord() {
    auto record = std::make_unique<BulletRuntime>();
    record->HitTargetIdsThisFrame.Add(0);
    record->HitTargetIdsThisFrame.Clear();
    return record;
}

}  // namespace

void BulletRuntimePool::Prewarm(std::int32_t count) {
    if (count <= 0) return;
    activeBullets_.reserve(std::bit_ceil(static_cast<std::size_t>(count + ActiveCount())));
    while (PoolCount() < count) idleBullets_.push_back(records_.emplace_back(MakeRecord()).get());
    idleBullets_.reserve(std::bit_ceil(records_.size()));
}

void BulletRuntimePool::PrepareReserve(std::int32_t minimumTotal, std::int32_t spareCount,
                                       std::int32_t budget) {
    const std::int32_t missing =
        std::max(minimumTotal, spareCount + peakActiveCount_) - ActiveCount() - PoolCount();
    if (budget > 0 && missing > 0) Prewarm(PoolCount() + std::min(missing, budget));
}

BulletRuntime& BulletRuntimePool::Rent() {
    if (idleBullets_.empty()) {
        LaserPerformanceProfiler::RecordBulletRuntimePoolMiss();
        Prewarm(1);
    }
    BulletRuntime& bullet = *idleBullets_.back();
    idleBullets_.pop_back();
    return bullet;
}

void BulletRuntimePool::ReturnUnactivated(BulletRuntime& bullet) {
    // The record returns only after its effects have heard of it, since they may spawn; also if one fails.
    try {
        bullet.ResetForReuse();
    } catch (...) {
        idleBullets_.push_back(&bullet);
        throw;
    }
    idleBullets_.push_back(&bullet);
}

void BulletRuntimePool::Activate(BulletRuntime& bullet) {
    bullet.Identity.RuntimeIndex = ActiveCount();
    activeBullets_.push_back(&bullet);
    peakActiveCount_ = std::max(peakActiveCount_, ActiveCount());
    if (bullet.DirectHitReceiver) ++directActiveCount_;
}

void BulletRuntimePool::RecycleAt(std::int32_t index) {
    if (index < 0 || index >= ActiveCount()) return;
    BulletRuntime& bullet = ActiveAt(index);
    if (bullet.DirectHitReceiver) --directActiveCount_;
    activeBullets_.back()->Identity.RuntimeIndex = index;
    activeBullets_[static_cast<std::size_t>(index)] = activeBullets_.back();
    activeBullets_.pop_back();
    ReturnUnactivated(bullet);
}

// A plain search: no hot path asks, since the sweep knows its bullets by their place.
BulletRuntime* BulletRuntimePool::InstanceIdToBullet(std::int32_t instanceId) const {
    for (BulletRuntime* bullet : activeBullets_)
        if (bullet->Identity.InstanceId == instanceId) return bullet;
    return nullptr;
}

}  // namespace game
