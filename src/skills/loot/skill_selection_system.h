#pragma once

#include "engine/tween/tween.h"
#include "skills/loot/hide_toggle_state.h"
#include "skills/loot/loot_chest_save_data.h"
#include "skills/skill_data_manager.h"

#include <set>

namespace engine {
class Button;
class Label;
}  // namespace engine

namespace game {

class AirwallController;
class RarityColorController;
class SkillChest;
class SkillOptionUI;
class SkillSelectionAnimator;
class TelemetryChoice;

// What the selection panel is asked to show. It ends by calling exactly one of the two callbacks, and leaves
// gameplay input locked: whoever receives the choice unlocks it through SkillUIManager::SetChestOpeningState.
struct SkillSelectionRequest {
    // At least one.
    SkillDataList options;
    // Gets null when the player skips.
    std::function<void(SkillDataSO*)> onSelected;
    // Offers of skills may be skipped, those of tokens may not.
    bool isCancelable = true;
    // What the player has asked for himself he may leave again, which pays nothing.
    bool canBeLeft = false;
    // A reroll draws from these two.
    std::optional<LootChestSeedContext> seedContext;
    std::vector<float> rarities;
    // With this, the dragon's great haul may let the player take several.
    std::function<void(const SkillDataList&)> onAllSelected;
    bool allowsReroll = true;
};

// The back of the card that rises before the options appear. It has the colour of the rarest of them.
class FirstCard : public Component {
public:
    Ref<RarityColorController> rarityColorController;
    // 1 to 6.
    void SetRarity(std::int32_t rarity);
};

// Shows an offer as a row of cards and hands the player's decision back; it also places the chests.
//
// It has two modules: the offer itself, and the question that follows when the choice is another active skill
// than the one owned.
class SkillSelectionSystem : public Component {
public:
    // How many skills a great haul may take from a chest without an extra option.
    static constexpr std::int32_t kGreatHaulChoices = 3;

    // The pointer's input layer listens to this.
    static Event<bool> OnGamePaused;

    Ref<SceneObject> mainModule, activeConfirmModule;
    // One for each card of the main module.
    std::vector<Ref<SceneObject>> levelLables, icons;
    // The frame round the chosen card.
    Ref<SceneObject> selectionTipBox;
    Ref<Label> selectionTitle;
    Ref<SkillSelectionAnimator> uiAnimator;
    Ref<Button> confirmButton, skipButton, rerollButton, activeConfirmButton, activeCancelButton;
    Ref<Label> rerollCostLabel;
    // Leads to the options for which there are no cards.
    Ref<Button> nextPageButton;
    // Of the eyes: with up to three options, and with more.
    float hideButtonHeight = 72, hideButtonHeightForFour = -255;

    Ref<SkillChest> skillChestTemplate, tokenChestTemplate;
    // Chests lie within this share of the play area.
    float borderOffset = 0.725f;

    // How many more options every chest offers: 0 or 1.
    std::int32_t ExtraOptionCount() const { return extraOptionCount_; }
    void SetExtraOptionCount(std::int32_t count) { extraOptionCount_ = count >= 1 ? 1 : 0; }

    // ---- the offer
    void ShowSkillSelection(SkillSelectionRequest request);
    // Empty while none is shown.
    const SkillDataList& CurrentOptions() const { return request_.options; }
    void OnOptionSelected(SkillDataSO* skillData, SkillOptionUI& card);
    void ConfirmSkillSelectionWithActiveCheck();
    void ConfirmSkillSelection();
    // Back to the offer, with nothing chosen.
    void CancelSkillSelection();
    // Pays a few coins in place of a skill.
    void SkipSkillSelection();
    void ShowNextPage();
    // As a click on the closed eye does.
    void ShowHiddenCards();
    void RerollCurrentSkillSelection();
    void RefreshRerollButton();
    void SetRerollButtonVisible(bool isVisible);

    // ---- chests
    void SpawnSkillChest(Vector3 position, std::vector<float> rarities, std::int32_t optionCount,
                         const LootChestSeedContext& context, bool isNight);
    void SpawnTokenChest(Vector3 position, std::int32_t optionCount, const LootChestSeedContext& context,
                         bool isNight);
    void SpawnChestFromSaveData(const LootChestSaveData& data);
    // Without the ids that are unknown or no longer available.
    static SkillDataList BuildSkillListFromIds(std::span<const std::string> ids);
    // The nearest place within the play area, and within the camera's view.
    Vector3 GetModifiedByCollider2D(Vector3 position);
    Vector3 GetModifiedByCameraPosition(Vector3 position) const;
    AirwallController* GetAirwallController();
    void SetChestRaycasterEnabled(bool isEnabled);

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    bool IsMultipleChoice() const { return currentMultiSelectionLimit > 0; }
    std::size_t ShownCardCount() const;
    void ShowCards();
    void OnCardsSplit(std::int32_t presentation);
    void ShowTitle();
    void ToggleChoice(int index);
    void ShowTipBoxes();
    void ClearChoice();
    void FindReplacements();
    void AskAboutActiveSkill(SkillDataSO& owned, SkillDataSO& chosen);
    void ShowActiveConfirmDescription();
    SkillSelectionRequest Close(std::string_view action);
    void EnsurePanelShown(HideToggleState& toggle);
    static void SetSelectionInputGateLocked(bool isLocked);
    SkillDataList DrawReroll(LootChestSeedContext& context) const;
    void OnCoinUpdated(std::int32_t coins);
    void ResetRerollButtonLook();
    SkillChest& PlaceChest(bool isTokenChest, Vector3 position);

    std::vector<Ref<SkillOptionUI>> mainSkillOptionSlots, activeSkillOptionSlots;
    SkillSelectionRequest request_;
    // The option that the first card shows.
    std::size_t firstShownOption_ = 0;
    // Indices of options, in a single choice too.
    std::set<int> chosen_;
    // 0 in a single choice.
    std::int32_t currentMultiSelectionLimit = 0;
    // What a multiple choice would push out, and has not been agreed to yet: the held skill and its
    // successor.
    std::vector<std::pair<Ref<SkillDataSO>, Ref<SkillDataSO>>> replacements_;
    // The copies of the frame that a multiple choice needs.
    std::vector<Ref<SceneObject>> allSelectionTipBoxes;
    std::shared_ptr<TelemetryChoice> telemetryChoice;
    // Counts showings and their ends, so that the end of an older entrance is recognised.
    std::int32_t telemetryPresentation = 0;
    std::int32_t extraOptionCount_ = 0;
    HideToggleState mainHideToggleState, activeConfirmHideToggleState;
    Tween rerollButtonEntranceSequence;
    Ref<AirwallController> cachedAirwallController;
    SubscriptionBag subscriptions_;
};

}  // namespace game
