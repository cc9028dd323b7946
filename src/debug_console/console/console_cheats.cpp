#include "debug_console/console/console_cheats.h"

#include "debug_console/console/console_lookups.h"
#include "debug_console/operations/operations.h"
#include "debug_console/ui/vesk_context.h"
#include "engine/input/input.h"
#include "engine/ui/canvas/canvas.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"

namespace game::console {
namespace {

constexpr double HiddenCanvasRefreshInterval = 0.25;

bool IsDebugHelperCanvas(const Canvas& canvas) {
    for (const SceneObject* object = &canvas.Object(); object; object = object->Parent())
        if (object->Name().find("Vesk") != std::string::npos) return true;
    return false;
}

// It is repeated, for the canvases that come later.
void ApplyAllGameUiHidden(ConsoleState& state) {
    const double now = World::Current().Clock().UnscaledTime();
    if (now < state.nextHiddenCanvasRefreshTime) return;
    state.nextHiddenCanvasRefreshTime = now + HiddenCanvasRefreshInterval;
    auto& hidden = state.hiddenCanvasStates;
    std::erase_if(hidden, [](const CanvasVisibilityState& entry) { return !entry.Canvas; });
    for (Canvas* canvas : World::Current().FindAll<Canvas>()) {
        if (IsDebugHelperCanvas(*canvas)) continue;
        if (std::ranges::none_of(hidden, [&](const auto& entry) { return entry.Canvas == canvas; }))
            hidden.push_back({canvas, canvas->IsEnabled()});
        canvas->SetEnabled(false);
    }
}

void LockBaseHp() {
    const SceneObject* base = World::Current().FindByTag("Base");
    TowerBase* tower = base ? base->TryGet<TowerBase>() : nullptr;
    if (!tower || !tower->UnitState()) return;
    tower->SetMaxHp(kLockedBaseHp);
    tower->SetHp(kLockedBaseHp);
    tower->RecoverHp(kLockedBaseHp);
}

void RecoverAllTowerAndGeneHp(SpawnManager& spawner) {
    const auto topUp = [](FieldItem* item) {
        if (!item || item->IsDead() || item->Hp() >= item->MaxHp()) return;
        if (!item->gridUnit || item->gridUnit->UnitType() != GridUnitType::Basement)
            item->SetHp(item->MaxHp());
    };
    for (const auto& tower : std::vector(spawner.TowerList())) topUp(tower.Get());
    for (const auto& gene : std::vector(spawner.GeneList())) topUp(gene.Get());
}

bool IsDuplicateItemHotkeyPressed() {
    if (VeskContext::Current().CaretPosition) return false;
    const Input& input = Input::Shared();
    return input.WentDown(key::kBackQuote) || input.TypedText().find_first_of("`~") != std::string::npos;
}

}  // namespace

void HandleRuntimeLogic(ConsoleState& state) {
    if (state.hideAllGameUi) ApplyAllGameUiHidden(state);
    SpawnManager* spawner = SpawnManager::TryGetExisting();
    if (!spawner || !LevelManager::TryGetExisting()) return;
    MoveActiveDummyToPointer(state);
    SyncFixedDummyPositions(state);
    SyncCommandFixedEnemyPositions(state);
    if (state.basementInvincible) LockBaseHp();
    if (state.towerAndGeneInvincible) RecoverAllTowerAndGeneHp(*spawner);
    if (state.enemyMaxIntHp || state.enemyInvincible || state.enemy1Hp)
        FillAllEnemiesHpTo(state.enemyMaxIntHp ? LockedEnemyHugeHp : state.enemyInvincible ? kDummyHp : 1);
    if (state.duplicateItemEnabled && IsDuplicateItemHotkeyPressed()) TryDuplicateHeldItem();
}

void SetAllGameUiHidden(ConsoleState& state, bool isHidden) {
    if (!isHidden) return RestoreAllGameUi(state);
    state.hideAllGameUi = true;
    state.nextHiddenCanvasRefreshTime = 0;
    ApplyAllGameUiHidden(state);
}

void RestoreAllGameUi(ConsoleState& state) {
    for (const CanvasVisibilityState& entry : std::exchange(state.hiddenCanvasStates, {}))
        if (entry.Canvas) entry.Canvas->SetEnabled(entry.Enabled);
    state.nextHiddenCanvasRefreshTime = 0;
    state.hideAllGameUi = false;
}

}  // namespace game::console
