/*
 * Bullets carry these effects to bounce, to pull or execute enemies, to sow seeds along their way,
 * to react to bounces and to spawn a pool on a hit. Rent takes a pooled effect and writes its
 * parameters, while running values such as timers and counts are left to Reset, so a new field
 * must be covered by one of the two. After that the bullet drives the effect through its spawn,
 * tick, bounce and hit calls. The effects work by changing the bullet's own motion, damage,
 * penetration limit and effect list, so they see each other's changes. A frozen hit, for instance,
 * adds to the budget of a bounce effect that is already on the bullet.
 */
#include "field/bullets/bullet_runtime_effects.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/statuses/projectile_status_service.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "field/bullets/bullet_sources.h"
#include "field/bullets/enemy_projectile_bounce_rules.h"
#include "field/bullets/projectile_bounce_runtime_utility.h"
#include "field/enemies/enemy_boss.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/light_body.h"
#include "mechanics/weight/weight_manager.h"
#include "skills/bonds/skill_bond_combat_effects.h"
#include "skills/skill_utils.h"

namespace game {
namespace {

constexpr int kSmallPool = 32, kLargePool = 64;
// This is the time between two pulls. It also divides the strength where a pull is given as a
// force, so changing it alters both the rhythm and the force.
constexpr float kAttractInterval = 0.05f;
// At twice kAttractInterval, the duration handed over with one pull reaches past the moment when
// the next is due, unless ticks are long.
constexpr float kMinimumAttractDuration = 0.1f;
// What a step of distance or weight is at least, so that nothing divides by zero.
constexpr float kSmallestStep = 0.0001f;

// An enemy that isn't a boss always passes; a boss passes unless it is immune to this one effect.
bool CanBeExecuted(const EnemyBase& enemy) {
    const auto* boss = enemy.TryGet<EnemyBoss>();
    return !boss || !boss->IsImmuneToGameplayEffect("GE_ExecuteByChance");
}

}  // namespace

BulletEffectPools::BulletEffectPools() : boundsCache(std::make_shared<SessionScreenBoundsCache>()) {
    boundaryBounces.Initialize(kSmallPool);
    blackHoleCores.Initialize(kSmallPool);
    travelSeeds.Initialize(kSmallPool);
    bounceModifiers.Initialize(kLargePool);
    coinGroundPools.Initialize(kLargePool);
}

// Clearing boundsCache only gives up this share of it. Bounce effects that are still out hold
// their own until their Reset, and GeneBounceModifierRuntimeEffect reads the null as a sign to
// rent nothing more.
void BulletEffectPools::Shutdown() {
    boundaryBounces.Shutdown();
    blackHoleCores.Shutdown();
    travelSeeds.Shutdown();
    bounceModifiers.Shutdown();
    coinGroundPools.Shutdown();
    boundsCache = nullptr;
}

// Reset clears only the bounds cache, so the percent and the budget of the last user stay in place
// until they are overwritten here.
std::shared_ptr<ProjectileBoundaryBounceRuntimeEffect> ProjectileBoundaryBounceRuntimeEffect::Rent(
    BulletEffectPools& pools, float damageBonusPercent, std::int32_t bounceCount) {
    auto effect = pools.boundaryBounces.Rent();
    effect->boundsCache_ = pools.boundsCache;
    effect->damageBonusPercent_ = damageBonusPercent;
    effect->remainingBounces_ = std::max(0, bounceCount);
    return effect;
}

bool ProjectileBoundaryBounceRuntimeEffect::TryHandleBoundaryBounce(BulletRuntime& bullet) {
    // With no budget left or no edge met, nothing on the bullet has been changed and the call
    // answers false.
    const auto course =
        remainingBounces_ > 0 ? bounce::TryReflectAtViewEdge(bullet, boundsCache_.get()) : std::nullopt;
    if (!course) return false;
    // A bounce is free only if the tower has the laser tag and lasers bounce freely at that
    // moment. Even then the budget must be above zero for the bounce to happen.
    if (!SkillUtils::HasItemTag(bullet.Refs.SourceTower.Get(), EItemTag::Laser) || !bounce::IsFreeForLasers())
        --remainingBounces_;
    // Damage and course are settled first, so the bounce effects called last work on the bullet as
    // it leaves the edge.
    ApplyBounceDamage(bullet);
    bounce::Place(bullet, *course);
    ProjectileBounceRuntimeUtility::ApplyRuntimeBounceEffects(bullet);
    return true;
}

bool ProjectileBoundaryBounceRuntimeEffect::TryHandleExternalBounce(BulletRuntime& bullet,
                                                                    Vector2 hitPosition,
                                                                    Vector2 reflectedDirection) {
    if (!bounce::CanBounceOff(bullet, remainingBounces_, reflectedDirection)) return false;
    // Unlike at the view's edge, a laser pays for this bounce too.
    --remainingBounces_;
    ApplyBounceDamage(bullet);
    EnemyProjectileBounceRules::ApplyGenericRuntimeReflection(bullet, hitPosition, reflectedDirection);
    return true;
}

void ProjectileBoundaryBounceRuntimeEffect::ApplyBounceDamage(BulletRuntime& bullet) const {
    std::int32_t& damage = bullet.Combat.Damage;
    // A loss is rounded down but leaves at least 1: damage 10 at -25 percent gives 7.5 and so 7,
    // and at -100 percent or below it gives 1. Damage that is already below 1 doesn't come this
    // way, or it would be lifted to 1.
    if (damage >= 1 && damageBonusPercent_ < 0)
        damage = std::max(
            1, FloorToInt(std::max(0.0f, 1 + damageBonusPercent_ * 0.01f) * static_cast<float>(damage)));
    else
        bounce::RaiseDamage(bullet, damageBonusPercent_);
}

std::int32_t ProjectileBoundaryBounceRuntimeEffect::ConsumeBounceBudget(std::int32_t requestedCount) {
    return bounce::TakeFromBudget(remainingBounces_, requestedCount);
}

// A negative count adds nothing, so this can't shorten the budget.
void ProjectileBoundaryBounceRuntimeEffect::AddBounceBudget(std::int32_t count) {
    remainingBounces_ = DamageIntMath::Add(remainingBounces_, std::max(count, 0));
}

void BulletScreenEdgeBounceRuntimeEffect::OnTick(BulletRuntime& bullet, float, BulletWorld&) {
    // This effect holds no bounds cache, so it passes null. It looks for the edge in its tick
    // instead of through the boundary handler.
    const auto course = remainingBounces_ > 0 ? bounce::TryReflectAtViewEdge(bullet, nullptr) : std::nullopt;
    if (!course) return;
    // The tower's tag isn't asked for here, so free laser bounces apply to whatever bullet carries
    // this effect.
    if (!bounce::IsFreeForLasers()) --remainingBounces_;
    bounce::Place(bullet, *course);
    SkillBondCombatEffects::ApplyEndlessRefractionDamage(bullet);
}

bool BulletScreenEdgeBounceRuntimeEffect::TryHandleExternalBounce(BulletRuntime& bullet, Vector2 hitPosition,
                                                                  Vector2 reflectedDirection) {
    if (!bounce::CanBounceOff(bullet, remainingBounces_, reflectedDirection)) return false;
    --remainingBounces_;
    SkillBondCombatEffects::ApplyEndlessRefractionDamage(bullet);
    bounce::PlaceOffSurface(bullet, hitPosition, reflectedDirection);
    return true;
}

std::int32_t BulletScreenEdgeBounceRuntimeEffect::ConsumeBounceBudget(std::int32_t requestedCount) {
    return bounce::TakeFromBudget(remainingBounces_, requestedCount);
}

std::shared_ptr<BlackHoleCoreRuntimeEffect> BlackHoleCoreRuntimeEffect::Rent(BulletEffectPools& pools,
                                                                             const Settings& settings) {
    auto effect = pools.blackHoleCores.Rent();
    effect->settings_ = settings;
    return effect;
}

void BlackHoleCoreRuntimeEffect::OnSpawn(BulletRuntime& bullet, BulletWorld& world) {
    if (settings_.fallbackRotateSpeed > 0 && ApproximatelyZero(bullet.Motion.RotateSpeed))
        bullet.Motion.RotateSpeed = settings_.fallbackRotateSpeed;
    // This happens once, around the place of the spawn; enemies that the drifting area reaches
    // later are only pulled.
    if (settings_.executeOnSpawn && settings_.radius > 0) ExecuteEnemiesInRange(bullet, world);
}

void BlackHoleCoreRuntimeEffect::OnTick(BulletRuntime& bullet, float deltaTime, BulletWorld& world) {
    attractTimer_ -= deltaTime;
    // The timer starts at zero, so the first tick pulls at once. It is set anew and not added to,
    // so a tick of 0.2 brings one pull and not four.
    if (attractTimer_ <= 0) {
        attractTimer_ = kAttractInterval;
        if (settings_.radius > 0 && settings_.strength > 0)
            AttractEnemiesInRange(world, bullet.Motion.Position);
    }
    // The drift is a movement of its own beside Motion.Speed, and it is added to the travelled
    // distance as well. A pull in the same tick still used the position before this step.
    if (settings_.driftSpeed <= 0 || !bounce::IsUsable(bullet.Motion.Direction)) return;
    const float step = settings_.driftSpeed * deltaTime;
    bullet.Motion.Position += bullet.Motion.Direction.Normalized() * step;
    bullet.Motion.TraveledDistance += step;
}

void BlackHoleCoreRuntimeEffect::AttractEnemiesInRange(BulletWorld& world, Vector2 center) const {
    ForEachEnemyInCircle(world, center, settings_.radius, settings_.enemyLayerMask, [&](EnemyBase& enemy) {
        if (enemy.IsDead()) return;
        // The movement controller comes first, and the body is pushed only when there is none.
        // That force is the strength over the interval: strength 3 becomes 3 / 0.05 = 60.
        if (EnemyMovementController* movement = enemy.MovementController())
            movement->ApplyAttract(center, settings_.strength, kMinimumAttractDuration);
        else if (LightBody2D* body = enemy.Rb())
            body->AddForce((center - enemy.Transform().Position().XY()).Normalized() *
                           (settings_.strength / kAttractInterval));
    });
}

void BlackHoleCoreRuntimeEffect::ExecuteEnemiesInRange(BulletRuntime& bullet, BulletWorld& world) const {
    ForEachEnemyInCircle(
        world, bullet.Motion.Position, settings_.radius, settings_.enemyLayerMask, [&](EnemyBase& enemy) {
            // Whom it can't execute at all it strikes; the others must only be weak enough.
            const bool isOpen = CanBeExecuted(enemy);
            // With mostHealth 100, an enemy at 100 is executed and one at 150 is left alone, while
            // an immune boss at 5000 is still struck.
            const bool isTooStrong = settings_.mostHealth > 0 && enemy.Health() > settings_.mostHealth;
            if (enemy.IsDead() || (isOpen && isTooStrong)) return;
            // The damage stays unset here because only the strike below needs it. The bullet and
            // world pointers refer to live objects, so the record mustn't be kept beyond the call.
            DamageInfo execution{
                .CriHitDamage = 1,
                .damageType = bullet.Combat.DamageType,
                .dir = bullet.Motion.Direction,
                .sourceID = SourceIdOf(bullet, bullet.Refs.SourceTower.Get()),
                .sourceObj = bullet.SourceObjectOrTower(),
                .sourceTower = bullet.Refs.SourceTower,
                .targetObj = enemy.Object(),
                .hitPosition = enemy.Transform().Position(),
                .sourceKind = DamageSourceKind::Bullet,
                .sourceBulletIsGrounded = bullet.Template && bullet.Template->isGroundedBullet,
                .sourceBulletAtGround = bullet.Template && bullet.Template->atGround,
                .sourceBulletPenetrationUsed = bullet.Combat.PenetrationUsed,
                .sourceBulletPenetrationLimit = bullet.Combat.PenetrationLimit,
                .sourceBulletFinalHit = true,
                .sourceRuntimeBullet = &bullet,
                .sourceRuntimeWorld = &world};
            // The strike uses its own fixed damage, not the bullet's.
            if (!isOpen) {
                execution.damage = settings_.strikeDamage;
                return enemy.TakeCombatDamage(execution);
            }
            enemy.Executed(execution);
            // The kill is counted only if the execution has really left the enemy dead.
            if (enemy.IsDead()) ++bullet.Combat.KillCount;
        });
}

std::shared_ptr<DirectTowerTravelSeedRuntimeEffect> DirectTowerTravelSeedRuntimeEffect::Rent(
    BulletEffectPools& pools, float distancePerStep, std::int32_t seedsPerStep, std::int32_t maximumSeeds) {
    auto effect = pools.travelSeeds.Rent();
    // With a threshold of zero, the subtraction in OnTick would get nowhere, and its loop could
    // run on for as long as seeds fail to be placed.
    effect->threshold_ = std::max(kSmallestStep, distancePerStep);
    effect->seedCountPerStep_ = std::max(0, seedsPerStep);
    effect->maxSeedCount_ = std::max(0, maximumSeeds);
    return effect;
}

// The last position needs no reset, since OnSpawn sets it before the first tick measures from it.
void DirectTowerTravelSeedRuntimeEffect::Reset() {
    traveled_ = 0;
    placedSeedCount_ = 0;
}

// The seeds of one tick all fall where the bullet is now, however far it has come.
void DirectTowerTravelSeedRuntimeEffect::OnTick(BulletRuntime& bullet, float, BulletWorld&) {
    if (seedCountPerStep_ <= 0 || placedSeedCount_ >= maxSeedCount_) return;
    const Vector3 position = bullet.WorldPosition();
    // The exchange stores the new position and yields the old one, so this is the straight line
    // between two ticks, including any change of depth.
    traveled_ += Distance(std::exchange(lastPosition_, position), position);
    TowerBase* tower = bullet.Refs.SourceTower.Get();
    // The rest of the distance is carried over to the next tick. With a threshold of 2, 3 seeds a
    // step and a maximum of 5, a move of 5 places 3 seeds, then 2, and keeps a distance of 1. A
    // seed that can't be placed uses up its try but not the maximum.
    for (; traveled_ >= threshold_ && placedSeedCount_ < maxSeedCount_; traveled_ -= threshold_)
        for (std::int32_t left = std::min(seedCountPerStep_, maxSeedCount_ - placedSeedCount_); left > 0;
             --left)
            if (PlaceSeedFor(bullet, tower, SeedDamageOf(bullet, tower), position)) ++placedSeedCount_;
}

std::shared_ptr<GeneBounceModifierRuntimeEffect> GeneBounceModifierRuntimeEffect::Rent(
    BulletEffectPools& pools, const LinkedProjectileContribution& provider, TowerBase* sourceTower) {
    auto effect = pools.bounceModifiers.Rent();
    effect->provider_ = provider;
    effect->sourceTower_ = sourceTower;
    // The bullet may outlive the pools, so this plain pointer may be followed only after
    // poolsLife_ has been asked. That is why Reset can leave it as it is.
    effect->pools_ = &pools;
    effect->poolsLife_ = pools.GetLife();
    return effect;
}

void GeneBounceModifierRuntimeEffect::Reset() {
    provider_ = {};
    sourceTower_ = nullptr;
    poolsLife_ = {};
    progress_ = 0;
}

// Kinds without a branch here, such as BounceOnFrozenHit, ignore bounces.
void GeneBounceModifierRuntimeEffect::OnBounce(BulletRuntime& bullet) {
    if (provider_.Kind == LinkedProjectileRuleKind::BounceDamage) {
        // With a requirement of 3, two bounces only count and the third raises the damage and
        // starts over.
        if (++progress_ < provider_.Requirement) return;
        progress_ = 0;
        bounce::RaiseDamage(bullet, provider_.Magnitude);
    } else if (provider_.Kind == LinkedProjectileRuleKind::BounceDamageByWeight) {
        const float weight =
            WeightManager::GetWeight(sourceTower_ ? &sourceTower_->Object() : bullet.Refs.SourceObject.Get());
        // Duration serves here as the weight that makes one step, not as a time. With weight 25,
        // Duration 10, Magnitude 15 and AuxiliaryMagnitude 20, there are 2 whole steps, and their
        // 30 percent is cut to 20. The percent applies to the current damage, so it compounds from
        // bounce to bounce.
        const float steps = std::floor(std::max(weight, 0.0f) / std::max(provider_.Duration, kSmallestStep));
        const float percent = std::min(provider_.Magnitude * steps, provider_.AuxiliaryMagnitude);
        bullet.Combat.Damage = DamageIntMath::Add(
            bullet.Combat.Damage, DamageIntMath::Multiply(bullet.Combat.Damage, percent * 0.01f));
    } else if (provider_.Kind == LinkedProjectileRuleKind::BouncePoison && sourceTower_ &&
               sourceTower_->ProjectileStatuses()) {
        sourceTower_->ProjectileStatuses()->TryAppendRuntimeProjectilePoison(&bullet, sourceTower_.Get(),
                                                                             provider_.Value);
    }
}

std::int32_t GeneBounceModifierRuntimeEffect::RollGrantedBounces() const {
    // Requirement is the limit for this effect's whole time on the bullet, and progress_ is what
    // it has already granted. With 5 and 3, only 2 are left: a lucky roll worth 3 ends the rolling
    // and is cut to 2. With nothing left no roll is made, and OnHit stops at the result.
    const std::int32_t most = provider_.Requirement - progress_;
    std::int32_t granted = 0;
    for (std::int32_t roll = 0; roll < provider_.Count && granted < most; ++roll)
        if (Random::Shared().Chance(provider_.Magnitude)) granted = AddSaturating(granted, provider_.Value);
    return std::min(granted, most);
}

void GeneBounceModifierRuntimeEffect::OnHit(BulletRuntime& bullet, const BulletHitContext& hit,
                                            BulletWorld&) {
    if (provider_.Kind != LinkedProjectileRuleKind::BounceOnFrozenHit || !hit.TargetObject) return;
    const auto* enemy = hit.TargetObject->TryGetAbove<EnemyBase>();
    const std::int32_t granted = enemy && enemy->HasFrozenStatus() ? RollGrantedBounces() : 0;
    if (granted <= 0) return;
    progress_ += granted;
    // A shot that ended here would never come to the edge that throws it back.
    if (hit.IsFinalHit) ++bullet.Combat.PenetrationLimit;
    // A bounce effect that is already there takes the new bounces at its own damage percent.
    // Otherwise one is rented with 0 percent, so that granted bounces leave the damage alone, but
    // only while the pools are alive and not shut down.
    if (auto* bounces = bullet.Effects.FindFirst<ProjectileBoundaryBounceRuntimeEffect>())
        bounces->AddBounceBudget(granted);
    else if (poolsLife_.IsAlive() && pools_->boundsCache)
        bullet.Effects.Add(ProjectileBoundaryBounceRuntimeEffect::Rent(*pools_, 0, granted));
}

std::shared_ptr<CoinGroundPoolRuntimeEffect> CoinGroundPoolRuntimeEffect::Rent(
    BulletEffectPools& pools, const LinkedProjectileContribution& provider, TowerBase* tower,
    CoinGroundPoolSpawnHandler spawn) {
    auto effect = pools.coinGroundPools.Rent();
    effect->provider_ = provider;
    effect->tower_ = tower;
    effect->spawn_ = std::move(spawn);
    return effect;
}

// Letting go of the handler also frees whatever it has captured.
void CoinGroundPoolRuntimeEffect::Reset() {
    provider_ = {};
    tower_ = nullptr;
    spawn_ = nullptr;
}

void CoinGroundPoolRuntimeEffect::OnHit(BulletRuntime& bullet, const BulletHitContext& hit,
                                        BulletWorld& world) {
    // The handler is taken out before it is called, so a further hit, even one that arises during
    // the call, finds it empty and spawns no second pool. The local copy keeps it alive until the
    // call returns.
    if (const CoinGroundPoolSpawnHandler spawn = std::exchange(spawn_, nullptr))
        spawn(bullet, hit, world, provider_, tower_.Get());
}

}  // namespace game
