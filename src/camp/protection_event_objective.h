#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"

namespace game {

// What the player must keep alive through a rescue.
class ProtectionEventObjective : public Component {
public:
    // UNBUILT: must be raised as it is set up, dies and is hurt.
    Event<> OnUnitInit, OnUnitDead, OnHpChanged;

    // UNBUILT: must give its health.
    std::int32_t Hp() const { return 0; }
    std::int32_t MaxHp() const { return 0; }
};

}  // namespace game
