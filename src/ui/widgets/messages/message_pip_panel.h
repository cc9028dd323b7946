#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"
#include "engine/language/text_argument.h"
#include "engine/scene/routine.h"
#include "engine/tween/tween.h"

#include <deque>

namespace engine {
class CanvasGroup;
class Label;
class RectTransform;
}  // namespace engine

namespace game {

// Short messages, one at a time: each floats in, stays a moment and fades. New ones wait their turn, or take
// over at once. Blank texts and keys are ignored.
class MessagePipPanel : public Component {
public:
    enum class PlayMode : std::int32_t { Queue, Interrupt };

    struct MessageRequest {
        std::string Message;
        std::string TableName, LocalizationKey;
        TextArguments LocalizationArguments;
        bool UseLocalization = false;
        bool SkipEnterAnimation = false;
    };

    // What moves; none: the child "Content/MessagePip".
    Ref<SceneObject> contentRect;
    // None: the first label below.
    Ref<Label> messageText;
    Ref<CanvasGroup> canvasGroup;
    PlayMode defaultPlayMode = PlayMode::Queue;
    bool ignoreTimeScale = true;
    bool clearQueuedMessagesOnInterrupt = false;
    std::string defaultLocalizationTable = "UI_Gameplay";
    float enterDuration = 0.22f;
    float stayDuration = 1.5f;
    // While others wait.
    float queuedStayDuration = 1;
    float exitDuration = 0.16f;
    float enterOffsetY = -18, exitOffsetY = -22;
    float enterScaleMultiplier = 0.95f, exitScaleMultiplier = 0.95f;
    float floatDistance = 8;
    float floatDuration = 1.2f;

    // ---- as the play mode says
    void Show(const std::string& message) { Show(message, defaultPlayMode); }
    void Show(const std::string& message, PlayMode mode);
    void ShowLocalized(const std::string& key, TextArguments arguments = {});
    void ShowLocalizedFrom(const std::string& table, const std::string& key, TextArguments arguments = {});
    void ShowLocalizedFrom(const std::string& table, const std::string& key, PlayMode mode,
                           TextArguments arguments = {});

    // ---- now when nothing is shown, else after the others
    void Enqueue(const std::string& message);
    void EnqueueLocalized(const std::string& key, TextArguments arguments = {});
    void EnqueueLocalizedFrom(const std::string& table, const std::string& key, TextArguments arguments = {});

    // ---- in place of the one that is shown; those that wait go on afterwards
    void InterruptAndShow(const std::string& message, bool skipEnterAnimation = false);
    void InterruptAndShowImmediately(const std::string& message) { InterruptAndShow(message, true); }
    void InterruptAndShowLocalized(const std::string& key, TextArguments arguments = {});
    void InterruptAndShowLocalizedFrom(const std::string& table, const std::string& key,
                                       bool skipEnterAnimation = false, TextArguments arguments = {});

    void ClearQueue() { _pendingMessages.clear(); }
    void HideImmediately();
    bool IsPlaying() const { return _isPlaying; }
    std::int32_t PendingCount() const { return static_cast<std::int32_t>(_pendingMessages.size()); }

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;
    void OnDestroy() override;

private:
    // Ready to play: complete, enabled and on a live object.
    bool IsReady();
    void EnsureInitialized();
    void BindMissing();

    void Add(MessageRequest request);
    void Interrupt(MessageRequest request);
    void StartPlayback(MessageRequest request);
    void StopPlayback();
    Routine Play(MessageRequest request);
    void ShowText(const MessageRequest& request);
    void RebuildLayout();
    void OnTextChanged(Label& label);

    RectTransform& Pip() const;
    // Alpha, place and size in one go.
    void Place(float alpha, float offsetY, float scaleMultiplier);
    void Hide();
    void StartFloat();
    void StopFloat();
    Tween Enter();
    Tween Exit();

    std::deque<MessageRequest> _pendingMessages;
    RoutineHandle _playRoutine;
    Tween _activeSequence, _floatTweener;
    // As the scene has it.
    Vector2 _visibleAnchoredPosition;
    Vector3 _visibleLocalScale;
    bool _initialized = false;
    bool _isPlaying = false;
};

}  // namespace game
