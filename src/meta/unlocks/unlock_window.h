#pragma once

#include <span>
#include <string>
#include <vector>

#include "core/vocabulary/item_tag.h"
#include "meta/unlocks/unlock_card.h"
#include "save/main_progress_data.h"

namespace engine {
class Button;
class ScrollView;
}  // namespace engine

namespace game {

class ItemUnlockerPanel;

// What the purchase windows have in common: a list of cards of which one is chosen, its details, and the one
// button that buys it.
class UnlockWindow : public Component, public ScrollHandler {
public:
    static constexpr std::string_view UiLocalizationTable = "UI_Unlock";

    Ref<ScrollView> scrollRect;
    Ref<UnlockCard> cardTemplate;
    Ref<Image> selectedIcon;
    Ref<Label> selectedNameText, selectedDescriptionText, unlockButtonText, balanceText;
    Ref<Button> unlockButton, closeButton;
    Color lockedTextColor = Color::White(), disabledTextColor{1, 0.35f, 0.35f, 1};

    // For a language without these texts.
    std::string unlockText = "确认解锁", upgradeText = "确认升级", noCurrencyText = "资金不足";

    bool IsOpen() const;
    void ClosePanel();
    // Also for the console, after it has changed the save.
    void RefreshUnlockStatesFromSave();
    virtual void UnlockSelected() = 0;

    // Empty while nothing is listed.
    const std::string& SelectedId() const { return selectedId_; }
    void Select(std::string id);
    void SetOnlyLocked(bool showsOnlyLocked);
    // Null for what isn't listed.
    UnlockCard* FindCard(std::string_view id) const;

    // Without a picture the image is switched off.
    static void ShowPicture(Image& image, const Ref<Sprite>& picture);

    void OnEnable() override;
    void OnDisable() override { subscriptions_.Clear(); }
    void OnUpdate() override;
    // The wheel moves the list from anywhere on the window.
    void OnScroll(PointerEvent* event) override;

protected:
    // Once, before anything is shown.
    virtual void Initialize() = 0;
    virtual void LoadState() = 0;
    virtual void RefreshCard(UnlockCard& card) = 0;
    // All but the cards.
    virtual void RefreshDetails() = 0;
    virtual void OnCardClicked(const std::string& id);

    // Null for a window that stands in no frame.
    ItemUnlockerPanel* Host() const;
    // The root canvas under which a window that is made on demand belongs.
    static SceneObject* FindWindowCanvas();
    void RefreshAll();
    // After a filter has changed.
    void ApplyFilters();
    UnlockCard& AddCard(const std::string& id);
    void ClearCards();
    void ScrollToTop() const;

    static std::string GetUiText(std::string_view key, std::string_view fallback);
    // Descriptions mark their numbers in a red that is meant for parchment.
    static std::string ForDarkGround(std::string_view description);
    // What else must be unlocked before a run offers anything of these families, as the text `key` puts it;
    // empty when that is nothing.
    static std::string MissingTokenNote(std::span<const EItemTag> families, std::string_view key,
                                        std::string_view fallback);
    // The text `key` about a token that is still locked, and who sells it as long as he isn't in the camp.
    static std::string LockedTokenNote(const std::string& names, std::string_view key,
                                       std::string_view fallback);
    // Stands where the chosen card's name does once a filter has hidden all.
    static std::string NothingLeftText();
    static std::string EffectTitle(std::int32_t level, std::int32_t maximum);
    static void ShowProgress(Label& text, std::int64_t owned, std::int64_t all);
    static bool CanAfford(std::int32_t price);
    void ShowUnlockButton(const std::string& text, bool canPress, bool isWarning = false) const;
    // The button for this price: to unlock, to upgrade, or that the crystals don't suffice.
    void OfferFor(std::int32_t price, std::int32_t ownedLevel = 0) const;
    void HideUnlockButton() const;
    // Stores the goods in `patch` and the lowered balance in one commit. When that is refused, or the
    // crystals don't suffice, nothing has changed. `celebrated` unlocks before the new balance redraws the
    // list.
    static bool TryPurchase(std::int32_t price, MainProgressData patch, std::vector<MainProgressField> fields,
                            UnlockCard* celebrated = nullptr);
    // Buys the chosen tower, gene or bond into the save's list of unlocked items, and shows it.
    bool TryPurchaseItem(const std::string& id, std::int32_t price);
    // The sound, and the lock that springs open on the chosen card.
    void CelebratePurchase() const;

    std::vector<Ref<UnlockCard>> cards_;
    SubscriptionBag subscriptions_;
    bool showOnlyLocked_ = false;

private:
    void ConfirmPurchase();
    void RefreshCards();
    // The first card that is shown takes the place of one that isn't.
    void EnsureValidSelection();
    void NavigateSelection(std::int32_t direction);

    std::string selectedId_;
    bool initialized_ = false;
};

}  // namespace game
