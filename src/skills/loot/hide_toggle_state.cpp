#include "skills/loot/hide_toggle_state.h"

#include "engine/scene/rect_transform.h"
#include "engine/tween/tween.h"
#include "engine/ui/widgets/button.h"

namespace game {
namespace {

constexpr float HideToggleDuration = 0.25f;

void SetEye(SceneObject* eye, bool isShown) {
    if (!eye) return;
    KillTweens(eye->Transform());
    eye->SetActive(isShown);
    eye->Transform().SetLocalScale(isShown ? Vector3::One() : Vector3());
}

}  // namespace

void HideToggleState::Bind(SceneObject& module, std::function<void()> toggled,
                           std::function<void()> settled) {
    module_ = module;
    holder_ = module.FindChild("HideButton");
    openEye_ = module.FindPath("HideButton/OpenEye");
    closeEye_ = module.FindPath("HideButton/CloseEye");
    toggled_ = std::move(toggled);
    settled_ = std::move(settled);
    if (openEye_) clicks_ += openEye_->Get<Button>().clicked.listeners.Subscribe([this] { Hide(); });
    if (closeEye_) clicks_ += closeEye_->Get<Button>().clicked.listeners.Subscribe([this] { Show(); });
    SetEyes(true, false);
}

void HideToggleState::Hide() {
    if (!isPanelVisible_) return;
    isPanelVisible_ = false;
    for (int i = 0; i < module_->ChildCount(); ++i)
        if (SceneObject& child = module_->Child(i); child.IsActiveSelf() && holder_ != &child) {
            activeContentsBeforeHide_.emplace_back(child);
            child.SetActive(false);
        }
    SwapEyes(openEye_, closeEye_);
    toggled_();
}

void HideToggleState::Show() {
    if (isPanelVisible_) return;
    RestoreContents();
    SwapEyes(closeEye_, openEye_);
    toggled_();
}

void HideToggleState::ShowAtOnce() {
    RestoreContents();
    SetEyes(true, false);
}

void HideToggleState::PrepareEntrance() {
    RestoreContents();
    SetEyes(false, false);
}

void HideToggleState::PlayEntrance() {
    SetEyes(false, false);
    if (openEye_) GrowIn(*openEye_);
}

void HideToggleState::SetHeight(float height) {
    if (!holder_) return;
    RectTransform& rect = holder_->Transform().MakeRect();
    rect.SetAnchoredPosition({rect.AnchoredPosition().x, height});
}

void HideToggleState::RestoreContents() {
    isPanelVisible_ = true;
    for (const Ref<SceneObject>& content : std::exchange(activeContentsBeforeHide_, {}))
        if (content) content->SetActive(true);
}

void HideToggleState::SetEyes(bool hasOpenEye, bool hasClosedEye) {
    SetEye(openEye_.Get(), hasOpenEye);
    SetEye(closeEye_.Get(), hasClosedEye);
}

void HideToggleState::SwapEyes(const Ref<SceneObject>& leaving, const Ref<SceneObject>& coming) {
    if (!leaving || !coming) return SetEyes(isPanelVisible_, !isPanelVisible_);
    KillTweens(leaving->Transform());
    KillTweens(coming->Transform());
    ScaleTo(leaving->Transform(), 0.0f, HideToggleDuration)
        .SetEase(Ease::InBack)
        .SetUnscaled()
        .OnComplete([this, leaving, coming] {
            leaving->SetActive(false);
            GrowIn(*coming);
        });
}

void HideToggleState::GrowIn(SceneObject& eye) {
    eye.SetActive(true);
    eye.Transform().SetLocalScale({});
    ScaleTo(eye.Transform(), 1.0f, HideToggleDuration)
        .SetEase(Ease::OutBack)
        .SetUnscaled()
        .OnComplete(settled_);
}

}  // namespace game
