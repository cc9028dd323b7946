#pragma once

#include "core/prelude.h"

#include <cstdint>

namespace game {

// Items that charge during combat and then pay.
class EconomyChargeService {
public:
    // UNBUILT: must keep the services and hooks that the session hands in.
    template <class... Dependencies>
    explicit EconomyChargeService(Dependencies&&...) {}

    // UNBUILT: must charge the items.
    void Tick(float /*deltaSeconds*/) {}
    // UNBUILT: must apply the changes of weight.
    void FlushWeightConsumers() {}
    // UNBUILT: must queue the removal of a source, link or mortgage.
    void Remove(std::int32_t /*objectId*/) {}
    // UNBUILT: must count the sources.
    std::int32_t SourceCount() const { return {}; }
    // UNBUILT: must count their links.
    std::int32_t LinkCount() const { return {}; }
    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
};

}  // namespace game
