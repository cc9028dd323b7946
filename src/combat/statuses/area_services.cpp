/*
 * Leaves water and ice-lava areas where shots land, and lets a freeze travel through water. A
 * bullet carries a pooled effect, rented from a service with its values filled in, which spawns
 * one area when it hits. Water areas are also recorded as circles with an expiry time; when an
 * enemy standing in one freezes, the service gathers the circles joined to it and freezes the
 * other enemies there. Ice lava instead gets extra statuses for what it hits. The remaining code
 * recognises lava by its template names and reports where it spawned.
 */
#include <algorithm>
#include <cmath>

#include "combat/ability_system/definitions/projectile_effects.h"
#include "combat/statuses/area_parts.h"
#include "combat/statuses/freezing_service.h"
#include "combat/statuses/frozen_effect_service.h"
#include "combat/statuses/ice_lava_service.h"
#include "combat/statuses/lava_spawn_event_service.h"
#include "combat/statuses/projectile_status_service.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/statuses/status_session.h"
#include "combat/statuses/water_puddle_service.h"
#include "engine/base/random.h"
#include "engine/base/scratch_list.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/traits/enemy_trait_queries.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/light_collider.h"
#include "presentation/effects/area_sprite_variant_utility.h"
#include "run/waves/spawn_manager.h"
#include "skills/new_meta_skill_runtime.h"

namespace game {
namespace {

constexpr int kPreparedEffects = 16;
// Keeps the link factor above zero even for a box without size, because
// ResolveWaterScaleFromRadius divides by it.
constexpr float kLeastLinkRadiusFactor = 0.01f;
constexpr float kIceLavaSlowSeconds = 2;

// Flying enemies neither pass a freeze on nor take one.
bool TouchesWater(EnemyBase* enemy) {
    return enemy && !enemy->IsDead() && enemy->Object().IsActive() &&
           !EnemyTraitQueries::HasTrait(enemy, "GE_ET_Fly");
}

Vector2 PlaceOf(const EnemyBase& enemy) {
    const Vector3 position = enemy.Object().Transform().Position();
    return {position.x, position.y};
}

}  // namespace

Vector3 area_parts::PositionUnderTarget(const BulletRuntime& bullet, const BulletHitContext& hit) {
    const bool isOnField = hit.TargetObject && hit.TargetObject->IsActive();
    const Vector3 place = isOnField ? hit.TargetObject->Transform().Position() : hit.HitPosition;
    // The depth is the bullet's own in both cases; only x and y follow the target or the hit.
    return {place.x, place.y, bullet.Visual.WorldZ};
}

Sprite* area_parts::PickVariantSprite(SceneObject* areaTemplate) {
    return AreaSpriteVariantUtility::SelectRandomSprite(
        AreaSpriteVariantUtility::ResolveVariantSprites(areaTemplate));
}

// ---- water

class WaterPuddleOnFirstHitEffect final : public PooledBulletEffect {
public:
    // Sets all but the trigger flag, which Reset clears. The life token is what tells a later hit
    // whether the plain pointer may still be used.
    void Prepare(WaterPuddleService& puddles, float scale, float duration) {
        puddles_ = &puddles;
        puddlesLife_ = puddles.GetLife();
        scale_ = scale;
        duration_ = duration;
    }

    void OnHit(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world) override {
        // The flag is set last in the chain and before the spawn, so an effect without a usable
        // size or duration never marks itself as triggered, and a second hit stops here.
        if (!puddlesLife_.IsAlive() || scale_ <= 0 || duration_ <= 0 || std::exchange(triggered_, true))
            return;
        // Spawning may end this bullet, and so reset this effect.
        WaterPuddleService& puddles = *puddles_;
        SceneObject* water = puddles.GetWaterAreaPrefab();
        if (!water) return;
        const RuntimeAreaSpawn area{.objectTemplate = water,
                                    .position = area_parts::PositionUnderTarget(bullet, hit),
                                    .scale = scale_,
                                    .lifeSpan = duration_,
                                    .visualSprite = area_parts::PickVariantSprite(water),
                                    .damageEachTargetOnlyOnce = false};
        // Recorded only when the area really spawned, and read from the locals, as this effect's
        // own fields may have been reset by then.
        if (BulletRuntimeSpawnUtility::SpawnAreaBulletFromRuntime(&world, &bullet, area))
            puddles.Register({area.position.x, area.position.y}, puddles.ResolveWaterLinkRadius(area.scale),
                             area.lifeSpan);
    }

private:
    // The pointer may stay as it is: without a live token, OnHit returns before it reads it.
    void Reset() override {
        puddlesLife_ = {};
        triggered_ = false;
    }

