#include "ui/front_end/title/letter.h"

#include "engine/bodies/falling_boxes.h"
#include "engine/registry/register.h"
#include "engine/render/particle_system.h"
#include "engine/render/sprite_renderer.h"
#include "engine/render/virtual_camera.h"
#include "presentation/audio/audio_manager.h"

namespace game {

REGISTER_TYPE(CameraShakeTrigger)
    .Field("velocity", &CameraShakeTrigger::velocity)
    .Field("duration", &CameraShakeTrigger::duration)
    .Operation("DoShake", &CameraShakeTrigger::DoShake);
REGISTER_TYPE(Letter)
    .Field("smokeParticle", &Letter::smokeParticle)
    .Field("onLandedParticle", &Letter::onLandedParticle)
    .Field("impulseSource", &Letter::impulseSource);
REGISTER_TYPE(RBSetKinematic).Operation("SetKinematic", &RBSetKinematic::SetKinematic);
REGISTER_TYPE(CollisionEnterTrigger)
    .Field("onlyTriggerOnce", &CollisionEnterTrigger::onlyTriggerOnce)
    .Field("onlyLogoLetters", &CollisionEnterTrigger::onlyLogoLetters)
    .Field("OnCollisionEnterEvent", &CollisionEnterTrigger::OnCollisionEnterEvent);
REGISTER_TYPE(TriggerEnterTrigger)
    .Field("OnCollisionEnterEvent", &TriggerEnterTrigger::OnCollisionEnterEvent);
REGISTER_TYPE(WoodSeat)
    .Field("smokeParticle", &WoodSeat::smokeParticle)
    .Field("boxCollider", &WoodSeat::boxCollider)
    .Field("spriteRenderer", &WoodSeat::spriteRenderer);

namespace {

std::vector<Letter*> allLetters;

bool IsGround(const SolidBox& box) {
    return box.Name().find("BG") != std::string::npos;
}

}  // namespace

void CameraShakeTrigger::DoShake() {
    World().Module<CameraImpulses>().Emit(velocity, duration);
}

const std::vector<Letter*>& Letter::AllLetters() {
    return allLetters;
}

void Letter::OnCreate() {
    Get<FallingBody>().collisionEntered.Add(this, &Letter::CheckOnGround);
}

void Letter::OnEnable() {
    allLetters.push_back(this);
}

void Letter::OnDisable() {
    std::erase(allLetters, this);
}

void Letter::CheckOnGround(SolidBox& other) {
    if (IsGrounded || !IsGround(other)) return;
    IsGrounded = true;
    FallingBody& body = Get<FallingBody>();
    body.velocity = body.angularVelocity = {};
    body.isKinematic = true;
    if (smokeParticle) smokeParticle->Play();
    if (impulseSource) impulseSource->DoShake();
    if (onLandedParticle) onLandedParticle->Play();
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Level_MainMenu_LogoHitGround);
}

void Letter::CheckOnAir(SolidBox& other) {
    if (IsGround(other)) IsGrounded = false;
}

void RBSetKinematic::SetKinematic(bool isKinematic) {
    FallingBody::SetKinematicBelow(Object(), isKinematic);
}

bool CollisionEnterTrigger::IsFallingLogoLetter(const SolidBox& box) {
    const Letter* letter = box.Object().TryGetAbove<Letter>();
    return letter && !letter->IsGrounded;
}

void CollisionEnterTrigger::OnCreate() {
    Get<SolidBox>().collisionEntered.Add(this, [this](SolidBox& other) {
        if (onlyLogoLetters && !IsFallingLogoLetter(other)) return;
        if (std::exchange(hasTriggered_, true) && onlyTriggerOnce) return;
        OnCollisionEnterEvent.Run(other);
    });
}

void TriggerEnterTrigger::OnCreate() {
    Get<SolidBox>().triggerEntered.Add(this, [this](SolidBox& other) { OnCollisionEnterEvent.Run(other); });
}

void WoodSeat::OnCreate() {
    Get<SolidBox>().triggerEntered.Add(this, &WoodSeat::HandleLogoCollision);
}

void WoodSeat::HandleLogoCollision(SolidBox& other) {
    if (isBroken_ || !CollisionEnterTrigger::IsFallingLogoLetter(other)) return;
    isBroken_ = true;
    if (boxCollider) boxCollider->SetEnabled(false);
    for (SolidBox* box : Object().GetAll<SolidBox>()) box->SetEnabled(false);
    if (spriteRenderer) spriteRenderer->SetEnabled(false);
    if (smokeParticle) smokeParticle->Play();
}

}  // namespace game
