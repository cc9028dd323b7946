#pragma once

#include <map>
#include <set>

#include "core/vocabulary/item_tag.h"
#include "meta/unlocks/unlock_window.h"

namespace game {

// The picture of a tower or gene, which shows its tooltip under the pointer.
class UnlockItemPicture : public Component, public PointerEnterHandler, public PointerExitHandler {
public:
    // In canvas units. A large item gets smaller cells, so that it fits.
    float cellSize = 63;
    Vector2 maximumSize{252, 126};

    // An unknown id empties it.
    void Show(const std::string& id);
    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;

private:
    std::string id_;
};

// Sells the towers and genes that runs may not use yet, and shows the recipes that each takes part in.
class UnlockerItemList final : public UnlockWindow {
public:
    // True while a list is shown.
    static Event<bool> OnArchiveStateChanged;

    Ref<Label> unlockedText;
    Ref<MetaProgressEnableSwitch> onlyLockedSwitch;
    Ref<SceneObject> tagFilterRoot, tagButtonTemplate;
    Ref<ScrollView> CombList;
    Ref<SceneObject> combTemplate, combTitleTemplate;

    static IdList LoadUnlockedItems();
    bool IsItemUnlocked(const std::string& id) const { return unlockedIds_.contains(id); }
    void UnlockSelected() override { UnlockItem(); }
    void UnlockItem();

    void SetOnlyLocked(bool showsOnlyLocked);
    // An item is shown when it has any of the chosen tags, or when none is chosen.
    void ToggleTagFilter(EItemTag tag);
    // What the item helps to make, each result once.
    static std::vector<std::string> GetCombTargets(const std::string& id);

    void OnEnable() override;
    void OnDisable() override;

private:
    struct Item {
        std::string id, name;
        std::vector<EItemTag> tags;
        std::int32_t unlockCost = 0;
    };

    void Initialize() override;
    void LoadState() override;
    void RefreshCard(UnlockCard& card) override;
    void RefreshDetails() override;

    const Item* FindItem(std::string_view id) const;
    void BuildTagFilter();
    void ApplyFilters();
    bool MatchesSelectedTags(const Item& item) const;
    void UpdateCombFormula(const std::string& id);
    void CreateCombFormulaTitleLabel(const char* key);
    void CreateCombFormulaItem(const std::string& first, const std::string& second,
                               const std::string& target);

    std::vector<Item> items_;
    std::set<std::string> unlockedIds_;
    std::set<EItemTag> selectedTags_;
    std::map<EItemTag, Ref<SceneObject>> tagFilterButtons_;
    std::vector<Ref<SceneObject>> combFormulas_;
    // Whose recipes are shown.
    std::string combFormulaId_;
    bool showOnlyLocked_ = false;
};

}  // namespace game
