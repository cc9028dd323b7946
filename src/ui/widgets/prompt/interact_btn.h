#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"
#include "engine/ui/pointer/pointer_handlers.h"

namespace game {

// Makes any button breathe while nobody touches it, shrink under a press and spring back.
class InteractBtn : public Component, public PointerDownHandler, public PointerUpHandler {
public:
    float breathScale = 1.08f, breathDuration = 0.8f;
    float pressScale = 0.85f, pressDuration = 0.08f;
    Vector3 punchScale{0.2f, 0.2f, 0};
    float punchDuration = 0.35f;
    std::int32_t punchVibrato = 6;
    float punchElasticity = 0.6f;

    void OnPointerDown(PointerEvent* event) override;
    void OnPointerUp(PointerEvent* event) override;

    void OnEnable() override;
    void OnDisable() override;

private:
    void Breathe();
    void Punch();

    Tween _breathTween, _pressTween;
    bool _isPressed = false;
};

}  // namespace game
