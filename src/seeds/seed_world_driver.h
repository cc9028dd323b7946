#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "seeds/seed_manager.h"

namespace game {

class FruitActivationService;
struct SeedReadonlyData;

// Owns and ticks the scene's seeds and fruits.
class SeedWorldDriver : public Component {
public:
    // UNBUILT: must read the live seed or fruit with this id.
    static bool TryGetReadonlyByRuntimeId(std::int32_t /*runtimeId*/, SeedReadonlyData&) { return false; }
    // UNBUILT: must answer the scene's driver.
    static SeedWorldDriver* Current() { return nullptr; }
    // UNBUILT: must list the ripe fruits in the circle.
    void QueryReadyFruitsInRadiusNonAlloc(Vector2 /*center*/, float /*radius*/,
                                          std::vector<SeedHandle>&) const {}
    // UNBUILT: must make a ripe fruit larger and stronger.
    bool TryAmplifyFruit(const SeedHandle&, float /*sizeMultiplier*/, float /*damageBonusPercent*/) {
        return false;
    }
    // UNBUILT: both must hand the service on to the seed world, and take only that one back.
    void BindFruitActivations(FruitActivationService*) {}
    void UnbindFruitActivations(FruitActivationService*) {}
    // UNBUILT: must count what lies on the field.
    std::int32_t SeedCount() const { return 0; }
    std::int32_t FruitCount() const { return 0; }
};

}  // namespace game
