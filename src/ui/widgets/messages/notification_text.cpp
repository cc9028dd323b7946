/*
 * Shows texts from a static queue by fading one label in and out. Push fills the queue from
 * anywhere; OnUpdate of an idle component starts ShowNextAsync, which pops one text and takes it
 * through fade in, stay and fade out. The showing flag keeps a component to one text at a time,
 * while several components would share the texts out between them.
 */
#include "ui/widgets/messages/notification_text.h"

#include "core/logging/game_log.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/scene/object.h"
#include "engine/time/waits.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/text/label.h"

namespace game {

std::deque<std::string> NotificationText::pendingTexts;

REGISTER_TYPE(NotificationText)
    .Field("canvasGroup", &NotificationText::canvasGroup)
    .Field("text", &NotificationText::text)
    .Field("fadeDuration", &NotificationText::fadeDuration)
    .Field("displayDuration", &NotificationText::displayDuration)
    .Field("displayDurationIfPending", &NotificationText::displayDurationIfPending);
MAY_STAY_EMPTY(NotificationText, "canvasGroup", "text");

void NotificationText::Push(const std::string& message) {
    // Just the front is compared: with "a", "b" waiting, another "a" is dropped but another "b" is
    // added. A text already popped for display can be queued again.
    if (pendingTexts.empty() || pendingTexts.front() != message) pendingTexts.push_back(message);
}

std::string NotificationText::Pop() {
    if (pendingTexts.empty()) ThrowInvalidOperation("Queue empty.");
    std::string oldest = std::move(pendingTexts.front());
    pendingTexts.pop_front();
    return oldest;
}

void NotificationText::OnCreate() {
    if (!canvasGroup) canvasGroup = TryGet<CanvasGroup>();
    if (!text) text = Object().TryGetBelow<Label>();
    if (canvasGroup) canvasGroup->SetAlpha(0);
}

void NotificationText::OnUpdate() {
    if (showing || pendingTexts.empty()) return;
    GameLog::LogInfo("ShowNext");
    ShowNext();
}

void NotificationText::OnDestroy() {
    // First the task, which waits for the fade to end.
    life_.Cancel();
    currentSequence.Kill();
}

void NotificationText::ShowNext() {
    if (!showing) ShowNextAsync(life_.Token()).Detach();
}

void NotificationText::Fade(float alpha) {
    // The old fade ends first, so that two don't drive the same alpha.
    currentSequence.Kill();
    currentSequence = {};
    if (canvasGroup) currentSequence = FadeTo(*canvasGroup, alpha, fadeDuration).SetUnscaled();
}

Task<> NotificationText::ShowNextAsync(CancellationToken token) {
    if (pendingTexts.empty()) co_return;
    // Set before the first wait, so that the next OnUpdate doesn't start a second task.
    showing = true;
    const std::string message = Pop();
    if (text) text->SetText(message);

    Fade(1);
    while (!currentSequence.IsDone()) co_await NextFrame(token);

    // Decided after the fade in; a text pushed later doesn't shorten the stay.
    const float seconds = pendingTexts.empty() ? displayDuration : displayDurationIfPending;
    // The cast cuts to whole milliseconds: 1.2 seconds give 1200, 0.0005 give 0.
    const double milliseconds = static_cast<std::int32_t>(seconds * 1000);
    co_await RealDelay(milliseconds / 1000, token);

    Fade(0);
    while (!currentSequence.IsDone()) co_await NextFrame(token);
    // Frees OnUpdate to start the next text, so the label doesn't change before the fade out is
    // done.
    showing = false;
}

}  // namespace game
