#pragma once

#include "core/prelude.h"
#include "engine/registry/operations.h"
#include "engine/scene/component.h"

namespace engine {
class ParticleSystem;
class SolidBox;
class SpriteRenderer;
}  // namespace engine

namespace game {

// Jolts the picture.
class CameraShakeTrigger : public Component {
public:
    Vector3 velocity{0, -0.08f, 0};
    float duration = 0.2f;

    void DoShake();
};

// One letter of the logo. It lands on what has "BG" in its name.
class Letter : public Component {
public:
    Ref<ParticleSystem> smokeParticle, onLandedParticle;
    Ref<CameraShakeTrigger> impulseSource;
    bool IsGrounded = false;

    // The enabled ones.
    static const std::vector<Letter*>& AllLetters();
    void CheckOnGround(SolidBox& other);
    void CheckOnAir(SolidBox& other);

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;
};

// Holds a row of letters in the air, or lets go of it.
class RBSetKinematic : public Component {
public:
    void SetKinematic(bool isKinematic);
};

// Lets a scene react to what lands on its box.
class CollisionEnterTrigger : public Component {
public:
    bool onlyTriggerOnce = false, onlyLogoLetters = false;
    Operations<Ref<SolidBox>> OnCollisionEnterEvent;

    static bool IsFallingLogoLetter(const SolidBox& box);
    void OnCreate() override;

private:
    bool hasTriggered_ = false;
};

// Lets a scene react to what enters its box.
class TriggerEnterTrigger : public Component {
public:
    Operations<Ref<SolidBox>> OnCollisionEnterEvent;

    void OnCreate() override;
};

// A bench that a falling letter smashes.
class WoodSeat : public Component {
public:
    Ref<ParticleSystem> smokeParticle;
    Ref<SolidBox> boxCollider;
    Ref<SpriteRenderer> spriteRenderer;

    bool IsBroken() const { return isBroken_; }
    void HandleLogoCollision(SolidBox& other);
    void OnCreate() override;

private:
    bool isBroken_ = false;
};

}  // namespace game
