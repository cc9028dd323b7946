#pragma once

#include "core/scene/singleton.h"
#include "engine/base/vector.h"
#include "engine/tween/tween.h"
#include "field/grid/input/gameplay_input_gate.h"

#include <unordered_set>
#include <vector>

namespace engine {
class Button;
class CanvasGroup;
class RectTransform;
}  // namespace engine

namespace game {

class JuicyButton;

// The one "press E" of a scene, shared by all that the player can walk up to. Each of them calls PopUp when
// the player comes near, PopDown when he leaves, and asks GetInteractionDown every frame. The newest request
// is shown.
class InteractBtnManager : public Singleton<InteractBtnManager> {
public:
    enum class State { Hidden, Showing, Visible, Hiding };
    struct PromptRequest {
        Ref<Tracked> Owner;
        Vector3 Position;
    };

    // The prompt: an object with a canvas group, and a JuicyButton or a plain button. On a canvas of the
    // screen it stands in the lower right corner, on one of the world above whoever asks.
    Ref<SceneObject> interactBtn;
    float animDuration = 0.2f;
    // How far below its place it comes from and goes to, in world units.
    float offsetY = 0.5f;
    Vector2 screenSpaceAnchoredPosition{-204, 252};

    // A second call only moves the request. Null is ignored in all of these.
    void PopUp(const Tracked* owner, Vector3 position);
    void PopDown(const Tracked* owner);
    // Hidden while anybody suppresses it; requests are kept meanwhile.
    void SetSuppressed(Locker owner, bool suppressed);
    void ForceHide();
    bool IsVisible() const { return _state == State::Showing || _state == State::Visible; }

    // Whether the player interacts with the owner in this frame, by key or by a click on the prompt; without
    // a prompt in the scene the key alone counts.
    static bool GetInteractionDown(const Tracked* owner);

    void OnStart() override;
    void OnDestroy() override;

private:
    bool TakeClick(const Tracked* owner);

    void ShowLatestRequest();
    void ShowRequest(const PromptRequest& request);
    // Null when nobody asks any more; forgets those who are gone.
    const PromptRequest* TryGetLatestRequest();
    std::size_t FindRequestIndex(const Tracked* owner) const;
    void RemoveRequest(const Tracked* owner);
    void DoPopUp();
    void DoPopDown();
    void FinishPopDown();
    void FadeTo(float alpha, void (InteractBtnManager::*then)());
    void KillTweens();
    void BecomeVisible() { _state = State::Visible; }

    bool CanClickPrompt() const;
    void QueuePromptClick();
    void CancelPromptClick();

    // Set while the prompt lies on a canvas of the screen.
    RectTransform* _screenButton = nullptr;
    Ref<Button> _touchButton;
    Ref<JuicyButton> _juicyButton;
    Ref<CanvasGroup> _canvasGroup;
    Tween _moveTween, _fadeTween;

    Ref<Tracked> _mouseClickOwner;
    std::int32_t _mouseClickFrame = -1;
    Ref<Tracked> _lastActivatedOwner;
    std::int32_t _lastActivatedFrame = -1;

    State _state = State::Hidden;
    Vector3 _targetPos;
    // Waits for the prompt to sink before it comes up again.
    bool _pendingPopUp = false;
    Ref<Tracked> _currentOwner, _pendingOwner;
    std::unordered_set<const void*> _suppressionOwners;
    // Oldest first; one for each owner.
    std::vector<PromptRequest> _requests;
};

}  // namespace game
