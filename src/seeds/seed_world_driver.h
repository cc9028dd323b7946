#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

class FruitActivationService;

// Owns and ticks the scene's seeds and fruits.
class SeedWorldDriver : public Component {
public:
    // UNBUILT: must answer the scene's driver.
    static SeedWorldDriver* Current() { return nullptr; }
    // UNBUILT: both must hand the service on to the seed world, and take only that one back.
    void BindFruitActivations(FruitActivationService*) {}
    void UnbindFruitActivations(FruitActivationService*) {}
};

}  // namespace game
