#include "presentation/effects/area_sprite_variant_utility.h"

#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/object.h"

namespace game {

REGISTER_TYPE(RandomSprite).Field("spriteList", &RandomSprite::spriteList);

Sprite* RandomSprite::ApplyRandomSprite() {
    auto* renderer = TryGet<SpriteRenderer>();
    if (!renderer || spriteList.empty()) return nullptr;
    renderer->SetSprite(AreaSpriteVariantUtility::SelectRandomSprite(spriteList));
    return renderer->Sprite();
}

std::vector<Ref<Sprite>> AreaSpriteVariantUtility::ResolveVariantSprites(const SceneObject* areaTemplate) {
    std::vector<Ref<Sprite>> sprites;
    const RandomSprite* variants = areaTemplate ? areaTemplate->TryGetBelow<RandomSprite>(true) : nullptr;
    if (!variants || variants->spriteList.empty()) return sprites;
    if (const auto* renderer = variants->TryGet<SpriteRenderer>())
        AddUniqueSprite(sprites, renderer->Sprite());
    for (const Ref<Sprite>& sprite : variants->spriteList) AddUniqueSprite(sprites, sprite.Get());
    return sprites;
}

Sprite* AreaSpriteVariantUtility::SelectRandomSprite(std::span<const Ref<Sprite>> variantSprites) {
    return variantSprites.empty() ? nullptr : Random::Shared().Pick(variantSprites).Get();
}

void AreaSpriteVariantUtility::AddUniqueSprite(std::vector<Ref<Sprite>>& sprites, Sprite* sprite) {
    if (sprite && std::ranges::find(sprites, Ref<Sprite>(sprite)) == sprites.end())
        sprites.emplace_back(sprite);
}

}  // namespace game
