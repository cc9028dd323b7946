/*
 * Lets tests drive the console in a running game, either by web command through Post or by real
 * mouse and key input. Controls records what one frame places on screen, and Press builds on it to
 * find, scroll to and click a control by its label. State gives direct access to the same
 * ConsoleState that the console itself uses.
 */
#pragma once

#include "debug_console/console/dbg_helper_vesk.h"
#include "debug_console/developer_tools.h"
#include "debug_console/tabs/console_windows.h"
#include "debug_console/ui/vesk_context.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"

namespace game {

// The real game with the developers' tools, as their program brings them up, but without an open port.
class ConsoleFixture : public PlayFixture {
protected:
    // OpenTab callers pass these as mainTabIndex, so their order must match the order of the
    // console's tabs.
    enum Tab { Game, Player, Enemy, Tower, Spawner, Obstacle, Build, Command, kTabCount };

    struct Control {
        std::string label;
        Rect rect;
        WindowState* window;
    };

    // The empty `web` has to be written out, because the member's default holds settings and would
    // start a server.
    ConsoleFixture() { DeveloperTools::Ask(DeveloperTools{.web = {}, .keepsJournal = {}}); }
    ~ConsoleFixture() override { DeveloperTools::Ask({}); }

    DbgHelperVesk& Console() const { return Find<DbgHelperVesk>(); }
    console::ConsoleState& State() const { return Console().State(); }

    // The default command is already confirmed; a caller who passes its own must set `confirmed`
    // if the operation asks for it.
    void Post(const std::string& id, DbgHelperWebCommand command = {.confirmed = true}) {
        command.command = id;
        const DbgHelperWebResponse reply = Console().ExecuteWebCommand(command);
        EXPECT_TRUE(reply.ok) << id << ": " << reply.message;
    }

    void OpenTab(int tab) {
        // Insert toggles the menu, so pressing it while the menu is shown would hide it.
        if (!State().showMenu) PressKey(key::kInsert);
        State().mainTabIndex = tab;
    }

    // Those of the next frame.
    std::vector<Control> Controls() {
        std::vector<Control> controls;
        VeskContext& context = VeskContext::Current();
        // The callback refers to the local vector, so it is removed again before returning.
        context.OnControlPlaced = [&](std::string_view label, const Rect& rect) {
            controls.push_back({std::string(label), rect, context.CurrentWindow()});
        };
        Step();
        context.OnControlPlaced = {};
        return controls;
    }

    // Scrolls to the control and clicks it with the mouse. "Label#2" is the second of that name.
    void Press(std::string label) {
        int skipped = 0;
        // For "Add#2" the label becomes "Add" and one match is skipped: the first finds `left` at
        // 1 and lowers it, the second finds 0 and is returned.
        if (label.ends_with("#2")) {
            label.resize(label.size() - 2);
            skipped = 1;
        }
        const auto find = [&]() -> Control {
            int left = skipped;
            for (const Control& control : Controls())
                if (control.label == label && left-- == 0) return control;
            throw Error(ErrorKind::KeyNotFound, "No control is called '" + label + "'.");
        };
        // Each find() runs a frame. This one throws early for an unknown label and gives the
        // layout a frame before the position is measured.
        find();
        const Control far = find();
        WindowState& window = *far.window;
        // Brings the control to the middle of the window: with offset 50, control at 700 and
        // centre at 300, the new offset is 450, unless the scroll limit is lower.
        window.ScrollOffset.y =
            Clamp(window.ScrollOffset.y + far.rect.y - window.Rect.Center().y, 0.0f, window.MaxScrollY());
        const Control near = find();
        EXPECT_LE(near.rect.XMax(), window.ContentClip().XMax()) << label << " is cut off";
        // The interface counts y from the top and the pointer from the bottom: on a screen 1080
        // high, 200 becomes 880.
        Click(Aim::OnScreen(
            {near.rect.Center().x, VeskContext::Current().ScreenSize.y - near.rect.Center().y}));
    }

    // Empty for an empty hand.
    static std::string Held() {
        const GridUnitPlaceHolder* hand = GridUnitPlaceHolder::TryGetExisting();
        return hand && hand->IsHoldingUnit() ? GridUnitManager::GetUnitID(hand->SelectedUnit()) : "";
    }

    void SetDownAt(Vector2Int cell) {
        // The menu is hidden first so that it doesn't lie over the cell being clicked.
        State().showMenu = false;
        MoveTo(AimAtCell(cell));
        Run(0.3);
        Click(AimAtCell(cell));
        Run(0.3);
    }
};

}  // namespace game
