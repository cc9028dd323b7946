#pragma once

#include "core/scene/singleton.h"
#include "core/vocabulary/level_state.h"

namespace game {

class GridUnit;

// Whether the field listens to the pointer at all: not while an archive or a pause panel is open, in phases
// without play, or with a unit in the player's hand. Each reason has a switch of its own.
class MouseInputManager : public Singleton<MouseInputManager> {
public:
    bool GameplayInputEnabled() const {
        return _combinationArchiveEnabled && _levelStateEnabled && _gamePausedEnabled;
    }
    bool IgnoreLevelStateInputEnabled() const { return _combinationArchiveEnabled && _gamePausedEnabled; }
    bool DragUnitInputEnabled() const { return _dragUnitEnabled; }
    bool CombinationArchiveInputEnabled() const { return _combinationArchiveEnabled; }
    // Not while the key that hides tips is held.
    bool TooltipInputEnabled() const;

    // Everything but a drag under way begins anew: for a new scene.
    void ReInit();

    void OnCombinationArchiveStateChanged(bool isShown);
    void OnHandbookStateChanged(bool isOpen);
    void OnGamePaused(bool isPaused);
    void OnLevelStateChanged(LevelState state);
    void OnBeginDragGridUnit(GridUnit* unit);
    void OnEndDragGridUnit(GridUnit* unit);
    void OnAfterTransBeforeFade(std::int32_t sceneIndex);

    void OnEnable() override;
    void OnStart() override { Init(); }
    void OnDisable() override;

private:
    void Init();
    // However often it is called, each event has one listener here.
    void Register();
    void Unregister();

    bool _combinationArchiveEnabled = true;
    bool _levelStateEnabled = true;
    bool _gamePausedEnabled = true;
    bool _dragUnitEnabled = true;
};

}  // namespace game
