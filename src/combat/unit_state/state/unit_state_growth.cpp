// Rewards that make one unit stronger for the rest of the run: exact sums of millionths, kept as personal
// permanent bonuses or as numbers that a gene remembers.

#include "combat/ability_system/values/growth_precision.h"
#include "combat/unit_state/persistence/progress_arithmetic.h"
#include "combat/unit_state/state/state_workspace.h"
#include "combat/unit_state/state/unit_state_command.h"
#include "engine/base/error.h"
#include "engine/base/text.h"

#include <algorithm>

namespace game {
namespace {

using Precision = GameplayGrowthPrecision;

// Percent bonuses are stored as fractions, so a stored 0.25 is reported as 25. Other bonuses pass
// unscaled. The narrowing to float comes last, after the sum was made in double.
float Scaled(double sum, EPropertyBonusType bonus) {
    return static_cast<float>(bonus == EPropertyBonusType::Percent ? sum * 100 : sum);
}

}  // namespace

// ---- permanent bonuses

void UnitState::SetPersistentSource(const UnitAttributeSourcePtr& source) {
    // Permanent bonuses must carry the save policy of the unit. A null source or one with another
    // policy is refused before the unit's sources are touched.
    if (!source || source->SavePolicy() != AttributeSourceSavePolicy::Unit)
        ThrowArgument("个人永久来源输入无效。", "source");
    SetSource(source);
}

void UnitState::RemovePersistentSource(InternedText stableId) {
    if (IsBlank(stableId.Text())) ThrowArgument("来源键不能为空。", "stableId");
    RemoveSource(stableId);
}

// Replaces the source of a permanent maximum health bonus and, if asked, raises current health by
// as much as the maximum really rose. The source is checked in the call itself, before the change
// is queued.
void UnitState::SetPersistentMaximumHealthSource(const UnitAttributeSourcePtr& source,
                                                 bool grantHealthIncrease) {
    RequireCommitted();
    if (!source || source->SavePolicy() != AttributeSourceSavePolicy::Unit ||
        source->AttributeKey().Text() != "Combat.MaximumHealth")
        ThrowArgument("永久生命上限来源输入无效。", "source");
    ValidateSource(source, context_);
    Submit([source, grantHealthIncrease](UnitState& state) {
        // The maximum is read inside the command, not at the call, since changes queued earlier
        // may alter it first. Reading it again after the source is set yields the real gain,
        // whatever else goes into the maximum.
        const std::int64_t before = state.ReadMaximumHealth();
        state.SetPersistentSource(source);
        const std::int64_t after = state.ReadMaximumHealth();
        // A maximum that stays equal or falls leaves the resources untouched here.
        if (!grantHealthIncrease || after <= before) return;
        // With a maximum going from 1000 to 1200 and health at 400, health becomes 600, so the
        // missing amount stays 600.
        const std::int64_t health = AddChecked(state.ReadHealth(), SubtractChecked(after, before));
        // SetResources takes all three resources at once, so armor and mana are handed back at
        // their current values.
        state.SetResources(health, state.ReadArmor(), state.ReadMana(), source->IdentityPtr());
    });
}

// Adds up permanent sources that share rule, attribute and operation. Without an instance key the
// sources of every slot count; with one, only that slot does.
float UnitState::SumPersistentAttributeSources(std::string_view ruleId,
                                               std::optional<std::string_view> instanceKey,
                                               EUnitProperty property, EPropertyBonusType bonus) const {
    RequireCommitted();
    const InternedText attribute = schema_->GetScalarKey(property);
    const AttributeModifierOperation operation = ScalarOperation(bonus);
    double sum = 0;
    for (const UnitAttributeSourcePtr& source : metadata_->PermanentSources()) {
        const AttributeSourceIdentity& identity = source->Identity();
        // The operation has to match too, because a flat and a percent bonus on one attribute are
        // in different units and can't be summed.
        if (source->Operation() == operation && source->AttributeKey() == attribute &&
            identity.RuleId().Text() == ruleId &&
            (!instanceKey || identity.InstanceKey().Text() == *instanceKey))
            sum += source->Value().ToApproximateDouble();
    }
    // Scaling once after the loop is enough: fractions of 0.05 and 0.1 sum to 0.15 and come back
    // as 15.
    return Scaled(sum, bonus);
}

float UnitState::ReadPersistentAttributeSource(const AttributeSourceIdentity& identity,
                                               EUnitProperty property, EPropertyBonusType bonus) const {
    RequireCommitted();
    const InternedText attribute = schema_->GetScalarKey(property);
    const AttributeModifierOperation operation = ScalarOperation(bonus);
    // The identity alone doesn't pick out one bonus, since the same identity may feed several
    // attributes or operations. The first source that matches all three is returned, and 0 stands
    // for no such bonus.
    for (const UnitAttributeSourcePtr& source : metadata_->PermanentSources())
        if (source->Identity().StableId() == identity.StableId() && source->AttributeKey() == attribute &&
            source->Operation() == operation)
            return Scaled(source->Value().ToApproximateDouble(), bonus);
    return 0;
}

// Hands out an identity from a list in the workspace, so repeated rewards from one origin reuse
// the object instead of building it each time.
AttributeSourceIdentityPtr UnitState::GetPersistentSourceIdentity(std::string_view rule,
                                                                  std::string_view slot, UnitId origin,
                                                                  std::string_view content,
                                                                  std::string_view version,
                                                                  std::span<const UnitId> route) {
    if (disposed_) ThrowDisposed("UnitState");
    auto& known = workspace_->persistentIdentities;
    const auto place =
        std::find_if(known.begin(), known.end(), [&](const AttributeSourceIdentityPtr& identity) {
            // The route is left out of this match on purpose: it is compared afterwards and
            // decides between reusing the entry and replacing it.
            return identity->OriginalUnit() == origin && identity->RuleId().Text() == rule &&
                   identity->InstanceKey().Text() == slot && identity->ContentId().Text() == content &&
                   identity->ContentVersion().Text() == version;
        });
    if (place != known.end() && std::ranges::equal((*place)->Route(), route)) return *place;
    // The new identity is built before the list is touched, so a throw from Create leaves the list
    // as it was.
    AttributeSourceIdentityPtr identity = AttributeSourceIdentity::Create({.ruleId = rule,
                                                                           .instanceKey = slot,
                                                                           .originalUnit = origin,
                                                                           .contentId = content,
                                                                           .contentVersion = version,
                                                                           .route = route});
    // A changed route overwrites the entry, which keeps one entry for each combination of the
    // other five fields. Callers that alternate between two routes therefore rebuild the identity
    // every time.
    if (place != known.end())
        *place = identity;
    else
        known.push_back(identity);
    return identity;
}

void UnitState::SetPersistentAttributeSource(std::string_view ruleId, std::string_view instanceKey,
                                             UnitId originalUnit, std::string_view contentId,
                                             std::string_view contentVersion, EUnitProperty property,
                                             EPropertyBonusType bonus, float value) {
    SetPersistentInput(AttributeSourceIdentity::Create({.ruleId = ruleId,
                                                        .instanceKey = instanceKey,
                                                        .originalUnit = originalUnit,
                                                        .contentId = contentId,
                                                        .contentVersion = contentVersion}),
                       property, bonus, value);
}

// The identity here is bound to a source of the run instead of an original unit; the rest goes the
// same way as for a unit's own bonus.
void UnitState::SetRunPersistentAttributeSource(std::string_view ruleId, std::string_view instanceKey,
                                                std::string_view runSourceId, std::string_view contentId,
                                                std::string_view contentVersion, EUnitProperty property,
                                                EPropertyBonusType bonus, float value) {
    SetPersistentInput(AttributeSourceIdentity::Create({.ruleId = ruleId,
                                                        .instanceKey = instanceKey,
                                                        .runSourceId = runSourceId,
                                                        .contentId = contentId,
                                                        .contentVersion = contentVersion}),
                       property, bonus, value);
}

// Sets a bonus to an absolute value, replacing what was there; the Add methods are the ones that
// accumulate. Percent input is divided by 100, the reverse of Scaled, so 25 is stored as 0.25.
void UnitState::SetPersistentInput(const AttributeSourceIdentityPtr& identity, EUnitProperty property,
                                   EPropertyBonusType bonus, float value) {
    const UnitAttributeSourcePtr source =
        UnitAttributeSource::Create({.target = id_,
                                     .identity = identity,
                                     .attributeKey = schema_->GetScalarKey(property),
                                     .operation = ScalarOperation(bonus),
                                     .value = bonus == EPropertyBonusType::Percent ? value / 100 : value,
                                     .scope = kPermanentScope,
                                     .savePolicy = AttributeSourceSavePolicy::Unit});
    // Zero means no bonus, so the source is removed rather than stored. It was still built above
    // because its stable id is the key for the removal.
    if (value != 0)
        SetPersistentSource(source);
    else
        RemovePersistentSource(source->StableId());
}

// ---- growth of a permanent bonus

void UnitState::AddPersistentAttributeSource(const AttributeSourceIdentityPtr& identity,
                                             EUnitProperty property, EPropertyBonusType bonus, float delta) {
    if (disposed_ || !HasCurrentEntity()) ThrowInvalidOperation("单位状态已释放。");
    if (!identity) ThrowArgumentNull("identity");
    const InternedText attribute = schema_->GetScalarKey(property);
    const AttributeModifierOperation operation = ScalarOperation(bonus);
    const double amount = static_cast<double>(delta);
    // The gain becomes a whole number of millionths before it is queued: 2.5 percent is 0.025, or
    // 25000 units.
    const std::int64_t increment =
        Precision::Quantize(bonus == EPropertyBonusType::Percent ? amount / 100 : amount);
    // A gain too small to make one unit is dropped here and isn't carried over to the next call.
    if (increment == 0) return;
    // Only the increment is captured. The present total is read when the command runs, so two
    // queued gains add up instead of overwriting each other.
    Submit([=](UnitState& state) { state.GrowPersistentSource(identity, attribute, operation, increment); });
}

// The unit itself is the origin, with its definition as content. The division by 100 happens here
// because AddPersistentAttributeSource divides only percent bonuses: 5 is passed on as 0.05.
void UnitState::AddPersistentCriticalDamageGrowth(float growthPercent) {
    const AttributeSourceIdentityPtr identity = GetPersistentSourceIdentity(
        CriticalGrowthRule, "Persistent", id_, definition_->Id(), definition_->Version());
    AddPersistentAttributeSource(identity, EUnitProperty::CriHitDamage, EPropertyBonusType::BaseValue,
                                 growthPercent / 100);
}

// Runs inside the queued command. It finds the stored source by the key made of unit, identity,
// attribute and operation, adds the increment and writes the new total back.
void UnitState::GrowPersistentSource(const AttributeSourceIdentityPtr& identity, InternedText attribute,
                                     AttributeModifierOperation operation, std::int64_t increment) {
    const InternedText key = UnitAttributeSource::CreateStableId(id_, *identity, attribute, operation);
    const UnitAttributeSourcePtr existing = TryGetSource(key);
    // Adding in integers keeps many small gains free of float drift: 25000 plus 25000 units is
    // exactly 50000, or 0.05.
    const std::int64_t current = existing ? Precision::ReadUnits(existing->Value()) : 0;
    const std::int64_t total = AddChecked(current, increment);
    // A negative increment can bring the total back to zero, and then the source goes away along
    // with its count of occurrences.
    if (total == 0) return RemovePersistentSource(key);

    const GameplayModifierValue value = Precision::FromUnits(total);
    const std::int64_t occurrences = existing ? AddChecked(existing->Occurrences(), 1) : 1;
    // The key doesn't cover dependencies, priority, save policy or content version. If the stored
    // source differs in one of them, a new source is built with this method's own settings; the
    // total and the occurrences carry over either way.
    const bool isSameKind = existing && existing->Dependencies().empty() && existing->Priority() == 0 &&
                            existing->SavePolicy() == AttributeSourceSavePolicy::Unit &&
                            existing->Identity().ContentId() == identity->ContentId() &&
                            existing->Identity().ContentVersion() == identity->ContentVersion();
    SetPersistentSource(isSameKind
                            ? existing->WithValue(value, occurrences)
                            : UnitAttributeSource::Create({.target = id_,
                                                           .identity = identity,
                                                           .attributeKey = attribute,
                                                           .operation = operation,
                                                           .value = value,
                                                           .scope = kPermanentScope,
                                                           .savePolicy = AttributeSourceSavePolicy::Unit,
                                                           .occurrences = occurrences}));
}

// Accumulates a weight for one source as a mechanism value, not as an attribute bonus. Unlike
// GrowPersistentSource, it stores a total of zero and also queues an amount of zero, so the
// callback still comes.
void UnitState::AddPersistentWeight(const AttributeSourceIdentityPtr& source, float amount,
                                    std::function<void()> committed) {
    if (!source) ThrowArgumentNull("source");
    const std::int64_t units = Precision::Quantize(static_cast<double>(amount));
    Submit([=, done = std::move(committed)](UnitState& state) {
        const GameplayModifierValue* stored =
            state.metadata_->TryGetMechanismValue(PersistentBonusWeightKey, source.get());
        const std::int64_t total = AddChecked(stored ? Precision::ReadUnits(*stored) : 0, units);
        state.SetMechanismValue(PersistentBonusWeightKey, Precision::FromUnits(total), source);
        // The callback is the last step of the command, so it is skipped if the sum overflows or
        // the write throws.
        if (done) done();
    });
}

// ---- the bouquet vase

struct UnitState::BouquetSeed {
    // Keeps its route and becomes the identity of the attack source that is granted.
    AttributeSourceIdentityPtr provider;
    // The provider without its route: seeds that come over different ways are counted together.
    AttributeSourceIdentityPtr progressOwner;
    // Seeds needed for one step of growth. It is used as a divisor, so AddBouquetSeed refuses
    // values below 1.
    std::int32_t threshold = 1;
    float growthPerStep = 0;
    // Limits what sources with the provider's original unit grant in total, while combinedCap
    // limits the sum over all original units.
    float providerCap = 0;
    float combinedCap = 0;
    // Receives only the attack added by this seed, and isn't called when nothing was added.
    std::function<void(float)> committed;
};

namespace {

// An identity that has no route is returned as the same object; otherwise a copy is made from the
// remaining fields.
AttributeSourceIdentityPtr WithoutRoute(const AttributeSourceIdentityPtr& identity) {
    if (identity->Route().empty()) return identity;
    return AttributeSourceIdentity::Create({.ruleId = identity->RuleId().Text(),
                                            .instanceKey = identity->InstanceKey().Text(),
                                            .originalUnit = identity->OriginalUnit(),
                                            .runSourceId = identity->RunSourceId().Text(),
                                            .contentId = identity->ContentId().Text(),
                                            .contentVersion = identity->ContentVersion().Text()});
}

// Attack that vases have granted so far, in millionths.
struct BouquetTotals {
    std::int64_t combined = 0;
    std::int64_t ofProvider = 0;
    std::int64_t current = 0;
    std::int64_t occurrences = 0;

