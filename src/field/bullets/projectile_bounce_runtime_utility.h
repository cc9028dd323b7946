#pragma once

#include "field/bullets/bullet_runtime.h"

namespace game {

class SessionScreenBoundsCache;

// What every bounce does, wherever it happens: at the view's edge, at a plate or at an enemy.
struct ProjectileBounceRuntimeUtility {
    static constexpr float BounceLifeSpanBonus = 1.5f;
    static constexpr float DefaultPadding = 0.05f;

    // Longer life, all bounce modifiers of its genes, and the refraction bond's damage.
    static void ApplyRuntimeBounceEffects(BulletRuntime& bullet);
    // The same with only those modifiers that grow the damage by count.
    static void ApplyRuntimeRulerBounceEffects(BulletRuntime& bullet);
    static void ApplyRuntimeBounceModifiers(BulletRuntime& bullet, bool triangleOnly);
    static void ApplyRuntimeBounceLifeSpan(BulletRuntime& bullet) {
        bullet.Motion.LifeSpan += BounceLifeSpanBonus;
    }
};

// The geometry that all bounces and lenses share.
namespace bounce {

struct Course {
    Vector2 position, direction;
};

// Long enough to be a direction.
constexpr bool IsUsable(Vector2 direction) {
    return direction.SquaredLength() > 0.0001f;
}
// Normalised; (1, 0) for what is no direction.
Vector2 DirectionOrRight(Vector2 direction);
// Mirrored at the surface; straight back where that leaves no direction.
Vector2 Reflect(Vector2 direction, Vector2 normal);
// Half a box's longer side, or a circle's radius.
float CollisionRadius(const BulletRuntime& bullet);
// How far from a surface the bullet must be put to be clear of it.
float EstimatePadding(const BulletRuntime& bullet);

// Nothing while the course doesn't lead out of the rectangle, shrunk by the padding.
std::optional<Course> TryReflectInsideBounds(Course course, Vector2 min, Vector2 max, float padding);
// The same for a projectile and what the camera shows, but not on its way to whom it was aimed at: who
// shoots from beyond the edge must not be out of reach.
std::optional<Course> TryReflectAtViewEdge(const BulletRuntime& bullet,
                                           SessionScreenBoundsCache* boundsCache);
// Whether a bounce at the view's edge costs a laser nothing: by the skills for lasers, or by a chance of its
// own.
bool IsFreeForLasers(float ownChancePercent = 0);
// Its next sweep starts there, and its picture turns if it follows its velocity.
void Place(BulletRuntime& bullet, Course course);
// Clear of the surface that it has hit, and deaf to its other contacts of this frame.
void PlaceOffSurface(BulletRuntime& bullet, Vector2 hitPosition, Vector2 direction);
// A projectile that has bounces left and a way to go.
bool CanBounceOff(const BulletRuntime& bullet, std::int32_t remainingBounces, Vector2 reflectedDirection);
// Takes at most so many from the budget, and says how many.
std::int32_t TakeFromBudget(std::int32_t& remainingBounces, std::int32_t requestedCount);
// Rounded up and never less; nothing for a damage below 1.
void RaiseDamage(BulletRuntime& bullet, float percent);

}  // namespace bounce

}  // namespace game