    // A bullet may outlive the session.
    Life puddlesLife_;
    WaterPuddleService* puddles_ = nullptr;
    float scale_ = 0;
    float duration_ = 0;
    bool triggered_ = false;
};

WaterPuddleService::WaterPuddleService(const StatusSession& session, FreezingService& freezing)
    : session_(session),
      frozen_(freezing.EnemyFrozen.Subscribe(this, &WaterPuddleService::HandleEnemyFrozen)) {
    effectPool_.Initialize(kPreparedEffects);
}

WaterPuddleService::~WaterPuddleService() = default;

// Afterwards renting throws, while the other calls quietly answer null, zero or false. The loaded
// flag isn't reset, and GetWaterAreaPrefab doesn't load again once disposed.
void WaterPuddleService::Dispose() {
    disposed_ = true;
    effectPool_.Shutdown();
    frozen_.Disconnect();
    activePuddles_.clear();
    waterAreaPrefab_ = nullptr;
}

void WaterPuddleService::Tick() {
    if (activePuddles_.empty()) return;
    const double now = session_.Time();
    // A puddle ends at its expiry time, not after it: one recorded at 10 for 3 seconds is gone at
    // 13.
    std::erase_if(activePuddles_, [now](const PuddleState& puddle) { return now >= puddle.ExpirationTime; });
}

std::shared_ptr<PooledBulletEffect> WaterPuddleService::RentFirstHitEffect(float scale, float duration) {
    if (disposed_) ThrowDisposed("WaterPuddleService");
    const auto effect = effectPool_.Rent();
    effect->Prepare(*this, scale, duration);
    return effect;
}

// Loads at most once. A failed load is remembered too, so the warning appears once and later calls
// return null without another try.
SceneObject* WaterPuddleService::GetWaterAreaPrefab() {
    if (disposed_ || std::exchange(waterAreaPrefabLoaded_, true)) return waterAreaPrefab_.Get();
    waterAreaPrefab_ = Load<SceneObject>("Prefabs/Bullet/Bullet_WaterArea");
    if (!waterAreaPrefab_)
        GameLog::LogWarning("未能正确加载水渍区域预制体！");
    else if (const auto* box = waterAreaPrefab_->TryGet<LightBoxCollider2D>())
        waterLinkRadiusFactor_ =
            std::max(kLeastLinkRadiusFactor, 0.5f * std::max(box->Size().x, box->Size().y));
    return waterAreaPrefab_.Get();
}

// The prefab is asked for only because loading it sets the factor. With a factor of 1.5, a scale
// of 2 gives a radius of 3; a negative scale counts as zero.
float WaterPuddleService::ResolveWaterLinkRadius(float scale) {
    GetWaterAreaPrefab();
    return disposed_ ? 0 : std::max(scale, 0.0f) * waterLinkRadiusFactor_;
}

// The inverse of ResolveWaterLinkRadius: with a factor of 1.5, a radius of 3 gives back a scale of
// 2.
float WaterPuddleService::ResolveWaterScaleFromRadius(float radius) {
    GetWaterAreaPrefab();
    return disposed_ ? 0 : std::max(radius, 0.0f) / waterLinkRadiusFactor_;
}

bool WaterPuddleService::SpawnWaterPuddle(Vector3 position, float scale, float duration,
                                          BulletInfo* bulletInfo, SceneObject* sourceObject,
                                          TowerBase* sourceTower) {
    // A size or duration that isn't positive, NaN included, ends here without loading the prefab.
    SceneObject* water = scale > 0 && duration > 0 ? GetWaterAreaPrefab() : nullptr;
    if (!water) return false;
    const AreaBulletSpawn area{.objectTemplate = water,
                               .info = bulletInfo,
                               .sourceObject = sourceObject,
                               .sourceTower = sourceTower,
                               .position = position,
                               .scale = scale,
                               .lifeSpan = duration,
                               .visualSprite = area_parts::PickVariantSprite(water)};
    if (!BulletRuntimeSpawnUtility::SpawnAreaBullet(area)) return false;
    // Comes after the spawn has succeeded, so that a freeze doesn't travel through water that
    // isn't on the field.
    Register({position.x, position.y}, ResolveWaterLinkRadius(scale), duration);
    return true;
}

void WaterPuddleService::Register(Vector2 position, float radius, float duration) {
    if (!disposed_ && radius > 0 && duration > 0)
        activePuddles_.push_back({position, radius, session_.Time() + static_cast<double>(duration)});
}

// Drops expired puddles first, so the answer is right even when the service hasn't been ticked
// since they ended.
bool WaterPuddleService::ContainsPoint(Vector2 position) {
    Tick();
    return std::ranges::any_of(activePuddles_,
                               [&](const PuddleState& puddle) { return puddle.Contains(position); });
}

void WaterPuddleService::CollectConnectedPuddles(Vector2 sourcePosition,
                                                 std::vector<PuddleState>& puddles) const {
    // The connected ones gather at the front.
    puddles = activePuddles_;
    // With no puddle under the source, the front part is empty, the loop below doesn't run and the
    // result is empty.
    auto rest = std::partition(puddles.begin(), puddles.end(),
                               [&](const PuddleState& puddle) { return puddle.Contains(sourcePosition); });
    // Walks the front part while it grows, so links are followed through any number of puddles.
    // Take radius 2 at x = 0, 3 and 6.5, with only the first under the source. The first reaches
    // the second, as 9 ≤ 16, but not the third, as 42.25 > 16; the second then reaches the third
    // with 12.25. Only puddles behind the front part are moved, so the ones already walked stay in
    // place.
    for (auto known = puddles.begin(); known != rest; ++known)
        rest = std::partition(rest, puddles.end(), [&](const PuddleState& other) {
            const float reach = known->Radius + other.Radius;
            return (known->Position - other.Position).SquaredLength() <= reach * reach;
        });
    puddles.erase(rest, puddles.end());
}

// One enemy spreads one length of freeze once a frame. Under greater cold venom a spread freeze brings
// poison, and every sixth stack a freeze that spreads in its turn: in a crowd that would never end.
bool WaterPuddleService::TryBeginSpread(const EnemyBase& enemy, float duration) {
    const std::int32_t frame = enemy.Clock().Frame();
    if (std::exchange(spreadFrame_, frame) != frame) spreads_.clear();
    // The key is the entity together with the exact duration, so the same enemy can still spread a
    // freeze of another length in this frame.
    const Spread spread{enemy.CombatEntity(), duration};
    if (std::ranges::find(spreads_, spread) != spreads_.end()) return false;
    spreads_.push_back(spread);
    return true;
}

// Freezes handed out below carry the propagation flag, and a call that reports such an origin
// returns at once. The connected water is therefore worked out once from the first enemy, not
// passed on from one enemy to the next.
void WaterPuddleService::HandleEnemyFrozen(EnemyBase* sourceEnemy, bool fromWaterPuddlePropagation) {
    if (fromWaterPuddlePropagation || !TouchesWater(sourceEnemy) || !ContainsPoint(PlaceOf(*sourceEnemy)))
        return;
    FrozenEffectService& frozen = *session_.services.FrozenEffects();
    const SpawnManager* spawner = SpawnManager::TryGetExisting();
    FrozenStatusSnapshot freeze;
    // Written as a negation so that NaN is refused too; an infinite duration passes.
    if (!spawner || !frozen.TryGetSnapshot(sourceEnemy, freeze) || !(freeze.RemainingDuration > 0)) return;
    // Asked last among the checks because it records the spread: a freeze refused earlier must not
    // use up the enemy's turn for this frame.
    if (!TryBeginSpread(*sourceEnemy, freeze.RemainingDuration)) return;

    ScratchList<PuddleState> water;
    CollectConnectedPuddles(PlaceOf(*sourceEnemy), *water);
    // A copy, since applying a freeze can set off effects that change the spawner's own list
    // during the loop.
    ScratchList<Ref<EnemyBase>> enemies;
    *enemies = spawner->EnemyList();
    // A freeze without a source object is credited to the enemy it spreads from.
    SceneObject* source = freeze.SourceObject ? freeze.SourceObject.Get() : &sourceEnemy->Object();
    // A freeze without end is asked for by a negative duration.
    const float duration = std::isinf(freeze.RemainingDuration) ? -1 : freeze.RemainingDuration;
    for (const Ref<EnemyBase>& enemy : enemies) {
        // Applying a freeze can also lead to this service being disposed, so this is checked again
        // for each enemy.
        if (disposed_) return;
        if (enemy.Get() == sourceEnemy || !TouchesWater(enemy.Get())) continue;
        const Vector2 place = PlaceOf(*enemy);
        bool applied = false;
        // Standing in any one of the joined puddles is enough. The others receive the time that is
        // left: a freeze with 1.5 seconds to go spreads 1.5 seconds.
        if (std::ranges::any_of(*water, [&](const PuddleState& puddle) { return puddle.Contains(place); }))
            frozen.TryApply(enemy.Get(), nullptr, source, duration, freeze.MassFactor, false, applied,
                            GameplayEffectSpecFlags::FromWaterPuddlePropagation);
    }
}

// ---- lava

class IceLavaOnFirstHitEffect final : public PooledBulletEffect {
public:
    struct Area {
        float scale = 0;
        float tickInterval = 0;
        std::int32_t damage = 0;
        float duration = 0;
    };

