#pragma once

#include "core/prelude.h"
#include "core/scene/singleton.h"
#include "engine/base/color.h"
#include "engine/base/vector.h"

#include <vector>

namespace engine {
class ParticleSystem;
class Sprite;
}  // namespace engine

namespace game {

class GridCellsGroup;

struct MuzzleFlashTint {
    Ref<Sprite> bullet;
    Color color;
};

// The short flash where a gun fires. All of them are particles of two systems, so their number adds no draw
// call, and the systems' limits bound it.
class MuzzleFlashes : public Singleton<MuzzleFlashes> {
public:
    Ref<ParticleSystem> glow, flame;
    // By the bullet's picture; `color` is for all the others.
    std::vector<MuzzleFlashTint> tints;
    Color color = Color::White();

    // A shot that starts on `footprint` flashes where it leaves it. The shots of a fan share one flash.
    void Show(Vector2 origin, Vector2 direction, const Sprite* bullet = nullptr,
              const GridCellsGroup* footprint = nullptr);

private:
    std::int64_t lastFrame_ = -1;
    Vector2 lastOrigin_, lastDirection_;
};

}  // namespace game
