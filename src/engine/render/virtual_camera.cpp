/*
 * Picks the virtual camera that was enabled last in a world and moves the real camera to it, with
 * blends and jolts. Virtual cameras enter and leave a list in their world as they go live or not.
 * In each late update the brain compares the end of that list with its top layer, adds a layer
 * when they differ, lets the shots in its layers follow their targets, and mixes the views from
 * the bottom up. The jolt is added last, when the result is written to the camera, so it never
 * enters a layer.
 */
#include "engine/render/virtual_camera.h"

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/smoothing.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/scene/object.h"
#include "engine/scene/world.h"

namespace engine {
namespace {

// The live virtual cameras of a world, the last enabled at the end.
struct Shots {
    explicit Shots(World&) {}
    // Plain pointers without ownership: a camera must hear that it is no longer live before it is
    // destroyed.
    std::vector<VirtualCamera*> live;
};

// More than rounding.
constexpr float kMovedAway = 1e-3f;

// Takes t from 0 to 1. At t = 0.25, EaseIn gives 0.0625 and EaseOut 0.4375.
float Ease(BlendEase ease, float t) {
    switch (ease) {
        case BlendEase::Cut: return 1;
        case BlendEase::EaseInOut: return SmoothStep(t);
        case BlendEase::EaseIn: return t * t;
        case BlendEase::EaseOut: return t * (2 - t);
        case BlendEase::Linear: return t;
    }
    return 1;
}

}  // namespace

// Works with the upright box around the corners, each axis by itself. With x from -10 to 10, a
// half height of 5 and an aspect of 1.6, the half width is 8, so x stays between -2 and 2.
Vector2 Confiner::Confine(Vector2 center, float halfHeight, float aspect) const {
    if (!isEnabled || polygon.size() < 4) return center;
    Vector2 min = polygon[0], max = min;
    for (const Vector2 corner : polygon) {
        min = {std::min(min.x, corner.x), std::min(min.y, corner.y)};
        max = {std::max(max.x, corner.x), std::max(max.y, corner.y)};
    }
    // The cap shrinks only the margin, not the view: with a half height of 8 and a cap of 5, the
    // picture may reach 3 beyond the edge.
    const float half = maxWindow > 0 ? std::min(halfHeight, maxWindow) : halfHeight;
    const auto keep = [](float value, float low, float high) {
        return low > high ? (low + high) / 2 : Clamp(value, low, high);
    };
    return {keep(center.x, min.x + half * aspect, max.x - half * aspect),
            keep(center.y, min.y + half, max.y - half)};
}

void VirtualCamera::OnLiveChanged(bool isLive) {
    std::vector<VirtualCamera*>& live = World().Module<Shots>().live;
    // Taken out first in both cases, so a camera is never listed twice and one that goes live
    // again moves to the end.
    std::erase(live, this);
    if (!isLive) return;
    live.push_back(this);
    isPreviousValid_ = false;
}

// Moves the shot's own transform, which carries the damped place over to the next frame, and then
// works out what is shown. Without a target only the second part happens.
void VirtualCamera::Follow(float seconds, float aspect) {
    Vector3 place = Transform().Position();
    if (const class Transform* target = follow.Get()) {
        // Confined before it is damped: a view that leaves the field's edge gathers speed like any other.
        const Vector2 wanted = confiner.Confine((target->Position() + followOffset).XY(), halfHeight, aspect);
        const auto approach = [&](float from, float to, float& velocity, float time) {
            return isPreviousValid_ && time > 0 ? SmoothDamp(from, to, velocity, time, seconds) : to;
        };
        place.x = approach(place.x, wanted.x, velocity_.x, damping.x);
        place.y = approach(place.y, wanted.y, velocity_.y, damping.y);
        Transform().SetPosition(place);
    }
    // Speed from before a jump would otherwise drive the next damped step.
    if (!isPreviousValid_) velocity_ = {};
    isPreviousValid_ = true;
    // Confined again, since the place may lie outside without a target or while it is still
    // catching up. The transform keeps the unconfined place.
    shown_ = Vector3(confiner.Confine(place.XY(), halfHeight, aspect), place.z);
}

void CameraImpulses::Emit(Vector3 velocity, float seconds) {
    if (seconds > 0) impulses_.push_back({velocity, seconds, 0});
}

Vector3 CameraImpulses::Advance(const FrameClock& clock) {
    const float passed = ignoresTimeScale ? clock.UnscaledDelta() : clock.Delta();
    Vector3 sum;
    // The predicate also ages and sums the impulses, which works because erase_if calls it exactly
    // once for each element.
    std::erase_if(impulses_, [&](Impulse& impulse) {
        impulse.elapsed += passed;
        if (impulse.elapsed >= impulse.seconds) return true;
        // The factor is 0.5 after a quarter of the time, 1 at half and 0.5 again at three
        // quarters, so the velocity is in effect the largest displacement.
        sum += impulse.velocity * ((1 - exact::Cos(impulse.elapsed / impulse.seconds * 2 * kPi)) / 2);
        return false;
    });
    return sum;
}

Filter<CameraBlend, VirtualCamera*, VirtualCamera*, CameraBrain&>& CameraBrain::Blending() {
    static Filter<CameraBlend, VirtualCamera*, VirtualCamera*, CameraBrain&> hooks;
    return hooks;
}

void CameraBrain::Switch(VirtualCamera& next) {
    // Asked before the layers change, while Current is still the outgoing shot. An instant blend
    // then empties the stack. If the camera was moved elsewhere, one still view replaces the
    // stack, less the jolt because Show adds it again.
    const CameraBlend blend = Blending().ApplyLogged(defaultBlend, Current(), &next, *this);
    // The first shot is no change.
    if (blend.seconds <= 0 || blend.ease == BlendEase::Cut) layers_.clear();
    // Somebody else has moved the camera meanwhile.
    if (!layers_.empty() && Distance(Transform().Position(), place_) > kMovedAway)
        layers_ = {{.view = {Transform().Position() - jolt_, Get<Camera>().halfHeight}}};
    // Coming back, a shot begins anew at its target. Below, that would be a jump.
    for (Layer& layer : layers_)
        if (layer.shot == &next) layer.shot = nullptr;
    // Its view is still the default here; Advance must fill it before anything is shown.
    layers_.push_back({.shot = next, .blend = blend});
}

// Here `shown` is the picture of the layers below, over which each layer is blended. With blends
// of 2 seconds and three layers, the second at 2.1 and the third at 0.5, the second is whole, the
// first is dropped, and a linear third has a share of 0.25. Needs at least one layer.
CameraBrain::View CameraBrain::Advance(float seconds, float aspect) {
    View shown;
    std::size_t whole = 0;
    for (std::size_t i = 0; i < layers_.size(); ++i) {
        Layer& layer = layers_[i];
        // A shot that is disabled but still exists goes on following; one that is gone leaves its
        // last view standing.
        if (VirtualCamera* shot = layer.shot.Get()) {
            shot->Follow(seconds, aspect);
            layer.view = {shot->ShownPosition(), shot->halfHeight};
        }
        layer.elapsed += seconds;
        // The bottom layer has nothing to blend from. Past this test the blend's length is above
        // zero, so the division below holds.
        if (i == 0 || layer.elapsed >= layer.blend.seconds) {
            whole = i;
            shown = layer.view;
            continue;
        }
        const float share = Ease(layer.blend.ease, layer.elapsed / layer.blend.seconds);
        shown = {LerpUnclamped(shown.position, layer.view.position, share),
                 LerpUnclamped(shown.halfHeight, layer.view.halfHeight, share)};
    }
    layers_.erase(layers_.begin(), layers_.begin() + static_cast<std::ptrdiff_t>(whole));
    return shown;
}

void CameraBrain::OnLateUpdate() {
    Camera* camera = TryGet<Camera>();
    const std::vector<VirtualCamera*>& live = World().Module<Shots>().live;
    if (!camera || live.empty()) return;
    VirtualCamera& shot = *live.back();
    if (Current() != &shot) Switch(shot);
    const View view = Advance(Clock().UnscaledDelta(), camera->Aspect());
    // Must come before Show, which adds the jolt to the view.
    jolt_ = World().Module<CameraImpulses>().Advance(Clock());
    Show(view);
}

void CameraBrain::CatchUp() {
    if (layers_.empty()) return;
    // Invalidated shots go straight to their targets, so the step of 0 seconds never reaches the
    // damping, and no blend moves on.
    for (const Layer& layer : layers_)
        if (layer.shot) layer.shot->InvalidatePreviousState();
    Show(Advance(0, Get<Camera>().Aspect()));
}

void CameraBrain::Show(const View& view) {
    // Remembered with the jolt included, so that Switch doesn't mistake a jolt for a move by
    // somebody else.
    place_ = view.position + jolt_;
    Transform().SetPosition(place_);
    Get<Camera>().halfHeight = view.halfHeight;
}

REGISTER_ENUM(BlendEase).All();
REGISTER_TYPE(CameraBlend).Field("seconds", &CameraBlend::seconds).Field("ease", &CameraBlend::ease);
REGISTER_TYPE(Confiner)
    .Field("polygon", &Confiner::polygon)
    .Field("maxWindow", &Confiner::maxWindow)
    .Field("isEnabled", &Confiner::isEnabled);
REGISTER_TYPE(VirtualCamera)
    .Field("follow", &VirtualCamera::follow)
    .Field("followOffset", &VirtualCamera::followOffset)
    .Field("damping", &VirtualCamera::damping)
    .Field("lookAt", &VirtualCamera::lookAt)
    .Field("halfHeight", &VirtualCamera::halfHeight)
    .Field("confiner", &VirtualCamera::confiner);
MAY_STAY_EMPTY(VirtualCamera, "lookAt");
REGISTER_TYPE(CameraBrain).Field("defaultBlend", &CameraBrain::defaultBlend);

}  // namespace engine
