#pragma once

#include "engine/scene/component.h"
#include "save/save_troubles.h"

namespace game {

class MessagePipPanel;

// Tells the player, in any scene, that progress couldn't be written or read. It is said once and nowhere
// else, so it waits for whoever is looking away: its time begins with his next move.
class SaveTroubleNotice : public Component {
public:
    // Its object is inactive until there is something to tell.
    Ref<MessagePipPanel> message;

    void OnEnable() override;
    void OnDisable() override { troubles_ = {}; }
    void OnUpdate() override;

private:
    void Tell(SaveTrouble trouble);
    void Begin(SaveTrouble trouble);
    void Show(bool isNew);

    Subscription troubles_;
    std::optional<SaveTrouble> shown_;
    // Cut short by a newer one.
    std::vector<SaveTrouble> waiting_;
    bool isUnseen_ = false;
    double shownAt_ = 0;
    Vector2 pointer_;
};

}  // namespace game
