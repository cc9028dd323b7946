/*
 * Animates the outlines of unit footprints when the level's state changes: Shop shows them, Combat
 * hides them, and other states leave them as they are. Units are looked up in the world at each
 * change, so no list has to be kept up to date.
 */
#include "run/hud/outline_visibility_manager.h"

#include "engine/registry/register.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_unit.h"
#include "run/loop/level_manager.h"

namespace game {

REGISTER_TYPE(OutlineVisibilityManager);

namespace {
constexpr float kOutlineSeconds = 0.3f;
}

void OutlineVisibilityManager::ShowAllOutlines() {
    for (GridUnit* unit : World().FindAll<GridUnit>(true)) {
        if (unit->UnitType() == GridUnitType::UnlockChunk || unit->UnitType() == GridUnitType::Obstacle)
            continue;
        if (auto* cells = unit->CellsGroup()) cells->ShowOutline(kOutlineSeconds, Ease::OutBack);
    }
}

void OutlineVisibilityManager::HideAllOutlines() {
    // No type is left out here, so an outline that something else showed on an obstacle goes as
    // well.
    for (GridUnit* unit : World().FindAll<GridUnit>(true))
        if (auto* cells = unit->CellsGroup()) cells->HideOutline(kOutlineSeconds, Ease::OutBack);
}

void OutlineVisibilityManager::OnEnable() {
    LevelManager::OnSwitchLevelState.Add(this, [this](LevelState state) {
        if (state == LevelState::Shop) ShowAllOutlines();
        if (state == LevelState::Combat) HideAllOutlines();
    });
}

void OutlineVisibilityManager::OnDisable() {
    LevelManager::OnSwitchLevelState.RemoveAll(this);
}

}  // namespace game
