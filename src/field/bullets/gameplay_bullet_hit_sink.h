#pragma once

#include "catalog/damage/damage_info.h"
#include "combat/session/combat_host_services.h"
#include "field/bullets/bullet_world_ports.h"

namespace game {

// Turns hits into damage. It fills a damage record, lets the target refuse it and commits it; an enemy calls
// back twice on the way, and those calls run the bullet's staged rules (staged_hit_rules.h).
class GameplayBulletHitSink final : public IBulletHitSink, public IBulletAreaTrackingSink {
public:
    // Without the services only the plain damage is dealt, and no rule runs.
    void BindServices(CombatHostServicesPtr services) { services_ = std::move(services); }

    void BeginBatch() override { ++batchDepth_; }
    void EndBatch() override;
    bool TryHandleSpecialCollision(BulletWorld& world, BulletRuntime& bullet,
                                   const BulletHitEvent& hitEvent) override;
    DamageInfo* TryApplyHit(BulletWorld& world, const BulletHitSinkRequest& request) override;
    void ApplyProjectileHitLifecycle(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world,
                                     bool damageRejected) override;
    void ApplyProjectileEndLifecycle(BulletRuntime& bullet, BulletEndReason reason, SceneObject* targetObject,
                                     Vector3 endPosition, BulletWorld& world) override;
    void ApplyPostCriticalHitEffects(BulletRuntime* bullet, EnemyBase* enemy,
                                     DamageInfo& damageInfo) override;
    void ApplyPostDamageHitRules(BulletRuntime* bullet, EnemyBase* enemy, DamageInfo& damageInfo) override;
    void OnBulletSpawned(std::int32_t activeCount) override;
    void OnBulletRecycled(std::int32_t killCount, std::int32_t activeCount) override;
    void OnBulletEnding(BulletRuntime& bullet, BulletEndReason reason, SceneObject* targetObject,
                        SceneObject* rawTargetObject, Vector3 endPosition) override;
    void Dispose() override;

    void RegisterToxicAcidPool(BulletRuntime& bullet) override;
    void UnregisterToxicAcidPool(BulletRuntime& bullet) override;

    // A record in its reset state, good until the outermost batch ends.
    DamageInfo& RentDamageInfo();

private:
    void FillBulletDamageInfo(DamageInfo& damageInfo, BulletWorld& world,
                              const BulletHitSinkRequest& request);
    void ReleasePendingDamageInfos();

    CombatHostServicesPtr services_;
    // The first `pendingCount_` are rented.
    std::vector<std::unique_ptr<DamageInfo>> damageInfos_;
    std::size_t pendingCount_ = 0;
    std::int32_t batchDepth_ = 0;
};

}  // namespace game
