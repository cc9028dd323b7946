/*
 * Hides and restores the contents of one module and swaps two eye buttons to match. Hide remembers
 * the children that it switches off, and RestoreContents brings back just those. Hide and Show
 * animate the swap, while ShowAtOnce and PrepareToggleEntrance set the eyes directly. Bind has to
 * come first, since Hide uses the module and the click handler without checking them.
 */
#include "skills/loot/hide_toggle_state.h"

#include "engine/scene/rect_transform.h"
#include "engine/tween/tween.h"
#include "engine/ui/widgets/button.h"

namespace game {
namespace {

constexpr std::string_view HideButtonObjectName = "HideButton", OpenEyeObjectName = "OpenEye",
                           CloseEyeObjectName = "CloseEye";
// One half of a swap: an eye shrinks and then the other grows, 0.5 seconds in all.
constexpr float HideToggleDuration = 0.25f;

void SetEye(SceneObject* eye, bool isShown) {
    if (!eye) return;
    // A tween still running would go on changing the scale that is set below.
    KillTweens(eye->Transform());
    eye->SetActive(isShown);
    eye->Transform().SetLocalScale(isShown ? Vector3::One() : Vector3());
}

}  // namespace

void HideToggleState::Bind(SceneObject& module, std::function<void()> toggled,
                           std::function<void()> settled) {
    ModuleRoot = module;
    holder_ = module.FindChild(HideButtonObjectName);
    OpenButton = holder_ ? holder_->FindChild(OpenEyeObjectName) : nullptr;
    CloseButton = holder_ ? holder_->FindChild(CloseEyeObjectName) : nullptr;
    toggled_ = std::move(toggled);
    settled_ = std::move(settled);
    if (OpenButton) clicks_ += OpenButton->Get<Button>().clicked.listeners.Subscribe([this] { Hide(); });
    if (CloseButton) clicks_ += CloseButton->Get<Button>().clicked.listeners.Subscribe([this] { Show(); });
    SetEyes(true, false);
}

void HideToggleState::Hide() {
    if (!isPanelVisible_) return;
    isPanelVisible_ = false;
    // The eyes' holder is left out, or the closed eye would vanish with the rest. A child that is
    // already off isn't recorded, so Show doesn't switch it on by mistake.
    for (int i = 0; i < ModuleRoot->ChildCount(); ++i)
        if (SceneObject& child = ModuleRoot->Child(i); child.IsActiveSelf() && holder_ != &child) {
            ActiveContentsBeforeHide.emplace_back(child);
            child.SetActive(false);
        }
    SwapEyes(OpenButton, CloseButton);
    toggled_();
}

void HideToggleState::Show() {
    if (isPanelVisible_) return;
    RestoreContents();
    SwapEyes(CloseButton, OpenButton);
    toggled_();
}

void HideToggleState::ShowAtOnce() {
    RestoreContents();
    SetEyes(true, false);
}

void HideToggleState::PrepareToggleEntrance() {
    RestoreContents();
    SetEyes(false, false);
}

void HideToggleState::PlayToggleEntrance() {
    SetEyes(false, false);
    if (OpenButton) GrowIn(*OpenButton);
}

void HideToggleState::SetHeight(float height) {
    if (!holder_) return;
    RectTransform& rect = holder_->Transform().MakeRect();
    rect.SetAnchoredPosition({rect.AnchoredPosition().x, height});
}

void HideToggleState::RestoreContents() {
    isPanelVisible_ = true;
    // The exchange empties the list, so a second call switches nothing on. Contents destroyed in
    // the meantime are passed over.
    for (const Ref<SceneObject>& content : std::exchange(ActiveContentsBeforeHide, {}))
        if (content) content->SetActive(true);
}

void HideToggleState::SetEyes(bool hasOpenEye, bool hasClosedEye) {
    SetEye(OpenButton.Get(), hasOpenEye);
    SetEye(CloseButton.Get(), hasClosedEye);
}

void HideToggleState::SwapEyes(const Ref<SceneObject>& leaving, const Ref<SceneObject>& coming) {
    // Both callers have already updated the visibility flag, so it tells which eye belongs here
    // when there is no pair to animate.
    if (!leaving || !coming) return SetEyes(isPanelVisible_, !isPanelVisible_);
    // A quick second click can come in the middle of a swap; the older tween would otherwise
    // finish and bring in the wrong eye.
    KillTweens(leaving->Transform());
    KillTweens(coming->Transform());
    // Unscaled time keeps the eyes moving while game time stands still. The completion uses this
    // object, which must therefore outlive the tween.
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
