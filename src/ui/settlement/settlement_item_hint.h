#pragma once

#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "ui/settlement/settlement_panel.h"

namespace game {

class SkillItemUI;

// Explains one item of the build while the pointer is over it; on a touch screen from a tap to the next
// touch.
class SettlementItemHint : public Component,
                           public PointerEnterHandler,
                           public PointerExitHandler,
                           public PointerClickHandler {
public:
    // Its tooltip is the one that the player knows from the run.
    Ref<SkillItemUI> slotTemplate;

    void Bind(const SettlementPanel::WTSEntryData& entry) { entry_ = entry; }
    SceneObject* Card() const { return card_.Get(); }

    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnPointerClick(PointerEvent* event) override;
    void OnDisable() override;

private:
    void Show();
    void Hide();

    SettlementPanel::WTSEntryData entry_;
    Ref<SceneObject> card_;
};

}  // namespace game
