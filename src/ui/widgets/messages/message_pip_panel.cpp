/*
 * Shows short messages one by one in a small moving pip. The requests end in Add, which plays at
 * once or queues, or in Interrupt, which replaces the running message; both ask IsReady first and
 * go on to StartPlayback. The routine Play takes one request through text, entrance, floating stay
 * and exit, then starts the next from the queue itself. The place and scale recorded by
 * EnsureInitialized are the base of all movement, so it has to run before anything is moved.
 */
#include "ui/widgets/messages/message_pip_panel.h"

#include "core/language/localization_kit.h"
#include "core/logging/game_log.h"
#include "engine/base/text.h"
#include "engine/language/localized_text.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/text/label.h"

namespace game {

REGISTER_ENUM(MessagePipPanel::PlayMode).All();

namespace {

// Buttons and animations bind these with a constant text.
void ShowText(MessagePipPanel& panel, std::string text) {
    // The overload with one argument, so defaultPlayMode decides whether the text waits or takes
    // over.
    panel.Show(text);
}
void ShowKey(MessagePipPanel& panel, std::string key) {
    panel.ShowLocalized(key);
}
void ShowAtOnce(MessagePipPanel& panel, std::string text) {
    panel.InterruptAndShow(text);
}

// Spaces alone count as blank too, so "  " never reaches the queue.
bool IsBlank(const std::string& text) {
    return Trim(text).empty();
}

MessagePipPanel::MessageRequest Localized(const std::string& table, const std::string& key,
                                          TextArguments arguments) {
    // Message stays empty: ShowText doesn't read it when UseLocalization is set.
    return {.TableName = table,
            .LocalizationKey = key,
            .LocalizationArguments = std::move(arguments),
            .UseLocalization = true};
}

}  // namespace

REGISTER_TYPE(MessagePipPanel)
    .Field("contentRect", &MessagePipPanel::contentRect)
    .Field("messageText", &MessagePipPanel::messageText)
    .Field("canvasGroup", &MessagePipPanel::canvasGroup)
    .Field("defaultPlayMode", &MessagePipPanel::defaultPlayMode)
    .Field("ignoreTimeScale", &MessagePipPanel::ignoreTimeScale)
    .Field("clearQueuedMessagesOnInterrupt", &MessagePipPanel::clearQueuedMessagesOnInterrupt)
    .Field("defaultLocalizationTable", &MessagePipPanel::defaultLocalizationTable)
    .Field("enterDuration", &MessagePipPanel::enterDuration)
    .Field("stayDuration", &MessagePipPanel::stayDuration)
    .Field("queuedStayDuration", &MessagePipPanel::queuedStayDuration)
    .Field("exitDuration", &MessagePipPanel::exitDuration)
    .Field("enterOffsetY", &MessagePipPanel::enterOffsetY)
    .Field("exitOffsetY", &MessagePipPanel::exitOffsetY)
    .Field("enterScaleMultiplier", &MessagePipPanel::enterScaleMultiplier)
    .Field("exitScaleMultiplier", &MessagePipPanel::exitScaleMultiplier)
    .Field("floatDistance", &MessagePipPanel::floatDistance)
    .Field("floatDuration", &MessagePipPanel::floatDuration)
    .Operation("Show", &ShowText)
    .Operation("ShowLocalized", &ShowKey)
    .Operation("InterruptAndShow", &ShowAtOnce)
    .Operation("ClearQueue", &MessagePipPanel::ClearQueue)
    .Operation("HideImmediately", &MessagePipPanel::HideImmediately);
MAY_STAY_EMPTY(MessagePipPanel, "canvasGroup", "contentRect", "messageText");

// ---- getting ready

void MessagePipPanel::BindMissing() {
    if (!contentRect) contentRect = Object().FindPath("Content/MessagePip");
    if (!messageText) messageText = Object().TryGetBelow<Label>(true);
    // Added when it is missing, so in practice the content or the label is what can be lacking
    // below.
    if (!canvasGroup) canvasGroup = Object().GetOrAdd<CanvasGroup>();
}

void MessagePipPanel::EnsureInitialized() {
    if (_initialized) return;
    BindMissing();
    if (!contentRect || !messageText || !canvasGroup) {
        GameLog::LogError("MessagePipPanel: 缺少必要组件引用。", this);
        // _initialized stays false, so Hide does nothing and each later request looks for the
        // parts again. Finding them then isn't enough to play: the component must also be enabled
        // again.
        SetEnabled(false);
        return;
    }
    // Taken while the pip still stands where the scene put it. Once Hide or a tween has moved it,
    // the offset would become part of its resting place.
    _visibleAnchoredPosition = Pip().AnchoredPosition();
    _visibleLocalScale = contentRect->Transform().LocalScale();
    canvasGroup->SetBlocksPointer(false);
    canvasGroup->SetInteractable(false);
    _initialized = true;
}

bool MessagePipPanel::IsReady() {
    EnsureInitialized();
    // Asked after the set-up, since a failed set-up disables the component.
    return _initialized && IsActiveAndEnabled();
}

void MessagePipPanel::OnCreate() {
    EnsureInitialized();
    // After the place has been recorded; from here on the pip is invisible until a message is
    // played.
    Hide();
}
void MessagePipPanel::OnEnable() {
    // The event belongs to the class, not to one label, so OnTextChanged has to pick out its own.
    // OnDisable takes the subscription back.
    Label::TextChanged().Add(this, &MessagePipPanel::OnTextChanged);
}
void MessagePipPanel::OnDisable() {
    Label::TextChanged().Remove(this, &MessagePipPanel::OnTextChanged);
    // Playback ends before the parts are put in their hidden state, or a running tween could move
    // them again. Waiting messages are dropped, so the panel starts empty when it is enabled
    // again.
    StopPlayback();
    ClearQueue();
    Hide();
}
void MessagePipPanel::OnDestroy() {
    _activeSequence.Kill();
}

// ---- requests

void MessagePipPanel::Show(const std::string& message, PlayMode mode) {
    if (mode == PlayMode::Interrupt)
        InterruptAndShow(message);
    else
        Enqueue(message);
}

void MessagePipPanel::ShowLocalized(const std::string& key, TextArguments arguments) {
    ShowLocalizedFrom(defaultLocalizationTable, key, std::move(arguments));
}
void MessagePipPanel::ShowLocalizedFrom(const std::string& table, const std::string& key,
                                        TextArguments arguments) {
    ShowLocalizedFrom(table, key, defaultPlayMode, std::move(arguments));
}
void MessagePipPanel::ShowLocalizedFrom(const std::string& table, const std::string& key, PlayMode mode,
                                        TextArguments arguments) {
    if (mode == PlayMode::Interrupt)
        InterruptAndShowLocalizedFrom(table, key, false, std::move(arguments));
    else
        EnqueueLocalizedFrom(table, key, std::move(arguments));
}

void MessagePipPanel::Enqueue(const std::string& message) {
    // Checked before Add, so a blank text neither plays nor takes a turn in the queue.
    if (!IsBlank(message)) Add({.Message = message});
}
void MessagePipPanel::EnqueueLocalized(const std::string& key, TextArguments arguments) {
    EnqueueLocalizedFrom(defaultLocalizationTable, key, std::move(arguments));
}
void MessagePipPanel::EnqueueLocalizedFrom(const std::string& table, const std::string& key,
                                           TextArguments arguments) {
    if (!IsBlank(table) && !IsBlank(key)) Add(Localized(table, key, std::move(arguments)));
}

void MessagePipPanel::InterruptAndShow(const std::string& message, bool skipEnterAnimation) {
    // A blank text returns before Interrupt and so leaves the running message and the queue as
    // they are.
    if (!IsBlank(message)) Interrupt({.Message = message, .SkipEnterAnimation = skipEnterAnimation});
}
void MessagePipPanel::InterruptAndShowLocalized(const std::string& key, TextArguments arguments) {
    InterruptAndShowLocalizedFrom(defaultLocalizationTable, key, false, std::move(arguments));
}
void MessagePipPanel::InterruptAndShowLocalizedFrom(const std::string& table, const std::string& key,
                                                    bool skipEnterAnimation, TextArguments arguments) {
    if (IsBlank(table) || IsBlank(key)) return;
    MessageRequest request = Localized(table, key, std::move(arguments));
    request.SkipEnterAnimation = skipEnterAnimation;
    Interrupt(std::move(request));
}

void MessagePipPanel::Add(MessageRequest request) {
    if (!IsReady()) return;
    // _isPlaying covers the time from the start of Play to the end of the exit, so a request made
    // during the exit still waits its turn.
    if (_isPlaying)
        _pendingMessages.push_back(std::move(request));
    else
        StartPlayback(std::move(request));
}

void MessagePipPanel::Interrupt(MessageRequest request) {
    if (!IsReady()) return;
    // Without this the waiting messages stay, and Play goes on with them after the urgent one. The
    // message that is cut off isn't put back in either case.
    if (clearQueuedMessagesOnInterrupt) ClearQueue();
    StartPlayback(std::move(request));
}

void MessagePipPanel::HideImmediately() {
    EnsureInitialized();
    StopPlayback();
    ClearQueue();
    Hide();
}

// ---- one message

void MessagePipPanel::StopPlayback() {
    // The routine goes first, as it may be waiting for the sequence that is killed next. The float
    // isn't touched here; Play and Hide stop it themselves.
    _playRoutine.Stop();
    _playRoutine = {};
    _activeSequence.Kill();
    _activeSequence = {};
    _isPlaying = false;
}

void MessagePipPanel::StartPlayback(MessageRequest request) {
    // Two routines at once would fight over the same label and pip, so the old one ends before the
    // new one begins.
    StopPlayback();
    _playRoutine = StartRoutine(Play(std::move(request)));
}

Routine MessagePipPanel::Play(MessageRequest request) {
    _isPlaying = true;
    ShowText(request);
    // An interrupted message may have left its endless float running, and that would pull against
    // the entrance.
    StopFloat();
    if (request.SkipEnterAnimation) {
        // Straight to the resting state: fully opaque, no offset, scale as recorded.
        Place(1, 0, 1);
    } else {
        // The start values of Enter, whose tweens give just their targets. With the defaults the
        // pip begins invisible, 18 units off its place and at 95 % of its size.
        Place(0, enterOffsetY, enterScaleMultiplier);
        _activeSequence = Enter();
        co_await _activeSequence;
    }

    StartFloat();
    // Chosen once, when the stay begins: a message that arrives later doesn't shorten it. By
    // default a message takes 0.22 + 1 + 0.16 = 1.38 seconds if others wait, and 1.88 if none do.
    const double stay = _pendingMessages.empty() ? stayDuration : queuedStayDuration;
    // One of the two waits applies. RealDelay matches the unscaled tweens, so with ignoreTimeScale
    // messages also pass while the game is paused; a stay of 0 goes straight to the exit.
    if (stay > 0 && ignoreTimeScale) co_await RealDelay(stay);
    if (stay > 0 && !ignoreTimeScale) co_await Delay(stay);

    // The float and the exit both move the anchored position, so the float has to end first. The
    // exit then starts from wherever the float had got to.
    StopFloat();
    _activeSequence = Exit();
    co_await _activeSequence;

    _activeSequence = {};
    // Let go before StartPlayback below, whose StopPlayback would otherwise call Stop on the very
    // routine that is running here.
    _playRoutine = {};
    _isPlaying = false;
    Hide();
    if (_pendingMessages.empty()) co_return;
    // Moved out before pop_front destroys the element.
    MessageRequest next = std::move(_pendingMessages.front());
    _pendingMessages.pop_front();
    StartPlayback(std::move(next));
}

void MessagePipPanel::ShowText(const MessageRequest& request) {
    if (request.UseLocalization) {
        LocalizationKit::SetLocalization(messageText.Get(), request.TableName, request.LocalizationKey,
                                         request.LocalizationArguments);
    } else {
        // Or the last key's text would come back with the next change of language.
        if (auto* bound = messageText->TryGet<LocalizedText>()) bound->binding.Clear();
        messageText->SetText(request.Message);
    }
    // The new text can change the size of the pip, so the layout is redone now, before the
    // entrance starts.
    RebuildLayout();
}

void MessagePipPanel::RebuildLayout() {
    // From the inside out: the parent is laid out once the content is done. A parent without a
    // rect is left alone.
    Layouts::RebuildNow(*contentRect);
    SceneObject* parent = contentRect->Parent();
    if (parent && parent->Transform().TryRect()) Layouts::RebuildNow(*parent);
}

void MessagePipPanel::OnTextChanged(Label& label) {
    // Texts can also change outside ShowText, as a bound key does with the language. Other labels
    // are ignored.
    if (_initialized && messageText == &label && contentRect) RebuildLayout();
}

// ---- how it moves

RectTransform& MessagePipPanel::Pip() const {
    return contentRect->Transform().MakeRect();
}

void MessagePipPanel::Place(float alpha, float offsetY, float scaleMultiplier) {
    canvasGroup->SetAlpha(alpha);
    // Offsets and factors are applied to the recorded values, not the current ones, so repeated
    // calls don't add up.
    Pip().SetAnchoredPosition(_visibleAnchoredPosition + Vector2{0, offsetY});
    contentRect->Transform().SetLocalScale(_visibleLocalScale * scaleMultiplier);
}

void MessagePipPanel::Hide() {
    if (!_initialized) return;
    StopFloat();
    // While the whole panel is taken down its parts may be gone first.
    if (contentRect && canvasGroup) Place(0, exitOffsetY, exitScaleMultiplier);
}

void MessagePipPanel::StopFloat() {
    _floatTweener.Kill();
    _floatTweener = {};
}

void MessagePipPanel::StartFloat() {
    StopFloat();
    // Back to the resting place first, so that the float swings between there and floatDistance:
    // at a resting y of 20, between 20 and 28, with 1.2 seconds each way.
    Pip().SetAnchoredPosition(_visibleAnchoredPosition);
    // With -1 loops it doesn't end by itself; StopFloat has to kill it, or the link to the object
    // does when that goes.
    _floatTweener =
        AnchoredMoveYTo(contentRect->Transform(), _visibleAnchoredPosition.y + floatDistance, floatDuration)
            .SetEase(Ease::InOutSine)
            .SetLoops(-1, LoopKind::BackAndForth)
            .SetUnscaled(ignoreTimeScale)
            .LinkTo(Object());
}

Tween MessagePipPanel::Enter() {
    auto& pip = contentRect->Transform();
    Sequence enter;
    // Joined, so the three run side by side and the whole lasts enterDuration. OutBack lets the
    // scale overshoot a little before it settles.
    enter.Append(FadeTo(*canvasGroup, 1, enterDuration).SetEase(Ease::OutSine))
        .Join(AnchoredMoveTo(pip, _visibleAnchoredPosition, enterDuration).SetEase(Ease::OutQuad))
        .Join(ScaleTo(pip, _visibleLocalScale, enterDuration).SetEase(Ease::OutBack));
    enter.SetUnscaled(ignoreTimeScale).LinkTo(Object());
    return enter;
}

Tween MessagePipPanel::Exit() {
    auto& pip = contentRect->Transform();
    Sequence exit;
    // Ends in the same state that Hide sets, so the Hide that follows in Play causes no jump.
    exit.Append(FadeTo(*canvasGroup, 0, exitDuration).SetEase(Ease::InSine))
        .Join(AnchoredMoveTo(pip, _visibleAnchoredPosition + Vector2{0, exitOffsetY}, exitDuration)
                  .SetEase(Ease::InQuad))
        .Join(ScaleTo(pip, _visibleLocalScale * exitScaleMultiplier, exitDuration).SetEase(Ease::InCubic));
    exit.SetUnscaled(ignoreTimeScale).LinkTo(Object());
    return exit;
}

}  // namespace game
