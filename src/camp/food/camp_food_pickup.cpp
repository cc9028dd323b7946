/*
 * Throws a dish of food in an arc to its place in the camp, lets it bob there until the player
 * touches it, and then makes it swell, rise and fade. The object itself stays at the landing
 * place, and only the picture and the shadow move, by local offsets. The flag isLying_ separates
 * the phases: Throw sets it on landing, OnUpdate bobs only while it is set, and a successful
 * pickup clears it before Vanish begins. Motion follows unscaled time, so the game's time scale
 * doesn't affect it.
 */
#include "camp/food/camp_food_pickup.h"

#include "camp/food/camp_food_skill_display.h"
#include "camp/npcs/in_run_event_npc_visual_catalog.h"
#include "core/logging/game_log.h"
#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "field/entities/player_controller.h"

#include <numbers>

namespace game {

REGISTER_TYPE(CampFoodPickup)
    .Field("foodRenderer", &CampFoodPickup::foodRenderer)
    .Field("shadowRenderer", &CampFoodPickup::shadowRenderer)
    .Field("pickupCollider", &CampFoodPickup::pickupCollider);

namespace {

constexpr float kPi = std::numbers::pi_v<float>;
constexpr Vector3 kRestOffset{0, 0.45f, 0};
// In flight the picture turns from -25 to 8 degrees. The arc adds its full height halfway, where
// the sine is 1, and nothing at either end.
constexpr float kThrowHeight = 1.15f, kThrowStartDegrees = -25, kThrowTurnDegrees = 33;
// One rise and fall takes about two seconds, 2 * pi / 3.2.
constexpr float kBobRadiansPerSecond = 3.2f;
constexpr float kSmallestRadius = 0.4f, kRadiusShare = 0.65f;
// It swells for this share of its time, by as much, and then shrinks away while it rises.
constexpr float kSwell = 0.35f, kRiseSpeed = 1.6f;

void SetAlpha(SpriteRenderer& renderer, float alpha) {
    Color color = renderer.Color();
    color.a = alpha;
    renderer.SetColor(color);
}

}  // namespace

// Without a picture nothing is created and the result is null.
CampFoodPickup* CampFoodPickup::Spawn(CampFoodType food, Vector3 startPosition, Vector3 landingPosition) {
    const Ref<Sprite> picture = InRunEventNpcVisualCatalog::GetFoodSprite(food);
    if (!picture) {
        GameLog::LogErrorFormat("[CampFood] Missing sprite for {0}.", EnumName(food));
        return nullptr;
    }
    SceneObject& object =
        Instantiate(*Load<SceneObject>("Prefabs/Camp/FoodPickup"), Placement{.position = landingPosition});
    object.SetName("CampFood_" + EnumName(food));
    auto& dish = object.Get<CampFoodPickup>();
    dish.food_ = food;
    // A random start within one full swing keeps several dishes from bobbing in step.
    dish.bobPhase_ = Random::Shared().Unit() * 2 * kPi;
    dish.foodRenderer->SetSprite(picture);
    // The radius is a share of half the picture's diagonal. A picture of 1.2 by 0.9 gives 0.65 *
    // 0.75, about 0.49; one of 0.8 by 0.6 would give 0.325 and gets the minimum of 0.4.
    dish.pickupCollider->SetRadius(std::max(kSmallestRadius, kRadiusShare * picture->Size().Length() / 2));
    dish.StartRoutine(dish.Throw(startPosition - landingPosition));
    return &dish;
}

Routine CampFoodPickup::Throw(Vector3 startOffset) {
    for (float elapsed = 0; elapsed < ThrowDuration;) {
        elapsed += Clock().UnscaledDelta();
        const float t = Clamp01(elapsed / ThrowDuration);
        PlaceFood(startOffset + (kRestOffset - startOffset) * t +
                  Vector3{0, exact::Sin(t * kPi) * kThrowHeight, 0});
        foodRenderer->Transform().SetLocalRotation(
            Quaternion::FromZ(kThrowStartDegrees + kThrowTurnDegrees * t));
        co_await NextFrame();
    }
    PlaceFood(kRestOffset);
    foodRenderer->Transform().SetLocalRotation({});
    // It can be taken only from here on, so touching it in flight does nothing.
    isLying_ = true;
    pickupCollider->SetEnabled(true);
}

void CampFoodPickup::OnUpdate() {
    if (!isLying_) return;
    const auto wave = exact::Sin(kBobRadiansPerSecond * Clock().UnscaledTime() + bobPhase_);
    PlaceFood(kRestOffset + Vector3{0, BobAmplitude * wave, 0});
}

// The higher the dish, the smaller and fainter its shadow.
void CampFoodPickup::PlaceFood(Vector3 offset) {
    foodRenderer->Transform().SetLocalPosition(offset);
    engine::Transform& shadow = shadowRenderer->Transform();
    shadow.SetLocalPosition({offset.x, shadow.LocalPosition().y, shadow.LocalPosition().z});
    // Height counts from the lowest point of the bobbing, where the shadow is largest and darkest.
    // Anything lower counts as zero.
    const float height = std::max(0.0f, offset.y - (kRestOffset.y - BobAmplitude));
    const float scale = Clamp(1 - ShadowHeightScale * height, ShadowMinScale, 1.0f);
    shadow.SetLocalScale({scale, scale, 1});
    SetAlpha(*shadowRenderer, ShadowMinAlpha + (ShadowMaxAlpha - ShadowMinAlpha) * scale);
}

void CampFoodPickup::OnTriggerEntered(const BodyContact& contact) {
    // The food is claimed last, after the other conditions hold, because that call changes the
    // run's state. The player is sought upwards, since the touching collider may belong to a
    // child.
    if (!isLying_ || !contact.other || !contact.other->Object().TryGetAbove<PlayerController>() ||
        !CampFoodRunState::TryPickUp(food_))
        return;
    CampFoodSkillDisplay::Show(food_, CampFoodRunState::GetDurationRounds(food_));
    // This must precede Vanish, or OnUpdate would keep pulling the picture back to its resting
    // place.
    isLying_ = false;
    pickupCollider->SetEnabled(false);
    StartRoutine(Vanish());
}

// Whoever goes to the title while it lies there gets another when he comes back.
void CampFoodPickup::OnDisable() {
    CampFoodRunState::ReleaseReservedOffer(food_);
}

Routine CampFoodPickup::Vanish() {
    engine::Transform& dish = foodRenderer->Transform();
    const Vector3 scale = dish.LocalScale();
    // The fade starts from the present values, as the shadow's depends on the height at the moment
    // of pickup.
    const float foodAlpha = foodRenderer->Color().a, shadowAlpha = shadowRenderer->Color().a;
    for (float elapsed = 0; elapsed < PickupDuration;) {
        elapsed += Clock().UnscaledDelta();
        const float t = Clamp01(elapsed / PickupDuration);
        // Both halves meet at 1.35 times the size when t is 0.35, so there is no jump, and the
        // second reaches zero at the end.
        dish.SetLocalScale(scale * (t < kSwell ? 1 + t : (1 + kSwell) * (1 - t) / (1 - kSwell)));
        dish.SetLocalPosition(dish.LocalPosition() + Vector3{0, kRiseSpeed * Clock().UnscaledDelta(), 0});
        SetAlpha(*foodRenderer, foodAlpha * (1 - t));
        SetAlpha(*shadowRenderer, shadowAlpha * (1 - t));
        co_await NextFrame();
    }
    World().Destroy(Object());
}

}  // namespace game
