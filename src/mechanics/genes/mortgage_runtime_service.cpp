/*
 * Keeps the links between contracts and pledged units, and mirrors them as one source of virtual
 * coins for each unit. A change of the links only marks the units it concerns; a single loop then
 * compares each marked unit with what was booked for it and registers, revalues or withdraws it.
 * During an update new links gather in a second list that replaces the live one as a whole at the
 * commit, so a cancelled update leaves the booked coins alone.
 */
#include "mechanics/genes/mortgage_runtime_service.h"

#include "economy/virtual_coin_manager.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/error.h"
#include "engine/base/scope_exit.h"

namespace game {

// With the default table Rank3 is worth 40, Unique shares the 120 of Rank5, and any rank not named
// here gets 10.
std::int32_t MortgageCoinRules::Resolve(EItemRarity rank, const Table& table) {
    switch (rank) {
        case EItemRarity::Rank2: return table[1];
        case EItemRarity::Rank3: return table[2];
        case EItemRarity::Rank4: return table[3];
        case EItemRarity::Rank5:
        case EItemRarity::Unique: return table[4];
        default: return table[0];
    }
}

void MortgageRuntimeService::BeginTopologyUpdate() {
    if (disposed_) return;
    // A second start would wipe the links gathered so far, so it throws.
    if (rebuilding_) ThrowInvalidOperation("抵押拓扑不能嵌套提交。");
    pendingLinks_.clear();
    rebuilding_ = true;
}

void MortgageRuntimeService::SetLink(std::int32_t sourceId, std::int32_t targetId, std::int32_t coins) {
    if (disposed_) return;
    std::vector<Relation>& relations = rebuilding_ ? pendingLinks_ : links_;
    const auto known = std::ranges::find_if(relations, [&](const Relation& relation) {
        return relation.source == sourceId && relation.target == targetId;
    });
    if (known != relations.end())
        known->coins = coins;
    else
        relations.push_back({sourceId, targetId, coins});
    if (rebuilding_) return;
    MarkDirty(targetId);
    SynchronizeCoins();
}

void MortgageRuntimeService::CommitTopologyUpdate() {
    if (!std::exchange(rebuilding_, false)) return;
    // Units from both lists are marked: the old ones may have lost their contract, the new ones
    // may have gained one. A unit whose amount stays the same causes no change.
    for (const Relation& relation : links_) MarkDirty(relation.target);
    for (const Relation& relation : pendingLinks_) MarkDirty(relation.target);
    links_.swap(pendingLinks_);
    pendingLinks_.clear();
    SynchronizeCoins();
}

void MortgageRuntimeService::CancelTopologyUpdate() {
    rebuilding_ = false;
    pendingLinks_.clear();
}

void MortgageRuntimeService::Remove(std::int32_t objectId) {
    if (!Contains(objectId)) return;
    const auto touches = [&](const Relation& relation) { return relation.Touches(objectId); };
    // Marking has to come before the erasing, after which the targets of a removed contract
    // couldn't be found.
    for (const Relation& relation : links_)
        if (touches(relation)) MarkDirty(relation.target);
    std::erase_if(links_, touches);
    std::erase_if(pendingLinks_, touches);
    SynchronizeCoins();
}

bool MortgageRuntimeService::Contains(std::int32_t objectId) const {
    const auto touches = [&](const Relation& relation) { return relation.Touches(objectId); };
    return std::ranges::any_of(links_, touches) || std::ranges::any_of(pendingLinks_, touches);
}

void MortgageRuntimeService::MarkDirty(std::int32_t target) {
    if (std::ranges::count(dirtyTargetQueue_, target) == 0) dirtyTargetQueue_.push_back(target);
}

// A listener of the coins may come back here: it then leaves its work to the loop that runs.
void MortgageRuntimeService::SynchronizeCoins() {
    if (std::exchange(synchronizing_, true)) return;
    const ScopeExit done([this] { synchronizing_ = false; });
    while (!dirtyTargetQueue_.empty()) {
        const std::int32_t target = dirtyTargetQueue_.front();
        // Taken off the queue before the work starts, so that a listener can mark the same unit
        // again; MarkDirty would ignore it if it were still queued.
        dirtyTargetQueue_.pop_front();
        SynchronizeTarget(target);
    }
}

void MortgageRuntimeService::SynchronizeTarget(std::int32_t target) {
    // With contracts for 20 and then 40 on one unit, 20 is paid; once the first is gone, the
    // search finds the 40.
    const auto first = std::ranges::find(links_, target, &Relation::target);
    Entry* entry = entries_.Find(target);
    if (first == links_.end()) {
        // Read before the removal, which ends the entry that the pointer refers to.
        const bool wasOwned = entry && entry->Owned;
        entries_.Remove(target);
        if (wasOwned) VirtualCoinManager::Unregister(target);
    } else if (!entry) {
        // Booked before the listeners hear of it, so that a disposal among them withdraws it.
        entries_.InsertOrAssign(target, Entry{first->coins, !VirtualCoinManager::Contains(target)});
        VirtualCoinManager::Register(target, first->coins);
    } else if (std::exchange(entry->Coins, first->coins) != first->coins && entry->Owned) {
        VirtualCoinManager::SetSourceValue(target, first->coins);
    }
}

void MortgageRuntimeService::Dispose() {
    // Set first, so that a listener called during the withdrawal can't add links again.
    disposed_ = true;
    CancelTopologyUpdate();
    links_.clear();
    dirtyTargetQueue_.clear();
    CombatCleanupBatch batch;
    for (const auto& entry : std::exchange(entries_, {}))
        if (entry.second.Owned) batch.Run([&] { VirtualCoinManager::Unregister(entry.first); });
    batch.ThrowIfFailed();
}

}  // namespace game
