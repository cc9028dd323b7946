#pragma once

#include "engine/scene/component.h"
#include "field/grid/input/overlay_mouse_input_listener.h"
#include "ui/tooltips/tooltip_data.h"

namespace game {

// Shows a unit's tooltip while the pointer rests on it, or from a tap until the next touch.
class TooltipTrigger : public Component, public IOverlayMouseInputListener {
public:
    bool IsTooltipActive() const { return isDisplayerActive_; }
    // Null until it was first filled.
    TooltipDataPtr TooltipData() const { return tooltipData_; }
    // Whether its tooltip tells of the unit's recipes.
    virtual bool IsFieldItem() const { return true; }

    void ShowTooltip();
    void HideTooltip();
    void RefreshTooltipData() { SetTooltipData(); }
    static bool CanShowTooltipByHover();
    static bool CanRefreshTooltipWhileHovering();

    void OnOverlayMouseEnter() override;
    void OnOverlayMouseExit() override;
    void OnOverlayMouseOver() override;
    void OnOverlayMouseDown() override {}
    void OnOverlayMouseUp() override {}
    void OnOverlayMouseClick() override;
    bool SupportsClickToFollow() const override;
    SceneObject* GetSceneObject() const override { return &Object(); }
    void OnDisable() override { HideTooltip(); }

protected:
    // Leaves the record as it is when the unit has no content.
    virtual void SetTooltipData() = 0;

    // The record to fill: the last one, if that is of this kind.
    template <class T>
    T& Record() {
        if (!dynamic_cast<T*>(tooltipData_.get())) tooltipData_ = std::make_shared<T>();
        return static_cast<T&>(*tooltipData_);
    }
    // The record of a tower or gene as it is bought; null for any other id.
    IUnitTooltipData* FillFromContent(const std::string& id);

private:
    std::shared_ptr<ITooltipData> tooltipData_;
    bool isDisplayerActive_ = false;
};

class TowerTooltipTrigger : public TooltipTrigger {
    void SetTooltipData() override;
};

class GeneTooltipTrigger : public TooltipTrigger {
    void SetTooltipData() override;
};

class ObstacleTooltipTrigger : public TooltipTrigger {
    bool IsFieldItem() const override { return false; }
    void SetTooltipData() override;
};

class ShopItemTrigger : public TooltipTrigger {
    void SetTooltipData() override;
};

class StorageBoxItemTrigger : public TooltipTrigger {
    void SetTooltipData() override;
};

}  // namespace game
