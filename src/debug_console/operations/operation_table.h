#pragma once

#include "debug_console/console/console_state.h"
#include "debug_console/web/web_records.h"

namespace game::console {

// One thing that the developer can order by its id. The tabs' buttons and the web page both go through this
// table.
struct ConsoleOperation {
    using Run = std::function<void(ConsoleState&, const DbgHelperWebCommand&)>;

    std::string id;
    // It may throw the reason of a refusal.
    Run run;
    // What its button says in a section of the web page. Empty for the fixed commands, whose controls the
    // page lays out itself.
    std::string sectionLabel = {};
    // The page asks before it sends this one.
    bool needsConfirmation = false;

    bool IsFixed() const { return sectionLabel.empty(); }
};

std::span<const ConsoleOperation> AllOperations();
const ConsoleOperation* TryFindOperation(std::string_view id);
// Throws for an id that the table doesn't have.
const ConsoleOperation& GetOperation(std::string_view id);

// These two throw what the web page shows.
void RequireWebIndex(int index, std::size_t count);
std::int32_t WebInteger(std::string_view text);

}  // namespace game::console