    void Prepare(IceLavaService& service, const Area& area) {
        service_ = &service;
        serviceLife_ = service.GetLife();
        area_ = area;
    }

    void OnHit(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world) override {
        // The life token is tested before the service is touched, because the pointer may outlast
        // the service. IsDisposed covers a service that still exists but has been shut down.
        if (triggered_ || !serviceLife_.IsAlive() || service_->IsDisposed()) return;
        if (area_.scale <= 0 || area_.tickInterval <= 0 || area_.damage < 1 || area_.duration <= 0) return;
        SceneObject* lava = Load<SceneObject>("Prefabs/Bullet/Bullet_IceLavaArea").Get();
        if (!lava) return;
        // Set only after the template has loaded, so a failed load leaves the effect ready for the
        // bullet's next hit.
        triggered_ = true;

        RuntimeAreaSpawn spawn{.objectTemplate = lava,
                               .position = area_parts::PositionUnderTarget(bullet, hit),
                               .scale = NewMetaSkillRuntime::ModifyLavaScale(area_.scale),
                               .lifeSpan = NewMetaSkillRuntime::ModifyLavaDuration(area_.duration),
                               .tickInterval = area_.tickInterval,
                               .damage = area_.damage,
                               .damageType = DamageType::Fire,
                               .visualSprite = area_parts::PickVariantSprite(lava)};
        // Gets the duration as already modified above, so the growth is worked out from the time
        // that the area really lasts.
        NewMetaSkillRuntime::TryGetLavaScaleGrowth(spawn.lifeSpan, spawn.scaleGrowthDuration,
                                                   spawn.scaleGrowthMaxMultiplier);
        service_->AppendStatuses(spawn.extraHitEffectSpecs, bullet.Refs.SourceTower.Get(),
                                 bullet.SourceObjectOrTower());
        // A shot that outlives its gun leaves nothing behind. That is no failure.
        if (!BulletRuntimeSpawnUtility::SpawnAreaBulletFromRuntime(&world, &bullet, spawn) &&
            bullet.SourceObjectOrTower())
            GameLog::WarnOnce("[Combat] 永冻之火未能生成冰熔岩区域。");
    }

private:
    void Reset() override {
        serviceLife_ = {};
        triggered_ = false;
    }

