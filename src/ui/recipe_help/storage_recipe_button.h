#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"

#include <optional>

namespace engine {
class Button;
class Sprite;
}  // namespace engine

namespace game {

class HoverCombineRecipeManager;

// The tray's button that lists the recipes of the last item, for players without a recipe key.
class StorageRecipeButton : public Component,
                            public PointerDownHandler,
                            public PointerUpHandler,
                            public PointerEnterHandler,
                            public PointerExitHandler {
public:
    // The second shows while it is pressed, and while the list is open.
    Ref<Sprite> normalSprite, highlightedSprite;
    Ref<SceneObject> storageHintTemplate;

    static bool HasActiveButton();
    static HoverCombineRecipeManager* EnsureManager();
    void Open();

    void OnPointerDown(PointerEvent* event) override;
    void OnPointerUp(PointerEvent* event) override;
    void OnPointerEnter(PointerEvent*) override { ShowHint(true); }
    void OnPointerExit(PointerEvent* event) override { OnPointerUp(event); }

    void OnCreate() override;
    void OnEnable() override;
    void OnStart() override { EnsureManager(); }
    void OnUpdate() override;
    void OnLateUpdate() override;
    void OnDisable() override;

private:
    void ShowHint(bool isVisible);
    void RefreshIcon(bool isPanelOpen);

    Ref<Button> button_;
    Ref<SceneObject> hint_;
    std::optional<int> pressedPointerId_;
};

}  // namespace game
