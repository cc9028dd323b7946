/*
 * Shows the heat of an enemy by a trail, flames and two delayed copies of its body. While the
 * enemy lives, each update records how the body looks, sets the trail from speed and boost, turns
 * the flames against the heading, and poses the copies from the recorded history as long as a
 * burst lasts. TriggerAbilityBurst only sets the end time of the burst, and OnUpdate acts on it.
 * The copies come from the object pool and can go back there without telling this component, so an
 * owner id in each copy shows whether a kept reference still counts.
 */
#include "field/enemies/traits/enemy_heat_power_visual.h"

#include "core/pools/object_pool.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/particle_system.h"
#include "engine/render/sorting_group.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "engine/render/trail_renderer.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/traits/enemy_trait_service.h"
#include "field/physics2d/light_body.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(HeatPowerAfterimageVisual).Field("spriteRenderer", &HeatPowerAfterimageVisual::spriteRenderer);
REGISTER_TYPE(EnemyHeatPowerVisual)
    .Field("boostParticles", &EnemyHeatPowerVisual::boostParticles)
    .Field("moveTrail", &EnemyHeatPowerVisual::moveTrail)
    .Field("normalTrailMaterial", &EnemyHeatPowerVisual::normalTrailMaterial)
    .Field("boostTrailMaterial", &EnemyHeatPowerVisual::boostTrailMaterial)
    .Field("minTrailTime", &EnemyHeatPowerVisual::minTrailTime)
    .Field("maxTrailTime", &EnemyHeatPowerVisual::maxTrailTime)
    .Field("minTrailWidth", &EnemyHeatPowerVisual::minTrailWidth)
    .Field("maxTrailWidth", &EnemyHeatPowerVisual::maxTrailWidth)
    .Field("boostTrailTimeBonus", &EnemyHeatPowerVisual::boostTrailTimeBonus)
    .Field("boostTrailWidthBonus", &EnemyHeatPowerVisual::boostTrailWidthBonus)
    .Field("fullTrailSpeed", &EnemyHeatPowerVisual::fullTrailSpeed)
    .Field("afterimageTemplate", &EnemyHeatPowerVisual::afterimageTemplate)
    .Field("nearAfterimageColor", &EnemyHeatPowerVisual::nearAfterimageColor)
    .Field("farAfterimageColor", &EnemyHeatPowerVisual::farAfterimageColor)
    .Field("nearAfterimageDelay", &EnemyHeatPowerVisual::nearAfterimageDelay)
    .Field("farAfterimageDelay", &EnemyHeatPowerVisual::farAfterimageDelay)
    .Field("afterimageDisplayDuration", &EnemyHeatPowerVisual::afterimageDisplayDuration)
    .Field("afterimageFadeInDuration", &EnemyHeatPowerVisual::afterimageFadeInDuration)
    .Field("afterimageFadeOutDuration", &EnemyHeatPowerVisual::afterimageFadeOutDuration);

namespace {

constexpr float kShortestFade = 0.01f;
constexpr float kLeastMovingSpeed = 0.01f;
constexpr double kHistoryMargin = 0.03;

// A band that is brightest along its middle.
constexpr const char* kTrailFragment = R"(
vec4 Shade() {
    float across = 1.0 - abs(vUv0.y * 2.0 - 1.0);
    return vec4(_HeatColor.rgb, 1.0) * _HeatColor.a * smoothstep(0.0, 0.8, across) * vTint;
}
)";

// Full brightness covers the middle fifth, 0.4 to 0.6 across the width, and falls smoothly to zero
// at both edges. The colour is multiplied by its alpha in the fragment, as well as the alpha
// itself.
REGISTER_SHADER({.name = "Custom/HeatTrail",
                 .properties = {{"_HeatColor", Color{1, 0.42f, 0.12f, 0.5f}}},
                 .fragment = kTrailFragment});

}  // namespace

// ---- an afterimage

void HeatPowerAfterimageVisual::Configure(std::int32_t ownerId, std::int32_t sortingLayer,
                                          std::int32_t sortingOrder, const Color& color) {
    ownerId_ = ownerId;
    baseColor_ = color;
    opacity_ = 0;
    // Opacity and target are now both zero, which OnUpdate takes for a finished fade. Show has to
    // follow before the next update, or the image recycles itself.
    FadeTowards(0, 0);
    if (!spriteRenderer) return;
    // No sprite is set until SetSnapshot, so the body of an earlier owner cannot appear.
    spriteRenderer->SetSprite(nullptr);
    spriteRenderer->SetSortingLayer(sortingLayer);
    spriteRenderer->SetSortingOrder(sortingOrder);
    spriteRenderer->SetColor(color.WithAlpha(0));
}

