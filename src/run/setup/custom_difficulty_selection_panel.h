#pragma once

#include "core/content/difficulty_selection.h"
#include "engine/tween/tween.h"
#include "engine/ui/layout/line_layout.h"
#include "run/difficulty/difficulty_profile.h"

namespace engine {
class Button;
class CanvasGroup;
class Image;
class Label;
class ScrollView;
class Sprite;
}  // namespace engine

namespace game {

// A row that is as high as its description needs.
class CustomDifficultyRowLayout : public HorizontalLayout {
public:
    Ref<Label> description;
    float minimumRowHeight = 78, descriptionVerticalPadding = 20;

    void SetDescription(std::string_view text);
    void CalculateLayoutInput(LayoutAxis axis) override;
    void Arrange(LayoutAxis axis) override;
};

// One modifier: a switch while it is off or has but one level, else a bar of levels with two steppers.
class CustomDifficultyModifierItem : public Component {
public:
    using Definition = CustomDifficultyModifierDefinition;
    using LevelChanged = std::function<void(const Definition&, std::int32_t level)>;

    Ref<Label> modifierNameText, switchStateText, levelText;
    // Both groups carry a canvas group.
    Ref<SceneObject> switchRoot, levelControlRoot, switchDotRect;
    Ref<Button> switchButton, decreaseButton, increaseButton;
    Ref<Image> switchBackground;
    Ref<Sprite> switchOnSprite, switchOffSprite;
    std::vector<Ref<Image>> levelProgressImages;
    // By the length of the bar, not by the segment.
    std::vector<Ref<Sprite>> levelProgressFilledSprites, levelProgressEmptySprites;
    float switchDotOffX = 13.125f, switchDotOnX = 43.125f;
    float switchDuration = 0.18f, levelRevealDuration = 0.24f, segmentDuration = 0.18f;
    float revealStartScale = 0.72f, segmentStartScale = 0.44f;

    // Without animation, and without calling back.
    void Bind(const Definition& definition, std::int32_t level, LevelChanged onLevelChanged);
    std::int32_t Level() const { return currentLevel_; }
    void SetLevel(std::int32_t level);
    void ToggleSwitch() { SetLevel(currentLevel_ == 0 ? 1 : 0); }
    void DecreaseLevel() { SetLevel(currentLevel_ - 1); }
    void IncreaseLevel() { SetLevel(currentLevel_ + 1); }

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    std::int32_t MaxLevel() const { return definition_ ? std::max(1, definition_->MaxLevel) : 0; }
    void Refresh();
    void ShowSwitch(bool isOn);
    void ShowSegments();
    void ResetAnimatedParts();
    Tween AnimateSwitch(bool isOn);
    Tween Reveal(SceneObject& group) const;
    Tween AnimateSegment(std::int32_t level);

    std::optional<Definition> definition_;
    LevelChanged onLevelChanged_;
    std::int32_t currentLevel_ = 0;
    Tween stateTween_;
    Subscription localeChanges_;
};

// The window in which the player composes a difficulty from single modifiers.
class CustomDifficultySelectionPanel : public Component {
public:
    using Selected = std::function<void(const DifficultySelectionState&)>;

    Ref<ScrollView> scrollView;
    Ref<SceneObject> contentRoot, itemTemplate, panelRect;
    Ref<Label> emptyText, difficultyTotalText;
    Ref<Button> confirmButton, maskCloseButton;
    Ref<CanvasGroup> backdropGroup, panelGroup;
    float openDuration = 0.24f, closeDuration = 0.16f, openStartScale = 0.76f, closeEndScale = 0.86f;

    // Every change is reported at once, and stays in effect when the window is cancelled.
    void Open(const DifficultyProfile* profile, const DifficultySelectionState* initialState,
              Selected onConfirm, std::function<void()> onCancel, Selected onSelectionChanged);
    bool IsOpen() const { return Object().IsActiveSelf(); }
    void Confirm();
    void Cancel() { CloseAnimated(onCancel_); }
    void CloseAnimated(std::function<void()> onClosed);
    void CloseSilently();

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    using Definition = CustomDifficultyModifierDefinition;

    void BuildWorkingData(const DifficultyProfile* profile, const DifficultySelectionState* initialState);
    void RebuildRows();
    void OnLevelChanged(const Definition& definition, std::int32_t level);
    DifficultySelectionState BuildSelection() const;
    void RefreshTotal();
    void RefreshLabels();
    void SetPanelInput(bool takesInput);
    Tween FadeAndScale(float alpha, float scale, float seconds, Ease ease);

    std::vector<Definition> definitions_;
    // Without those that are off.
    std::map<std::string, std::int32_t> levelBySelectionKey_;
    Selected onConfirm_, onSelectionChanged_;
    std::function<void()> onCancel_;
    Tween panelTween_;
    Subscription localeChanges_;
    bool isClosing_ = false;
};

}  // namespace game
