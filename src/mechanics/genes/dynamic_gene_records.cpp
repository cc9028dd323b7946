/*
 * Classifies dynamic genes by content id and keeps the state that ties a gene to the hosts it acts
 * on. A source copies the gene's configuration once, and its links share that copy together with
 * the saved bounces. A link moves from Start through any number of Suspend and Resume calls to
 * Dispose, which withdraws what the link has placed on its host. Attribute changes go through
 * SetAttribute until then, under the lease and identity captured by Start. Effects that several
 * links may share at one host, such as gravity weight and the heal multiplier, are left to the
 * runtime to recompute.
 */
#include "mechanics/genes/dynamic_gene_records.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/statuses/gameplay_status_catalog.h"
#include "combat/statuses/periodic_healing_removal_service.h"
#include "combat/statuses/status_runtime_service.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/format.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/maps/special_terrain_tiles.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/genes/gene_runtime_utility.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"

namespace game {

namespace {

using enum DynamicGeneKind;
using enum DynamicGeneTraits::Targets;

constexpr bool kOnePerTarget = true;

// Rows are found by exact content id. A row that ends early, such as the one for P_BloodWhip,
// takes the remaining values from the member defaults of DynamicGeneTraits.
constexpr DynamicGeneTraits kTraits[] = {
    {"P_BlackHoleDriver", BlackHoleDriver, Nobody},
    {"P_BloodIcePick", BloodIcePick},
    {"P_BloodleadIngot", BloodleadIngot, Nobody},
    {"P_BloodPact", BloodPact, Towers, kOnePerTarget},
    {"P_BloodWhip", BloodWhip},
    {"P_BlossomMirror", BlossomMirror},
    {"P_BouquetVase", BouquetVase},
    {"P_CoinAmulet", CoinAmulet, TowersAndGenes},
    {"P_CoinCoil", CoinCoil, TowersAndGenes},
    {"P_ColdVault", ColdVault},
    {"P_EternalTentacle", EternalTentacle, TowersAndGenes, kOnePerTarget},
    {"P_FrozenBloom", FrozenBloom},
    {"P_GildedShadow", GildedShadow, LinkableWeapons},
    {"P_GlacialCup", GlacialCup, Guards},
    {"P_GlassWateringCan", GlassWateringCan, Weapons},
    {"P_GoldenAlchemicPot", GoldenAlchemicPot, Nobody},
    {"P_GravityAnchor", GravityAnchor, TowersAndGenes, kOnePerTarget},
    {"P_GrowthHormone", GrowthHormone},
    {"P_Harden", Harden, TowersAndGenes, kOnePerTarget},
    {"P_IcePiercer", IcePiercer},
    {"P_IronbloodCage", IronbloodCage, TowersAndGenes, kOnePerTarget},
    {"P_IronBloodfang", IronBloodfang},
    {"P_LeadShadow", LeadShadow, LinkableWeapons},
    {"P_LizardTails", LizardTails, TowersAndGenes},
    {"P_MechaNest", MechaNest, Guards},
    {"P_PhantomRecycler", PhantomRecycler, Weapons},
    {"P_PhantomWeight", PhantomWeight, TowersAndGenes},
    {"P_RainforestCycler", RainforestCycler, AllButWalls},
    {"P_SagePaddle", SagePaddle},
    {"P_ShadowClip", ShadowClip, Weapons},
    {"P_ShadowMaker", ShadowMaker, LinkableWeapons},
    {"P_ShadowRefraction", ShadowRefraction, Weapons},
    {"P_SoulCage", SoulCage, TowersAndGenes},
    {"P_SpaceEngine", SpaceEngine, Towers, kOnePerTarget},
    {"P_SuctionCup", SuctionCup, Guards},
    {"P_TemperedGlass", TemperedGlass, TowersAndGenes},
    {"P_ThornNest", ThornNest, TowersAndGenes},
    {"P_ValuationCube", ValuationCube, Valuables},
    {"P_WateringCan", WateringCan, Weapons},
    {"P_WhiteLily", WhiteLily, TowersAndGenes},
    {"P_YggdrasilSeed", YggdrasilSeed, Nobody},
};

// The tower wins when both are given. Missing data counts as rank 0, and the gene must not be null
// when there is no tower, which Accepts makes sure of.
std::int32_t RankLevelOf(const TowerBase* tower, const GeneBase* gene) {
    if (tower) return tower->Data() ? static_cast<std::int32_t>(tower->Data()->RankLevel) : 0;
    return gene->Data() ? gene->Data()->RankLevel : 0;
}

}  // namespace

// An id without a row gets the default traits instead of an error. Both the table and the fallback
// have static storage, so the reference stays valid for as long as the program runs.
const DynamicGeneTraits& DynamicGeneTraits::Of(std::string_view contentId) {
    static constexpr DynamicGeneTraits kOther;
    const auto found = std::ranges::find(kTraits, contentId, &DynamicGeneTraits::contentId);
    return found != std::end(kTraits) ? *found : kOther;
}

bool DynamicGeneTraits::Accepts(const TowerBase* tower, const GeneBase* gene) const {
    if (!tower && !gene) return false;
    switch (targets) {
        case Nobody: return false;
        case Towers: return tower != nullptr;
        // The check at the top has already ruled out that both are null, so whatever is left is
        // accepted.
        case TowersAndGenes: return true;
        case Weapons: return GeneRuntimeUtility::IsWeapon(tower);
        case LinkableWeapons:
            return tower && GuardTowerRules::IsLinkableWeaponTower(tower) && !tower->IsWall();
        case AllButWalls: return tower && !tower->IsWall();
        case Guards: return tower && GuardTowerRules::IsGuardFamilyTowerId(tower->ContentId());
        // An item without data has rank 0 and is therefore refused.
        case Valuables: return RankLevelOf(tower, gene) >= 2;
    }
    return false;
}

// Returns the whole steps reached and keeps the rest for the next call: a remainder of 3 plus 12
// at a step of 5 gives 3 steps and leaves 0. The sum is 64 bits wide, so a full 32-bit amount on
// top of a remainder cannot overflow.
std::int64_t StepProgress::Add(std::int64_t amount, std::int32_t step) {
    // This avoids a division by zero. The amount is dropped and the remainder stays as it was.
    if (step <= 0) return 0;
    const std::int64_t total = remainder + amount;
    remainder = total % step;
    return total / step;
}

// ---- the source

DynamicGeneSource::DynamicGeneSource(GeneBase& gene, EntityHandle entity, const GeneDefinition& definition)
    : Gene(&gene),
      ObjectId(gene.Object().InstanceId()),
      Entity(entity),
      ContentId(gene.ContentId()),
      Traits(DynamicGeneTraits::Of(ContentId)),
      VirtualCoinKey(VirtualCoinManager::CreateSourceKey()),
      Definition(definition) {
    // A group that the definition lacks keeps its member defaults, so rule code can read every
    // group without asking whether it exists. In the initializers above, Traits reads the
    // ContentId member, so ContentId has to stay declared before it in the class.
    if (definition.armorHealing) ArmorHealing = *definition.armorHealing;
    if (definition.weightConfiguration) WeightConfiguration = *definition.weightConfiguration;
    if (definition.dynamicAttributes) DynamicAttributes = *definition.dynamicAttributes;
    if (definition.lens) LensConfiguration = *definition.lens;
    if (definition.plant) Plant = *definition.plant;
    if (definition.resourceProgress) ResourceProgress = *definition.resourceProgress;
    if (definition.roundRewards) RoundRewards = *definition.roundRewards;
    if (definition.frozenKill) FrozenKill = *definition.frozenKill;
    if (definition.guard) Guard = *definition.guard;
}

// The strict test: a source that was released, or whose component is disabled, no longer acts even
// if the gene is still on the field.
bool DynamicGeneSource::IsUsable() const {
    return !IsReleased && DynamicGeneLink::IsActiveHost(Gene.Get()) && Gene->IsActiveAndEnabled();
}

// The looser test, which ignores IsReleased and the component's enabled state. It suits growth
// that belongs to the gene itself.
bool DynamicGeneSource::IsAvailableOnField() const {
    return DynamicGeneLink::IsActiveHost(Gene.Get()) && Gene->Object().IsActive();
}

SceneObject* DynamicGeneSource::Object() const {
    return Gene ? &Gene->Object() : nullptr;
}

// Read from the tiles at each call, so moving the gene needs no update here. A gene that is gone
// counts once.
std::int32_t DynamicGeneSource::SnowMultiplier() const {
    return Gene ? SnowAmplifierTiles::GetMultiplier(Object()) : 1;
}

// Callers pass the unmultiplied amount; the snow multiplier is applied here and must not be
// applied before.
void DynamicGeneSource::PublishVirtualCoins(std::int32_t coins) const {
    VirtualCoinManager::SetSourceValue(VirtualCoinKey, MultiplySaturating(coins, SnowMultiplier()), ObjectId);
}

// ---- the link

DynamicGeneLink::DynamicGeneLink(DynamicGeneRuntimeService& runtime,
                                 std::shared_ptr<DynamicGeneSource> source, FieldItem& host,
                                 const AbilitySystemComponent& system, std::int32_t applicationCount,
                                 std::span<const UnitId> route)
    : Source(std::move(source)),
      Host(&host),
      Tower(host.Object().TryGet<TowerBase>()),
      TargetObjectId(host.Object().InstanceId()),
      TargetEntity(system.Owner()),
      ApplicationCount(std::max(1, applicationCount)),
      Route(route.begin(), route.end()),
      runtime_(runtime) {
    // Other kinds keep the defaults of the class. Both values must be settled before the first
    // SetAttribute, because Dispose withdraws the attribute with the same pair.
    if (Is(SpaceEngine)) Property = EUnitProperty::AttackRange;
    if (Is(SpaceEngine) || Is(PhantomRecycler)) BonusType = EPropertyBonusType::AddValue;
}

SceneObject* DynamicGeneLink::Target() const {
    return Host ? &Host->Object() : nullptr;
}

// The constructor holds ApplicationCount at 1 or more, so scaling cannot turn a value into zero or
// flip its sign.
std::int32_t DynamicGeneLink::Scaled(std::int32_t value) const {
    return MultiplySaturating(value, ApplicationCount);
}

// The system is looked up through the entity handle at each call and not cached, so callers must
// be ready for null once it is gone or not operational.
AbilitySystemComponent* DynamicGeneLink::TryAbilitySystem() const {
    AbilitySystemComponent* system = runtime_.Session().world.Entities().TryGetAbilitySystem(TargetEntity);
    return system && system->IsOperational() ? system : nullptr;
}

// Serves both ends of a link, the gene as well as its host. A null item counts as inactive.
bool DynamicGeneLink::IsActiveHost(const FieldItem* host) {
    return host && !host->IsDead() && !host->IsTemporarilyDisabled() && !host->IsMortgaged();
}

// Both ends must be active and the host's ability system operational. Once disposed_ is set this
// is false, which the last steps of Dispose rely on.
bool DynamicGeneLink::IsUsable() const {
    return !disposed_ && TryAbilitySystem() && IsActiveHost(Source->Gene.Get()) && IsActiveHost(Host.Get());
}

// Route is part of the identity, so the same gene reaching a host by two paths yields two
// different sources. The gene is dereferenced, so it must still exist.
AttributeSourceIdentityPtr DynamicGeneLink::CreateIdentity(std::string_view ruleId,
                                                           std::string_view instanceKey) const {
    const GameplayUnitDefinition& definition = *Source->Gene->AttributeDefinition();
    return AttributeSourceIdentity::Create({.ruleId = ruleId,
                                            .instanceKey = instanceKey,
                                            .originalUnit = Source->Gene->Persistence()->LogicalId(),
                                            .runSourceId = {},
                                            .contentId = definition.Id(),
                                            .contentVersion = definition.Version(),
                                            .route = Route});
}

void DynamicGeneLink::Start() {
    // Checked before anything is applied, so a failed start leaves no effect behind.
    if (!Host->UnitState())
        ThrowInvalidOperation(Host->ContentId() + " has no state that a gene could act on.");
    // The lease, the state and the identity come before the switch, because SetAttribute returns
    // without a word while attributeState_ is empty and the EternalTentacle case calls it.
    attributeLease_ = Host->UnitState()->CaptureHostLease();
    attributeState_ = Host->BoundUnitState();
    attributeIdentity_ = CreateIdentity("Gene.DynamicAttribute", "LinkedAttribute");
    RefreshPeriodicHealing();
    switch (Source->Traits.kind) {
        case GravityAnchor: runtime_.RefreshGravityAnchorWeight(Target()); break;
        case BouquetVase: BouquetIdentity = CreateIdentity("Growth.BouquetVase", "Attack"); break;
        case SagePaddle:
            // Dispose saved these under the host's object id, so a host that is linked again
            // during the same combat goes on with its bounces. The end of combat clears the
            // records.
            if (const auto saved = Source->SavedBounce.find(TargetObjectId);
                saved != Source->SavedBounce.end()) {
                Progress = saved->second.progress;
                RuntimeStacks = saved->second.stacks;
            }
            break;
        case Harden:
        case IronbloodCage:
            // The handler's return value replaces the armor change. It captures this, so the
            // subscription must be cut before the link goes away, which Dispose does first among
            // its releases.
            armorSubscription_ = Host->OnArmorChanging.Subscribe(
                [this](std::int32_t amount) { return OnArmorChanging(amount); });
            break;
        case EternalTentacle:
            RefreshHealMultiplier();
            // The configured penalty is positive and is submitted with its sign turned: 20 becomes
            // -20. A host that is a gene gets only the heal multiplier.
            if (Tower) SetAttribute(-Source->ArmorHealing.attackPenaltyPercent);
            break;
        default: break;
    }
}

// Only the attribute is set to zero. The lease and identity stay, so a later SetAttribute can
// submit again without another Start.
void DynamicGeneLink::Suspend() {
    SetAttribute(0);
    if (Is(GravityAnchor)) runtime_.RefreshGravityAnchorWeight(Target());
}

// The attribute that Suspend set to zero is not submitted here; it returns with the next
// SetAttribute call.
void DynamicGeneLink::Resume() {
    RefreshPeriodicHealing();
    if (Is(GravityAnchor)) runtime_.RefreshGravityAnchorWeight(Target());
    if (appliedHealMultiplier_) runtime_.RefreshHealMultiplier(Host.Get());
}

// Only counters move over; leases, effects and subscriptions belong to the link that created them.
// RuntimeStacks and ownRage_ must travel together, or armor the host already had would look like a
// rise and be offered to a blood pact again.
void DynamicGeneLink::TakeOver(const DynamicGeneLink& former) {
    Progress = former.Progress;
    RuntimeStacks = former.RuntimeStacks;
    Elapsed = former.Elapsed;
    ownRage_ = former.ownRage_;
}

void DynamicGeneLink::SetAttribute(float magnitude, std::vector<AttributeDependencyInput> dependencies) {
    // An equal magnitude is skipped only when no dependencies are given. With them it is submitted
    // anyway, because the inputs can differ while the result is the same.
    if (disposed_ || !attributeState_ || (dependencies.empty() && magnitude == RequestedAttributeMagnitude))
        return;
    // NaN equals nothing, so it always gets past the comparison above and is stopped here, before
    // it is stored.
    if (!std::isfinite(magnitude)) ThrowArgument("动态来源输入必须有限。");
    RequestedAttributeMagnitude = magnitude;
    // A refused submission is recorded as zero, so the next call with the same nonzero magnitude
    // tries again instead of being skipped as unchanged.
    if (!attributeState_->SubmitFieldAttribute(attributeLease_, attributeIdentity_, Property, BonusType,
                                               magnitude, std::move(dependencies)))
        RequestedAttributeMagnitude = 0;
}

void DynamicGeneLink::SetDynamicAttribute(float magnitude, std::string_view inputKey,
                                          const GameplayModifierValue& input,
                                          const GameplayModifierValue& secondary,
                                          const UnitState* inputOwner) {
    // SetAttribute does not skip calls that carry dependencies, so repeats have to be filtered
    // here. A new input goes through even if rounding to steps left the magnitude the same.
    if (magnitude == RequestedAttributeMagnitude && input == lastDependencyInput_ &&
        secondary == lastDependencySecondary_)
        return;
    lastDependencyInput_ = input;
    lastDependencySecondary_ = secondary;

    // Without an input owner the inputs are booked under an empty id with version 0.
    const UnitId owner = inputOwner ? inputOwner->Id() : UnitId();
    const std::int64_t ownerVersion = inputOwner ? inputOwner->Version() : 0;
    const UnitId gene = Source->Gene->Persistence()->LogicalId();
    const std::int64_t version = Source->Gene->UnitState() ? Source->Gene->UnitState()->Version() : 0;
    const DynamicAttributeGeneConfiguration& formula = Source->DynamicAttributes;
    // The first two inputs belong to the owner of the measured value, and the rest to the gene,
    // each with its unit's version. A setting that starts to affect the formula needs its own
    // entry here to be recorded as an input.
    SetAttribute(magnitude,
                 {
                     {owner, inputKey, ownerVersion, input},
                     {owner, "Formula.SecondaryInput", ownerVersion, secondary},
                     {gene, "Formula.ApplicationCount", version, ApplicationCount},
                     {gene, "Formula.CoinsPerStep", version, formula.coinsPerStep},
                     {gene, "Formula.FruitsPerStep", version, formula.fruitsPerStep},
                     {gene, "Formula.MissingHpPerStep", version, formula.missingHpPerStep},
                     {gene, "Formula.CellsPerStep", version, formula.cellsPerStep},
                     {gene, "Formula.WeightPerStep", version, formula.weightPerStep},
                     {gene, "Formula.AttackPercentPerStep", version, formula.attackPercentPerStep},
                     {gene, "Formula.LowHpThresholdPercent", version, formula.lowHpThresholdPercent},
                     {gene, "Formula.LowHpAttackPercent", version, formula.lowHpAttackPercent},
                     {gene, "Formula.RangePerWeightStep", version, formula.rangePerWeightStep},
                     {gene, "Formula.MaximumRangeBonus", version, formula.maximumRangeBonus},
                 });
}

void DynamicGeneLink::RefreshPeriodicHealing() {
    if (!HealsPeriodically()) return;
    AbilitySystemComponent* system = TryAbilitySystem();
    const bool isActive = system && system->TryGetActiveEffect(periodicHealingEffect_);
    // Compares what runs with what should run, so repeated calls do not stack effects. Past both
    // returns the link is usable, which means that system is not null.
    if (isActive == IsUsable()) return;
    if (isActive) return RemovePeriodicHealing();

    const ArmorHealingGeneConfiguration& healing = Source->ArmorHealing;
    const StatusSession& session = runtime_.Session();
    // Each tick heals at least 1 before scaling: a configured 0 with an application count of 3
    // heals 3.
    const EffectApplyResult result =
        system->ApplyEffect(session.services.StatusRuntime()->Definitions().Regeneration->CreatePeriodicSpec(
            session.SourceOf(Source->Entity), healing.healingInterval,
            static_cast<float>(Scaled(std::max(1, healing.healingPerTick)))));
    // The handle is stored only after success. Carrying on without a valid one would leave an
    // effect that RemovePeriodicHealing could not find.
    if (!result.Succeeded() || !result.handle.IsValid())
        ThrowInvalidOperation(Format("{0} 周期治疗施加失败：{1}/{2}", Source->ContentId,
                                     static_cast<int>(result.status), static_cast<int>(result.rejectReason)));
    periodicHealingEffect_ = result.handle;
}

void DynamicGeneLink::RemovePeriodicHealing() {
    // The handle is cleared before the removal, so a second call does nothing.
    if (const EffectHandle effect = std::exchange(periodicHealingEffect_, {}); effect.IsValid())
        runtime_.Session().services.HealingRemovals()->Remove(TryAbilitySystem(), effect, Source->Entity);
}

void DynamicGeneLink::RefreshHealMultiplier() {
    if (!Is(EternalTentacle)) return;
    const bool isUsable = IsUsable();
    // The runtime recomputes only when the state flips. During Dispose the link is already
    // unusable, so a multiplier that was applied is withdrawn exactly once.
    if (std::exchange(appliedHealMultiplier_, isUsable) != isUsable)
        runtime_.RefreshHealMultiplier(Host.Get());
}

// Returns the change the host's armor will really get. Harden multiplies losses as well as gains:
// with a multiplier of 1.5, 10 becomes 15 and -10 becomes -15.
std::int32_t DynamicGeneLink::OnArmorChanging(std::int32_t amount) {
    if (!IsUsable()) return amount;
    const ArmorHealingGeneConfiguration& rule = Source->ArmorHealing;
    if (Is(Harden)) return ToInt32(rule.armorMultiplier * static_cast<float>(amount));
    // For IronbloodCage a loss passes unchanged, while a gain becomes healing and adds no armor.
    // With 25 armor, a step of 10 and 3 healing per step, the host recovers 6 and the odd 5 are
    // not kept.
    if (amount <= 0) return amount;
    const std::int32_t healed =
        MultiplySaturating(WholeSteps(amount, rule.armorPerHealingStep), rule.healingPerStep);
    if (healed > 0) Host->RecoverHp(healed);
    return 0;
}

// Only a rise is offered to a blood pact, and what a pact took never reaches the tower later. A tower that
// sleeps holds no rage, but its armor is still the same when it wakes.
void DynamicGeneLink::RefreshArmorRage(bool inCombat) {
    // RuntimeStacks and ownRage_ are left alone here, so waking up with the same armor is not
    // taken for a rise.
    if (inCombat && !IsUsable()) return HoldRage(0);
    const ArmorHealingGeneConfiguration& rule = Source->ArmorHealing;
    const std::int32_t stacks =
        inCombat
            ? Scaled(MultiplySaturating(WholeSteps(Tower->Armor(), rule.armorPerRageStep), rule.ragePerStep))
            : 0;
    // Stores the new total and compares it with the last one. From 3 to 5 stacks the rise is 2; if
    // a pact absorbs it, ownRage_ stays at 3. Outside combat the total is 0, which clears the
    // rage.
    const std::int32_t rise = stacks - std::exchange(RuntimeStacks, stacks);
    if (rise < 0)
        ownRage_ = std::min(ownRage_, stacks);
    else if (rise > 0 && !runtime_.TryAbsorbGeneRage(Tower.Get(), rise))
        ownRage_ = stacks;
    HoldRage(ownRage_);
}

void DynamicGeneLink::HoldRage(std::int32_t stacks) {
    // Only a change is passed on. The new value is remembered even if the tower or the gene is
    // gone.
    if (std::exchange(heldRage_, stacks) == stacks || !Tower || !Source->Gene) return;
    runtime_.Session().services.TowerMechanics()->Modifiers()->SetDynamicGeneTemporaryRage(
        Tower.Get(), Source->Object(), stacks, true);
}

// Several at one gun let its phantoms stay longer. If each of them rolled as well, they would multiply.
std::int32_t DynamicGeneLink::GetExtraPhantomCount(GuardPhantomService&, TowerBase&) {
    if (!Is(GildedShadow) || !IsUsable() || !runtime_.IsStrongestOfItsKind(*this)) return 0;
    const GuardGeneConfiguration& rule = Source->Guard;
    const std::int32_t steps =
        WholeSteps(VirtualCoinManager::EffectiveCoin(), rule.coinsPerExtraPhantomChanceStep);
    // Only whole coin steps raise the chance: 120 coins at a step of 50 and 0.1 per step give 0.2.
    const float chance = rule.extraPhantomChancePerCoinStep * static_cast<float>(steps);
    std::int32_t extra = 0;
    // Each application rolls for itself, so two applications at one extra phantom each can yield
    // 0, 1 or 2.
    for (std::int32_t roll = 0; roll < ApplicationCount; ++roll)
        if (Random::Shared().Chance(chance)) extra = AddSaturating(extra, rule.extraPhantomCount);
    return extra;
}

void DynamicGeneLink::Dispose() {
    // A second call ends here. The flag also makes IsUsable false and SetAttribute inert for
    // everything below.
    if (std::exchange(disposed_, true)) return;
    RequestedAttributeMagnitude = 0;
    armorSubscription_.Disconnect();
    // Saved while the counters are still there, for a new link to the same host to pick up in
    // Start.
    if (Is(SagePaddle) && Host) Source->SavedBounce[TargetObjectId] = {Progress, RuntimeStacks};

    // Each release is a step of its own and ThrowIfFailed comes last, so one failure is reported
    // only after the other releases have had their turn.
    CombatCleanupBatch batch;
    // The identity is set by Start, so a link that never got that far has nothing to withdraw. The
    // zero goes straight to the state because SetAttribute refuses a disposed link.
    if (attributeIdentity_)
        batch.Run([this] {
            attributeState_->SubmitFieldAttribute(attributeLease_, attributeIdentity_, Property, BonusType,
                                                  0);
        });
    batch.Run([this] { RemovePeriodicHealing(); });
    batch.Dispose(ShadowRefraction);
    batch.Run([this] { HoldRage(0); });
    // Runs with disposed_ already set, so this link reports itself unusable while the runtime
    // recomputes the weight.
    if (Is(GravityAnchor)) batch.Run([this] { runtime_.RefreshGravityAnchorWeight(Target()); });
    batch.Run([this] { DynamicGeneGuardRuntimeService::ReleaseGuardGeneLink(*this); });
    batch.Run([this] { RefreshHealMultiplier(); });
    batch.ThrowIfFailed();
}

}  // namespace game
