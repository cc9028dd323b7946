#pragma once

#include "engine/scene/component.h"
#include "save/save_troubles.h"

namespace game {

class MessagePipPanel;

// Tells the player, in any scene, that progress couldn't be written or read.
class SaveTroubleNotice : public Component {
public:
    // Its object is inactive until there is something to tell.
    Ref<MessagePipPanel> message;

    void OnEnable() override;
    void OnDisable() override { troubles_ = {}; }

private:
    void Tell(SaveTrouble trouble);

    Subscription troubles_;
    std::optional<SaveTrouble> shown_;
};

}  // namespace game
