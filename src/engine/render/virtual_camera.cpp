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
    std::vector<VirtualCamera*> live;
};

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

Vector2 Confiner::Confine(Vector2 center, float halfHeight, float aspect) const {
    if (!isEnabled || polygon.size() < 4) return center;
    Vector2 min = polygon[0], max = min;
    for (const Vector2 corner : polygon) {
        min = {std::min(min.x, corner.x), std::min(min.y, corner.y)};
        max = {std::max(max.x, corner.x), std::max(max.y, corner.y)};
    }
    const float half = maxWindow > 0 ? std::min(halfHeight, maxWindow) : halfHeight;
    const auto keep = [](float value, float low, float high) {
        return low > high ? (low + high) / 2 : Clamp(value, low, high);
    };
    return {keep(center.x, min.x + half * aspect, max.x - half * aspect),
            keep(center.y, min.y + half, max.y - half)};
}

void VirtualCamera::OnLiveChanged(bool isLive) {
    std::vector<VirtualCamera*>& live = World().Module<Shots>().live;
    std::erase(live, this);
    if (isLive) live.push_back(this);
    isPreviousValid_ = false;
}

void VirtualCamera::Follow(float seconds, float aspect) {
    Vector3 place = Transform().Position();
    if (const class Transform* target = follow.Get()) {
        const Vector3 wanted = target->Position() + followOffset;
        const auto approach = [&](float from, float to, float& velocity, float time) {
            return isPreviousValid_ && time > 0 ? SmoothDamp(from, to, velocity, time, seconds) : to;
        };
        place.x = approach(place.x, wanted.x, velocity_.x, damping.x);
        place.y = approach(place.y, wanted.y, velocity_.y, damping.y);
        Transform().SetPosition(place);
    }
    if (!isPreviousValid_) velocity_ = {};
    isPreviousValid_ = true;
    shown_ = Vector3(confiner.Confine(place.XY(), halfHeight, aspect), place.z);
}

void CameraImpulses::Emit(Vector3 velocity, float seconds) {
    if (seconds > 0) impulses_.push_back({velocity, seconds, 0});
}

Vector3 CameraImpulses::Advance(const FrameClock& clock) {
    const float passed = ignoresTimeScale ? clock.UnscaledDelta() : clock.Delta();
    Vector3 sum;
    std::erase_if(impulses_, [&](Impulse& impulse) {
        impulse.elapsed += passed;
        if (impulse.elapsed >= impulse.seconds) return true;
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
    const Camera& camera = Get<Camera>();
    blend_ = Blending().ApplyLogged(defaultBlend, current_.Get(), &next, *this);
    // From what is on the screen now, so that a blend that is cut short doesn't jump. The first shot is no
    // change.
    isBlending_ = hadShot_ && blend_.seconds > 0 && blend_.ease != BlendEase::Cut;
    from_ = {Transform().Position() - jolt_, camera.halfHeight};
    elapsed_ = 0;
    current_ = next;
    hadShot_ = true;
}

void CameraBrain::OnLateUpdate() {
    Camera* camera = TryGet<Camera>();
    const std::vector<VirtualCamera*>& live = World().Module<Shots>().live;
    if (!camera || live.empty()) return;
    VirtualCamera& shot = *live.back();
    if (current_ != &shot) Switch(shot);
    const float seconds = Clock().UnscaledDelta();
    shot.Follow(seconds, camera->Aspect());

    Vector3 place = shot.ShownPosition();
    float halfHeight = shot.halfHeight;
    if (isBlending_) {
        elapsed_ += seconds;
        const float share = Ease(blend_.ease, Clamp01(elapsed_ / blend_.seconds));
        place = LerpUnclamped(from_.position, place, share);
        halfHeight = LerpUnclamped(from_.halfHeight, halfHeight, share);
        isBlending_ = elapsed_ < blend_.seconds;
    }
    jolt_ = World().Module<CameraImpulses>().Advance(Clock());
    Transform().SetPosition(place + jolt_);
    camera->halfHeight = halfHeight;
}

REGISTER_ENUM(BlendEase)
    .Value("Cut", BlendEase::Cut)
    .Value("EaseInOut", BlendEase::EaseInOut)
    .Value("EaseIn", BlendEase::EaseIn)
    .Value("EaseOut", BlendEase::EaseOut)
    .Value("Linear", BlendEase::Linear);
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
