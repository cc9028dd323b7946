#pragma once

#include "core/content/difficulty_selection.h"
#include "core/vocabulary/grid_cells_shape.h"
#include "engine/language/text_argument.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "run/modes/game_mode_unlock_progress.h"
#include "ui/widgets/windows/open_window.h"

#include <map>

namespace engine {
class Button;
class CanvasGroup;
class Image;
class Label;
class Sprite;
}  // namespace engine

namespace game {

class CustomDifficultySelectionPanel;
class DifficultyProfile;
class HandBookPanel;
class PureModeSelectionView;

// A land's card is framed while it is chosen or under the pointer.
class TeleportSceneCardHover : public Component, public PointerEnterHandler, public PointerExitHandler {
public:
    void Bind(SceneObject* highlightFrame);
    void SetSelected(bool isSelected) { Set(selected_, isSelected); }
    void OnPointerEnter(PointerEvent*) override { Set(hovered_, true); }
    void OnPointerExit(PointerEvent*) override { Set(hovered_, false); }
    void OnDisable() override { Set(hovered_, false); }

private:
    void Set(bool& flag, bool value);

    Ref<SceneObject> highlightFrame_;
    bool selected_ = false, hovered_ = false;
};

// The window in which the next run is set up: its land, its difficulty and its mode. It remembers the
// choices, refuses locked ones, takes the fee of the paid modes, and hands the result to whoever opened it.
//
// It finds its parts by their paths (see BindReferences); one that is missing only disables what needs it.
class TeleportPanel : public Component, public PointerClickHandler {
public:
    static constexpr std::string_view TeleportLocalizationTable = "UI_Teleport";
    static constexpr std::string_view ScenePreferenceKey = "Teleport.SceneId",
                                      ModePreferenceKey = "Teleport.Mode",
                                      DifficultyModePreferenceKey = "Teleport.DifficultyMode",
                                      DifficultyTierPreferenceKey = "Teleport.DifficultyTier",
                                      SeenDifficultyTierPreferenceKey = "Teleport.SeenDifficultyTier",
                                      CustomDifficultyPreferenceKey = "Teleport.CustomDifficulty";
    static constexpr std::int32_t PureModeMinSelectCount = 6, PureModeMaxSelectCount = 12;

    // The plain texts are shown where there is no key.
    struct Option {
        std::string Name, Description;
        std::string NameLocalizationKey, DescriptionLocalizationKey;
        TextArguments NameLocalizationArguments, DescriptionLocalizationArguments;
        bool IsUnlocked = true;
    };
    struct TeleportSceneOption : Option {
        // Also the name of its card and its preview.
        std::string Id;
        std::int32_t TargetSceneIndex = -1;
    };
    struct TeleportDifficultyOption : Option {
        std::string Id;
        std::int32_t TierIndex = 0;
        bool IsCustom = false;
    };
    struct TeleportModeOption : Option {
        EGameMode GameMode{};
    };
    struct TeleportSelectionResult {
        std::string SceneId;
        std::int32_t SceneIndex = 0, TargetSceneIndex = -1;
        game::DifficultySelectionState DifficultySelectionState;
        EGameMode GameMode{};
    };
    using Profile = std::shared_ptr<const DifficultyProfile>;
    using Confirmed = std::function<void(const TeleportSelectionResult&)>;

    Ref<CustomDifficultySelectionPanel> customDifficultySelectionPanel;
    // The mark of a mode that is new.
    Ref<SceneObject> modeUnlockNoticeTemplate;
    Ref<Sprite> scenePageDotNormalSprite, scenePageDotSelectedSprite, modeSelectedSprite;

    Event<std::int32_t, const TeleportSceneOption&> OnSceneChanged;
    Event<std::int32_t, const TeleportDifficultyOption&> OnDifficultyChanged;
    Event<std::int32_t, const TeleportModeOption&> OnModeChanged;
    Event<const TeleportSelectionResult&> OnConfirmed;

