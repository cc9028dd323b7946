#pragma once

#include "camp/food/camp_food_run_state.h"
#include "core/prelude.h"
#include "engine/base/ordered_map.h"

#include <functional>
#include <memory>

namespace engine {
class SceneObject;
}

namespace game {

class BulletRuntimeSpawnCapture;
class EnemyBase;
class IBulletRuntimeEffect;
class ProjectileHitRuleWriter;
class TowerBase;
struct StatusSession;

struct CampFoodProjectileBonuses {
    std::int32_t Poison = 0, Lifesteal = 0, Bounce = 0;
};

// What the food from the camp does in a fight: it changes the values of towers and adds to their shots.
class CampFoodService {
public:
    static constexpr std::int32_t SaladPoisonStacks = 1, PopRocksBounceCount = 1,
                                  SlowCookedSoupLifestealStacks = 3;

    // What it needs of the bullets' services. One that is left empty does nothing.
    struct Hooks {
        std::function<bool(TowerBase*)> isLaser;
        std::function<std::shared_ptr<IBulletRuntimeEffect>(float bonusPercent, std::int32_t count)>
            rentBoundaryBounce;
        std::function<void(ProjectileHitRuleWriter&, TowerBase*, std::int32_t damage, float radius,
                           float percent)>
            appendExplosion;
    };

    explicit CampFoodService(const StatusSession& session, Hooks hooks = {});
    ~CampFoodService();
    void Dispose();

    // A tower has one food; None takes it away.
    void Set(TowerBase* tower, CampFoodType food);
    bool TryGet(const TowerBase* tower, CampFoodType& food) const;
    CampFoodProjectileBonuses GetProjectileBonuses(const TowerBase* tower) const;
    // Lasers take their bounce from here and not from an effect on their shots.
    std::int32_t GetBounceCount(const TowerBase* tower) const { return GetProjectileBonuses(tower).Bounce; }
    void Append(TowerBase* tower, ProjectileHitRuleWriter& writer, BulletRuntimeSpawnCapture& capture) const;
    void Release(const SceneObject* owner);

    // Under the cold cafe the princess's shots carry this, and her blows roll the same chance.
    std::shared_ptr<IBulletRuntimeEffect> FreezeProjectileEffect() const;
    void TryApplyFreezeToDirectWeaponHit(EnemyBase* enemy, SceneObject* source) const;

private:
    struct Registration;
    class CampFoodFreezeRuntimeEffect;

    const StatusSession& session_;
    Hooks hooks_;
    // By the instance id of the tower's object.
    OrderedMap<std::int32_t, std::shared_ptr<Registration>> providers;
    std::shared_ptr<CampFoodFreezeRuntimeEffect> freezeEffect;
    bool disposed = false;
};

}  // namespace game
