#pragma once

#include "core/prelude.h"

#include <cstdint>
#include <string_view>

namespace engine {
class SceneObject;
}

namespace game {

class EnemyBase;
struct DamageInfo;
struct EnemyTraitConfiguration;

// Holds the traits of the enemies of a combat session, at most one for each enemy.
// UNBUILT: the trait states, their rules and their visuals; until then every trait is accepted and does
// nothing.
class EnemyTraitService {
public:
    bool Register(EnemyBase*, std::string_view /*id*/, const EnemyTraitConfiguration&) { return true; }
    bool HasTrait(const EnemyBase*, std::string_view /*id*/) const { return false; }
    bool IsShapeShiftImmune(const EnemyBase*) const { return false; }
    float GetRefractionRadius(const EnemyBase*) const { return 0; }
    float GetPhantomLifetimeReduction(const EnemyBase*) const { return 0; }
    bool HasHeatPowerBoost(EnemyBase*) const { return false; }
    std::int32_t TraitCount() const { return 0; }

    void ResolveCriticalImmunity(EnemyBase*, DamageInfo&) {}
    void NotifyMagicProtectionConsumed(EnemyBase*, bool /*isDepleted*/) {}
    void SetCommanderMarked(EnemyBase*, bool /*isMarked*/) {}

    void Tick(float /*deltaTime*/) {}
    void FlushWeightConsumers() {}
    void Release(SceneObject* /*owner*/) {}
    void Clear() {}
    void Dispose() {}
};

}  // namespace game
