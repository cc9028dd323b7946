#include "field/bullets/bullet_effect_manager.h"

#include "core/pools/object_pool.h"
#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_runtime.h"
#include "field/enemies/presentation/enemy_view_controller.h"
#include "field/entities/unit.h"
#include "field/physics2d/light_collider.h"
#include "presentation/effects/force_wave_effect.h"

namespace game {

REGISTER_TYPE(BulletEffectManager);

namespace {

// Until then a picture is strong enough to stand for those that follow it. It has to live longer.
constexpr double kFreshPulseSeconds = 0.2;
// How much of its radius another one may reach beyond it, and nobody misses that.
constexpr float kUnseenShare = 0.25f;

// Remembers the colours of a pooled visual, so that the next bullet doesn't get the last one's tint.
class BulletVisualEffectTintState : public Component {
public:
    void Apply(const BulletVisual& visual) {
        CaptureIfNeeded();
        for (const auto& [renderer, color] : renderers_)
            if (renderer && visual.OverrideVisualEffectTint) renderer->SetColor(visual.VisualEffectTint);
        for (const auto& [wave, color] : forceWaveEffects_)
            if (wave && visual.OverrideVisualEffectRippleTint)
                wave->SetRuntimeRippleTint(visual.VisualEffectRippleTint);
    }

    void Restore() {
        for (const auto& [renderer, color] : renderers_)
            if (renderer) renderer->SetColor(color);
        for (const auto& [wave, color] : forceWaveEffects_)
            if (wave) wave->SetRuntimeRippleTint(color);
    }

private:
    void CaptureIfNeeded() {
        if (std::exchange(captured_, true)) return;
        for (SpriteRenderer* renderer : Object().GetAllBelow<SpriteRenderer>(true))
            renderers_.emplace_back(renderer, renderer->Color());
        for (ForceWaveEffect* wave : Object().GetAllBelow<ForceWaveEffect>(true))
            forceWaveEffects_.emplace_back(wave, wave->RuntimeRippleTint());
    }

