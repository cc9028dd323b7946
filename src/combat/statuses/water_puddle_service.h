#pragma once

#include <vector>

#include "combat/ability_system/values/handles.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"
#include "field/bullets/bullet_effect_pool.h"

namespace game {

class EnemyBase;
class FreezingService;
class WaterPuddleOnFirstHitEffect;
struct StatusSession;

// The puddles on the field. When an enemy that stands in one is frozen, so are all others in the same
// connected water.
class WaterPuddleService : public Receiver {
public:
    WaterPuddleService(const StatusSession& session, FreezingService& freezing);
    ~WaterPuddleService();
    void Dispose();
    void Tick();

    // For a shot whose first hit leaves a puddle.
    std::shared_ptr<PooledBulletEffect> RentFirstHitEffect(float scale, float duration);
    bool SpawnWaterPuddle(Vector3 position, float scale, float duration, BulletInfo* bulletInfo,
                          SceneObject* sourceObject, TowerBase* sourceTower);
    // A puddle without a picture.
    void Register(Vector2 position, float radius, float duration);
    bool ContainsPoint(Vector2 position);
    std::int32_t PuddleCount() const { return static_cast<std::int32_t>(activePuddles_.size()); }

    float ResolveWaterLinkRadius(float scale);
    float ResolveWaterScaleFromRadius(float radius);
    // Null when the template is missing.
    SceneObject* GetWaterAreaPrefab();

private:
    struct PuddleState {
        Vector2 Position;
        float Radius = 0;
        double ExpirationTime = 0;

        bool Contains(Vector2 point) const { return (point - Position).SquaredLength() <= Radius * Radius; }
    };

    struct Spread {
        EntityHandle Enemy;
        float Duration = 0;

        bool operator==(const Spread&) const = default;
    };

    bool TryBeginSpread(const EnemyBase& enemy, float duration);
    void HandleEnemyFrozen(EnemyBase* sourceEnemy, bool fromWaterPuddlePropagation);
    void CollectConnectedPuddles(Vector2 sourcePosition, std::vector<PuddleState>& puddles) const;

    const StatusSession& session_;
    std::vector<PuddleState> activePuddles_;
    // The freezes that have spread in the frame `spreadFrame_`.
    std::vector<Spread> spreads_;
    std::int32_t spreadFrame_ = -1;
    BulletEffectPool<WaterPuddleOnFirstHitEffect> effectPool_;
    Subscription frozen_;
    Ref<SceneObject> waterAreaPrefab_;
    float waterLinkRadiusFactor_ = 0.5f;
    bool waterAreaPrefabLoaded_ = false;
    bool disposed_ = false;
};

}  // namespace game
