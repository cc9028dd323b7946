#pragma once

#include "core/vocabulary/item_tag.h"
#include "meta/unlocks/unlock_card.h"

namespace game {

class EntityDataSO;

// A tower or gene on sale: its picture on the cells that it takes. The card on the same object has the lock,
// the price and the highlight.
class UnlockerItem : public Component {
public:
    // In canvas units. A large item gets smaller cells, so that it fits.
    float cellSize = 63;
    Vector2 maximumSize{252, 126};
    // The cells are made from the template, under `itemBackground`.
    Ref<SceneObject> gridTilePrefab, itemBackground;

    std::string ID, Name;
    std::int32_t UnlockCost = 0;
    std::vector<EItemTag> Tags;

    // The record is a tower's or a gene's.
    void Initialize(const EntityDataSO& record);
    UnlockCard& Card() const { return Get<UnlockCard>(); }
    std::string DisplayName() const;
    bool IsUnlocked() const { return isUnlocked_; }
    // While the card plays its unlocking, the look follows at the end of that.
    void SetUnlockedState(bool isUnlocked);

private:
    void LayOutFootprint(std::int32_t columns, std::int32_t rows, float size) const;

    bool isUnlocked_ = false;
};

class ItemUnlocker_OnlyLockedSwitch : public OnlyLockedSwitch {};

}  // namespace game
