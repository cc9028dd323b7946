/*
 * Keeps one projection for each invincible owner: a subscription that sets the damage of hits to
 * 0, and one or two overlay sprites that follow the unit's own pictures. SetActive creates a
 * projection or starts its fade, and Tick refreshes and ages them all. The block ends when the
 * fade begins, so a unit can be hurt while its veil is still vanishing. Projections leave the map
 * before they are disposed, and one whose entity is no longer current goes with the next Tick,
 * without a fade.
 */
#include "combat/statuses/invincibility_service.h"

#include "combat/statuses/status_session.h"
#include "core/pools/object_pool.h"
#include "engine/base/cleanup_batch.h"
#include "engine/content/assets.h"
#include "engine/render/material.h"
#include "engine/render/shader.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/tower_base.h"

namespace game {
namespace {

// A golden veil in the shape of the unit, with bands of light that climb it.
constexpr const char* kInvincibleFragment = R"(
vec4 Shade() {
    float band = 0.5 + 0.5 * sin((vScreen.y + vScreen.x * 0.4) * 70.0 - uTime * 6.0);
    float alpha = texture(_MainTex, vUv0.xy).a * (0.3 + 0.3 * band) * clamp(_Alpha, 0.0, 1.0);
    return vec4(mix(vec3(1.0, 0.78, 0.25), vec3(1.0, 0.97, 0.8), band) * alpha, alpha);
}
)";
REGISTER_SHADER({.name = "Custom/Invincible",
                 .properties = {{"_MainTex", Ref<Texture>()}, {"_Alpha", 1.0f}},
                 .fragment = kInvincibleFragment});

constexpr std::string_view kOverlayTemplatePath = "Prefabs/Effect/InvincibleOverlay";
constexpr float kFadeSeconds = 0.5f;
// Just in front of the picture that it covers.
constexpr Vector3 kOverlayLocalPosition{0, 0, -0.001f};

// Null without a pool or a template.
SpriteRenderer* TakeOverlay(Material& material) {
    auto* pool = ObjectPool::TryGetExisting();
    SceneObject* object =
        pool ? pool->GetObject(Load<SceneObject>(kOverlayTemplatePath).Get(), true) : nullptr;
    if (!object) return nullptr;
    auto& overlay = object->GetOrAdd<SpriteRenderer>();
    // A pooled object may still carry the tint, material and properties of its last use, so all
    // three are set again.
    overlay.SetColor(Color(1, 1, 1, 1));
    overlay.SetSharedMaterial(&material);
    overlay.ClearProperties();
    return &overlay;
}

// Empties the reference first, so a repeated call finds nothing to give back. The material is let
// go before pooling, because the projection that owns it is free to delete it afterwards.
void ReturnOverlay(Ref<SpriteRenderer>& held) {
    SpriteRenderer* overlay = std::exchange(held, nullptr).Get();
    if (!overlay) return;
    overlay->SetSharedMaterial(nullptr);
    SceneObject& object = overlay->Object();
    auto* pool = ObjectPool::TryGetExisting();
    // Only an active object that isn't doomed goes back to the pool; the rest are destroyed.
    if (pool && object.IsActive() && !object.IsDoomed()) {
        object.SetParent(nullptr);
        pool->PushObject(&object);
    } else {
        object.World().Destroy(object);
    }
}

void SyncOverlay(SpriteRenderer& overlay, const SpriteRenderer* source, bool isVisible) {
    // A source without a sprite only switches the overlay off. It is kept, and shows again once
    // the source has a sprite.
    if (!source || !source->Sprite()) return overlay.SetEnabled(false);
    SceneObject& object = overlay.Object();
    // Rotation and scale are reset only when the parent changes, while the position and the look
    // are copied on every call.
    if (object.Parent() != &source->Object()) {
        object.SetParent(&source->Object(), false);
        object.Transform().SetLocalRotation({});
        object.Transform().SetLocalScale(Vector3::One());
    }
    object.Transform().SetLocalPosition(kOverlayLocalPosition);
    object.SetLayer(source->Object().Layer());
    overlay.SetSprite(source->Sprite());
    overlay.SetFlipX(source->FlipX());
    overlay.SetFlipY(source->FlipY());
    overlay.SetDrawMode(source->DrawMode());
    overlay.SetSize(source->Size());
    overlay.SetSortingLayer(source->SortingLayer());
    overlay.SetSortingOrder(source->SortingOrder() + 1);
    overlay.SetEnabled(isVisible && source->IsEnabled());
}

}  // namespace

