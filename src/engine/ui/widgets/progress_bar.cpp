#include "engine/ui/widgets/progress_bar.h"

#include "engine/base/numbers.h"
#include "engine/scene/object.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/bar_geometry.h"

namespace engine {

void ProgressBar::Show(float value) {
    shown_ = value;
    if (Label* text = text_.Get(); text && !hasOwnText_)
        text->SetText(std::to_string(RoundToInt(value * textMultiplier)));
    SceneObject* fill = fill_.Get();
    if (!fill) return;
    auto* image = fill->TryGet<Image>();
    if (image && image->Kind() == ImageKind::Filled)
        image->SetFillAmount(value);
    else
        bar::Stretch(*fill, SlideDirection::LeftToRight, 0, value);
}

void ProgressBar::SetFillObject(Ref<SceneObject> fill) {
    fill_ = std::move(fill);
    // While a bar is being copied, the copy still refers to the original's parts.
    if (IsLive()) Show(shown_);
}

void ProgressBar::SetTextLabel(Ref<Label> label) {
    text_ = std::move(label);
}

void ProgressBar::SetValueText(std::string_view text) {
    hasOwnText_ = true;
    if (Label* label = text_.Get()) label->SetText(text);
}

void ProgressBar::SetFill(float value) {
    value_ = Clamp01(value);
    hasOwnText_ = false;
    wasSet_ = true;
    isMoving_ = false;
    Show(value_);
}

void ProgressBar::AnimateFill(float value) {
    value_ = Clamp01(value);
    hasOwnText_ = false;
    wasSet_ = true;
    isMoving_ = shown_ != value_ && animationSeconds > 0;
    from_ = shown_;
    elapsed_ = 0;
    if (!isMoving_) Show(value_);
}

void ProgressBar::OnStart() {
    if (wasSet_) return;
    if (setsInitialFill)
        SetFill(initialFill);
    else
        Show(shown_);
}

void ProgressBar::OnUpdate() {
    if (!isMoving_) return;
    elapsed_ += Clock().UnscaledDelta();
    const float left = 1 - Clamp01(elapsed_ / animationSeconds);
    // Fast at first, so that a hit is felt.
    Show(value_ + (from_ - value_) * left * left);
    isMoving_ = left > 0;
}

}  // namespace engine
