/*
 * Holds back the burst of a red arrow until a later frame, and sums what linked genes give a
 * tower's shots in flat explosion damage and bounces. A hit queues a burst with copies of all it
 * needs; the frame tick takes out those that are due and spawns each as an area bullet with its
 * wounds. The two sums are worked out afresh from the tower's linked providers at each call and
 * change nothing.
 */
#include "field/bullets/projectile_hit_runtime_service.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/projectile_status_service.h"
#include "core/logging/game_log.h"
#include "engine/base/numbers.h"
#include "engine/base/scratch_list.h"
#include "field/bullets/explosion.h"
#include "field/bullets/projectile_rule_math.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/links/linked_projectile_registry.h"
#include "mechanics/links/linked_projectile_runtime_state.h"
#include "mechanics/weight/weight_manager.h"

namespace game {

void ProjectileHitRuntimeService::QueueBurstRedArrowExplosion(const HitRuleRun& run,
                                                              const ProjectileHitRuleSpec& rule) {
    // The burst is built like a shot of its tower and so carries this rule: each enemy in it would burst
    // again.
    if (run.bullet.Identity.Kind == BulletKind::Area) return;
    const DamageInfo& hit = *run.hit.DamageInfo;
    TowerBase* tower = run.TowerOf(rule);
    // Position and damage are fixed now, because the enemy may be gone when the burst goes off. A
    // hit in frame 100 is due in frame 101. The frame is from the enemy's clock, so the tick must
    // be given frames of the same count.
    pendingBurstRedArrowExplosions_.push_back(
        {.DueFrame = run.enemy->Clock().Frame() + 1,
         .Position = run.enemy->Transform().Position(),
         .BaseDamage = ProjectileRuleMath::ResolveBurstRedArrowBaseDamage(hit.damage, rule.Percent),
         .SourceId = tower && tower->Data() ? tower->Data()->ID : hit.sourceID,
         .SourceObject = run.SourceOf(rule),
         .SourceTower = tower,
         .Rule = rule});
}

// They were queued in order of their frames, so those that are due stand in front.
void ProjectileHitRuntimeService::TickDirectTowerProjectileDeferredGameplay(std::int32_t currentFrame) {
    auto& pending = pendingBurstRedArrowExplosions_;
    // Finds the first entry that must still wait; one whose frame equals the current frame is due
    // already.
    const auto firstWaiting = std::ranges::find_if(
        pending, [&](const auto& explosion) { return explosion.DueFrame > currentFrame; });
    // The due ones leave the queue before any is spawned. A spawn that queues another burst then
    // can't disturb this loop, and the new one waits for a later tick.
    const ScratchList<DeferredBurstRedArrowExplosion> due;
    due->assign(std::make_move_iterator(pending.begin()), std::make_move_iterator(firstWaiting));
    pending.erase(pending.begin(), firstWaiting);
    for (const DeferredBurstRedArrowExplosion& explosion : due)
        SpawnDeferredBurstRedArrowExplosion(explosion);
}

void ProjectileHitRuntimeService::SpawnDeferredBurstRedArrowExplosion(
    const DeferredBurstRedArrowExplosion& explosion) {
    constexpr std::string_view kPath = LinkedTemplates::LinkedWoundExplosionPrefab;
    SceneObject* objectTemplate = services_.LinkedProjectileState()->EnsurePrefab(kPath);
    if (!objectTemplate) {
        GameLog::WarnOnce(Format("[New GAS] 未找到爆裂红箭范围子弹资源：{0}", kPath));
        return;
    }
    const ProjectileHitRuleSpec& rule = explosion.Rule;
    BulletInfo info{.sourceID = explosion.SourceId};
    // The tower may have gone since the hit, so Make can get null here. The damage was already
    // worked out when the burst was queued.
    AreaBulletSpawn area =
        Explosion::Make(explosion.SourceTower.Get(), nullptr, rule.Radius, explosion.BaseDamage).ToArea(info);
    area.objectTemplate = objectTemplate;
    area.sourceObject = explosion.SourceObject.Get();
    area.position = explosion.Position;
    // The wound must be in the area's effects before the area is spawned. Without a status service
    // the burst deals its damage alone.
    if (rule.ProjectileStatuses)
        rule.ProjectileStatuses->TryAppendProjectileWound(area.extraHitEffectSpecs, area.sourceTower,
                                                          area.sourceObject, rule.Stacks);
    // The gun may be gone by now, and its burst with it. That is no failure.
    if (!BulletRuntimeSpawnUtility::SpawnAreaBullet(area) && area.sourceObject)
        GameLog::WarnOnce("[New GAS] 爆裂红箭范围伤害生成失败。");
}

// Every provider is rounded by itself before it is added, and a weight below 0 counts as 0. With
// weight 10, providers of 1.5 and 2 give 15 + 20 = 35.
std::int32_t ProjectileHitRuntimeService::ResolveGeneExplosionFlatDamage(const TowerBase* tower) const {
    if (!tower) return 0;
    std::int32_t sum = 0;
    for (const LinkedProjectileContribution& provider :
         services_.LinkedProjectiles()->ProvidersOf(&tower->Object()))
        if (provider.Kind == LinkedProjectileRuleKind::ExplosionFlatDamageByWeight)
            sum = DamageIntMath::Add(
                sum, DamageIntMath::RoundToDamageInt(
                         provider.Magnitude * std::max(0.0f, WeightManager::GetWeight(&tower->Object()))));
    return sum;
}

std::int32_t ProjectileHitRuntimeService::GetGeneProjectileBounceCount(const TowerBase* tower,
                                                                       EntityHandle expectedEntity) const {
    // The tower is tested first because its object is needed to look up the entity. A handle that
    // isn't valid skips the comparison.
    if (!tower ||
        (expectedEntity.IsValid() && entityMap_.GetRegisteredEntity(&tower->Object()) != expectedEntity))
        return 0;
    std::int32_t sum = 0;
    // A boundary bounce brings its own fixed value, while a mana gene is asked for its present
    // stacks with this tower. Both go through the same saturating sum, so many genes can't
    // overflow it.
    for (const LinkedProjectileContribution& provider :
         services_.LinkedProjectiles()->ProvidersOf(&tower->Object())) {
        if (provider.Kind == LinkedProjectileRuleKind::BoundaryBounce)
            sum = ProjectileRuleMath::SaturatingAddPositive(sum, provider.Value);
        else if (provider.Kind == LinkedProjectileRuleKind::ManaGeneBounce)
            sum = ProjectileRuleMath::SaturatingAddPositive(
                sum, services_.DynamicGenes()->ResolveDynamicGeneProjectileStacks(provider.SourceObject.Get(),
                                                                                  tower));
    }
    return sum;
}

}  // namespace game