void HeatPowerAfterimageVisual::SetSnapshot(const BodySnapshot& snapshot) {
    Transform().SetPositionAndRotation(snapshot.position, snapshot.rotation);
    Transform().SetLocalScale(snapshot.scale);
    if (!spriteRenderer) return;
    spriteRenderer->SetSprite(snapshot.sprite);
    spriteRenderer->SetFlipX(snapshot.flipX);
    spriteRenderer->SetFlipY(snapshot.flipY);
}

void HeatPowerAfterimageVisual::FadeTowards(float opacity, float duration) {
    targetOpacity_ = opacity;
    // The floor keeps the division in OnUpdate away from zero; a fade of 0 takes 0.01 seconds.
    fadeDuration_ = std::max(duration, kShortestFade);
}

void HeatPowerAfterimageVisual::OnUpdate() {
    // Owner 0 marks an image that nobody uses.
    if (ownerId_ == 0) return;
    // The duration is for the whole way from 0 to 1: with 0.05, a frame of 0.01 moves the opacity
    // by 0.2, and an image turned back halfway needs only half the time.
    opacity_ = MoveTowards(opacity_, targetOpacity_, Clock().Delta() / fadeDuration_);
    if (spriteRenderer) spriteRenderer->SetColor(baseColor_.WithAlpha(baseColor_.a * opacity_));
    // The target is tested too, because an image that has just been told to show also has an
    // opacity of zero.
    if (targetOpacity_ <= 0 && opacity_ <= 0) Recycle();
}

void HeatPowerAfterimageVisual::Release(std::int32_t ownerId) {
    // The image may have been recycled and handed to another enemy since, and must then be left
    // alone.
    if (IsOwnedBy(ownerId)) Recycle();
}

void HeatPowerAfterimageVisual::Recycle() {
    ownerId_ = 0;
    opacity_ = targetOpacity_ = 0;
    if (spriteRenderer) spriteRenderer->SetSprite(nullptr);
    // With no pool the object stays where it is, without owner or sprite.
    if (ObjectPool* pool = ObjectPool::TryGetExisting()) pool->PushObject(&Object());
}

// ---- the trait's visual

void EnemyHeatPowerVisual::OnEnable() {
    owner_ = Object().TryGetAbove<EnemyBase>();
    bodyRenderer_ =
        owner_ && owner_->BodyRoot() ? owner_->BodyRoot()->Object().TryGet<SpriteRenderer>() : nullptr;
    // The renderer on the body root comes first; the owner's own one is the fallback.
    if (owner_ && !bodyRenderer_) bodyRenderer_ = owner_->Sr();
    // OnDisable serves as the reset here. The first snapshot has to come after it, because the
    // reset empties the history.
    OnDisable();
    CaptureSnapshot();
}

void EnemyHeatPowerVisual::OnDisable() {
    for (const Ref<ParticleSystem>& flames : boostParticles)
        if (flames) flames->StopAndClear();
    if (moveTrail) {
        moveTrail->isEmitting = false;
        moveTrail->Clear();
        // The material and wasBoosting_ are reset together: UpdateTrail changes the material only
        // when the flag changes, so a boost material left here would stay on after the boost.
        if (normalTrailMaterial) moveTrail->SetSharedMaterial(normalTrailMaterial);
        moveTrail->lifeSeconds = minTrailTime;
        moveTrail->widthFactor = minTrailWidth;
    }
    for (const auto& image :
         {std::exchange(nearAfterimage_, nullptr), std::exchange(farAfterimage_, nullptr)})
        if (image) image->Release(InstanceId());
    bodySnapshots_.clear();
    // Without this, being enabled again at another place would count as one very fast move.
    lastTrailPosition_.reset();
    wasBoosting_ = false;
    afterimageBurstEndTime_ = 0;
}

