#pragma once

#include "field/bullets/bullet_effect_pool.h"

namespace game {

class IceLavaOnFirstHitEffect;
class ProjectileEffectSpecs;
class ProjectileStatusService;

// Shots whose first hit leaves a burning area that also slows, and makes fire and ice hurt more.
class IceLavaService : public Receiver {
public:
    explicit IceLavaService(ProjectileStatusService& projectileStatuses);
    ~IceLavaService();
    void Dispose();
    bool IsDisposed() const { return disposed_; }

    std::shared_ptr<PooledBulletEffect> RentFirstHitEffect(float scale, float interval, std::int32_t damage,
                                                           float duration);
    void AppendStatuses(ProjectileEffectSpecs& specs, TowerBase* tower, SceneObject* source);

private:
    ProjectileStatusService& projectileStatuses_;
    BulletEffectPool<IceLavaOnFirstHitEffect> pool_;
    bool disposed_ = false;
};

}  // namespace game
