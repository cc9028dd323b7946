/*
 * Turns what happens to an enemy into what is seen and heard of it. A hit becomes a damage number,
 * which is queued and may be merged with others of its frame, and then, if the throttle lets it
 * through, a tint, particles and a sound. Movement and tints are handed to two drivers, which are
 * ticked from OnUpdate. Pending numbers have to be flushed before the hits are forgotten, or they
 * are lost; disabling and death both begin with that. The tag view translates two traits into
 * lasting looks of the body.
 */
#include "field/enemies/presentation/enemy_body_view.h"

#include "catalog/damage/damage_info.h"
#include "catalog/damage/damage_int_math.h"
#include "engine/registry/register.h"
#include "engine/render/particle_system.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/process_hooks.h"
#include "field/bullets/bullet_runtime.h"
#include "field/enemies/presentation/enemy_body_drivers.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/effects/particle_manager.h"
#include "presentation/floating_text/floating_text_manager.h"

namespace game {

REGISTER_TYPE(EnemyBodyView)
    .Field("body", &EnemyBodyView::body)
    .Field("shadow", &EnemyBodyView::shadow)
    .Field("plaguedParticleSystem", &EnemyBodyView::plaguedParticleSystem)
    .Field("throttleDenseHitPresentation", &EnemyBodyView::throttleDenseHitPresentation)
    .Field("minHitPresentationInterval", &EnemyBodyView::minHitPresentationInterval)
    .Field("mergeSameFrameDamageText", &EnemyBodyView::mergeSameFrameDamageText);
REGISTER_TYPE(EnemyTagView);

namespace {

// Hits of one frame are heard as one, so a poisoned crowd asks for the sound once.
std::int32_t lastHitSoundFrame = -1;
REGISTER_HOOK(ProcessStage::Reset, "EnemyHitSound", [] { lastHitSoundFrame = -1; });

// Hits with equal keys in one frame share a number. Being critical is not part of the key, so a
// critical hit can merge with a plain one and marks the sum as critical. Multiplying between the
// parts makes their order count, and unsigned arithmetic may wrap without harm.
std::uint32_t MergeKeyOf(const DamageInfo& hit) {
    const std::int32_t bulletId = hit.sourceRuntimeBullet ? hit.sourceRuntimeBullet->Identity.InstanceId : 0;
    std::uint32_t key = 0;
    for (const std::int32_t part : {static_cast<std::int32_t>(hit.damageType),
                                    static_cast<std::int32_t>(hit.sourceKind), hit.sourceObj.Id(), bulletId})
        key = (key ^ static_cast<std::uint32_t>(part)) * 397;
    return key ^ (hit.sourceBulletFinalHit ? 1u : 0u);
}

}  // namespace

// Defined here, where the driver types are complete, because owning pointers need the full type to
// destroy them.
EnemyBodyView::EnemyBodyView() = default;
EnemyBodyView::~EnemyBodyView() = default;

// The drivers are made on first use: the enemy binds its views before their own first hooks have run.
EnemyBodyMotionDriver& EnemyBodyView::Motion() {
    if (!motionDriver_) motionDriver_ = std::make_unique<EnemyBodyMotionDriver>(body.Get(), shadow.Get());
    return *motionDriver_;
}

EnemyBodyEffectDriver& EnemyBodyView::Effects() {
    if (!effectDriver_)
        effectDriver_ = std::make_unique<EnemyBodyEffectDriver>(
            body ? body->Parent() : nullptr, (body ? body->Object() : Object()).TryGetBelow<SpriteRenderer>(),
            plaguedParticleSystem.Get());
    return *effectDriver_;
}

void EnemyBodyView::OnEnable() {
    ForgetHits();
    // Kept so that a freeze, a pause or a change to flight within the first frame can cancel it.
    startMoveRoutine_ = StartRoutine(StartMoveVisualNextFrame());
}

Routine EnemyBodyView::StartMoveVisualNextFrame() {
    co_await NextFrame();
    Motion().PlayCurrentMoveVisual();
}

void EnemyBodyView::OnUpdate() {
    Motion().Advance(Clock().Delta());
    if (Effects().HasActiveEffects()) Effects().Tick(Clock().Time());
}

void EnemyBodyView::OnDisable() {
    // Must come first: StopAllEffects forgets the hits, and the last damage would never be shown.
    FlushPendingDamageText();
    StopAllEffects();
    // The effect driver's own stop leaves the base colour in place, so it is removed separately.
    Effects().SetPersistentBaseColor(std::nullopt);
}

void EnemyBodyView::StopAllEffects() {
    startMoveRoutine_.Stop();
    Motion().StopAllEffects();
    Effects().StopAllEffects();
    ForgetHits();
    isFrozen_ = false;
}

void EnemyBodyView::HandleDead() {
    // Shows the number of the killing blow now, without waiting for the end of the frame.
    FlushPendingDamageText();
    Motion().StopMoveVisual();
    Effects().StopAllEffects();
}

// ---- hits

void EnemyBodyView::HandleDamaged(const DamageInfo& hit) {
    std::int32_t amount = DamageIntMath::ClampToDamageInt(hit.damage);
    if (hit.isCrit) amount = DamageIntMath::Multiply(amount, hit.CriHitDamage);
    // Added after the critical factor and so not multiplied: a hit of 10 that a crit doubles, with
    // a bonus of 3, shows 23 and not 26.
    amount = DamageIntMath::Add(amount, hit.woundBonusDamage);
    if (amount <= 0) return;
    // Ahead of the throttle, so a hit that gets no flash or sound still counts in the numbers.
    QueueDamageText(hit, amount);
    if (!TryTakeHitPresentation()) return;
    // While frozen the body keeps its ice tint and doesn't pulse; particles and sound go on.
    if (!isFrozen_) Effects().PlayHitPresentation(hit.damageType, Clock().Time());
    if (ParticleManager* particles = ParticleManager::TryGetExisting())
        particles->PlayOneShot(ParticleEffectId::OnEnemyHit, (body ? *body : Transform()).Position().XY());
    if (std::exchange(lastHitSoundFrame, Clock().Frame()) != Clock().Frame())
        Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Enemy_Enemy_OnHit);
}

