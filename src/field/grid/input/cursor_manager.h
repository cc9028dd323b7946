#pragma once

#include "core/scene/singleton.h"
#include "core/vocabulary/level_state.h"

namespace engine {
class Image;
class Sprite;
}  // namespace engine

namespace game {

class ClickableUnit;
class GridUnit;

// The game's own cursor: a picture that follows the mouse and tells what a press would do. The last one set
// is shown.
class CursorManager : public Singleton<CursorManager> {
public:
    // The picture, directly below its canvas.
    Ref<SceneObject> cursor;
    Ref<Sprite> normal;
    // With a unit in hand.
    Ref<Sprite> interactable;
    Ref<Sprite> lick;
    // While chunks are opened.
    Ref<Sprite> shovel;
    // Over a target.
    Ref<Sprite> crosshair;

    void SetCursorNormal() { SetCursor(normal); }
    void SetCursorInteractable() { SetCursor(interactable); }
    void SetCurcorLick() { SetCursor(lick); }
    void SetCursorShovel() { SetCursor(shovel); }
    void SetCursorCrosshair() { SetCursor(crosshair); }
    void SetCursor(Ref<Sprite> sprite);

    void OnBeginDragGridUnit(GridUnit*) { SetCursorInteractable(); }
    void OnEndDragGridUnit(GridUnit*) { SetCursorNormal(); }
    void OnHoldClickableUnit(ClickableUnit*) {}
    void OnReleaseClickableUnit(ClickableUnit*) {}
    void OnSwitchLevelState(LevelState state);
    void OnAfterTransBeforeFade(std::int32_t) { SetCursorNormal(); }

    void OnCreate() override;
    void OnEnable() override;
    void OnStart() override;
    void OnUpdate() override { UpdateCursorPos(); }
    void OnDisable() override;

private:
    void UpdateCursorPos();

    Ref<Image> _cursorImage;
};

}  // namespace game
