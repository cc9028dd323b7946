#pragma once

#include "engine/scene/component.h"
#include "engine/ui/pointer/hit_tester.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "ui/handbook/handbook_catalog.h"

namespace engine {
class Image;
}

namespace game {

class HandbookScript;

// The picture of an entry that answers the pointer: with the game's tooltip, or with the lock tip. One at
// most is hovered. On a touch screen a tap pins the hover instead.
class HandbookEntryView : public Component,
                          public PointerEnterHandler,
                          public PointerExitHandler,
                          public PointerClickHandler {
public:
    Ref<Image> image;

    const CanvasGridUnitData& UnitData() const { return data_; }
    void SetUnitData(CanvasGridUnitData data);
    // Shows whether it is locked, hovered or picked out.
    void RefreshLook();
    static void ReleaseActiveHover();

    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnPointerClick(PointerEvent* event) override;
    void OnUpdate() override;
    void OnDisable() override;

protected:
    // Null for a picture outside the handbook.
    HandbookScript* Handbook() const;
    virtual bool IsPickedOut() const { return false; }
    virtual void OnHovered() {}
    // An unlocked one was clicked; false when that has moved the hover elsewhere.
    virtual bool OnChosen() = 0;

private:
    void BeginHover();
    void ShowTooltip(bool isShown);

    CanvasGridUnitData data_;
    bool showsTooltip_ = false;
};

// An entry on the handbook's grid. Only the cells of its shape can be hit.
class CanvasGridUnit : public HandbookEntryView, public HitFilter {
public:
    // Lies under entries whose picture doesn't show their shape.
    Ref<SceneObject> singleGridBackground;

    void Place(Vector2Int origin, float cellSize);
    void PlayAppearAnimation(float startScale, float duration);

    bool IsRaycastLocationValid(Vector2 screenPoint, Camera* camera) override;

private:
    bool IsPickedOut() const override;
    void OnHovered() override;
    bool OnChosen() override;

    float cellSize_ = 1;
};

// An item in a recipe. A click goes to it on the grid.
class CanvasCombUnitMouseHandler : public HandbookEntryView {
public:
    // An empty id hides it.
    void SetItem(const std::string& id, bool isLocked);

private:
    bool OnChosen() override;
};

}  // namespace game
