/*
 * Turns a gene into a lens that acts on passing bullets through one of three collision relays:
 * split, shade or focus. The constructor picks the relay from the configuration, and Refresh sets
 * it up or takes it back whenever the number of effect copies changes, with 0 copies standing for
 * an unusable source. The focus relay calls back into the binding, once to ask for the damage
 * bonus and once for a passing bullet, which may activate seeds or gain a wound rule. Virtual
 * coins are registered and withdrawn together with the relays.
 */
#include "mechanics/genes/gene_lens_binding.h"

#include "combat/content/genes/gene_rules.h"
#include "combat/statuses/frozen_effect_service.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/numbers.h"
#include "engine/scene/world.h"
#include "field/bullets/bullet_runtime.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/maps/special_terrain_tiles.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "seeds/fruit_damage_runtime_utility.h"
#include "seeds/seed_activation.h"
#include "seeds/seed_manager.h"

namespace game {

namespace {

// Holds nothing but the duration, so one instance can serve many bullets at once.
class GeneLensFreezeOnHitRuntimeEffect final : public IBulletRuntimeEffect {
public:
    explicit GeneLensFreezeOnHitRuntimeEffect(float seconds) : freezeDuration_(seconds) {}

    void OnHit(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld&) override {
        constexpr float kMassFactor = 2;
        // The object that was hit may be a part of the enemy, so the search goes upward from it. A
        // target without an enemy or without frozen effects is left alone, and whether the freeze
        // took hold is not used.
        EnemyBase* enemy = hit.TargetObject ? hit.TargetObject->TryGetAbove<EnemyBase>() : nullptr;
        if (bool applied = false; enemy && enemy->FrozenEffects())
            enemy->FrozenEffects()->TryApply(enemy, bullet.Refs.SourceTower.Get(),
                                             bullet.SourceObjectOrTower(), freezeDuration_, kMassFactor,
                                             false, applied);
    }

private:
    float freezeDuration_;
};

// All bullets that its lens splits off share one effect.
class GeneLensFreezeExtraEffectProvider final : public ISplitLensExtraRuntimeEffectProvider {
public:
    explicit GeneLensFreezeExtraEffectProvider(float seconds)
        : runtimeEffect_(std::make_shared<GeneLensFreezeOnHitRuntimeEffect>(seconds)) {}

