#pragma once

#include "core/prelude.h"
#include "mechanics/links/link_topology.h"

#include <cstdint>

namespace engine {
class SceneObject;
}

namespace game {

class TowerBase;
struct TowerTagConfiguration;

// Effects that a tower gains from the tags of its neighbours.
class TowerTagRuntimeService {
public:
    // UNBUILT: must work out the tower's tag effects anew.
    void Reset(SceneObject* /*tower*/) {}
    // UNBUILT: must forget the tower's tag configuration and stacks.
    void Remove(std::int32_t /*objectId*/) {}
    // UNBUILT: must set the tag effect up, and add the tags that it reacts to.
    bool TryConfigure(TowerBase*, const TowerTagConfiguration&, std::vector<EItemTag>& /*affectedTags*/) {
        return true;
    }
    // UNBUILT: must work the tag effect out from the linked units.
    void ApplyLinkSnapshot(TowerBase*, const LinkTopology&,
                           FunctionRef<bool(const ILinkable*)> /*isAdjacent*/) {}
};

}  // namespace game
