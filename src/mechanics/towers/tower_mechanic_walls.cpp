/*
 * Runs what walls do: areas set off by hits, healing in a fight, armor gained from freezes, lava
 * or wounds, coins from armor, and the splitting of bullets. Activation subscribes to the events
 * and loads the area's template, so it has to come before any reaction. A hit then arrives in
 * OnTowerHurt, which picks the reaction by kind; the area walls fill a BulletInfo and an
 * AreaBulletSpawn and pass them to the spawn utility. The poison, ice and lava reactions share one
 * time stamp for their cooldown. The two tags change radius, duration, stacks, damage or chance,
 * depending on the wall.
 */
#include <algorithm>

#include "combat/statuses/combat_runtime_utility.h"
#include "combat/statuses/freezing_service.h"
#include "combat/statuses/frozen_effect_service.h"
#include "combat/statuses/lava_spawn_event_service.h"
#include "combat/statuses/projectile_status_service.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/statuses/status_session.h"
#include "combat/statuses/wound_runtime_service.h"
#include "economy/coin_manager.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/random.h"
#include "engine/base/scope_exit.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_collision_relays.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/explosion.h"
#include "field/enemies/enemy_base.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/towers/tower_mechanic_runtime_binding.h"
#include "player/weapon_skill_artificial_heart.h"
#include "presentation/effects/area_sprite_variant_utility.h"
#include "skills/new_meta_skill_runtime.h"

