#pragma once

#include "core/scene/singleton.h"
#include "engine/base/vector.h"

#include <vector>

namespace game {

class FruitActivationService;
enum class SeedEndReason : std::int32_t {
    None,
    Consumed,
    CombatEnd,
    ManualClear,
    Airwall,
    SceneUnload,
    Expired
};

// UNBUILT: it must name one seed or fruit for as long as that lives.
struct SeedHandle {};

struct SeedReadonlyData {
    Vector2 Position;
};

// The seeds and fruits that lie on the field.
class SeedManager : public Singleton<SeedManager> {
public:
    // UNBUILT: it must list every seed and fruit.
    void GetAllSeedFruitsNonAlloc(std::vector<SeedHandle>&) const {}
    // UNBUILT: it must read a live seed or fruit.
    bool TryGetReadonly(SeedHandle, SeedReadonlyData&) const { return false; }
    // UNBUILT: it must remove the seed or fruit, and tell the new count.
    bool TryRemoveRuntime(SeedHandle, SeedEndReason) { return false; }
    // UNBUILT: it must keep the service.
    void BindFruitActivations(FruitActivationService*) {}
    // UNBUILT: it must forget that service only.
    void UnbindFruitActivations(FruitActivationService*) {}
};

}  // namespace game
