/*
 * Animates the pictures of the shooter demo and keeps its score label current. The gait stores the
 * size its object was given, shrinks it to nothing, then each late update measures how far the
 * parent moved and turns that into growth, hop, lean and facing. A puff is made by a static call
 * and afterwards ages by itself until it destroys its object.
 */
#include "field/physics2d/demos/shooter_look.h"

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"
#include "engine/ui/text/label.h"
#include "field/physics2d/demos/shooter_demo.h"

#include <algorithm>
#include <cmath>

namespace game {
namespace {

constexpr float kPuffSeconds = 0.35f;
constexpr float kGrowingSeconds = 0.2f;
// Slower than this is standing.
constexpr float kWalkingSpeed = 0.2f;
// Those further up the screen stand behind.
constexpr float kDepthPerUnit = 0.001f;

}  // namespace

REGISTER_TYPE(LightPhysicsShooterDemoGait)
    .Field("hopHeight", &LightPhysicsShooterDemoGait::hopHeight)
    .Field("leanDegrees", &LightPhysicsShooterDemoGait::leanDegrees)
    .Field("stepsPerUnit", &LightPhysicsShooterDemoGait::stepsPerUnit);
REGISTER_TYPE(LightPhysicsShooterDemoPuff);
REGISTER_TYPE(LightPhysicsShooterDemoScore).Field("game", &LightPhysicsShooterDemoScore::game);

void LightPhysicsShooterDemoGait::OnCreate() {
    // The full size must be read before the next line sets the scale to zero.
    scale_ = Transform().LocalScale();
    Transform().SetLocalScale({});
}

void LightPhysicsShooterDemoGait::OnStart() {
    // Starting from the parent's place keeps the first update from measuring a leap from the
    // origin.
    lastPosition_ = Object().Parent()->Transform().Position().XY();
    phase_ = Random::Shared().Unit();
}

void LightPhysicsShooterDemoGait::OnLateUpdate() {
    const float seconds = Clock().Delta();
    // The way is divided by this below, so a halted clock leaves the pose as it was.
    if (seconds <= 0) return;
    grown_ = MoveTowards(grown_, 1, seconds / kGrowingSeconds);
    Transform().SetLocalScale(scale_ * grown_);
    const Vector2 position = Object().Parent()->Transform().Position().XY(), way = position - lastPosition_;
    lastPosition_ = position;
    // Averaged, or else figures that are jostled in a crowd would turn round and round.
    velocity_ = LerpUnclamped(velocity_, way / seconds, std::min(1.0f, seconds * 12));
    const float speed = velocity_.Length();
    walking_ = MoveTowards(walking_, speed > kWalkingSpeed ? 1.0f : 0.0f, seconds * 8);
    // A full sine swing holds two hops, hence the half: speed 4 for one second at 1.6 steps per
    // unit adds 3.2 swings, or 6.4 hops.
    phase_ += speed * seconds * stepsPerUnit / 2;
    const float swing = exact::Sin(phase_ * 2 * kPi);
    // The feet stay on the ground while it grows.
    const float height = std::fabs(swing) * hopHeight * walking_ - scale_.y / 2 * (1 - grown_);
    Transform().SetLocalPosition({0, height, position.y * kDepthPerUnit});
    Transform().SetLocalAngle(swing * leanDegrees * walking_);
    // Within 0.2 either way the picture keeps its former facing, so it doesn't flicker when the
    // target is straight above.
    const float sideways = target ? target->Position().x - position.x : velocity_.x;
    if (std::fabs(sideways) > kWalkingSpeed) Get<SpriteRenderer>().SetFlipX(sideways < 0);
}

void LightPhysicsShooterDemoPuff::Show(SceneObject& near, const Ref<Sprite>& picture, int sortingOrder) {
    if (!picture) return;
    // A sibling of the given object, not its child, so it isn't tied to that object's life.
    SceneObject& object = near.World().Create("Puff", near.Parent());
    object.SetLayer(near.Layer());
    object.Transform().SetPosition(near.Transform().Position());
    object.Add<SpriteRenderer>([&](SpriteRenderer& renderer) {
        renderer.SetSprite(picture);
        renderer.SetSortingOrder(sortingOrder);
    });
    object.Add<LightPhysicsShooterDemoPuff>();
}

void LightPhysicsShooterDemoPuff::OnUpdate() {
    age_ += Clock().Delta();
    const float share = age_ / kPuffSeconds;
    // Leaves before the alpha below could fall to zero or less. Halfway, the scale is 1 and the
    // alpha 0.75.
    if (share >= 1) return World().Destroy(Object());
    Transform().SetLocalScale(Vector3{1, 1, 1} * (0.6f + 0.8f * share));
    Get<SpriteRenderer>().SetColor(Color::White().WithAlpha(1 - share * share));
}

void LightPhysicsShooterDemoScore::OnUpdate() {
    // The shown count starts at -1, so even a score of 0 gets written once.
    if (!game || game->BeatenCount() == shown_) return;
    shown_ = game->BeatenCount();
    Get<Label>().SetText(std::to_string(shown_));
}

}  // namespace game
