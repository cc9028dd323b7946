#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/time/cancellation.h"
#include "engine/time/task.h"
#include "engine/tween/tween.h"

#include <deque>
#include <string>

namespace engine {
class CanvasGroup;
class Label;
}  // namespace engine

namespace game {

// Fades texts in and out, one after the other. All of its kind share one queue, which outlives scenes.
class NotificationText : public Component {
public:
    Ref<CanvasGroup> canvasGroup;
    Ref<Label> text;
    float fadeDuration = 0.3f;
    float displayDuration = 1.2f;
    float displayDurationIfPending = 0.65f;

    // Not twice while the same text is the next one.
    static void Push(const std::string& message);
    static void ClearAll() { pendingTexts.clear(); }
    static std::string Pop();
    static std::int32_t PendingCount() { return static_cast<std::int32_t>(pendingTexts.size()); }

    void ShowNext();
    bool IsShowing() const { return showing; }

    void OnCreate() override;
    void OnUpdate() override;
    void OnDestroy() override;

private:
    // Ends with the token, and touches nothing of the component afterwards.
    Task<> ShowNextAsync(CancellationToken token);
    void Fade(float alpha);

    bool showing = false;
    Tween currentSequence;
    CancellationSource life_;
    static std::deque<std::string> pendingTexts;
};

}  // namespace game