    void AppendSplitRuntimeEffects(std::vector<BulletEffectPtr>& effects) override {
        effects.push_back(runtimeEffect_);
    }

private:
    BulletEffectPtr runtimeEffect_;
};

}  // namespace

GeneLensBinding::GeneLensBinding(GeneBase& gene, std::int32_t virtualCoinKey,
                                 const LensGeneConfiguration& configuration,
                                 std::function<bool()> isSourceUsable)
    : gene_(&gene),
      virtualCoinKey_(virtualCoinKey),
      configuration_(configuration),
      isSourceUsable_(std::move(isSourceUsable)) {
    // The first match wins: a configuration with both splits and bounces becomes a split lens, and
    // one with neither becomes a focus lens. Just one of the three pointers is set, and the later
    // code goes by which one it is.
    if (configuration.splitCount > 0)
        split_ = &gene.Object().GetOrAdd<SplitLensCollisionRelay>();
    else if (configuration.maxBounceCount > 0)
        shade_ = &gene.Object().GetOrAdd<ShadePlateCollisionRelay>();
    else
        focus_ = &gene.Object().GetOrAdd<FocusLensCollisionRelay>();
    // Off at first, so that a plate whose source is not yet usable does nothing until Refresh sets
    // it up.
    if (shade_) shade_->SetEnabled(false);
    if (configuration.frozenDuration > 0)
        freezeProvider_ = std::make_unique<GeneLensFreezeExtraEffectProvider>(configuration.frozenDuration);
    Refresh();
}

// Takes nothing back from the relay or the coin manager. Dispose does that and must come first,
// since the focus relay has been given a pointer to this binding.
GeneLensBinding::~GeneLensBinding() = default;

std::int32_t GeneLensBinding::EffectCopies() const {
    return gene_ ? SnowAmplifierTiles::GetMultiplier(&gene_->Object()) : 1;
}

// Cheap to call often, as an unchanged count returns at once. Going from 1 copy to 2 releases and
// sets up anew, from 2 to 0 only releases. appliedCopies_ takes the new value before
// ConfigureRelays reads it.
void GeneLensBinding::Refresh() {
    const std::int32_t copies = IsUsable() ? EffectCopies() : 0;
    if (copies == appliedCopies_) return;
    if (std::exchange(appliedCopies_, copies) > 0) ReleaseRelays();
    if (copies > 0) ConfigureRelays();
}

void GeneLensBinding::Dispose() {
    disposed_ = true;
    Refresh();
}

void GeneLensBinding::ConfigureRelays() {
    if (focus_) {
        // The bonus is handed over as a function, not a number, because weight and coins can
        // change while the count of copies does not.
        focus_->Initialize(0, [this] { return ResolveDamageBonus(); });
        focus_->AddPassThroughHandler(this);
    }
    if (split_) {
        // Copies multiply the number of splits but not the reduction: 3 splits with 2 copies give
        // 6, each with the configured reduction.
        split_->Retain(configuration_.splitDamageReductionPercent,
                       MultiplySaturating(configuration_.splitCount, appliedCopies_));
        if (freezeProvider_) split_->AddExtraRuntimeEffectProvider(freezeProvider_.get());
    }
    // Here copies raise both values, so a bonus of 25 percent and 2 bounces become 50 percent and
    // 4 bounces with 2 copies.
    if (shade_)
        shade_->Initialize(configuration_.damageBonusPercent * static_cast<float>(appliedCopies_),
                           MultiplySaturating(configuration_.maxBounceCount, appliedCopies_));
    if (configuration_.virtualCoins > 0)
        VirtualCoinManager::SetSourceValue(virtualCoinKey_,
                                           MultiplySaturating(configuration_.virtualCoins, appliedCopies_),
                                           gene_->Object().InstanceId());
}

// Mirrors ConfigureRelays; whatever is added there must be taken back here, or it would pile up
// with each change of copies.
void GeneLensBinding::ReleaseRelays() {
    if (focus_) {
        focus_->RemovePassThroughHandler(this);
        focus_->Configure(0);
        focus_->SetEnabled(false);
    }
    if (split_) {
        split_->RemoveExtraRuntimeEffectProvider(freezeProvider_.get());
        split_->Release();
    }
    if (shade_) shade_->SetEnabled(false);
    if (configuration_.virtualCoins > 0) VirtualCoinManager::Unregister(virtualCoinKey_);
}

// The sources replace each other and are not summed: coins win over weight, and weight over the
// fixed percentage. The result is multiplied by the current copies, so 20 percent with 2 copies
// gives 40.
float GeneLensBinding::ResolveDamageBonus() const {
    if (!IsUsable()) return 0;
    float bonus = configuration_.damageBonusPercent;
    if (configuration_.weightPerDamageStep > 0)
        bonus = LensDamageRules::FromWeight(configuration_, WeightManager::GetWeight(&gene_->Object()));
    if (configuration_.coinsPerDamageStep > 0)
        bonus = LensDamageRules::FromCoins(configuration_, VirtualCoinManager::EffectiveCoin());
    return bonus * static_cast<float>(EffectCopies());
}

void GeneLensBinding::OnRuntimeBulletPass(FocusLensCollisionRelay&, BulletRuntime& bullet, Vector2 point) {
    if (!IsUsable()) return;
    // A lens that activates seeds never adds wounds, even if its configuration has both.
    if (configuration_.seedActivationRadius > 0)
        return ActivateSeeds(point, bullet.Refs.SourceTower.Get(), bullet.Combat.Damage);
    if (configuration_.woundStacks <= 0) return;
    ProjectileHitRuleSpec wound;
    wound.Type = ProjectileHitRuleType::WoundOnHit;
    wound.Stacks = MultiplySaturating(configuration_.woundStacks, EffectCopies());
    wound.SourceTower = bullet.Refs.SourceTower;
    bullet.HitRules.Add(wound);
}

// The tower may be null, and the seeds are then activated without one. Copies play no part here.
void GeneLensBinding::ActivateSeeds(Vector2 point, TowerBase* tower, std::int32_t damage) {
    SeedManager* seeds = SeedManager::TryGetExisting();
    const double now = gene_->Clock().Time();
    if (!seeds || now < nextSeedActivationTime_ || !gene_->Services()) return;
    // Set before the search, so a pass that finds no seed uses up the interval too. With an
    // interval of 0.5, a pass at 10.0 blocks those before 10.5.
    nextSeedActivationTime_ = now + configuration_.seedActivationInterval;
    const auto services = gene_->Services();
    const float radius = configuration_.seedActivationRadius;
    const std::string towerId = tower ? tower->SpecifiedID() : "";
    const std::int32_t towerEntityId = tower ? tower->Persistence()->EntityID() : 0;

    std::int32_t fruitMultiplier = 1;
    float damageBonusPercent = 0;
    FruitDamageRuntimeUtility::ResolveFruitBonuses(tower, fruitMultiplier, damageBonusPercent);
    SeedActivationBuffers found;
    seeds->QuerySeedsInRadiusNonAlloc(point, radius, found.seeds);
    // Each handle is looked up again when its turn comes, and its distance measured exactly, so a
    // seed that is gone by then or lies outside the circle is passed over. Only seeds that were
    // really activated get a lightning target.
    for (const SeedHandle& handle : found.seeds) {
        SeedReadonlyData seed;
        if (seeds->TryGetReadonly(handle, seed) && (seed.Position - point).Length() <= radius &&
            seeds->ActivateSeedFromStoredSource(handle, true, fruitMultiplier, damage, towerId, tower,
                                                towerEntityId, damageBonusPercent))
            found.activatedPositions.emplace_back(seed.Position);
    }
    services->TowerMechanics()->SeedActivations()->LightningPool()->Play(Vector3(point),
                                                                         found.activatedPositions, false);
}

}  // namespace game
