/*
 * Keeps, for each bound tower, the contributions it got from linked sources and a merged view of
 * them. A contribution is stored unmerged first and then folded into Providers by a table per
 * kind, so that dropping a source can rebuild the view from what remains. Such changes also
 * recompute the tower's balloon attack, an attribute source on its unit state. Setting or removing
 * that source can run listeners that come back into the registry, so new state is stored, or
 * pointers are copied, before the call goes out. A tower bound to another entity starts from an
 * empty registration.
 */
#include "mechanics/links/linked_projectile_registry.h"

#include "combat/unit_state/state/unit_state.h"
#include "engine/base/error.h"
#include "field/bullets/projectile_rule_math.h"
#include "field/entities/tower_base.h"

namespace game {

using Contribution = LinkedProjectileContribution;
using enum LinkedProjectileRuleKind;

// Copies field by field, so a field added to the rule reaches the merged entries and the shots
// only when it is added here too.
Contribution Contribution::From(const LinkedProjectileRule& rule, SceneObject* source) {
    return {.Kind = rule.kind,
            .SourceObject = source,
            .Magnitude = rule.magnitude,
            .Duration = rule.duration,
            .Value = rule.value,
            .AuxiliaryValue = rule.auxiliaryValue,
            .Requirement = rule.requirement,
            .Count = rule.count,
            .TickInterval = rule.tickInterval,
            .AuxiliaryMagnitude = rule.auxiliaryMagnitude,
            .TertiaryMagnitude = rule.tertiaryMagnitude,
            .AreaBonusPercent = rule.areaBonusPercent,
            .ApplyOncePerSource = rule.applyOncePerSource};
}

// ---- merging

namespace {

// Keep must stay first: a column that a row doesn't name is value-initialised to zero, and that
// has to mean "leave the kept number alone".
enum class Join : std::uint8_t { Keep, Sum, Max, Min, SumOfAtLeastOne };

// How each number of the kept entry takes in that of the newcomer.
struct MergeRow {
    // The source object, TertiaryMagnitude, AreaBonusPercent and ApplyOncePerSource have no
    // column, so a merged entry has those of the contribution that came first.
    Join magnitude{}, duration{}, value{}, auxiliaryValue{}, requirement{}, count{}, tickInterval{},
        auxiliaryMagnitude{};
};

// None for a kind of which each charm adds its own.
std::optional<MergeRow> MergeRowOf(LinkedProjectileRuleKind kind) {
    using enum Join;
    // clang-format off
    switch (kind) {
        // Columns join independently of each other: value 3 for 4 seconds and value 2 for 6
        // seconds become value 5 for 6 seconds.
        case Poison: case SlowDown: case Wound:
            return MergeRow{.duration = Max, .value = Sum};
        case FrozenByProjectileChance: case FrozenOnSlowDown: case PercentDamageOnFrozen:
        case RoundCriticalDamageGrowth: case PercentDamageOnPoison:
            return MergeRow{.magnitude = Sum, .duration = Max};
        case UniformScalePercent: case ImpulseStrength: case LavaPool: case FrozenBySourceArmor:
        case SheepTransform: case DamageOnSheep:
            return MergeRow{.magnitude = Sum};
        case PoisonFogOnFirstHit: case BoundaryBounce: case AttractRadiusByWeight:
            return MergeRow{.magnitude = Max, .value = Sum};
        case FissionSplitOnFirstHit: case GildedEmber: case AuricToxicFluid:
            return MergeRow{.count = Sum};
        // A count of 0 still stands for one here, so counts of 0 and 3 give 4.
        case ManablightPoison: case ManafireExplosion:
            return MergeRow{.count = SumOfAtLeastOne};
        // The two Min columns let the lowest number received count for the whole summed magnitude.
        case FrozenDamageByWeight: case PoisonDamageByWeight: case BounceDamageByWeight:
            return MergeRow{.magnitude = Sum, .duration = Min, .requirement = Min, .auxiliaryMagnitude = Sum};
        // Takes the best of each number on its own, so the merged pool can beat both of its parts:
        // magnitude 2 with tick interval 0.5 and magnitude 3 with tick interval 1 give 3 and 0.5.
        case ToxicAcidPool:
            return MergeRow{.magnitude = Max, .duration = Max, .value = Max, .auxiliaryValue = Max, .count = SumOfAtLeastOne,
                    .tickInterval = Min, .auxiliaryMagnitude = Max};
        case ConditionalPoisonAfterWound: return MergeRow{.value = Sum, .auxiliaryValue = Sum};
        case HealSourceOnCritical:        return MergeRow{.value = Max};
        case SlowDownFog:                 return MergeRow{.magnitude = Max, .duration = Max, .value = Sum};
        case AttractImpulseOnFirstHit:    return MergeRow{.magnitude = Max, .auxiliaryMagnitude = Sum};
        case ExplosionPercentModifiers:   return MergeRow{.magnitude = Sum, .auxiliaryMagnitude = Sum};
        case BounceDamage:                return MergeRow{.magnitude = Sum, .requirement = Min};
        case BouncePoison:                return MergeRow{.value = Sum};
        case BounceOnFrozenHit:           return MergeRow{.magnitude = Max, .value = Max, .requirement = Sum, .count = Sum};
        case BloodIcePillar:              return MergeRow{.magnitude = Sum, .duration = Max, .value = Sum, .auxiliaryMagnitude = Max};
        case SanguineMistExplosion:       return MergeRow{.magnitude = Max, .value = Max, .requirement = Min, .auxiliaryMagnitude = Max};
        // Without a row CanMerge says no, and each contribution stays an entry of its own in
        // Providers.
        case ArmorSourceOnCritical: case LifeSteal: case ExplosiveGunpowderExplosion:
        case BurstfrostExplosion: case ExplosionAndWound: case ExplosionRadiusPerSpeed:
        case VoidMatterExplosionOnFirstHit: case PyroExplosionOnFirstHit: case PlaceSeedOnFirstHit:
        case PoisonStacksByWeight: case ExplosionDamageByFruitCount: case ExplosionFlatDamageByWeight:
        case ImpulseByProviderWeight: case ManaGeneLifeSteal: case ManaGeneBounce: case IcePiercerGrowth:
            return std::nullopt;
        // The first of the kind stands for all later ones, or only a tower's own rule is of it.
        case ExecuteOnCriticalByChance: case PersistentCriticalDamageGrowth: case ColdVenom:
        case CriticalOnFrozen: case FrozenOnCritical: case BalloonSizeExplosion:
        case ExplosionWithTagDamageBonus: case TargetChasing: case ExplosionCritical:
        case PoisonBySourceArmor: case LavaPoolBySourceArmor: case ExplosionKnockbackOnFirstHit:
        case ContagionOnFirstHit: case Frozen: case FrozenFogOnFirstHit: case FrozenFogOnFinalHit:
        case ExplosiveRocketSplitOnFirstHit: case PoisonRemainingDamageOnHit:
        case BurstRedArrowExplosionOnHit: case ActivateSeedsOnFirstHit: case PlaceSeedsByTravelDistance:
        case FieldSeedFruitDamageOnHit: case CoinExplosionOnFirstHit: case FrozenWoundBonusDamage:
        case WeightBonusDamage: case SpikeSnapshotDamage: case PercentDamageOnFrozenBySourceArmor:
        case BlastCrystalExplosionOnFirstHit: case PlaceSeedOnFinalHit: case BlastPiercerExplosionOnHit:
        case CoinRicochetBounce: case WoundWithTagBonus: case CrimsonDetonatorExplosionOnFirstHit:
        case ObliteratorBlackHoleOnFirstHit: case BlackHoleMakerOnFinalHit: case GlacialStationaryFreeze:
        case PercentDamageOnFrozenByPenetration:
            // An empty row isn't the same as none: the newcomer counts as merged but changes
            // nothing. It still stays in the tower's unmerged list, so it takes over when the
            // source of the first one is removed.
            return MergeRow{};
    }
    // clang-format on
    ThrowOutOfRange("kind");
}

// Works on one number of the kept entry, in place. The type of the number decides at compile time
// how a sum is made.
template <class Number>
void Combine(Number& kept, Number other, Join join) {
    if (join == Join::Keep) return;
    if (join == Join::Max || join == Join::Min) {
        // Min takes a zero as it is: one contribution with a tick interval of 0 leaves the merged
        // interval at 0.
        kept = join == Join::Max ? std::max(kept, other) : std::min(kept, other);
    } else if constexpr (std::is_integral_v<Number>) {
        // Both sides are raised to this floor before they are added, so a negative integer can't
        // lower the sum. For 0 and 3, Sum gives 3 and SumOfAtLeastOne gives 4.
        const Number least = join == Join::SumOfAtLeastOne ? 1 : 0;
        kept = ProjectileRuleMath::SaturatingAddPositive(std::max(least, kept), std::max(least, other));
    } else {
        // Floats have no floor, so a negative number does lower the total, and SumOfAtLeastOne
        // would act like Sum.
        kept += other;
    }
}

// The first rule of the kind wins. The pointer leads into the set itself and is good only while
// that set is neither changed nor destroyed.
const LinkedProjectileRule* FindRule(const LinkedProjectileRuleSet& rules, LinkedProjectileRuleKind kind) {
    for (std::int32_t i = 0; i < rules.count; ++i)
        if (rules.Get(i).kind == kind) return &rules.Get(i);
    return nullptr;
}

}  // namespace

// Decides whether the candidate disappears into the current entry. Call it before Merge, which
// doesn't compare the two kinds itself.
bool LinkedProjectileMergeRules::CanMerge(const Contribution& current, const Contribution& candidate) {
    if (current.Kind != candidate.Kind) return false;
    // Merging keeps the first Requirement, so magnitudes may be summed only when both ask for the
    // same. Requirements of 10 and 20 stay two entries.
    if (current.Kind == PercentDamageOnPoison) return current.Requirement == candidate.Requirement;
    // The kept entry has room for one source object. Merging across sources would credit the
    // second one's count to the first, so only repeats from the same source add up.
    if (current.Kind == ManablightPoison || current.Kind == ManafireExplosion)
        return current.SourceObject == candidate.SourceObject;
    // Reading the table also makes a kind that no case lists throw here, before anything is
    // changed.
    return MergeRowOf(current.Kind).has_value();
}

// Folds the candidate into current and leaves the candidate as it was. For a kind without a row
// the empty row makes this do nothing.
void LinkedProjectileMergeRules::Merge(Contribution& current, const Contribution& candidate) {
    const MergeRow row = MergeRowOf(current.Kind).value_or(MergeRow());
    Combine(current.Magnitude, candidate.Magnitude, row.magnitude);
    Combine(current.Duration, candidate.Duration, row.duration);
    Combine(current.Value, candidate.Value, row.value);
    Combine(current.AuxiliaryValue, candidate.AuxiliaryValue, row.auxiliaryValue);
    Combine(current.Requirement, candidate.Requirement, row.requirement);
    Combine(current.Count, candidate.Count, row.count);
    Combine(current.TickInterval, candidate.TickInterval, row.tickInterval);
    Combine(current.AuxiliaryMagnitude, candidate.AuxiliaryMagnitude, row.auxiliaryMagnitude);
    // One is a chance in percent, the other a factor of which only the part above 1 adds up.
    if (current.Kind == SheepTransform) current.Magnitude = std::min(100.0f, current.Magnitude);
    // Runs after the sum, once for each merge: factors of 1.5 and 1.3 give 2.8 and then 1.8, and a
    // third of 1.5 gives 2.3. The floor of 1 keeps two factors below 1 from becoming a reduction.
    // For the chance above, 60 and 70 stop at 100.
    if (current.Kind == DamageOnSheep) current.Magnitude = std::max(1.0f, current.Magnitude - 1);
}

void LinkedProjectileMergeRules::Strengthen(Contribution& contribution, std::int32_t times) {
    // AuxiliaryMagnitude of this kind joins by Max, so repeats have to be multiplied in
    // beforehand: 20 applied 3 times becomes 60. Zero or negative times count as once.
    if (contribution.Kind == BloodIcePillar)
        contribution.AuxiliaryMagnitude *= static_cast<float>(std::max(1, times));
}

void LinkedProjectileMergeRules::AddOrMerge(std::vector<Contribution>& providers,
                                            const Contribution& candidate) {
    // The first entry that can merge takes the candidate, so the order of arrival decides whose
    // unmerged fields survive. An empty list simply gets its first entry.
    for (Contribution& current : providers)
        if (CanMerge(current, candidate)) return Merge(current, candidate);
    providers.push_back(candidate);
}

// ---- one tower

using Target = LinkedProjectileTargetRegistration;

void Target::AddContribution(std::int32_t sourceId, const Contribution& contribution) {
    // The unmerged copy goes in with its source ID, as that is what RemoveSource works from.
    // Nothing is replaced: the same source added twice is held twice, until RemoveSource drops
    // both.
    contributions_.push_back({sourceId, contribution});
    LinkedProjectileMergeRules::AddOrMerge(Providers, contribution);
    RefreshBalloonAttack();
}

void Target::RemoveSource(std::int32_t sourceId) {
    if (std::erase_if(contributions_, [&](const Received& one) { return one.sourceId == sourceId; }) == 0)
        return;
    // A merge can't be taken back. With durations of 5 and 3 the view holds only 5, and the 3 must
    // return once the first source goes. So the rest is replayed in its old order.
    Providers.clear();
    for (const Received& one : contributions_)
        LinkedProjectileMergeRules::AddOrMerge(Providers, one.contribution);
    RefreshBalloonAttack();
}

// The tower's own rules stay, so a balloon keeps an attack source worked out from
// DirectTagMagnitude alone.
void Target::ClearLinkedContributions() {
    contributions_.clear();
    Providers.clear();
    RefreshBalloonAttack();
}

void Target::ReleaseEntity() {
    // The own rules must go before the linked ones are cleared: the refresh at the end then finds
    // no balloon rule and takes the attack source off the unit. The owner object is kept.
    DirectProviders = {};
    DirectTagMagnitude = 0;
    Entity = {};
    Ability = {};
    ClearLinkedContributions();
}

void Target::RefreshBalloonAttack() {
    const LinkedProjectileRule* rule = FindRule(DirectProviders, BalloonSizeExplosion);
    const TowerBase* tower = rule && OwnerObject ? OwnerObject->TryGet<TowerBase>() : nullptr;
    const std::shared_ptr<UnitState> state = tower ? tower->BoundUnitState() : nullptr;
    // The state must be alive and belong to the registered entity. Otherwise the bonus would land
    // on a unit that has since taken the object over.
    if (!state || state->IsDisposed() || state->Entity() != Entity) return RemoveBalloonAttack();
    // The tower has another state now, so the source is taken from the former one before the
    // fields below forget it.
    if (state != balloonState_) RemoveBalloonAttack();

    // Own tag strength and linked scale add up in percent: 10 from the tag and a merged 30 give
    // 40.
    float sizeBonus = DirectTagMagnitude;
    for (const Contribution& provider : Providers)
        if (provider.Kind == UniformScalePercent) sizeBonus += provider.Magnitude;
    const float multiplier =
        ProjectileRuleMath::ResolveBalloonAttackMultiplier(sizeBonus, rule->duration, rule->tickInterval);
    // Without this check each unrelated contribution would set the attribute again and wake its
    // listeners for nothing. The source is tested too, because the multiplier field keeps its old
    // number after a removal.
    if (balloonAttackSource_ && balloonMultiplier_ == multiplier) return;
    // All three fields are stored before SetSource, so a listener that leads back here sees the
    // current multiplier and stops at the check above.
    balloonState_ = state;
    balloonMultiplier_ = multiplier;
    balloonAttackSource_ = UnitAttributeSource::Create(
        {.target = state->Id(),
         .identity = AttributeSourceIdentity::Create({.ruleId = "Tower.Balloon.SizeAttack",
                                                      .instanceKey = "Self",
                                                      .originalUnit = state->Id(),
                                                      .runSourceId = {},
                                                      .contentId = state->Definition().Id(),
                                                      .contentVersion = state->Definition().Version()}),
         .attributeKey = InternedText("Combat.Attack"),
         .operation = AttributeModifierOperation::Multiply,
         .value = multiplier,
         .scope = AttributeSourceScope::Field});
    state->SetSource(balloonAttackSource_);
}

void Target::RemoveBalloonAttack() {
    // Both fields are emptied before the state is called, so a nested call finds nothing left to
    // remove. They are set and cleared as a pair, which is why a state that isn't null implies a
    // source.
    const auto source = std::exchange(balloonAttackSource_, nullptr);
    if (const auto state = std::exchange(balloonState_, nullptr); state && !state->IsDisposed())
        state->RemoveSource(source->StableId());
}

// ---- all of them

void LinkedProjectileRegistry::RegisterSource(SceneObject& gene, EntityHandle entity,
                                              const LinkedProjectileRuleSet& rules) {
    // Registering again first takes the gene's earlier contributions from all towers. Nothing is
    // put back here; the new rules reach a tower through AddContribution.
    RemoveSource(gene.InstanceId());
    sources_.Add(gene, entity, rules);
}

void LinkedProjectileRegistry::RemoveSource(std::int32_t objectId) {
    if (!sources_.Remove(objectId)) return;
    // The copied shared pointers keep a target alive even if a listener releases it during the
    // loop.
    for (const TargetPtr& target : CopyTargets()) target->RemoveSource(objectId);
}

// Changing a balloon's attack has listeners, which may add or release towers.
std::vector<LinkedProjectileRegistry::TargetPtr> LinkedProjectileRegistry::CopyTargets() const {
    std::vector<TargetPtr> all;
    for (const auto& [id, target] : targets_) all.push_back(target);
    return all;
}

LinkedProjectileRegistry::TargetPtr LinkedProjectileRegistry::BindTarget(SceneObject& tower,
                                                                         EntityHandle entity) {
    // The lookup makes an empty slot for an unknown tower, which the fresh registration fills
    // below.
    const TargetPtr old = targets_[tower.InstanceId()];
    if (old && old->Entity == entity) return old;
    const auto fresh = std::make_shared<Target>();
    fresh->OwnerObject = tower;
    fresh->Entity = entity;
    targets_[tower.InstanceId()] = fresh;
    // Released only after the new registration is in the map, so a listener that asks for this
    // tower gets the new one and not the one being emptied.
    if (old) old->ReleaseEntity();
    return fresh;
}

Target* LinkedProjectileRegistry::FindTarget(const SceneObject* tower) const {
    const auto found = tower ? targets_.find(tower->InstanceId()) : targets_.end();
    return found == targets_.end() ? nullptr : found->second.get();
}

// The span looks straight into the target's vector. Adding or removing a contribution ends its
// validity, so use it at once and don't store it.
std::span<const Contribution> LinkedProjectileRegistry::ProvidersOf(const SceneObject* tower) const {
    const Target* target = FindTarget(tower);
    return target ? std::span(target->Providers) : std::span<const Contribution>();
}

const LinkedProjectileRuleSet* LinkedProjectileRegistry::DirectProvidersOf(const SceneObject* tower) const {
    const Target* target = FindTarget(tower);
    // A registered tower without rules of its own also gives null, so callers needn't test the
    // count.
    return target && target->DirectProviders.count > 0 ? &target->DirectProviders : nullptr;
}

float LinkedProjectileRegistry::DirectTagMagnitudeOf(const SceneObject* tower) const {
    const Target* target = FindTarget(tower);
    return target ? target->DirectTagMagnitude : 0;
}

const LinkedProjectileRuleSet* LinkedProjectileRegistry::SourceRulesOf(const SceneObject* gene) const {
    const Sources::RegistrationPtr source = gene ? FindLiveSource(gene->InstanceId()) : nullptr;
    return source ? &source->Providers : nullptr;
}

bool LinkedProjectileRegistry::TargetHasProvider(const SceneObject* tower,
                                                 LinkedProjectileRuleKind kind) const {
    const Target* target = FindTarget(tower);
    return target && (FindRule(target->DirectProviders, kind) ||
                      std::ranges::count(target->Providers, kind, &Contribution::Kind) > 0);
}

void LinkedProjectileRegistry::ClearLinkedContributions(const SceneObject* tower) {
    if (Target* target = FindTarget(tower)) target->ClearLinkedContributions();
}

void LinkedProjectileRegistry::ReleaseEntity(std::int32_t objectId, bool forgetReusableState) {
    // The object may be a source as well as a target. This comes before the lookup because its
    // listeners can change the map and would invalidate an iterator.
    RemoveSource(objectId);
    const auto found = targets_.find(objectId);
    if (found == targets_.end()) return;
    // The copy keeps the registration alive across the erase. When nothing is erased, the emptied
    // registration stays in the map until BindTarget replaces it for a new entity.
    const TargetPtr target = found->second;
    if (forgetReusableState) targets_.erase(found);
    target->ReleaseEntity();
}

void LinkedProjectileRegistry::Clear() {
    sources_.Clear();
    // The map is already empty while the old targets are released, so a listener finds no
    // half-released tower and can't disturb the loop.
    for (const auto& [id, target] : std::exchange(targets_, {})) target->ReleaseEntity();
}

}  // namespace game
