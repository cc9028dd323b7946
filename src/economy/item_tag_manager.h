#pragma once

#include "core/scene/singleton.h"
#include "core/vocabulary/item_kinds.h"
#include "core/vocabulary/item_tag.h"
#include "engine/base/ordered_set.h"

#include <span>
#include <string>
#include <vector>

namespace game {

class ItemTagHolder;

struct ItemTag {
    EItemRarity rarity = EItemRarity::Rank1;
    std::vector<EItemTag> tags;
};

// The rarity and tags of every tower and gene, and how often each tag occurs among the player's units.
class ItemTagManager : public Singleton<ItemTagManager> {
public:
    const OrderedMap<std::string, ItemTag>& TagsDic() const { return tags_; }
    const OrderedMap<EItemTag, OrderedSet<std::string>>& TagToIdsDic() const { return idsByTag_; }
    // A tag that no unit has is absent.
    const OrderedMap<EItemTag, std::int32_t>& PlayerTakenTagCountDic() const { return takenTagCounts_; }

    void Init();
    // The first registration of an id decides its rarity and tags.
    void RegisterTagData(const std::string& id, EItemRarity rarity, std::span<const EItemTag> tags);

    bool Register(ItemTagHolder* holder);
    void Unregister(ItemTagHolder* holder);

    void OnCreate() override;

private:
    void InitTagDic(const std::string& id, EItemRarity rarity, std::span<const EItemTag> tags);
    void InitTagToIdsDic(EItemTag tag, const std::string& id) { idsByTag_[tag].Add(id); }

    OrderedMap<std::string, ItemTag> tags_;
    OrderedMap<EItemTag, OrderedSet<std::string>> idsByTag_;
    // What was counted for each holder, by its instance id: the unit's own list may change meanwhile.
    OrderedMap<std::int32_t, std::vector<EItemTag>> registeredInstanceTags_;
    OrderedMap<EItemTag, std::int32_t> takenTagCounts_;
};

}  // namespace game