    // The scene's window, or a new one from its template. Null when that can't be loaded.
    static TeleportPanel* Instance();
    static TeleportPanel* ShowPanel(Profile profile, Confirmed onConfirm,
                                    std::function<void()> onCancel = {});
    void Show(Profile profile, Confirmed onConfirm, std::function<void()> onCancel = {});
    bool IsOpen() const { return isOpen_; }
    // True also while it is closing.
    static bool TryCloseActivePanel();
    void CloseSilently();
    static void RefreshUnlocksForDebug();
    static void SaveDifficultyPreference(std::int32_t mode, std::int32_t tierIndex);

    // An empty list brings the usual ones back. Difficulties last only until the next Show.
    void SetSceneOptions(std::vector<TeleportSceneOption> options);
    void SetModeOptions(std::vector<TeleportModeOption> options);
    void SetDifficultyOptions(std::vector<TeleportDifficultyOption> options);

    static std::int32_t GetModeEntryCost(EGameMode mode);
    static bool CanAffordEntry(EGameMode mode);
    bool CanConfirmCurrentSelection() const;
    // The arrows stop before a locked tier, and go round only once everything is open.
    static std::int32_t ResolveDifficultyPage(std::int32_t index, std::int32_t direction,
                                              std::span<const TeleportDifficultyOption> options);

    void OnConfirmClicked();
    void OnCloseClicked();
    void OnScenePrevClicked() { TurnScenePage(-1); }
    void OnSceneNextClicked() { TurnScenePage(1); }
    void OnDifficultyPrevClicked() { TurnDifficultyPage(-1); }
    void OnDifficultyNextClicked() { TurnDifficultyPage(1); }
    void OnCustomDifficultyClicked();
    void OnModeClicked(std::int32_t index);

    void OnPointerClick(PointerEvent* event) override;
    void OnCreate() override;
    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    struct ModeButton {
        Ref<Button> button;
        Ref<Label> label;
        Ref<SceneObject> unlockDot;
        std::string unlockHint;
    };
    struct PureModeCandidate {
        Ref<engine::Sprite> Sprite;
        GridCellsShape Shape{};
    };

    // ---- the shell (teleport_panel.cpp)
    void RefreshAll();
    void RefreshConfirmState();
    bool TryPayEntry(EGameMode mode);
    TeleportSelectionResult BuildResult() const;
    void ConfirmSelectionResult(TeleportSelectionResult result);
    void DeliverConfirmation();
    void Cancel();
    bool IsCustomPanelOpen() const;
    // The custom difficulty without any rule is the normal one.
    bool LacksCustomRules() const;
    void AskForCustomRules();
    void CloseCustomPanelSilently();
    bool ShowsHints() const { return isOpen_ && !IsCustomPanelOpen() && !pureModeView_; }

    // ---- the items of a pure run (teleport_panel_pure.cpp)
    // Also drops the picks that can no longer be had.
    void RebuildPureModeCandidates();
    void OpenPureModeSelection(const TeleportSelectionResult& result);
    bool IsPicked(const std::string& id) const;
    bool HasEnoughPicks() const;
    void AddPureModeCard(const std::string& id, bool animate);
    void TogglePureModeItem(const std::string& id);
    void SavePureModePicks() const;
    void RefreshPureModeSelectionState();
    void ConfirmPureModeSelection();
    void AnimateClosePureModeSelection(bool returnToMainPanel, std::function<void()> onClosed = {});
    void ClosePureModeSelection(bool returnToMainPanel);

