#pragma once

#include "combat/statuses/status_session.h"
#include "field/bullets/bullet_effect_pool.h"
#include "seeds/seed_manager.h"

#include <span>

namespace game {

class LightningFx;
enum class TowerMechanicKind : std::uint8_t;

// What one activation has found and made.
struct SeedActivationBuffers {
    std::vector<SeedHandle> seeds, createdHandles;
    std::vector<Vector3> activatedPositions;  // Each once.
};

struct SeedActivationExecutor {
    // Makes enhanced fruits, or gold cones, of the seeds within the radius, and tells of how many.
    static std::int32_t Activate(TowerBase* tower, SeedManager& manager, Vector3 center, float radius,
                                 std::int32_t damage, bool gold, float damageBonusPercent,
                                 SeedActivationBuffers& buffers);
};

// The lightning from a hit to the seeds that it has activated.
class SeedActivationLightningPool {
public:
    void Initialize();
    void Shutdown();
    void Play(Vector3 origin, std::span<const Vector3> targets, bool gold);

private:
    LightningFx* Create(bool gold);

    Ref<SceneObject> template_;
    std::vector<Ref<LightningFx>> normalPool_, goldPool_;  // An inactive one is idle.
};

// Rides on one bullet, and acts at its first hit.
class SeedActivationFirstHitEffect final : public PooledBulletEffect {
public:
    static constexpr int InitialPoolCount = 32;

    void OnHit(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world) override;

private:
    friend class SeedActivationRuntimeService;

    void Reset() override { ownerObject_ = nullptr; }

    Ref<SceneObject> ownerObject_;  // Null once it has acted.
    EntityHandle ownerEntity_;
    TowerMechanicKind kind_{};
    float radius_ = 0;
    SeedActivationBuffers buffers_;
};

// Lets the bullets of some towers activate the seeds around their first hit.
class SeedActivationRuntimeService {
public:
    explicit SeedActivationRuntimeService(const StatusSession& session) : session_(session) {}

    void Initialize();
    void Dispose();
    SeedActivationLightningPool* LightningPool() { return &lightningPool_; }
    // Null outside the session.
    BulletEffectPtr RentFirstHitEffect(SceneObject* owner, EntityHandle entity, TowerMechanicKind kind,
                                       float radius);
    void ExecuteFirstHit(SceneObject* owner, EntityHandle entity, TowerMechanicKind kind,
                         BulletRuntime& bullet, const BulletHitContext& hit, float radius,
                         SeedActivationBuffers& buffers);

private:
    const StatusSession& session_;
    SeedActivationLightningPool lightningPool_;
    BulletEffectPool<SeedActivationFirstHitEffect> firstHitEffectPool_;
};

}  // namespace game
