#include "ui/settlement/continue_endless_hover_bubble.h"

#include "core/language/localization_kit.h"
#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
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

namespace {

constexpr const char* kTipKey = "ContinueEndlessTip";
// From the button's upper left corner.
constexpr Vector2 kBubbleOffset{-20, 20};

SceneObject* FindEither(const SceneObject& root, std::string_view path, std::string_view otherPath) {
    SceneObject* found = root.FindPath(path);
    return found ? found : root.FindPath(otherPath);
}

}  // namespace

void ContinueEndlessHoverBubble::OnCreate() {
    for (Graphic* graphic : Object().GetAllBelow<Graphic>(true))
        if (&graphic->Object() != &Object()) graphic->SetPointerTarget(false);

    visual_ = FindEither(Object(), "Motion/Visual", "Visual");
    if (const auto* button = TryGet<Button>(); !visual_ && button && button->TargetGraphic())
        visual_ = button->TargetGraphic()->Object();
    if (visual_ == &Object() || Approximately(highlightVisualScale, 1.0f)) visual_ = nullptr;
    if (visual_) normalVisualScale_ = visual_->Transform().LocalScale();

    if (!label) {
        const SceneObject* text = FindEither(Object(), "Text", "Motion/Text");
        label = (text ? *text : Object()).TryGetBelow<Label>(true);
    }
    if (label) {
        normalColor_ = label->Color();
        normalScale_ = label->Transform().LocalScale();
    }
    if (!bubble) bubble = FindEither(Object(), "Bubble", "Motion/Bubble");
    if (bubble) bubble->SetActive(false);
}

void ContinueEndlessHoverBubble::OnPointerEnter(PointerEvent*) {
    if (playHoverAudio) Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_MouseHover);
    ShowBubble();
    SetHighlighted(true);
}

void ContinueEndlessHoverBubble::OnPointerExit(PointerEvent* event) {
    if (event && ContainsScreenPoint(Transform().MakeRect(), event->position, CameraOf(Transform()))) return;
    HideBubble();
    SetHighlighted(false);
}

void ContinueEndlessHoverBubble::SetHighlighted(bool isHighlighted) {
    if (std::exchange(isHighlighted_, isHighlighted) == isHighlighted) return;
    if (visual_)
        visual_->Transform().SetLocalScale(normalVisualScale_ * (isHighlighted ? highlightVisualScale : 1));
    if (!label) return;
    label->SetColor(isHighlighted ? highlightColor : normalColor_);
    if (!Approximately(highlightScale, 1.0f))
        label->Transform().SetLocalScale(normalScale_ * (isHighlighted ? highlightScale : 1));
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
