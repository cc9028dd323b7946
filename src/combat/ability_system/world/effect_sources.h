#pragma once

#include "combat/ability_system/values/handles.h"

#include <cstdint>
#include <unordered_map>
#include <vector>

namespace game {

// Counts which units carry effects that depend on which source, so that the end of a source reaches them.
// Sources come and go with every attack: their entries are kept for the next one.
class EffectSourceTable {
public:
    explicit EffectSourceTable(std::int32_t initialCapacity);

    void Track(EntityHandle source, EntityHandle owner);
    // True when this was the last dependency on the source.
    bool Untrack(EntityHandle source, EntityHandle owner);
    bool IsTracked(EntityHandle source) const { return ownersBySource_.contains(source); }
    // Appends the owners, in the order in which they began to depend on the source.
    void CopyOwners(EntityHandle source, std::vector<EntityHandle>& owners) const;
    void Clear();
    // Of all sources together; what the effects say must come to the same.
    std::int32_t DependencyCount() const;

private:
    struct OwnerCount {
        EntityHandle owner;
        std::int32_t count;
    };
    using Table = std::unordered_map<EntityHandle, std::vector<OwnerCount>>;

    Table ownersBySource_;
    // Taken out of the table with their owner lists; the entries themselves are reused too.
    std::vector<Table::node_type> spareEntries_;
};

}  // namespace game
