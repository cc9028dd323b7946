#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

#include <memory>

namespace engine {
class Image;
class Label;
}  // namespace engine

namespace game {

class PlayerController;
class WhetstoneQteSession;

// The bar above the princess on which the whetstone's game is played. It only shows; the skill has the rules.
class WhetstoneQteView : public Component {
public:
    Ref<SceneObject> panel, successZone, marker;
    Ref<Image> outline, zoneImage;
    Ref<Label> successCount, countdown;
    float widthInCells = 5, heightAbovePlayer = 1.25f;

    void Bind(PlayerController& princess, std::weak_ptr<const WhetstoneQteSession> game);
    void ShowResult(bool success, std::int32_t successes);
    // It stays for a moment as it is, and then destroys itself.
    void Finish();
    void Refresh();
    void OnLateUpdate() override;

private:
    Ref<PlayerController> player;
    std::weak_ptr<const WhetstoneQteSession> session;
    float failureRemaining = 0, closingRemaining = -1;
    bool closing = false;
};

}  // namespace game
