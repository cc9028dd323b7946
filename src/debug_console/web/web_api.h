#pragma once

#include "debug_console/console/console_state.h"
#include "debug_console/web/web_records.h"

namespace game {
class DbgHelperWebServer;
}

// The console as the web page sees it. Main thread only.
namespace game::console {

struct DbgHelperWebControl {
    // "button", "select", "input" or "toggle".
    std::string kind, label, command;
    std::string text = {};
    std::vector<std::string> options = {};
    int index = 0;
    bool enabled = false, confirm = false;
    // Answers the reply's message, or throws the reason of a refusal. It isn't sent to the page.
    std::function<std::string(const DbgHelperWebCommand&)> action = {};
};

// A box that the console describes and the page draws under one of its tabs: a new tool needs no change to
// the page.
struct DbgHelperWebSection {
    std::string tab, title, description;
    std::vector<DbgHelperWebControl> controls = {};
};

// The controls' actions hold on to `state`.
std::vector<DbgHelperWebSection> BuildWebSections(ConsoleState& state);
DbgHelperWebState BuildWebState(ConsoleState& state, const DbgHelperWebServer* server);
// Never throws.
DbgHelperWebResponse ExecuteWebCommand(ConsoleState& state, const DbgHelperWebCommand& command);

}  // namespace game::console
