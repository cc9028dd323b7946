#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"
#include "engine/bodies/body_contact.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"

#include <vector>

namespace game {

class GridUnit;

// The button that throws every movable unit of the field into the tray. Pressed again while the field is
// empty, it puts them back: else one slip would cost the whole layout.
class StorageBoxMagnet : public Component, public PointerEnterHandler, public PointerExitHandler {
public:
    Ref<SceneObject> tooltipPanel;

    void StoreAllItems();

    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent*) override { HideHint(); }
    void OnDisable() override { HideHint(); }

private:
    struct Place {
        // The unit's number in the saved run.
        std::int32_t entityID = 0;
        Vector2 position;
        int turns = 0;
        // A survivor's gun was in her hands.
        bool isHeld = false;
    };

    static std::vector<Ref<GridUnit>> MovableUnits();
    bool CanPutBack() const;
    void PutBack();
    void HideHint();
    void RefreshHint();

    // What the last press has taken.
    std::vector<Place> emptied_;
    double emptiedAt_ = 0;
};

// A trigger round the screen that catches items falling past the tray, and drops them in from above.
class StorageBoxResetZone : public Component, public TriggerEnteredHandler {
public:
    void OnTriggerEntered(const BodyContact& contact) override;
};

}  // namespace game
