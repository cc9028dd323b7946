#include "field/enemies/attacks/enemy_bullet_manager.h"

#include "combat/statuses/status_runtime_service.h"
#include "engine/registry/register.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"

namespace game {

REGISTER_TYPE(EnemyBulletManager);

namespace {

// Stops the automatic attacks of the tower that the bullet hits for some seconds.
class DisablingHit final : public IBulletRuntimeEffect {
public:
    explicit DisablingHit(float seconds) : seconds_(seconds) {}
    void OnHit(BulletRuntime& /*bullet*/, const BulletHitContext& hit, BulletWorld& /*world*/) override {
        TowerBase* tower = hit.TargetObject ? hit.TargetObject->TryGetAbove<TowerBase>() : nullptr;
        if (tower && tower->StatusRuntime())
            tower->StatusRuntime()->ApplyDisabledItem(&tower->Object(), seconds_);
    }

private:
    float seconds_;
};

// The shooter may fall while its bullet flies, and its object come back from the pool as somebody else, whom
// the spikes of what is hit must not wound.
class ShooterWatch final : public IBulletRuntimeEffect, public IBulletRuntimeTickEffect {
public:
    explicit ShooterWatch(EnemyBase* shooter) : life_(shooter) {}
    void OnTick(BulletRuntime& bullet, float /*seconds*/, BulletWorld& /*world*/) override {
        const SceneObject* shooter = bullet.Refs.SourceObject.Get();
        if (shooter && !life_.IsSameEntity() && EnemyBase::IsAliveOnField(shooter->TryGet<EnemyBase>()))
            bullet.Refs.SourceObject = nullptr;
    }

private:
    EnemyLife life_;
};

}  // namespace

void EnemyBulletManager::EndBulletsInFlight() {
    const BulletWorldDriver* driver = BulletWorldDriver::Instance();
    if (!driver) return;
    for (BulletRuntime* bullet : std::vector(driver->ActiveBullets()))
        if (bullet->Refs.StandPoint == UnitStandPoint::Monster) BulletWorldDriver::RequestEnd(bullet);
}

void EnemyBulletManager::SpawnBullet(SceneObject* prefab, Vector3 position, BulletInfo info,
                                     SceneObject* target, std::optional<Vector2> direction, Sprite* sprite,
                                     float disableDuration) {
    if (!prefab) return;
    if (!direction)
        direction = target ? (target->Transform().Position() - position).Normalized().XY() : Vector2{1, 0};
    BulletRuntimeSpawnOptions options;
    options.BulletObjectTemplate = prefab;
    options.BulletInfo = &info;
    options.SourceObject = info.sourceObj.Get();
    options.TargetObject = target;
    options.SpawnPosition = position;
    options.Direction = *direction;
    options.VisualSprite = sprite;
    options.OverrideVisualSprite = sprite != nullptr;
    EnemyBase* shooter = info.sourceObj ? info.sourceObj->TryGet<EnemyBase>() : nullptr;
    const BulletEffectPtr watch = std::make_shared<ShooterWatch>(shooter);
    options.ExtraRuntimeEffects = {&watch, 1};
    if (disableDuration > 0) options.ExtraRuntimeEffect = std::make_shared<DisablingHit>(disableDuration);
    if (!BulletRuntimeSpawnUtility::Spawn(options))
        GameLog::WarnOnce("EnemyBulletManager: Prefab " + prefab->Name() +
                          " 没有可用的 BulletRuntime 模板。");
}

}  // namespace game
