// What dynamic genes do in every frame, and what others ask of them.
#include "combat/content/genes/gene_rules.h"
#include "core/language/localization_kit.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/format.h"
#include "engine/base/numbers.h"
#include "field/entities/gene_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_map_path_finder.h"
#include "field/grid/grid_unit.h"
#include "mechanics/genes/dynamic_gene_records.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/towers/guard_formation_registry.h"
#include "mechanics/weight/weight_manager.h"
#include "player/weapon_skill_artificial_heart.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "seeds/seed_world_driver.h"

namespace game {

namespace {

using enum DynamicGeneKind;
using Formula = DynamicAttributeContributionRules;

// A dynamic attribute for one application of the gene, and what it was computed from.
struct Reading {
    // The contribution before it is scaled by the application count.
    float value = 0;
    std::string_view inputKey;
    GameplayModifierValue input;
    // The second number of the formula, such as the cell size or the maximum health, and 0 where
    // there is none.
    GameplayModifierValue secondary = 0;
    // Stays null where the input belongs to no unit, as with coins and fruits.
    const UnitState* inputOwner = nullptr;
};

Reading ReadDistanceToPrincess(const DynamicGeneLink& link) {
    const GridMapManager* map = GridMapManager::TryGetExisting();
    const float cellSize = map ? map->cellSize() : 1;
    const PlayerController* princess = PlayerController::MainPlayer();
    // Without a player this is still a reading, of value 0, so that an earlier bonus is
    // overwritten. An empty result would leave it in place.
    if (!princess) return {0, "Player.Distance", 0.0f, cellSize, link.Host->UnitState()};
    const GridUnit* unit = link.Host->gridUnit.Get();
    // A host with a cell group is measured from the centre of that group, others from their own
    // position.
    const Vector2 position =
        unit && unit->CellsGroup() ? unit->CellsGroup()->Center() : link.Host->Transform().Position().XY();
    const float distance = (princess->Transform().Position().XY() - position).Length();
    return {Formula::FromDistance(link.Source->DynamicAttributes, distance, cellSize), "Player.Distance",
            distance, cellSize, link.Host->UnitState()};
}

// Empty for a gene without a dynamic attribute.
std::optional<Reading> ReadDynamicAttribute(const DynamicGeneLink& link) {
    // Some kinds read the gene's own state and others that of its host, so the owner of the input
    // has to be chosen to match. RefreshDynamicGeneAttribute asks only for usable links, and the
    // gene is dereferenced here without a check.
    const DynamicAttributeGeneConfiguration& rule = link.Source->DynamicAttributes;
    const GeneBase& gene = *link.Source->Gene;
    const FieldItem& host = *link.Host;
    switch (rule.kind) {
        case DynamicAttributeKind::None: break;
        case DynamicAttributeKind::PhantomRecyclerAttackGrowth: {
            const UnitState* state = gene.UnitState();
            const auto growth = static_cast<float>(state ? state->PhantomRecyclerAttackGrowthBonus() : 0);
            return Reading{growth, UnitFacts::PhantomRecyclerAttackGrowthBonusKey, growth, 0, state};
        }
        case DynamicAttributeKind::EternalTentacleAttackPenalty: {
            // The configured percentage is positive and is turned into a loss here: 20 becomes
            // -20. A host that is no tower gets 0.
            const float penalty = link.Tower ? -link.Source->ArmorHealing.attackPenaltyPercent : 0;
            return Reading{penalty, "Formula.Constant", penalty, 0, gene.UnitState()};
        }
        case DynamicAttributeKind::CoinsToAttack: {
            const std::int32_t coins = VirtualCoinManager::EffectiveCoin();
            return Reading{Formula::FromCoins(rule, coins), "Run.EffectiveCoin", coins};
        }
        case DynamicAttributeKind::FruitsToAttack: {
            const SeedWorldDriver* seeds = SeedWorldDriver::Current();
            const std::int32_t fruits = seeds ? seeds->FruitCount() : 0;
            return Reading{Formula::FromFruits(rule, fruits), "Run.FruitCount", fruits};
        }
        // This is the health of the gene, while LowHealthToAttack takes that of the host. Mind the
        // arguments: this formula wants the maximum first, the other one the current health.
        case DynamicAttributeKind::MissingHealthToAttack:
            return Reading{Formula::FromMissingHp(rule, gene.MaxHp(), gene.Hp()), "Combat.Health", gene.Hp(),
                           gene.MaxHp(), gene.UnitState()};
        case DynamicAttributeKind::LowHealthToAttack:
            return Reading{Formula::FromLowHp(rule, host.Hp(), host.MaxHp()), "Combat.Health", host.Hp(),
                           host.MaxHp(), host.UnitState()};
        case DynamicAttributeKind::WeightToRange:
        case DynamicAttributeKind::WeightToAttack: {
            const float weight = WeightManager::GetWeight(link.Target());
            return Reading{rule.kind == DynamicAttributeKind::WeightToRange
                               ? Formula::RangeFromWeight(rule, weight)
                               : Formula::AttackFromWeight(rule, weight),
                           "Weight.Effective", weight, 0, host.UnitState()};
        }
        case DynamicAttributeKind::DistanceToAttack: return ReadDistanceToPrincess(link);
    }
    // Reached for None, and tells the caller to leave the attribute alone.
    return std::nullopt;
}

void ShowGuillotineAttackChange(SceneObject* target, float delta) {
    if (!target || ApproximatelyZero(delta)) return;
    // Rounds to one decimal: 12.34 becomes 123.4, then 123, then 12.3. The sign is dropped here
    // because the text adds its own.
    const float shown = RoundHalfToEven(std::abs(delta) * 10) / 10;
    const bool isBuff = delta > 0;
    const std::string text = LocalizationKit::GetLocalizedText("FloatingText", "Atk") +
                             (isBuff ? " +" : " -") + Format("{0:0.#}", shown) + "%";
    // The link manager shows the text if there is one. The floating text manager is used only in
    // its absence, so the change isn't shown twice.
    if (LinkManager* links = LinkManager::TryGetExisting())
        return links->ShowAuxiliaryStatChange(target, text, isBuff);
    FloatingTextManager* texts = FloatingTextManager::TryGetExisting();
    if (texts && isBuff) texts->ShowStatBuffChange(target->Transform().Position(), text);
    if (texts && !isBuff) texts->ShowStatDebuffChange(target->Transform().Position(), text);
}

void HealDynamicGeneBasement(const DynamicGeneSource& source) {
    const GridMapManager* map = GridMapManager::TryGetExisting();
    if (!WeaponSkill_ArtificialHeart::CanTreatBasement() || !map || !source.Gene->gridUnit) return;
    // Only the first living basement tower among the neighbours is healed, since the loop returns
    // there. A healing of 5 with a snow multiplier of 2 restores 10.
    for (const GridUnit* unit : map->PathFinder()->FindNeighborUnits(source.Gene->gridUnit.Get())) {
        auto* dragon =
            unit->UnitType() == GridUnitType::Basement ? unit->Object().TryGet<TowerBase>() : nullptr;
        if (dragon && !dragon->IsDead())
            return dragon->RecoverHp(
                MultiplySaturating(source.ArmorHealing.healingPerTick, source.SnowMultiplier()));
    }
}

// It weighs by the seeds on the field alone. A unit's bonuses never add up to less than nothing, so its own
// weight is pinned to 0 and not taken off by the bonus.
void RefreshSeedWeight(DynamicGeneSource& source, std::string_view weightKey) {
    // An unusable source is treated like a missing seed world: the weight stays empty and the pin
    // is removed. That differs from a field with 0 seeds, where the weight is 0 and the pin stays.
    const SeedWorldDriver* seeds = source.IsUsable() ? SeedWorldDriver::Current() : nullptr;
    std::optional<float> weight;
    if (seeds)
        weight = source.WeightConfiguration.weightPercentPerSeed * static_cast<float>(seeds->SeedCount()) *
                 0.01f * static_cast<float>(source.SnowMultiplier());
    // The new weight is stored even if nothing else happens. When it equals the old one, or both
    // are empty, the weight manager isn't bothered. For example, 5 percent for each of 30 seeds
    // with a multiplier of 2 gives 3.
    if (std::exchange(source.WeightContribution, weight) == weight) return;
    // The pin and the bonus belong together: with just one of them changed, the unit would have a
    // wrong weight, so both go into one batch.
    WeightManager::RunWeightChangeBatch([&] {
        weight ? WeightManager::SetFixedWeight(source.Object(), 0)
               : WeightManager::RemoveFixedWeight(source.Object());
        WeightManager::SetBonusWeightContribution(source.Object(), weightKey, weight.value_or(0));
    });
}

}  // namespace

// ---- sources

void DynamicGeneRuntimeService::TickSource(DynamicGeneSource& source, float deltaSeconds, bool inCombat) {
    // Comes before the check of the gene, so the lens is refreshed even when the gene is gone.
    if (source.Lens) source.Lens->Refresh();
    if (!source.Gene) return;
    switch (source.Traits.kind) {
        case BloodPact:
        case ColdVault: return RefreshDynamicGeneCoins(source);
        case PhantomRecycler: return SaveGrowth(source);
        case PhantomWeight: {
            // Outside combat the count is 0, which takes the weight back instead of keeping the
            // last one. With 2 full steps, 0.5 weight per step and a snow multiplier of 3, the
            // bonus is 3.
            const std::int32_t phantoms = inCombat && source.IsUsable() ? CountActivePhantoms() : 0;
            const std::int32_t steps = WholeSteps(phantoms, source.Guard.phantomsPerWeightStep);
            return WeightManager::SetBonusWeightContribution(
                source.Object(), kPhantomWeightKey,
                source.Guard.weightPerPhantomStep * static_cast<float>(steps * source.SnowMultiplier()));
        }
        case YggdrasilSeed: return RefreshSeedWeight(source, kYggdrasilWeightKey);
        case LizardTails: {
            const float interval = source.ArmorHealing.healingInterval;
            // Time adds up only in combat and while the gene is usable, since the addition is the
            // last condition. A pause keeps what has been gathered.
            if (!inCombat || !source.IsUsable() || (source.Elapsed += deltaSeconds) < interval) return;
            // The remainder is carried over: at an interval of 2, an elapsed 4.5 heals once and
            // leaves 0.5. An interval of 0 or less heals in each such tick, and mustn't reach
            // fmod.
            source.Elapsed = interval > 0 ? std::fmod(source.Elapsed, interval) : 0;
            return HealDynamicGeneBasement(source);
        }
        default: return;
    }
}

void DynamicGeneRuntimeService::RefreshDynamicGeneCoins(const DynamicGeneSource& source) {
    // Publishing 0 withdraws the coins of a gene that is no longer usable. Just returning would
    // leave the last amount standing.
    if (!source.IsUsable()) return source.PublishVirtualCoins(0);
    const ResourceProgressGeneConfiguration& rule = source.ResourceProgress;
    if (source.Is(ColdVault))
        return source.PublishVirtualCoins(AddSaturating(rule.baseVirtualCoins, source.BonusCoin));
    const UnitState* state = source.Gene->UnitState();
    // The rage is kept on the gene's unit state, not on the link, and a gene without one counts as
    // having none. Three full steps at 2 coins each publish 6.
    const std::int32_t steps =
        WholeSteps(state ? state->BloodPactAbsorbedRageStacks() : 0, rule.ragePerCoinStep);
    source.PublishVirtualCoins(MultiplySaturating(steps, rule.coinsPerRageStep));
}

// A phantom is worth the same however many of these charms there are: coins bring more phantoms, and several
// charms that each counted all of them would feed each other.
const DynamicGeneSource* DynamicGeneRuntimeService::ShadowThatCounts() const {
    const DynamicGeneSource* best = nullptr;
    for (const auto& [id, source] : sources_)
        if (source->Is(GildedShadow) && !source->IsReleased && source->IsAvailableOnField() &&
            (!best || source->SnowMultiplier() > best->SnowMultiplier()))
            best = source.get();
    return best;
}

void DynamicGeneRuntimeService::RefreshGildedShadowVirtualCoins(const DynamicGeneSource& source,
                                                                bool counts) const {
    // A charm that doesn't count publishes too, with 0 phantoms and both flags false, to replace
    // what it published while it was the one that counted.
    source.PublishVirtualCoins(GildedShadowVirtualCoinRules::ResolveSourceContribution(
        counts ? CountActivePhantoms() : 0, source.Guard.virtualCoinsPerPhantom, counts, counts));
}

// ---- links

void DynamicGeneRuntimeService::TickLink(DynamicGeneLink& link, float deltaSeconds, bool inCombat) {
    link.RefreshPeriodicHealing();
    link.RefreshHealMultiplier();
    if (link.Is(GravityAnchor)) RefreshGravityAnchorWeight(link.Target());
    if (link.Is(IronBloodfang)) link.RefreshArmorRage(inCombat);
    // Attributes that come from weight are left out here, because the tick of another link on the
    // same target can still change the weight through its anchor.
    if (!ConsumesWeightAttribute(link)) RefreshDynamicGeneAttribute(link);
    if (guardIntegration_) guardIntegration_->RefreshGuardGeneLink(link, deltaSeconds);
}

bool DynamicGeneRuntimeService::ConsumesWeightAttribute(const DynamicGeneLink& link) {
    const DynamicAttributeKind kind = link.Source->DynamicAttributes.kind;
    return kind == DynamicAttributeKind::WeightToRange || kind == DynamicAttributeKind::WeightToAttack;
}

void DynamicGeneRuntimeService::RefreshDynamicGeneAttribute(DynamicGeneLink& link, bool showWeightText) {
    // An unusable link gives its bonus back by asking for 0. The empty reading further down is
    // different and changes nothing.
    if (!link.IsUsable()) return link.SetAttribute(0);
    const std::optional<Reading> reading = ReadDynamicAttribute(link);
    if (!reading) return;
    const DynamicAttributeGeneConfiguration& rule = link.Source->DynamicAttributes;
    // Has to be read before the new value is set. The text then shows the change in what was
    // requested, with scaling included, and not the whole bonus.
    const float before = link.RequestedAttributeMagnitude;
    // Scaling by application count is up to the rule, while the recorded inputs are passed on
    // unscaled either way.
    link.SetDynamicAttribute(rule.scaleByApplicationCount ? link.Scaled(reading->value) : reading->value,
                             reading->inputKey, reading->input, reading->secondary, reading->inputOwner);
    if (showWeightText && rule.kind == DynamicAttributeKind::WeightToAttack)
        ShowGuillotineAttackChange(link.Target(), link.RequestedAttributeMagnitude - before);
}

void DynamicGeneRuntimeService::RefreshGravityAnchorWeight(SceneObject* target) {
    // A unit has at most one anchor.
    for (const LinkPtr& link : LinksTo(target)) {
        if (!link->Is(GravityAnchor) || !link->IsUsable()) continue;
        // The anchor's own bonus is left out, or it would feed on itself. A weight of 4 and a
        // multiplier of 3 give a bonus of 8. Were that counted, the next refresh would start from
        // 12 and give 24. A weight below 0 counts as 0.
        const float weight =
            WeightManager::GetWeightExcludingRuntimeBonusSource(target, GravityAnchorWeightKey);
        return WeightManager::SetBonusWeightContribution(
            target, GravityAnchorWeightKey,
            std::max(weight, 0.0f) * (link->Source->WeightConfiguration.weightMultiplier - 1));
    }
    // Reached when no usable anchor is left on the target, so the bonus goes away together with
    // the last one.
    WeightManager::RemoveBonusWeightContribution(target, GravityAnchorWeightKey);
}

// Computed anew each time: a multiplier of 0 could not be divided out again.
void DynamicGeneRuntimeService::RefreshHealMultiplier(FieldItem* host) const {
    if (!host) return;
    // Starting from 1 sets a host without such links back to normal healing. Links with
    // multipliers of 2 and 3 give 6.
    std::int32_t product = 1;
    for (const LinkPtr& link : LinksTo(&host->Object()))
        if (link->HasAppliedHealMultiplier())
            product = MultiplySaturating(product, link->Source->ArmorHealing.healingMultiplier);
    host->SetHealMultiplier(product);
}

// ---- questions

bool DynamicGeneRuntimeService::IsStrongestOfItsKind(const DynamicGeneLink& link) const {
    // A tie goes to the first link in the target's list, because only a higher count replaces it.
    // So no two links of one kind can both be the strongest, and an unusable link never is.
    const DynamicGeneLink* strongest = nullptr;
    for (const LinkPtr& other : LinksTo(link.Target()))
        if (other->Source->Traits.kind == link.Source->Traits.kind && other->IsUsable() &&
            (!strongest || other->ApplicationCount > strongest->ApplicationCount))
            strongest = other.get();
    return strongest == &link;
}

bool DynamicGeneRuntimeService::TryAbsorbGeneRage(const TowerBase* tower, std::int32_t stacks) {
    if (stacks <= 0) return false;
    for (const LinkPtr& link : LinksTo(tower)) {
        if (!link->Is(BloodPact) || !link->IsUsable()) continue;
        // The copied pointer keeps the source alive through the calls below, even if one of them
        // should drop the link.
        const SourcePtr pact = link->Source;
        if (UnitState* state = pact->Gene->UnitState())
            state->SetBloodPactAbsorbedRageStacks(
                AddSaturating(state->BloodPactAbsorbedRageStacks(), stacks));
        // The coins are published right away and don't wait for the source's next tick. The first
        // usable pact takes all the stacks, so others on the tower get none.
        RefreshDynamicGeneCoins(*pact);
        return true;
    }
    return false;
}

float DynamicGeneRuntimeService::ResolveGlacialCupFreezeChance(const TowerBase* tower) const {
    float chance = 0;
    for (const LinkPtr& link : LinksTo(tower)) {
        const GuardGeneConfiguration& rule = link->Source->Guard;
        // An interval of 0 or less is skipped here, because the next step divides by it.
        if (!link->Is(GlacialCup) || !link->IsUsable() || rule.stationaryGrowthInterval <= 0) continue;
        // The small addition makes up for rounding in the summed time: at an interval of 1, an
        // elapsed 2.99995 counts as 3 steps, not 2.
        const float steps = std::floor((link->Elapsed + 0.0001f) / rule.stationaryGrowthInterval);
        // The maximum applies to one cup before scaling. With 5 per step and a maximum of 20, 6
        // steps give 20, which is then scaled. The sum over several cups isn't limited here.
        chance += link->Scaled(
            std::min(rule.maximumStationaryFreezeChance, steps * rule.freezeChancePerStationaryStep));
    }
    return chance;
}

std::int32_t DynamicGeneRuntimeService::ResolveGuardPhantomProjectileCount(const TowerBase* tower) const {
    std::int32_t count = 0;
    for (const LinkPtr& link : LinksTo(tower))
        if (link->Is(ShadowClip) && link->IsUsable())
            count = AddSaturating(
                count, std::max(0, link->Scaled(link->Source->Guard.additionalPhantomProjectiles)));
    return count;
}

float DynamicGeneRuntimeService::GetPhantomRecyclerAttackContribution(const SceneObject* target) const {
    float attack = 0;
    // This adds up what the links have requested, without asking whether they are usable. An
    // unusable one drops out when RefreshDynamicGeneAttribute sets its request to 0.
    for (const LinkPtr& link : LinksTo(target))
        if (link->Is(PhantomRecycler)) attack += link->RequestedAttributeMagnitude;
    return attack;
}

float DynamicGeneRuntimeService::ResolveGeneFruitDamageBonus(const TowerBase* tower) const {
    // Outside the current session there is no bonus, and the links aren't looked at.
    if (!IsSessionCurrent()) return 0;
    float percent = 0;
    for (const LinkPtr& link : LinksTo(tower)) {
        if (!link->IsUsable()) continue;
        const PlantGeneConfiguration& rule = link->Source->Plant;
        if (link->Is(GrowthHormone)) percent += link->Scaled(rule.fruitDamageBonusPercent);
        if (!link->Is(RainforestCycler)) continue;
        // The armor is read at the time of the question, so the bonus follows it without a
        // refresh. At 3 percent per step, 4 steps make 12, which a maximum of 10 cuts to 10 before
        // scaling.
        const auto steps = static_cast<float>(WholeSteps(tower->Armor(), rule.armorPerFruitDamageStep));
        percent += link->Scaled(
            std::min(rule.maximumFruitDamageBonusPercent, rule.fruitDamagePercentPerArmorStep * steps));
    }
    return percent;
}

float DynamicGeneRuntimeService::ResolveGeneFruitFreezeDuration(const TowerBase* tower) const {
    if (!IsSessionCurrent()) return 0;
    float seconds = 0;
    // The durations of several such genes add up, and no upper limit is applied here.
    for (const LinkPtr& link : LinksTo(tower))
        if (link->Is(FrozenBloom) && link->IsUsable())
            seconds += link->Scaled(link->Source->Plant.fruitFrozenDuration);
    return seconds;
}

std::int32_t DynamicGeneRuntimeService::ResolveDynamicGeneProjectileStacks(const SceneObject* source,
                                                                           const TowerBase* tower) const {
    // Stacks belong to one pair of gene and tower, so both must match. No usable link between them
    // means 0.
    for (const LinkPtr& link : LinksTo(tower))
        if (link->Source->Object() == source && link->IsUsable()) return link->RuntimeStacks;
    return 0;
}

const GeneDefinition* DynamicGeneRuntimeService::TryGetSourceDefinition(std::int32_t objectId) const {
    // An unknown id is an ordinary case and gives null, so callers have to check the result.
    const SourcePtr* source = sources_.Find(objectId);
    return source ? &(*source)->Definition : nullptr;
}

std::int32_t DynamicGeneRuntimeService::GetLargestRuntimeStacks(std::int32_t objectId) const {
    std::int32_t largest = 0;
    // One gene can have links to several targets, each with its own stacks. The largest is taken
    // and not the sum: 2 and 5 give 5.
    for (const LinkPtr& link : links_)
        if (link->Source->ObjectId == objectId && link->IsUsable())
            largest = std::max(largest, link->RuntimeStacks);
    return largest;
}

void DynamicGeneRuntimeService::AttachDynamicGeneShadowRefractions(GuardPhantomService* spawner,
                                                                   const TowerBase* tower) const {
    if (!spawner) return;
    for (const LinkPtr& link : LinksTo(tower))
        if (link->ShadowRefraction) link->ShadowRefraction->Attach(*spawner);
}

void DynamicGeneRuntimeService::ClearDynamicGenePhantomLinks(const GuardPhantomService* spawner) const {
    for (const LinkPtr& link : links_) {
        // A service that no longer exists locks to null. So a call with null clears the links
        // whose service is gone, and a call with a live one leaves the links of other services
        // alone.
        if (link->PhantomService.lock().get() != spawner) continue;
        link->PhantomService.reset();
        // The duration goes with the service and is cleared along with it, or it would outlast the
        // phantoms it was meant for.
        link->PhantomDuration = 0;
    }
}

GuardFormationService* DynamicGeneRuntimeService::TryResolveGuardFormation(const TowerBase* tower) const {
    return tower ? session_.services.GuardFormations()->TryGet(tower) : nullptr;
}

}  // namespace game
