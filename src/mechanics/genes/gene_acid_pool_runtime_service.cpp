/*
 * Lets the further acid pools of a hit appear one by one, SpawnInterval apart. Enqueue copies what
 * the pools need into a PendingPool, so that a series no longer depends on its bullet. Tick counts
 * the series down, spawns the pools that are due and drops the retired ones.
 */
#include "mechanics/genes/gene_acid_pool_runtime_service.h"

#include "combat/statuses/projectile_status_service.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/bullets/bullet_world.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/acid_pool_snapshot_lifetime.h"
#include "presentation/effects/area_sprite_variant_utility.h"

namespace game {

struct GeneAcidPoolRuntimeService::PendingPool {
    Ref<SceneObject> Template;
    std::vector<Ref<Sprite>> VariantSprites;
    BulletInfo Info;
    Ref<SceneObject> SourceObject;
    ProjectileHitRuleSpec Rule;
    Vector3 Position;
    float Scale = 1;
    float Interval = 0;
    float RemainingDelay = SpawnInterval;
    std::int32_t RemainingCount = 0;
    AcidPoolSnapshotLifetime Lifetime;

    void Advance(float deltaSeconds) {
        // The rest of the time is carried over, and a long frame spawns several pools. A new
        // series of five that gets 0.3 s goes from 0.12 to -0.18, spawns, to -0.06, spawns, and
        // waits at 0.06.
        for (RemainingDelay -= deltaSeconds; !Lifetime.IsRetired() && RemainingDelay <= 0;
             RemainingDelay += SpawnInterval) {
            if (--RemainingCount <= 0) Lifetime.RequestRelease();
            Spawn();
        }
    }

    void Spawn() {
        AreaBulletSpawn pool;
        // Who stands in the pool stays grounded from one bite to the next.
        Rule.ProjectileStatuses->AppendProjectileAcidEffects(pool.extraHitEffectSpecs, Rule.Source,
                                                             std::max(Interval + 0.05f, 0.2f), Rule.Stacks);
        pool.objectTemplate = Template.Get();
        // Points into the series itself, which sits on the heap and so keeps its address when the
        // lists grow.
        pool.info = &Info;
        pool.useProvidedBulletInfoDirectly = true;
        pool.sourceObject = SourceObject.Get();
        pool.sourceTower = Rule.SourceTower.Get();
        pool.position = Position;
        pool.scale = Scale;
        pool.lifeSpan = Rule.Duration;
        pool.tickInterval = Interval;
        pool.visualSprite = AreaSpriteVariantUtility::SelectRandomSprite(VariantSprites);
        pool.skipProjectileBuilding = true;
        pool.tracksToxicAcidPool = true;
        BulletRuntimeSpawnUtility::SpawnAreaBullet(pool);
    }
};

void GeneAcidPoolRuntimeService::Enqueue(BulletRuntime& bullet, BulletWorld& world,
                                         const ProjectileHitRuleSpec& rule, Vector3 position, float scale,
                                         float interval, std::int32_t remainingCount) {
    // Spawn uses ProjectileStatuses without a check, so a rule that lacks it must not get into the
    // queue.
    if (disposed_ || remainingCount <= 0 || !rule.ProjectileStatuses) return;
    const Ref<SceneObject> areaTemplate = Load<SceneObject>("Prefabs/Bullet/Bullet_ToxicPoisonArea");
    if (!areaTemplate) return;
    const BulletWorld::InfoSnapshot shot = world.RentBulletInfoSnapshot(bullet);
    PendingPool& series = *pendingPools_.emplace_back(std::make_shared<PendingPool>());
    series.Template = areaTemplate;
    series.VariantSprites = AreaSpriteVariantUtility::ResolveVariantSprites(areaTemplate.Get());
    // The damage comes from the rule; just the source is taken from the shot.
    series.Info.standPoint = UnitStandPoint::Gun;
    series.Info.damage = rule.Damage;
    series.Info.sourceID = shot->sourceID;
    series.Info.sourceObj = shot->sourceObj;
    series.SourceObject = bullet.Refs.SourceObject;
    series.Rule = rule;
    series.Position = position;
    series.Scale = scale;
    series.Interval = interval;
    series.RemainingCount = remainingCount;
}

void GeneAcidPoolRuntimeService::Tick(float deltaSeconds) {
    // A spawn may queue further pools, and must not tick them.
    if (!ticked_.empty()) return;
    // Newest first. The copy shares ownership, so a Clear in the middle of a spawn cannot destroy
    // the series that is running.
    ticked_.assign(pendingPools_.rbegin(), pendingPools_.rend());
    std::vector<std::exception_ptr> failures;
    for (const auto& series : ticked_) {
        if (!series->Lifetime.TryBeginUse()) continue;
        try {
            series->Advance(deltaSeconds);
        } catch (...) {
            failures.push_back(std::current_exception());
            // Given up, so that a broken series does not fail again in the next tick.
            series->Lifetime.RequestRelease();
        }
        series->Lifetime.EndUse();
    }
    // Must happen before the throw below: with entries left in ticked_, each later Tick would
    // return at once.
    ticked_.clear();
    std::erase_if(pendingPools_, [](const auto& series) { return series->Lifetime.IsRetired(); });
    if (!failures.empty())
        throw Error(ErrorKind::Aggregate, "动态因子毒酸池推进失败，其他快照已继续清理。", {},
                    std::move(failures));
}

void GeneAcidPoolRuntimeService::Clear() {
    for (const auto& series : std::exchange(pendingPools_, {})) series->Lifetime.RequestRelease();
}

void GeneAcidPoolRuntimeService::Dispose() {
    disposed_ = true;
    Clear();
}

}  // namespace game
