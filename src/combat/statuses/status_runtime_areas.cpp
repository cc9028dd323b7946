/*
 * Turns a released fog into a picture and into frozen, perhaps damaged, enemies. A kill enters
 * through TriggerFrozenFogKillWatchers, which uses up the watchers waiting on that enemy and calls
 * ReleaseFrozenFog for each. That builds one blast, spawns the picture from it, then goes through
 * the enemies within its radius, freezing first and damaging second. The blast is shared, so
 * picture, reach and critical result agree for everyone in the fog. The preload methods only load
 * the prefabs of two other areas.
 */
#include <algorithm>

#include "combat/statuses/combat_runtime_utility.h"
#include "combat/statuses/frozen_effect_service.h"
#include "combat/statuses/frozen_fog_runtime_service.h"
#include "combat/statuses/status_runtime_service.h"
#include "engine/base/scratch_list.h"
#include "engine/content/assets.h"
#include "field/bullets/explosion.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "run/loop/level_manager.h"

// The frozen fog, which an enemy's death or a shot's end releases. Its area is only its picture; whom it
// freezes is decided here, at once.
namespace game {
namespace {

constexpr std::string_view kFrozenFog = "Prefabs/Bullet/Bullet_SlowdownFog";

// The bullet info is taken by value, so clearing its damage and speed for the picture leaves the
// caller's copy as it was.
void SpawnFrozenFogVisual(SceneObject& fog, Vector3 position, const Explosion& blast, SceneObject* source,
                          BulletInfo info) {
    info.damage = 0;
    info.damageType = DamageType::Ice;
    info.standPoint = UnitStandPoint::Gun;
    info.speed = 0;
    // The gun may have been destroyed since. A picture must come from somebody, and this one hurts nobody.
    if (LevelManager* level = source ? nullptr : LevelManager::TryGetExisting()) source = &level->Object();
    if (!BulletRuntimeSpawnUtility::SpawnAreaBullet({.objectTemplate = &fog,
                                                     .info = &info,
                                                     .sourceObject = source,
                                                     .position = position,
                                                     .scale = blast.radius,
                                                     .useProvidedBulletInfoDirectly = true}))
        GameLog::LogWarning("FrozenFogOnLifecycle 未能生成冰冻雾表现。");
}

// Whether it killed.
bool DealFrozenFogDamage(EnemyBase& enemy, const Explosion& blast, SceneObject* source,
                         const std::string& sourceId) {
    DamageInfo hit;
    hit.damage = blast.damage;
    hit.damageType = DamageType::Ice;
    hit.sourceID = sourceId;
    hit.sourceObj = source;
    hit.sourceTower = blast.tower;
    hit.hitPosition = enemy.Object().Transform().Position();
    // The multiplier is in the damage already.
    hit.CriHitDamage = 1;
    // The critical roll belongs to the blast and is passed on as settled, so one fog is critical
    // for all its enemies or for none.
    hit.CriHitRate = blast.isCritical ? 100 : 0;
    hit.isCrit = blast.isCritical;
    hit.criticalRollResolved = true;
    return enemy.TakeCombatDamageWithResult(hit).Killed;
}

}  // namespace

void ReleaseFrozenFog(Vector3 position, const FrozenFogKillWatcher& fog, const BulletInfo& info) {
    // Without the prefab nothing happens at all: nobody is frozen or hurt either.
    SceneObject* picture = Load<SceneObject>(kFrozenFog).Get();
    if (!picture) {
        GameLog::WarnOnce(Format("[正式战斗] 未找到冰冻雾子弹资源：{0}", kFrozenFog));
        return;
    }
    SceneObject* source = fog.SourceObject.Get();
    const Explosion blast = Explosion::Make(fog.SourceTower.Get(), &info, fog.Radius, fog.Damage);
    SpawnFrozenFogVisual(*picture, position, blast, source, info);

    ScratchList<Ref<EnemyBase>> enemies;
    CombatRuntimeUtility::FindEnemiesInRadius(position, blast.radius, *enemies);
    std::int32_t kills = 0;
    for (const Ref<EnemyBase>& enemy : enemies) {
        // A kill in this fog may release the next one, which may kill those that are still to come.
        if (!enemy || enemy->IsDead()) continue;
        bool applied = false;
        // Freezing comes before the damage, while the enemy is still alive. One that has no frozen
        // effects still takes the damage below.
        if (FrozenEffectService* frozen = enemy->FrozenEffects())
            frozen->TryApply(enemy.Get(), fog.SourceTower.Get(), source, fog.Duration,
                             FrozenStatusContent::DefaultMassFactor, false, applied);
        // A fog without damage only freezes. The count rises with each kill in this fog, so the
        // third one is reported as 3.
        if (blast.damage > 0 && !enemy->IsDead() && DealFrozenFogDamage(*enemy, blast, source, info.sourceID))
            Explosion::NotifyExplosionKill(fog.SourceTower.Get(), enemy.Get(), ++kills);
    }
}

void StatusRuntimeService::TriggerFrozenFogKillWatchers(EnemyBase* enemy, SceneObject* killingSourceObject) {
    if (!enemy) return;
    // Read once, before any watcher is used up, so all the fogs of this death open at the same
    // spot.
    const Vector3 position = enemy->Object().Transform().Position();
    frozenFog_->ConsumeForKill(enemy, killingSourceObject, [&](const FrozenFogKillWatcher& watcher) {
        // The name stays "Unknown" when the tower is gone. A tower that still exists fills in its
        // own values.
        BulletInfo info{.sourceID = "Unknown", .sourceObj = watcher.SourceObject};
        if (watcher.SourceTower) watcher.SourceTower->FillBulletInfo(info);
        ReleaseFrozenFog(position, watcher, info);
    });
}

// The result is dropped, as the point is only to have the prefab loaded before the first pool
// needs it.
void StatusRuntimeService::PreloadToxicAcidPoolRuntimeResource() {
    Load<SceneObject>("Prefabs/Bullet/Bullet_ToxicPoisonArea");
}

void StatusRuntimeService::PreloadLavaPoolRuntimeResource() {
    Load<SceneObject>("Prefabs/Bullet/Bullet_LavaArea");
}

}  // namespace game
