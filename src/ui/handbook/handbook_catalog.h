#pragma once

#include "core/vocabulary/item_kinds.h"
#include "core/vocabulary/item_tag.h"
#include "engine/base/ref.h"
#include "ui/handbook/handbook_packing.h"

#include <set>
#include <span>
#include <string>

namespace engine {
class Sprite;
}

namespace game {

class EnemyTagSO;
class EntityDataSO;
class SkillDataSO;
struct HandbookRecords;

enum class HandbookTabType : std::int32_t { Item, Loot, Enemy, EnemyTag, Obstacle };

// One entry of the handbook.
struct CanvasGridUnitData {
    std::string ID;
    HandbookShape Shape;
    Ref<engine::Sprite> Sprite;
    std::vector<EItemTag> Tags;
    // One of the two is set.
    Ref<EntityDataSO> DataSO;
    Ref<EnemyTagSO> EnemyTagDataSO;
    bool IsLocked = false;
    // One plate lies under it in place of its tiles.
    bool UseSingleScaledBackground = false;
    // Quarter turns of the picture.
    std::int32_t RotationTimes = 0;

    bool operator==(const CanvasGridUnitData&) const = default;
    // The first that is a tag at all.
    EItemTag GetSortTag() const;
    // An enemy, a trait or an obstacle.
    bool IsDiscovery() const;
};

struct HandbokFilter {
    // Empty lets all through; otherwise an entry's tags must all be among them.
    std::set<EItemTag> FilterTags;
    std::set<EItemRarity> FilterRarities{EItemRarity::Rank1, EItemRarity::Rank2, EItemRarity::Rank3,
                                         EItemRarity::Rank4, EItemRarity::Rank5, EItemRarity::Unique};
    bool FilterSellable = true, FilterCombItem = true, FilterSpawnItem = true;
    bool FilterActiveSkill = true, FilterPassiveSkill = true, FilterToken = true;

    bool PassTagFilter(std::span<const EItemTag> tags) const;
};

// What towers and genes have in common in the handbook.
struct HandbookItem {
    Ref<EntityDataSO> record;
    Ref<Sprite> sprite;
    GridCellsShape shape{};
    std::span<const EItemTag> tags;
    std::span<const std::string> combFormula;
    EItemRarity rarity{};
    EItemType type{};
    std::int32_t buyCost = 0, unlockCost = 0;

    // None for any other record.
    static std::optional<HandbookItem> Of(EntityDataSO* record);
    static std::optional<HandbookItem> Find(std::string_view id);
};

// What the handbook lists and what of it is locked, as things stand when it is made. The records must outlive
// it.
class HandbookCatalog {
public:
    using Ids = std::set<std::string, std::less<>>;
    struct Listing {
        std::vector<CanvasGridUnitData> entries;
        // Of the whole tab, whatever the filter.
        std::int32_t unlocked = 0, total = 0, recordCount = 0;
        // What isn't listed although one of its tags is chosen, because another isn't.
        std::int32_t hiddenForOtherTags = 0;
        // None for one that was never filled.
        std::optional<HandbookTabType> tab;

        bool operator==(const Listing&) const = default;
    };
    struct Recipe {
        // Two; some genes take three.
        std::vector<std::string> parts;
        std::string result;
    };

    // `onlyAvailable`: what this run can offer. With candidates, the items are those alone, and all unlocked.
    explicit HandbookCatalog(const HandbookRecords& records, bool onlyAvailable = false,
                             std::optional<Ids> candidates = std::nullopt);

    Listing List(HandbookTabType tab, const HandbokFilter& filter) const;
    bool IsItemUnlocked(std::string_view id) const;
    static bool IsLootUnlocked(const SkillDataSO& skill);
    double SnapshotMilliseconds() const { return snapshotMilliseconds_; }

    // Recipes with a hidden item are left out. The second answers one recipe for each result.
    static std::vector<Recipe> RecipesFor(std::string_view id);
    static std::vector<Recipe> RecipesWith(std::string_view id);

private:
    void PrepareTokenFilter();
    void RefreshGeneratedItemState();
    void CalculateEffectivelyLockedItems();
    bool IsItemDirectlyUnlocked(const HandbookItem& item) const;
    bool IsItemAvailableByToken(const HandbookItem& item) const;
    bool IsItemAvailableForRun(const HandbookItem& item) const;
    bool IsLootAvailableByToken(const SkillDataSO& skill) const;

    Listing LoadAllTowers(const HandbokFilter& filter) const;
    Listing LoadAllLoots(const HandbokFilter& filter) const;

    const HandbookRecords& records_;
    bool onlyAvailable_;
    double snapshotMilliseconds_ = 0;
    std::optional<Ids> candidates_;
    std::vector<HandbookItem> items_;
    Ids unlockedItemIds_, effectivelyLockedIds_, lockedGeneratedItemIds_, availableGeneratedItemIds_;
    // Each is there only in the kind of run that has it.
    std::optional<Ids> refreshNoConnectorItemIds_, refreshPureItemIds_;
    // Empty unless the list is of what this run can offer.
    Ids itemIdsOnSale_;
    std::optional<std::vector<EItemTag>> refreshTokenTags_;
};

}  // namespace game