void EnemyHeatPowerVisual::OnUpdate() {
    // This comes first, so that nothing below poses or hides an image that has gone back to the
    // pool or to another enemy.
    for (Ref<HeatPowerAfterimageVisual>* image : {&nearAfterimage_, &farAfterimage_})
        if (*image && !(*image)->IsOwnedBy(InstanceId())) *image = nullptr;
    // A dead enemy records no more snapshots, and its images fade out where they stand.
    if (!owner_ || owner_->IsDead()) {
        if (moveTrail) moveTrail->isEmitting = false;
        for (const Ref<ParticleSystem>& flames : boostParticles)
            if (flames) flames->StopEmitting();
        return HideAfterimages();
    }
    CaptureSnapshot();
    const bool isBoosting = owner_->EnemyTraits() && owner_->EnemyTraits()->HasHeatPowerBoost(owner_.Get());
    UpdateTrail(MeasureSpeed(), isBoosting);
    UpdateFlames();
    if (IsAfterimageBurstPlaying()) {
        ShowAfterimage(nearAfterimage_, nearAfterimageDelay, nearAfterimageColor);
        ShowAfterimage(farAfterimage_, farAfterimageDelay, farAfterimageColor);
    } else {
        HideAfterimages();
    }
    // Written last, because UpdateTrail compares the new state with that of the update before.
    wasBoosting_ = isBoosting;
}

// An enemy may also be moved without having a velocity.
float EnemyHeatPowerVisual::MeasureSpeed() {
    const Vector3 position = owner_->Transform().Position();
    const std::optional<Vector3> last = std::exchange(lastTrailPosition_, position);
    // A move of 0.1 in 0.02 seconds is a speed of 5, and wins over a body velocity of 3. The first
    // call after a reset has no last position and measures 0, as does a frame of no length.
    const float seen = last && Clock().Delta() > 0 ? (position - *last).Length() / Clock().Delta() : 0;
    return std::max(seen, owner_->Rb() ? owner_->Rb()->LinearVelocity().Length() : 0);
}

void EnemyHeatPowerVisual::UpdateTrail(float speed, bool isBoosting) const {
    if (!moveTrail) return;
    if (bodyRenderer_) {
        moveTrail->SetSortingLayer(bodyRenderer_->SortingLayer());
        moveTrail->SetSortingOrder(bodyRenderer_->SortingOrder() - 1);
    }
    const Ref<Material>& material = isBoosting ? boostTrailMaterial : normalTrailMaterial;
    // Without a material for the new state the trail keeps the one it has.
    if (isBoosting != wasBoosting_ && material) moveTrail->SetSharedMaterial(material);
    moveTrail->isEmitting = speed > kLeastMovingSpeed;
    if (!moveTrail->isEmitting) return;
    // Speed 2 out of 4 is a share of 0.5: a life of 1.4 and a width of 0.84, or 1.84 and 1.04
    // while boosting. A full speed of zero counts as reached at once.
    const float share = fullTrailSpeed > 0 ? Clamp01(speed / fullTrailSpeed) : 1;
    moveTrail->lifeSeconds = Lerp(minTrailTime, maxTrailTime, share) + (isBoosting ? boostTrailTimeBonus : 0);
    moveTrail->widthFactor =
        Lerp(minTrailWidth, maxTrailWidth, share) + (isBoosting ? boostTrailWidthBonus : 0);
}

// The flames stream against the way the enemy goes.
void EnemyHeatPowerVisual::UpdateFlames() const {
    const Vector2 velocity = owner_->Rb() ? owner_->Rb()->LinearVelocity() : Vector2{};
    // A body at rest has no direction to normalize, so the flames then go by the side it faces.
    const Vector2 heading = velocity.Length() > kLeastMovingSpeed
                                ? velocity.Normalized()
                                : Vector2{owner_->FacingLeft() ? -1.0f : 1.0f, 0};
    for (const Ref<ParticleSystem>& flames : boostParticles) {
        if (!flames) continue;
        flames->simulatesInWorld = flames->isForceInWorld = true;
        flames->Transform().SetPositionAndRotation(Transform().Position(), Quaternion::Identity());
        // Heading along positive x gives a force of -0.75 on x, whatever the speed.
        flames->forceOverLife = Vector3{heading.x, heading.y, 0} * -BoostParticleReverseForce;
        if (!flames->IsPlaying()) flames->Play();
    }
}

