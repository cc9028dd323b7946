// The movements that tween.h offers.

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/scene/component.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/tween/tween_run.h"

namespace engine {
namespace {

// The difference is taken in double, so it cannot overflow even between the two ends of the 32-bit
// range. Halves go to the even neighbour: from 0 to 5 at 0.5 gives 2.
std::int32_t Between(std::int32_t a, std::int32_t b, float t) {
    return ToInt32(RoundHalfToEven(a + (static_cast<double>(b) - a) * static_cast<double>(t)));
}
// A double holds whole numbers exactly only up to 2^53, so larger values are rounded on the way.
// The two ends do not pass through here.
std::int64_t Between(std::int64_t a, std::int64_t b, float t) {
    return ToInt64(RoundHalfToEven(
        static_cast<double>(a) + (static_cast<double>(b) - static_cast<double>(a)) * static_cast<double>(t)));
}
float Between(float a, float b, float t) {
    return a + (b - a) * t;
}
double Between(double a, double b, float t) {
    return a + (b - a) * static_cast<double>(t);
}
template <class T>
T Between(const T& a, const T& b, float t) {
    return LerpUnclamped(a, b, t);
}

template <class T>
class ValueRun final : public detail::TweenRun {
public:
    // The end is kept twice: end_ as it was given, to_ as the value really aimed at. They differ
    // for a relative movement.
    ValueRun(std::function<T()> get, std::function<void(const T&)> set, T end, double seconds)
        : TweenRun(seconds), get_(std::move(get)), set_(std::move(set)), end_(end), to_(end) {}

