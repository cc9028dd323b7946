/*
 * Gives a tower its special way of attacking and then handles what follows from its shots. On
 * activation the binding picks a branch by kind: it adds an attack decorator, puts its own solver
 * in place of the base attack, or listens while the tower's solver chooses and builds bullets.
 * Templates and effects go into state_ at that point, and later callbacks read them from there, so
 * loading has to come before hooking up. Release takes the decorator and the overrides off again.
 * The rest turns tags, neighbours, weight and rage into spikes, weight bonuses, faster charging
 * and laser bounces.
 */
#include <algorithm>
#include <cmath>

#include "combat/statuses/freezing_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "core/language/localization_kit.h"
#include "engine/base/format.h"
#include "engine/base/random.h"
#include "engine/base/scope_exit.h"
#include "engine/content/assets.h"
#include "engine/render/sprite.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/bullets/bullet_trail_visual.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/projectile_runtime_service.h"
#include "field/entities/special_attack_strategies.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "mechanics/genes/economy_charge_service.h"
#include "mechanics/towers/tower_mechanic_runtime_binding.h"
#include "mechanics/weight/weight_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "save/save_manager.h"
#include "skills/new_meta_skill_runtime.h"
#include "skills/services/camp_food_service.h"

namespace game {
namespace {

using namespace mechanic_math;
using Binding = TowerMechanicRuntimeBinding;

// The same id and solver pointer are used to set an override and to clear it, so both places must
// change together.
constexpr std::string_view kForceWaveAttackOverrideId = "Combat.ForceWaveAttack";
constexpr std::string_view kBloodLaserAttackOverrideId = "Combat.BloodLaserAttack";
// Two separate keys, because the weight gained by attacking and the weight from the tag are set
// and removed independently on the same owner.
constexpr std::string_view kTemporaryWeightContributionSourceKey = "Combat.TowerTemporaryWeight";
constexpr std::string_view kFrozenForceWaveAdjacentWeightSourceKey = "Combat.FrozenForceWaveAdjacentWeight";

// Neither dark nor bright, so that several gales flash in no land.
constexpr Color kGaleTint{0.4f, 0.77f, 0.28f, 1};

// Serves as a floor for range and speed and also as a limit on a squared length, where 1e-4 means
// a distance of 0.01.
constexpr float kNearlyZero = 1e-4f;
// Used when the bullet info brings no usable speed: a range of 3 gives 18, while a range of 1
// would give 6 and is raised to 12.
constexpr float kSlowestLaserSpeed = 12;
constexpr float kLaserSpeedPerRange = 6;
constexpr float kShortestLaserLife = 0.1f;
constexpr float kLaserLifeMargin = 0.05f;

// Tiers run from 1 to 9 and stand for 10 to 90 percent. The template of a tier sits at index tier
// - 1, and the lookups in both directions depend on that.
constexpr std::int32_t kSteannTierCount = 9;
constexpr std::int32_t kSteannPercentPerTier = 10;

// One instance serves many bullets, so it holds nothing but the sprite and writes only to the
// bullet it is handed.
class CachedSpriteOnSpawnEffect final : public IBulletRuntimeEffect {
public:
    explicit CachedSpriteOnSpawnEffect(Sprite* sprite) : sprite_(sprite) {}

    void OnSpawn(BulletRuntime& bullet, BulletWorld&) override {
        if (!sprite_) return;
        bullet.Visual.Sprite = sprite_;
        // The id has to change along with the sprite, or the bullet would carry the picture of one
        // and the id of another.
        bullet.Visual.SpriteId = sprite_->InstanceId();
    }

private:
    Ref<Sprite> sprite_;
};

// Keeps the number on the bullet upright, whichever way it flies. Its picture stands on its head.
class SteannHorizontalFlipEffect final : public IBulletRuntimeEffect {
public:
    void OnSpawn(BulletRuntime& bullet, BulletWorld&) override {
        const Vector3 scale = ScaleOrOne(bullet.Visual.RootScale);
        // Flying straight up or down counts as flying left, since only a positive x turns the
        // sign.
        const float sign = bullet.Motion.Direction.x > 0 ? -1 : 1;
        // The old sign is dropped before the new one is applied, so a reused scale cannot flip
        // twice. A size of 0 becomes 1: flying right, (2, 0) turns into (-2, -1). Flipping both
        // axes amounts to half a turn.
        const auto turned = [&](float size) { return sign * (size == 0 ? 1 : std::abs(size)); };
        bullet.Visual.RootScale = {turned(scale.x), turned(scale.y), scale.z};
    }
};

}  // namespace

// Stands in for the tower's base attack and passes each call on to the binding. The binding owns
// this solver through state_, so a strong pointer back would keep both alive forever; the lock
// holds the binding for the length of one volley.
class Binding::BloodLaserAttackSolver final : public IAttackSolver {
public:
    explicit BloodLaserAttackSolver(std::weak_ptr<Binding> binding) : binding_(std::move(binding)) {}