namespace game {
namespace {

using namespace mechanic_math;
using Binding = TowerMechanicRuntimeBinding;

// In the order of WallMechanicKind.
constexpr std::string_view kWallAreaPaths[] = {
    "Prefabs/Bullet/Bullet_WoundExplosion", "Prefabs/Bullet/Bullet_PoisonFog",
    "Prefabs/Bullet/Bullet_SlowdownFog", "Prefabs/Bullet/Bullet_LavaArea"};

// Lower limit for the time between heals, since the tag shortens the interval and could otherwise
// bring it to 0 or below.
constexpr float kShortestHealInterval = 0.1f;
constexpr float kFreezeMassFactor = 2;
constexpr float kMultiLavaScatterMinRadius = 0.5f;
constexpr float kMultiLavaScatterRadiusPerScale = 0.75f;
constexpr float kMultiLavaScatterBaseRadiusRatio = 0.82f;
constexpr float kMultiLavaScatterAngleJitterDegrees = 18;
constexpr float kMultiLavaScatterRadiusJitterRatio = 0.14f;

// Which setting has to be positive depends on the kind: the duration for ice, the number of pools
// for lava, the stacks for the others. The tags aren't counted, so a tag alone can't give a
// reaction to a wall configured without one.
bool HasWallHurtReaction(const WallMechanicConfiguration& wall) {
    if (wall.areaRadius <= 0) return false;
    if (wall.kind == WallMechanicKind::Ice) return wall.frozenDuration > 0;
    return (wall.kind == WallMechanicKind::Lava ? wall.areaCount : wall.areaStack) > 0;
}

}  // namespace

// The conditions are independent of each other: a wall without a reaction to hits can still gain
// armor from freezes or lava, or heal.
void Binding::ActivateWallMechanic() {
    const WallMechanicConfiguration& wall = Config.wallMechanic;
    if (HasWallHurtReaction(wall)) {
        // The kind is the index into kWallAreaPaths, so a new kind needs its path at the same
        // position.
        state_.bulletTemplates = {Load<SceneObject>(kWallAreaPaths[static_cast<std::size_t>(wall.kind)])};
        state_.lavaVariantSprites = AreaSpriteVariantUtility::ResolveVariantSprites(BulletTemplate());
        Listen(Tower->OnCombatDamageResolving, &Binding::OnTowerHurt);
    }
    if (wall.kind == WallMechanicKind::Ice && wall.armorOnNearbyFreeze > 0)
        Listen(Services().Freezing()->EnemyFrozenBySource, &Binding::OnEnemyFrozenBySource);
    // Here lava from any source counts, not only the wall's own. The handler holds a plain
    // pointer, so the subscription must end with the binding; shared_from_this keeps the binding
    // alive during the call.
    if (wall.kind == WallMechanicKind::Lava && wall.tracksAllLavaSpawns)
        subscriptions_.Add(Services().LavaSpawns()->Spawned.Subscribe(
            [this](const LavaSpawnEventContext&) { shared_from_this()->RegisterOwnedLavaSpawned(); }));
    if (wall.kind == WallMechanicKind::Blood) {
        // Read from the current state, because a wall may be activated in the middle of a fight.
        state_.combatActive = GameplayRuntimeUtility::IsCombat();
        if (wall.overflowThreshold > 0) Listen(Tower->OnOverheal, &Binding::OnOverheal);
    }
}

// Only a blood wall in a fight has anything to do each frame.
void Binding::Tick(float deltaSeconds) {
    if (!state_.combatActive || !IsWorking() || !Tower->gridUnit) return;
    if (Tower->IsBasement() && !WeaponSkill_ArtificialHeart::CanTreatBasement()) return;
    const WallMechanicConfiguration& wall = Config.wallMechanic;
    state_.wallHealTimer += deltaSeconds;
    // An interval of 2 with a tag of 0.5 heals every 1.5 seconds; an interval of 1 with a tag of 3
    // stops at 0.1. The timer restarts from 0, so a long frame gives one heal and the time left
    // over is dropped.
    if (state_.wallHealTimer < std::max(kShortestHealInterval, wall.healInterval - tagMagnitude_)) return;
    state_.wallHealTimer = 0;

    const auto self = shared_from_this();
    // Without an overflow threshold, a wall at full health heals its neighbours instead. With one
    // it goes on healing itself even when full, because the surplus is what OnOverheal waits for.
    if (wall.overflowThreshold <= 0 && Tower->Hp() >= Tower->MaxHp()) return HealNeighbors(wall.neighborHeal);
    // The flag is up only during RecoverHp, so that handlers called from it can tell this heal
    // from others. It is cleared even on an exception, and self outlives that step because it was
    // declared earlier.
    state_.processingPeriodicSelfHeal = true;
    const ScopeExit done([this] { state_.processingPeriodicSelfHeal = false; });
    Tower->RecoverHp(wall.selfHeal);
}

// The wall gets one armor for each wound stack on the dead enemy, so the stacks must still be
// there when this runs.
void Binding::HandleAnyEnemyDead(EnemyBase* enemy) {
    if (!Config.wallMechanic.gainArmorOnWoundedEnemyDeath || !IsWorking()) return;
    if (const std::int32_t wounds = Services().Wounds()->GetWoundStack(enemy); wounds > 0)
        Tower->AddArmor(wounds);
}

// The order matters: the golden wall and the blood wall answer before the cooldown is looked at,
// so each hit can set them off. Lava is what remains after the other kinds.
void Binding::OnTowerHurt(const DamageInfo& hit) {
    if (!IsWorking()) return;
    if (Is(Kind::GoldenWall)) return TryDropGoldenWallCoin();
    if (IsWall(WallMechanicKind::Blood)) return TriggerWoundArea();
    if (IsWallCoolingDown()) return;
    if (IsWall(WallMechanicKind::Poison)) return TriggerPoisonArea();
    if (IsWall(WallMechanicKind::Ice)) return TriggerFrozenArea();
    TriggerLavaAreas(hit);
}

// With a cooldown of 3 and a trigger at 10, a hit at 12.9 is ignored and one at 13 counts.
bool Binding::IsWallCoolingDown() const {
    return session_.Time() - state_.wallLastTriggerTime < static_cast<double>(Config.wallMechanic.cooldown);
}

// Wound and poison areas pass a damage of 0, as their work is done by the effects attached to the
// area.
BulletInfo Binding::PrepareWallBulletInfo(std::int32_t damage, DamageType damageType) const {
    return {.standPoint = UnitStandPoint::Gun,
            .damage = damage,
            .sourceID = Tower->ContentId(),
            .sourceObj = OwnerObject,
            .CriHitDamage = 1,
            .damageType = damageType,
            .PenetrationNum = -1};
}

// The result points to the caller's info, which must therefore live until the area has been
// spawned. The callers keep it in a local variable for that.
AreaBulletSpawn Binding::PrepareWallArea(BulletInfo& info, float scale) const {
    return {.objectTemplate = BulletTemplate(),
            .info = &info,
            .sourceObject = OwnerObject.Get(),
            .sourceTower = Tower.Get(),
            .position = Tower->Transform().Position(),
            .scale = scale,
            .useProvidedBulletInfoDirectly = true};
}

// The first tag widens the area and the second adds stacks: 2 stacks and a tag of 3 give 5.
void Binding::TriggerWoundArea() {
    const float baseRadius = Config.wallMechanic.areaRadius + tagMagnitude_;
    const std::int32_t stacks = SaturatingAddPositive(Config.wallMechanic.areaStack, RoundedSecondaryTag());
    BulletInfo info = PrepareWallBulletInfo(0, DamageType::Normal);
    AreaBulletSpawn area =
        PrepareWallArea(info, Explosion::ResolveFinalRadius(Tower.Get(), &info, baseRadius));
    Services().ProjectileStatuses()->TryAppendProjectileWound(area.extraHitEffectSpecs, Tower.Get(),
                                                              OwnerObject.Get(), stacks);
    // Wounds are applied directly only if no area was spawned, so they are neither lost nor given
    // twice. area.scale holds the resolved radius, and both ways reach equally far.
    if (!BulletRuntimeSpawnUtility::SpawnAreaBullet(area)) ApplyWoundAreaDirect(area.scale, stacks);
}

void Binding::ApplyWoundAreaDirect(float radius, std::int32_t stacks) const {
    if (!Tower) return;
    bool applied = false;
    for (const Ref<EnemyBase>& enemy :
         CombatRuntimeUtility::FindEnemiesInRadius(Tower->Transform().Position(), radius))
        Services().Wounds()->TryApplyWound(enemy.Get(), Tower.Get(), OwnerObject.Get(), stacks, applied);
}

void Binding::TriggerPoisonArea() {
    const WallMechanicConfiguration& wall = Config.wallMechanic;
    // The second tag makes a settling wall need less armor for a stack, and gives any other one more stacks.
    std::int32_t armorStep = wall.armorPerExtraStack, stacks = wall.areaStack;
    if (!wall.settlePoisonOnApply)
        stacks = SaturatingAddPositive(stacks, RoundedSecondaryTag());
    else if (armorStep > 0)
        armorStep = std::max(1, armorStep - RoundedSecondaryTag());
    // With 40 armor, a settling wall's step of 10 lowered by a tag of 2 to 8 counts 5 steps
    // instead of 4. The step isn't lowered below 1, and a step of 0 is left alone rather than
    // switched on by the tag.
    stacks = SaturatingAddPositive(stacks, PerStep(Armor(), armorStep, wall.extraStackPerArmor));

    BulletInfo info = PrepareWallBulletInfo(0, DamageType::Normal);
    AreaBulletSpawn area = PrepareWallArea(info, wall.areaRadius + tagMagnitude_);
    ProjectileStatusService& statuses = *Services().ProjectileStatuses();
    if (wall.settlePoisonOnApply)
        statuses.TryAppendProjectilePoisonSettlement(area.extraHitEffectSpecs, Tower.Get(), OwnerObject.Get(),
                                                     stacks, wall.settledPoisonStackPerArmor,
                                                     wall.armorPerSettledPoisonStack);
    else
        statuses.TryAppendProjectilePoison(area.extraHitEffectSpecs, Tower.Get(), OwnerObject.Get(), stacks);
    // The cooldown starts only when the area was spawned; after a failure the next hit may try
    // again.
    if (BulletRuntimeSpawnUtility::SpawnAreaBullet(area)) state_.wallLastTriggerTime = session_.Time();
}

void Binding::TriggerFrozenArea() {
    const WallMechanicConfiguration& wall = Config.wallMechanic;
    // Any positive second tag doubles the damage, whatever its size: 20 armor at 1.5 gives 30, or
    // 60 with the tag. Its size counts only for the duration below.
    const double damage =
        static_cast<double>(wall.iceDamagePerArmor) * Armor() * (secondaryTagMagnitude_ > 0 ? 2 : 1);
    const float duration = wall.frozenDuration + secondaryTagMagnitude_;
    BulletInfo info = PrepareWallBulletInfo(DamageIntMath::RoundToDamageInt(damage), DamageType::Ice);
    const AreaBulletSpawn area = PrepareWallArea(info, wall.areaRadius + tagMagnitude_);
    if (BulletRuntimeSpawnUtility::SpawnAreaBullet(area))
        state_.wallLastTriggerTime = session_.Time();
    else
        GameLog::LogWarning("正式战斗 冰墙范围表现未能执行。");
    // The area carries the damage but no freeze. Freezing is done here in either case, so it works
    // even when the spawn has failed.
    ApplyFrozenAreaDirect(area.scale, duration);
}

void Binding::ApplyFrozenAreaDirect(float radius, float duration) const {
    // Spawning the area has run other code in the meantime, so the tower is checked again.
    if (!Tower) return;
    bool applied = false;
    for (const Ref<EnemyBase>& enemy :
         CombatRuntimeUtility::FindEnemiesInRadius(Tower->Transform().Position(), radius))
        Services().FrozenEffects()->TryApply(enemy.Get(), Tower.Get(), OwnerObject.Get(), duration,
                                             kFreezeMassFactor, false, applied);
}

void Binding::TriggerLavaAreas(const DamageInfo& hit) {
    // Stamped before the pools are made, so that a hit arriving meanwhile already meets the
    // cooldown. This also means that a failed spawn uses it up.
    state_.wallLastTriggerTime = session_.Time();
    const std::size_t batchStart = Random::Shared().Below(state_.lavaVariantSprites.size());
    const Vector3 center = ResolveLavaSpawnCenter(hit);
    // A spawn can lead to the end of the wall, so IsAlive is asked again before each pool.
    for (std::int32_t i = 0; i < Config.wallMechanic.areaCount && IsAlive(); ++i)
        SpawnLavaArea(ResolveLavaSpawnPosition(center, i), SelectLavaVariantSprite(i, batchStart));
}

// The pools of one hit take the variants in turn, so that no two neighbours look alike.
Sprite* Binding::SelectLavaVariantSprite(std::int32_t spawnIndex, std::size_t batchStart) const {
    const std::vector<Ref<Sprite>>& sprites = state_.lavaVariantSprites;
    if (sprites.empty()) return nullptr;
    // With 3 sprites and a start of 2, the pools get sprites 2, 0, 1 and then 2 again.
    return sprites[(batchStart + static_cast<std::size_t>(spawnIndex)) % sprites.size()].Get();
}

void Binding::SpawnLavaArea(Vector3 position, Sprite* sprite) {
    const WallMechanicConfiguration& wall = Config.wallMechanic;
    // Armor adds to the base before the tag multiplies: 10 plus 5 from armor with a tag of 0.5 is
    // 15 * 1.5 = 22.5, which rounds to the even 22.
    const double baseDamage = SaturatingAddPositive(
        wall.areaDamage, PerStep(Armor(), wall.armorUnitForDamage, wall.damagePerArmorUnit));
    const double damage = RoundHalfToEven(baseDamage * static_cast<double>(secondaryTagMagnitude_ + 1));
    BulletInfo info = PrepareWallBulletInfo(DamageIntMath::TruncateToDamageInt(damage), DamageType::Fire);

    // The random factor is drawn for each pool, so pools of one hit can differ in size.
    AreaBulletSpawn area = PrepareWallArea(info, NewMetaSkillRuntime::ModifyLavaScale(wall.areaRadius) *
                                                     LavaAreaVisualUtility::SampleScatterScaleFactor());
    area.position = position;
    // The tag adds to the duration. A negative sum becomes 0 before the skill changes it.
    area.lifeSpan = NewMetaSkillRuntime::ModifyLavaDuration(std::max(0.f, wall.areaDuration + tagMagnitude_));
    area.tickInterval = wall.tickInterval;
    // The pool may hurt the same enemy again, at the pace of tickInterval.
    area.damageEachTargetOnlyOnce = false;
    area.visualSprite = sprite;
    // Needs the final life span, so it has to follow the line that sets it.
    NewMetaSkillRuntime::TryGetLavaScaleGrowth(area.lifeSpan, area.scaleGrowthDuration,
                                               area.scaleGrowthMaxMultiplier);
    Services().ProjectileStatuses()->TryAppendProjectileFireDamageTaken(
        area.extraHitEffectSpecs, Tower.Get(), OwnerObject.Get(),
        StatusRuntimeService::DefaultAreaElementalDamageTakenDuration,
        StatusRuntimeService::DefaultAreaElementalDamageTakenBonusPercent);
    // A wall that tracks all lava counts pools through its subscription to Spawned. Only the
    // others count their own here, or a pool could count twice.
    if (!BulletRuntimeSpawnUtility::SpawnAreaBullet(area))
        GameLog::LogWarning("正式战斗 熔岩墙范围区域未能执行。");
    else if (!wall.tracksAllLavaSpawns)
        RegisterOwnedLavaSpawned();
}

// An enemy's attack puts the lava at the attacker, even if the hit has a position. Otherwise the
// position is used, with one near zero taken as not set; then comes the source of the hit, and
// last the wall itself.
Vector3 Binding::ResolveLavaSpawnCenter(const DamageInfo& hit) const {
    const bool isAttacked = hit.sourceKind == DamageSourceKind::EnemyAttack && hit.sourceObj;
    if (!isAttacked && !IsNearZero(hit.hitPosition)) return hit.hitPosition;
    return (hit.sourceObj ? hit.sourceObj : OwnerObject)->Transform().Position();
}

// Several pools lie in a slightly uneven ring.
Vector3 Binding::ResolveLavaSpawnPosition(Vector3 center, std::int32_t spawnIndex) const {
    const WallMechanicConfiguration& wall = Config.wallMechanic;
    if (wall.areaCount < 2) return center;
    Random& random = Random::Shared();
    // For an area radius of 2, farthest is 1.5 and usual is 1.23, which the jitter spreads from
    // about 1.06 to 1.40. For a radius of 0.5 both fall to the minimum of 0.5, and the clamp below
    // holds each pool there.
    const float farthest =
        std::max(kMultiLavaScatterMinRadius, wall.areaRadius * kMultiLavaScatterRadiusPerScale);
    const float usual = std::max(kMultiLavaScatterMinRadius, farthest * kMultiLavaScatterBaseRadiusRatio);
    // Three pools start from 0, 120 and 240 degrees, each moved by up to 18 degrees.
    const float degrees =
        random.Range(-kMultiLavaScatterAngleJitterDegrees, kMultiLavaScatterAngleJitterDegrees) +
        360 * static_cast<float>(spawnIndex) / static_cast<float>(wall.areaCount);
    const float distance =
        usual * random.Range(1 - kMultiLavaScatterRadiusJitterRatio, 1 + kMultiLavaScatterRadiusJitterRatio);
    // farthest is never below the minimum, as std::clamp requires of its bounds.
    const Vector2 offset =
        BulletWorld::RotateOffset({std::clamp(distance, kMultiLavaScatterMinRadius, farthest), 0}, degrees);
    return {center.x + offset.x, center.y + offset.y, center.z};
}

// Pools are counted one at a time, so a call gives at most one gain. With 3 pools per gain and a
// gain of 2, the third pool brings 2 armor. If either setting is below 1, nothing is counted at
// all.
void Binding::RegisterOwnedLavaSpawned() {
    const WallMechanicConfiguration& wall = Config.wallMechanic;
    if (!IsWorking() || wall.lavaPerArmorGain < 1 || wall.armorGainPerStep < 1) return;
    if (CombatRuntimeUtility::ConsumeThreshold(state_.spawnedLavaCounter, 1, wall.lavaPerArmorGain) > 0)
        Tower->AddArmor(wall.armorGainPerStep);
}

// An ice wall gains armor from its own freezes and those of adjacent linked units. For other kinds
// only their own freezes count, and these add weight for the fight.
void Binding::OnEnemyFrozenBySource(const EnemyBase* enemy, SceneObject* source) {
    if (!enemy || !IsWorking()) return;
    if (IsWall(WallMechanicKind::Ice)) {
        if (IsSelfOrAdjacentSource(source)) Tower->AddArmor(Config.wallMechanic.armorOnNearbyFreeze);
    } else if (source == OwnerObject.Get()) {
        AddTemporaryCombatWeight(Config.weightGainOnFreeze);
    }
}

// Another unit must be both linked and next to the wall on the grid; a link over a distance isn't
// enough, nor is a neighbour without a link.
bool Binding::IsSelfOrAdjacentSource(SceneObject* source) const {
    if (source == OwnerObject.Get()) return true;
    const auto* unit = source ? source->TryGetAbove<FieldItem>() : nullptr;
    return unit && Tower->HasLink(unit) &&
           GridAdjacencyRules::AreNeighbors(OwnerObject.Get(), &unit->Object());
}

// ---- the golden wall

void Binding::ActivateGoldenWall() {
    Listen(Tower->OnCombatDamageResolving, &Binding::OnTowerHurt);
    // A wall activated during a fight gets its starting armor at once, after its coins are
    // registered.
    RefreshGoldenWallVirtualCoin();
    if (GameplayRuntimeUtility::IsCombat()) GrantGoldenWallCombatStartArmor();
}

// With 30 armor, a unit of 10, 2 coins per unit and a second tag of 1, the wall is worth 3 * 3 = 9
// coins. While it is alive but not working it registers 0, which withdraws the coins it gave
// before.
void Binding::RefreshGoldenWallVirtualCoin() {
    if (!Is(Kind::GoldenWall) || !IsAlive() || Config.armorUnitAsCoin < 1) return;
    const std::int32_t perUnit = SaturatingAddPositive(Config.virtualCoinPerArmorUnit, RoundedSecondaryTag());
    state_.registeredVirtualCoin = IsWorking() ? PerStep(Armor(), Config.armorUnitAsCoin, perUnit) : 0;
    VirtualCoinManager::SetSourceValue(state_.virtualCoinSourceKey, state_.registeredVirtualCoin, OwnerId,
                                       CoinOrigin::Armor);
}

// If the wall turns armor into coins, coins that come from armor are left out here. Otherwise
// armor would bring coins and these again armor.
void Binding::GrantGoldenWallCombatStartArmor() {
    const std::int32_t coins = Config.armorUnitAsCoin > 0 ? VirtualCoinManager::EffectiveCoinWithoutArmor()
                                                          : VirtualCoinManager::EffectiveCoin();
    const std::int32_t armor = PerStep(coins, Config.coinUnit, Config.armorPerCoinUnit);
    if (IsWorking() && armor > 0) Tower->AddArmor(armor);
}

// The tag adds percentage points: a chance of 10 with a tag of 5 is 15 percent. There is no
// cooldown, so each hit rolls anew.
void Binding::TryDropGoldenWallCoin() {
    CoinManager* coins = CoinManager::TryGetExisting();
    if (coins && Config.dropCoinAmount > 0 &&
        Random::Shared().Chance(Config.dropCoinChancePct + tagMagnitude_))
        coins->GetCoinWithAnimation(Tower->Transform().Position(), Config.dropCoinAmount);
}

// ---- walls that split the bullets which pass them

void Binding::ActivateFissionWall() {
    if (!OwnerObject || Config.splitCount < 1) return;
    state_.fissionProxy = FissionWallBulletProxy::AttachTo(OwnerObject.Get());
    auto& relay = OwnerObject->GetOrAdd<SplitLensCollisionRelay>();
    state_.fissionRelay = &relay;
    // The relay sits on the wall's object and can outlast the binding. With a weak pointer it
    // neither keeps the binding alive nor calls one that is gone.
    const auto onSplit = [binding = weak_from_this()] {
        if (const auto self = binding.lock()) self->OnFissionSplit();
    };
    if (Is(Kind::FissionWall))
        relay.Retain(Config.splitDamagePercent, Config.splitCount, onSplit);
    else
        relay.RetainWithDamageBonus(Config.splitDamagePercent, Config.splitCount, onSplit, true);
}

// Always starts from the configured percentage, so repeated calls don't add up: 50 with a tag of
// 20 stays at 70. Without a relay there is nothing to update.
void Binding::RefreshFissionWallDamage() {
    if (state_.fissionRelay)
        state_.fissionRelay->SetDamageBonusPercent(Config.splitDamagePercent + secondaryTagMagnitude_);
}

void Binding::OnFissionSplit() {
    if (IsWorking() && Random::Shared().Chance(Config.splitArmorGainChancePercent * (tagMagnitude_ + 1)))
        Tower->AddArmor(1);
}

}  // namespace game
