#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

namespace game {

// Finds the pairs of source and target that touch one entity, so that they can be dropped together.
class EntityLinkIndex {
public:
    struct Pair {
        std::int32_t source = 0;
        std::int32_t target = 0;
        bool operator==(const Pair&) const = default;
    };

    // Adding a pair twice, or removing one that is absent, throws and changes nothing.
    void Add(Pair pair);
    // The last pair of each of its two entities takes its place.
    void Remove(Pair pair);
    bool Contains(std::int32_t entity) const { return buckets_.contains(entity); }
    // Appends to the list.
    void CopyKeys(std::int32_t entity, std::vector<Pair>& destination, bool targetOnly) const;
    void Clear() { buckets_.clear(); }

private:
    bool Holds(Pair pair) const;
    void RemoveFrom(std::int32_t entity, Pair pair);

    std::unordered_map<std::int32_t, std::vector<Pair>> buckets_;
};

}  // namespace game
