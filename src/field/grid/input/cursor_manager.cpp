#include "field/grid/input/cursor_manager.h"

#include "core/helpers/game_utils.h"
#include "engine/input/input.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/graphics/image.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/click_manager.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"

namespace game {

REGISTER_TYPE(CursorManager)
    .Field("dontDestroyOnLoad", &CursorManager::dontDestroyOnLoad)
    .Field("cursor", &CursorManager::cursor)
    .Field("normal", &CursorManager::normal)
    .Field("interactable", &CursorManager::interactable)
    .Field("lick", &CursorManager::lick)
    .Field("shovel", &CursorManager::shovel)
    .Field("crosshair", &CursorManager::crosshair);

namespace {

template <class Use>
void ForEachEvent(Use use) {
    use(GridUnitPlaceHolder::OnBeginDragGridUnit, &CursorManager::OnBeginDragGridUnit);
    use(GridUnitPlaceHolder::OnEndDragGridUnit, &CursorManager::OnEndDragGridUnit);
    use(ClickManager::OnEnterClickableUnit, &CursorManager::OnHoldClickableUnit);
    use(ClickManager::OnExitClickableUnit, &CursorManager::OnReleaseClickableUnit);
    use(LevelManager::OnSwitchLevelState, &CursorManager::OnSwitchLevelState);
    use(TransitionManager::OnAfterTransBeforeFade, &CursorManager::OnAfterTransBeforeFade);
}

}  // namespace

void CursorManager::OnCreate() {
    Singleton::OnCreate();
    if (cursor) _cursorImage = cursor->TryGet<Image>();
    // Everything under the cursor is to be hit, not the cursor.
    if (_cursorImage) _cursorImage->SetPointerTarget(false);
}

void CursorManager::OnEnable() {
    ForEachEvent([this](auto& event, auto handler) { event.Add(this, handler); });
}
void CursorManager::OnDisable() {
    ForEachEvent([this](auto& event, auto handler) { event.Remove(this, handler); });
}

void CursorManager::OnStart() {
    Input::Shared().SetCursorVisible(false);
    SetCursorNormal();
}

void CursorManager::SetCursor(Ref<Sprite> sprite) {
    if (!_cursorImage) return;
    // What lies under the mouse is the picture's own point: the tip of an arrow, the middle of a crosshair.
    if (sprite) cursor->Transform().MakeRect().SetPivot(sprite->Pivot());
    _cursorImage->SetSprite(std::move(sprite));
    if (_cursorImage->Sprite()) _cursorImage->SetNativeSize();
}

void CursorManager::OnSwitchLevelState(LevelState state) {
    SetCursor(state == LevelState::OpenChunk ? shovel : normal);
}

void CursorManager::UpdateCursorPos() {
    if (!cursor) return;
    // On a touch screen there is no mouse to follow: the picture would lie about where it last was.
    if (_cursorImage) _cursorImage->SetEnabled(!Input::Shared().IsTouchMode());
    RectTransform& rect = cursor->Transform().MakeRect();
    rect.SetAnchoredPosition(GameUtils::ScreenPosToUIPos(Input::Shared().Pointer(), rect));
}

}  // namespace game
