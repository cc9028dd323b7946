#pragma once

#include "combat/statuses/status_session.h"

namespace game {

class GeneBase;

// The genes that act by where they stand: the beam and the scale.
class TopologyGeneService {
public:
    explicit TopologyGeneService(const StatusSession&) {}

    // UNBUILT: must take in a beam or a scale.
    bool Register(GeneBase*, std::string_view /*contentId*/) { return false; }
    // UNBUILT: must forget the gene.
    void Remove(std::int32_t /*objectId*/) {}
    // UNBUILT: must follow changed attacks.
    void Tick() {}
    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
};

}  // namespace game
