/*
 * Keeps a dog sprite trailing the player with two smoothings in a row: one glides the side offset
 * from one side to the other, the next moves the dog towards the place that offset gives. Spawn
 * creates him from a template and Initialize puts him in place and copies the player's sorting,
 * which must happen before the first late update. From then on OnLateUpdate reads the input, moves
 * the root object and lets Hop animate the body inside it.
 */
#include "skills/companions/doge_follower_controller.h"

#include "engine/base/numbers.h"
#include "engine/base/smoothing.h"
#include "engine/registry/register.h"
#include "engine/render/sorting_group.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/player_controller.h"
#include "field/physics2d/light_body.h"

namespace game {

REGISTER_TYPE(DogeFollowerController)
    .Field("bodyRenderer", &DogeFollowerController::bodyRenderer)
    .Field("shadowRenderer", &DogeFollowerController::shadowRenderer);

namespace {

constexpr float FollowSideDistance = 0.65f, FollowBackOffsetY = 0.18f, SnapDistance = 3;
constexpr float FollowReactionTime = 0.18f, SideChangeReactionTime = 0.24f;
constexpr float PrincessIdleCycleDuration = 0.8f, PrincessIdleHopHeight = 0.08f,
                PrincessIdleRotationAngle = 6;
constexpr float kLeastInput = 0.05f;

// Null when the path or a renderer below it is missing; callers then keep or choose another
// sorting.
const SpriteRenderer* RendererAt(const PlayerController& player, std::string_view path) {
    const SceneObject* part = player.Object().FindPath(path);
    return part ? part->TryGetBelow<SpriteRenderer>() : nullptr;
}

void SortLike(SpriteRenderer& renderer, const SpriteRenderer& model, std::int32_t offset = 0) {
    renderer.SetSortingLayer(model.SortingLayer());
    renderer.SetSortingOrder(model.SortingOrder() + offset);
}

}  // namespace

// Also null, with a warning, when the template cannot be loaded or carries no controller.
DogeFollowerController* DogeFollowerController::Spawn(PlayerController* player) {
    if (!player) return nullptr;
    const Ref<SceneObject> dogTemplate = Load<SceneObject>(DogeTemplatePath);
    auto* dog = dogTemplate ? Instantiate(*dogTemplate).TryGet<DogeFollowerController>() : nullptr;
    if (dog)
        dog->Initialize(*player);
    else
        GameLog::LogWarning("[DogeFollowerController] 无法创建小狗跟随物。");
    return dog;
}

void DogeFollowerController::Initialize(PlayerController& player) {
    if (!bodyRenderer) {
        GameLog::LogWarning(
            "[DogeFollowerController] The dog's template has no body with a sprite renderer.");
        return World().Destroy(Object());
    }
    target = &player;
    // Set before TargetPosition is asked, which adds it in; the dog then starts at her side and
    // does not slide out from her centre.
    sideOffsetX = sideSign * FollowSideDistance;
    Transform().SetPosition(TargetPosition());
    // Hop adds its height to this resting position, so the hops do not pile up from frame to
    // frame.
    bodyBaseLocalPosition = bodyRenderer->Transform().LocalPosition();
    if (const SpriteRenderer* body = RendererAt(player, "BodyHolder")) SortLike(*bodyRenderer, *body);
    // The shadow is optional, but without one the sorting group below is not set up either, as it
    // needs the shadow for its foot.
    if (!shadowRenderer) return;
    if (const SpriteRenderer* shadow = RendererAt(player, "BodyHolder/Shadow"))
        SortLike(*shadowRenderer, *shadow);
    else
        SortLike(*shadowRenderer, *bodyRenderer, -1);
    // Before or behind the other figures, as she is.
    if (const auto* hers = player.TryGet<SortingGroup>()) {
        auto& his = Object().GetOrAdd<SortingGroup>();
        his.SetSortingLayer(hers->SortingLayer());
        his.SetSortingOrder(hers->SortingOrder());
        his.foot = shadowRenderer->Transform();
    }
}

Vector3 DogeFollowerController::TargetPosition() const {
    // The side offset used here is the smoothed one, so during a change of side the target itself
    // passes through her centre line.
    const Vector3 body = LightBody2D::SeenPosition(target->Object());
    return {body.x + sideOffsetX, body.y - FollowBackOffsetY, 0};
}

void DogeFollowerController::OnLateUpdate() {
    if (!target || !bodyRenderer) return World().Destroy(Object());
    // Walking right puts the dog on her left, and the other way round. Inputs up to 0.05 leave
    // side and facing as they were, so he does not turn when she stops or walks straight up or
    // down.
    if (const float input = target->GetMoveInput().x; std::abs(input) > kLeastInput) {
        sideSign = input > 0 ? -1 : 1;
        bodyRenderer->SetFlipX(input > 0);
    }
    const float delta = Clock().Delta();
    sideOffsetX = SmoothDamp(sideOffsetX, sideSign * FollowSideDistance, sideOffsetVelocity,
                             SideChangeReactionTime, delta);
    const Vector3 here = Transform().Position(), there = TargetPosition();
    // From 3 units on he jumps to the target, as after a sudden move of the player. The velocity
    // is cleared, or the next smoothing would start with the speed of the chase he has just
    // skipped.
    if ((there - here).Length() >= SnapDistance) {
        followVelocity = {};
        Transform().SetPosition(there);
    } else {
        Transform().SetPosition(SmoothDamp(here, there, followVelocity, FollowReactionTime, delta));
    }
    Hop();
}

// Two hops in a cycle, and a sway to either side.
void DogeFollowerController::Hop() {
    // The phase runs from 0 to 1 in 0.8 seconds. Height peaks at phases 0 and 0.5 and is zero at
    // 0.25 and 0.75, just where the turn reaches its 6 degrees to one side and then the other.
    // Both curves end where they began, so the cycle repeats without a jerk.
    const auto phase = static_cast<float>(std::fmod(Clock().Time() / PrincessIdleCycleDuration, 1.0));
    const float height = SmoothStep(std::abs(std::fmod(4 * phase, 2.0f) - 1));
    const float turn = phase < 0.25f   ? SmoothStep(4 * phase)
                       : phase < 0.75f ? 1 - 2 * SmoothStep(2 * (phase - 0.25f))
                                       : SmoothStep(4 * (phase - 0.75f)) - 1;
    engine::Transform& body = bodyRenderer->Transform();
    body.SetLocalPosition(bodyBaseLocalPosition + Vector3{0, PrincessIdleHopHeight * height, 0});
    body.SetLocalAngle(PrincessIdleRotationAngle * turn);
}

}  // namespace game
