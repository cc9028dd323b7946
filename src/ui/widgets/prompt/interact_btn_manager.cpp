/*
 * Shares one prompt object among many owners. Requests are kept in the order of first asking, and
 * a small state machine raises and sinks the prompt for the newest; a request that comes while it
 * sinks waits in the pending fields until FinishPopDown. Clicks are queued with their owner and
 * frame, and GetInteractionDown merges them with the key into one answer a frame for the owner
 * shown. Suppression hides the prompt but keeps the requests, so the newest returns when the last
 * suppressor lets go.
 */
#include "ui/widgets/prompt/interact_btn_manager.h"

#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/input/key_board_manager.h"
#include "ui/widgets/prompt/juicy_button.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(InteractBtnManager)
    .Field("dontDestroyOnLoad", &InteractBtnManager::dontDestroyOnLoad)
    .Field("interactBtn", &InteractBtnManager::interactBtn)
    .Field("animDuration", &InteractBtnManager::animDuration)
    .Field("offsetY", &InteractBtnManager::offsetY)
    .Field("screenSpaceAnchoredPosition", &InteractBtnManager::screenSpaceAnchoredPosition);

void InteractBtnManager::OnStart() {
    if (!interactBtn) return;
    _canvasGroup = interactBtn->TryGet<CanvasGroup>();
    _juicyButton = interactBtn->TryGet<JuicyButton>();

    const Canvas* canvas = interactBtn->TryGetAbove<Canvas>();
    RectTransform* rect = interactBtn->Transform().TryRect();
    if (rect && canvas && canvas->Root().Mode() != CanvasMode::World) {
        _screenButton = rect;
        rect->SetAnchors({1, 0}, {1, 0});
        rect->SetAnchoredPosition(screenSpaceAnchoredPosition);
    }

    if (_juicyButton) {
        _juicyButton->CanInteract = [this] { return CanClickPrompt(); };
        _juicyButton->Clicked.Add(this, &InteractBtnManager::QueuePromptClick);
    } else if ((_touchButton = interactBtn->TryGet<Button>())) {
        _touchButton->clicked.listeners.Add(this, &InteractBtnManager::QueuePromptClick);
    }
    // Resets what an early PopUp set up before the button's parts were looked up; the requests
    // themselves survive.
    ForceHide();
    // Somebody may have asked before this first frame.
    ShowLatestRequest();
}

void InteractBtnManager::OnDestroy() {
    if (_touchButton) _touchButton->clicked.listeners.Remove(this, &InteractBtnManager::QueuePromptClick);
    KillTweens();
    if (_juicyButton) {
        _juicyButton->Clicked.Remove(this, &InteractBtnManager::QueuePromptClick);
        // The lambda holds this, so the button must not keep it longer than the manager lives.
        _juicyButton->CanInteract = nullptr;
    }
    _requests.clear();
}

// ---- who asks

std::size_t InteractBtnManager::FindRequestIndex(const Tracked* owner) const {
    const auto found =
        std::ranges::find_if(_requests, [&](const auto& request) { return request.Owner == owner; });
    // An index equal to _requests.size() means not found; PopUp and RemoveRequest rely on that.
    return static_cast<std::size_t>(found - _requests.begin());
}

void InteractBtnManager::RemoveRequest(const Tracked* owner) {
    const std::size_t index = FindRequestIndex(owner);
    if (index < _requests.size()) _requests.erase(_requests.begin() + static_cast<std::ptrdiff_t>(index));
}

// Only dead owners at the end are dropped; those further down go when they become the newest. The
// result points into _requests and holds only until the vector changes.
const InteractBtnManager::PromptRequest* InteractBtnManager::TryGetLatestRequest() {
    while (!_requests.empty() && !_requests.back().Owner) _requests.pop_back();
    return _requests.empty() ? nullptr : &_requests.back();
}

