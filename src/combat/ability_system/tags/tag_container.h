#pragma once

#include "combat/ability_system/values/handles.h"
#include "engine/base/event.h"

#include <span>
#include <vector>

namespace game {

class GameplayTagCatalog;
class IGameplayCallbackWorld;

// How often exactly this tag was added, before and after one addition or removal.
struct GameplayTagChange {
    GameplayTagId tag;
    std::int32_t previousCount = 0;
    std::int32_t currentCount = 0;
};

// The tags that somebody carries, counted: each addition needs its own removal.
class GameplayTagContainer {
public:
    // The catalog must be sealed and outlive this.
    explicit GameplayTagContainer(const GameplayTagCatalog& catalog,
                                  IGameplayCallbackWorld* callbackWorld = nullptr);

    // Raised at once, one for each addition and removal, as a world operation of its own.
    engine::Event<const GameplayTagChange&> changed;
    void ClearChangedHandlers() { changed.Clear(); }

    std::int32_t ExplicitTagCount() const { return explicitTagCount_; }
    // True for the parents of what was added, too.
    bool HasTag(GameplayTagId tag) const {
        return tag.value > 0 && static_cast<std::size_t>(tag.value) < counts_.size() &&
               counts_[static_cast<std::size_t>(tag.value)].matching > 0;
    }
    void AddTag(GameplayTagId tag);
    // False when it was never added.
    bool RemoveTag(GameplayTagId tag);
    // Whether one of the tags or of their parents was added here: immunity to "State.Debuff" covers
    // "State.Debuff.Frozen".
    bool CoversAny(std::span<const GameplayTagId> tags) const;
    // Takes everything away without a word.
    void Clear();

    struct DebugCounts {
        std::int32_t explicitCount = 0;
        std::int32_t matchingCount = 0;
    };
    DebugCounts ReadDebugCounts(GameplayTagId tag) const;

private:
    struct Counts {
        std::int32_t matching = 0;  // this tag and all below it
        std::int32_t exact = 0;
    };
    void ChangeCount(GameplayTagId tag, std::int32_t step);

    const GameplayTagCatalog* catalog_;
    IGameplayCallbackWorld* callbackWorld_;
    std::vector<Counts> counts_;
    std::int32_t explicitTagCount_ = 0;
};

}  // namespace game