    // ---- the three choices (teleport_panel_choices.cpp)
    void PrepareOptions();
    void RebuildDifficultyOptions();
    void LoadCustomDifficulty();
    void RestoreChoices();
    bool IsUnlocked(const TeleportSceneOption& option) const;
    bool IsUnlocked(const TeleportModeOption& option) const;
    EGameMode ChosenMode() const;
    bool IsChosenSceneLocked() const;
    void RefreshScene();
    void RefreshSceneCards();
    void RefreshScenePageDots();
    void ChooseScene(std::int32_t index);
    void SelectSceneCard(const std::string& id);
    void TurnScenePage(std::int32_t direction);
    void RefreshMode();
    void RefreshModeButton(ModeButton& parts, const TeleportModeOption& option, bool isChosen);
    void RefreshDifficulty();
    void RefreshDifficultyReward();
    // A difficulty was opened by a victory, and nobody has turned to it yet.
    bool HasNewDifficulty() const;
    void TurnDifficultyPage(std::int32_t direction);

    // ---- parts and movement (teleport_panel_layout.cpp)
    void EnsureInitialized();
    void BindReferences();
    void BindButtonEvents();
    void AttachHints();
    // Hidden, in the upper right corner of what has something new behind it.
    Ref<SceneObject> MakeNewMark(Button* button, Vector2 offset) const;
    void SetMainPanelInput(bool takesInput);
    void PlayOpen();
    void PlayClose(std::function<void()> onClosed);
    Tween Animate(bool isOpening);
    void SetPartsActive(bool isActive);
    void ApplyClosedLook();
    void StopAnimations();
    static void Spring(SceneObject* part, float toScale, float seconds);

    std::vector<TeleportSceneOption> sceneOptions_;
    std::vector<TeleportDifficultyOption> difficultyOptions_;
    std::vector<TeleportModeOption> modeOptions_;
    std::int32_t currentSceneIndex_ = 0, currentDifficultyIndex_ = 0, currentModeIndex_ = 0;
    Profile currentDifficultyProfile_;
    DifficultySelectionState customDifficultySelectionState_{.Mode = DifficultyMode::Custom};
    GameModeUnlockProgress modeUnlockProgress_{nullptr};
    std::string entryCostHint_;
    std::optional<std::int32_t> lastEntryBalance_;
    Confirmed confirmCallback_;
    std::function<void()> cancelCallback_;
    // It is paid for, so it is handed over however the closing ends.
    std::optional<TeleportSelectionResult> confirmedResult_;
    std::int32_t lastConfirmationFrame_ = -1;
    bool hasCustomSceneOptions_ = false, hasCustomModeOptions_ = false;
    // Since the window was opened.
    bool hasSeenCustomRules_ = false;
    bool isInitialized_ = false, isOpen_ = false;
    // Until it has gone: a second press of Escape doesn't open the settings over a run that sets out.
    OpenWindow place_{[this] { OnCloseClicked(); }};
    SubscriptionBag subscriptions_;

    std::map<std::string, PureModeCandidate> pureModeCandidates_;
    std::vector<std::string> pureModeSelectionOrder_;
    bool pureModeSelectionInitialized_ = false;
    std::optional<TeleportSelectionResult> pendingPureModeResult_;
    // These two only while the picks are open.
    Ref<PureModeSelectionView> pureModeView_;
    Ref<HandBookPanel> pureModeBook_;
    SubscriptionBag pureModeSubscriptions_;

    Ref<Image> bgImage_, difficultyBackground_, difficultyLockImage_;
    Ref<CanvasGroup> mainPanelCanvasGroup_;
    Ref<SceneObject> mainPanelRect_, sceneRect_, sceneCardsRoot_, sceneDescriptionRect_, scenePreviewRoot_,
        sceneLockedOverlay_, scenePageDotsRoot_, difficultyRect_, newDifficultyMark_;
    Ref<Label> sceneTitleText_, sceneDescText_, unlockEffectText_, difficultyText_, difficultyButtonText_,
        difficultyRewardText_, modeDescText_;
    Ref<Button> scenePrevButton_, sceneNextButton_, difficultyButton_, difficultyPrevButton_,
        difficultyNextButton_, confirmButton_, closeButton_;
    std::vector<ModeButton> modeButtons_;
    float bgVisibleAlpha_ = 1, defaultSceneTitleSpacing_ = 0;
    Tween openSequence_, closeSequence_, scenePageDotTween_;
};

}  // namespace game
