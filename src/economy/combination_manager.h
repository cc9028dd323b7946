#pragma once

#include "combat/unit_state/service/unit_state_service.h"
#include "core/content/combinable_data.h"
#include "core/scene/singleton.h"
#include "core/vocabulary/item_tag.h"
#include "engine/base/event.h"
#include "engine/base/ordered_set.h"
#include "field/grid/product_place.h"

#include <span>

namespace game {

class CombinableUnit;
class CombinationDisplayer;
class CombinationPlaceGroup;
class GridUnit;
class StorageBoxItem;
class UnitPersistenceBinding;

// Knows the recipes and makes one unit of two, on the field or in the storage box. A recipe's first
// ingredient is its main one; recipes that this class hands out live as long as it does.
class CombinationManager : public Singleton<CombinationManager> {
public:
    using IdSet = OrderedSet<std::string>;
    using Units = std::vector<CombinableUnit*>;

    // Nobody raises it: a finished combination is told through the event bus and the achievements.
    static Event<const std::string&> OnCombinationComplete;

    Ref<SceneObject> placeGroupTemplate;
    // False while a unit is dragged, and outside the shop.
    bool CanShowHoverTip = true;
    std::vector<Ref<CombinableUnit>> PlayerTakenUnits;

    // ---- recipes
    const std::vector<CombinableData>& CombinableDatas() const { return recipes_; }
    // Builds all indexes anew.
    void LoadRecipes(std::vector<CombinableData> recipes);
    bool CheckCanCombine(CombinableUnit* main, CombinableUnit* sub) const;
    bool CheckUnitIsMain(std::string_view id) const;
    // Null for an id that is in no unlocked recipe.
    const IdSet* GetCombinableIds(std::string_view id) const { return partners_.Find(id); }
    // Recipes with more ingredients come first.
    const OrderedSet<std::int32_t>* GetCombinableDataIndexs(std::string_view id) const {
        return recipeIndexes_.Find(id);
    }
    static bool IsFormulaExactMatch(const CombinableData* recipe, std::span<const std::string> ids);
    // The unlocked one of just these two, or null.
    const CombinableData* FindRecipe(const std::string& first, const std::string& second) const;
    // The recipes of two ingredients that make or use the item, locked or not.
    std::vector<const CombinableData*> GetRelatedRecipes(std::string_view itemId) const;
    bool HasRelatedRecipe(std::string_view itemId) const { return binaryRelatedRecipes_.Contains(itemId); }
    std::int32_t GetCanCombineCountWithPlayerTaken(std::string_view id) const;
    static bool CanRecipeCombineWithUnits(const CombinableData* recipe,
                                          std::span<CombinableUnit* const> units);

    // ---- locks: what can be made from a locked item is locked too
    void RefreshUnlockedItems();
    bool IsItemUnlocked(std::string_view id) const;
    bool IsItemDirectlyUnlocked(std::string_view id) const;
    // What the shop sells with the run's tokens, and all that can be made of it.
    bool IsItemAvailableByTokenForDisplay(std::string_view id) const;
    bool IsRecipeFullyAvailableForDisplay(const CombinableData* recipe) const;

    // ---- on the field. `subs` are the units under the dropped one, which have given up their tiles. Without
    // a place the product comes to where the main ingredient is.
    void Combine(CombinableUnit* main, std::span<CombinableUnit* const> subs,
                 const std::optional<ProductPlace>& place = {});
    // Listeners of deaths ask this, to tell an ingredient from a loss.
    static bool IsUnitBeingConsumedInCombination(const SceneObject* object);
    static void MarkUnitAsCombinationConsumed(const SceneObject* object);
    static void UnmarkUnitAsCombinationConsumed(const SceneObject* object);
    // Throws when the ingredient has none.
    static UnitPersistenceBinding* GetCombinationPersistence(const Component* ingredient);
    static void ApplyCombinationLineage(UnitPersistenceBinding& binding, const UnitLineagePtr& lineage);

