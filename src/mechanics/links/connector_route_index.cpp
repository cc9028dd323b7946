/*
 * Sorts the connector nodes by id, precomputes which node touches which, and answers questions
 * about networks and routes with one breadth-first Walk. NetworkOf seeds it with a single node,
 * BuildRoutes with the nodes that touch a provider. Resolve keeps the latter's result for each
 * provider and family, so that many targets of one provider share a search.
 */
#include "mechanics/links/connector_route_index.h"

#include "engine/base/error.h"

#include <algorithm>

namespace game {

ConnectorRouteIndex::ConnectorRouteIndex(std::vector<Node> nodes, const FieldItem* weapon)
    : nodes_(std::move(nodes)), weapon_(weapon) {
    std::ranges::stable_sort(nodes_, {}, &Node::Id);
    // The links are pointers into nodes_, so they are taken only after the sort, and nodes_ must
    // not change afterwards.
    next_.resize(nodes_.size());
    for (std::size_t i = 0; i < nodes_.size(); ++i)
        for (const Node& other : nodes_)
            if (Touches(nodes_[i], other.Connector)) next_[i].push_back(&other);
}

bool ConnectorRouteIndex::Touches(const Node& node, const FieldItem* unit) const {
    return (node.Dragon && unit == weapon_) ||
           std::ranges::find(node.Endpoints, unit) != node.Endpoints.end();
}

// Breadth first, so each connector is reached by its shortest route.
std::vector<ConnectorRouteIndex::Step> ConnectorRouteIndex::Walk(
    bool armorFamily, FunctionRef<bool(const Node&)> isSeed) const {
    std::vector<Step> steps;
    // The list of steps is also the record of visited nodes, which is what ends the walk on a
    // cycle.
    const auto isOpen = [&](const Node& node) {
        return node.ArmorFamily == armorFamily && std::ranges::find(steps, &node, &Step::node) == steps.end();
    };
    for (const Node& node : nodes_)
        if (isOpen(node) && isSeed(node)) steps.push_back({&node, {node.Id}});
    // The list grows while it is read, as the queue of the search. It is indexed because push_back
    // can move its elements.
    for (std::size_t at = 0; at < steps.size(); ++at)
        for (const Node* node : next_[static_cast<std::size_t>(steps[at].node - nodes_.data())]) {
            if (!isOpen(*node)) continue;
            Route route = steps[at].route;
            route.push_back(node->Id);
            steps.push_back({node, std::move(route)});
        }
    return steps;
}

std::vector<ConnectorRouteIndex::Step> ConnectorRouteIndex::NetworkOf(const Node& root) const {
    return Walk(root.ArmorFamily, [&](const Node& node) { return &node == &root; });
}

ConnectorRouteIndex::Routes ConnectorRouteIndex::BuildRoutes(bool armorFamily,
                                                             const FieldItem& provider) const {
    Routes routes{Walk(armorFamily, [&](const Node& node) { return Touches(node, &provider); }), {}};
    for (std::size_t order = 0; order < routes.steps.size(); ++order) {
        const Node& node = *routes.steps[order].node;
        for (const FieldItem* unit : node.Endpoints) routes.Endpoints.try_emplace(unit, order);
        if (node.Dragon && weapon_) routes.Endpoints.try_emplace(weapon_, order);
    }
    return routes;
}

const ConnectorRouteIndex::Route& ConnectorRouteIndex::Resolve(bool armorFamily, const FieldItem& provider,
                                                               const FieldItem& target) {
    // A std::map leaves its entries in place, so routes handed out earlier stay valid when another
    // provider is added.
    const auto [cached, isNew] = routes_.try_emplace({&provider, armorFamily});
    Routes& routes = cached->second;
    if (isNew) routes = BuildRoutes(armorFamily, provider);
    const auto found = routes.Endpoints.find(&target);
    if (found == routes.Endpoints.end()) ThrowInvalidOperation("连接器网络中的来源与目标缺少可重建路径。");
    return routes.steps[found->second].route;
}

}  // namespace game
