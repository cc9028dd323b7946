#pragma once

#include "combat/statuses/status_session.h"
#include "field/bullets/bullet_runtime_effects.h"
#include "mechanics/links/linked_projectile_contribution.h"

#include <map>

namespace game {

// Makes a bullet explode and push the further, the larger it is.
class BalloonSizeRuntimeEffect final : public PooledBulletEffect {
public:
    static constexpr int InitialPoolCount = 64;

    LinkedProjectileContribution config;

    void OnSpawn(BulletRuntime& bullet, BulletWorld& world) override;

private:
    void Reset() override { config = {}; }
};

// The templates and effect pools of linked shots.
class LinkedProjectileRuntimeState {
public:
    explicit LinkedProjectileRuntimeState(const StatusSession& session);
    void Dispose();

    BulletEffectPools& EffectPools() { return effectPools_; }
    BulletEffectPtr RentBalloonSizeEffect(const LinkedProjectileContribution& contribution);
    // Loads a template, with its bullet template if it has one, so that no shot waits for it.
    SceneObject* EnsurePrefab(std::string_view path);
    void ClearResources() { templates_.clear(); }

private:
    BulletEffectPools effectPools_;
    BulletEffectPool<BalloonSizeRuntimeEffect> balloonSizeEffects_;
    std::map<std::string, Ref<SceneObject>, std::less<>> templates_;
};

}  // namespace game
