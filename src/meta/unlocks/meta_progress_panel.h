#pragma once

#include <map>
#include <set>

#include "catalog/records/meta_progress_data.h"
#include "meta/page_turn.h"
#include "meta/unlocks/unlock_window.h"

namespace game {

// Sells the levels of the upgrades, a page for each subject, and switches owned upgrades on and off.
class MetaProgressPanel final : public UnlockWindow {
public:
    Ref<Label> selectedCaptionText, selectedEffectTitleText, selectedUpgradeDescriptionText, pageTitleText;
    Ref<Button> leftArrowButton, rightArrowButton;
    // Its first child is the model of all points.
    Ref<SceneObject> pageIndexGroup;
    Ref<Sprite> pagePointNormalSprite, pagePointSelectedSprite;
    // For a language without titles of its own. There are at least so many pages.
    std::vector<std::string> pageTitles{"地理学", "生物学", "军事学", "经济学", "材料学", "矿物学"};
    PageTurn pageTurn;

    // Pages count from 1.
    std::int32_t Page() const { return selectedTabIdx_; }
    void SelectTab(std::int32_t page, bool animate = false);
    // From the last page on to the first.
    void MovePage(std::int32_t direction);

    // A click on the chosen card makes no sound here.
    void ToggleData(const std::string& id);
    // Buys the next level, and switches the upgrade on.
    void UnlockSelected() override;
    void SetMetaProgressEnabled(const std::string& id, bool isEnabled);
    bool IsUnlocked(const std::string& id) const { return GetSavedLevel(id) > 0; }
    std::int32_t GetSavedLevel(const std::string& id) const;
    // After the discount.
    std::int32_t GetNextLevelCost(const MetaProgressDataSO* data) const;

    void OnEnable() override;
    void OnUpdate() override;

private:
    // The save's three lists. Weapon skills are in them too, and are kept as they are.
    struct Progress {
        std::map<std::string, std::int32_t> levels;
        std::set<std::string> disabledIds;

        MainProgressData ToPatch() const;
    };

    void Initialize() override;
    void LoadState() override;
    void RefreshCard(UnlockCard& card) override;
    void RefreshDetails() override;
    void OnCardClicked(const std::string& id) override { ToggleData(id); }

    const MetaProgressDataSO* FindData(std::string_view id) const;
    void BuildCards();
    void RefreshPageVisuals();
    void PlayPageTurn();
    void OnProgressCommitted();

    std::vector<Ref<MetaProgressDataSO>> allData_;
    Progress progress_;
    std::int32_t selectedTabIdx_ = 1, pageCount_ = 1;
};

}  // namespace game
