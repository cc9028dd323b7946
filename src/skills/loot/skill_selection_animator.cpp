#include "skills/loot/skill_selection_animator.h"

#include "core/logging/game_log.h"
#include "engine/base/numbers.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"

namespace game {

REGISTER_TYPE(SkillSelectionAnimator)
    .Field("mainCanvasGroup", &SkillSelectionAnimator::mainCanvasGroup)
    .Field("firstCardCanvasGroup", &SkillSelectionAnimator::firstCardCanvasGroup)
    .Field("firstCardRectTransform", &SkillSelectionAnimator::firstCardRectTransform)
    .Field("firstCardStretchRectTransform", &SkillSelectionAnimator::firstCardStretchRectTransform)
    .Field("firstCardMoveEase", &SkillSelectionAnimator::firstCardMoveEase)
    .Field("firstCardMoveDuration", &SkillSelectionAnimator::firstCardMoveDuration)
    .Field("stretchDuration", &SkillSelectionAnimator::stretchDuration)
    .Field("stretchScaleMin", &SkillSelectionAnimator::stretchScaleMin)
    .Field("stretchOverlapRatio", &SkillSelectionAnimator::stretchOverlapRatio)
    .Field("cardYRotationDuration", &SkillSelectionAnimator::cardYRotationDuration)
    .Field("optionSplitPreStartTime", &SkillSelectionAnimator::optionSplitPreStartTime)
    .Field("cardSpacing", &SkillSelectionAnimator::cardSpacing)
    .Field("fourCardSpacing", &SkillSelectionAnimator::fourCardSpacing)
    .Field("singleCardStaggerDelay", &SkillSelectionAnimator::singleCardStaggerDelay)
    .Field("singleCardInitialRotationZ", &SkillSelectionAnimator::singleCardInitialRotationZ)
    .Field("singleCardScaleFirst", &SkillSelectionAnimator::singleCardScaleFirst)
    .Field("singleCardScaleLast", &SkillSelectionAnimator::singleCardScaleLast)
    .Field("singleCardPositionDuration", &SkillSelectionAnimator::singleCardPositionDuration)
    .Field("singleCardRotationDuration", &SkillSelectionAnimator::singleCardRotationDuration)
    .Field("singleCardScaleDuration", &SkillSelectionAnimator::singleCardScaleDuration)
    .Field("singleCardPositionEase", &SkillSelectionAnimator::singleCardPositionEase)
    .Field("singleCardRotationEase", &SkillSelectionAnimator::singleCardRotationEase)
    .Field("singleCardScaleEase", &SkillSelectionAnimator::singleCardScaleEase);

namespace {

void SetGroup(CanvasGroup& group, float alpha, bool isInteractable, bool blocksPointer) {
    group.SetAlpha(alpha);
    group.SetInteractable(isInteractable);
    group.SetBlocksPointer(blocksPointer);
}

void Pose(Transform& card, Vector2 position, float tilt, float scale) {
    card.MakeRect().SetAnchoredPosition(position);
    card.SetLocalAngle(tilt);
    card.SetLocalScale({scale, scale, 1});
}

}  // namespace

void SkillSelectionAnimator::SetOptionCards(std::span<RectTransform* const> cards, std::int32_t activeCount) {
    _pendingCards.clear();
    for (RectTransform* card : cards) _pendingCards.emplace_back(card ? &card->Owner() : nullptr);
    _pendingCardCount = activeCount;
}

void SkillSelectionAnimator::ForgetPendingCards() {
    SetOptionCards({}, 0);
}

// It hangs just below the lower edge of its parent.
void SkillSelectionAnimator::ResetFirstCard() {
    RectTransform& card = firstCardRectTransform->MakeRect();
    card.SetAll({0.5f, 0}, {0.5f, 0}, {0.5f, 1}, {}, card.SizeDelta());
    Pose(*firstCardRectTransform, {}, 0, 1);
}

void SkillSelectionAnimator::PlayOnPanelShow(std::int32_t cardCount,
                                             std::function<void()> onOptionSplitCompleted) {
    KillCurrentSequence();
    splitEnd_.Kill();
    SetGroup(*mainCanvasGroup, 0, false, true);
    firstCardCanvasGroup->SetAlpha(1);
    ResetFirstCard();
    engine::Transform& card = *firstCardRectTransform;
    const Vector3 restingPlace = card.LocalPosition() - Vector3{0, card.MakeRect().Size().y / 2, 0};
    constexpr Vector2 kMiddle{0.5f, 0.5f};
    card.MakeRect().SetAll(kMiddle, kMiddle, kMiddle, {}, card.MakeRect().SizeDelta());
    card.SetLocalPosition(restingPlace);

    const auto squash = [this](float progress) {
        constexpr float kFlattest = 0.4f;
        const float height = progress < kFlattest
                                 ? Lerp(1, stretchScaleMin, progress / kFlattest)
                                 : Lerp(stretchScaleMin, 1, (progress - kFlattest) / (1 - kFlattest));
        firstCardStretchRectTransform->SetLocalScale({1 / height, height, 1});
    };
    const auto turn = [this](float progress) {
        firstCardRectTransform->SetLocalRotation(Quaternion::FromEuler({0, 90 * progress, 0}));
        if (mainCanvasGroup->Alpha() == 0) firstCardCanvasGroup->SetAlpha(1 - progress);
    };
    const float overlap = firstCardMoveDuration * stretchOverlapRatio;
    const float pastRise = std::max(stretchDuration - overlap, 0.0f);
    const float turnBegins = firstCardMoveDuration + 2 * pastRise;
    _currentSequence =
        Sequence()
            .Insert(0, AnchoredMoveTo(card, {}, firstCardMoveDuration).SetEase(firstCardMoveEase))
            .Insert(firstCardMoveDuration - overlap, Progress(stretchDuration, squash).SetEase(Ease::OutQuad))
            .Insert(turnBegins, Progress(cardYRotationDuration, turn).SetEase(Ease::OutQuad))
            .InsertCall(
                std::max(turnBegins + cardYRotationDuration - optionSplitPreStartTime, 0.0f),
                [this, cardCount, onOptionSplitCompleted] { BeginSplit(cardCount, onOptionSplitCompleted); })
            .SetUnscaled()
            .SetTarget(*this)
            .OnComplete([this] {
                ResetFirstCard();
                ForgetPendingCards();
            });
}

void SkillSelectionAnimator::BeginSplit(std::int32_t cardCount, std::function<void()> completed) {
    mainCanvasGroup->SetAlpha(1);
    firstCardCanvasGroup->SetAlpha(0);
    const auto finish = [this, completed = std::move(completed)] {
        mainCanvasGroup->SetInteractable(true);
        if (completed) completed();
    };
    const std::int32_t count = _pendingCardCount < 1 ? cardCount : _pendingCardCount;
    if (_pendingCards.empty() || count < 1)
        finish();
    else
        PlaySingleCardAnimation(_pendingCards, count, finish);
}

void SkillSelectionAnimator::PlayOptionSplit(std::int32_t activeCount, std::function<void()> completed) {
    PlaySingleCardAnimation(_pendingCards, activeCount, std::move(completed));
}

void SkillSelectionAnimator::PlayOptionSplit(std::span<RectTransform* const> cards, std::int32_t activeCount,
                                             std::function<void()> completed) {
    Cards transforms;
    for (RectTransform* card : cards) transforms.emplace_back(card ? &card->Owner() : nullptr);
    PlaySingleCardAnimation(std::move(transforms), activeCount, std::move(completed));
}

float SkillSelectionAnimator::SpacingFor(std::size_t cardCount) const {
    constexpr float kPairSpread = 1.2f;
    if (cardCount < 2) return 0;
    return cardCount == 2 ? cardSpacing * kPairSpread : cardCount == 3 ? cardSpacing : fourCardSpacing;
}

void SkillSelectionAnimator::PlaySingleCardAnimation(Cards cards, std::int32_t activeCount,
                                                     std::function<void()> completed) {
    if (cards.empty() || activeCount < 1) return;
    cards.resize(std::min(cards.size(), static_cast<std::size_t>(activeCount)));
    const float spacing = SpacingFor(cards.size()), last = static_cast<float>(cards.size() - 1);
    std::vector<std::string> places;
    for (std::size_t i = 0; i < cards.size(); ++i) {
        const auto index = static_cast<float>(i);
        const Vector2 place{spacing * index - spacing * last * 0.5f, 0};
        places.push_back(Format("({0:F0}, {1:F0})", place.x, place.y));
        if (!cards[i]) continue;
        engine::Transform& card = *cards[i];
        const float along = last > 0 ? index / last : 0.5f;
        KillTweens(card);
        Pose(card, {}, singleCardInitialRotationZ * (1 - 2 * along),
             Lerp(singleCardScaleFirst, singleCardScaleLast, along));
        Sequence()
            .AppendInterval(singleCardStaggerDelay * index)
            .Append(AnchoredMoveTo(card, place, singleCardPositionDuration).SetEase(singleCardPositionEase))
            .Join(LocalTurnTo(card, 0, singleCardRotationDuration).SetEase(singleCardRotationEase))
            .Join(ScaleTo(card, 1.0f, singleCardScaleDuration).SetEase(singleCardScaleEase))
            .SetUnscaled()
            .SetTarget(card);
    }
    GameLog::LogFormat("[SkillSelectionAnimator] CardCount={0}, actualSpacing={1}, Positions=[{2}]",
                       cards.size(), spacing, Join(places, ", "));
    if (!completed) return;
    const float longest =
        std::max({singleCardPositionDuration, singleCardRotationDuration, singleCardScaleDuration});
    splitEnd_ = DelayedCall(longest + singleCardStaggerDelay * last, std::move(completed))
                    .SetUnscaled()
                    .SetTarget(*this);
}

void SkillSelectionAnimator::PlayOnPanelHide() {
    mainCanvasGroup->SetInteractable(false);
    mainCanvasGroup->SetAlpha(0);
    firstCardCanvasGroup->SetAlpha(0);
}

void SkillSelectionAnimator::ShowImmediately() {
    KillCurrentSequence();
    ResetFirstCard();
    SetGroup(*mainCanvasGroup, 1, true, true);
    SetGroup(*firstCardCanvasGroup, 0, false, false);
    ForgetPendingCards();
}

void SkillSelectionAnimator::PlayConfirmationEntrance(RectTransform* card, std::function<void()> onComplete) {
    ShowImmediately();
    if (!card) {
        if (onComplete) onComplete();
        return;
    }
    SetGroup(*mainCanvasGroup, 0, false, true);
    engine::Transform& moved = card->Owner();
    KillTweens(moved);
    Pose(moved, {0, -90}, 12, 0.88f);
    _currentSequence = Sequence()
                           .Append(FadeTo(*mainCanvasGroup, 1, 0.16).SetEase(Ease::OutQuad))
                           .Join(AnchoredMoveTo(moved, {}, 0.45).SetEase(Ease::OutBack))
                           .Join(LocalTurnTo(moved, 0, 0.4).SetEase(Ease::OutQuad))
                           .Join(ScaleTo(moved, 1.0f, 0.4).SetEase(Ease::OutBack))
                           .SetUnscaled()
                           .SetTarget(moved)
                           .OnComplete([this, &moved, onComplete = std::move(onComplete)] {
                               Pose(moved, {}, 0, 1);
                               SetGroup(*mainCanvasGroup, 1, true, true);
                               if (onComplete) onComplete();
                           });
}

}  // namespace game
