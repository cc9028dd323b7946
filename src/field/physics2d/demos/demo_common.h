#pragma once

#include "engine/base/color.h"
#include "engine/render/sprite_renderer.h"
#include "field/physics2d/contact_listeners.h"

#include <string>

namespace game {

// What all physics demos build their objects with.
namespace LightPhysicsDemoCommon {

// Adds a physics system below the owner, unless the scene has one.
void EnsureWorld(SceneObject& owner, bool autoCreateWorld, Vector2 worldSize, float gridCellSize);
int GetDefaultLayer();
SceneObject& CreateActorRoot(SceneObject& owner, std::string name, Vector2 localPosition, int layer);
SpriteRenderer& CreateVisual(SceneObject& actor, Ref<Sprite> sprite, Vector2 size, const Color& color,
                             int sortingOrder);
void AddCollisionFeedback(SceneObject& actor, SpriteRenderer& renderer, const Color& normal,
                          const Color& colliding);
// A white square and a white disc, one unit wide.
Ref<Sprite> GetSquareSprite();
Ref<Sprite> GetCircleSprite();

}  // namespace LightPhysicsDemoCommon

// Colours a shape while it touches another.
class LightPhysicsDemoCollisionTint : public Component,
                                      public ILightCollisionEnterListener2D,
                                      public ILightCollisionExitListener2D {
public:
    void Configure(SpriteRenderer* renderer, const Color& normal, const Color& colliding);
    void AddContact();
    void RemoveContact();

    void OnLightCollisionEnter(const LightCollisionInfo&) override { AddContact(); }
    void OnLightCollisionExit(const LightCollisionInfo&) override { RemoveContact(); }
    void OnDisable() override;

private:
    void SetCount(int count);

    Ref<SpriteRenderer> renderer_;
    Color normalColor_ = Color::White();
    Color collidingColor_{1, 0, 0, 1};
    int activeContactCount_ = 0;
};

}  // namespace game
