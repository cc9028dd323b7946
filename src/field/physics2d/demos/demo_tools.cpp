/*
 * Gives the demos their common arithmetic, figures and scene upkeep. FrameRateMeter needs Restart
 * and then one Count per frame: it waits out a warm-up, notes time and frame number, and
 * AverageText divides what has passed since. DemoOverlay builds its canvas, panel and label on the
 * first Show and afterwards only changes text and size.
 */
#include "field/physics2d/demos/demo_tools.h"

#include "engine/base/exact_math.h"
#include "engine/base/format.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "field/physics2d/light_physics_system.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace game {

Vector2 Rotate(Vector2 v, float degrees) {
    const float angle = degrees * kDegreesToRadians, c = exact::Cos(angle), s = exact::Sin(angle);
    return {v.x * c - v.y * s, v.x * s + v.y * c};
}

float XorShift32::Unit() {
    // The shift leaves 23 random bits, which fill the fraction of a float whose other bits are
    // those of 1.0. This gives a value from 1 to just under 2, and taking off 1 is exact.
    return std::bit_cast<float>(0x3F800000u | Next() >> 9) - 1;
}

void DemoOverlay::Show(SceneObject& owner, const Rect& place, const std::string& text) {
    if (!label_) {
        SceneObject& canvas = owner.World().Create("Overlay", &owner);
        canvas.Add<Canvas>();
        SceneObject& panel = owner.World().Create("Panel", &canvas);
        panel.Add<Image>().SetColor({0.1f, 0.08f, 0.14f, 0.8f});
        SceneObject& words = owner.World().Create("Text", &panel);
        Label& label = words.Add<Label>();
        label.SetSize(13);
        label.SetVertical(VerticalAlign::Top);
        label.SetMarkup(false);
        label.Rect().SetAll({0, 0}, {1, 1}, {0.5f, 0.5f}, {}, {-16, -12});
        label_ = label;
    }
    label_->SetText(text);
    // The label is 12 lower than its panel, so the text's height needs that much added. Text 100
    // high in a place 80 high makes a panel of 112.
    const float height = std::max(place.height, label_->PreferredSize().y + 12);
    label_->Object().Parent()->Transform().MakeRect().SetAll({0, 1}, {0, 1}, {0, 1}, {place.x, -place.y},
                                                             {place.width, height});
}

void FrameRateMeter::Restart(const Component& owner, float delaySeconds) {
    isRecording_ = false;
    delay_ = delaySeconds;
    startTime_ = owner.Clock().RealTime();
    startFrame_ = owner.Clock().Frame();
}

void FrameRateMeter::Count(const Component& owner) {
    const float seconds = owner.Clock().UnscaledDelta();
    // Moves a tenth of the way to the new frame time: 0.020 followed by a frame of 0.030 gives
    // 0.021. It goes on during recording, and Restart leaves it alone.
    smoothedSeconds_ += (seconds - smoothedSeconds_) * 0.1f;
    if (isRecording_) return;
    delay_ -= seconds;
    if (delay_ > 0) return;
    // Takes the starting time and frame afresh, so the warm-up stays out of the average. Restart
    // clears isRecording_, so the flag has to be set after it.
    Restart(owner, 0);
    isRecording_ = true;
}

float FrameRateMeter::FramesPerSecond() const {
    // The lower limit avoids a division by zero before the first Count and caps the result at
    // 10000.
    return 1 / std::max(smoothedSeconds_, 0.0001f);
}

std::string FrameRateMeter::AverageText(const Component& owner) const {
    if (!isRecording_)
        return Format("Warming up... ({0}s)", std::max(static_cast<int>(std::ceil(delay_)), 0));
    const double seconds = owner.Clock().RealTime() - startTime_;
    return Format("{0:0.0}", seconds > 0 ? (owner.Clock().Frame() - startFrame_) / seconds : 0.0);
}

SceneObject& PrepareRuntimeRoot(SceneObject& owner, const std::string& name) {
    SceneObject* root = owner.FindChild(name);
    if (!root) return owner.World().Create(name, &owner);
    // At once: a physics system of the last build must not meet that of the next.
    while (root->ChildCount() > 0) owner.World().DestroyNow(root->Child(0));
    return *root;
}

Vector2 GridPlace(int index, int count, int columns, Vector2 spacing) {
    columns = std::max(columns, 1);
    const int rows = std::max((count + columns - 1) / columns, 1);
    const Vector2 cell = Vector2Int{index % columns, index / columns}.ToFloat();
    // Taking off half the index range centres the full grid. With 60 items in 10 columns and a
    // spacing of (0.6, 0.75), item 0 lands at (-4.5, -2.5) times the spacing, which is (-2.7,
    // -1.875).
    return spacing * (cell - Vector2Int{columns - 1, rows - 1}.ToFloat() / 2);
}

void Bounce(Vector2& position, Vector2& velocity, Vector2 min, Vector2 max) {
    const auto turn = [](float& place, float& speed, float least, float most) {
        if (place < least) {
            place = least;
            // Sets the direction instead of flipping it, so a point already on its way back in
            // isn't sent out again.
            speed = std::fabs(speed);
        } else if (place > most) {
            place = most;
            speed = -std::fabs(speed);
        }
    };
    turn(position.x, velocity.x, min.x, max.x);
    turn(position.y, velocity.y, min.y, max.y);
}

std::string PhysicsFigures(LightPhysicsSystem* system) {
    if (!system) return {};
    return Format(
        "\nActive Colliders: {0}\nBroadPhase Candidates: {1}\nNarrowPhase Hits: {2}\nSpatial Rebuilds: {3}",
        system->ActiveColliderCount(), system->BroadPhaseCandidateCount(), system->NarrowPhaseHitCount(),
        system->SpatialIndexRebuildCount());
}

}  // namespace game