    std::vector<std::pair<Ref<SpriteRenderer>, Color>> renderers_;
    std::vector<std::pair<Ref<ForceWaveEffect>, Color>> forceWaveEffects_;
    bool captured_ = false;
};

void ApplyVisualEffectTint(SceneObject& instance, const BulletRuntime* bullet) {
    if (auto* used = instance.TryGet<BulletVisualEffectTintState>()) used->Restore();
    if (bullet && (bullet->Visual.OverrideVisualEffectTint || bullet->Visual.OverrideVisualEffectRippleTint))
        instance.GetOrAdd<BulletVisualEffectTintState>().Apply(bullet->Visual);
}

bool IsSet(const BulletVisualEffectConfig& config) {
    return config.Enabled || config.ObjectTemplate;
}

Vector3 PositionOf(const BulletVisualEffectRequest& request) {
    const BulletVisualEffectConfig& config = request.Config;
    Vector3 place = request.BulletPosition;
    if (config.PositionMode == BulletEffectPositionMode::HitPoint) {
        if (!IsNearZero(request.HitPosition)) place = request.HitPosition;
        place += request.TargetOffset;
    }
    if (config.PositionMode == BulletEffectPositionMode::TargetCenter && request.TargetObject)
        place = request.TargetObject->Transform().Position() + request.TargetOffset;
    return Vector3{place.XY(), request.WorldZ + config.ZOffset} + config.PositionOffset;
}

float DegreesOf(const BulletVisualEffectRequest& request) {
    const Vector2 direction = request.BulletDirection;
    switch (request.Config.RotationMode) {
        case BulletEffectRotationMode::CustomZ: return request.Config.CustomRotationZ;
        case BulletEffectRotationMode::RandomZ: return Random::Shared().Range(0.0f, 360.0f);
        case BulletEffectRotationMode::BulletDirection:
            return IsNearZero(direction) ? 0 : exact::Atan2(direction.y, direction.x) * kRadiansToDegrees;
        case BulletEffectRotationMode::ObjectTemplateRotation: break;
    }
    return 0;
}

Vector3 ScaleOf(const BulletVisualEffectRequest& request) {
    const float multiplier = request.Config.ScaleMultiplier > 0 ? request.Config.ScaleMultiplier : 1;
    switch (request.Config.ScaleMode) {
        case BulletEffectScaleMode::BulletRootScale:
        case BulletEffectScaleMode::AreaRadius: return request.RootScale * multiplier;
        case BulletEffectScaleMode::CustomMultiplier: return Vector3::One() * multiplier;
        case BulletEffectScaleMode::ObjectTemplateScale: break;
    }
    return request.Config.ObjectTemplate->Transform().LocalScale() * multiplier;
}

// Shots fly over the ground and strike a flier where he casts his shadow.
Vector2 OffsetOf(const SceneObject* target) {
    const auto* view = target ? target->TryGet<EnemyViewController>() : nullptr;
    return view ? view->BodyOffset() : Vector2();
}

}  // namespace

BulletEffectManager* BulletEffectManager::Instance() {
    if (BulletEffectManager* existing = TryGetExisting()) return existing;
    engine::World& world = engine::World::Current();
    if (world.FindFirst<BulletEffectManager>(true)) return Singleton::Instance();
    return &world.Create("BulletEffectManager").Add<BulletEffectManager>();
}

SceneObject* BulletEffectManager::PlayImpact(const BulletRuntime& bullet, const BulletHitContext& hit) {
    if (!bullet.Template) return nullptr;
    const BulletVisualEffectConfig& own = bullet.Template->impactVisual;
    return Play(
        {IsSet(own) ? own
                    : BulletVisualEffectConfig::CreateImpact(bullet.Visual.ExplosionObjectTemplate.Get()),
         &bullet, bullet.WorldPosition(), hit.HitPosition, hit.TargetObject, OffsetOf(hit.TargetObject),
         hit.BulletDirection, bullet.Visual.RootScale, bullet.Visual.WorldZ});
}

bool BulletEffectManager::AreaPulse::Covers(const AreaPulse& other) const {
    return sourceId == other.sourceId &&
           Distance(center, other.center) + other.radius <= radius * (1 + kUnseenShare);
}

bool BulletEffectManager::MakeRoomFor(const AreaPulse& pulse) {
    // The oldest stands first.
    const auto isOld = [&](const AreaPulse& old) { return pulse.time - old.time >= kFreshPulseSeconds; };
    if (!freshPulses_.empty() && isOld(freshPulses_.front())) std::erase_if(freshPulses_, isOld);
    if (std::ranges::any_of(freshPulses_, [&](const AreaPulse& old) { return old.Covers(pulse); }))
        return false;
    std::erase_if(freshPulses_, [&](const AreaPulse& old) {
        const bool isCovered = pulse.Covers(old);
        if (isCovered && old.picture) ObjectPool::Instance()->PushObject(old.picture.Get());
        return isCovered;
    });
    return true;
}

SceneObject* BulletEffectManager::PlayAreaPulse(const BulletRuntime& bullet) {
    if (!bullet.Template) return nullptr;
    const BulletVisualEffectConfig& own = bullet.Template->areaPulseVisual;
    const BulletVisualEffectConfig shown =
        IsSet(own) ? own
                   : BulletVisualEffectConfig::CreateAreaPulse(bullet.Visual.ExplosionObjectTemplate.Get());
    AreaPulse pulse{bullet.HasFlag(BulletFlags::Explosion) ? 0 : bullet.Refs.SourceEntityId, Clock().Time(),
                    bullet.Motion.Position, bullet.Visual.RootScale.x};
    // A burst of frost has no picture, and takes the place of none.
    if (!shown.Enabled || !MakeRoomFor(pulse)) return nullptr;
    pulse.picture = Play({shown,
                          &bullet,
                          bullet.WorldPosition(),
                          {},
                          nullptr,
                          {},
                          bullet.Motion.Direction,
                          bullet.Visual.RootScale,
                          bullet.Visual.WorldZ});
    if (pulse.picture) freshPulses_.push_back(pulse);
    return pulse.picture.Get();
}

SceneObject* BulletEffectManager::Play(const BulletVisualEffectRequest& request) {
    if (!request.Config.Enabled) return nullptr;
    const SceneObject* objectTemplate = request.Config.ObjectTemplate.Get();
    if (!objectTemplate) {
        GameLog::WarnOnce("BulletEffectManager：视觉配置已启用，但没有预制体。");
        return nullptr;
    }
    if (!IsAccepted(*objectTemplate)) return nullptr;
    ObjectPool* pool = ObjectPool::TryGetExisting();
    SceneObject* instance = pool ? pool->GetObject(objectTemplate, false) : nullptr;
    if (!instance) {
        GameLog::WarnOnce("BulletEffectManager 获取视觉对象失败：" + objectTemplate->Name());
        return nullptr;
    }

    const Vector3 scale = ScaleOf(request);
    instance->Transform().SetPositionAndRotation(PositionOf(request), Quaternion::FromZ(DegreesOf(request)));
    instance->Transform().SetLocalScale(scale);
    ApplyVisualEffectTint(*instance, request.Bullet);
    instance->SetActive(true);
    // Some visuals reset their scale when they are enabled.
    instance->Transform().SetLocalScale(scale);
    return instance;
}

bool BulletEffectManager::IsAccepted(const SceneObject& objectTemplate) {
    const auto [result, isNew] =
        objectTemplateValidationResults_.try_emplace(objectTemplate.InstanceId(), false);
    if (!isNew) return result->second;
    result->second = !objectTemplate.TryGetBelow<LightCollider2D>(true) &&
                     !objectTemplate.TryGetBelow<IGameplayHostAvailability>(true);
    if (!result->second)
        GameLog::WarnOnce("BulletEffectManager：视觉预制体带有碰撞体或玩法单位，已拒绝：" +
                          objectTemplate.Name());
    else if (!objectTemplate.TryGetBelow<LifeSpan>(true))
        GameLog::WarnOnce("BulletEffectManager：视觉预制体缺少 LifeSpan，不会自动回收：" +
                          objectTemplate.Name());
    return result->second;
}

void BulletEffectManager::Tint(SceneObject& instance, const Color& color) {
    BulletVisual visual;
    visual.OverrideVisualEffectTint = true;
    visual.VisualEffectTint = color;
    instance.GetOrAdd<BulletVisualEffectTintState>().Apply(visual);
}

void BulletVisualEffectTintRuntimeEffect::OnSpawn(BulletRuntime& bullet, BulletWorld&) {
    if (tint_) {
        bullet.Visual.OverrideVisualEffectTint = true;
        bullet.Visual.VisualEffectTint = *tint_;
    }
    if (rippleTint_) {
        bullet.Visual.OverrideVisualEffectRippleTint = true;
        bullet.Visual.VisualEffectRippleTint = *rippleTint_;
    }
}

}  // namespace game
