/*
 * Builds a coloured box and a coloured circle with colliders, and can move an object back and
 * forth to bring them together. Each spawner first sees to the world, then makes an actor below
 * its own object, gives it a picture and collision feedback, and adds the collider last. The two
 * spawners share no state: their actors meet because both sit on the default layer and both masks
 * name that layer. The sway works on whatever object carries it and keeps nothing but its starting
 * point.
 */
#include "field/physics2d/demos/overlap_demo.h"

#include "engine/base/exact_math.h"
#include "engine/registry/register.h"
#include "engine/scene/object.h"
#include "field/physics2d/demos/demo_common.h"
#include "field/physics2d/light_collider.h"

#include <numbers>

namespace game {
namespace {

using namespace LightPhysicsDemoCommon;

// The same layer that the actors are created on; with another one here the box and the circle
// would not look for each other.
LayerMask DefaultMask() {
    return LayerMask{GetDefaultLayer()};
}

}  // namespace

REGISTER_TYPE(LightPhysicsDemoBoxSpawner)
    .Field("autoCreateWorld", &LightPhysicsDemoBoxSpawner::autoCreateWorld)
    .Field("worldSize", &LightPhysicsDemoBoxSpawner::worldSize)
    .Field("gridCellSize", &LightPhysicsDemoBoxSpawner::gridCellSize)
    .Field("boxLocalPosition", &LightPhysicsDemoBoxSpawner::boxLocalPosition)
    .Field("boxSize", &LightPhysicsDemoBoxSpawner::boxSize)
    .Field("boxColor", &LightPhysicsDemoBoxSpawner::boxColor)
    .Field("collidingColor", &LightPhysicsDemoBoxSpawner::collidingColor)
    .Field("sortingOrder", &LightPhysicsDemoBoxSpawner::sortingOrder);
REGISTER_TYPE(LightPhysicsDemoCircleSpawner)
    .Field("autoCreateWorld", &LightPhysicsDemoCircleSpawner::autoCreateWorld)
    .Field("worldSize", &LightPhysicsDemoCircleSpawner::worldSize)
    .Field("gridCellSize", &LightPhysicsDemoCircleSpawner::gridCellSize)
    .Field("circleLocalPosition", &LightPhysicsDemoCircleSpawner::circleLocalPosition)
    .Field("circleRadius", &LightPhysicsDemoCircleSpawner::circleRadius)
    .Field("circleColor", &LightPhysicsDemoCircleSpawner::circleColor)
    .Field("collidingColor", &LightPhysicsDemoCircleSpawner::collidingColor)
    .Field("sortingOrder", &LightPhysicsDemoCircleSpawner::sortingOrder);
REGISTER_TYPE(LightPhysicsDemoSway)
    .Field("way", &LightPhysicsDemoSway::way)
    .Field("seconds", &LightPhysicsDemoSway::seconds);

void LightPhysicsDemoBoxSpawner::OnCreate() {
    EnsureWorld(Object(), autoCreateWorld, worldSize, gridCellSize);
    SceneObject& actor = CreateActorRoot(Object(), "DemoBox", boxLocalPosition, GetDefaultLayer());
    SpriteRenderer& visual = CreateVisual(actor, GetSquareSprite(), boxSize, boxColor, sortingOrder);
    // The feedback gets both colours, one for touching and one for the normal state, and is in
    // place before the collider is added.
    AddCollisionFeedback(actor, visual, boxColor, collidingColor);
    actor.Add<LightBoxCollider2D>([&](LightBoxCollider2D& box) {
        box.SetCollisionMask(DefaultMask());
        box.SetSize(boxSize);
    });
}

void LightPhysicsDemoCircleSpawner::OnCreate() {
    EnsureWorld(Object(), autoCreateWorld, worldSize, gridCellSize);
    SceneObject& actor = CreateActorRoot(Object(), "DemoCircle", circleLocalPosition, GetDefaultLayer());
    // The picture is as wide as the collider: a radius of 0.55 gives 1.1.
    const Vector2 size{2 * circleRadius, 2 * circleRadius};
    SpriteRenderer& visual = CreateVisual(actor, GetCircleSprite(), size, circleColor, sortingOrder);
    AddCollisionFeedback(actor, visual, circleColor, collidingColor);
    actor.Add<LightCircleCollider2D>([&](LightCircleCollider2D& circle) {
        circle.SetCollisionMask(DefaultMask());
        circle.SetRadius(circleRadius);
    });
}

void LightPhysicsDemoSway::OnStart() {
    // The path is measured from here, so the position must be set before the start.
    start_ = Transform().LocalPosition();
}

void LightPhysicsDemoSway::OnUpdate() {
    // One full turn takes the given seconds, which must not be zero. The phase comes from the
    // clock, so objects with equal seconds sway in step.
    const double turn = Clock().Time() * 2 * std::numbers::pi / static_cast<double>(seconds);
    // The factor runs from 0 to 1 and back. With 4 seconds and a way of 3 the offset is 0 at the
    // start, 1.5 after one second, 3 after two and 0 again after four. Starting from start_ each
    // time keeps rounding errors from adding up.
    Transform().SetLocalPosition(start_ + Vector3(way * static_cast<float>(0.5 - 0.5 * exact::Cos(turn))));
}

}  // namespace game
