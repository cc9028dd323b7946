#pragma once

#include "core/prelude.h"

#include <cstdint>

namespace engine {
class Sprite;
class SpriteRenderer;
}  // namespace engine

namespace game {

// Lets several skills replace the princess's picture at once. The highest priority shows, among equals the
// newest, and her own picture comes back when the last source has left. A source is only a key.
class PlayerSkinOverrideRuntime {
public:
    static void SetOverride(const void* source, SpriteRenderer* targetRenderer, Sprite* sprite,
                            std::int32_t priority);
    static void RemoveOverride(const void* source);
    static void ApplyHighestPriorityOverride();
};

}  // namespace game
