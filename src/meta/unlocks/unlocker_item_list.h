#pragma once

#include <map>
#include <set>

#include "core/vocabulary/item_tag.h"
#include "meta/unlocks/unlock_window.h"

namespace game {

class CanvasCombUnitMouseHandler;
class UnlockerItem;

// Sells the towers and genes that runs may not use yet, and shows the recipes that each takes part in.
class UnlockerItemList final : public UnlockWindow {
public:
    // True while a list is shown.
    static Event<bool> OnArchiveStateChanged;

    Ref<Label> unlockedText;
    // The large picture of the chosen item.
    Ref<CanvasCombUnitMouseHandler> hlImage;
    // It has the children "TagButtons_Row1" and "TagButtons_Row2".
    Ref<SceneObject> tagFilterRoot;
    Ref<SceneObject> tagButtonTemplate;
    Ref<ScrollView> CombList;
    Ref<SceneObject> combPrefab, combOfThreePrefab, combTitleTemplate, tokenNoteTemplate;

    static IdList LoadUnlockedItems();
    bool IsItemUnlocked(const std::string& id) const { return unlockedIds_.contains(id); }
    void UnlockSelected() override { UnlockItem(); }
    void UnlockItem();

    // An item is shown when it has any of the chosen tags, or when none is chosen.
    void ToggleTagFilter(EItemTag tag);

    void OnEnable() override;
    void OnDisable() override;

private:
    void Initialize() override;
    void LoadState() override;
    void RefreshCard(UnlockCard& card) override;
    void RefreshDetails() override;

    const UnlockerItem* SelectedItem() const;
    void UpdateUnlocked() const;
    void RefreshSelectedUnlockButton(const UnlockerItem* item) const;

    void BuildTagFilter();
    void CreateTagFilterRowButtons(std::string_view rowName, const std::vector<EItemTag>& tags);
    void CreateTagFilterButton(SceneObject& row, EItemTag tag);
    void RefreshTagFilterVisuals() const;
    bool MatchesSelectedTags(const UnlockerItem& item) const;

    void UpdateCombFormula(const std::string& id);
    void TellMissingToken(const std::vector<EItemTag>& families);
    void DestroyCombFormulas();
    void ClearCombFormula();
    void CreateCombFormulaTitleLabel(const char* key);
    void CreateCombFormulaItem(std::span<const std::string> sources, const std::string& target);

    std::set<std::string> unlockedIds_;
    std::set<EItemTag> selectedTags_;
    std::map<EItemTag, Ref<SceneObject>> tagFilterButtons_;
    std::vector<Ref<SceneObject>> combFormulas_;
    // Whose picture and recipes are shown.
    std::optional<std::string> shownId_;
};

}  // namespace game