    // ---- in the storage box, where only recipes of two ingredients count
    const CombinableData* GetStorageBoxCombinationData(GridUnit* source, StorageBoxItem* target) const;
    bool CanCombineWithStorageBoxItem(GridUnit* source, StorageBoxItem* target) const;
    bool CanCombineStorageBoxItems(StorageBoxItem* main, StorageBoxItem* sub) const;
    bool TryCombineStorageBoxItems(StorageBoxItem* main, StorageBoxItem* sub);
    bool TryCombineExternalItemWithStorageBox(GridUnit* source, StorageBoxItem* target);

    // ---- marks and lines
    void CheckCombinationWhenSpawn(CombinableUnit* unit);
    void CheckCombinationWhenDestroy(CombinableUnit* unit);
    void CheckCombinationWhenChanged();
    void ClearCombinationWhenChanged();
    static void SetCombinationWhenChanged(CombinableUnit* main, CombinableUnit* sub);
    void CheckCombinationWhenHover(CombinableUnit* unit);
    void SetCombinationWhenHover(CombinableUnit* main, CombinableUnit* sub);
    bool CheckCanShowHoverWhenNear(CombinableUnit* main, CombinableUnit* sub) const;
    void ClearCombinationWhenHover();
    void ClearCombinationWhenHover(CombinableUnit* unit);
    void ClearCombinationWhenHover(CombinableUnit* first, CombinableUnit* second);
    void ReplaceHoverTarget(CombinableUnit* oldUnit, CombinableUnit* newUnit);

    // ---- place groups: neighbours that combine by themselves once a recipe is complete. Play starts none.
    void CheckCombinationWhenPlace(CombinableUnit* unit);
    Routine CheckAllMainUnitCombinationsCor();
    void ClearCombinationWhenPlace(CombinableUnit* unit);
    void RemoveCombinationGroup(CombinationPlaceGroup* group);
    CombinationPlaceGroup* GetCombinationGroupWithUnit(const CombinableUnit* unit) const;
    std::vector<CombinationPlaceGroup*> GetCombinationGroupsWithUnit(const CombinableUnit* unit) const;

    void PrintDic() const;
    void DebugCombinableIdDict(const std::string& key) const;

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override { subscriptions_.Clear(); }

private:
    void InitDic();
    void InitBinaryRelatedRecipeIndex();
    void CalculateEffectivelyLockedItems();
    void RecursivelyLockDependents(const std::string& lockedId);
    void CollectItemsOfTokens(std::span<const EItemTag> tokens) const;
    bool HaveRecipe(const CombinableUnit& main, const CombinableUnit& sub) const;
    bool ArePartners(std::string_view id, std::string_view other) const;
    bool IsCombinationTargetUnlocked(const std::string& first, const std::string& second) const;

    const CombinableData* FindRecipeWithMain(const std::string& mainId, const std::string& subId) const;
    bool ExecuteCombination(CombinableUnit* main, CombinableUnit* sub, const Units& remaining,
                            const std::optional<ProductPlace>& place);
    StorageBoxItem* PrepareStorageCombinationResult(GridUnit& main, StorageBoxItem& sub,
                                                    const CombinableData& recipe);
    void CompleteStorageCombination(StorageBoxItem& main, StorageBoxItem& sub, StorageBoxItem& result,
                                    const std::string& resultId,
                                    UnitStateService::TransitionScope& transition);
    void AnnounceCombination(CombatCleanupBatch& batch, const std::string& resultId);

    void CheckCombinationWhenPlaceAndIsMain(CombinableUnit& unit);
    Units GetNeighbors(CombinableUnit& unit) const;
    void SetCombinationWhenPlace(const CombinableData& recipe, const Units& units);

    std::vector<CombinableData> recipes_;
    OrderedMap<std::string, IdSet> partners_;
    OrderedMap<std::string, OrderedSet<std::int32_t>> recipeIndexes_, binaryRelatedRecipes_;
    IdSet unlockedItemIds_, effectivelyLockedIds_;
    // Collected when they are asked for and the tokens have changed.
    mutable IdSet itemIdsOfTokens_;
    mutable std::vector<EItemTag> tokensOfItems_;

    std::vector<Ref<CombinableUnit>> allUnits_;
    std::vector<Ref<CombinationPlaceGroup>> combinationGroups_;
    Ref<CombinationDisplayer> displayer_;
    SubscriptionBag subscriptions_;
};

}  // namespace game
