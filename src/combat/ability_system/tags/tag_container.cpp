/*
 * Keeps two numbers for each tag id: how often exactly that tag was added, and how often it or a
 * tag below it was. AddTag and RemoveTag both go through ChangeCount, which walks the tag's
 * lineage, updates the counts and then tells the listeners. HasTag reads the matching number;
 * CoversAny reads the exact one.
 */
#include "combat/ability_system/tags/tag_container.h"

#include "combat/ability_system/callback_world.h"
#include "combat/ability_system/tags/tag_catalog.h"
#include "engine/base/error.h"

#include <algorithm>

namespace game {

GameplayTagContainer::GameplayTagContainer(const GameplayTagCatalog& catalog,
                                           IGameplayCallbackWorld* callbackWorld)
    : catalog_(&catalog), callbackWorld_(callbackWorld) {
    if (!catalog.IsSealed()) engine::ThrowInvalidOperation("必须先封存 GameplayTagCatalog。");
    // Ids start at 1 and serve as indices, so three tags need four slots and slot 0 stays unused.
    counts_.resize(static_cast<std::size_t>(catalog.Count()) + 1);
}

void GameplayTagContainer::AddTag(GameplayTagId tag) {
    ChangeCount(tag, 1);
}

bool GameplayTagContainer::RemoveTag(GameplayTagId tag) {
    // An id out of range reads as zero here, so it returns false before GetLineage sees it.
    if (ReadDebugCounts(tag).explicitCount == 0) return false;
    ChangeCount(tag, -1);
    return true;
}

void GameplayTagContainer::ChangeCount(GameplayTagId tag, std::int32_t step) {
    for (const GameplayTagId id : catalog_->GetLineage(tag))
        counts_[static_cast<std::size_t>(id.value)].matching += step;
    std::int32_t& exact = counts_[static_cast<std::size_t>(tag.value)].exact;
    const GameplayTagChange change{tag, exact, exact + step};
    exact += step;
    explicitTagCount_ += step;
    // Comes last, so a listener sees finished counts, and one that throws doesn't undo them.
    if (changed.HasListeners()) RunOperation(callbackWorld_, [&] { changed.Raise(change); });
}

bool GameplayTagContainer::CoversAny(std::span<const GameplayTagId> tags) const {
    return std::any_of(tags.begin(), tags.end(), [&](GameplayTagId tag) {
        const auto lineage = catalog_->GetLineage(tag);
        return std::any_of(lineage.begin(), lineage.end(), [&](GameplayTagId id) {
            // Matching would be too wide: an added "State.Debuff.Frozen" also raises "State",
            // which would then cover its other children.
            return counts_[static_cast<std::size_t>(id.value)].exact > 0;
        });
    });
}

void GameplayTagContainer::Clear() {
    std::fill(counts_.begin(), counts_.end(), Counts{});
    explicitTagCount_ = 0;
}

GameplayTagContainer::DebugCounts GameplayTagContainer::ReadDebugCounts(GameplayTagId tag) const {
    if (tag.value < 1 || static_cast<std::size_t>(tag.value) >= counts_.size()) return {};
    const Counts& counts = counts_[static_cast<std::size_t>(tag.value)];
    return {counts.exact, counts.matching};
}

}  // namespace game
