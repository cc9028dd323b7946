#pragma once

#include "core/hooks/game_moments.h"
#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// The handbook's window.
class HandBookPanel : public Component {
public:
    static inline auto& OnHandbookStateChanged = GameMoments::handbookSwitched;

    // UNBUILT: must say whether it is open, and close it.
    bool IsOpen() const { return false; }
    void Close() {}
};

}  // namespace game
