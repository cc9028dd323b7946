#pragma once

#include <optional>
#include "core/prelude.h"
#include "engine/base/vector.h"

namespace game {

class TowerBase;

// Questions about guard towers, for code that has only the tower.
class GuardTowerRuntimeQuery {
public:
    // UNBUILT: must give the place of the tower's formation, when it has one.
    static std::optional<Vector2> TryGetDynamicTowerPosition(const TowerBase*) { return std::nullopt; }
};

}  // namespace game
