#pragma once

#include "combat/unit_state/values/unit_id.h"
#include "core/prelude.h"
#include "engine/base/function_ref.h"

#include <map>
#include <unordered_map>
#include <vector>

namespace game {

class FieldItem;

// The active connectors of one link update, and the shortest ways through them. Armor connector towers are a
// family that chains only with itself; so are all other connectors together. It doesn't outlive the update.
class ConnectorRouteIndex {
public:
    // The connectors from the one beside the source to the one beside the target.
    using Route = std::vector<UnitId>;
    struct Node {
        FieldItem* Connector = nullptr;
        UnitId Id;
        bool ArmorFamily = false, Dragon = false;
        // The connector itself and everything linked to it.
        std::vector<FieldItem*> Endpoints;
    };
    struct Step {
        const Node* node;
        Route route;
    };

    // The princess's weapon, which may be null, counts as standing beside the dragon.
    ConnectorRouteIndex(std::vector<Node> nodes, const FieldItem* weapon);

    // By the ids of their units, which also settles ties between routes.
    const std::vector<Node>& Nodes() const { return nodes_; }
    // All connectors that the root reaches, itself first.
    std::vector<Step> NetworkOf(const Node& root) const;
    // Throws when no chain of that family joins the two.
    const Route& Resolve(bool armorFamily, const FieldItem& provider, const FieldItem& target);

private:
    struct Routes {
        std::vector<Step> steps;
        // For each unit, the first of the steps that touches it.
        std::unordered_map<const FieldItem*, std::size_t> Endpoints;
    };

    bool Touches(const Node& node, const FieldItem* unit) const;
    std::vector<Step> Walk(bool armorFamily, FunctionRef<bool(const Node&)> isSeed) const;
    Routes BuildRoutes(bool armorFamily, const FieldItem& provider) const;

    std::vector<Node> nodes_;
    // For each node, those whose connectors it touches.
    std::vector<std::vector<const Node*>> next_;
    const FieldItem* weapon_;
    std::map<std::pair<const FieldItem*, bool>, Routes> routes_;
};

}  // namespace game
