#include "presentation/effects/life_span.h"

#include "core/pools/object_pool.h"
#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/tween/ease.h"

namespace game {

float LifeSpan::NowLifeProgress() const {
    return lifeSpan > 0 ? Clamp01(curLifeTime / lifeSpan) : 1;
}

void LifeSpan::OnUpdate() {
    curLifeTime += Clock().Delta();
    if (!needAutoRecycle || curLifeTime <= lifeSpan) return;
    if (ObjectPool* pool = useObjectPool ? ObjectPool::Instance() : nullptr)
        pool->PushObject(&Object());
    else
        World().Destroy(Object());
}

// The two below follow their own clock in place of tweens: one plays at every hit, and allocates nothing.

// Fades its sprite out over its life, and may grow or shrink meanwhile.
class AutoFadeEffect : public LifeSpan {
public:
    float initialAlpha = 1;
    Ease fadeEase = Ease::Linear;
    float scaleFactor = 1;
    Ease scaleEase = Ease::Linear;
    // In a visual that is drawn wider than this, it is so much paler as to hide no more of the field. 0 for
    // never.
    float fullAlphaRadius = 0;

    void OnCreate() override {
        sr_ = TryGet<SpriteRenderer>();
        initialScale_ = Transform().LocalScale();
    }
    void OnEnable() override {
        LifeSpan::OnEnable();
        SetAlpha(initialAlpha);
        Transform().SetLocalScale(initialScale_);
    }
    void OnUpdate() override {
        // Whoever plays it may still scale it after it was enabled.
        if (curLifeTime == 0) startScale_ = Transform().LocalScale();
        LifeSpan::OnUpdate();
        const float progress = NowLifeProgress();
        SetAlpha(initialAlpha * (1 - Evaluate(fadeEase, progress)));
        if (scaleFactor != 1)
            Transform().SetLocalScale(
                LerpUnclamped(startScale_, initialScale_ * scaleFactor, Evaluate(scaleEase, progress)));
    }

private:
    void SetAlpha(float alpha) {
        if (sr_) sr_->SetColor(sr_->Color().WithAlpha(alpha * Strength()));
    }
    float Strength() const {
        const engine::Transform* visual = Transform().Parent();
        if (fullAlphaRadius <= 0 || !visual) return 1;
        const float share = fullAlphaRadius / std::max(fullAlphaRadius, visual->WorldScale().x);
        return share * share;
    }

    Ref<SpriteRenderer> sr_;
    Vector3 initialScale_{1, 1, 1}, startScale_{1, 1, 1};
};

// Grows at the start of its life, and shrinks to nothing toward its end.
class LifeTimeScale : public LifeSpan {
public:
    float InitialScale = 1;
    float ScaleUpProgress = 0.4f;  // The share of its life at which it has grown.
    float targetScale = 2;
    float ScaleDownProgress = 0.6f;  // The share at which it begins to shrink.
    Ease ScaleEase = Ease::OutBack;

    void OnEnable() override {
        LifeSpan::OnEnable();
        ScaleUpProgress = Clamp01(ScaleUpProgress);
        ScaleDownProgress = Clamp01(ScaleDownProgress);
        Transform().SetLocalScale(Vector3::One() * InitialScale);
    }
    void OnUpdate() override {
        LifeSpan::OnUpdate();
        const float progress = NowLifeProgress();
        Transform().SetLocalScale(Vector3::One() *
                                  (progress > ScaleDownProgress ? ScaleDown(progress) : ScaleUp(progress)));
    }

private:
    float ScaleUp(float progress) const {
        if (ScaleUpProgress <= 0) return InitialScale;
        return LerpUnclamped(InitialScale, targetScale,
                             Evaluate(ScaleEase, Clamp01(progress / ScaleUpProgress)));
    }
    float ScaleDown(float progress) const {
        return ScaleUp(ScaleDownProgress) *
               (1 - Evaluate(ScaleEase, InverseLerp(ScaleDownProgress, 1, progress)));
    }
};

REGISTER_TYPE(LifeSpan)
    .Field("needAutoRecycle", &LifeSpan::needAutoRecycle)
    .Field("lifeSpan", &LifeSpan::lifeSpan)
    .Field("useObjectPool", &LifeSpan::useObjectPool);
REGISTER_TYPE(AutoFadeEffect)
    .Base<LifeSpan>()
    .Field("initialAlpha", &AutoFadeEffect::initialAlpha)
    .Field("fadeEase", &AutoFadeEffect::fadeEase)
    .Field("scaleFactor", &AutoFadeEffect::scaleFactor)
    .Field("scaleEase", &AutoFadeEffect::scaleEase)
    .Field("fullAlphaRadius", &AutoFadeEffect::fullAlphaRadius);
REGISTER_TYPE(LifeTimeScale)
    .Base<LifeSpan>()
    .Field("InitialScale", &LifeTimeScale::InitialScale)
    .Field("ScaleUpProgress", &LifeTimeScale::ScaleUpProgress)
    .Field("targetScale", &LifeTimeScale::targetScale)
    .Field("ScaleDownProgress", &LifeTimeScale::ScaleDownProgress)
    .Field("ScaleEase", &LifeTimeScale::ScaleEase);

}  // namespace game
