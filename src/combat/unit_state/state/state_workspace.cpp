/*
 * Lends out the working tables of a unit from a pool of spares and empties them on their way back,
 * so that a rented one starts empty while its vectors keep their capacity.
 */
#include "combat/unit_state/state/state_workspace.h"

#include "combat/unit_state/state/reuse_pool.h"

namespace game {

std::unique_ptr<StateWorkspace> StateWorkspace::Rent() {
    return ReusePool<StateWorkspace>::Rent();
}

void StateWorkspace::Return(std::unique_ptr<StateWorkspace> workspace) {
    // Null stops here; otherwise Clear would be called through it.
    if (!workspace) return;
    workspace->Clear();
    ReusePool<StateWorkspace>::Return(std::move(workspace));
}

void StateWorkspace::Clear() {
    sources.clear();
    materialized.clear();
    pendingProperties.clear();
    pendingResources.clear();
    completions.clear();
    announcedProperties.clear();
    announcedResources.clear();
    announcedCompletions.clear();
    resourceReasons.clear();
    persistentIdentities.clear();
    excludedEffects.clear();
}

}  // namespace game
