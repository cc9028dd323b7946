#pragma once

#include "core/prelude.h"
#include "engine/render/property_set.h"
#include "engine/scene/component.h"

namespace engine {
class Material;
class SpriteRenderer;
}  // namespace engine

namespace game {

// A glowing rim behind a sprite. On another object than its target, it makes itself that target's child.
class SpriteGlowController : public Component {
public:
    Ref<SceneObject> targetObject;  // Left open it is its own.
    Color glowColor{3.3357244f, 3.3357244f, 3.3357244f, 0.8509804f};
    float glowIntensity = 0.8f;
    float glowOutlineWidth = 0.75f;  // In the sprite's pixels.
    float alphaThreshold = 0.05f;
    std::int32_t sortingOrderOffset = -1;
    bool createOnAwake = true, showOnAwake = false;
    bool breathingEnabled = false;
    float breathingMinIntensity = 0.5f, breathingMaxIntensity = 1;
    float breathingSpeed = 1;  // Cycles a second.

    // Showing and hiding do this when it is needed.
    void Initialize();
    void ShowGlow() { SetGlowVisible(true); }
    void HideGlow() { SetGlowVisible(false); }
    void SetGlowVisible(bool isVisible);
    void ToggleGlow();
    void SetUiLayerRendering(bool value);
    void SetTarget(SceneObject* newTargetObject);
    void StartBreathing();
    void StopBreathing();
    // Takes over the target's present sprite and sorting.
    void RefreshGlow();
    void DestroyGlowObject();

    static Material* GetSharedGlowMaterial();
    static Vector2 GetRenderedPixelSize(const SpriteRenderer* renderer);

    void OnCreate() override;
    void OnUpdate() override;

private:
    void AlignControllerRoot();
    void ApplyGlowProperties();
    void ApplyGlowPadding();
    void ApplyIntensity(float intensity);

    Ref<SpriteRenderer> targetRenderer_, glowRenderer_;
    PropertySet glowProperties_;
    float breathingPhase_ = 0;
    bool useUiRenderLayer_ = false;
};

}  // namespace game
