/*
 * Keeps a second sprite renderer that mirrors a target sprite and draws its glow with a shared
 * material. Initialize finds the target's renderer and creates the glow object, hidden at first;
 * RefreshGlow then copies the target's look and passes the outline's values to the shader.
 * OnUpdate changes nothing but the intensity while breathing, so a new sprite or order on the
 * target shows only after the next refresh.
 */
#include "presentation/effects/sprite_glow_controller.h"

#include "core/logging/game_log.h"
#include "engine/base/numbers.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/layers.h"
#include "engine/scene/world.h"

namespace game {
namespace {

// Brings loaded values into range. The order matters for breathing: the minimum is settled first
// and then lifts the maximum, so 2 and 1 become 2 and 2.
void KeepWithinBounds(SpriteGlowController& glow) {
    glow.glowIntensity = std::max(0.0f, glow.glowIntensity);
    glow.glowOutlineWidth = std::max(0.0f, glow.glowOutlineWidth);
    glow.alphaThreshold = Clamp01(glow.alphaThreshold);
    glow.breathingMinIntensity = std::max(0.0f, glow.breathingMinIntensity);
    glow.breathingMaxIntensity = std::max(glow.breathingMinIntensity, glow.breathingMaxIntensity);
    glow.breathingSpeed = std::max(0.01f, glow.breathingSpeed);
}

}  // namespace

REGISTER_TYPE(SpriteGlowController)
    .Field("targetObject", &SpriteGlowController::targetObject)
    .Field("glowColor", &SpriteGlowController::glowColor)
    .Field("glowIntensity", &SpriteGlowController::glowIntensity)
    .Field("glowOutlineWidth", &SpriteGlowController::glowOutlineWidth)
    .Field("alphaThreshold", &SpriteGlowController::alphaThreshold)
    .Field("sortingOrderOffset", &SpriteGlowController::sortingOrderOffset)
    .Field("createOnAwake", &SpriteGlowController::createOnAwake)
    .Field("showOnAwake", &SpriteGlowController::showOnAwake)
    .Field("breathingEnabled", &SpriteGlowController::breathingEnabled)
    .Field("breathingMinIntensity", &SpriteGlowController::breathingMinIntensity)
    .Field("breathingMaxIntensity", &SpriteGlowController::breathingMaxIntensity)
    .Field("breathingSpeed", &SpriteGlowController::breathingSpeed)
    .Loaded(KeepWithinBounds);
MAY_STAY_EMPTY(SpriteGlowController, "targetObject");

void SpriteGlowController::OnCreate() {
    if (createOnAwake) SetGlowVisible(showOnAwake);
}

void SpriteGlowController::Initialize() {
    // Without a target the controller's own object is used, and it stays stored as the target.
    if (!targetObject) targetObject = Object();
    targetRenderer_ = targetObject->TryGet<SpriteRenderer>();
    if (!targetRenderer_) {
        GameLog::LogWarning("SpriteGlowController: 目标对象上没有 SpriteRenderer。", this);
        return;
    }
    if (!glowRenderer_) {
        SceneObject& glowObject = Object().AddChild("SpriteGlow");
        // Inactive before it gets its renderer, so it stays hidden until SetGlowVisible or
        // ToggleGlow turns it on.
        glowObject.SetActive(false);
        glowRenderer_ = glowObject.Add<SpriteRenderer>();
    }
    RefreshGlow();
}

// Needs targetRenderer_ to be set. A controller on another object is moved under the target and
// its local transform reset, so that the glow, a child of the controller, lies on the target. On
// the target itself there is nothing to align.
void SpriteGlowController::AlignControllerRoot() {
    if (&targetRenderer_->Object() == &Object()) return;
    if (Object().Parent() != &targetRenderer_->Object())
        Object().SetParent(&targetRenderer_->Object(), false);
    Transform().SetLocalPosition({});
    Transform().SetLocalRotation(Quaternion::Identity());
    Transform().SetLocalScale(Vector3::One());
}

Material* SpriteGlowController::GetSharedGlowMaterial() {
    // Made at the first call and shared by all controllers. A failure is kept as well: later calls
    // don't try again, but warn and give null.
    static const std::unique_ptr<Material> material = [] {
        std::unique_ptr<Material> made = Material::TryCreate("Custom/SpriteGlowGrayTint");
        if (made) made->SetName("Runtime_SpriteGlowGrayTint");
        return made;
    }();
    if (!material) GameLog::LogWarning("SpriteGlowController: 未找到灰度 Bloom Glow Shader。");
    return material.get();
}

void SpriteGlowController::RefreshGlow() {
    if (!targetRenderer_ || !glowRenderer_) return;
    const SpriteRenderer& target = *targetRenderer_;
    SpriteRenderer& glow = *glowRenderer_;
    AlignControllerRoot();
    glow.SetSharedMaterial(GetSharedGlowMaterial());
    glow.SetSprite(target.Sprite());
    // Must come before ApplyGlowProperties, which reads the sprite without checking it.
    if (!target.Sprite()) {
        glow.Transform().SetLocalScale(Vector3::One());
        return;
    }
    ApplyGlowProperties();
    glow.Object().SetLayer(useUiRenderLayer_ ? Layers::kUI : target.Object().Layer());
    glow.SetFlipX(target.FlipX());
    glow.SetFlipY(target.FlipY());
    glow.SetDrawMode(target.DrawMode());
    glow.SetSize(target.Size());
    glow.SetSortingLayer(target.SortingLayer());
    glow.SetSortingOrder(target.SortingOrder() + sortingOrderOffset);
    glow.SetEnabled(target.IsEnabled());
    glow.SetColor(Color::White());
    ApplyGlowPadding();
}

void SpriteGlowController::ApplyGlowProperties() {
    const Rect uv = targetRenderer_->Sprite()->Uv();
    const Vector2 pixels = GetRenderedPixelSize(targetRenderer_.Get());
    glowProperties_.SetColor(PropertyIdOf("_GlowColor"), glowColor);
    glowProperties_.SetFloat(PropertyIdOf("_OutlineWidth"), glowOutlineWidth);
    glowProperties_.SetFloat(PropertyIdOf("_AlphaThreshold"), alphaThreshold);
    glowProperties_.SetVector(PropertyIdOf("_SpriteUvRect"), {uv.x, uv.y, uv.XMax(), uv.YMax()});
    glowProperties_.SetVector(PropertyIdOf("_SpritePixelSize"), {pixels.x, pixels.y, 0, 0});
    // A refresh sets the steady intensity; while breathing, the next OnUpdate replaces it.
    ApplyIntensity(glowIntensity);
}

// The other values stay in glowProperties_, so breathing can change this one alone and apply the
// set again.
void SpriteGlowController::ApplyIntensity(float intensity) {
    if (!glowRenderer_) return;
    glowProperties_.SetFloat(PropertyIdOf("_GlowIntensity"), intensity);
    glowRenderer_->ApplyProperties(glowProperties_);
}

Vector2 SpriteGlowController::GetRenderedPixelSize(const SpriteRenderer* renderer) {
    const Sprite* sprite = renderer ? renderer->Sprite() : nullptr;
    if (!sprite) return {1, 1};
    // A simple sprite is measured by its picture, other modes by their drawn size: 2 by 1 units at
    // 100 pixels per unit make 200 by 100. The floor of 1 below keeps ApplyGlowPadding from
    // dividing by zero.
    const Vector2 pixels = renderer->DrawMode() == SpriteDrawMode::Simple
                               ? sprite->PixelRect().Size()
                               : renderer->Size() * std::max(1.0f, sprite->PixelsPerUnit());
    return {std::max(1.0f, pixels.x), std::max(1.0f, pixels.y)};
}

void SpriteGlowController::ApplyGlowPadding() {
    const Vector2 pixels = GetRenderedPixelSize(targetRenderer_.Get());
    const float rims = 2 * std::max(0.0f, glowOutlineWidth);
    // Enlarges the glow by the outline on both sides. For 64 by 32 pixels and an outline of 4, the
    // scale is 72/64 = 1.125 by 40/32 = 1.25.
    glowRenderer_->Transform().SetLocalScale({(pixels.x + rims) / pixels.x, (pixels.y + rims) / pixels.y, 1});
}

void SpriteGlowController::SetGlowVisible(bool isVisible) {
    if (!glowRenderer_) Initialize();
    // Still null if the target has no SpriteRenderer; Initialize has warned of it then.
    if (!glowRenderer_) return;
    RefreshGlow();
    glowRenderer_->Object().SetActive(isVisible);
}

// A glow just created is inactive, so the first toggle shows it. An existing one is switched
// without a refresh.
void SpriteGlowController::ToggleGlow() {
    if (!glowRenderer_) Initialize();
    if (glowRenderer_) glowRenderer_->Object().SetActive(!glowRenderer_->Object().IsActiveSelf());
}

void SpriteGlowController::SetUiLayerRendering(bool value) {
    useUiRenderLayer_ = value;
    RefreshGlow();
}

// The old glow goes first, so Initialize builds a new one. That one is hidden, even if the old one
// was visible, and null as target means the controller's own object.
void SpriteGlowController::SetTarget(SceneObject* newTargetObject) {
    targetObject = newTargetObject;
    DestroyGlowObject();
    Initialize();
}

void SpriteGlowController::DestroyGlowObject() {
    if (glowRenderer_) World().Destroy(glowRenderer_->Object());
    glowRenderer_ = nullptr;
    glowProperties_.Clear();
}

void SpriteGlowController::StartBreathing() {
    breathingPhase_ = 0;
    breathingEnabled = true;
}

void SpriteGlowController::StopBreathing() {
    breathingPhase_ = 0;
    breathingEnabled = false;
    // Otherwise the glow would stay at whatever strength the last breath had reached.
    ApplyIntensity(glowIntensity);
}

void SpriteGlowController::OnUpdate() {
    if (!breathingEnabled || !glowRenderer_ || !glowRenderer_->Object().IsActiveSelf()) return;
    // The speed counts whole breaths per unit of clock time: at 0.5 the phase gains pi, half a
    // breath.
    breathingPhase_ += Clock().Delta() * breathingSpeed * 2 * kPi;
    // The sine is moved from -1..1 to 0..1. Phase 0 gives the middle, so with limits of 1 and 3
    // breathing starts at 2 and rises.
    ApplyIntensity(Lerp(breathingMinIntensity, breathingMaxIntensity, (std::sin(breathingPhase_) + 1) / 2));
}

}  // namespace game
