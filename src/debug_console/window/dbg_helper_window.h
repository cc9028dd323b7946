#pragma once

#include "debug_console/console/console_state.h"
#include "debug_console/ui/vesk_controller.h"

namespace game {

// The older, smaller debug window: five tabs and a tower inspector, for a run. Insert and both extra mouse
// buttons open it at the pointer. It runs the console's operations, and can't be live together with it.
class DbgHelperWindow final : public VeskController {
public:
    static constexpr std::string_view kTitle = "Game Manager", kInspectorTitle = "Tower Inspector";

    console::ConsoleState& State() { return state_; }
    void MenuToggle() { state_.showMenu = !state_.showMenu; }
    void ShowCustomSkillSelectionPanel();

    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

protected:
    void OnVeskUI() override;

private:
    void DrawMainWindow();
    void DrawGameTab();
    void DrawPlayerTab();
    void DrawEnemyTab();
    void DrawTowerTab();
    void DrawSpawnerTab();
    void DrawInspectorWindow();

    console::ConsoleState state_;
    int skipWaveInputValue_ = 1, towerInspectorBonusValue_ = 0;
    bool movesToPointer_ = false;
    SubscriptionBag subscriptions_;
};

}  // namespace game
