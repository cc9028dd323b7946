#pragma once

#include <array>
#include <vector>

#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "meta/modal_window.h"
#include "meta/page_turn.h"
#include "meta/skin_selection_catalog.h"

namespace game {

// The skin on the wardrobe's stage: its picture on its cells, and its lock and price while it isn't owned.
class SkinSelectionEntry : public Component {
public:
    Ref<Image> iconImage;
    // Its children are the cells.
    Ref<SceneObject> gridCells;
    Ref<SceneObject> lockObject, priceTag;
    // It rests in the middle of a mask, out of which it slides.
    Ref<SceneObject> warningLine;
    Ref<Label> priceText;

    void Initialize(const SkinDefinition& skin);
    void PlayUnlockAnimation();

private:
    void SetGridVisualSize(const SkinDefinition& skin) const;
    void HideLockVisuals() const;
};

// The wardrobe: one skin a page, for the princess or the dragon. The owned skin that was looked at last is
// put on when it closes.
class SkinSelectionPanel final : public ModalWindow {
public:
    Ref<SkinSelectionEntry> entry;
    PageTurn pageTurn;
    Ref<Button> princessTab, dragonTab, previousPageButton, nextPageButton, actionButton;
    Ref<Sprite> tabNormal, tabSelected, pageDotNormal, pageDotSelected;
    // The dots are made from this template, under `pageDots`.
    Ref<SceneObject> pageDotTemplate, pageDots;
    Ref<Label> nameText, effectText, conditionText, actionButtonText, unlockedProgressText, balanceText;
    Ref<Image> conditionCheckbox;
    Ref<Sprite> checkboxOff, checkboxOn;

    SkinSelectionPanel() : ModalWindow({.window = OpenWindow::Manner::GivesWay}) {}
    void OnCreate() override;
    void OnUpdate() override;

    // Not while the game is paused.
    void Open() override;
    void Toggle() { IsOpen() ? Close() : Open(); }
    static bool CloseAllOpenPanels() { return CloseAllOf<SkinSelectionPanel>(); }
    void ShowPrincessPage() { ShowOwner(SkinSelectionOwner::Princess); }
    void ShowDragonPage() { ShowOwner(SkinSelectionOwner::Dragon); }
    void ShowPreviousPage() { MovePage(-1); }
    void ShowNextPage() { MovePage(1); }
    void ClaimOrUseSelectedSkin();

private:
    using SkinOfEachOwner = std::array<const SkinDefinition*, 2>;

    void OnOpened() override;
    void OnClosing() override;
    void RefreshTexts() override { RefreshDetail(); }
    void RefreshDetail();
    void StartOver(bool animate);
    void ShowOwner(SkinSelectionOwner owner);
    void PlayPageTurn();
    void BuildOwnerPage(SkinSelectionOwner owner, bool animate);
    void MovePage(std::int32_t step);
    void DisplayCurrentDefinition(std::size_t index, bool animate);
    void SelectDefinition(const SkinDefinition& skin);
    void RefreshPageDots();
    void UpdateConditionText(const SkinDefinition& skin);
    void UpdateActionButton(const SkinDefinition& skin);
    std::size_t OwnerIndex() const { return static_cast<std::size_t>(currentOwner_); }

    SkinSelectionOwner currentOwner_ = SkinSelectionOwner::Princess;
    std::vector<const SkinDefinition*> currentDefinitions_;
    std::size_t currentPageIndex_ = 0;
    SkinOfEachOwner browsedSkins_{}, equippedOnClose_{};
    SubscriptionBag whileOpen_;
};

}  // namespace game
