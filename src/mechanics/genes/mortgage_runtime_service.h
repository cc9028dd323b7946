#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <vector>

#include "catalog/records/tower_data.h"
#include "core/prelude.h"
#include "engine/base/ordered_map.h"

namespace game {

// What a pledged unit is worth where no contract is at hand.
struct MortgageCoinRules {
    using Table = std::array<std::int32_t, 5>;
    static constexpr Table DefaultCoinValues{10, 20, 40, 70, 120};

    static std::int32_t Resolve(EItemRarity rank, const Table& table = DefaultCoinValues);
};

// Units that are pledged for virtual coins, each booked under its object's id. Every update of the links
// collects the mortgages anew, and they count from its commit. Of several contracts on one unit the first
// pays.
class MortgageRuntimeService {
public:
    // Updates don't nest.
    void BeginTopologyUpdate();
    // Outside an update it counts at once.
    void SetLink(std::int32_t sourceId, std::int32_t targetId, std::int32_t coins);
    void CommitTopologyUpdate();
    void CancelTopologyUpdate();

    // Ends the mortgages that the object holds or is under.
    void Remove(std::int32_t objectId);
    bool Contains(std::int32_t objectId) const;
    std::int32_t RelationCount() const { return static_cast<std::int32_t>(links_.size()); }
    void Dispose();

private:
    struct Relation {
        std::int32_t source = 0, target = 0, coins = 0;

        bool Touches(std::int32_t id) const { return source == id || target == id; }
    };
    struct Entry {
        std::int32_t Coins = 0;
        // False when somebody else had taken the key.
        bool Owned = false;
    };

    void MarkDirty(std::int32_t target);
    void SynchronizeCoins();
    void SynchronizeTarget(std::int32_t target);

    // Both in the order in which they were set.
    std::vector<Relation> links_, pendingLinks_;
    OrderedMap<std::int32_t, Entry> entries_;
    std::deque<std::int32_t> dirtyTargetQueue_;
    bool rebuilding_ = false;
    bool synchronizing_ = false;
    bool disposed_ = false;
};

}  // namespace game