// One unit's invincibility, from its beginning to the end of its fading.
class InvincibilityService::InvincibleProjection {
public:
    InvincibleProjection(const StatusSession& session, SceneObject& owner, EntityHandle entity)
        : session_(session), owner_(owner), entity_(entity) {}

    std::int32_t ObjectId() const { return owner_.Id(); }
    bool IsDisposed() const { return disposed_; }
    bool IsCurrent() const { return session_.IsCurrent(owner_.Get(), entity_); }
    // False while fading, so that SetActive replaces a fading projection, whose block is already
    // gone, instead of keeping it.
    bool IsActiveFor(EntityHandle entity) const { return active_ && entity == entity_; }

    void Apply(const Material* look) {
        tower_ = owner_->TryGet<TowerBase>();
        // The listener returns true: the hit isn't refused but goes on with a damage of 0.
        // IsCurrent keeps an outdated projection from blocking before Tick has removed it.
        if (auto* item = owner_->TryGet<FieldItem>())
            damageBlock_ = item->OnCombatDamageBefore.Subscribe([this](DamageInfo& hit) {
                if (IsCurrent()) hit.damage = 0;
                return true;
            });
        if (tower_)
            bodyChange_ = tower_->BodyVisualRendererChanged.Subscribe([this] { RefreshOverlayVisual(); });
        // From here on it is only about the picture. Without a material or a sprite to cover, the
        // block above still works.
        if (!look) return;
        sourceRenderer_ = tower_ && tower_->sr ? tower_->sr.Get() : owner_->TryGetBelow<SpriteRenderer>();
        if (!sourceRenderer_) return;
        material_ = look->Copy();
        overlay_ = TakeOverlay(*material_);
        RefreshOverlayVisual();
    }

    // Only the first call counts, so ending the status twice doesn't restart the fade.
    void BeginFade() {
        if (!std::exchange(active_, false)) return;
        damageBlock_.Disconnect();
        fadeRemaining_ = kFadeSeconds;
    }

    // False once it has faded.
    bool Tick(float deltaSeconds) {
        RefreshOverlayVisual();
        if (active_) return true;
        fadeRemaining_ -= deltaSeconds;
        // The seconds left serve as the alpha: with 0.2 seconds to go, _Alpha is 0.2.
        if (material_) material_->SetFloat(PropertyIdOf("_Alpha"), std::max(0.0f, fadeRemaining_));
        return fadeRemaining_ > 0;
    }

    void Dispose() {
        if (std::exchange(disposed_, true)) return;
        active_ = false;
        bodyChange_.Disconnect();
        damageBlock_.Disconnect();
        CombatCleanupBatch batch;
        batch.Run([&] { ReturnOverlay(overlay_); });
        batch.Run([&] { ReturnOverlay(bodyOverlay_); });
        // Freed only after both overlays have let go of it.
        material_.reset();
        batch.ThrowIfFailed();
    }

private:
    // A gun is drawn apart from its base, and so needs an overlay of its own.
    void RefreshOverlayVisual() {
        if (disposed_ || !overlay_) return;
        // The tower's renderer is read anew each time, so a replaced one is followed.
        if (tower_ && tower_->sr) sourceRenderer_ = tower_->sr;
        SyncOverlay(*overlay_, sourceRenderer_.Get(), true);
        const SpriteRenderer* body = tower_ ? tower_->BodyVisualRenderer() : nullptr;
        // A body drawn by the gun's own renderer is covered already, so a second overlay is given
        // back.
        if (!body || body == sourceRenderer_.Get()) return ReturnOverlay(bodyOverlay_);
        // material_ is set before overlay_, so it exists whenever this line is reached.
        if (!bodyOverlay_) bodyOverlay_ = TakeOverlay(*material_);
        if (bodyOverlay_) SyncOverlay(*bodyOverlay_, body, tower_->BodyReceivesSkillFeedback());
    }

