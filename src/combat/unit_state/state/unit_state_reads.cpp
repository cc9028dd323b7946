// Committed values, what they would be, and how they came about. The first group is read for every shot and
// every enemy attack: nothing there allocates.

#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/unit_state/state/state_workspace.h"
#include "combat/unit_state/state/unit_state_command.h"
#include "engine/base/error.h"
#include "engine/base/format.h"
#include "engine/base/text.h"

#include <algorithm>

namespace game {

// ---- plain reads

float UnitState::ReadScalar(EUnitProperty property) const {
    RequireCommitted();
    return asc_->Attributes().GetCurrentValue(schema_->GetScalar(property));
}

// Leaves out the RequireCommitted check that ReadInteger adds. Code inside a commit, such as
// ClampHealthToMaximum, reads through here.
std::int64_t UnitState::ReadCommitted(IntegerAttributeId id) const {
    return asc_->IntegerAttributes().Get(id);
}

std::int64_t UnitState::ReadInteger(IntegerAttributeId id) const {
    RequireCommitted();
    return ReadCommitted(id);
}

std::int64_t UnitState::ReadHealth() const {
    return ReadInteger(schema_->Health);
}

std::int64_t UnitState::ReadMaximumHealth() const {
    return ReadInteger(schema_->MaximumHealth);
}

std::int64_t UnitState::ReadArmor() const {
    return ReadInteger(schema_->Armor);
}

std::int64_t UnitState::ReadMana() const {
    return ReadInteger(schema_->Mana);
}

std::int64_t UnitState::ReadMaximumHealthBase() const {
    RequireCommitted();
    return asc_->IntegerAttributes().GetBaseValue(schema_->MaximumHealth);
}

GameplayUnitSnapshot UnitState::Read() const {
    RequireCommitted();
    return schema_->Snapshot(*asc_);
}

float UnitState::ClampScalarValue(EUnitProperty property, float value) const {
    RequireCommitted();
    return asc_->Attributes().ClampFinalValue(schema_->GetScalar(property), value);
}

// ---- with something changed or left out

float UnitState::ReadScalarWithBase(EUnitProperty property, float baseValue) const {
    RequireCommitted();
    return asc_->Attributes().GetCurrentValueWithBase(schema_->GetScalar(property), baseValue);
}

float UnitState::ReadScalarForShot(EUnitProperty property, float flatAdd, float basePercentAdd) const {
    RequireCommitted();
    return asc_->Attributes().GetCurrentValueForShot(schema_->GetScalar(property), flatAdd, basePercentAdd);
}

// The invalid handle when the source has no effect.
EffectHandle UnitState::FindEffect(InternedText stableId) const {
    // A source may lack an effect for three reasons: its key is unknown, it does not act in the
    // present context, or it was put on the component as an integer modifier, whose entry leaves
    // the effect handle at its default.
    const MaterializedSource* source = workspace_->materialized.Find(stableId);
    return source ? source->effect : EffectHandle();
}

// A source without an effect adds nothing to a scalar, so the plain current value is already the
// right answer for it.
float UnitState::ReadScalarWithoutSource(EUnitProperty property, InternedText stableId) const {
    RequireCommitted();
    const GameplayAttributeId attribute = schema_->GetScalar(property);
    const EffectHandle effect = FindEffect(stableId);
    return effect.IsValid() ? asc_->Attributes().GetCurrentValueWithoutEffect(attribute, effect)
                            : asc_->Attributes().GetCurrentValue(attribute);
}

// One rule may have given the unit several sources. Their effects are gathered first and left out
// together, so the result is the value without the rule's whole share.
float UnitState::ReadScalarWithoutRule(EUnitProperty property, std::string_view ruleId) const {
    RequireCommitted();
    // A scratch list kept in the workspace, so that its capacity is reused from call to call. It
    // must be cleared on entry and holds nothing of use after the method returns.
    std::vector<EffectHandle>& excluded = workspace_->excludedEffects;
    excluded.clear();
    for (const auto& [key, source] : workspace_->sources)
        if (source->Identity().RuleId().Text() == ruleId)
            if (const EffectHandle effect = FindEffect(key); effect.IsValid()) excluded.push_back(effect);
    return asc_->Attributes().GetCurrentValueWithoutEffects(schema_->GetScalar(property), excluded);
}

// Finds how much of the desired percentage this source needs for the property to reach the
// maximum. The search relies on the value not falling as the percentage rises. Say one percent
// adds 1 to a value of 100: with a maximum of 130 and 50 desired, the answer lies at about 30.
float UnitState::LimitBasePercentSource(EUnitProperty property, InternedText stableId, float desiredPercent,
                                        float maximum) const {
    RequireCommitted();
    const GameplayAttributeId attribute = schema_->GetScalar(property);
    const EffectHandle effect = FindEffect(stableId);
    const auto valueAt = [&](float percent) {
        // Callers speak in percent and modifiers in fractions: 30 becomes 0.3.
        return asc_->Attributes().GetCurrentValueWithCandidate(attribute, effect, percent / 100);
    };
    // Without any help from this source the maximum is already reached, so nothing of it is
    // needed.
    if (maximum <= valueAt(0)) return 0;
    if (valueAt(desiredPercent) < maximum) return desiredPercent;

    constexpr int kMostRounds = 32;
    // From here on the value at low is below the maximum and the value at high is not; the two
    // early returns have made sure of that. Each round keeps this true. In the example 25 gives
    // 125 and becomes low, then 37.5 gives 137.5 and becomes high.
    float low = 0;
    float high = desiredPercent;
    for (int i = 0; i < kMostRounds; ++i) {
        const float middle = low + (high - low) * 0.5f;
        // Once low and high are neighbouring floats, the middle rounds to one of them and further
        // rounds would change nothing.
        if (middle == low || middle == high) break;
        (valueAt(middle) >= maximum ? high : low) = middle;
    }
    // The upper end is the one known to reach the maximum. The lower end would fall just short of
    // it.
    return high;
}

// ---- enemies

float UnitState::ApplyStrategyMultipliers(float value, float waveMultiplier, float suppressionMultiplier) {
    // Without this test two negative factors would multiply to a positive result: 10 × -2 × -1
    // would be 20 instead of 0. With positive input it is a plain product, so 100 × 1.5 × 0.8
    // gives 120.
    if (std::min({value, waveMultiplier, suppressionMultiplier}) <= 0) return 0;
    return value * waveMultiplier * suppressionMultiplier;
}

float UnitState::ReadStrategy(EUnitProperty property, float baseValue, float waveMultiplier,
                              float suppressionMultiplier) const {
    // The base value goes through the unit's own modifiers first; the two multipliers then scale
    // the finished result and never enter the aggregation.
    return ApplyStrategyMultipliers(ReadScalarWithBase(property, baseValue), waveMultiplier,
                                    suppressionMultiplier);
}

// Gives a percentage in which 100 means unchanged. The three totals are added, not multiplied:
// 0.2, 0 and 0.3 give 150.
float UnitState::ReadStrategyPercentInput(EUnitProperty property) const {
    RequireCommitted();
    const GameplayAttributeId attribute = schema_->GetScalar(property);
    const auto total = [&](AttributeModifierOperation operation) {
        return asc_->Attributes().GetModifierTotal(attribute, operation);
    };
    return (total(AttributeModifierOperation::BasePercentAdd) +
            total(AttributeModifierOperation::PercentAdd) +
            total(AttributeModifierOperation::TotalPercentAdd)) *
               100 +
           100;
}

// ---- channels of bonuses

float UnitState::ReadModifierInput(EUnitProperty property, EPropertyBonusType bonus) const {
    RequireCommitted();
    const AttributeSet& attributes = asc_->Attributes();
    const GameplayAttributeId attribute = schema_->GetScalar(property);
    // The channels differ in unit. Percent turns a fraction into a percentage, so 0.25 reads as
    // 25, while the other two give plain amounts.
    switch (bonus) {
        case EPropertyBonusType::Percent:
            // An enemy's figure already contains the 100 of the unchanged value: a lone bonus of
            // 0.25 reads as 125 here, not as 25.
            if (definition_->Role() == GameplayUnitRole::Enemy) return ReadStrategyPercentInput(property);
            return attributes.GetModifierTotal(attribute, AttributeModifierOperation::BasePercentAdd) * 100;
        case EPropertyBonusType::AddValue:
            return attributes.GetModifierTotal(attribute, AttributeModifierOperation::FlatAdd);
        case EPropertyBonusType::BaseValue:
            return attributes.GetBaseValue(attribute) +
                   attributes.GetModifierTotal(attribute, AttributeModifierOperation::BaseValueAdd);
        case EPropertyBonusType::None: break;
    }
    ThrowArgument("属性通道无效。", "bonus");
}

// Adds up one rule's share from the table of sources, since the component's totals mix all rules.
// RoleOperation picks the same operation that SubmitFieldAttribute gives its sources, so an
// enemy's percentages are found under TotalPercentAdd.
float UnitState::SumActiveAttributeSources(std::string_view ruleId, EUnitProperty property,
                                           EPropertyBonusType bonus) const {
    RequireCommitted();
    const InternedText attribute = schema_->GetScalarKey(property);
    const AttributeModifierOperation operation = RoleOperation(bonus);
    // Summed as double and narrowed once at the end, so rounding does not pile up from source to
    // source.
    double sum = 0;
    for (const auto& [key, source] : workspace_->sources)
        if (source->Operation() == operation && source->AttributeKey() == attribute &&
            source->Identity().RuleId().Text() == ruleId && source->AppliesTo(context_, inCombat_))
            sum += source->Value().ToApproximateDouble();
    return static_cast<float>(bonus == EPropertyBonusType::Percent ? sum * 100 : sum);
}

// ---- explanations

GameplayAttributeDebugSnapshot UnitState::Explain(std::string_view attributeKey) const {
    RequireCommitted();
    const GameplayAttributeId attribute = schema_->Catalogs().attributes.Resolve(attributeKey);
    auto snapshot = GameplayDiagnostics::TryCaptureAttribute(World(), entity_, attribute);
    if (!snapshot) ThrowInvalidOperation("属性尚未提交。");
    return std::move(*snapshot);
}

GameplayAttributeDebugSnapshot UnitState::Explain(EUnitProperty property) const {
    return Explain(schema_->GetScalarKey(property).Text());
}

GameplayIntegerAttributeDebugSnapshot UnitState::ExplainInteger(std::string_view attributeKey) const {
    RequireCommitted();
    const IntegerAttributeId attribute = schema_->Catalogs().integerAttributes.TryResolve(attributeKey);
    std::optional<GameplayIntegerAttributeDebugSnapshot> snapshot;
    // An unknown key skips the capture and leaves the optional empty, so it ends in the same
    // exception as an attribute that could not be captured.
    if (attribute.IsValid())
        snapshot = GameplayDiagnostics::TryCaptureIntegerAttribute(World(), entity_, attribute);
    if (!snapshot) ThrowInvalidOperation("整数属性不存在或尚未提交。");
    return std::move(*snapshot);
}

// Explains the value that ReadStrategy gives for the same arguments. The capture covers the
// aggregation on baseValue; the outer multipliers are applied here by the same function and added
// as one more step. An aggregate of 200 with 1.5 and 0.5 ends at 150.
GameplayAttributeDebugSnapshot UnitState::ExplainStrategy(EUnitProperty property, float baseValue,
                                                          float waveMultiplier,
                                                          float suppressionMultiplier) const {
    RequireCommitted();
    GameplayAttributeDebugSnapshot snapshot =
        asc_->Attributes().CaptureDebug(schema_->GetScalar(property), baseValue);
    // Kept aside because currentValue is overwritten next, and the added step shows both numbers.
    const float value = snapshot.currentValue;
    snapshot.currentValue = ApplyStrategyMultipliers(value, waveMultiplier, suppressionMultiplier);
    snapshot.steps.push_back(
        Format("策略外层：聚合 {0} × Enemy.Wave.Attack {1} × Skill.ClownMask {2} = {3}；任一非正则为0", value,
               waveMultiplier, suppressionMultiplier, snapshot.currentValue));
    return snapshot;
}

namespace {

// Ordinal order of the stable ids makes the lists independent of the order in which the table
// yields its entries.
void SortByStableId(std::vector<UnitAttributeSourcePtr>& sources) {
    std::sort(sources.begin(), sources.end(), [](const auto& left, const auto& right) {
        return CompareOrdinal(left->StableId().Text(), right->StableId().Text()) < 0;
    });
}

}  // namespace

std::vector<UnitAttributeSourcePtr> UnitState::CaptureSources() const {
    RequireCommitted();
    return SortedSources();
}

// The result holds its own pointers, so a caller may change the table while walking the list, as
// CommitContext does.
std::vector<UnitAttributeSourcePtr> UnitState::SortedSources() const {
    std::vector<UnitAttributeSourcePtr> sources;
    sources.reserve(workspace_->sources.size());
    for (const auto& entry : workspace_->sources) sources.push_back(entry.value);
    SortByStableId(sources);
    return sources;
}

// Serves scalar and integer attributes alike, since it compares key texts. Sources that the unit
// holds but that do not act in its present context are left out.
std::vector<UnitAttributeSourcePtr> UnitState::ActiveSourcesOf(std::string_view attributeKey) const {
    std::vector<UnitAttributeSourcePtr> sources;
    for (const auto& [key, source] : workspace_->sources)
        if (source->AttributeKey().Text() == attributeKey && source->AppliesTo(context_, inCombat_))
            sources.push_back(source);
    SortByStableId(sources);
    return sources;
}

// Returns one shared view for as long as nothing it depends on has changed, so repeated calls cost
// four comparisons instead of a full read.
UnitReadViewPtr UnitState::CaptureReadView() const {
    RequireCommitted();
    if (HasPendingResourceRestore()) ThrowInvalidOperation("单位恢复尚未提交，不能采集部分属性详情。");
    const std::int64_t attributeVersion = asc_->Attributes().CommittedVersion();
    const std::int64_t resourceVersion = asc_->IntegerAttributes().CommittedVersion();
    // The unit's own version is not enough: a change that moves only one of the component's two
    // versions must make the cached view stale as well.
    if (const UnitReadView* view = cachedReadView_.get();
        view && view->version == version_ && view->context == context_ &&
        view->attributeVersion == attributeVersion && view->resourceVersion == resourceVersion)
        return cachedReadView_;

    const auto view = std::make_shared<UnitReadView>();
    view->unitId = id_;
    view->contentId = definition_->Id();
    view->contentVersion = definition_->Version();
    view->context = context_;
    view->version = version_;
    view->attributeVersion = attributeVersion;
    view->resourceVersion = resourceVersion;
    view->health = ReadHealth();
    view->maximumHealth = ReadMaximumHealth();
    view->armor = ReadArmor();
    view->mana = ReadMana();
    // Values are placed by the number of the enumerator, not by position in the list, so a reader
    // indexes with the property itself.
    for (const EUnitProperty property : UnitReadView::ScalarProperties)
        view->values[static_cast<std::size_t>(property)] = ReadScalar(property);
    // A refresh replaces the pointer and leaves the old object untouched, so whoever still holds
    // an earlier view keeps consistent values.
    cachedReadView_ = view;
    return view;
}

UnitAttributeInspection UnitState::CaptureInspection() const {
    // Taken first, so its refusal of a unit with a pending restore stops the inspection before the
    // details are gathered.
    UnitReadViewPtr view = CaptureReadView();
    UnitAttributeInspection::ScalarViews scalars;
    // A property that the definition does not support is missing from this map, although the read
    // view still has a value for it.
    for (const EUnitProperty property : UnitReadView::ScalarProperties)
        if (definition_->SupportsProperty(property)) scalars.TryAdd(property, CaptureAttributeView(property));
    UnitAttributeInspection::IntegerViews integers;
    for (const std::string_view key : UnitAttributeInspection::ResourceKeys)
        integers.TryAdd(std::string(key), CaptureIntegerAttributeView(key));
    auto entity = GameplayDiagnostics::TryCaptureEntity(World(), entity_);
    if (!entity) ThrowInvalidOperation("单位详情尚未提交。");
    return {std::move(view), std::move(scalars), std::move(integers), std::move(entity->effects)};
}

UnitAttributeView UnitState::CaptureAttributeView(EUnitProperty property) const {
    return {id_, context_, version_, Explain(property),
            ActiveSourcesOf(schema_->GetScalarKey(property).Text())};
}

UnitIntegerAttributeView UnitState::CaptureIntegerAttributeView(std::string_view attributeKey) const {
    return {id_, version_, ExplainInteger(attributeKey), ActiveSourcesOf(attributeKey)};
}

}  // namespace game
