#pragma once

#include "core/prelude.h"
#include "core/vocabulary/item_tag.h"
#include "core/vocabulary/spawn_distribution.h"
#include "engine/base/event.h"
#include "engine/base/ordered_set.h"
#include "engine/scene/component.h"

#include <functional>
#include <span>
#include <string>
#include <vector>

namespace game {

class ShopItem;
struct ItemTag;

// Decides what the shop may offer, picks offers by weight and makes their objects. It also keeps the tokens,
// whose tags say which items are on sale at all. Queries for one id give an empty text when there is none.
class ShopItemPool : public Component {
public:
    using IdSet = OrderedSet<std::string>;
    using IdRule = std::function<bool(const std::string&)>;

    static Event<> TokenStateChanged;

    Ref<SceneObject> shopItemPrefab;
    // 0 weighs by the tags that the player owns alone, 1 by the recipes that an item would complete.
    float tagFactor = 0.5f;
    float baseTagWeight = 1, maxTagWeight = 10, tagWeightscalingFactor = 2;
    float baseCombinationWeight = 1, maxCombinationWeight = 10, combinationWeightscalingFactor = 2;
    // For each copy of an item that is on offer already.
    float sameItemWeightFactor = 0.5f;
    // For rounds that name no weights of their own.
    std::vector<ItemRarityToWeight> itemRarityToWeights;
    // Scene files set these two; in play they change through the token operations, which tell the listeners.
    bool tokenSystemEnabled = true;
    std::vector<EItemTag> tokenList{EItemTag::Normal};

    // The pool of the running scene, or null.
    static ShopItemPool* TryFind();

    // ---- offers; null when there is nothing to offer
    // An id asked for by name need only pass the runtime filters.
    ShopItem* SpawnShopItem(const std::string& id);
    ShopItem* SpawnRandomItemWithWeights(const IdSet& candidates);
    ShopItem* SpawnRandomShopItem();
    ShopItem* SpawnRandomShopItemExcluding(const IdSet& excluded);
    ShopItem* SpawnRandomTower();
    std::vector<ItemRarityToWeight> GetCurrentWaveRarityWeights() const;
    // One for each candidate, in their order.
    std::vector<float> GetOfferWeights(const IdSet& candidates) const;

    // ---- candidates
    IdSet GetAllSellableIDs() const;
    IdSet GetAllSellableTowerIDs() const;
    IdSet GetAllSellableGeneIDs() const;
    // Whether it may be on offer to who owns the tokens of these families.
    bool Sells(const std::string& id, std::span<const EItemTag> families) const;
    bool IsUnsellableByCurrentRules(const std::string& id) const;
    bool PassesRuntimeItemFilters(const std::string& id) const;
    bool IsRuntimeUnsellableAllowed(const std::string& id) const;
    bool IsItemUnlocked(const std::string& id) const;
    bool ShouldIgnoreTokenRule() const { return !runtimeIgnoreTokenRuleSources_.empty(); }
    void AddUnsellableID(const std::string& id) { unsellableIds_.Add(id); }
    void RefreshUnlockedItems();

    // ---- rules of game modes; a source is known by its address alone
    void RegisterRuntimeItemFilter(const void* source, IdRule filter);
    void UnregisterRuntimeItemFilter(const void* source) { runtimeItemFilters_.Remove(source); }
    void RegisterRuntimeUnsellableAllowance(const void* source, IdRule allowance);
    void UnregisterRuntimeUnsellableAllowance(const void* source) {
        runtimeUnsellableAllowances_.Remove(source);
    }
    void RegisterRuntimeIgnoreTokenRule(const void* source);
    void UnregisterRuntimeIgnoreTokenRule(const void* source) {
        runtimeIgnoreTokenRuleSources_.Remove(source);
    }
    void ClearRuntimeRules();

    // ---- tokens; true when something changed
    bool AddTokenTags(std::span<const EItemTag> tags);
    bool ResetTokenTagsToDefault();
    bool SetTokenSystemEnabled(bool enabled);
    bool RestoreTokenState(bool enabled, std::span<const EItemTag> tags);
    std::int32_t TokenStateVersion() const { return tokenStateVersion_; }

    // ---- rewards, picked evenly
    std::string GetRandomSellableGeneIDByCurrentRules();
    std::string GetRandomSellableItemIDByExactRarity(EItemRarity rarity);
    std::string GetRandomLockedSafeRewardID();
    // These two don't ask for tokens.
    std::string GetRandomTowerID() const;
    std::string GetRandomGeneID() const;
    static std::vector<std::string> GetSellableIDsByExactRarity(const IdSet& ids, EItemRarity rarity);
    static std::string GetRandomIDFromCandidates(std::span<const std::string> candidates);
    static std::string GetRandomIDBalancedByCategory(std::span<const std::string> towers,
                                                     std::span<const std::string> genes);

    static bool IsTowerId(std::string_view id) { return id.starts_with('T') || id.starts_with('1'); }
    static bool IsGeneId(std::string_view id) { return id.starts_with('P') || id.starts_with('3'); }
    static const ItemTag* TryGetItemTag(std::string_view id);
    static bool HasItemTagData(std::string_view id) { return TryGetItemTag(id) != nullptr; }

    void OnCreate() override;
    void OnDestroy() override;

private:
    bool AppliesTokenRule() const { return tokenSystemEnabled && !ShouldIgnoreTokenRule(); }
    bool IsSellable(const std::string& id) const;
    IdSet KeepSellable(std::span<const std::string> ids) const;
    float GetRawWeight(const std::string& id) const;
    void NotifyTokenStateChanged();

    OrderedMap<const void*, IdRule> runtimeItemFilters_, runtimeUnsellableAllowances_;
    OrderedSet<const void*> runtimeIgnoreTokenRuleSources_;
    // What the records keep from sale, and what was banned since. It only grows.
    IdSet unsellableIds_;
    IdSet unlockedItemIds_;
    std::int32_t tokenStateVersion_ = 0;
};

}  // namespace game
