/*
 * Keeps totals, peaks and the counts of the two latest frames in which something was recorded.
 * Each Record method that counts per frame goes through BeginFrame, which moves the old counts to
 * previous_ when the frame has changed. Snapshot then reports the frame before the current one,
 * which can no longer grow.
 */
#include "core/pools/object_pool_stats.h"

namespace game {

ObjectPoolFrameStats& ObjectPoolStats::BeginFrame(std::int32_t frame) {
    if (current_.FrameIndex != frame) {
        previous_ = current_;
        current_ = {.FrameIndex = frame};
    }
    return current_;
}

void ObjectPoolStats::RecordCheckout(std::int32_t frame) {
    if (++totals_.InUseCount <= totals_.PeakInUseCount) return;
    totals_.PeakInUseCount = totals_.InUseCount;
    totals_.PeakInUseFrame = frame;
}

void ObjectPoolStats::RecordPush(std::int32_t frame, bool wasCheckedOut) {
    ++totals_.PushCount;
    ++BeginFrame(frame).PushCount;
    if (wasCheckedOut) --totals_.InUseCount;
}

void ObjectPoolStats::RecordCreated(std::int32_t frame) {
    ++totals_.CreatedCount;
    // BeginFrame has to run before current_ is read. A tie returns early, so the peak keeps the
    // first frame that reached it.
    if (++BeginFrame(frame).CreatedCount <= totals_.PeakCreatedPerFrame) return;
    totals_.PeakCreatedPerFrame = current_.CreatedCount;
    totals_.PeakCreatedFrame = frame;
}

void ObjectPoolStats::RecordCreateTime(std::int32_t frame, std::int64_t ticks) {
    BeginFrame(frame).CreateTicks += ticks;
    if (current_.CreateMilliseconds() <= totals_.PeakCreateMilliseconds) return;
    totals_.PeakCreateMilliseconds = current_.CreateMilliseconds();
    totals_.PeakCreateTimeFrame = frame;
}

// After records in frames 3 and 7, asking for 7 or 3 gives their counts, and asking for 6 gives
// zeros.
ObjectPoolFrameStats ObjectPoolStats::GetCompletedFrame(std::int32_t frame) const {
    if (current_.FrameIndex == frame) return current_;
    if (previous_.FrameIndex == frame) return previous_;
    return {.FrameIndex = frame};
}

ObjectPoolStatsSnapshot ObjectPoolStats::Snapshot(std::int32_t currentFrame, std::int32_t poolCount) const {
    ObjectPoolStatsSnapshot snapshot = totals_;
    snapshot.PoolCount = poolCount;
    snapshot.Frame = GetCompletedFrame(currentFrame - 1);
    return snapshot;
}

}  // namespace game
