#pragma once

#include "core/prelude.h"

#include <cstdint>

namespace game {

class GeneBase;
struct GeneLaserNetworkConfiguration;

// Genes that span lasers between each other.
class GeneLaserNetworkService {
public:
    // UNBUILT: must keep the services and hooks that the session hands in.
    template <class... Dependencies>
    explicit GeneLaserNetworkService(Dependencies&&...) {}

    // UNBUILT: must hurt what the lasers cross.
    void Tick(float /*deltaSeconds*/) {}
    // UNBUILT: must take the gene out of its network.
    void Remove(std::int32_t /*objectId*/) {}
    // UNBUILT: must remove every network.
    void Clear() {}
    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
    // UNBUILT: must register the hub.
    void Register(GeneBase*, const GeneLaserNetworkConfiguration&) {}
};

}  // namespace game
