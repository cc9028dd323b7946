#pragma once

#include "core/scene/singleton.h"
#include "engine/render/sprite.h"

namespace game {

struct GameplayMapTheme {
    Ref<Sprite> unlockChunkParticleTexture;
};

// Gives the board the looks of the chosen map.
class GameplayMapThemeController : public Singleton<GameplayMapThemeController> {
public:
    // UNBUILT: the applied theme; null in the forest.
    const GameplayMapTheme* CurrentTheme() const { return nullptr; }
};

}  // namespace game
