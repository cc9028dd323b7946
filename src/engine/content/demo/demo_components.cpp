/*
 * Spinner turns its object by speed times frame time, and Countdown runs its operations when the
 * time is up; both are registered by name with their fields.
 */
#include "engine/content/demo/demo_components.h"

#include "engine/registry/register.h"
#include "engine/scene/transform.h"

namespace engine {

REGISTER_TYPE(Spinner)
    .Field("degreesPerSecond", &Spinner::degreesPerSecond)
    .Operation("Reverse", &Spinner::Reverse)
    .Operation("SetSpeed", &Spinner::SetSpeed);

void Spinner::OnUpdate() {
    Transform().Rotate(degreesPerSecond * Clock().Delta());
}

REGISTER_TYPE(Countdown)
    .Field("seconds", &Countdown::seconds)
    .Field("repeats", &Countdown::repeats)
    .Field("elapsed", &Countdown::elapsed);

void Countdown::OnUpdate() {
    left_ -= Clock().Delta();
    if (left_ > 0) return;
    // Adding keeps the overshoot: with 1 second to wait and -0.2 left, the next wait is 0.8.
    left_ += seconds;
    if (!repeats) SetEnabled(false);
    // Runs after the switch-off, so an operation that enables the countdown again has the last
    // word.
    elapsed.Run();
}

}  // namespace engine
