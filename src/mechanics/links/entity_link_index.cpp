/*
 * Files each pair under its source and under its target, so that one lookup by entity finds the
 * pairs touching it. Add and Remove change both buckets together, and a pair from an entity to
 * itself is stored once.
 */
#include "mechanics/links/entity_link_index.h"

#include "engine/base/error.h"

#include <algorithm>

namespace game {

bool EntityLinkIndex::Holds(Pair pair) const {
    const auto bucket = buckets_.find(pair.source);
    return bucket != buckets_.end() && std::ranges::count(bucket->second, pair) > 0;
}

void EntityLinkIndex::Add(Pair pair) {
    if (Holds(pair)) engine::ThrowArgument("The pair is already in the index.", "pair");
    buckets_[pair.source].push_back(pair);
    if (pair.target != pair.source) buckets_[pair.target].push_back(pair);
}

void EntityLinkIndex::Remove(Pair pair) {
    if (!Holds(pair)) throw engine::Error(engine::ErrorKind::KeyNotFound, "The pair is not in the index.");
    RemoveFrom(pair.source, pair);
    if (pair.target != pair.source) RemoveFrom(pair.target, pair);
}

// The pair must be in this bucket, because the result of the search is written through untested.
// Taking b out of a, b, c, d leaves a, d, c.
void EntityLinkIndex::RemoveFrom(std::int32_t entity, Pair pair) {
    std::vector<Pair>& pairs = buckets_.at(entity);
    *std::ranges::find(pairs, pair) = pairs.back();
    pairs.pop_back();
    // An empty bucket must go, since Contains asks only whether the entity has one.
    if (pairs.empty()) buckets_.erase(entity);
}

void EntityLinkIndex::CopyKeys(std::int32_t entity, std::vector<Pair>& destination, bool targetOnly) const {
    const auto bucket = buckets_.find(entity);
    if (bucket == buckets_.end()) return;
    for (const Pair pair : bucket->second)
        if (!targetOnly || pair.target == entity) destination.push_back(pair);
}

}  // namespace game
