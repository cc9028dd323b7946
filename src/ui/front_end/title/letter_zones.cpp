#include "ui/front_end/title/letter_zones.h"

#include "engine/base/numbers.h"

#include <algorithm>

namespace game {
namespace {

constexpr float kClearance = 0.01f;
constexpr float kShortestDirection = 1e-4f;
constexpr int kTurnDegrees = 15;

float DistanceToSegment(Vector2 point, Vector2 start, Vector2 end) {
    const Vector2 way = end - start;
    const float share = way.SquaredLength() > 0 ? Clamp01(Dot(point - start, way) / way.SquaredLength()) : 0;
    return Distance(point, start + way * share);
}

// As seen from above.
Vector2 TurnClockwise(Vector2 v, int degrees) {
    const float angle = static_cast<float>(degrees) * kDegreesToRadians;
    return {v.x * std::cos(angle) + v.y * std::sin(angle), v.y * std::cos(angle) - v.x * std::sin(angle)};
}

}  // namespace

const LetterZone* LetterZones::Containing(Vector2 point) const {
    return Blocking(point, point);
}

const LetterZone* LetterZones::Blocking(Vector2 start, Vector2 target) const {
    const LetterZone* nearest = nullptr;
    for (const LetterZone& zone : zones) {
        if (DistanceToSegment(zone.center, start, target) >= zone.radius) continue;
        if (!nearest || Distance(start, zone.center) < Distance(start, nearest->center)) nearest = &zone;
    }
    return nearest;
}

bool LetterZones::IsStepSafe(Vector2 start, Vector2 end) const {
    return std::all_of(zones.begin(), zones.end(), [&](const LetterZone& zone) {
        const float distance = Distance(start, zone.center);
        if (distance >= zone.radius) return DistanceToSegment(zone.center, start, end) >= zone.radius;
        return Dot(end - start, start - zone.center) >= -1e-6f && Distance(end, zone.center) > distance;
    });
}

std::optional<Vector2> LetterZones::FindSafeStep(Vector2 start, Vector2 end) const {
    if (IsStepSafe(start, end)) return end;
    for (int degrees = kTurnDegrees; degrees <= 180; degrees += kTurnDegrees)
        for (const int turn : {-degrees, degrees})
            if (const Vector2 aside = start + TurnClockwise(end - start, turn); IsStepSafe(start, aside))
                return aside;
    return std::nullopt;
}

Vector2 LetterZones::EscapeDirection(Vector2 point, const LetterZone& zone) const {
    for (const Vector2 way : {point - zone.center, position - zone.center})
        if (way.SquaredLength() > kShortestDirection) return way.Normalized();
    return -facing;
}

Vector2 LetterZones::SafePosition(Vector2 point, float extra) const {
    Vector2 pushed = point;
    for (std::size_t pass = std::max<std::size_t>(1, 2 * letterCount); pass > 0; --pass) {
        bool wasPushed = false;
        for (const LetterZone& zone : zones) {
            if (Distance(pushed, zone.center) >= zone.radius + extra) continue;
            pushed = zone.center + EscapeDirection(pushed, zone) * (zone.radius + extra + kClearance);
            wasPushed = true;
        }
        if (!wasPushed) return pushed;
    }
    // The zones hand it back and forth: out to the nearer side of the whole logo.
    float left = pushed.x, right = pushed.x;
    for (const LetterZone& zone : zones) {
        left = std::min(left, zone.center.x - zone.radius - extra - kClearance);
        right = std::max(right, zone.center.x + zone.radius + extra + kClearance);
    }
    return {std::abs(point.x - left) <= std::abs(point.x - right) ? left : right, pushed.y};
}

Vector2 LetterZones::DetourPoint(Vector2 start, Vector2 target, const LetterZone& zone, float padding) const {
    Vector2 outwards = start - zone.center;
    if (outwards.SquaredLength() <= kShortestDirection) outwards = zone.center - target;
    outwards = outwards.SquaredLength() > kShortestDirection ? outwards.Normalized() : -facing;
    Vector2 along{-outwards.y, outwards.x};
    if (Dot(along, target - start) < 0) along = -along;
    return SafePosition(zone.center + (outwards + along) * (zone.radius + padding), padding);
}

}  // namespace game
