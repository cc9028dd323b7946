/*
 * Ties the developer console together: hotkeys, windows, overlays and web commands all read or
 * write one shared ConsoleState. OnUpdate serves web requests first, then hotkeys, then the base
 * controller, and HandleRuntimeLogic comes after them, so it sees what a command or key changed in
 * the same frame. Event subscriptions last from OnEnable to OnDisable, while the web server stays
 * until OnDestroy or a new start.
 */
#include "debug_console/console/dbg_helper_vesk.h"

#include "debug_console/console/console_cheats.h"
#include "debug_console/operations/operations.h"
#include "debug_console/tabs/console_windows.h"
#include "debug_console/web/web_api.h"
#include "debug_console/window/debug_box.h"
#include "economy/storage_box_item.h"
#include "engine/input/input.h"
#include "field/entities/field_item.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "presentation/camera/camera_controller.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"

namespace game {

using namespace console;

namespace {

constexpr Color32 kLabelColor{102, 204, 255, 255};

// The switches are static and would keep a cheat's value beyond the console or scene that set it.
// So this runs at process reset, when the console is created and after each scene load.
void ResetCombatSwitches() {
    ConsoleSwitches::s_LockCombatPhaseEnd = false;
    ConsoleSwitches::s_EnableCombatEnemySpawn = true;
}

REGISTER_HOOK(ProcessStage::Reset, "ConsoleSwitches", ResetCombatSwitches);

}  // namespace

void DbgHelperVesk::OnCreate() {
    VeskController::OnCreate();
    state_.owner = Object();
    ResetCombatSwitches();
    if (const auto* camera = CameraController::TryGetExisting()) state_.camScale = camera->DebugZoomScale();
}

void DbgHelperVesk::OnEnable() {
    state_.showPerfOverlay = false;
    // The callbacks capture `this`, so they are kept in the bag that OnDisable clears.
    subscriptions_ += GridUnitPlaceHolder::OnBeginDragGridUnit.Subscribe(
        [this](GridUnit* unit) { GridUnit_OnPicked(unit); });
    subscriptions_ += LevelManager::OnSwitchLevelState.Subscribe(
        [this](LevelState level) { LevelManager_OnSwitchLevelState(level); });
    subscriptions_ += World().sceneLoaded.Subscribe([this](Scene&) {
        ForgetLastScene(state_);
        ResetCombatSwitches();
    });
    // A pause ends the console's own scale; what the game then has is shown.
    subscriptions_ +=
        TimeManager::OnSwitchGameSpeed.Subscribe([this](float speed) { state_.timeScale = speed; });
}

void DbgHelperVesk::GridUnit_OnPicked(GridUnit* unit) {
    // Picking up another kind of unit leaves the earlier highlight in place.
    if (unit && (unit->TryGet<FieldItem>() || unit->TryGet<StorageBoxItem>()))
        state_.highlightedItem = unit->Object();
}

void DbgHelperVesk::LevelManager_OnSwitchLevelState(LevelState level) {
    state_.nextLevelStateText = EnumName(level);
}

void DbgHelperVesk::OnDisable() {
    subscriptions_.Clear();
    RestoreAllGameUi(state_);
    VeskController::OnDisable();
}

void DbgHelperVesk::OnUpdate() {
    // Some operations wait for a free player; they must not take the console for a window of the game. The
    // controller locks again at the end of its frame.
    GameplayInputGate::UnlockAll(static_cast<VeskController*>(this));
    if (webServer_) webServer_->ProcessMainThreadRequests();
    HandleHotkeys();
    VeskController::OnUpdate();
    HandleRuntimeLogic(state_);
    if (state_.showPerfOverlay) performance_.UpdatePerfStats(Clock().UnscaledDelta());
}

void DbgHelperVesk::HandleHotkeys() {
    const Input& input = Input::Shared();
    if (input.WentDown(key::kInsert) || input.WentDown(key::kMouse3)) {
        state_.showMenu = !state_.showMenu;
        // The lists are refreshed on opening only; hiding the menu leaves the data as it is.
        if (state_.showMenu) {
            RefreshAllData(state_);
            state_.inspectorWindowOpen = true;
        }
    }
    if (input.WentDown(key::kMouse4)) {
        // This button works even if the menu was never opened, so the option lists may still need
        // filling before a dummy is chosen.
        state_.options.EnsureDataInitialized();
        ActivateDummy(state_, DummyCount - 1);
    }
    if (input.MouseWentDown(0)) DropActiveDummy(state_);
}

void DbgHelperVesk::OnVeskUI() {
    if (state_.showMenu) DrawConsoleWindows(state_);
    if (state_.showPerfOverlay) performance_.DrawPerfOverlay(Clock().UnscaledDelta());
    DrawEnemyESP(state_.labels, kLabelColor);
    DrawTowerDamageESP(state_.labels, kLabelColor);
    DebugBox::DrawIfPresent();
}

DbgHelperWebServer& DbgHelperVesk::StartWebServer(const DbgHelperWebServer::Settings& settings) {
    // Without this reset, make_unique would build the new server while the old one still existed,
    // since the assignment destroys the old one last. A reference from an earlier call ends here.
    webServer_.reset();
    webServer_ = std::make_unique<DbgHelperWebServer>(*this, settings);
    webServer_->Start();
    return *webServer_;
}

DbgHelperWebState DbgHelperVesk::GetWebState() {
    // The server pointer is null until StartWebServer has run.
    return BuildWebState(state_, webServer_.get());
}

DbgHelperWebResponse DbgHelperVesk::ExecuteWebCommand(const DbgHelperWebCommand& command) {
    // The qualifier is needed: a plain ExecuteWebCommand would find this member first, not the
    // function in console.
    return console::ExecuteWebCommand(state_, command);
}

}  // namespace game
