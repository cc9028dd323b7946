/*
 * Gives a bullet a trail that is a scene object of its own, so it can fade after the bullet has
 * ended. The effect attaches a proxy at spawn, syncs it to the bullet, and lets go of it at the
 * end. From then on the proxy runs by itself: it stops emitting, waits until its trails have
 * faded, then goes back to the pool or is destroyed. It notes the object's original state once,
 * before changing anything, and later uses start from those notes.
 */
#include "field/bullets/bullet_trail_visual.h"

#include "core/pools/object_pool.h"
#include "engine/base/numbers.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/render/trail_renderer.h"
#include "field/bullets/bullet_runtime.h"

#include <bit>
#include <map>

namespace game {

REGISTER_TYPE(BulletTrailVisualProxy);
REGISTER_TYPE(VenomSprayerBulletSpriteVariants)
    .Field("variants", &VenomSprayerBulletSpriteVariants::variants);

namespace {

constexpr float kScaleEpsilon = 1e-4f;
constexpr float kShortestFadeSeconds = 0.02f;

// A picture of scale 1 under a root of scale 2 gets 0.5 and is drawn at 1 again. Near a scale of 0
// the value is kept, since the quotient would be huge or infinite.
float DivideByScale(float value, float scale) {
    return std::abs(scale) <= kScaleEpsilon ? value : value / scale;
}

}  // namespace

BulletTrailVisualProxy* BulletTrailVisualProxy::Attach(const SceneObject* trailTemplate,
                                                       const BulletTrailLook& look) {
    if (!trailTemplate) return nullptr;
    ObjectPool* pool = ObjectPool::TryGetExisting();
    // The object stays inactive until Activate has set its look; Activate switches it on as its
    // last step.
    SceneObject* instance =
        pool ? pool->GetObject(trailTemplate, false) : &Instantiate(*trailTemplate, {.active = false});
    if (!instance) return nullptr;
    // An object that was used before still has its proxy, with the notes taken at its first use.
    auto& proxy = instance->GetOrAdd<BulletTrailVisualProxy>();
    proxy.Activate(pool != nullptr, look);
    return &proxy;
}

const Gradient& BulletTrailVisualProxy::GetTintGradient(const Color& start, const Color& end) {
    // The keys are colours rounded to 32 bits, so colours that differ by less share the gradient
    // of the first one asked for. A std::map does not move its entries, so the returned reference
    // stays good as the cache grows.
    static std::map<std::pair<std::uint32_t, std::uint32_t>, Gradient> tintGradientCache;
    const auto [entry, isNew] = tintGradientCache.try_emplace(
        {std::bit_cast<std::uint32_t>(ToColor32(start)), std::bit_cast<std::uint32_t>(ToColor32(end))});
    // Alpha falls early: with 1 at both ends it goes from 1 to 0.4 at three quarters of the trail
    // and to 0 at its end. An end colour's alpha thus never shows in full.
    if (isNew)
        entry->second = {.colorKeys = {{start, 0}, {LerpUnclamped(start, end, 0.5f), 0.6f}, {end, 1}},
                         .alphaKeys = {{start.a, 0}, {Clamp01(end.a * 0.4f), 0.75f}, {0, 1}}};
    return entry->second;
}

void BulletTrailVisualProxy::EnsureInitialized() {
    // The notes are taken once. Taken again while the proxy is in use, they would record hidden
    // pictures and switched-off behaviours as the original state.
    if (std::exchange(initialized_, true)) return;
    // Sorts what is below into pictures, trails and the rest. Renderers of other kinds are left as
    // they are, and so is this proxy, which must keep updating to release itself.
    for (Component* component : Object().GetAllBelow<Component>(true)) {
        if (auto* picture = dynamic_cast<SpriteRenderer*>(component))
            pictures_.push_back({picture, picture->IsEnabled(), picture->Transform().LocalScale()});
        else if (auto* trail = dynamic_cast<TrailRenderer*>(component))
            trails_.push_back({trail, trail->Colors(), trail->isEmitting});
        else if (component != this && !dynamic_cast<Renderer*>(component))
            behaviours_.push_back({component, component->IsEnabled()});
    }
}

void BulletTrailVisualProxy::Activate(bool releaseToPool, const BulletTrailLook& look) {
    EnsureInitialized();
    releaseToPool_ = releaseToPool;
    keepsPicturesUnscaled_ = look.showSpriteRenderers && look.keepSpriteRenderersUnscaled;
    releaseAtTime_.reset();
    // The object serves only as a visual here, so its other behaviours rest until Release puts
    // them back.
    for (const Behaviour& behaviour : behaviours_)
        if (behaviour.component) behaviour.component->SetEnabled(false);
    if (look.showSpriteRenderers) {
        Transform().SetLocalScale(Vector3::One());
        RestoreSpriteRenderers(Vector3::One());
    } else {
        HideSpriteRenderers();
    }
    for (const Trail& trail : trails_) {
        if (!trail.renderer) continue;
        // A start colour without an end colour is used for both ends. Without a start colour the
        // trail gets its own noted colours, which also undoes the tint of an earlier use.
        const Gradient& colors =
            look.startColor ? GetTintGradient(*look.startColor, look.endColor.value_or(*look.startColor))
                            : trail.colors;
        if (trail.renderer->Colors() != colors) trail.renderer->SetColors(colors);
        // Points left from an earlier use must go before the trail emits again.
        trail.renderer->Clear();
        trail.renderer->isEmitting = true;
    }
    Object().SetActive(true);
}

void BulletTrailVisualProxy::SyncToBullet(const BulletRuntime& bullet) {
    const Vector3 rootScale = ScaleOrOne(bullet.Visual.RootScale);
    Transform().SetPositionAndRotation(bullet.WorldPosition(), Quaternion::FromZ(bullet.Visual.Rotation));
    Transform().SetLocalScale(rootScale);
    // Done at each sync, because the root scale can change during the bullet's life and the
    // pictures must cancel the present one.
    if (keepsPicturesUnscaled_) RestoreSpriteRenderers(rootScale);
}

void BulletTrailVisualProxy::HideSpriteRenderers() {
    for (const Picture& picture : pictures_)
        if (picture.renderer) picture.renderer->SetEnabled(false);
}

void BulletTrailVisualProxy::RestoreSpriteRenderers(Vector3 rootScale) {
    for (const Picture& picture : pictures_) {
        if (!picture.renderer) continue;
        picture.renderer->SetEnabled(picture.wasEnabled);
        // A picture on the proxy's own object has no separate transform; setting its scale would
        // overwrite the root scale.
        if (&picture.renderer->Object() == &Object()) continue;
        const Vector3 own = picture.localScale;
        picture.renderer->Transform().SetLocalScale({DivideByScale(own.x, rootScale.x),
                                                     DivideByScale(own.y, rootScale.y),
                                                     DivideByScale(own.z, rootScale.z)});
    }
}

void BulletTrailVisualProxy::BeginRelease() {
    EnsureInitialized();
    HideSpriteRenderers();
    float fadeSeconds = kShortestFadeSeconds;
    for (const Trail& trail : trails_) {
        if (!trail.renderer) continue;
        trail.renderer->isEmitting = false;
        fadeSeconds = std::max(fadeSeconds, trail.renderer->lifeSeconds);
    }
    releaseAtTime_ = Clock().Time() + fadeSeconds;
}

void BulletTrailVisualProxy::OnUpdate() {
    if (releaseAtTime_ && Clock().Time() >= *releaseAtTime_) Release();
}

// The trails keep their last colours while they are parked; Activate always sets them.
void BulletTrailVisualProxy::Release() {
    EnsureInitialized();
    releaseAtTime_.reset();
    for (const Trail& trail : trails_) {
        if (!trail.renderer) continue;
        trail.renderer->isEmitting = trail.wasEmitting;
        trail.renderer->Clear();
    }
    RestoreSpriteRenderers(Vector3::One());
    for (const Behaviour& behaviour : behaviours_)
        if (behaviour.component) behaviour.component->SetEnabled(behaviour.wasEnabled);
    // An object from the pool is destroyed instead when the pool no longer exists.
    if (ObjectPool* pool = releaseToPool_ ? ObjectPool::TryGetExisting() : nullptr)
        pool->PushObject(&Object());
    else
        World().Destroy(Object());
}

BulletTrailVisualRuntimeEffect::BulletTrailVisualRuntimeEffect(SceneObject* trailTemplate,
                                                               bool overrideTrailColor,
                                                               const Color& trailColor,
                                                               bool showSpriteRenderers,
                                                               bool keepSpriteRenderersUnscaled)
    : trailVisualObjectTemplate_(trailTemplate),
      look_{.showSpriteRenderers = showSpriteRenderers,
            .keepSpriteRenderersUnscaled = keepSpriteRenderersUnscaled} {
    // One colour serves both ends. Without the override both stay unset, which means the trail's
    // own colours.
    if (overrideTrailColor) look_.startColor = look_.endColor = trailColor;
}

void BulletTrailVisualRuntimeEffect::OnSpawn(BulletRuntime& bullet, BulletWorld&) {
    trailVisual_ = BulletTrailVisualProxy::Attach(trailVisualObjectTemplate_.Get(), look_);
    SyncTrailVisual(bullet);
}

void BulletTrailVisualRuntimeEffect::SyncTrailVisual(const BulletRuntime& bullet) {
    // There is no proxy without a trail template or after the release, and then this does nothing.
    if (trailVisual_) trailVisual_->SyncToBullet(bullet);
}

void BulletTrailVisualRuntimeEffect::OnEnd(BulletRuntime& bullet, const BulletEndContext&, BulletWorld&) {
    // The last sync puts the trail where the bullet ended, before it is left to fade there.
    SyncTrailVisual(bullet);
    OnBulletRuntimeRecycled();
}

void BulletTrailVisualRuntimeEffect::OnBulletRuntimeRecycled() {
    // The link is emptied first, so being recycled after OnEnd does nothing more. A second release
    // would restart the wait, or end a trail that already serves another bullet.
    if (BulletTrailVisualProxy* trail = std::exchange(trailVisual_, nullptr).Get()) trail->BeginRelease();
}

BulletEffectPtr BulletTrailVisualRuntimeEffect::CreateDerivedEffect(BulletRuntime&, Vector2, Vector3,
                                                                    std::int32_t, SceneObject*) {
    // Each effect holds one trail, so a derived bullet needs an effect of its own. It takes over
    // the template and the look; its trail is attached when it spawns.
    auto derived = std::make_shared<BulletTrailVisualRuntimeEffect>(trailVisualObjectTemplate_.Get());
    derived->look_ = look_;
    return derived;
}

}  // namespace game
