/*
 * Shows a switch as on or off by swapping its background and placing the knob, either at once or
 * with a tween.
 */
#include "meta/sliding_knob.h"

#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/graphics/image.h"

namespace game {

REGISTER_TYPE(SlidingKnob)
    .Field("switchRect", &SlidingKnob::switchRect)
    .Field("bgImage", &SlidingKnob::bgImage)
    .Field("bgOn", &SlidingKnob::bgOn)
    .Field("bgOff", &SlidingKnob::bgOff)
    .Field("moveDuration", &SlidingKnob::moveDuration)
    .Field("moveEase", &SlidingKnob::moveEase);

void SlidingKnob::ApplyVisualState(bool isOn, bool animate) {
    if (bgImage) bgImage->SetSprite(isOn ? bgOn : bgOff);
    // Stopped before the knob is placed, or an earlier slide would go on pulling it to the old
    // side.
    move_.Kill();
    if (!switchRect) return;
    RectTransform& knob = switchRect->Transform().MakeRect();
    // Only x changes, from -16 to 16 when switched on; y stays as laid out.
    const Vector2 place{isOn ? OnPosX : OffPosX, knob.AnchoredPosition().y};
    if (animate)
        move_ = AnchoredMoveTo(switchRect->Transform(), place, moveDuration).SetEase(moveEase).SetUnscaled();
    else
        knob.SetAnchoredPosition(place);
}

}  // namespace game
