#include "field/enemies/attacks/enemy_bullet_manager.h"

#include "combat/statuses/status_runtime_service.h"
#include "engine/registry/register.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/entities/tower_base.h"

namespace game {

REGISTER_TYPE(EnemyBulletManager);

void EnemyDisableProjectileEffect::OnHit(BulletRuntime& /*bullet*/, const BulletHitContext& hit,
                                         BulletWorld& /*world*/) {
    TowerBase* tower = hit.TargetObject ? hit.TargetObject->TryGetAbove<TowerBase>() : nullptr;
    if (tower && tower->StatusRuntime())
        tower->StatusRuntime()->ApplyDisabledItem(&tower->Object(), duration_);
}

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
    if (disableDuration > 0)
        options.ExtraRuntimeEffect = std::make_shared<EnemyDisableProjectileEffect>(disableDuration);
    if (!BulletRuntimeSpawnUtility::Spawn(options))
        GameLog::WarnOnce("EnemyBulletManager: Prefab " + prefab->Name() +
                          " 没有可用的 BulletRuntime 模板。");
}

}  // namespace game
