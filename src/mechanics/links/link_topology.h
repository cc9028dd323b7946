#pragma once

#include "engine/base/function_ref.h"
#include "mechanics/links/linkable.h"

namespace game {

class EntityWithData;
class GeneBase;

// The units that are linked to one tower or gene, in order, and those of them that hold a mortgage on it.
// Copy the list before a loop whose body may change links.
class LinkTopology {
public:
    LinkTopology() = default;
    LinkTopology(const LinkTopology&) = delete;
    LinkTopology& operator=(const LinkTopology&) = delete;
    ~LinkTopology() { Clear(); }

    std::int32_t Count() const { return static_cast<std::int32_t>(links_.size()); }
    // Null for a unit that was destroyed since it was linked.
    ILinkable* operator[](std::int32_t index) const {
        return links_.at(static_cast<std::size_t>(index)).Get();
    }
    auto begin() const { return links_.begin(); }
    auto end() const { return links_.end(); }
    bool Contains(const ILinkable* unit) const;
    bool IsMortgaged() const { return !mortgageSources_.empty(); }
    const std::vector<Ref<GeneBase>>& GetMortgageSources() const { return mortgageSources_; }

    // False for a unit that is missing, destroyed or already linked.
    bool Add(ILinkable* unit, EntityWithData* owner);
    void Remove(const ILinkable* unit);
    void Clear();
    // For a mortgage contract that is going away: it is not called back.
    void RemoveRetiredMortgage(const GeneBase* gene);
    void RemoveInvalidLinks();
    // Expects that no entry is destroyed.
    void Sort(FunctionRef<bool(const ILinkable&, const ILinkable&)> comesBefore);

private:
    // A unit has a handful of neighbours, so a search through the list beats a set.
    std::vector<Ref<ILinkable>> links_;
    std::vector<Ref<GeneBase>> mortgageSources_;
};

}  // namespace game
