#include "combat/unit_state/persistence/persistence_metadata.h"

#include "combat/ability_system/values/growth_precision.h"
#include "combat/unit_state/state/unit_facts.h"
#include "engine/base/error.h"
#include "engine/base/text.h"

#include <algorithm>

namespace game {
namespace {

enum class ProgressMeaning {
    Flag,    // 0 or 1
    Count,   // for the rules alone
    Growth,  // as a GrowthKey
};

ProgressMeaning MeaningOf(UnitProgressKind kind) {
    using enum UnitProgressKind;
    using enum ProgressMeaning;
    switch (kind) {
        case PhoenixAshRevivalUsed:
        case CementBucketLocked:
        case MetaCriticalShieldUsed:
        case CursedBladeUsed: return Flag;
        case ScrapClaimTriggerCount:
        case LanolinVialSheepKillProgress:
        case ManablightAccumulatedMana:
        case ManafireTntAccumulatedMana:
        case IcePiercerFrozenKillProgress:
        case MechanicalSeedPlacedRoundCount:
        case ShadowBellAccumulatedMana: return Count;
        case BloodPactAbsorbedRageStacks: return Growth;
    }
    ThrowArgument("机制进度类型或计数无效。");
}

// Two keys are counted for each source apart.
void CheckSourceKey(std::string_view key, const GameplayModifierValue& value,
                    const AttributeSourceIdentity* source) {
    const bool isSeeds = key == UnitFacts::BouquetSeedRemainderKey;
    const bool isWeight = key == UnitFacts::PersistentBonusWeightKey;
    if ((isSeeds || isWeight) && !source) ThrowArgument("来源型机制输入必须声明真实提供者。");
    if (isSeeds && (!value.IsInteger() || value.GetInteger() < 0 || !source->Route().empty()))
        ThrowArgument("花瓶种子余数必须是非负整数。");
    if (isWeight && value.Kind() != GameplayModifierValueKind::Float &&
        !GameplayGrowthPrecision::IsMillionths(value))
        ThrowArgument("永久质量必须保存百万分位输入或既有有限浮点输入。");
}

InternedText StableKeyOf(std::string_view key, const AttributeSourceIdentity* source) {
    if (!source) return InternedText(key);
    return InternedText(std::string(key) + "/Source/" + source->StableId().Text());
}

}  // namespace

// ---- elements

UnitProgressRecord::UnitProgressRecord(UnitProgressKind kind_, std::int64_t value_)
    : kind(kind_), value(value_) {
    const ProgressMeaning meaning = MeaningOf(kind);
    const std::int64_t least = kind == UnitProgressKind::MechanicalSeedPlacedRoundCount ? -1 : 0;
    if (value < least) ThrowArgument("机制进度类型或计数无效。");
    if (meaning == ProgressMeaning::Flag && value > 1) ThrowArgument("机制消耗标记只接受0或1。");
}

UnitMechanismValue::UnitMechanismValue(std::string_view key_, GameplayModifierValue value_,
                                       AttributeSourceIdentityPtr source_)
    : value(value_), source(std::move(source_)) {
    if (IsBlank(key_) || !value.IsValid()) ThrowArgument("机制输入缺少键或有效数值。");
    CheckSourceKey(key_, value, source.get());
    key = key_;
    stableKey = StableKeyOf(key_, source.get());
}

UnitAttachment::UnitAttachment(UnitAttachmentSlot slot_, std::string contentId_, std::string contentVersion_)
    : slot(slot_), contentId(std::move(contentId_)), contentVersion(std::move(contentVersion_)) {
    if (slot != UnitAttachmentSlot::Coating || IsBlank(contentId) || IsBlank(contentVersion))
        ThrowArgument("附着物缺少有效槽位、内容身份或版本。");
}

UnitLineage::UnitLineage(UnitCreationKind kind, std::vector<UnitId> parents)
    : kind_(kind), parents_(std::move(parents)) {}

UnitLineagePtr UnitLineage::Create(UnitCreationKind kind, std::vector<UnitId> parents) {
    const bool fits = (kind == UnitCreationKind::Original && parents.empty()) ||
                      (kind == UnitCreationKind::Copy && parents.size() == 1) ||
                      (kind == UnitCreationKind::Combination && parents.size() >= 2);
    if (!fits) ThrowArgument("单位创建方式与父单位数量不匹配。");
    std::vector<UnitId> sorted = parents;
    std::sort(sorted.begin(), sorted.end());
    if (std::adjacent_find(sorted.begin(), sorted.end()) != sorted.end() ||
        (!sorted.empty() && !sorted.front().IsValid()))
        ThrowArgument("血缘包含无效或重复单位。");
    return UnitLineagePtr(new UnitLineage(kind, std::move(parents)));
}

const UnitLineagePtr& UnitLineage::Original() {
    static const UnitLineagePtr lineage = Create(UnitCreationKind::Original, {});
    return lineage;
}

// ---- sorted lists

namespace {

template <class T>
using List = UnitPersistenceMetadata::List<T>;

int Compare(UnitProgressKind a, UnitProgressKind b) {
    return static_cast<int>(a) - static_cast<int>(b);
}
int Compare(UnitAttachmentSlot a, UnitAttachmentSlot b) {
    return static_cast<int>(a) - static_cast<int>(b);
}
int Compare(InternedText a, InternedText b) {
    return a == b ? 0 : CompareOrdinal(a.Text(), b.Text());
}

auto KeyOf(const UnitProgressRecord& record) {
    return record.kind;
}
auto KeyOf(const UnitAttachment& attachment) {
    return attachment.slot;
}
auto KeyOf(const UnitAttributeSourcePtr& source) {
    return source->StableId();
}
auto KeyOf(const UnitMechanismValue& value) {
    return value.stableKey;
}

template <class T>
const List<T>& EmptyList() {
    static const List<T> empty = std::make_shared<const std::vector<T>>();
    return empty;
}

// Unique keys in ascending order; throws `refusal` for a repeated one.
template <class T>
List<T> SortUnique(std::vector<T> items, const char* refusal) {
    if (items.empty()) return EmptyList<T>();
    std::sort(items.begin(), items.end(),
              [](const T& a, const T& b) { return Compare(KeyOf(a), KeyOf(b)) < 0; });
    for (std::size_t i = 1; i < items.size(); ++i)
        if (Compare(KeyOf(items[i - 1]), KeyOf(items[i])) == 0) ThrowArgument(refusal);
    return std::make_shared<const std::vector<T>>(std::move(items));
}

template <class T, class Key>
auto FindPlace(const std::vector<T>& items, const Key& key) {
    return std::lower_bound(items.begin(), items.end(), key, [](const T& item, const Key& wanted) {
        return Compare(KeyOf(item), wanted) < 0;
    });
}

// Null when there is none.
template <class T, class Key>
const T* Find(const std::vector<T>& items, const Key& key) {
    const auto place = FindPlace(items, key);
    return place != items.end() && Compare(KeyOf(*place), key) == 0 ? &*place : nullptr;
}

template <class T>
List<T> ReplaceSorted(const std::vector<T>& previous, const T& value) {
    const auto place = FindPlace(previous, KeyOf(value));
    const bool replaces = place != previous.end() && Compare(KeyOf(*place), KeyOf(value)) == 0;
    std::vector<T> items;
    items.reserve(previous.size() + (replaces ? 0 : 1));
    items.insert(items.end(), previous.begin(), place);
    items.push_back(value);
    items.insert(items.end(), replaces ? place + 1 : place, previous.end());
    return std::make_shared<const std::vector<T>>(std::move(items));
}

template <class T, class Drop>
List<T> Without(const std::vector<T>& previous, Drop&& drop) {
    std::vector<T> items;
    items.reserve(previous.size());
    std::copy_if(previous.begin(), previous.end(), std::back_inserter(items),
                 [&](const T& item) { return !drop(item); });
    return items.empty() ? EmptyList<T>() : std::make_shared<const std::vector<T>>(std::move(items));
}

void ValidatePermanentSource(const UnitAttributeSourcePtr& source) {
    if (!source || source->SavePolicy() != AttributeSourceSavePolicy::Unit ||
        source->Scope() != kPermanentScope)
        ThrowArgument("个人永久来源缺失、作用域或身份无效。");
    if (source->Identity().RuleId().Text() != UnitFacts::CriticalGrowthRule) return;
    if (source->AttributeKey().Text() != "Combat.CriticalMultiplier" ||
        source->Operation() != AttributeModifierOperation::BaseValueAdd ||
        !GameplayGrowthPrecision::IsMillionths(source->Value()) || !source->Dependencies().empty())
        ThrowArgument("永久暴伤必须保存百万分位累计来源。");
}

}  // namespace

// ---- UnitPersistenceMetadata

UnitPersistenceMetadataPtr UnitPersistenceMetadata::Create(
    std::vector<UnitProgressRecord> progress, std::vector<UnitAttachment> attachments, UnitLineagePtr lineage,
    std::vector<UnitAttributeSourcePtr> permanentSources, std::vector<UnitMechanismValue> mechanismValues) {
    if (!lineage) ThrowArgumentNull("");
    Lists lists;
    lists.progress = SortUnique(std::move(progress), "机制进度重复。");
    lists.attachments = SortUnique(std::move(attachments), "附着物缺失或槽位重复。");
    lists.lineage = std::move(lineage);
    for (const UnitAttributeSourcePtr& source : permanentSources) ValidatePermanentSource(source);
    lists.sources = SortUnique(std::move(permanentSources), "个人永久来源缺失、作用域或身份无效。");
    lists.mechanisms = SortUnique(std::move(mechanismValues), "机制输入缺失或键重复。");
    return UnitPersistenceMetadataPtr(new UnitPersistenceMetadata(std::move(lists)));
}

const UnitPersistenceMetadataPtr& UnitPersistenceMetadata::Empty() {
    static const UnitPersistenceMetadataPtr empty = Create({}, {}, UnitLineage::Original(), {}, {});
    return empty;
}

template <class Change>
UnitPersistenceMetadataPtr UnitPersistenceMetadata::Changed(Change&& change) const {
    Lists lists = lists_;
    change(lists);
    return UnitPersistenceMetadataPtr(new UnitPersistenceMetadata(std::move(lists)));
}

std::int64_t UnitPersistenceMetadata::GetProgress(UnitProgressKind kind, std::int64_t initialValue) const {
    const UnitProgressRecord* record = Find(*lists_.progress, kind);
    return record ? record->value : initialValue;
}

const UnitAttachment* UnitPersistenceMetadata::TryGetAttachment(UnitAttachmentSlot slot) const {
    return Find(*lists_.attachments, slot);
}

bool UnitPersistenceMetadata::HasGrown() const {
    const auto isCounted = [](const UnitProgressRecord& record) {
        return record.value > 0 && MeaningOf(record.kind) == ProgressMeaning::Growth;
    };
    const auto isGrown = [](const UnitMechanismValue& value) {
        const MechanismKey* key = MechanismKey::TryFind(value.key.Text());
        return key && key->IsGrowth() && value.value.ToApproximateFloat() > 0;
    };
    // Attack and the like grow as sources. The health that a skill gives to all connectors is one, too, but a
    // new one has it as well.
    const auto isGrowth = [](const UnitAttributeSourcePtr& source) { return source->Identity().IsGrowth(); };
    return std::ranges::any_of(PermanentSources(), isGrowth) || std::ranges::any_of(Progress(), isCounted) ||
           std::ranges::any_of(MechanismValues(), isGrown);
}

const GameplayModifierValue* UnitPersistenceMetadata::TryGetMechanismValue(
    std::string_view key, const AttributeSourceIdentity* source) const {
    const InternedText wanted = source ? source->StableId() : InternedText();
    for (const UnitMechanismValue& value : MechanismValues()) {
        const InternedText owner = value.source ? value.source->StableId() : InternedText();
        if (owner == wanted && value.key.Text() == key) return &value.value;
    }
    return nullptr;
}

UnitPersistenceMetadataPtr UnitPersistenceMetadata::WithProgress(const UnitProgressRecord& value) const {
    const UnitProgressRecord checked(value.kind, value.value);
    const UnitProgressRecord* existing = Find(*lists_.progress, checked.kind);
    if (existing && *existing == checked) return shared_from_this();
    return Changed([&](Lists& lists) { lists.progress = ReplaceSorted(*lists.progress, checked); });
}

UnitPersistenceMetadataPtr UnitPersistenceMetadata::WithLineage(UnitLineagePtr lineage) const {
    if (!lineage) ThrowArgumentNull("lineage");
    if (lineage == lists_.lineage) return shared_from_this();
    return Changed([&](Lists& lists) { lists.lineage = std::move(lineage); });
}

UnitPersistenceMetadataPtr UnitPersistenceMetadata::WithAttachment(const UnitAttachment& value) const {
    const UnitAttachment* existing = TryGetAttachment(value.slot);
    if (existing && *existing == value) return shared_from_this();
    return Changed([&](Lists& lists) { lists.attachments = ReplaceSorted(*lists.attachments, value); });
}

UnitPersistenceMetadataPtr UnitPersistenceMetadata::WithoutAttachment(UnitAttachmentSlot slot) const {
    if (!TryGetAttachment(slot)) return shared_from_this();
    return Changed([&](Lists& lists) {
        lists.attachments =
            Without(*lists.attachments, [&](const UnitAttachment& other) { return other.slot == slot; });
    });
}

UnitPersistenceMetadataPtr UnitPersistenceMetadata::WithAttributeSource(
    const UnitAttributeSourcePtr& source) const {
    ValidatePermanentSource(source);
    const UnitAttributeSourcePtr* existing = Find(*lists_.sources, source->StableId());
    if (existing && *existing == source) return shared_from_this();
    return Changed([&](Lists& lists) { lists.sources = ReplaceSorted(*lists.sources, source); });
}

UnitPersistenceMetadataPtr UnitPersistenceMetadata::WithoutAttributeSource(InternedText stableId) const {
    if (IsBlank(stableId.Text())) ThrowArgument("来源键不能为空。", "stableId");
    if (!Find(*lists_.sources, stableId)) return shared_from_this();
    return Changed([&](Lists& lists) {
        lists.sources = Without(*lists.sources, [&](const UnitAttributeSourcePtr& other) {
            return other->StableId() == stableId;
        });
    });
}

UnitPersistenceMetadataPtr UnitPersistenceMetadata::WithMechanismValue(
    const UnitMechanismValue& value) const {
    const UnitMechanismValue* existing = Find(*lists_.mechanisms, value.stableKey);
    if (existing && existing->value == value.value && existing->source == value.source)
        return shared_from_this();
    return Changed([&](Lists& lists) { lists.mechanisms = ReplaceSorted(*lists.mechanisms, value); });
}

UnitPersistenceMetadataPtr UnitPersistenceMetadata::WithoutMechanismValue(std::string_view key) const {
    if (IsBlank(key)) ThrowArgument("机制输入键不能为空。", "key");
    const auto hasKey = [&](const UnitMechanismValue& value) { return value.key.Text() == key; };
    if (std::none_of(lists_.mechanisms->begin(), lists_.mechanisms->end(), hasKey)) return shared_from_this();
    return Changed([&](Lists& lists) { lists.mechanisms = Without(*lists.mechanisms, hasKey); });
}

UnitPersistenceMetadataPtr UnitPersistenceMetadata::WithoutNotesOfOtherCoatings(
    std::string_view coatingId) const {
    const auto isOfAnother = [&](const UnitMechanismValue& value) {
        const MechanismKey* key = MechanismKey::TryFind(value.key.Text());
        return key && !key->CoatingId().empty() && key->CoatingId() != coatingId;
    };
    if (std::ranges::none_of(MechanismValues(), isOfAnother)) return shared_from_this();
    return Changed([&](Lists& lists) { lists.mechanisms = Without(*lists.mechanisms, isOfAnother); });
}

void UnitPersistenceMetadata::ValidateOwner(UnitId owner) const {
    if (!owner.IsValid()) ThrowArgument("持久状态缺少所属单位。");
    const auto parents = Lineage()->Parents();
    if (std::find(parents.begin(), parents.end(), owner) != parents.end())
        ThrowArgument("单位不能以自身作为创建来源。");
    for (const UnitAttributeSourcePtr& source : PermanentSources())
        if (source->Target() != owner) ThrowArgument("个人永久来源目标与单位身份不一致。");
}

}  // namespace game
