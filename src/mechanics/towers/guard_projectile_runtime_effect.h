#pragma once

#include "combat/ability_system/values/handles.h"
#include "field/bullets/bullet_effect_pool.h"
#include "mechanics/towers/guard_runtime_configuration.h"
#include "seeds/seed_activation.h"

namespace game {

class EnemyBase;
class ProjectileRuntimeService;

// What the shots of a marking guard or a grove warden carry back to the guards' service.
class GuardProjectileRuntimeEffect final : public PooledBulletEffect,
                                           public IBulletRuntimeDerivedEffectFactory {
public:
    using Pool = BulletEffectPool<GuardProjectileRuntimeEffect>;
    static constexpr int InitialPoolCount = 32;

    static BulletEffectPtr Rent(Pool& pool, ProjectileRuntimeService& projectileRuntime, TowerBase* tower,
                                EntityHandle entity, const GuardProjectileSnapshot& snapshot);

    void BeforeDamage(EnemyBase* enemy, DamageInfo& hit);
    void OnHit(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world) override;
    // The first hit of a bullet that was split off is a first hit again.
    BulletEffectPtr CreateDerivedEffect(BulletRuntime& source, Vector2 direction, Vector3 position,
                                        std::int32_t damage, SceneObject* target) override;

private:
    void Reset() override;

    Pool* pool_ = nullptr;
    ProjectileRuntimeService* projectileRuntime_ = nullptr;
    Ref<TowerBase> tower_;
    EntityHandle entity_;
    GuardProjectileSnapshot snapshot_;
    SeedActivationBuffers buffers_;
    bool hit_ = false;
};

// What the guards' bullets need for the length of a session.
struct GuardProjectileRuntimeState {
    GuardProjectileRuntimeEffect::Pool EffectPool;
    SeedActivationLightningPool SeedLightningPool;
    Ref<SceneObject> SplitProxyTemplate, ExplosionTemplate;

    void Initialize();
    void Shutdown();
};

}  // namespace game