bool EnemyBodyView::TryTakeHitPresentation() {
    if (!throttleDenseHitPresentation) return true;
    const FrameClock& clock = Clock();
    // The frame check still holds back a second hit when the interval is 0. Unscaled time keeps
    // the spacing the same in slow motion. A refused hit doesn't move the marks, so a steady
    // stream gets through: with an interval of 0.1 s and a hit every 0.04 s, those at 0, 0.12 and
    // 0.24 s are shown.
    if (lastHitPresentationFrame_ == clock.Frame() ||
        clock.UnscaledTime() - lastHitPresentationTime_ < minHitPresentationInterval)
        return false;
    lastHitPresentationFrame_ = clock.Frame();
    lastHitPresentationTime_ = clock.UnscaledTime();
    return true;
}

void EnemyBodyView::QueueDamageText(const DamageInfo& hit, std::int32_t amount) {
    const std::uint32_t key = MergeKeyOf(hit);
    // A number from an earlier frame or another source goes out before the new one begins. Hits of
    // 5 and 7 with the same key in one frame become a single 12.
    if (pendingDamageText_ &&
        (pendingDamageText_->frame != Clock().Frame() || pendingDamageText_->mergeKey != key))
        FlushPendingDamageText();
    if (!pendingDamageText_)
        pendingDamageText_ = {.frame = Clock().Frame(), .mergeKey = key, .type = hit.damageType};
    pendingDamageText_->value = DamageIntMath::Add(pendingDamageText_->value, amount);
    pendingDamageText_->isCritical |= hit.isCrit;
    if (!mergeSameFrameDamageText) return FlushPendingDamageText();
    FloatingTextManager* texts = FloatingTextManager::TryGetExisting();
    // Registers once for each pending number; the flush clears the flag, so the next number
    // registers again.
    if (texts && !std::exchange(isDamageTextFlushRegistered_, true))
        texts->RegisterEnemyDamageTextFlush(this);
}

