#pragma once

#include "camp/food/camp_food_run_state.h"
#include "core/prelude.h"
#include "engine/bodies/body_contact.h"
#include "engine/bodies/collider.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/component.h"

namespace game {

// The dish that the cook has thrown. It lies in the camp until the princess walks over it. It moves in real
// time, since the camp may stand still for a dialogue.
class CampFoodPickup : public Component, public TriggerEnteredHandler {
public:
    static constexpr float ThrowDuration = 0.55f, PickupDuration = 0.24f;
    static constexpr float BobAmplitude = 0.11f;
    static constexpr float ShadowHeightScale = 0.7f, ShadowMinScale = 0.68f;
    static constexpr float ShadowMinAlpha = 0.38f, ShadowMaxAlpha = 0.72f;

    Ref<SpriteRenderer> foodRenderer, shadowRenderer;
    Ref<CircleCollider> pickupCollider;

    // Null for a food without a picture.
    static CampFoodPickup* Spawn(CampFoodType food, Vector3 startPosition, Vector3 landingPosition);
    CampFoodType Food() const { return food_; }

    void OnUpdate() override;
    void OnTriggerEntered(const BodyContact& contact) override;
    void OnDisable() override;

private:
    Routine Throw(Vector3 startOffset);
    Routine Vanish();
    void PlaceFood(Vector3 offset);

    CampFoodType food_ = CampFoodType::None;
    float bobPhase_ = 0;
    // It has landed, and is not eaten yet.
    bool isLying_ = false;
};

}  // namespace game