    // A bullet may outlive the session.
    Life serviceLife_;
    IceLavaService* service_ = nullptr;
    Area area_;
    bool triggered_ = false;
};

IceLavaService::IceLavaService(ProjectileStatusService& projectileStatuses)
    : projectileStatuses_(projectileStatuses) {
    pool_.Initialize(kPreparedEffects);
}

IceLavaService::~IceLavaService() = default;

// A shot in flight may still carry one of the effects; its hit then stops at the IsDisposed check.
void IceLavaService::Dispose() {
    disposed_ = true;
    pool_.Shutdown();
}

std::shared_ptr<PooledBulletEffect> IceLavaService::RentFirstHitEffect(float scale, float interval,
                                                                       std::int32_t damage, float duration) {
    if (disposed_) ThrowDisposed("IceLavaService");
    const auto effect = pool_.Rent();
    effect->Prepare(*this,
                    {.scale = scale, .tickInterval = interval, .damage = damage, .duration = duration});
    return effect;
}

// Each status is tried on its own and the results are ignored, so one that isn't appended doesn't
// hold back the others. The slow has its own length, while the two damage statuses share the
// service's default duration and percentage.
void IceLavaService::AppendStatuses(ProjectileEffectSpecs& specs, TowerBase* tower, SceneObject* source) {
    if (disposed_) return;
    constexpr float kSeconds = StatusRuntimeService::DefaultAreaElementalDamageTakenDuration;
    constexpr float kPercent = StatusRuntimeService::DefaultAreaElementalDamageTakenBonusPercent;
    projectileStatuses_.TryAppendProjectileFireDamageTaken(specs, tower, source, kSeconds, kPercent);
    projectileStatuses_.TryAppendProjectileIceDamageTaken(specs, tower, source, kSeconds, kPercent);
    projectileStatuses_.TryAppendProjectileSlowDown(specs, tower, source, 1, kIceLavaSlowSeconds);
}

void LavaSpawnEventService::Dispose() {
    disposed_ = true;
    Spawned.Clear();
}

void LavaSpawnEventService::NotifyIfLavaAreaSpawned(const SceneObject* objectTemplate,
                                                    const BulletTemplateAsset* bulletTemplate,
                                                    SceneObject* sourceObject, TowerBase* sourceTower,
                                                    Vector3 position) {
    // Either template is enough to mark an area as lava. Listeners are told only of lava, and of
    // nothing once the service is disposed.
    if (!disposed_ && LavaAreaIdentityUtility::IsLavaArea(objectTemplate, bulletTemplate))
        Spawned.Raise({sourceObject, sourceTower, position});
}

// Goes by exact names, so renaming one of these assets stops its areas from being reported until
// the name is changed here too. Null templates count as not lava.
bool LavaAreaIdentityUtility::IsLavaArea(const SceneObject* objectTemplate,
                                         const BulletTemplateAsset* bulletTemplate) {
    const bool isLavaObject = objectTemplate && (objectTemplate->Name() == "Bullet_LavaArea" ||
                                                 objectTemplate->Name() == "Bullet_IceLavaArea");
    return isLavaObject || IsLavaTemplate(bulletTemplate);
}

bool LavaAreaIdentityUtility::IsLavaTemplate(const BulletTemplateAsset* bulletTemplate) {
    return bulletTemplate && (bulletTemplate->AssetName() == "Bullet_LavaArea_RuntimeTemplate" ||
                              bulletTemplate->AssetName() == "Bullet_IceLavaArea_RuntimeTemplate");
}

float LavaAreaVisualUtility::SampleScatterScaleFactor() {
    // Drawn anew on each call, so a caller that needs one factor for several parts of an area must
    // keep the result.
    return Random::Shared().Range(MinScatterScaleFactor, MaxScatterScaleFactor);
}

}  // namespace game
