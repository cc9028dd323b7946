/*
 * Turns a laser tower's configuration, tag magnitudes, armor, coins and mana into beams.
 * Reconfigure registers the binding as the solver's attack override and zeroes the tags, so
 * SetTagMagnitudes belongs after it. FireLaserVolley works out the shots for each locked target
 * and passes them to FireSingleLaser, which settles bounces, speed and lifetime, rents an effect
 * and spawns the bullet. Bounces, poison and chances are read at that moment, while the coin
 * attack bonus is a stored contribution that has to be refreshed or removed. Dispose empties
 * tower_, which ends firing and gains.
 */
#include "field/bullets/laser_tower_binding.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/content/towers/laser_tower_theme.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/hooks/laser_performance_profiler.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/scope_exit.h"
#include "engine/base/scratch_list.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/bullets/bullet_sources.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/laser_tower_runtime_service.h"
#include "field/bullets/projectile_bounce_runtime_utility.h"
#include "field/bullets/projectile_rule_math.h"
#include "field/bullets/projectile_runtime_service.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "skills/missing_skill_runtime.h"
#include "skills/new_meta_skill_runtime.h"
#include "skills/services/camp_food_service.h"

namespace game {

REGISTER_ENUM(LaserTowerKind).All();

namespace {

using Kind = LaserTowerKind;
using Profiler = LaserPerformanceProfiler;

constexpr float kNearlyZero = 0.0001f;
// For a tower that has no bullet speed.
constexpr float kSlowestSpeed = 12, kSpeedPerRange = 6;
constexpr float kShortestLifeSeconds = 0.1f, kSpareLifeSeconds = 0.05f;

constexpr auto AddPositive = &ProjectileRuleMath::SaturatingAddPositive;

std::int32_t Rounded(float magnitude) {
    return DamageIntMath::RoundToDamageInt(magnitude);
}

// So much for each whole step in the amount, up to the limit.
std::int32_t PerStep(std::int32_t gain, std::int32_t amount, std::int32_t step, std::int32_t limit) {
    // A step below 1 would divide by zero, and a limit below 1 would turn the clamp's range
    // around. Otherwise a gain of 2, an amount of 35, a step of 10 and a limit of 5 give 3 steps,
    // 6, and so 5. The product is taken in 64 bits so that it can't overflow before the clamp.
    if (step < 1 || limit < 1) return 0;
    return static_cast<std::int32_t>(
        std::clamp<std::int64_t>(std::int64_t{gain} * (std::max(0, amount) / step), 0, limit));
}

bool IsLivingCombatItem(const Ref<FieldItem>& item) {
    return item && !item->IsDead();
}

}  // namespace

// The contribution service is held by shared ownership, so the coin bonus can still be taken back
// in Dispose when the tower is already gone. A tower without that service gets no coin bonus.
LaserTowerBinding::LaserTowerBinding(LaserTowerRuntimeService& service, TowerBase& tower, EntityHandle entity)
    : service_(service), tower_(tower), entity_(entity) {
    if (AttributeContributionService* contributions = tower.AttributeContributions())
        contributions_ = contributions->shared_from_this();
}

// The binding must already be owned by a shared_ptr, since it hands itself to the solver. The tags
// go back to 0 because they belong to the former configuration.
void LaserTowerBinding::Reconfigure(const LaserTowerConfiguration& config) {
    config_ = config;
    primaryTagMagnitude_ = secondaryTagMagnitude_ = 0;
    // Comes before the early return, so a bonus of the former kind doesn't stay behind when the
    // tower or its solver is missing.
    RemoveCoinAttackSource();
    if (!tower_ || !tower_->attackSolver) return;
    trailVisual_ = Load<SceneObject>(LaserTowerVisualTheme::ResolveBulletPrefabPath(config_.kind));
    // A kind whose own visual can't be loaded uses the common trail bullet.
    if (!trailVisual_) trailVisual_ = service_.assets_->TrailBullet;
    tower_->attackSolver->SetBaseAttackOverride(AttackOverrideId, shared_from_this());
    RefreshAdjacentRecipients();
    RefreshCoinAttackBonus();
}

void LaserTowerBinding::Dispose() {
    // Emptied before the cleanup runs, so whatever the cleanup calls back into already finds no
    // tower, and a second Dispose has no override to clear.
    const Ref<TowerBase> tower = std::exchange(tower_, nullptr);
    CombatCleanupBatch batch;
    if (tower && tower->attackSolver)
        batch.Run([&] { tower->attackSolver->ClearBaseAttackOverride(AttackOverrideId, this); });
    batch.Run([&] { RemoveCoinAttackSource(); });
    batch.ThrowIfFailed();
}

void LaserTowerBinding::SetTagMagnitudes(float primary, float secondary) {
    primary = std::max(0.0f, primary);
    secondary = std::max(0.0f, secondary);
    // Unchanged magnitudes leave the stored bonus alone. When they do change, the coin bonus alone
    // needs a refresh, as the other values are worked out anew when a beam is fired.
    if (Approximately(primary, primaryTagMagnitude_) && Approximately(secondary, secondaryTagMagnitude_))
        return;
    primaryTagMagnitude_ = primary;
    secondaryTagMagnitude_ = secondary;
    RefreshCoinAttackBonus();
}

// Gives 0 for a kind that isn't listed, so callers can add or compare the result without a branch
// of their own.
float LaserTowerBinding::PrimaryFor(std::initializer_list<Kind> kinds) const {
    return std::ranges::count(kinds, config_.kind) > 0 ? primaryTagMagnitude_ : 0;
}

float LaserTowerBinding::SecondaryFor(std::initializer_list<Kind> kinds) const {
    return std::ranges::count(kinds, config_.kind) > 0 ? secondaryTagMagnitude_ : 0;
}

// The tag part and the armor part belong to different kinds, so at most one of them is above 0.
// The skillet's bonus is added for every kind.
std::int32_t LaserTowerBinding::ResolveBounceCount() const {
    const std::int32_t ofKind =
        AddPositive(Rounded(SecondaryFor({Kind::ElysianMirage, Kind::ArcPrism})), ResolveArmorBounceBonus());
    return AddPositive(AddPositive(config_.baseBounceCount, ofKind),
                       NewMetaSkillRuntime::SkilletBonusBounceCount());
}

// Kept apart from the tower's own count, which is what the profiler records for a shot. Needs a
// living tower_; a missing service counts as 0.
std::int32_t LaserTowerBinding::ResolveExternalBounceCount() const {
    ProjectileRuntimeService* projectiles = tower_->ProjectileRuntime();
    return AddPositive(projectiles ? projectiles->GetGeneProjectileBounceCount(tower_.Get()) : 0,
                       tower_->CampFood() ? tower_->CampFood()->GetBounceCount(tower_.Get()) : 0);
}

// The tag raises the limit, not the gain. With 2 bounces per 50 armor, a limit of 4 and a tag of
// 1, an armor of 170 makes 3 steps and 6 bounces, held to 5.
std::int32_t LaserTowerBinding::ResolveArmorBounceBonus() const {
    if (config_.kind != Kind::PrismAegis || !tower_) return 0;
    return PerStep(config_.bouncePerArmorStep, tower_->Armor(), config_.armorThreshold,
                   AddPositive(config_.maximumArmorBounceBonus, Rounded(primaryTagMagnitude_)));
}

std::int32_t LaserTowerBinding::ResolveExtraShotBonus() const {
    if (config_.kind == Kind::GoldlineBeam)
        return PerStep(config_.laserPerCoinStep, VirtualCoinManager::EffectiveCoin(),
                       config_.coinUnitForLaser, config_.maximumCoinLaserBonus);
    if (config_.kind != Kind::ArcPrism) return Rounded(PrimaryFor({Kind::ElysianMirage}));
    const ManaResourceService* mana = tower_ ? tower_->ManaResources() : nullptr;
    // One is taken off because the volley already counts a shot of its own. With 3 parallel
    // lasers, 1 more per 100 mana up to 2, and 250 mana, the bonus is 2 + 2 = 4. A tower without a
    // mana service counts as having none.
    return AddPositive(
        config_.baseParallelLaserCount - 1,
        PerStep(config_.laserPerManaStep, mana ? mana->GetMana(&tower_->Object()) : 0, config_.manaThreshold,
                AddPositive(config_.maximumManaLaserBonus, Rounded(primaryTagMagnitude_))));
}

std::int32_t LaserTowerBinding::ResolvePoisonStack() const {
    return config_.kind == Kind::ToxicPiercer
               ? AddPositive(config_.basePoisonStack, Rounded(primaryTagMagnitude_))
               : 0;
}

float LaserTowerBinding::ResolvePreserveBounceChancePercent() const {
    Profiler::RecordLaserPreserveBounceResolve();
    // The larger chance counts, not the sum: 30 and 20 give 30.
    return std::max(PrimaryFor({Kind::RefractLaser, Kind::BlastRefractor}),
                    NewMetaSkillRuntime::KaleidoscopePreserveBounceChancePercent());
}

float LaserTowerBinding::ResolveBounceExplosionDamageBonusPercent() const {
    return SecondaryFor({Kind::BlastRefractor});
}

float LaserTowerBinding::ResolveLavaSpawnChancePercent() const {
    // The configured chance holds for any kind; the tag adds to it for this one.
    return config_.lavaSpawnChancePercent + PrimaryFor({Kind::SolarFlare});
}

// Part units of coin are dropped: 250 coins at 100 a unit are 2 units, and 3 percent plus a tag of
// 1 make 8 percent. The clamp keeps the result finite and not below 0.
float LaserTowerBinding::ResolveCoinAttackPercent() const {
    if (config_.kind != Kind::GoldlineBeam || config_.coinUnitForAttack < 1) return 0;
    const std::int32_t units = std::max(0, VirtualCoinManager::EffectiveCoin()) / config_.coinUnitForAttack;
    return Clamp((config_.attackPercentPerCoinUnit + primaryTagMagnitude_) * static_cast<float>(units), 0.0f,
                 std::numeric_limits<float>::max());
}

// Must run again when the coins, the tag or the base attack change, as the bonus is stored as a
// flat value. A kind without such a bonus, or a tower without state, loses the one it had.
void LaserTowerBinding::RefreshCoinAttackBonus() {
    const UnitState* state = tower_ ? tower_->UnitState() : nullptr;
    if (config_.kind != Kind::GoldlineBeam || config_.coinUnitForAttack < 1 || !state)
        return RemoveCoinAttackSource();
    // If the tower now stands for another entity, this binding must not write to it.
    if (!contributions_ || tower_->CombatEntity() != entity_) return;
    using Value = GameplayModifierValue;
    // The base value is read rather than the final attack, so the bonus doesn't count itself in at
    // the next refresh.
    const float base = tower_->ReadAttributeInput(EUnitProperty::Atk, EPropertyBonusType::BaseValue);
    // Names the values that the bonus is computed from. Those tied to the unit carry its state's
    // id and version. A new factor in the formula belongs in this list too.
    const AttributeDependencyInput inputs[] = {
        {{},
         InternedText("Economy.EffectiveCoin"),
         0,
         Value::FromInteger(std::max(0, VirtualCoinManager::EffectiveCoin()))},
        {{}, InternedText("Goldline.CoinUnit"), 0, Value::FromInteger(config_.coinUnitForAttack)},
        {state->Id(), InternedText("Attack.Base"), state->Version(), Value::FromFloat(base)},
        {state->Id(), InternedText("Goldline.PercentPerUnitWithTag"), state->Version(),
         Value::FromFloat(config_.attackPercentPerCoinUnit + primaryTagMagnitude_)}};
    // With 8 percent and a base attack of 200 this adds 16. The handle is the one that
    // RemoveCoinAttackSource gives back.
    contributions_->SetSource(
        coinAttackContribution_, &tower_->Object(), entity_, "Tower.Laser.CoinAttack", EUnitProperty::Atk,
        EPropertyBonusType::AddValue,
        std::min(ResolveCoinAttackPercent() * base * 0.01f, std::numeric_limits<float>::max()), {}, inputs);
}

void LaserTowerBinding::RemoveCoinAttackSource() {
    // The handle is cleared before the removal, so a repeated call removes nothing twice.
    const AttributeContributionHandle handle = std::exchange(coinAttackContribution_, {});
    if (contributions_ && handle.IsValid()) contributions_->Remove(handle);
}

// Basements and the tower itself are left out. Duplicates are dropped because an item listed twice
// would get the gain of one kill twice.
void LaserTowerBinding::RefreshAdjacentRecipients() {
    adjacentRecipients_.clear();
    if (!tower_) return;
    for (const GridUnit* unit : PocketDimensionAdjacency::GetNeighborUnits(&tower_->Object())) {
        auto* item = unit && unit->UnitType() != GridUnitType::Basement ? unit->TryGet<FieldItem>() : nullptr;
        if (item && item != tower_.Get() && std::ranges::count(adjacentRecipients_, Ref(item)) == 0)
            adjacentRecipients_.emplace_back(item);
    }
}

// The two gains belong to different kinds, so no more than one is above 0; that is why the loop
// can treat "no armor" as mana. Kills by other sources are ignored.
void LaserTowerBinding::HandleEnemyKilled(std::int32_t sourceEntityId) {
    const std::int32_t armor = config_.kind == Kind::PrismAegis ? config_.armorOnKill : 0;
    const std::int32_t mana = config_.kind == Kind::ArcPrism ? config_.killManaGain : 0;
    if ((armor < 1 && mana < 1) || !IsLivingCombatItem(tower_) ||
        SourceEntityIdOf(tower_.Get()) != sourceEntityId)
        return;
    // A gain may change the neighbourhood, or take this tower away.
    const ScratchList<Ref<FieldItem>> recipients;
    // The tower comes first, then a copy of its neighbours, so a refresh of the member during the
    // loop doesn't disturb the iteration.
    recipients->emplace_back(tower_);
    recipients->insert(recipients->end(), adjacentRecipients_.begin(), adjacentRecipients_.end());
    for (const Ref<FieldItem>& item : recipients) {
        // Tested for each item, since an earlier gain may have disposed this binding or killed a
        // later recipient.
        if (!tower_ || !IsLivingCombatItem(item)) continue;
        if (armor > 0)
            item->AddArmor(armor);
        else if (item->ManaResources())
            item->ManaResources()->AddMana(&item->Object(), mana);
    }
}

void LaserTowerBinding::FireLaserVolley() {
    if (!IsLivingCombatItem(tower_) || !tower_->attackSolver || !service_.assets_->TrailBullet ||
        !service_.assets_->TrailBulletTemplate || !trailVisual_)
        return;
    // Copied, because shots may change the solver's list while the volley is still going on.
    const ScratchList<Ref<SceneObject>> targets;
    for (const Ref<SceneObject>& target : tower_->attackSolver->lockedTargets)
        if (target && target->IsActive()) targets->push_back(target);
    if (targets->empty()) return;
    // A bullet number of 2.9 counts as 2, and anything below 1 as 1. With 3 extra shots and 1 from
    // the solver that makes 6 for each target, or 18 for three targets.
    const std::int32_t perTarget = AddPositive(
        std::max(1, DamageIntMath::TruncateToDamageInt(tower_->ReadPropertyValue(EUnitProperty::BulletNum))),
        AddPositive(ResolveExtraShotBonus(),
                    DamageIntMath::ClampToDamageInt(tower_->attackSolver->AdditionalProjectileCount())));
    Profiler::RecordLaserVolley(static_cast<int>(targets->size()),
                                DamageIntMath::ClampToDamageInt(std::ssize(*targets) * perTarget));

    // The remote control aims even those that scatter, and without spread.
    const bool scatters = config_.useRandomDirection && !MissingSkillRuntime::RemoteControlEnabled;
    const float split = tower_->ReadPropertyValue(EUnitProperty::BulletSplitAngle);
    // Stays 0 for the scattering kinds even when they are made to aim, so their shots then follow
    // the fan alone.
    const float spread =
        config_.useRandomDirection ? 0 : tower_->ReadPropertyValue(EUnitProperty::RandomBulletSplitAngle);
    const Vector3 origin =
        tower_->attackSolver->TryGetExternalAttackSpawnPosition().value_or(tower_->Transform().Position());
    Random& random = Random::Shared();
    for (const Ref<SceneObject>& target : targets) {
        // A target may vanish through an earlier shot of the volley. Its aim is then zero and no
        // aimed beam is fired, while scattered ones go on.
        const Vector2 aim = target ? (target->Transform().Position() - origin).XY() : Vector2();
        // A shot can lead to Dispose, so tower_ is tested before each one; FireSingleLaser uses it
        // unchecked.
        for (std::int32_t i = 0; i < perTarget && tower_; ++i) {
            if (scatters) {
                FireSingleLaser(origin, BulletWorld::RotateOffset({1, 0}, random.Range(0.0f, 360.0f)),
                                nullptr);
            } else if (bounce::IsUsable(aim)) {
                // The fan places the shot by its index, and the spread shifts it to either side: a
                // spread of 10 and a draw of 0.9 add 4 degrees.
                const float degrees =
                    split * static_cast<float>(TowerAttackSolver_Bullet::FanStep(i, perTarget)) +
                    spread * (random.Unit() - 0.5f);
                FireSingleLaser(origin, BulletWorld::RotateOffset(aim.Normalized(), degrees), target.Get());
            }
        }
    }
}

// The configuration and the resolved values are copied into the effect, so later changes to the
// tower's tags don't reach beams in flight. The caller must recycle the effect if no bullet takes
// it over.
std::shared_ptr<LaserProjectileEffect> LaserTowerBinding::RentEffect(std::int32_t bounces) const {
    return LaserProjectileEffect::Rent(
        service_.laserEffectPool_,
        {.boundsCache = service_.laserBoundsCache_,
         .trailTemplate = trailVisual_,
         .remainingBounces = bounces,
         .preserveBounceChancePercent = ResolvePreserveBounceChancePercent()},
        {.assets = service_.assets_,
         .sourceTower = tower_,
         .config = config_,
         .bounceExplosionDamageBonusPercent = ResolveBounceExplosionDamageBonusPercent(),
         .lavaSpawnChancePercent = ResolveLavaSpawnChancePercent(),
         .initialPoisonStack = ResolvePoisonStack()});
}

// Needs a tower with a solver, which FireLaserVolley has checked. A null target means that the
// path isn't stretched to reach anyone.
void LaserTowerBinding::FireSingleLaser(Vector3 origin, Vector2 direction, SceneObject* target) {
    TowerBase& tower = *tower_;
    const std::int32_t ownBounces = ResolveBounceCount();
    const std::int32_t bounces = AddPositive(ownBounces, ResolveExternalBounceCount());
    Profiler::RecordLaserShotRequest(ownBounces);

    // One info serves all shots, so it has to be filled anew before the speed is adjusted, or the
    // last shot's values would carry over.
    BulletInfo& info = reusableBulletInfo_;
    tower.attackSolver->FillExternalAttackBulletInfo(info);
    Profiler::RecordLaserTotalLengthResolve();
    float length = std::max(kNearlyZero, tower.ReadPropertyValue(EUnitProperty::AttackRange));
    // Uses the attack range, before the length may grow to the screen's. A range of 3 gives a
    // speed of 18, a range of 1 the lowest, 12.
    if (info.speed <= kNearlyZero) info.speed = std::max(kSlowestSpeed, length * kSpeedPerRange);
    // A beam that ends with the gun's range would hardly ever come to an edge to bounce off.
    if (config_.useScreenEdgeLength || bounces > 0)
        length = LaserProjectileEffect::TryResolveScreenPathLength(
                     *service_.laserBoundsCache_, origin.XY(), direction, bounces,
                     target ? Distance(target->Transform().Position().XY(), origin.XY()) : 0)
                     .value_or(length);
    // The spare time lets the beam reach the end of its path: 36 at a speed of 18 lasts 2.05
    // seconds. Very short paths still get 0.1 seconds.
    const float lifeSpan =
        std::max(kShortestLifeSeconds, length / std::max(0.01f, info.speed) + kSpareLifeSeconds);
    Profiler::RecordLaserTrailLifeSpanResolve();

    const auto effect = RentEffect(bounces);
    // Stays 0 for other kinds, which leaves the extra hit rule below switched off.
    const float freezeSeconds =
        config_.kind == Kind::VeskBeam ? config_.freezeDuration + primaryTagMagnitude_ : 0;
    bool isFired = false;
    // Gives the effect back to the pool when the spawn fails or throws. After a success the bullet
    // uses it, so it must not be recycled here.
    const ScopeExit giveBack([&] {
        if (!isFired) effect->Recycle();
    });
    isFired = BulletRuntimeSpawnUtility::Spawn(
        {.BulletObjectTemplate = service_.assets_->TrailBullet.Get(),
         .BulletInfo = &info,
         .SourceObject = tower.GetSource(),
         .SourceTower = &tower,
         .TargetObject = target,
         .SpawnPosition = origin,
         .Direction = direction,
         .LifeSpan = lifeSpan,
         .OverrideLifeSpan = true,
         .TemplateOverride = service_.assets_->TrailBulletTemplate.Get(),
         .HasExtraHitRule = freezeSeconds > 0,
         .ExtraHitRule = {.Type = ProjectileHitRuleType::VeskBeamFreezeAndGrowDamage,
                          .Percent = config_.frozenPierceDamagePercent,
                          .SourceTower = tower_,
                          .Duration = freezeSeconds},
         .ExtraRuntimeEffect = effect,
         .UseProvidedBulletInfoDirectly = true});
    Profiler::RecordLaserShotSpawnResult(isFired);
    if (!isFired) GameLog::LogWarning("正式战斗 激光发射失败：" + std::string(EnumName(config_.kind)));
}

}  // namespace game
