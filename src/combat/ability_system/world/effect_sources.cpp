/*
 * Keeps, for each source, a list of owners with a count of how many dependencies each has on it.
 * Tracking adds an owner or raises its count; untracking lowers the count, then drops the owner
 * and finally the source as they reach zero. Dropped map entries are set aside and given a new key
 * later, which saves allocating both the entry and its list.
 */
#include "combat/ability_system/world/effect_sources.h"

#include <algorithm>

namespace game {
namespace {

constexpr std::size_t kMostSpareEntries = 256;
constexpr std::size_t kFirstOwnerCapacity = 4;

}  // namespace

EffectSourceTable::EffectSourceTable(std::int32_t initialCapacity) {
    ownersBySource_.reserve(static_cast<std::size_t>(initialCapacity));
    // Reserved up to the cap, so setting an entry aside never makes this vector grow.
    spareEntries_.reserve(kMostSpareEntries);
}

void EffectSourceTable::Track(EntityHandle source, EntityHandle owner) {
    if (!source.IsValid() || !owner.IsValid()) return;
    auto found = ownersBySource_.find(source);
    if (found == ownersBySource_.end()) {
        if (spareEntries_.empty()) {
            found = ownersBySource_.try_emplace(source).first;
            found->second.reserve(kFirstOwnerCapacity);
        } else {
            auto entry = std::move(spareEntries_.back());
            spareEntries_.pop_back();
            // A key can only be changed while its entry is outside the table; inserting it then
            // files it under the new hash. Its owner list is empty but still has its storage.
            entry.key() = source;
            found = ownersBySource_.insert(std::move(entry)).position;
        }
    }
    auto& owners = found->second;
    const auto known =
        std::find_if(owners.begin(), owners.end(), [&](const auto& o) { return o.owner == owner; });
    if (known == owners.end())
        owners.push_back({owner, 1});
    else
        ++known->count;
}

bool EffectSourceTable::Untrack(EntityHandle source, EntityHandle owner) {
    const auto found = ownersBySource_.find(source);
    if (found == ownersBySource_.end()) return false;
    auto& owners = found->second;
    const auto known =
        std::find_if(owners.begin(), owners.end(), [&](const auto& o) { return o.owner == owner; });
    // With a count of 2, the first call leaves 1 and stops here; the second reaches 0 and goes on
    // to remove the owner.
    if (known == owners.end() || --known->count > 0) return false;
    // Erasing in place, not swapping with the last, keeps the order that CopyOwners promises.
    owners.erase(known);
    if (!owners.empty()) return false;
    auto entry = ownersBySource_.extract(found);
    if (spareEntries_.size() < kMostSpareEntries) spareEntries_.push_back(std::move(entry));
    return true;
}

void EffectSourceTable::CopyOwners(EntityHandle source, std::vector<EntityHandle>& owners) const {
    const auto found = ownersBySource_.find(source);
    if (found == ownersBySource_.end()) return;
    for (const OwnerCount& entry : found->second) owners.push_back(entry.owner);
}

std::int32_t EffectSourceTable::DependencyCount() const {
    std::int32_t total = 0;
    for (const auto& [source, owners] : ownersBySource_)
        for (const OwnerCount& entry : owners) total += entry.count;
    return total;
}

void EffectSourceTable::Clear() {
    ownersBySource_.clear();
    spareEntries_.clear();
}

}  // namespace game
