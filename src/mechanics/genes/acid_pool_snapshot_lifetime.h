#pragma once

#include <utility>

namespace game {

// Sees to it that a snapshot is freed exactly once, and not while it is read. Whoever is answered true by
// RequestRelease, TryTakeRelease or EndUse frees it.
class AcidPoolSnapshotLifetime {
public:
    bool IsRetired() const { return isRetired_; }
    bool TryBeginUse() { return !isRetired_ && !std::exchange(inUse_, true); }
    bool TryTakeRelease() { return isRetired_ && !inUse_ && !std::exchange(released_, true); }

    bool RequestRelease() {
        isRetired_ = true;
        return TryTakeRelease();
    }

    bool EndUse() {
        inUse_ = false;
        return TryTakeRelease();
    }

private:
    bool inUse_ = false, isRetired_ = false, released_ = false;
};

}  // namespace game