void EnemyBodyView::FlushPendingDamageTextFromScheduler() {
    // The floating texts are walking their list, and empty it afterwards.
    isDamageTextFlushRegistered_ = false;
    FlushPendingDamageText();
}

void EnemyBodyView::FlushPendingDamageText() {
    // Number and flag are both taken before the manager is used, so a second flush finds nothing
    // to show. Without a manager the number is dropped.
    const std::optional<PendingDamageText> text = std::exchange(pendingDamageText_, std::nullopt);
    const bool wasRegistered = std::exchange(isDamageTextFlushRegistered_, false);
    FloatingTextManager* texts = FloatingTextManager::TryGetExisting();
    if (!texts) return;
    if (text) texts->ShowEnemyHurtText(Transform().Position(), text->type, text->value, text->isCritical);
    if (wasRegistered) texts->UnregisterEnemyDamageTextFlush(this);
}

void EnemyBodyView::ForgetHits() {
    // Emptied first, so the flush below shows nothing and only takes the view off the manager's
    // list.
    pendingDamageText_.reset();
    FlushPendingDamageText();
    lastHitPresentationFrame_ = -1;
    // Far enough back that the first hit passes the interval even when the clock is near zero.
    lastHitPresentationTime_ = -10;
}

// ---- looks that last

void EnemyBodyView::HandleFlipChanged(bool facingLeft) {
    Motion().HandleFlipChanged(facingLeft);
}

void EnemyBodyView::SetFrozenVisual(bool isFrozen) {
    // Being told the same state again must not restart the ice tint, nor begin the walk anew.
    if (std::exchange(isFrozen_, isFrozen) == isFrozen) return;
    startMoveRoutine_.Stop();
    Motion().SetFrozen(isFrozen);
    if (isFrozen) Effects().PlayFrozenAppliedVisual(Clock().Time());
}

void EnemyBodyView::SetPlaguedVisual(bool isPlagued) {
    Effects().SetPlaguedVisual(isPlagued, Clock().Time());
}

void EnemyBodyView::SetPersistentBaseColor(const Color& color) {
    Effects().SetPersistentBaseColor(color);
}

void EnemyBodyView::SetMoveWayToFly() {
    startMoveRoutine_.Stop();
    Motion().SetMoveWayToFly();
}

void EnemyBodyView::PauseMoveVisual() {
    // Otherwise the routine from OnEnable could start the bob again on the next frame.
    startMoveRoutine_.Stop();
    Motion().StopMoveVisual();
}

void EnemyBodyView::ResumeMoveVisual() {
    Motion().PlayCurrentMoveVisual();
}

std::optional<float> EnemyBodyView::TryGetWalkBobFactor() {
    return Motion().TryGetWalkBobFactor();
}

void EnemyBodyView::RefreshBaseTransforms() {
    Motion().RefreshBaseTransforms();
    // The refresh leaves the body at rest, so movement is started again on the new base. That also
    // ends a pause, but not a freeze.
    Motion().PlayCurrentMoveVisual();
    Effects().RefreshBaseTransforms(Clock().Time());
}

void EnemyTagView::HandleEnemyTraitChanged(std::string_view id, bool isApplied) {
    auto* view = TryGet<EnemyBodyView>();
    if (!view) return;
    // Only gaining the trait matters here; the flight lasts until StopAllEffects clears it.
    if (id == "GE_ET_Fly" && isApplied) view->SetMoveWayToFly();
    // Losing the trait sets white as the base colour and doesn't remove the property, which goes
    // when the view is disabled.
    if (id == "GE_ET_Angry") view->SetPersistentBaseColor(isApplied ? AngryBaseColor : Color::White());
}

}  // namespace game
