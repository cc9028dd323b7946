#pragma once

#include "engine/base/color.h"
#include "engine/base/curve.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"
#include "engine/time/waits.h"
#include "engine/tween/ease.h"

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

class Component;
class SceneObject;
class Transform;
class World;

namespace detail {
class TweenRun;
class SequenceRun;
}  // namespace detail

enum class TweenClock { Scaled, Unscaled, Fixed, Manual };
enum class LoopKind { Restart, BackAndForth };

// A movement under way. It begins by itself in the next frame; set its options in the call that makes it:
//
//     ScaleTo(icon.Transform(), {1.2f, 1.2f, 1}, 0.1f).SetLoops(2, LoopKind::BackAndForth).SetId("Pop");
//
// Copies are handles to the same movement. Handles stay valid after its end and read "not active" then.
class Tween {
public:
    Tween() = default;
    explicit Tween(std::shared_ptr<detail::TweenRun> run) : run_(std::move(run)) {}

    Tween& SetEase(Ease ease, float overshoot = kDefaultOvershoot);
    Tween& SetEase(const Curve& curve);
    Tween& SetDelay(double seconds);
    Tween& SetClock(TweenClock clock);
    Tween& SetUnscaled(bool unscaled = true) {
        return SetClock(unscaled ? TweenClock::Unscaled : TweenClock::Scaled);
    }
    // −1 runs for ever.
    Tween& SetLoops(int count, LoopKind kind = LoopKind::Restart);
    // The end value counts from the start value.
    Tween& SetRelative(bool relative = true);
    Tween& SetId(std::string id);
    // What Kill and Complete by target look for, and whose death ends the movement.
    Tween& SetTarget(Tracked& target);
    Tween& ClearTarget();
    // Ends, as killed, with the object's destruction, or already when it is deactivated.
    Tween& LinkTo(SceneObject& object, bool endOnDeactivate = false);
    // Stays after its end and can be restarted; only Kill ends it for good.
    Tween& SetReusable(bool reusable = true);
    // For the next restart, of what TweenValue made. T is the type of its value.
    template <class T>
    Tween& ChangeValues(const T& start, const T& end, double seconds);
    Tween& OnStart(std::function<void()> call);
    Tween& OnUpdate(std::function<void()> call);
    // After each loop.
    Tween& OnStep(std::function<void()> call);
    Tween& OnComplete(std::function<void()> call);
    // Runs inside the killing call; never after a normal end.
    Tween& OnKill(std::function<void()> call);

    // Waiting, moving or paused, or reusable and not killed.
    bool IsActive() const;
    bool IsPlaying() const;
    // For co_await in a routine: over in whatever way.
    bool IsDone() const;
    // Seconds since the delay ended, loops included.
    double Elapsed() const;
    // Of all loops, without the delay; endless loops count once. Readable while a sequence is being built.
    double Duration() const;

    Tween& Pause();
    Tween& Play();
    // Leaves the value where it is.
    void Kill();
    // Jumps to the end.
    void Complete();
    // To the start value, and paused there.
    void Rewind();
    // From the start, delay included when asked for.
    void Restart(bool withDelay = false);
    void Seek(double seconds);
    // For TweenClock::Manual.
    void Advance(double seconds);

    const std::shared_ptr<detail::TweenRun>& Run() const { return run_; }

private:
    std::shared_ptr<detail::TweenRun> run_;
};

// Several movements on one timeline. It is one tween: its parts can't be ended alone.
class Sequence : public Tween {
public:
    Sequence();
    Sequence& Append(const Tween& tween);
    // Starts together with the last appended one.
    Sequence& Join(const Tween& tween);
    Sequence& Insert(double atSeconds, const Tween& tween);
    Sequence& AppendInterval(double seconds);
    Sequence& AppendCall(std::function<void()> call);
    Sequence& InsertCall(double atSeconds, std::function<void()> call);

private:
    detail::SequenceRun& Parts() const;
};

// ---- movements. The start value is read when the movement begins.

template <class T>
Tween TweenValue(std::function<T()> get, std::function<void(const T&)> set, T end, double seconds);
extern template Tween TweenValue(std::function<std::int32_t()>, std::function<void(const std::int32_t&)>,
                                 std::int32_t, double);
extern template Tween TweenValue(std::function<std::int64_t()>, std::function<void(const std::int64_t&)>,
                                 std::int64_t, double);
