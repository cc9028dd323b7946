#pragma once

#include "core/prelude.h"
#include "engine/bodies/body_contact.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"

namespace game {

// The button that throws every movable unit of the field into the tray.
class StorageBoxMagnet : public Component, public PointerEnterHandler, public PointerExitHandler {
public:
    Ref<SceneObject> tooltipPanel;

    void StoreAllItems();

    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent*) override { HideHint(); }
    void OnDisable() override { HideHint(); }

private:
    void HideHint();
};

// A trigger round the screen that catches items falling past the tray, and drops them in from above.
class StorageBoxResetZone : public Component, public TriggerEnteredHandler {
public:
    void OnTriggerEntered(const BodyContact& contact) override;
};

}  // namespace game
