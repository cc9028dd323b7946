#pragma once

#include <cstdint>
#include <limits>
#include <vector>

#include "core/prelude.h"
#include "engine/base/vector.h"

namespace game {

class BulletRuntime;

struct ToxicAcidPoolSnapshot {
    std::int32_t InstanceId = 0;
    Vector2 Position;
};

// The pools of acid that lie on the field now, oldest first.
class ToxicAcidPoolRegistry {
public:
    void RegisterRuntimePool(const BulletRuntime* bullet);
    void UnregisterRuntimePool(const BulletRuntime* bullet);
    void AppendActivePools(std::vector<ToxicAcidPoolSnapshot>& pools,
                           std::int32_t maximumCount = std::numeric_limits<std::int32_t>::max()) const;
    void Clear() { activePools_.clear(); }

private:
    std::vector<ToxicAcidPoolSnapshot> activePools_;
};

}  // namespace game
