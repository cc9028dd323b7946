/*
 * Turns command-line words into a choice of tools and creates them once the first scene is up.
 * TakeOptions removes the words it knows, Ask stores the result in `asked`, and the
 * AfterFirstScene hook reads it from there. Ask must therefore come before that stage; while
 * `asked` is empty, nothing is created.
 */
#include "debug_console/developer_tools.h"

#include "debug_console/console/dbg_helper_vesk.h"
#include "debug_console/window/dbg_helper_window.h"
#include "debug_console/window/debug_box.h"
#include "debug_console/window/event_system_raycast_debugger.h"
#include "diagnostics/telemetry/local_telemetry.h"
#include "engine/base/parse.h"

namespace game {
namespace {

// No reset: the program asks before its first one.
std::optional<DeveloperTools> asked;

void CreateTools() {
    if (!asked) return;
    if (asked->keepsJournal) LocalTelemetry::SetLocalEnabled(*asked->keepsJournal);
    SceneObject& tools = World::Current().Create("DbgHelperVesk");
    World::Current().KeepAcrossScenes(tools);
    if (asked->logsRaycasts) tools.Add<EventSystemRaycastDebugger>();
    if (asked->outlinesColliders) tools.Add<DebugBox>();
    // The raycast logger and the collider box are added above this return, so they work with
    // either window.
    if (asked->usesOlderWindow) {
        tools.Add<DbgHelperWindow>();
        return;
    }
    DbgHelperVesk& console = tools.Add<DbgHelperVesk>();
    if (asked->web) console.StartWebServer(*asked->web);
}

REGISTER_HOOK(ProcessStage::AfterFirstScene, "DeveloperTools", CreateTools);

bool TakeSwitch(std::vector<std::string>& words, std::string_view name) {
    // Erases every occurrence, so a repeated switch counts once and leaves nothing behind.
    return std::erase(words, name) > 0;
}

// Takes the first occurrence and the word after it, whatever that word is. An empty result means
// the option wasn't given; an option at the very end throws.
std::optional<std::string> TakeValue(std::vector<std::string>& words, const std::string& name) {
    const auto found = std::ranges::find(words, name);
    if (found == words.end()) return {};
    if (found + 1 == words.end()) ThrowArgument(name + " needs a value; --help tells which.");
    // Copied before the erase, which would invalidate the iterator and remove the word.
    std::string value = *(found + 1);
    words.erase(found, found + 2);
    return value;
}

}  // namespace

DeveloperTools DeveloperTools::TakeOptions(std::vector<std::string>& words) {
    DeveloperTools tools;
    tools.usesOlderWindow = TakeSwitch(words, "--older-window");
    tools.logsRaycasts = TakeSwitch(words, "--log-raycasts");
    tools.outlinesColliders = TakeSwitch(words, "--outline-colliders");
    // Parses straight into the default settings, so `web` must still hold a value here. That is
    // why "off" resets it only further down: "--web off --web-port 9000" is read without error,
    // and the port then goes with the settings.
    if (const auto port = TakeValue(words, "--web-port"); port && !TryParseDigits(*port, tools.web->port))
        ThrowArgument("--web-port takes a number, not '" + *port + "'.");
    const std::string reach = TakeValue(words, "--web").value_or("local");
    if (reach != "lan" && reach != "local" && reach != "off")
        ThrowArgument("--web takes lan, local or off, not '" + reach + "'.");
    // Also true without --web, since the missing value was replaced by "local".
    tools.web->isLoopbackOnly = reach == "local";
    if (reach == "off") tools.web.reset();
    if (const auto journal = TakeValue(words, "--journal")) {
        if (journal != "on" && journal != "off")
            ThrowArgument("--journal takes on or off, not '" + *journal + "'.");
        // Without --journal the member stays empty, which CreateTools takes as "leave the
        // preference alone".
        tools.keepsJournal = journal == "on";
    }
    return tools;
}

std::string_view DeveloperTools::Help() {
    return "the developers' tools (Insert opens the console)\n"
           "  --web lan|local|off       who can reach the control page; this machine alone unless told "
           "otherwise\n"
           "  --web-port N              the first port to try for it, 18765 unless told otherwise\n"
           "  --journal on|off          keep the local journal of runs; this is remembered\n"
           "  --older-window            the older debug window in place of the console\n"
           "  --log-raycasts            log what lies under the pointer, on each click and on F9\n"
           "  --outline-colliders       draw the rigid bodies' colliders\n";
}

void DeveloperTools::Ask(std::optional<DeveloperTools> tools) {
    // Only stores the choice; tools that already exist are not changed.
    asked = std::move(tools);
}

}  // namespace game