    // The start is read here and not when the tween is made. With a start of 3 and an end of 2, a
    // relative movement aims at 5; end_ stays 2, so the sum is formed from the given amount each
    // time.
    void Begin() override {
        from_ = get_();
        to_ = isRelative ? from_ + end_ : end_;
    }
    // The new end is a value to reach, not an amount to add, even if the tween is relative,
    // because to_ is set directly. A negative length becomes 0.
    void Change(const T& start, const T& end, double seconds) {
        from_ = start;
        end_ = to_ = end;
        length = std::max(seconds, 0.0);
        // What was told is not read again.
        hasBegun = true;
    }
    void Apply(float part) override {
        // Curves such as Back leave the range from 0 to 1, so the blend must not clamp. At exactly
        // 0 and 1 the stored values are used, since a + (b - a) can miss b by rounding.
        const float eased = Eased(part);
        // The end value is exact.
        set_(eased == 1 ? to_ : eased == 0 ? from_ : Between(from_, to_, eased));
    }

private:
    std::function<T()> get_;
    std::function<void(const T&)> set_;
    T end_;
    T from_{}, to_;
};

// Calls with the part of the time; `begin` reads what it needs.
class CallRun final : public detail::TweenRun {
public:
    // An empty `begin` is allowed and skipped. `call` is not checked and must be set.
    CallRun(double seconds, std::function<void()> begin, std::function<void(float)> call)
        : TweenRun(seconds), begin_(std::move(begin)), call_(std::move(call)) {}
    void Begin() override {
        if (begin_) begin_();
    }
    void Apply(float part) override { call_(Eased(part)); }

private:
    std::function<void()> begin_;
    std::function<void(float)> call_;
};

// Options chained onto the returned Tween arrive after the launch. Whatever depends on them must
// therefore be read in Begin or Apply, not while the run is being made.
Tween Launch(std::shared_ptr<detail::TweenRun> run) {
    run->Launch();
    return Tween(std::move(run));
}

// A movement that shakes about a start value and comes back to it.
template <class T>
Tween About(Transform& transform, double seconds, std::function<T()> get, std::function<void(const T&)> set,
            std::function<T(float)> offset) {
    // Shared because two separate functions need it: the first stores the start value, the second
    // adds the offsets to it.
    const auto start = std::make_shared<T>();
    // At both ends the start value itself is set, so an offset that does not fade leaves nothing
    // behind. The ease is linear because the offset functions shape the movement themselves and
    // expect plain time.
    return Launch(std::make_shared<CallRun>(
                      seconds, [=] { *start = get(); },
                      [=](float t) { set(t <= 0 || t >= 1 ? *start : *start + offset(t)); }))
        .SetEase(Ease::Linear)
        .SetTarget(transform);
}

// Swings out and back, less each time; with elasticity 0 never beyond the start.
float Swing(float t, int vibrato, float elasticity) {
    // Each half wave is one swing, so vibrato counts the swings, and less than 1 counts as 1.
    // Every second swing is negative and is scaled by the elasticity. With 3 swings and elasticity
    // 0.5, the middle of the time gives -1 * 0.5 * 0.25 = -0.125.
    const float wave = exact::Sin(t * kPi * static_cast<float>(std::max(vibrato, 1)));
    return (wave < 0 ? wave * elasticity : wave) * (1 - t) * (1 - t);
}

// Random but smooth directions: one for each swing, blended.
std::function<Vector3(float)> ShakeOffset(Vector3 strength, int vibrato, float randomDegrees, bool fadesOut) {
    // A vibrato of 10 gives 12 directions and so 11 blends. There are at least 3, so the pair
    // taken below exists.
    const int count = std::max(vibrato, 1) + 2;
    const auto directions = std::make_shared<std::vector<Vector3>>();
    // The directions are drawn when the tween is made, not when it begins, so a run keeps the same
    // ones throughout. This also moves the shared random sequence on by one draw and one more for
    // each direction.
    float angle = Random::Shared().Range(0.0f, 360.0f);
    for (int i = 0; i < count; ++i) {
        // Half a turn plus a random deviation: each direction points roughly against the one
        // before. With a deviation of 0, x and y swing along a single line.
        angle += 180 + Random::Shared().Range(-randomDegrees, randomDegrees);
        const float radians = angle * kDegreesToRadians;
        directions->push_back({exact::Cos(radians) * strength.x, exact::Sin(radians) * strength.y,
                               (i % 2 == 0 ? 1.0f : -1.0f) * strength.z});
    }
    return [=](float t) {
        // With 12 directions, t = 0.5 gives place 5.5, halfway between directions 5 and 6. About
        // asks only for t between 0 and 1, so the place is not negative when it is cast to an
        // index.
        const float place = t * static_cast<float>(count - 1);
        // Stops one before the last, because the blend also reads the direction after this one.
        const auto index = std::min(static_cast<std::size_t>(place), directions->size() - 2);
        const Vector3 offset =
            LerpUnclamped((*directions)[index], (*directions)[index + 1], place - static_cast<float>(index));
        return offset * (fadesOut ? 1 - t : 1.0f);
    };
}

// Called while the tween is being made, so a transform without a rectangle throws to the caller
// before anything is launched.
RectTransform& RectOf(Transform& transform) {
    if (!transform.TryRect())
        ThrowArgument("'" + transform.Object().Path() + "' is no interface rectangle.", "rect");
    return *transform.TryRect();
}

}  // namespace

template <class T>
Tween TweenValue(std::function<T()> get, std::function<void(const T&)> set, T end, double seconds) {
    // A function that is empty here is noticed only when the run first calls it.
    return Launch(std::make_shared<ValueRun<T>>(std::move(get), std::move(set), end, seconds));
}
// The template's body is in this file, so only the types listed here can be linked. A new one
// needs a line here, a sum with + for relative movements, and a Between or LerpUnclamped that
// fits.
template Tween TweenValue(std::function<std::int32_t()>, std::function<void(const std::int32_t&)>,
                          std::int32_t, double);
template Tween TweenValue(std::function<std::int64_t()>, std::function<void(const std::int64_t&)>,
                          std::int64_t, double);
template Tween TweenValue(std::function<float()>, std::function<void(const float&)>, float, double);
template Tween TweenValue(std::function<double()>, std::function<void(const double&)>, double, double);
template Tween TweenValue(std::function<Vector2()>, std::function<void(const Vector2&)>, Vector2, double);
template Tween TweenValue(std::function<Vector3()>, std::function<void(const Vector3&)>, Vector3, double);
template Tween TweenValue(std::function<Color()>, std::function<void(const Color&)>, Color, double);

// The call gets the plain part of the time, unless the caller sets another ease on the result.
Tween Progress(double seconds, std::function<void(float)> call) {
    return Launch(std::make_shared<CallRun>(seconds, nullptr, std::move(call))).SetEase(Ease::Linear);
}

template <class T>
Tween& Tween::ChangeValues(const T& start, const T& end, double seconds) {
    // The type must be exactly the one the tween was made with: float for MoveYTo, Vector3 for
    // MoveTo. Movements built on CallRun, such as JumpTo or the punches, hold no such values and
    // throw, as does a tween without a run.
    auto* run = dynamic_cast<ValueRun<T>*>(run_.get());
    if (!run) ThrowArgument("The tween moves no value of this type.", "start");
    run->Change(start, end, seconds);
    return *this;
}
// The whole-number types are not among these, so their tweens cannot be changed in this way.
template Tween& Tween::ChangeValues(const float&, const float&, double);
template Tween& Tween::ChangeValues(const double&, const double&, double);
template Tween& Tween::ChangeValues(const Vector2&, const Vector2&, double);
template Tween& Tween::ChangeValues(const Vector3&, const Vector3&, double);
template Tween& Tween::ChangeValues(const Color&, const Color&, double);

// The run moves nothing; only its length matters. It still needs the empty function, because Apply
// calls it without a check.
Tween DelayedCall(double seconds, std::function<void()> call) {
    return Launch(std::make_shared<CallRun>(seconds, nullptr, [](float) {})).OnStep(std::move(call));
}
Tween DelayedCall(Component& owner, std::string name, double seconds, std::function<void()> call) {
    return DelayedCall(seconds, std::move(call)).SetTarget(owner).SetId(std::move(name));
}

// ---- transforms

Tween MoveTo(Transform& t, Vector3 position, double seconds) {
    // Both functions hold the transform by reference, so it must be alive whenever the run calls
    // them. The same holds for the other movements below.
    return TweenValue<Vector3>([&t] { return t.Position(); }, [&t](const Vector3& p) { t.SetPosition(p); },
                               position, seconds)
        .SetTarget(t);
}
Tween MoveYTo(Transform& t, float y, double seconds) {
    return TweenValue<float>([&t] { return t.Position().y; },
                             [&t](const float& v) {
                                 // x and z are read afresh each time, so something else may move
                                 // them while this tween runs.
                                 t.SetPosition({t.Position().x, v, t.Position().z});
                             },
                             y, seconds)
        .SetTarget(t);
}
Tween LocalMoveTo(Transform& t, Vector3 position, double seconds) {
    return TweenValue<Vector3>([&t] { return t.LocalPosition(); },
                               [&t](const Vector3& p) { t.SetLocalPosition(p); }, position, seconds)
        .SetTarget(t);
}
Tween LocalMoveYTo(Transform& t, float y, double seconds) {
    return TweenValue<float>([&t] { return t.LocalPosition().y; },
                             [&t](const float& v) {
                                 t.SetLocalPosition({t.LocalPosition().x, v, t.LocalPosition().z});
                             },
                             y, seconds)
        .SetTarget(t);
}
Tween ScaleTo(Transform& t, Vector3 scale, double seconds) {
    return TweenValue<Vector3>([&t] { return t.LocalScale(); },
                               [&t](const Vector3& s) { t.SetLocalScale(s); }, scale, seconds)
        .SetTarget(t);
}
Tween ScaleTo(Transform& t, float scale, double seconds) {
    return ScaleTo(t, {scale, scale, scale}, seconds);
}

Tween LocalTurnTo(Transform& t, float degrees, double seconds, TurnKind kind) {
    // Shared by the function that reads the angle at the start and the one that turns away from
    // it.
    const auto from = std::make_shared<float>();
    // The movement asks its own options, which are set after it is made.
    const auto self = std::make_shared<std::weak_ptr<detail::TweenRun>>();
    const auto run = std::make_shared<CallRun>(
        seconds, [&t, from] { *from = t.LocalAngle(); },
        [&t, from, degrees, kind, self](float part) {
            // Held weakly: the run owns this function, so a strong pointer back to the run would
            // keep both alive for ever.
            const auto options = self->lock();
            // A relative turn takes the degrees as the amount. Otherwise they are the angle to
            // reach: from 350 to 10 the shortest way is +20, while the plain difference is -340.
            const float way = options && options->isRelative ? degrees
                              : kind == TurnKind::Shortest   ? DeltaAngle(*from, degrees)
                                                             : degrees - *from;
            // The angle is not wrapped here: the shortest turn from 350 to 10 ends by setting 370.
            t.SetLocalAngle(*from + way * part);
        });
    *self = run;
    // The run's pointer to itself is filled before the launch, so even the first call finds the
    // options.
    return Launch(run).SetTarget(t);
}

Tween AnchoredMoveTo(Transform& t, Vector2 position, double seconds) {
    // The functions keep this rectangle by reference and do not look it up again, so it must stay
    // in place as long as the run calls them.
    RectTransform& rect = RectOf(t);
    return TweenValue<Vector2>([&rect] { return rect.AnchoredPosition(); },
                               [&rect](const Vector2& p) { rect.SetAnchoredPosition(p); }, position, seconds)
        .SetTarget(t);
}
Tween AnchoredMoveXTo(Transform& t, float x, double seconds) {
    RectTransform& rect = RectOf(t);
    return TweenValue<float>([&rect] { return rect.AnchoredPosition().x; },
                             [&rect](const float& v) {
                                 // y is read afresh, so AnchoredMoveXTo and AnchoredMoveYTo can
                                 // run on one rectangle together.
                                 rect.SetAnchoredPosition({v, rect.AnchoredPosition().y});
                             },
                             x, seconds)
        .SetTarget(t);
}
Tween AnchoredMoveYTo(Transform& t, float y, double seconds) {
    RectTransform& rect = RectOf(t);
    return TweenValue<float>([&rect] { return rect.AnchoredPosition().y; },
                             [&rect](const float& v) {
                                 rect.SetAnchoredPosition({rect.AnchoredPosition().x, v});
                             },
                             y, seconds)
        .SetTarget(t);
}

// The amplitude is the limit, not quite reached, since the swings already fade: with 10 and a
// vibrato of 10, the first peak, at 0.05 of the time, is 10 * 0.95 * 0.95, about 9.
Tween PunchPosition(Transform& t, Vector3 amplitude, double seconds, int vibrato, float elasticity) {
    return About<Vector3>(
        t, seconds, [&t] { return t.LocalPosition(); }, [&t](const Vector3& p) { t.SetLocalPosition(p); },
        [=](float part) { return amplitude * Swing(part, vibrato, elasticity); });
}
// The amplitude is added to the scale, not multiplied with it: 0.2 on a scale of 1 swings up
// towards 1.2.
Tween PunchScale(Transform& t, Vector3 amplitude, double seconds, int vibrato, float elasticity) {
    return About<Vector3>(
        t, seconds, [&t] { return t.LocalScale(); }, [&t](const Vector3& s) { t.SetLocalScale(s); },
        [=](float part) { return amplitude * Swing(part, vibrato, elasticity); });
}
Tween PunchAngle(Transform& t, float degrees, double seconds, int vibrato, float elasticity) {
    return About<float>(
        t, seconds, [&t] { return t.LocalAngle(); }, [&t](const float& a) { t.SetLocalAngle(a); },
        [=](float part) { return degrees * Swing(part, vibrato, elasticity); });
}
// The start position is read when the run begins, though the directions are drawn at once. Without
// fading, the shake keeps its strength and snaps back at the end.
Tween ShakePosition(Transform& t, Vector3 strength, double seconds, int vibrato, float randomDegrees,
                    bool fadesOut) {
    return About<Vector3>(
        t, seconds, [&t] { return t.LocalPosition(); }, [&t](const Vector3& p) { t.SetLocalPosition(p); },
        ShakeOffset(strength, vibrato, randomDegrees, fadesOut));
}

Tween JumpTo(Transform& t, Vector3 position, float height, int jumps, double seconds) {
    const auto from = std::make_shared<Vector3>();
    return Launch(std::make_shared<CallRun>(
                      seconds, [&t, from] { *from = t.Position(); },
                      [=, &t](float part) {
                          // Sets the target without rounding. The arc below is also skipped, as
                          // its place would have wrapped round by then.
                          if (part >= 1) return t.SetPosition(position);
                          // The place within the current jump, from 0 to 1. With 2 jumps, a
                          // quarter of the time gives 0.5, the top of the first one.
                          const float place = Repeat(part * static_cast<float>(std::max(jumps, 1)), 1);
                          Vector3 at = LerpUnclamped(*from, position, part);
                          // A parabola that is 0 at both ends of a jump and 1 in its middle, as 4
                          // * 0.5 * 0.5 = 1. The height is added to the straight line from start
                          // to target, so it is measured from that line.
                          at.y += height * 4 * place * (1 - place);
                          t.SetPosition(at);
                      }))
        .SetEase(Ease::Linear)
        .SetTarget(t);
}

// A smooth curve from the transform's own position through the points. It sets no ease of its own,
// unlike JumpTo.
Tween FollowPath(Transform& t, std::vector<Vector3> points, double seconds) {
    const auto path = std::make_shared<std::vector<Vector3>>();
    return Launch(std::make_shared<CallRun>(
                      seconds,
                      [=, &t] {
                          *path = {t.Position()};
                          // The path was just reset to the current position, so a new beginning
                          // does not pile up old points. It has at least one entry from then on,
                          // which the movement relies on.
                          path->insert(path->end(), points.begin(), points.end());
                      },
                      [=, &t](float part) {
                          const int last = static_cast<int>(path->size()) - 1;
                          // Without points the path holds only the start, and the transform stays
                          // there.
                          if (last <= 0 || part >= 1) return t.SetPosition(path->back());
                          // Each stretch gets the same share of the time, whatever its length, so
                          // longer ones are passed faster. With 3 points, half the time gives 1.5,
                          // the middle of the second stretch.
                          const float place = part * static_cast<float>(last);
                          // Rounding can lift the place to the last index itself; the limit keeps
                          // a stretch with a point after it, and u is then 1.
                          const int i = std::min(static_cast<int>(place), last - 1);
                          const float u = place - static_cast<float>(i);
                          // The curve needs a neighbour on each side of a stretch. Beyond the
                          // ends, the first or last point stands in for it.
                          const auto point = [&](int index) {
                              return (*path)[static_cast<std::size_t>(Clamp(index, 0, last))];
                          };
                          // A Catmull-Rom curve: at u = 0 the sum is 2b and at u = 1 it is 2c, so
                          // after halving it passes through each point. The outer two, a and d,
                          // only bend it.
                          const Vector3 a = point(i - 1), b = point(i), c = point(i + 1), d = point(i + 2);
                          t.SetPosition((b * 2 + (c - a) * u + (a * 2 - b * 5 + c * 4 - d) * (u * u) +
                                         (b * 3 - a - c * 3 + d) * (u * u * u)) /
                                        2);
                      }))
        .SetTarget(t);
}

}  // namespace engine