void InteractBtnManager::PopUp(const Tracked* owner, Vector3 position) {
    if (!owner) return;
    const std::size_t index = FindRequestIndex(owner);
    const bool isNew = index == _requests.size();
    if (isNew) _requests.push_back({const_cast<Tracked*>(owner), position});
    _requests[index].Position = position;
    // An owner already known but neither shown nor waiting doesn't take the prompt back: if A
    // asks, then B, then A again, A's new position is stored and B stays.
    if (!_suppressionOwners.empty() || (!isNew && _currentOwner != owner && _pendingOwner != owner)) return;

    const Vector3 before = _targetPos;
    if (_currentOwner != owner) CancelPromptClick();
    _currentOwner = const_cast<Tracked*>(owner);
    _targetPos = position;

    constexpr float kMoved = 0.01f;
    switch (_state) {
        case State::Hidden: DoPopUp(); return;
        case State::Showing:
        case State::Visible:
            // In the world a new place starts the rise again from below; on the screen the corner
            // stays the same and only the owner changes.
            if (!_screenButton && (position - before).Length() > kMoved) DoPopUp();
            return;
        case State::Hiding:
            _pendingOwner = _currentOwner;
            _pendingPopUp = true;
            return;
    }
}

void InteractBtnManager::PopDown(const Tracked* owner) {
    if (!owner) return;
    RemoveRequest(owner);
    if (_pendingPopUp && _pendingOwner == owner) {
        _pendingPopUp = false;
        _pendingOwner = nullptr;
    }
    if (_currentOwner != owner) return;
    if (const PromptRequest* latest = TryGetLatestRequest()) return ShowRequest(*latest);
    _pendingPopUp = false;
    if (IsVisible()) DoPopDown();
}

void InteractBtnManager::SetSuppressed(Locker owner, bool suppressed) {
    if (!owner) return;
    if (suppressed) {
        // A set of identities: one owner who suppresses twice needs one release, two owners need
        // one each.
        _suppressionOwners.insert(owner.Identity());
        ForceHide();
    } else if (_suppressionOwners.erase(owner.Identity()) > 0 && _suppressionOwners.empty()) {
        ShowLatestRequest();
    }
}

void InteractBtnManager::ShowLatestRequest() {
    if (!_suppressionOwners.empty()) return;
    if (const PromptRequest* latest = TryGetLatestRequest()) ShowRequest(*latest);
}

void InteractBtnManager::ShowRequest(const PromptRequest& request) {
    CancelPromptClick();
    _currentOwner = request.Owner;
    _targetPos = request.Position;
    // A sinking prompt finishes first, and FinishPopDown then raises it for the pending owner.
    _pendingPopUp = _state == State::Hiding;
    _pendingOwner = _pendingPopUp ? _currentOwner : nullptr;
    if (!_pendingPopUp) DoPopUp();
}

// ---- coming and going

void InteractBtnManager::KillTweens() {
    _moveTween.Kill();
    _fadeTween.Kill();
    _moveTween = _fadeTween = {};
}

void InteractBtnManager::FadeTo(float alpha, void (InteractBtnManager::*then)()) {
    // Without a canvas group there is nothing to wait for, but the state must still move on, so
    // the next step runs within this call.
    if (!_canvasGroup) return (this->*then)();
    _fadeTween = engine::FadeTo(*_canvasGroup, alpha, animDuration).SetUnscaled().OnComplete([this, then] {
        (this->*then)();
    });
}

void InteractBtnManager::DoPopUp() {
    if (!interactBtn) return;
    // A fade left running would still call its next step, and an old FinishPopDown would hide the
    // prompt that has just come up.
    KillTweens();
    CancelPromptClick();
    _pendingOwner = nullptr;
    _pendingPopUp = false;
    _state = State::Showing;
    // In the world it starts offsetY below its place: for a target y of 3 and the default 0.5 it
    // rises from 2.5 to 3.
    if (_screenButton)
        _screenButton->SetAnchoredPosition(screenSpaceAnchoredPosition);
    else
        interactBtn->Transform().SetPosition({_targetPos.x, _targetPos.y - offsetY, _targetPos.z});

    interactBtn->SetActive(true);
    if (_canvasGroup) {
        _canvasGroup->SetAlpha(0);
        _canvasGroup->SetBlocksPointer(true);
    }
    if (!_screenButton)
        _moveTween = MoveYTo(interactBtn->Transform(), _targetPos.y, animDuration).SetUnscaled();
    FadeTo(1, &InteractBtnManager::BecomeVisible);
}