    void ExecuteAttack() override {
        if (const auto binding = binding_.lock()) binding->FireBloodLaserVolley();
    }

private:
    std::weak_ptr<Binding> binding_;
};

void Binding::ActivateAttackMechanic(TowerAttackSolver_Bullet& solver) {
    if (Is(Kind::IceColumnGun)) {
        // Must be set before the decorator is built, because the decorator is handed
        // BulletTemplate().
        state_.bulletTemplates = {Load<SceneObject>("Prefabs/Bullet/IceColumnGun_Bullet2")};
        RefreshIntervalDecorator();
    } else if (Config.SendsWaves()) {
        const auto wave =
            Load<SceneObject>(Is(Kind::FrozenForceWaveAttack) ? "Prefabs/Bullet/Bullet_FrozenForcewave"
                                                              : "Prefabs/Bullet/Bullet_ForceWave");
        // Without a tint the wave is given nullopt for both colour arguments.
        const auto tint = Is(Kind::RevivingGale) ? std::optional(kGaleTint) : std::nullopt;
        state_.forceWaveAttackSolver = std::make_shared<ForceWaveAttackSolver>(
            Tower.Get(), &solver, wave.Get(), Config.freezeDuration, tint, tint);
        solver.SetBaseAttackOverride(kForceWaveAttackOverrideId, state_.forceWaveAttackSolver);
        // Kinds that gain nothing from freezing do not subscribe at all.
        if (Config.weightGainOnFreeze > 0)
            Listen(Services().Freezing()->EnemyFrozenBySource, &Binding::OnEnemyFrozenBySource);
    } else if (Is(Kind::BloodLaserRage)) {
        state_.bulletTemplates = {Load<SceneObject>("Prefabs/Bullet/Laser_Bullet/Laser_Bullet_Red")};
        // Needs the binding to be held by a shared_ptr already. Called from the constructor, this
        // would give an empty pointer and the laser would never fire.
        state_.bloodLaserAttackSolver = std::make_shared<BloodLaserAttackSolver>(weak_from_this());
        solver.SetBaseAttackOverride(kBloodLaserAttackOverrideId, state_.bloodLaserAttackSolver);
    } else if (IsSpecialProjectileKind()) {
        // Resources come before the listeners, since the prefab callback indexes the template list
        // and would throw on an empty one.
        if (Is(Kind::Steann)) EnsureTowerMechanicSteannResources();
        if (Is(Kind::VenomSprayer)) EnsureTowerMechanicVenomSprayerResources();
        Listen(solver.OnResolveBulletPrefab, &Binding::ResolveMechanicBulletPrefab);
        Listen(solver.OnRuntimeSpawnCaptureBuilt, &Binding::AttachMechanicRuntimeCapture);
    }
}

void Binding::ReleaseAttackMechanic() {
    // Done before the solver is looked up, so the wave solver is released even when the tower's
    // solver is already gone.
    if (state_.forceWaveAttackSolver) state_.forceWaveAttackSolver->Release();
    TowerAttackSolver_Bullet* solver = Solver();
    if (!solver) return;
    if (!state_.intervalDecoratorId.empty()) solver->RemoveModifierByID(state_.intervalDecoratorId);
    if (state_.forceWaveAttackSolver)
        solver->ClearBaseAttackOverride(kForceWaveAttackOverrideId, state_.forceWaveAttackSolver.get());
    if (state_.bloodLaserAttackSolver)
        solver->ClearBaseAttackOverride(kBloodLaserAttackOverrideId, state_.bloodLaserAttackSolver.get());
}

// Call again whenever the tag changes. The old decorator is taken off first, otherwise the
// intervals would pile up on the solver. The tag shortens the interval down to 0: an interval of 5
// with a tag of 2 gives 3, and with a tag of 7 gives 0.
void Binding::RefreshIntervalDecorator() {
    TowerAttackSolver_Bullet* solver = Solver();
    if (!solver) return;
    if (!state_.intervalDecoratorId.empty()) solver->RemoveModifierByID(state_.intervalDecoratorId);
    const auto decorator = std::make_shared<IceColumnAttackDecorator>(
        nullptr, solver, std::max(0, Config.attackInterval - RoundedTag()), BulletTemplate());
    // Kept so that the next refresh or the release can find this decorator; an empty id means none
    // was added.
    state_.intervalDecoratorId = decorator->ModifierID();
    solver->AddAttackModifier(decorator);
}

// ---- spikes

void Binding::RefreshTowerSpike() {
    if (!IsTowerSpikeKind() || !Tower || disposed_) return;
    const bool bursts = Is(Kind::SpikeRangeAttack);
    // For the bursting kind the tag widens the area instead of adding stacks. With a base of 3 and
    // a tag of 2, other kinds get 5 stacks, while this one keeps 3 and gains 2 radius.
    std::int32_t stacks = SaturatingAddPositive(Config.baseSpikeStack, bursts ? 0 : RoundedTag());
    if (Is(Kind::SpikeSiphoner)) stacks = SaturatingAddPositive(stacks, ResolveSiphonedNeighborSpikeStack());
    SpikeTargetRegistry& spikes = *Services().Spikes();
    spikes.ConfigureSelf(*Tower, Entity, stacks, Config.spikeArmorUnit, Config.spikePerArmorUnit,
                         bursts ? RoundedSecondaryTag() : 0);
    // Also called for kinds that do not burst, with radius 0, so both halves of the registry entry
    // are written on every refresh.
    spikes.ConfigureArea(*Tower, Entity, bursts ? Config.spikeAreaRadius + tagMagnitude_ : 0,
                         Config.spikeAreaCooldown, Config.spikeDamagePerArmorGain,
                         Config.spikeArmorGainPerStep);
}

// A skill gives them a moment after the links have changed.
void Binding::OnNeighborSpikesChanged(const FieldItem* item) {
    // News about items not linked to this tower is ignored, which spares a full recount.
    if (Tower && Tower->HasLink(item)) RefreshTowerSpike();
}

std::int32_t Binding::ResolveSiphonedNeighborSpikeStack() const {
    std::int32_t sum = 0;
    ForEachAdjacent([&](FieldItem& item) {
        // Two of a kind would feed each other without end.
        std::int32_t stacks = 0, damage = 0;
        // The id is compared first, so towers of the same kind are skipped whatever spikes they
        // have. The query fills in damage as well, but the sum needs just the stacks.
        if (item.ContentId() != Tower->ContentId() &&
            SpikeHostQuery::TryGetState(&item.Object(), stacks, damage))
            sum = SaturatingAddPositive(sum, stacks);
    });
    return sum;
}

// ---- what follows an attack

void Binding::OnTowerAttack() {
    if (!IsAlive()) return;
    // This kind leaves here, so it never reaches the weight gain below.
    if (Is(Kind::AdjacentChargeSupport)) {
        AccelerateAdjacentChargingTargets();
        return TryCompleteSelfReload();
    }
    // Seeds come before the weight gain, so their damage bonus is based on the weight before this
    // attack adds to it.
    if (Is(Kind::RevivingGale)) ActivateSeedsInRange();
    // Checked a second time because setting off seeds runs other game code, which may end this
    // tower. The tag counts for one kind: a gain of 2 with a tag of 3 adds 5 for ForceWaveAttack
    // and 2 for the others.
    if (IsAlive())
        AddTemporaryCombatWeight(Config.weightGainOnAttack + (Is(Kind::ForceWaveAttack) ? tagMagnitude_ : 0));
}

void Binding::ActivateSeedsInRange() {
    // Asks for an existing manager and gives up without one, so a late attack does not create it.
    SeedManager* seeds = SeedManager::TryGetExisting();
    if (!seeds) return;
    // Negative weight counts as 0 and cannot turn the bonus into a penalty. A weight of 30 at 2
    // percent per weight asks for 60 percent.
    const float weight = std::max(0.f, WeightManager::GetWeight(OwnerObject.Get()));
    SeedActivationBuffers buffers;
    SeedActivationExecutor::Activate(
        Tower.Get(), *seeds, Tower->Transform().Position(),
        Tower->ReadPropertyValue(EUnitProperty::AttackRange), Tower->GetBulletInfo().damage, false,
        CappedProduct(static_cast<double>(weight), Config.fruitDamageBonusPercentPerWeight), buffers);
}

void Binding::AddTemporaryCombatWeight(float gain) {
    if (gain <= 0) return;
    // The running total is what gets written, not the single gain: after gains of 2 and 3 the
    // contribution is 5. Gains of 0 or less are dropped above, so the total never shrinks here.
    state_.temporaryCombatWeight = CappedSum(state_.temporaryCombatWeight, gain);
    WeightManager::SetBonusWeightContribution(OwnerObject.Get(), kTemporaryWeightContributionSourceKey,
                                              state_.temporaryCombatWeight);
}

void Binding::RemoveTemporaryCombatWeight() {
    // The total is zeroed as it is read, so a second call finds 0 and leaves the weight manager
    // alone.
    if (std::exchange(state_.temporaryCombatWeight, 0.f) > 0)
        WeightManager::RemoveBonusWeightContribution(OwnerObject.Get(),
                                                     kTemporaryWeightContributionSourceKey);
}

void Binding::RefreshFrozenForceWaveAdjacentWeight() {
    // Unlike the weight from attacks this does not add up: the tag itself is the contribution, and
    // a tag of 0 or less removes it.
    if (tagMagnitude_ <= 0) return RemoveFrozenForceWaveAdjacentWeight();
    WeightManager::SetBonusWeightContribution(OwnerObject.Get(), kFrozenForceWaveAdjacentWeightSourceKey,
                                              tagMagnitude_);
}

void Binding::RemoveFrozenForceWaveAdjacentWeight() {
    // The kind check lets general cleanup call this for any tower without touching the weight of
    // other kinds.
    if (Is(Kind::FrozenForceWaveAttack))
        WeightManager::RemoveBonusWeightContribution(OwnerObject.Get(),
                                                     kFrozenForceWaveAdjacentWeightSourceKey);
}

void Binding::AccelerateAdjacentChargingTargets() {
    const float seconds = Config.adjacentChargeSeconds + tagMagnitude_;
    if (seconds <= 0) return;
    ForEachAdjacent([&](FieldItem& item) {
        // Towers take the first path whether mortgaged or not as far as this code checks; the
        // mortgage test applies to the other items.
        if (auto* tower = dynamic_cast<TowerBase*>(&item))
            ChargeAccelerationRules::AccelerateTower(tower, seconds);
        else if (!item.IsMortgaged())
            Services().EconomyCharge()->Accelerate(&item.Object(), seconds);
    });
}

void Binding::TryCompleteSelfReload() {
    TowerAttackSolver_Bullet* solver = Solver();
    // The chance is rolled last, so a tower that is not loading uses up no random number.
    if (!solver || !solver->IsLoading() || !Random::Shared().Chance(Config.selfReloadChancePct)) return;
    solver->CompleteLoad();
    solver->LeaveDoomedTargets();
}

// ---- the blood laser

std::int32_t Binding::ResolveBloodLaserBounceBonus() const {
    // A threshold below 1 switches the bonus off. It is tested before the tag is applied, because
    // the tag may lower a valid threshold but not below 1.
    if (!Is(Kind::BloodLaserRage) || Config.rageThreshold < 1) return 0;
    std::int32_t normal = 0, greater = 0;
    service_.modifiers_.GetTemporaryRageStacks(Tower.Get(), normal, greater);
    // A threshold of 10 with a tag of 3 counts rage in steps of 7; with a tag of 12 it stops at 1,
    // which keeps the step size above zero.
    const std::int32_t threshold = std::max(1, Config.rageThreshold - RoundedTag());
    // Normal and greater stacks count alike. A negative maximum is read as 0 and so allows no
    // bonus.
    return std::min(PerStep(SaturatingAddPositive(normal, greater), threshold, Config.bouncePerRageThreshold),
                    std::max(0, Config.maximumRageBounceBonus));
}

std::int32_t Binding::ResolveBloodLaserBounceCount() const {
    // These are the bounces the laser effect carries out itself, as opposed to the external ones,
    // which merely lengthen its life.
    return SaturatingAddPositive(ResolveBloodLaserBounceBonus(),
                                 NewMetaSkillRuntime::SkilletBonusBounceCount());
}

// Genes and food bring their own bounce effects; the laser only has to live long enough for them.
std::int32_t Binding::ResolveBloodLaserExternalBounceCount() const {
    return SaturatingAddPositive(Services().ProjectileRuntime()->GetGeneProjectileBounceCount(Tower.Get()),
                                 Services().CampFood()->GetBounceCount(Tower.Get()));
}

void Binding::RefreshBloodLaserBouncePresentation() {
    const std::int32_t bonus = ResolveBloodLaserBounceBonus();
    // The new bonus is stored before any early return, so changes are noted even when no text
    // appears. Falling from 3 to 1 shows nothing, and rising to 2 afterwards shows +1.
    const std::int32_t increase = bonus - std::exchange(state_.displayedBloodLaserBounceBonus, bonus);
    FloatingTextManager* texts = FloatingTextManager::TryGetExisting();
    // While a run is being restored the bonus comes back from nothing, and a text would announce
    // it as newly earned.
    if (increase < 1 || !Tower || !texts || (SaveManager::IsRunBeingRestored())) return;
    texts->ShowStatBuffChange(
        Tower->Transform().Position(),
        LocalizationKit::GetLocalizedText("FloatingText", "ReboundNum") + '+' + std::to_string(increase));
}

void Binding::FireBloodLaserVolley() {
    TowerAttackSolver_Bullet* solver = Solver();
    if (!IsAlive() || !solver || !BulletTemplate()) return;
    const auto read = [&](EUnitProperty property) { return Tower->ReadPropertyValue(property); };
    // The tower's own number is cut to a whole number and raised to at least 1 before extras are
    // added: 0.4 with 2 extra projectiles gives 3.
    const std::int32_t count = SaturatingAddPositive(
        std::max(1, DamageIntMath::TruncateToDamageInt(static_cast<double>(read(EUnitProperty::BulletNum)))),
        DamageIntMath::ClampToDamageInt(solver->AdditionalProjectileCount()));
    const float splitAngle = read(EUnitProperty::BulletSplitAngle);
    const float spread = read(EUnitProperty::RandomBulletSplitAngle);
    const Vector3 origin =
        solver->TryGetExternalAttackSpawnPosition().value_or(Tower->Transform().Position());
    // Worked out once, so all lasers of a volley share the same bounces even if rage changes while
    // they are fired.
    const std::int32_t bounces = ResolveBloodLaserBounceCount();
    const std::int32_t lifeSpanBounces =
        SaturatingAddPositive(bounces, ResolveBloodLaserExternalBounceCount());

    // A copy, because firing can change the solver's locked targets while this loop walks over
    // them.
    const TargetList targets = solver->lockedTargets;
    for (const Ref<SceneObject>& target : targets) {
        if (!target || !target->IsActive()) continue;
        const Vector3 way = target->Transform().Position() - origin;
        const Vector2 aim{way.x, way.y};
        // A target right on top of the origin gives no direction to normalise.
        if (aim.SquaredLength() <= kNearlyZero) continue;
        for (std::int32_t i = 0; i < count && IsAlive(); ++i) {
            // The fan angle is fixed by the laser's place in the volley, and the random part is
            // centred on it: a spread of 20 shifts it by up to 10 degrees either way.
            const float degrees =
                splitAngle * static_cast<float>(TowerAttackSolver_Bullet::FanStep(i, count)) +
                spread * (Random::Shared().Unit() - 0.5f);
            FireSingleBloodLaser(origin, BulletWorld::RotateOffset(aim.Normalized(), degrees), target.Get(),
                                 bounces, lifeSpanBounces);
        }
    }
}

// Expects a living tower, a solver and a template, all checked by the volley before it calls.
void Binding::FireSingleBloodLaser(Vector3 origin, Vector2 direction, SceneObject* target,
                                   std::int32_t bounceCount, std::int32_t lifeSpanBounceCount) {
    const float range = std::max(kNearlyZero, Tower->ReadPropertyValue(EUnitProperty::AttackRange));
    BulletInfo info;
    Solver()->FillExternalAttackBulletInfo(info);
    if (info.speed <= kNearlyZero) info.speed = std::max(kSlowestLaserSpeed, range * kLaserSpeedPerRange);
    // A negative number is left as it is. Otherwise there must be enough penetration to cover the
    // bounces: 1 with 3 bounces becomes 3, while 5 stays 5.
    if (info.PenetrationNum >= 0) info.PenetrationNum = std::max(info.PenetrationNum, bounceCount);

    // The range is the fallback length for when the distance to the screen edge cannot be found.
    float length = range, toEdge = 0;
    // Allows one full stretch for the first flight and one per bounce. With 2 bounces, 8 to the
    // edge and a target 5 away, the length is 3 * 8 = 24, which at speed 12 lasts 2 seconds plus
    // the margin. Taking the larger distance covers targets beyond the edge.
    if (BloodLaserProjectileEffect::TryResolveDistanceToScreenEdge(*service_.bloodLaserBoundsCache_,
                                                                   {origin.x, origin.y}, direction, toEdge))
        length = (static_cast<float>(lifeSpanBounceCount) + 1) *
                 std::max(toEdge, Distance(target->Transform().Position().XY(), {origin.x, origin.y}));
    const auto effect = BloodLaserProjectileEffect::Rent(
        service_.bloodLaserEffectPool_, service_.bloodLaserBoundsCache_, BulletTemplate(), bounceCount,
        std::clamp(NewMetaSkillRuntime::KaleidoscopePreserveBounceChancePercent(), 0.f, 100.f));
    bool isFired = false;
    // Declared before the spawn so that a rented effect returns to the pool on failure or an
    // exception. After a successful spawn the bullet has it, and recycling it here would pull it
    // from under a flying laser.
    const ScopeExit giveBack([&] {
        if (!isFired) effect->Recycle();
    });
    isFired = BulletRuntimeSpawnUtility::Spawn(
        {.BulletObjectTemplate = BulletTemplate(),
         .BulletInfo = &info,
         .SourceObject = Tower->GetSource() ? Tower->GetSource() : OwnerObject.Get(),
         .SourceTower = Tower.Get(),
         .TargetObject = target,
         .SpawnPosition = origin,
         .Direction = direction,
         .LifeSpan = std::max(kShortestLaserLife, length / info.speed + kLaserLifeMargin),
         .OverrideLifeSpan = true,
         .ExtraRuntimeEffect = effect,
         .UseProvidedBulletInfoDirectly = true});
    if (!isFired) GameLog::LogWarning("正式战斗 血色激光发射失败。");
}

// ---- towers that change their bullets

void Binding::EnsureTowerMechanicSteannResources() {
    // Appends, so the list must be empty beforehand. A tier that fails to load is still stored as
    // an empty entry, because skipping it would shift the tiers after it and change their
    // percentages.
    for (std::int32_t tier = 1; tier <= kSteannTierCount; ++tier) {
        const auto bullet = Load<SceneObject>(Format("Prefabs/Bullet/Steann_Bullet_{0}", tier));
        if (!bullet) GameLog::LogWarning(Format("[Combat.Steann] 未找到 Steann_Bullet_{0}", tier));
        state_.bulletTemplates.push_back(bullet);
    }
    state_.spriteEffects = {std::make_shared<SteannHorizontalFlipEffect>()};
}

void Binding::EnsureTowerMechanicVenomSprayerResources() {
    state_.bulletTemplates = {Load<SceneObject>("Prefabs/Bullet/VenomSprayer_Bullet")};
    // The tower can still shoot after these early returns: a missing template falls back to the
    // default one, and with no sprite effects nothing is attached.
    if (!BulletTemplate()) return GameLog::LogWarning("[Combat.VenomSprayer] 未找到 VenomSprayer_Bullet");
    const auto* sprites = BulletTemplate()->TryGet<VenomSprayerBulletSpriteVariants>();
    if (!sprites || sprites->Variants().empty())
        return GameLog::LogWarning("[Combat.VenomSprayer] 未配置可用的随机 Sprite 变体");
    // Empty variants are left out here, so the random pick does not land on one.
    for (const Ref<Sprite>& sprite : sprites->Variants())
        if (sprite) state_.spriteEffects.push_back(std::make_shared<CachedSpriteOnSpawnEffect>(sprite.Get()));
    if (state_.spriteEffects.empty()) GameLog::LogWarning("[Combat.VenomSprayer] 随机 Sprite 变体全部为空");
}

SceneObject* Binding::ResolveMechanicBulletPrefab(SceneObject* defaultTemplate) {
    if (Is(Kind::Steann)) return ResolveSteannBulletPrefab(defaultTemplate);
    return BulletTemplate() ? BulletTemplate() : defaultTemplate;
}

SceneObject* Binding::ResolveSteannBulletPrefab(SceneObject* defaultTemplate) const {
    // The lower bound is passed in so that the range for the roll cannot be reversed. Limits of 23
    // and 48 percent give tiers 2 to 5; a maximum of 10 with a lowest tier of 2 gives 2 to 2.
    const auto tierOf = [](float percent, std::int32_t least) {
        return std::clamp(Rounded(percent / kSteannPercentPerTier), least, kSteannTierCount);
    };
    const std::int32_t lowest = tierOf(Config.minimumHealthPercentDamage, 1);
    const std::int32_t tier =
        Random::Shared().RangeInclusive(lowest, tierOf(Config.maximumHealthPercentDamage, lowest));
    const Ref<SceneObject>& bullet = state_.bulletTemplates.at(static_cast<std::size_t>(tier - 1));
    return bullet ? bullet.Get() : defaultTemplate;
}

// Reads the percentage back from the template that was chosen, so the damage matches the tier
// rolled earlier without storing the roll. The third template gives 30; the default template is
// not in the list and gives 0.
std::int32_t Binding::ResolveSteannPercent(const SceneObject* bulletTemplate) const {
    const auto& tiers = state_.bulletTemplates;
    const auto tier = std::ranges::find(tiers, bulletTemplate, &Ref<SceneObject>::Get);
    // The null check matters because tiers that failed to load are empty entries, and a null
    // template would match the first of them.
    if (!bulletTemplate || tier == tiers.end()) return 0;
    return kSteannPercentPerTier * static_cast<std::int32_t>(tier - tiers.begin() + 1);
}

void Binding::AttachMechanicRuntimeCapture(BulletRuntimeSpawnCapture& capture, SceneObject* bulletTemplate) {
    if (Is(Kind::Steann)) return AttachSteannRuntimeRules(capture, bulletTemplate);
    if (Is(Kind::VenomSprayer)) return AttachVenomSprayerRuntimeVisual(capture);
    // The remaining kinds get an effect for the first hit; when none is handed out the bullet
    // flies without it.
    if (auto effect = service_.seedActivations_.RentFirstHitEffect(OwnerObject.Get(), Entity, Config.kind,
                                                                   Config.seedActivationRadius))
        capture.RuntimeEffects.push_back(std::move(effect));
}

void Binding::AttachSteannRuntimeRules(BulletRuntimeSpawnCapture& capture,
                                       const SceneObject* bulletTemplate) const {
    const std::int32_t percent = ResolveSteannPercent(bulletTemplate);
    // A default bullet gets neither the damage rule nor the flip, as both belong to the numbered
    // templates.
    if (percent < 1) return;
    capture.HitRules.push_back({.Type = ProjectileHitRuleType::CurrentHealthPercentDamage,
                                .Percent = static_cast<float>(percent),
                                .SourceTower = Tower});
    // The list holds exactly the one flip effect put there when the resources were loaded, so
    // front() has something to return.
    capture.RuntimeEffects.push_back(state_.spriteEffects.front());
}

void Binding::AttachVenomSprayerRuntimeVisual(BulletRuntimeSpawnCapture& capture) const {
    // Rolled for each capture, and the effects themselves are shared between bullets rather than
    // copied.
    if (!state_.spriteEffects.empty())
        capture.RuntimeEffects.push_back(Random::Shared().Pick(state_.spriteEffects));
}

}  // namespace game
