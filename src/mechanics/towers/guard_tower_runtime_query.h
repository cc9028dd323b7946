#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"

#include <optional>
#include <vector>

namespace game {

class TowerBase;

struct GuardShadowPhantomSnapshot {
    // Of the phantom's object.
    std::int32_t InstanceId = 0;
    Vector2 Position;
};

// Questions about guard towers, for code that has only the tower.
class GuardTowerRuntimeQuery {
public:
    // Where a guard's body is; none for any other tower.
    static std::optional<Vector2> TryGetDynamicTowerPosition(const TowerBase* tower);
    // The same, or else where the tower stands.
    static Vector2 GetTowerPosition(const TowerBase* tower);
    static Vector2 GetPhysicalPosition(const TowerBase& tower);
    static void AppendActiveShadowPhantomSnapshots(const TowerBase* tower,
                                                   std::vector<GuardShadowPhantomSnapshot>& results);
};

}  // namespace game
