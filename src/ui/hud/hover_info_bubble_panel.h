#pragma once

#include "core/scene/singleton.h"
#include "engine/base/vector.h"

namespace game {

// The one bubble in which elements of the interface explain themselves.
class HoverInfoBubblePanel : public Singleton<HoverInfoBubblePanel> {
public:
    // UNBUILT: must make the panel from its template when there is none.
    static HoverInfoBubblePanel* GetOrCreateInstance(engine::Transform* /*target*/) {
        return TryGetExisting();
    }
    // UNBUILT: must show the text of the key beside the target.
    void ShowBubble(const std::string& /*key*/, engine::Transform* /*target*/, Vector2 /*offset*/,
                    bool /*overrideScaleX*/, float /*scaleX*/, bool /*aboveTarget*/) {}
    // UNBUILT: must hide the bubble while it belongs to this target.
    void HideBubble(engine::Transform* /*target*/) {}
};

}  // namespace game
