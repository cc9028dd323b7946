#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"

namespace engine {
class Image;
}

namespace game {

class CanvasGridUnit;
class EntityDataSO;
class HandbookScript;
class TooltipDisplayer;

// The picture of an entry that answers the pointer: with the game's tooltip, or with the lock tip. One at
// most is hovered, of both kinds together. On a touch screen a tap pins the hover instead.
class HandbookEntryView : public Component,
                          public PointerEnterHandler,
                          public PointerExitHandler,
                          public PointerClickHandler {
public:
    Ref<Image> image;

    static void ReleaseActiveHover();
    // Nothing unless it is the hovered one.
    void ReleaseHover();
    // Shows whether it is locked, hovered or picked out.
    void ApplyCurrentMask();
    virtual bool IsLocked() const = 0;

    void OnUpdate() override;
    void OnDisable() override { ReleaseHover(); }

protected:
    enum class Mask { Plain, Highlight, Locked, Silhouette };

    // Null for a picture outside the handbook.
    HandbookScript* Handbook() const;
    bool IsActiveHover() const;
    // A finger that passes over it is no hover.
    static bool IgnoresEnter(const PointerEvent* event);
    void BeginHover();
    void EndHoverUnlessPinned();
    // For a tap: pins the hover, or takes it down. True when it is pinned.
    bool TogglePinnedHover();

    virtual const EntityDataSO* Record() const = 0;
    virtual Mask CurrentMask() const = 0;
    virtual void ShowLockTip(HandbookScript& handbook) = 0;
    virtual void OnTooltipShown(TooltipDisplayer& /*tooltip*/) {}

private:
    void ShowTooltip(bool isShown);

    bool showing_ = false;
};

// On a unit of the grid. A click puts the unit in focus, or in a pick list picks it.
class CanvasGridUnitMouseHandler : public HandbookEntryView {
public:
    bool IsLocked() const override;
    // For the tiles under the unit too. Without an event it is code that asks.
    void OnTilePointerEnter(PointerEvent* event);
    void OnTilePointerExit(PointerEvent* event);
    void OnTilePointerClick(PointerEvent* event);

    void OnPointerEnter(PointerEvent* event) override { OnTilePointerEnter(event); }
    void OnPointerExit(PointerEvent* event) override { OnTilePointerExit(event); }
    void OnPointerClick(PointerEvent* event) override { OnTilePointerClick(event); }

private:
    CanvasGridUnit& Unit() const;
    bool IsPointerOverItem(const SceneObject* underPointer) const;
    const EntityDataSO* Record() const override;
    Mask CurrentMask() const override;
    void ShowLockTip(HandbookScript& handbook) override;
};

// On an item in a recipe: a short press turns to its page. In the camp's purchase windows its tooltip
// stands to the left of the window.
class CanvasCombUnitMouseHandler : public HandbookEntryView,
                                   public PointerDownHandler,
                                   public PointerUpHandler {
public:
    // Real seconds; whoever holds on longer only wanted to read.
    static constexpr double LongPressThreshold = 0.3;

    std::string ID;
    Ref<EntityDataSO> dataSO;

    // Takes on a tower or gene with its picture, as large as its shape. Any other id hides the slot.
    void SetItem(const std::string& id, bool isLocked);
    void SetLockedState(bool isLocked);
    bool IsLocked() const override { return isLocked_; }
    bool IsUnderItemUnlocker() const;

    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnPointerDown(PointerEvent* event) override;
    void OnPointerUp(PointerEvent* event) override;
    void OnPointerClick(PointerEvent* event) override;

private:
    // Null when its item has no page that could be shown.
    HandbookScript* HandbookToTurn() const;
    void PinTooltipToPanelLeft(TooltipDisplayer& tooltip) const;
    const EntityDataSO* Record() const override;
    Mask CurrentMask() const override;
    void ShowLockTip(HandbookScript& handbook) override;
    void OnTooltipShown(TooltipDisplayer& tooltip) override;

    bool isLocked_ = false;
    bool isPressed_ = false;
};

}  // namespace game
