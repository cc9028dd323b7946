#pragma once

#include "core/prelude.h"

namespace game {

// UNBUILT: must keep the live formations.
// The formations in which guard towers follow the princess.
class GuardFormationRegistry {
public:
    class GuardFormationService* TryGet(const class TowerBase*) const {
        return nullptr;
    }
};

}  // namespace game
