#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

#include <span>
#include <vector>

namespace engine {
class Sprite;
}

namespace game {

// Shows one of its sprites, drawn anew whenever it is enabled.
class RandomSprite : public Component {
public:
    std::vector<Ref<Sprite>> spriteList;

    const std::vector<Ref<Sprite>>& SpriteVariants() const { return spriteList; }
    // Null without a renderer or a list.
    Sprite* ApplyRandomSprite();

    void OnEnable() override { ApplyRandomSprite(); }
};

// Pools and puddles are bullets, not objects, so their pictures are picked from their template's
// RandomSprite.
struct AreaSpriteVariantUtility {
    // Each sprite once; empty when the template has no variants.
    static std::vector<Ref<Sprite>> ResolveVariantSprites(const SceneObject* areaTemplate);
    static Sprite* SelectRandomSprite(std::span<const Ref<Sprite>> variantSprites);
    static void AddUniqueSprite(std::vector<Ref<Sprite>>& sprites, Sprite* sprite);
};

}  // namespace game
