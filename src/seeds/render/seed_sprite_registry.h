#pragma once

#include "core/prelude.h"
#include "engine/render/sprite.h"

#include <vector>

namespace game {

// Gives sprites the small numbers that the store keeps. 0 is none.
class SeedSpriteRegistry {
public:
    std::int32_t Register(Sprite* sprite);
    Sprite* GetSprite(std::int32_t spriteId) const;
    void Clear() { sprites_.clear(); }

private:
    std::vector<Ref<Sprite>> sprites_;
};

}  // namespace game
