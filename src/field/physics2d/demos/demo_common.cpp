/*
 * Builds the parts that physics demos share: a physics world if there is none, actors with a
 * coloured child sprite, and the component that recolours that sprite on contact. A demo creates
 * the actor root, hangs a visual below it and passes the returned renderer to
 * AddCollisionFeedback. The size is a scale on the visual child alone, so the actor root and
 * whatever else sits on it stay unscaled.
 */
#include "field/physics2d/demos/demo_common.h"

#include "engine/registry/register.h"
#include "engine/scene/world.h"
#include "field/physics2d/light_physics_system.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(LightPhysicsDemoCollisionTint);

namespace LightPhysicsDemoCommon {
namespace {

constexpr int kDiscPixels = 64;

std::unique_ptr<Texture> MakeDisc() {
    // The clear pixels are white too, so a filtered rim blends in alpha only and gets no dark
    // edge.
    std::vector<Color32> pixels(kDiscPixels * kDiscPixels, Color32{255, 255, 255, 0});
    // Pixel indices run from 0 to 63, so the centre lies between 31 and 32.
    const float middle = 31.5f;
    for (int y = 0; y < kDiscPixels; ++y)
        for (int x = 0; x < kDiscPixels; ++x) {
            const Vector2 fromMiddle{static_cast<float>(x) - middle, static_cast<float>(y) - middle};
            // In row 31, pixel 0 is about 31.504 from the middle and stays clear, while pixel 1 at
            // about 30.504 is filled. That leaves a clear border one pixel wide.
            if (fromMiddle.Length() <= 31) pixels[static_cast<std::size_t>(y * kDiscPixels + x)].a = 255;
        }
    return std::make_unique<Texture>("LightPhysicsDemoCircle", kDiscPixels, kDiscPixels, pixels);
}

}  // namespace

void EnsureWorld(SceneObject& owner, bool autoCreateWorld, Vector2 worldSize, float gridCellSize) {
    // With several spawners in a scene the first one's system serves them all, and its bounds and
    // cell size stay as they were set.
    if (!autoCreateWorld || owner.World().FindFirst<LightPhysicsSystem>(true)) return;
    SceneObject& object = owner.World().Create("Demo LightPhysicsSystem", &owner);
    LightPhysicsSystem& system = object.Add<LightPhysicsSystem>();
    system.ConfigureWorldBounds(owner.Transform().Position().XY(), worldSize);
    system.ConfigureGrid(gridCellSize);
}

int GetDefaultLayer() {
    // A negative number can't serve as a layer, so it becomes 0.
    return std::max(Layers::NumberOf("Default"), 0);
}

SceneObject& CreateActorRoot(SceneObject& owner, std::string name, Vector2 localPosition, int layer) {
    SceneObject& actor = owner.World().Create(std::move(name), &owner);
    actor.SetLayer(layer);
    actor.Transform().SetLocalPosition(localPosition);
    return actor;
}

SpriteRenderer& CreateVisual(SceneObject& actor, Ref<Sprite> sprite, Vector2 size, const Color& color,
                             int sortingOrder) {
    SceneObject& visual = actor.World().Create("Visual", &actor);
    visual.SetLayer(actor.Layer());
    // The shared sprites are one unit wide, so the scale equals the size in units.
    visual.Transform().SetLocalScale({size.x, size.y, 1});
    return visual.Add<SpriteRenderer>([&](SpriteRenderer& renderer) {
        renderer.SetSprite(sprite);
        renderer.SetColor(color);
        renderer.SetSortingOrder(sortingOrder);
    });
}

void AddCollisionFeedback(SceneObject& actor, SpriteRenderer& renderer, const Color& normal,
                          const Color& colliding) {
    actor.Add<LightPhysicsDemoCollisionTint>().Configure(&renderer, normal, colliding);
}

Ref<Sprite> GetSquareSprite() {
    static Sprite square("LightPhysicsDemoSquare", Texture::White(),
                         {.rect = {0, 0, 1, 1}, .pixelsPerUnit = 1});
    return square;
}

Ref<Sprite> GetCircleSprite() {
    // Declared before the sprite that uses it, so at exit it is destroyed after it.
    static const std::unique_ptr<Texture> texture = MakeDisc();
    static Sprite circle("LightPhysicsDemoCircle", *texture,
                         {.rect = {0, 0, kDiscPixels, kDiscPixels}, .pixelsPerUnit = kDiscPixels});
    return circle;
}

}  // namespace LightPhysicsDemoCommon

void LightPhysicsDemoCollisionTint::Configure(SpriteRenderer* renderer, const Color& normal,
                                              const Color& colliding) {
    renderer_ = renderer;
    normalColor_ = normal;
    collidingColor_ = colliding;
    SetCount(0);
}

void LightPhysicsDemoCollisionTint::AddContact() {
    SetCount(activeContactCount_ + 1);
}
void LightPhysicsDemoCollisionTint::RemoveContact() {
    SetCount(activeContactCount_ - 1);
}
void LightPhysicsDemoCollisionTint::OnDisable() {
    SetCount(0);
}

void LightPhysicsDemoCollisionTint::SetCount(int count) {
    // An exit that arrives after OnDisable has cleared the count must not push it below 0.
    activeContactCount_ = std::max(count, 0);
    if (renderer_) renderer_->SetColor(activeContactCount_ < 1 ? normalColor_ : collidingColor_);
}

}  // namespace game
