#pragma once

#include "core/hooks/console_switches.h"
#include "core/vocabulary/level_state.h"
#include "debug_console/console/console_overlays.h"
#include "debug_console/console/console_state.h"
#include "debug_console/ui/vesk_controller.h"
#include "debug_console/web/dbg_helper_web_server.h"

namespace game {

class GridUnit;

// The developer console. Insert or the first extra mouse button shows its window; the second extra button
// takes a dummy to the pointer. Its cheats, hotkeys and web service go on while the window is hidden.
class DbgHelperVesk final : public VeskController, public ConsoleSwitches, public DbgHelperWebServer::Owner {
public:
    console::ConsoleState& State() { return state_; }
    const console::PerfOverlay& Performance() const { return performance_; }

    // No port is open until this is called.
    DbgHelperWebServer& StartWebServer(const DbgHelperWebServer::Settings& settings = {});
    DbgHelperWebState GetWebState() override;
    DbgHelperWebResponse ExecuteWebCommand(const DbgHelperWebCommand& command) override;

    void OnCreate() override;
    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;
    void OnDestroy() override { webServer_.reset(); }

protected:
    void OnVeskUI() override;

private:
    void HandleHotkeys();
    void GridUnit_OnPicked(GridUnit* unit);
    void LevelManager_OnSwitchLevelState(LevelState level);

    console::ConsoleState state_;
    console::PerfOverlay performance_;
    std::unique_ptr<DbgHelperWebServer> webServer_;
    SubscriptionBag subscriptions_;
};

}  // namespace game
