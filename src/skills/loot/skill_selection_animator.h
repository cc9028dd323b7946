#pragma once

#include "engine/tween/tween.h"
#include "ui/widgets/messages/option_splits.h"

namespace engine {
class CanvasGroup;
}

namespace game {

// The motion of the panels that offer skills: one card rises, turns edge-on, and bursts into the row of
// options. All of it runs on real time, so that a slowed game does not hold it up.
class SkillSelectionAnimator : public Component, public OptionSplitAnimator {
public:
    // The option cards and the buttons.
    Ref<CanvasGroup> mainCanvasGroup;
    // The single card of the entrance, and the part of it that squashes.
    Ref<CanvasGroup> firstCardCanvasGroup;
    Ref<engine::Transform> firstCardRectTransform, firstCardStretchRectTransform;

    Ease firstCardMoveEase = Ease::InOutQuart;
    float firstCardMoveDuration = 0.45f;
    float stretchDuration = 0.2f, stretchScaleMin = 0.9f;
    // The share of the rise during which the squash runs already.
    float stretchOverlapRatio = 0.3f;
    float cardYRotationDuration = 0.4f;
    // How long before the end of the entrance the split begins.
    float optionSplitPreStartTime = 0.2f;
    float cardSpacing = 300, fourCardSpacing = 260;
    float singleCardStaggerDelay = 0.08f;
    // The first card begins at this tilt and the last at its opposite.
    float singleCardInitialRotationZ = 20;
    float singleCardScaleFirst = 0.8f, singleCardScaleLast = 1.2f;
    float singleCardPositionDuration = 0.6f, singleCardRotationDuration = 0.5f,
          singleCardScaleDuration = 0.5f;
    Ease singleCardPositionEase = Ease::OutBack, singleCardRotationEase = Ease::OutQuad,
         singleCardScaleEase = Ease::OutQuad;

    // The cards that the next entrance splits.
    void SetOptionCards(std::span<RectTransform* const> cards, std::int32_t activeCount);
    // The content takes clicks from the moment at which the callback runs.
    void PlayOnPanelShow(std::int32_t cardCount, std::function<void()> onOptionSplitCompleted);
    void PlayOnPanelHide();
    void ShowImmediately();
    void PlayOptionSplit(std::int32_t activeCount, std::function<void()> completed);
    void PlayOptionSplit(std::span<RectTransform* const> cards, std::int32_t activeCount,
                         std::function<void()> completed) override;
    void PlayConfirmationEntrance(RectTransform* card, std::function<void()> onComplete);
    void KillCurrentSequence() { _currentSequence.Kill(); }

    void OnDestroy() override { KillCurrentSequence(); }

private:
    using Cards = std::vector<Ref<engine::Transform>>;

    void ResetFirstCard();
    void ForgetPendingCards();
    void BeginSplit(std::int32_t cardCount, std::function<void()> completed);
    void PlaySingleCardAnimation(Cards cards, std::int32_t activeCount, std::function<void()> completed);
    float SpacingFor(std::size_t cardCount) const;

    Tween _currentSequence, splitEnd_;
    Cards _pendingCards;
    std::int32_t _pendingCardCount = 0;
};

}  // namespace game
