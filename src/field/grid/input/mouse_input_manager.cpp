#include "field/grid/input/mouse_input_manager.h"

#include "engine/registry/register.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/cursor_manager.h"
#include "field/grid/input/key_board_manager.h"
#include "meta/unlocks/unlocker_item_list.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "skills/loot/skill_selection_system.h"
#include "ui/front_end/settings/setting_panel.h"
#include "ui/handbook/hand_book_panel.h"
#include "ui/handbook/handbook_script.h"
#include "ui/settlement/ranking_panel.h"

namespace game {

REGISTER_TYPE(MouseInputManager).Field("dontDestroyOnLoad", &MouseInputManager::dontDestroyOnLoad);

namespace {

void ShowNormalCursor() {
    if (CursorManager* cursor = CursorManager::TryGetExisting()) cursor->SetCursorNormal();
}

// Calls `use(event, handler)` for all that the manager listens to while it is enabled, but for scene changes.
template <class Use>
void ForEachEvent(Use use) {
    using Manager = MouseInputManager;
    use(HandbookScript::OnArchiveStateChanged, &Manager::OnCombinationArchiveStateChanged);
    use(HandBookPanel::OnHandbookStateChanged, &Manager::OnHandbookStateChanged);
    use(UnlockerItemList::OnArchiveStateChanged, &Manager::OnCombinationArchiveStateChanged);
    use(LevelManager::OnSwitchLevelState, &Manager::OnLevelStateChanged);
    use(SettingPanel::OnGamePaused, &Manager::OnGamePaused);
    use(RankingPanel::OnGamePaused, &Manager::OnGamePaused);
    use(SkillSelectionSystem::OnGamePaused, &Manager::OnGamePaused);
    use(GridUnitPlaceHolder::OnBeginDragGridUnit, &Manager::OnBeginDragGridUnit);
    use(GridUnitPlaceHolder::OnEndDragGridUnit, &Manager::OnEndDragGridUnit);
}

}  // namespace

void MouseInputManager::OnEnable() {
    Register();
    TransitionManager::OnAfterTransBeforeFade.Add(this, &MouseInputManager::OnAfterTransBeforeFade);
}

void MouseInputManager::OnDisable() {
    Unregister();
    TransitionManager::OnAfterTransBeforeFade.Remove(this, &MouseInputManager::OnAfterTransBeforeFade);
}

void MouseInputManager::Unregister() {
    ForEachEvent([this](auto& event, auto handler) { event.Remove(this, handler); });
}

void MouseInputManager::Register() {
    Unregister();
    ForEachEvent([this](auto& event, auto handler) { event.Add(this, handler); });
}

void MouseInputManager::Init() {
    _combinationArchiveEnabled = _levelStateEnabled = _gamePausedEnabled = true;
}

void MouseInputManager::ReInit() {
    Init();
    Register();
}

bool MouseInputManager::TooltipInputEnabled() const {
    const KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    return !keys || !keys->GetKey(EKeyBoardType::TooltipToggle);
}

void MouseInputManager::OnCombinationArchiveStateChanged(bool isShown) {
    _combinationArchiveEnabled = !isShown;
    ShowNormalCursor();
}

// Its pages are there until it has shrunk away, but the pointer finds the field again as soon as it closes.
void MouseInputManager::OnHandbookStateChanged(bool isOpen) {
    if (!isOpen) OnCombinationArchiveStateChanged(false);
}

void MouseInputManager::OnGamePaused(bool isPaused) {
    _gamePausedEnabled = !isPaused;
    ShowNormalCursor();
}

void MouseInputManager::OnLevelStateChanged(LevelState state) {
    switch (state) {
        case LevelState::Shop:
        case LevelState::Combat: _levelStateEnabled = true; return;
        case LevelState::Loot:
        case LevelState::OpenChunk:
        case LevelState::EnemyEnhance:
        case LevelState::Settlement:
        case LevelState::Event: _levelStateEnabled = false; return;
        case LevelState::Standby: return;
    }
}

void MouseInputManager::OnBeginDragGridUnit(GridUnit*) {
    _dragUnitEnabled = false;
}
void MouseInputManager::OnEndDragGridUnit(GridUnit*) {
    _dragUnitEnabled = true;
}
void MouseInputManager::OnAfterTransBeforeFade(std::int32_t) {
    // A unit that was in the hand when the player left is gone, and its drag has never ended.
    _dragUnitEnabled = true;
    Register();
}

}  // namespace game
