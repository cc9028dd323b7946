#pragma once

#include "core/prelude.h"
#include "core/vocabulary/item_tag.h"
#include "engine/base/ref.h"

#include <span>
#include <vector>

namespace engine {
class SceneObject;
}

namespace game {

class GridUnit;
class LinkTopology;

// A unit that is linked to its neighbours on the grid. LinkManager decides the links and calls these.
class ILinkable {
public:
    virtual ~ILinkable() = default;

    // Whether a connector network or a coating joins the unit to others.
    virtual bool ConnectByConnector() const = 0;
    virtual void SetConnectByConnector(bool isConnected) = 0;
    virtual SceneObject* GetSceneObject() const = 0;
    virtual const std::vector<EItemTag>& Tags() const = 0;
    virtual LinkTopology& GetLinks() = 0;
    virtual bool HasLink(const ILinkable* unit) const = 0;
    virtual void ClearLinkTopology() = 0;
    // Takes the link effects of all linked units.
    virtual void ApplyLinkContributions() = 0;

    virtual void AddLink(ILinkable* /*unit*/) {}
    virtual void RemoveLink(ILinkable* /*unit*/) {}
    virtual void ClearLinks() {}
    virtual void ClearLinkEffects();
    // Replaces the links by these neighbours.
    virtual void ApplyLinks(std::span<const Ref<GridUnit>> /*neighbours*/) {}
};

}  // namespace game
