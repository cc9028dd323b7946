/*
 * Keeps a table of pending waits: Begin hands out a slot, a finished wait frees it for reuse, and
 * CopyTo prints one owner's active entries with their elapsed time.
 */
#include "combat/ability_system/diagnostics/task_diagnostics.h"

#include "engine/base/format.h"

#include <algorithm>

namespace game {
namespace {

// Indexed by the value of GameplayTaskKind, so the order must match that enum.
constexpr std::string_view kKindNames[] = {"Delay",     "Event",         "Input",         "Target",
                                           "Animation", "ProjectileHit", "ProjectileEnd", "Movement"};

}  // namespace

std::size_t GameplayTaskDiagnostics::Begin(const Entry& entry) {
    const auto free =
        std::find_if(entries_->begin(), entries_->end(), [](const Entry& e) { return !e.active; });
    // Taken before the resize, which invalidates free; with 16 full slots it is 16, the first of
    // the new ones.
    const auto index = static_cast<std::size_t>(free - entries_->begin());
    if (free == entries_->end()) entries_->resize(entries_->size() * 2);
    (*entries_)[index] = entry;
    return index;
}

void GameplayTaskDiagnostics::CopyTo(EntityHandle owner, double now, std::vector<std::string>& lines) const {
    for (const Entry& entry : *entries_)
        if (entry.active && entry.owner == owner)
            lines.push_back(engine::Format("Task {0} Execution={1} Elapsed={2:F3}",
                                           kKindNames[static_cast<std::size_t>(entry.kind)],
                                           entry.execution.ToString(), now - entry.started));
}

}  // namespace game
