#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"

#include <memory>

namespace engine {
class Button;
class CanvasGroup;
class Material;
}  // namespace engine

namespace game {

// The sign that hangs into the shop and starts the wave. It moves in real time.
class FightButton : public Component {
public:
    // What moves, turns and fades; none means the component's own object.
    Ref<SceneObject> signRoot;
    float dropHeight = 600;
    // Seconds of the drop.
    float duration = 1;
    bool startHidden = true;
    // Tutorials hold the sign where it is with this.
    bool AllowMove = true;

    FightButton();
    ~FightButton() override;

    // The board is still dropping into place.
    static bool IsIntroPlaying();
    static bool IsStartHotkeyBlockedByTutorial();
    bool CanShow() const;
    bool CanStartCombat() const;
    void TryStartCombat();

    // Brings the sign to where the level's state wants it.
    void RefreshPresentation();
    void DropSign();
    void RetractSign(bool force = false);
    void RetractSignWithFade();
    void HideImmediately();
    // It flashes while the shop has offers and the player can afford none.
    void RefreshFlash();
    void SetFlashing(bool isFlashing);

    void OnCreate() override;
    void OnEnable() override;
    void OnStart() override { RefreshPresentation(); }
    void OnUpdate() override;
    void OnDisable() override;

private:
    void SetTakesInput(bool takesInput);
    void StopMoving();

    Ref<Button> button_;
    Ref<CanvasGroup> canvasGroup_;
    // The sign's own copy of the button's material.
    std::unique_ptr<Material> flashMaterial_;
    Vector2 finalPosition_, startPosition_;
    float initialAngle_ = 0;
    SubscriptionBag subscriptions_;
    bool isFlashing_ = false;
    bool isDragging_ = false;
    bool introPlaying_ = false;
    bool wantsVisible_ = false;
};

}  // namespace game
