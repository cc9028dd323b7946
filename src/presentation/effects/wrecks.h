#pragma once

#include "core/prelude.h"
#include "core/scene/singleton.h"
#include "engine/base/random.h"
#include "engine/base/vector.h"
#include "engine/scene/routine.h"

namespace engine {
class ParticleSystem;
class SpriteRenderer;
}  // namespace engine

namespace game {

// What a destroyed unit leaves for the eye. Its own picture breaks to pieces, in a flash and over smoke from
// all of its tiles, so that the effect is as large as the loss. The dragon burns first, and takes his time:
// his end runs in real time, while the game stands nearly still.
class Wrecks : public Singleton<Wrecks> {
public:
    // A copy of it flies for each wreck. The picture and its cutting come from the unit.
    Ref<ParticleSystem> pieces;
    Ref<ParticleSystem> flash, smoke;
    Ref<ParticleSystem> dragonFlash, dragonRing, dragonFire, dragonSmoke;
    float smokePerTile = 5;

    void Show(const SpriteRenderer& unit);
    void ShowDragon(const SpriteRenderer& dragon);

private:
    Routine BurnDragon(Ref<SpriteRenderer> dragon);
    void Shatter(const SpriteRenderer& unit, float speed, float seconds, bool isUnscaled);
    Vector2 PickPlace(const SpriteRenderer& unit);

    // Its own, so that no fight depends on what is seen of it.
    Random random_{1};
};

}  // namespace game