extern template Tween TweenValue(std::function<float()>, std::function<void(const float&)>, float, double);
extern template Tween TweenValue(std::function<double()>, std::function<void(const double&)>, double, double);
extern template Tween TweenValue(std::function<Vector2()>, std::function<void(const Vector2&)>, Vector2,
                                 double);
extern template Tween TweenValue(std::function<Vector3()>, std::function<void(const Vector3&)>, Vector3,
                                 double);
extern template Tween TweenValue(std::function<Color()>, std::function<void(const Color&)>, Color, double);

extern template Tween& Tween::ChangeValues(const float&, const float&, double);
extern template Tween& Tween::ChangeValues(const double&, const double&, double);
extern template Tween& Tween::ChangeValues(const Vector2&, const Vector2&, double);
extern template Tween& Tween::ChangeValues(const Vector3&, const Vector3&, double);
extern template Tween& Tween::ChangeValues(const Color&, const Color&, double);

// Calls with 0 to 1.
Tween Progress(double seconds, std::function<void(float)> call);
// With loops it calls again and again.
Tween DelayedCall(double seconds, std::function<void()> call);
// Ends with its component, or by name: `KillTweens(*this, "StartTutorial")`.
Tween DelayedCall(Component& owner, std::string name, double seconds, std::function<void()> call);

Tween MoveTo(Transform& transform, Vector3 position, double seconds);
Tween MoveYTo(Transform& transform, float y, double seconds);
Tween LocalMoveTo(Transform& transform, Vector3 position, double seconds);
Tween LocalMoveYTo(Transform& transform, float y, double seconds);
Tween ScaleTo(Transform& transform, Vector3 scale, double seconds);
Tween ScaleTo(Transform& transform, float scale, double seconds);
// Shortest: the nearer way round. Full: the number of degrees counts, also beyond 360.
enum class TurnKind { Shortest, Full };
Tween LocalTurnTo(Transform& transform, float degrees, double seconds, TurnKind kind = TurnKind::Shortest);
// Interface rectangles.
Tween AnchoredMoveTo(Transform& rect, Vector2 position, double seconds);
Tween AnchoredMoveXTo(Transform& rect, float x, double seconds);
Tween AnchoredMoveYTo(Transform& rect, float y, double seconds);

// All of these end exactly where they began.
Tween PunchPosition(Transform& transform, Vector3 amplitude, double seconds, int vibrato = 10,
                    float elasticity = 1);
Tween PunchScale(Transform& transform, Vector3 amplitude, double seconds, int vibrato = 10,
                 float elasticity = 1);
Tween PunchAngle(Transform& transform, float degrees, double seconds, int vibrato = 10, float elasticity = 1);
Tween ShakePosition(Transform& transform, Vector3 strength, double seconds, int vibrato = 10,
                    float randomDegrees = 90, bool fadesOut = true);

// In arcs of this height, one for each jump.
Tween JumpTo(Transform& transform, Vector3 position, float height, int jumps, double seconds);
// Smoothly through all the points, beginning where the transform is.
Tween FollowPath(Transform& transform, std::vector<Vector3> points, double seconds);

// Anything with Color and SetColor: sprites, pictures, labels.
template <class T>
Tween ColorTo(T& target, Color color, double seconds) {
    return TweenValue<Color>([&target] { return target.Color(); },
                             [&target](const Color& c) { target.SetColor(c); }, color, seconds)
        .SetTarget(target);
}
// Anything with Alpha and SetAlpha, or else with Color and SetColor.
template <class T>
Tween FadeTo(T& target, float alpha, double seconds) {
    return TweenValue<float>(
               [&target] {
                   if constexpr (requires { target.Alpha(); })
                       return target.Alpha();
                   else
                       return target.Color().a;
               },
               [&target](const float& a) {
                   if constexpr (requires { target.SetAlpha(a); })
                       target.SetAlpha(a);
                   else
                       target.SetColor(target.Color().WithAlpha(a));
               },
               alpha, seconds)
        .SetTarget(target);
}

// ---- all movements of something, whoever began them; with an id only those that carry it. Returns how many.
int KillTweens(const Tracked& target, std::string_view id = {});
int CompleteTweens(const Tracked& target, std::string_view id = {});
int KillTweens(std::string_view id);
// Of every transform in the tree.
int KillTweensBelow(SceneObject& root);
// Everything, delayed calls and paused ones too; nothing completes. For scene changes.
void KillAllTweens();
int CountTweens();

}  // namespace engine
