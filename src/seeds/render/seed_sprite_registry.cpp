/*
 * Numbers sprites by their place in a list plus one, which leaves 0 for none. A sprite registered
 * again is found by a linear search and keeps its number.
 */
#include "seeds/render/seed_sprite_registry.h"

#include <algorithm>

namespace game {

std::int32_t SeedSpriteRegistry::Register(Sprite* sprite) {
    if (!sprite) return 0;
    const auto index = std::ranges::find(sprites_, sprite, &Ref<Sprite>::Get) - sprites_.begin();
    if (index == std::ssize(sprites_)) sprites_.emplace_back(sprite);
    return static_cast<std::int32_t>(index) + 1;
}

Sprite* SeedSpriteRegistry::GetSprite(std::int32_t spriteId) const {
    return spriteId > 0 && spriteId <= std::ssize(sprites_)
               ? sprites_[static_cast<std::size_t>(spriteId) - 1].Get()
               : nullptr;
}

}  // namespace game
