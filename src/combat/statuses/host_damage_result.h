#pragma once

#include <cstdint>

namespace game {

// What came of one hit. The default one means that nothing was committed.
struct HostDamageResult {
    // What the target's damage order made of the hit.
    std::int32_t ResolvedDamage = 0;
    // The part of it that health took.
    std::int32_t AppliedDamage = 0;
    bool Killed = false;
    // A positive damage reached the target's health.
    bool Committed = false;

    bool operator==(const HostDamageResult&) const = default;
};

}  // namespace game
