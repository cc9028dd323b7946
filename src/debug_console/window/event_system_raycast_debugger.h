#pragma once

#include "core/prelude.h"
#include "engine/input/key_codes.h"
#include "engine/scene/component.h"

namespace game {

// Logs all that lies under the pointer, the foremost first: for finding out what has swallowed a click.
class EventSystemRaycastDebugger final : public Component {
public:
    bool enableDebug = true;
    bool logOnMouseDown = true;
    std::int32_t manualLogKey = key::kF1 + 8;
    std::size_t maxResultCount = 20;

    void DumpRaycastResults(std::string_view trigger = "ContextMenu") const;

    void OnUpdate() override;
};

}  // namespace game
