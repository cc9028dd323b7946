#pragma once

#include <cstdint>
#include "core/prelude.h"

namespace game {

// Units that are pledged for virtual coins.
class MortgageRuntimeService {
public:
    // UNBUILT: must keep the services and hooks that the session hands in.
    template <class... Dependencies>
    explicit MortgageRuntimeService(Dependencies&&...) {}

    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
    // UNBUILT: must begin to collect mortgages anew.
    void BeginTopologyUpdate() {}
    // UNBUILT: must put the collected mortgages in force.
    void CommitTopologyUpdate() {}
    // UNBUILT: must drop what was collected and not committed.
    void CancelTopologyUpdate() {}
    // UNBUILT: must drop the unit's mortgages.
    void Remove(std::int32_t /*objectId*/) {}
};

}  // namespace game
