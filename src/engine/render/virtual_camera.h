#pragma once

#include "engine/base/event.h"
#include "engine/base/smoothing.h"
#include "engine/render/camera.h"

#include <vector>

namespace engine {

// Keeps what a camera shows within a field. Plain data; see VirtualCamera::confiner.
struct Confiner {
    // Four corners, the upper two first. Fewer: no limit.
    std::vector<Vector2> polygon;
    // The largest half height that counts; 0 = any.
    float maxWindow = 0;
    bool isEnabled = true;

    // Nearest place to `center` whose view stays inside; the middle where the field is too narrow.
    Vector2 Confine(Vector2 center, float halfHeight, float aspect) const;
};

// A shot: where the real camera is while this is the last enabled one.
class VirtualCamera : public Component {
public:
    // x and y follow it, z stays. Gone: stands still.
    Ref<class Transform> follow;
    Vector3 followOffset;
    // Seconds that it takes to catch up; 0 = at once.
    Vector2 damping;
    // Stored only.
    Ref<class Transform> lookAt;
    float halfHeight = 5;
    Confiner confiner;

    // The next update ignores damping.
    void InvalidatePreviousState() { isPreviousValid_ = false; }
    // Where it looks from, after following and confining.
    Vector3 ShownPosition() const { return shown_; }

    void OnLiveChanged(bool isLive) override;

private:
    friend class CameraBrain;
    void Follow(float seconds, float aspect);
    Vector3 shown_;
    Vector2 velocity_;
    bool isPreviousValid_ = false;
};

// Jolts of the picture: world.Module<CameraImpulses>().Emit({0, -0.2f, 0}, 0.3f). The view is displaced by
// velocity × a bump that begins and ends at 0, so that it comes back to exactly where it was.
class CameraImpulses {
public:
    explicit CameraImpulses(World&) {}
    // In real time: also in slow motion and pause.
    bool ignoresTimeScale = false;
    void Emit(Vector3 velocity, float seconds);
    // Moves on by a frame and gives the sum of all.
    Vector3 Advance(const FrameClock& clock);

private:
    struct Impulse {
        Vector3 velocity;
        float seconds, elapsed;
    };
    std::vector<Impulse> impulses_;
};

enum class BlendEase : std::uint8_t { Cut, EaseInOut, EaseIn, EaseOut, Linear };
struct CameraBlend {
    float seconds = 2;
    BlendEase ease = BlendEase::EaseInOut;
};

// Moves the camera on its own object to the enabled virtual camera, with blends in unscaled time. What a new
// shot interrupts goes on below it, and so the picture never stops from one frame to the next.
class CameraBrain : public Component {
public:
    static constexpr int kOrder = 900;

    CameraBlend defaultBlend;
    bool IsBlending() const { return layers_.size() > 1; }
    VirtualCamera* Current() const { return layers_.empty() ? nullptr : layers_.back().shot.Get(); }

    // Listeners may answer another blend: (the blend so far, from, to, the brain). `from` may be null.
    static Filter<CameraBlend, VirtualCamera*, VirtualCamera*, CameraBrain&>& Blending();

    // Shows at once where the shots would come to rest, for a picture that takes another shape. Blends go on.
    void CatchUp();
    void OnLateUpdate() override;

private:
    struct View {
        Vector3 position;
        float halfHeight = 5;
    };
    // A shot, and how far the picture has come to it from the layers below.
    struct Layer {
        Ref<VirtualCamera> shot;
        // What it shows, or showed at last.
        View view;
        CameraBlend blend;
        float elapsed = 0;
    };
    void Switch(VirtualCamera& next);
    View Advance(float seconds, float aspect);
    void Show(const View& view);

    // The oldest first; only it is shown whole.
    std::vector<Layer> layers_;
    // Where it put the camera.
    Vector3 place_;
    // Part of what is shown, but not of where the camera stands.
    Vector3 jolt_;
};

}  // namespace engine
