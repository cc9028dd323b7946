#include "ui/settlement/continue_endless_hover_bubble.h"

#include "core/language/localization_kit.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/text/label.h"
#include "presentation/audio/audio_manager.h"
#include "ui/hud/hover_info_bubble_panel.h"

#include <cmath>

namespace game {

REGISTER_TYPE(ContinueEndlessHoverBubble)
    .Field("highlightColor", &ContinueEndlessHoverBubble::highlightColor)
    .Field("highlightScale", &ContinueEndlessHoverBubble::highlightScale)
    .Field("highlightVisualScale", &ContinueEndlessHoverBubble::highlightVisualScale)
    .Field("playHoverAudio", &ContinueEndlessHoverBubble::playHoverAudio)
    .Field("bubble", &ContinueEndlessHoverBubble::bubble)
    .Field("label", &ContinueEndlessHoverBubble::label);
MAY_STAY_EMPTY(ContinueEndlessHoverBubble, "bubble", "label");

namespace {

constexpr const char* kTipKey = "ContinueEndlessTip";
// From the button's upper left corner.
constexpr Vector2 kBubbleOffset{-20, 20};

}  // namespace

void ContinueEndlessHoverBubble::OnCreate() {
    HoverHighlight::LetOnlyElementTakePointer(Object());
    if (!label) {
        const SceneObject* text = HoverHighlight::FindPart(Object(), "Text");
        label = (text ? *text : Object()).TryGetBelow<Label>(true);
    }
    highlight_.Attach(Object(), label.Get());
    if (!bubble) bubble = HoverHighlight::FindPart(Object(), "Bubble");
    if (bubble) bubble->SetActive(false);
}

void ContinueEndlessHoverBubble::OnPointerEnter(PointerEvent*) {
    if (playHoverAudio) Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_MouseHover);
    ShowBubble();
    SetHighlighted(true);
}

void ContinueEndlessHoverBubble::OnPointerExit(PointerEvent* event) {
    if (HoverHighlight::IsPointerStillInside(*this, event)) return;
    HideBubble();
    SetHighlighted(false);
}

void ContinueEndlessHoverBubble::SetHighlighted(bool isHighlighted) {
    highlight_.Set(isHighlighted, {highlightColor, highlightScale, highlightVisualScale});
}

void ContinueEndlessHoverBubble::ShowBubble() {
    if (!bubble) {
        if (auto* shared = HoverInfoBubblePanel::GetOrCreateInstance(&Object()))
            shared->ShowBubble(kTipKey, &Object(), kBubbleOffset, true, -1, true);
        return;
    }
    // The bubble is mirrored so that it grows to the left, and its text is mirrored back.
    RectTransform& rect = bubble->Transform().MakeRect();
    rect.SetAll({0, 1}, {0, 1}, {0, 0}, kBubbleOffset, rect.SizeDelta());
    const Vector3 scale = bubble->Transform().LocalScale();
    bubble->Transform().SetLocalScale({-std::fabs(scale.x), std::fabs(scale.y), 1});
    if (Label* text = bubble->TryGetBelow<Label>(true)) {
        text->Transform().SetLocalScale({-1, 1, 1});
        text->SetText(LocalizationKit::GetLocalizedTextOrOriginal("UI_Gameplay", kTipKey));
    }
    bubble->SetActive(true);
}

void ContinueEndlessHoverBubble::HideBubble() {
    if (bubble)
        bubble->SetActive(false);
    else if (auto* shared = HoverInfoBubblePanel::TryGetExisting())
        shared->HideBubble(&Object());
}

}  // namespace game