    // One pass over the permanent sources gathers all totals. Only flat attack sources under the
    // provider's rule count.
    BouquetTotals(const UnitPersistenceMetadata& metadata, const AttributeSourceIdentity& provider,
                  InternedText attack) {
        for (const UnitAttributeSourcePtr& source : metadata.PermanentSources()) {
            const AttributeSourceIdentity& identity = source->Identity();
            if (identity.RuleId() != provider.RuleId() || source->AttributeKey() != attack ||
                source->Operation() != AttributeModifierOperation::FlatAdd)
                continue;
            const std::int64_t units = Precision::ReadUnits(source->Value());
            // The combined total takes in just the "Attack" slot, whereas the provider's total
            // below takes any slot of its original unit.
            if (identity.InstanceKey().Text() == "Attack") combined = AddChecked(combined, units);
            if (identity.OriginalUnit() == provider.OriginalUnit())
                ofProvider = AddChecked(ofProvider, units);
            // Sources of other identities count toward the caps only. The value and occurrences of
            // the exact identity are the base on which the new grant is added.
            if (identity.StableId() != provider.StableId()) continue;
            current = units;
            occurrences = source->Occurrences();
        }
    }
};

}  // namespace

void UnitState::AddBouquetSeed(const AttributeSourceIdentityPtr& provider, std::int32_t threshold,
                               float growthPerStep, float providerCap, float combinedCap,
                               std::function<void(float)> committed) {
    if (threshold < 1) ThrowOutOfRange("threshold");
    if (!provider) ThrowArgumentNull("provider");
    // The remainder's owner is worked out at the call, so the command already holds both forms of
    // the identity.
    Submit([seed = BouquetSeed{provider, WithoutRoute(provider), threshold, growthPerStep, providerCap,
                               combinedCap, std::move(committed)}](UnitState& state) {
        state.CommitBouquetSeed(seed);
    });
}

// Counts one seed and, when a step is full, turns it into attack within both caps. With a
// threshold of 3 and 2 seeds stored, this seed makes 3: one step, remainder 0.
void UnitState::CommitBouquetSeed(const BouquetSeed& seed) {
    const GameplayModifierValue* stored =
        metadata_->TryGetMechanismValue(BouquetSeedRemainderKey, seed.progressOwner.get());
    const std::int64_t seeds = AddChecked(stored ? stored->GetInteger() : 0, 1);
    // This is usually 0 or 1, but a threshold lower than the stored remainder gives more: 5 stored
    // seeds and a threshold of 2 make 6 / 2 = 3 steps.
    const std::int64_t steps = seeds / seed.threshold;
    if (steps == 0) return SetMechanismValue(BouquetSeedRemainderKey, seeds, seed.progressOwner);

    const InternedText attack = schema_->GetScalarKey(EUnitProperty::Atk);
    const BouquetTotals totals(*metadata_, *seed.provider, attack);
    // The room is negative if more was already granted than the present cap allows. That carries
    // through the minimum and ends in the check for a grant below 1.
    const auto room = [](float cap, std::int64_t taken) {
        return SubtractChecked(Precision::Quantize(static_cast<double>(cap)), taken);
    };
    // The tightest limit wins. With 2 attack due, a provider cap of 10 and 9 already granted, the
    // grant is 1 attack, or 1000000 units, if the combined cap leaves that much.
    const std::int64_t grant =
        std::min({MultiplyChecked(Precision::Quantize(static_cast<double>(seed.growthPerStep)), steps),
                  room(seed.providerCap, totals.ofProvider), room(seed.combinedCap, totals.combined)});
    // The remainder is written before the grant is checked, so full steps are used up even when a
    // cap leaves no room, and they don't pile up for later.
    SetMechanismValue(BouquetSeedRemainderKey, seeds % seed.threshold, seed.progressOwner);
    if (grant < 1) return;

    const UnitId origin = seed.provider->OriginalUnit();
    // The source is replaced by one holding the old value plus the grant. Occurrences grow by
    // steps, not by seeds, and the dependencies record the numbers this grant was computed with.
    SetPersistentSource(UnitAttributeSource::Create(
        {.target = id_,
         .identity = seed.provider,
         .attributeKey = attack,
         .operation = AttributeModifierOperation::FlatAdd,
         .value = Precision::FromUnits(AddChecked(totals.current, grant)),
         .scope = kPermanentScope,
         .savePolicy = AttributeSourceSavePolicy::Unit,
         .occurrences = AddChecked(totals.occurrences, steps),
         .dependencies = {{origin, "Bouquet.SeedsPerStep", 0, seed.threshold},
                          {origin, "Bouquet.GrowthPerStep", 0, seed.growthPerStep},
                          {origin, "Bouquet.ProviderCap", 0, seed.providerCap},
                          {UnitId(), "Bouquet.CombinedCap", 0, seed.combinedCap}}}));
    if (seed.committed) seed.committed(Precision::ToFloat(grant));
}

// ---- growth of what genes remember

void UnitState::AddManaGeneGrowth(UnitProgressKind kind, std::int32_t delta, std::int32_t threshold,
                                  std::int32_t growthPerThreshold, std::int32_t maximumGrowth) {
    // Only the two mana genes are accepted. The kind picks both the progress counter and the
    // mechanism value that grows, so the two can't be mixed up.
    const bool isManablight = kind == UnitProgressKind::ManablightAccumulatedMana;
    if (!isManablight && kind != UnitProgressKind::ManafireTntAccumulatedMana)
        ThrowArgument("非魔力成长进度。");
    const GrowthKey key = isManablight ? ManablightBonusPoisonStackKey : ManafireTNTBonusDamageKey;
    Submit([=](UnitState& state) {
        std::int32_t growth = ToInt32Checked(state.GetPersistentMechanismInteger(key));
        // The stored values are narrowed with a check, since they are wider than the 32-bit
        // numbers used here.
        std::int32_t progress =
            ManaArithmetic::SaturatingAddPositive(ToInt32Checked(state.GetProgress(kind)), delta);
        // Growth and progress are adjusted as local copies and written back afterwards, so a throw
        // here leaves both stored values unchanged.
        ManaGrowthProgress::Normalize(growth, progress, threshold, growthPerThreshold, maximumGrowth);
        state.SetMechanismValue(key, growth);
        state.SetProgress(kind, progress);
    });
}

void UnitState::AddFrozenKillGrowth(std::int32_t threshold, float growthPerThreshold) {
    Submit([=](UnitState& state) {
        // The addition is done in 64 bits, so a counter at the 32-bit maximum is caught by the
        // check instead of overflowing.
        const std::int32_t kills = ToInt32Checked(std::int64_t{state.IcePiercerFrozenKillProgress()} + 1);
        // A threshold of 0 gives no steps, which avoids the division; kills then just keep
        // counting.
        const std::int32_t steps = threshold == 0 ? 0 : kills / threshold;
        // Keeps the kills that didn't fill a step. With a threshold of 5 and 4 stored, the fifth
        // kill gives one step and leaves 0. Subtracting, unlike a modulo, also works for a
        // threshold of 0.
        state.SetIcePiercerFrozenKillProgress(kills - steps * threshold);
        if (steps >= 1)
            state.SetIcePiercerFrozenDamageBonusPercent(state.IcePiercerFrozenDamageBonusPercent() +
                                                        growthPerThreshold * static_cast<float>(steps));
    });
}

void UnitState::AddShadowBellMana(std::int32_t delta, std::int32_t threshold, float durationPerThreshold,
                                  std::function<void()> committed) {
    // Quantized once at the call, so the command adds whole millionths to the stored growth.
    const std::int64_t growthUnits = Precision::Quantize(static_cast<double>(durationPerThreshold));
    Submit([=, done = std::move(committed)](UnitState& state) {
        std::int32_t progress = state.ShadowBellAccumulatedMana();
        const GameplayModifierValue* stored =
            state.metadata_->TryGetMechanismValue(ShadowBellDurationGrowthBonusKey);
        std::int64_t units = stored ? Precision::ReadUnits(*stored) : 0;
        // Moves progress and units forward together; both are local copies until the metadata is
        // set.
        Precision::AdvanceThreshold(progress, units, delta, threshold, growthUnits);
        // Both values go into one new metadata object and are set in a single step, so the mana
        // counter can't be stored without the growth it paid for.
        state.SetMetadata(
            state.metadata_->WithProgress({UnitProgressKind::ShadowBellAccumulatedMana, progress})
                ->WithMechanismValue({ShadowBellDurationGrowthBonusKey, Precision::FromUnits(units)}));
        // Called after each successful addition, even if no threshold was reached.
        if (done) done();
    });
}

}  // namespace game