void InteractBtnManager::DoPopDown() {
    if (!interactBtn) return;
    KillTweens();
    CancelPromptClick();
    _state = State::Hiding;
    if (_canvasGroup) _canvasGroup->SetBlocksPointer(false);
    if (!_screenButton) {
        auto& place = interactBtn->Transform();
        // Sinks from where it is now, so a rise that is cut short doesn't jump first.
        _moveTween = MoveYTo(place, place.Position().y - offsetY, animDuration).SetUnscaled();
    }
    FadeTo(0, &InteractBtnManager::FinishPopDown);
}

void InteractBtnManager::FinishPopDown() {
    if (interactBtn) interactBtn->SetActive(false);
    _state = State::Hidden;
    // The pending owner must be taken over before DoPopUp, which clears both pending fields.
    _currentOwner = _pendingPopUp ? _pendingOwner : nullptr;
    if (_pendingPopUp) DoPopUp();
}

void InteractBtnManager::ForceHide() {
    KillTweens();
    CancelPromptClick();
    _pendingPopUp = false;
    _pendingOwner = _currentOwner = nullptr;
    if (interactBtn) interactBtn->SetActive(false);
    _state = State::Hidden;
}

// ---- clicks

bool InteractBtnManager::CanClickPrompt() const {
    return IsActiveAndEnabled() && interactBtn && interactBtn->IsActive() && IsVisible() && _currentOwner &&
           _suppressionOwners.empty() && !GameplayInputGate::IsLocked();
}

void InteractBtnManager::QueuePromptClick() {
    const std::int32_t frame = Clock().Frame();
    // Once this owner has been answered in this frame, a further click isn't queued, or it would
    // count again in the next frame.
    if (!CanClickPrompt() || (_lastActivatedOwner == _currentOwner && _lastActivatedFrame == frame)) return;
    _mouseClickOwner = _currentOwner;
    _mouseClickFrame = frame;
}

void InteractBtnManager::CancelPromptClick() {
    _mouseClickOwner = nullptr;
    _mouseClickFrame = -1;
    // A press still held is dropped too, so that it can't end as a click for the next owner.
    if (_juicyButton) _juicyButton->CancelPointerPress();
}

bool InteractBtnManager::TakeClick(const Tracked* owner) {
    // Owners may ask before the click in its own frame, so it also counts in the next one.
    if (_mouseClickFrame < Clock().Frame() - 1 || !CanClickPrompt()) _mouseClickOwner = nullptr;
    if (!owner || _mouseClickOwner != owner || _currentOwner != owner) return false;
    _mouseClickOwner = nullptr;
    return true;
}

bool InteractBtnManager::GetInteractionDown(const Tracked* owner) {
    const KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    const bool isKeyDown = keys && keys->GetKeyDown(EKeyBoardType::Interact);
    InteractBtnManager* prompt = TryGetExisting();
    if (!prompt) return isKeyDown;

    // Asked even when the key is down: the queued click is used up along with it and gives no
    // second answer in the next frame.
    const bool isClicked = prompt->TakeClick(owner);
    if (prompt->_currentOwner != owner) return isKeyDown;
    const std::int32_t frame = prompt->Clock().Frame();
    if (!isClicked && !isKeyDown) return false;
    if (owner && prompt->_lastActivatedOwner == owner && prompt->_lastActivatedFrame == frame) return false;
    prompt->_lastActivatedOwner = const_cast<Tracked*>(owner);
    prompt->_lastActivatedFrame = frame;
    return true;
}

}  // namespace game
