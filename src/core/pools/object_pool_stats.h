#pragma once

#include <cstdint>
#include <string>

namespace game {

// What happened to one kind of pooled objects within a frame.
struct ObjectPoolFrameStats {
    std::int32_t FrameIndex = -1;
    std::int32_t GetCount = 0, PushCount = 0, MissCount = 0, CreatedCount = 0;
    std::int64_t CreateTicks = 0;  // nanoseconds

    double CreateMilliseconds() const { return static_cast<double>(CreateTicks) / 1e6; }
};

// Totals and peaks of one kind, as they were when asked for.
struct ObjectPoolStatsSnapshot {
    std::string Key, Category;
    std::int32_t CreatedCount = 0, GetCount = 0, PushCount = 0, MissCount = 0;
    std::int32_t PoolCount = 0, InUseCount = 0;
    std::int32_t PeakInUseCount = 0, PeakInUseFrame = -1;
    std::int32_t PeakCreatedPerFrame = 0, PeakCreatedFrame = -1;
    double PeakCreateMilliseconds = 0;
    std::int32_t PeakCreateTimeFrame = -1;
    // The last completed frame.
    ObjectPoolFrameStats Frame;
};

// Counts for one kind. Frames roll over at the next use, so idle kinds cost nothing.
class ObjectPoolStats {
public:
    static constexpr char UnknownCategory[] = "Other";

    ObjectPoolStats(std::string key, std::string category) {
        totals_.Key = std::move(key);
        totals_.Category = std::move(category);
    }

    void RecordGet(std::int32_t frame) { ++totals_.GetCount, ++BeginFrame(frame).GetCount; }
    void RecordMiss(std::int32_t frame) { ++totals_.MissCount, ++BeginFrame(frame).MissCount; }
    void RecordCheckout(std::int32_t frame);
    void RecordPush(std::int32_t frame, bool wasCheckedOut);
    void RecordCreated(std::int32_t frame);
    void RecordCreateTime(std::int32_t frame, std::int64_t ticks);

    const std::string& Category() const { return totals_.Category; }
    void SetCategory(std::string category) { totals_.Category = std::move(category); }
    // Zeros for a frame in which nothing happened.
    ObjectPoolFrameStats GetCompletedFrame(std::int32_t frame) const;
    ObjectPoolStatsSnapshot Snapshot(std::int32_t currentFrame, std::int32_t poolCount) const;

private:
    ObjectPoolFrameStats& BeginFrame(std::int32_t frame);

    ObjectPoolStatsSnapshot totals_;
    ObjectPoolFrameStats current_, previous_;
};

}  // namespace game