void EnemyHeatPowerVisual::CaptureSnapshot() {
    if (!bodyRenderer_ || !bodyRenderer_->Sprite()) return;
    const engine::Transform& body = bodyRenderer_->Transform();
    const Vector3 scale = body.WorldScale();
    // Mirroring moves from the scale's sign into the flips, and a negative scale on a flipped
    // sprite cancels out. Blending a scale from 1 to -1 would squash the image flat halfway
    // through a turn.
    bodySnapshots_.push_back({.time = Clock().Time(),
                              .position = body.Position(),
                              .rotation = body.Rotation(),
                              .scale = {std::abs(scale.x), std::abs(scale.y), std::abs(scale.z)},
                              .sprite = bodyRenderer_->Sprite(),
                              .flipX = (scale.x < 0) != bodyRenderer_->FlipX(),
                              .flipY = (scale.y < 0) != bodyRenderer_->FlipY()});
    // While the game stands still, one snapshot of that moment is enough.
    if (const std::size_t count = bodySnapshots_.size();
        count > 1 && bodySnapshots_[count - 2].time == Clock().Time())
        bodySnapshots_.erase(bodySnapshots_.end() - 2);
    const double oldestNeeded =
        Clock().Time() - std::max(nearAfterimageDelay, farAfterimageDelay) - kHistoryMargin;
    // The second entry is tested, not the first, so one snapshot older than the limit remains and
    // SampleHistory can blend from it. Delays of 0.2 and 0.4 put the limit 0.43 seconds back.
    while (bodySnapshots_.size() > 1 && bodySnapshots_[1].time < oldestNeeded)
        bodySnapshots_.erase(bodySnapshots_.begin());
}

BodySnapshot EnemyHeatPowerVisual::SampleHistory(float delay) const {
    const double time = Clock().Time() - std::max(delay, 0.0f);
    const auto later = std::ranges::lower_bound(bodySnapshots_, time, {}, &BodySnapshot::time);
    // The history is still shorter than the delay, so its oldest entry stands in. It must not be
    // empty here, which ShowAfterimage checks.
    if (later == bodySnapshots_.begin()) return *later;
    if (later == bodySnapshots_.end()) return bodySnapshots_.back();
    const BodySnapshot& earlier = *(later - 1);
    // The search puts the earlier time strictly below the wanted one, so the divisor is above
    // zero. Between 1.00 and 1.02, time 1.015 gives 0.75: the pose is blended by three quarters,
    // while sprite and flips, which cannot be blended, come from the nearer snapshot.
    const auto share = static_cast<float>((time - earlier.time) / (later->time - earlier.time));
    BodySnapshot between = share < 0.5f ? earlier : *later;
    between.position = LerpUnclamped(earlier.position, later->position, share);
    between.scale = LerpUnclamped(earlier.scale, later->scale, share);
    between.rotation = SlerpUnclamped(earlier.rotation, later->rotation, share);
    return between;
}

void EnemyHeatPowerVisual::ShowAfterimage(Ref<HeatPowerAfterimageVisual>& image, float delay,
                                          const Color& color) {
    if (bodySnapshots_.empty() || !bodyRenderer_) return;
    // An image still held, even one fading out, is used again; only a missing one is taken from
    // the pool.
    if (!image) {
        ObjectPool* pool = afterimageTemplate ? ObjectPool::Instance() : nullptr;
        SceneObject* copy = pool ? pool->GetObject(afterimageTemplate.Get(), false) : nullptr;
        if (!copy) return;
        image = copy->Get<HeatPowerAfterimageVisual>();
        // A body inside a sorting group takes its place among other objects from the group, so the
        // image goes one step below the group.
        const auto* group = bodyRenderer_->TryGet<SortingGroup>();
        image->Configure(InstanceId(), group ? group->SortingLayer() : bodyRenderer_->SortingLayer(),
                         (group ? group->SortingOrder() : bodyRenderer_->SortingOrder()) - 1, color);
        copy->SetActive(true);
    }
    image->SetSnapshot(SampleHistory(delay));
    image->Show(afterimageFadeInDuration);
}

void EnemyHeatPowerVisual::HideAfterimages() const {
    // Repeating this on each update is harmless, since it sets the same target again and leaves
    // the opacity reached so far.
    for (const auto& image : {nearAfterimage_, farAfterimage_})
        if (image) image->Hide(afterimageFadeOutDuration);
}

}  // namespace game