    const StatusSession& session_;
    Ref<SceneObject> owner_;
    EntityHandle entity_;
    Ref<TowerBase> tower_;
    Subscription damageBlock_;
    Subscription bodyChange_;
    // Both overlays share this copy, so that they fade together.
    std::unique_ptr<Material> material_;
    Ref<SpriteRenderer> sourceRenderer_;
    Ref<SpriteRenderer> overlay_;
    Ref<SpriteRenderer> bodyOverlay_;
    float fadeRemaining_ = 0;
    bool active_ = true;
    bool disposed_ = false;
};

void InvincibilityService::SetActive(SceneObject* owner, bool active, Material* material) {
    if (disposed_ || !owner) return;
    if (!active) {
        if (const auto* running = projections_.Find(owner->InstanceId())) (*running)->BeginFade();
        return;
    }
    const EntityHandle entity = session_.EnsureEntity(owner);
    if (disposed_ || !entity.IsValid()) return;
    // A projection that still blocks for the same entity stays as it is, and the material passed
    // now is ignored.
    if (const auto* running = projections_.Find(owner->InstanceId());
        running && (*running)->IsActiveFor(entity))
        return;
    // What is left here is fading or belongs to another entity; it goes first, so that no unit has
    // two veils.
    Release(owner);

    const auto projection = std::make_shared<InvincibleProjection>(session_, *owner, entity);
    projections_.InsertOrAssign(owner->InstanceId(), projection);
    // Apply may fail after it has subscribed or taken an overlay, and Remove undoes that. If
    // Remove fails as well, both errors are thrown together.
    try {
        projection->Apply(material);
    } catch (...) {
        const std::exception_ptr failure = std::current_exception();
        try {
            Remove(projection);
        } catch (...) {
            throw Error(ErrorKind::Aggregate, "无敌投影创建及回滚均失败。", {},
                        {failure, std::current_exception()});
        }
        throw;
    }
}

void InvincibilityService::Tick(float deltaSeconds) {
    if (disposed_) return;
    // The loop runs over a copy because Remove erases from the map. The shared pointers also keep
    // a removed projection alive until the buffer is cleared.
    for (const auto& entry : projections_) tickBuffer_.push_back(entry.second);
    CombatCleanupBatch batch;
    for (const auto& projection : tickBuffer_)
        batch.Run([&] {
            if (!projection->IsDisposed() && (!projection->IsCurrent() || !projection->Tick(deltaSeconds)))
                Remove(projection);
        });
    tickBuffer_.clear();
    batch.ThrowIfFailed();
}

void InvincibilityService::Remove(const std::shared_ptr<InvincibleProjection>& projection) {
    // Erases the entry only if it is this very projection; a newer one under the same id stays.
    if (const auto* stored = projections_.Find(projection->ObjectId()); stored && *stored == projection)
        projections_.Remove(projection->ObjectId());
    projection->Dispose();
}

void InvincibilityService::Release(const SceneObject* owner) {
    // A copy: the map's own entry goes before the projection is disposed.
    if (const auto* stored = owner ? projections_.Find(owner->InstanceId()) : nullptr)
        Remove(std::shared_ptr(*stored));
}

void InvincibilityService::Dispose() {
    // Set first, so that SetActive and Tick do nothing if they are called during the clean-up.
    disposed_ = true;
    CombatCleanupBatch batch;
    for (const auto& entry : std::exchange(projections_, {})) batch.Dispose(entry.second);
    batch.ThrowIfFailed();
}

}  // namespace game
