#pragma once

#include "core/scene/singleton.h"
#include "engine/base/vector.h"

#include <vector>

namespace game {

struct SeedEventPayload;
class TowerBase;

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
struct SeedHandle {
    bool IsValid() const { return false; }
    bool operator==(const SeedHandle&) const = default;
};

struct SeedReadonlyData {
    Vector2 Position;
    bool IsFruit = false;
};

class TowerBase;

// Where a seed came from.
struct SeedEventPayload {
    Ref<TowerBase> SeedSourceTower;
    Ref<SceneObject> SourceObject;
    std::int32_t SeedSourceEntityID = 0;
};

// The seeds and fruits that lie on the field.
class SeedManager : public Singleton<SeedManager> {
public:
    // UNBUILT: it must be raised for every new seed, with whether skills may double it.
    static inline Event<const SeedEventPayload&, bool> OnSeedPlaced;

    // UNBUILT: it must be raised for every seed that becomes a fruit, with its place and whether it was
    // enhanced.
    static inline Event<Vector3, bool> OnSeedActivated;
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
    // UNBUILT: must count the seeds.
    std::int32_t SeedCount() const { return 0; }
    // UNBUILT: must count the fruits.
    std::int32_t FruitCount() const { return 0; }
    // UNBUILT: must place a seed, when that is allowed now.
    SeedHandle PlaceSeed(Vector3, bool /*isEnhanced*/, std::int32_t /*baseDamage*/,
                         std::string_view /*sourceId*/, TowerBase*, std::int32_t /*sourceEntityId*/) {
        return {};
    }
    // UNBUILT: must list the seeds near the centre.
    void QuerySeedsInRadiusNonAlloc(Vector2 /*center*/, float /*radius*/, std::vector<SeedHandle>&) const {}
    // UNBUILT: must turn the seed into a fruit; the fallbacks count for a seed without a source.
    bool ActivateSeedFromStoredSource(SeedHandle, bool /*enhancedFruit*/, float /*fruitMultiplier*/,
                                      std::int32_t /*fallbackBaseDamage*/,
                                      std::string_view /*fallbackSourceId*/, TowerBase*,
                                      std::int32_t /*fallbackEntityId*/, float /*fruitDamageBonusPercent*/) {
        return false;
    }
    // UNBUILT: it must be raised for every new fruit; the flag says whether skills may copy it.
    static inline Event<const SeedEventPayload&, bool> OnFruitCreated;
};

}  // namespace game
