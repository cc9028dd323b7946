/*
 * Turns the metadata of a saved unit into checked game records and back, and makes deep copies of
 * the saved form. ValidatePersistent is the way in: it checks the root fields, has DecodeMetadata
 * rebuild progress, attachments, lineage, sources and mechanism values, then checks that the
 * result belongs to the unit. MigratePersistent has to run before it, since an older version
 * number is refused. Encoding runs the other way through matching helpers for identities, unit
 * lists and typed values. No state is kept between calls; bad input ends in a thrown error, not in
 * a partial result.
 */
#include "combat/unit_state/persistence/unit_snapshot_codec.h"

#include "engine/base/error.h"
#include "engine/base/text.h"

namespace game {
namespace {

// An invalid id is written as empty text, which DecodeOptionalUnitId reads back as the default id.
// This is for places where a unit may be absent; the entries of a list go through EncodeUnits
// instead.
std::string OptionalIdText(UnitId id) {
    return id.IsValid() ? id.ToString() : std::string();
}

std::vector<std::string> EncodeUnits(std::span<const UnitId> units) {
    std::vector<std::string> texts;
    texts.reserve(units.size());
    for (const UnitId unit : units) texts.push_back(unit.ToString());
    return texts;
}

std::vector<UnitId> DecodeUnits(const std::vector<std::string>& texts) {
    std::vector<UnitId> units;
    units.reserve(texts.size());
    for (const std::string& text : texts) units.push_back(UnitId::Parse(text));
    return units;
}

// Both records that hold an identity name its parts alike.
template <class Snapshot>
void EncodeIdentityInto(Snapshot& snapshot, const AttributeSourceIdentity& identity) {
    snapshot.RuleId = identity.RuleId().Text();
    snapshot.InstanceKey = identity.InstanceKey().Text();
    snapshot.OriginalUnit = OptionalIdText(identity.OriginalUnit());
    snapshot.RunSourceId = identity.RunSourceId().Text();
    snapshot.ContentId = identity.ContentId().Text();
    snapshot.ContentVersion = identity.ContentVersion().Text();
    // Assigning a vector sets the optional even for an empty route, so a route with no units is
    // saved as an empty list and not as a missing one, which decoding would refuse.
    snapshot.Route = EncodeUnits(identity.Route());
}

// Route is dereferenced unchecked, so callers must first make sure it is present; Decode and
// DecodeIdentity both do.
template <class Snapshot>
AttributeSourceIdentityPtr DecodeIdentityFrom(const Snapshot& snapshot) {
    // Kept in a local because the parts take the route as a span: the vector has to live until
    // Create returns.
    const std::vector<UnitId> route = DecodeUnits(*snapshot.Route);
    return AttributeSourceIdentity::Create(
        {.ruleId = snapshot.RuleId,
         .instanceKey = snapshot.InstanceKey,
         .originalUnit = UnitSnapshotCodec::DecodeOptionalUnitId(snapshot.OriginalUnit),
         .runSourceId = snapshot.RunSourceId,
         .contentId = snapshot.ContentId,
         .contentVersion = snapshot.ContentVersion,
         .route = route});
}

// A missing route counts the same as an empty one. One non-empty text or one route entry is enough
// to make it an identity, which then has to decode in full.
bool IsNoIdentity(const AttributeIdentitySnapshot& snapshot) {
    return snapshot.RuleId.empty() && snapshot.InstanceKey.empty() && snapshot.OriginalUnit.empty() &&
           snapshot.RunSourceId.empty() && snapshot.ContentId.empty() && snapshot.ContentVersion.empty() &&
           (!snapshot.Route || snapshot.Route->empty());
}

// Turns each element of a list into something else; a missing one is an argument error.
template <class T, class Turn>
auto TurnEach(const SnapshotList<T>& list, const char* refusal, const char* parameter, Turn&& turn) {
    std::vector<std::invoke_result_t<Turn, const T&>> result;
    result.reserve(list->size());
    for (const std::optional<T>& element : *list) {
        if (!element) ThrowArgument(refusal, parameter);
        result.push_back(turn(*element));
    }
    return result;
}

template <class To, class List, class Turn>
SnapshotList<To> EncodeEach(const List& list, Turn&& turn) {
    // in_place creates the list even when there is nothing to add. An empty list therefore stays
    // distinct from a missing one, which DecodeMetadata refuses.
    SnapshotList<To> result(std::in_place);
    result->reserve(list.size());
    for (const auto& element : list) result->push_back(turn(element));
    return result;
}

}  // namespace

// ---- the root record

void UnitSnapshotCodec::MigratePersistent(UnitPersistentSnapshot* snapshot) {
    // Just the number is raised and no field is converted, so version 7 data must already satisfy
    // the checks in ValidatePersistent.
    if (snapshot && snapshot->FormatVersion == 7)
        snapshot->FormatVersion = UnitPersistentSnapshot::CurrentFormatVersion;
}

UnitPersistenceMetadataPtr UnitSnapshotCodec::ValidatePersistent(const UnitPersistentSnapshot* snapshot) {
    // The null test stands first because the others dereference the pointer. Zero is allowed for
    // revision, health and mana. Armor is not part of the check, so a negative armor passes.
    if (!snapshot || snapshot->FormatVersion != UnitPersistentSnapshot::CurrentFormatVersion ||
        IsBlank(snapshot->DefinitionId) || snapshot->Revision < 0 || snapshot->Health < 0 ||
        snapshot->Mana < 0 || !IsDefined(snapshot->Context))
        ThrowArgument("单位快照与当前检查点契约不匹配。");
    UnitPersistenceMetadataPtr metadata = DecodeMetadata(snapshot->Metadata);
    // Permanent sources name their target unit themselves. This ties them to the id in the root
    // record, so changing UnitId alone makes a snapshot with such sources fail.
    metadata->ValidateOwner(UnitId::Parse(snapshot->UnitId));
    return metadata;
}

// ---- metadata

UnitPersistenceMetadataSnapshot UnitSnapshotCodec::EncodeMetadata(
    const UnitPersistenceMetadataPtr& metadata) {
    if (!metadata) ThrowArgumentNull("metadata");
    UnitPersistenceMetadataSnapshot snapshot;
    snapshot.Progress =
        EncodeEach<UnitProgressSnapshot>(metadata->Progress(), [](const UnitProgressRecord& record) {
            return UnitProgressSnapshot{record.kind, record.value};
        });
    snapshot.Attachments =
        EncodeEach<UnitAttachmentSnapshot>(metadata->Attachments(), [](const UnitAttachment& attachment) {
            return UnitAttachmentSnapshot{attachment.slot, attachment.contentId, attachment.contentVersion};
        });
    snapshot.PermanentSources = EncodeEach<AttributeSourceSnapshot>(
        metadata->PermanentSources(), [](const UnitAttributeSourcePtr& source) { return Encode(*source); });
    // A mechanism value may have no source. get() then yields null and EncodeIdentity writes
    // nullopt, which DecodeIdentity turns back into null.
    snapshot.MechanismValues = EncodeEach<UnitMechanismValueSnapshot>(
        metadata->MechanismValues(), [](const UnitMechanismValue& value) {
            return UnitMechanismValueSnapshot{value.key.Text(), EncodeValue(value.value),
                                              EncodeIdentity(value.source.get())};
        });
    snapshot.CreationKind = metadata->Lineage()->Kind();
    snapshot.ParentUnits = EncodeUnits(metadata->Lineage()->Parents());
    return snapshot;
}

UnitPersistenceMetadataPtr UnitSnapshotCodec::DecodeMetadata(
    const std::optional<UnitPersistenceMetadataSnapshot>& snapshot) {
    // The code below dereferences these lists without asking again, so all five must be present
    // here. Empty lists pass.
    if (!snapshot || !snapshot->Progress || !snapshot->Attachments || !snapshot->PermanentSources ||
        !snapshot->MechanismValues || !snapshot->ParentUnits)
        ThrowArgument("单位快照缺少机制进度、附着物、永久来源或血缘结构。");
    auto progress = TurnEach(snapshot->Progress, "机制进度记录缺失。", "", [](const auto& element) {
        return UnitProgressRecord(element.Kind, element.Value);
    });
    auto attachments = TurnEach(snapshot->Attachments, "附着物记录缺失。", "", [](const auto& element) {
        return UnitAttachment(element.Slot, element.ContentId, element.ContentVersion);
    });
    std::vector<UnitId> parents = DecodeUnits(*snapshot->ParentUnits);
    std::vector<UnitAttributeSourcePtr> sources;
    // Decode takes the optional element itself and refuses a missing one with its own message, so
    // TurnEach is not needed here.
    for (const auto& source : *snapshot->PermanentSources) sources.push_back(Decode(source));
    auto mechanisms = TurnEach(snapshot->MechanismValues, "机制输入记录缺失。", "", [](const auto& element) {
        // C++ leaves open the order in which function arguments are evaluated. Decoding the value
        // in its own statement makes a bad value fail before a bad identity.
        const GameplayModifierValue value = DecodeValue(element.Value);
        return UnitMechanismValue(element.Key, value, DecodeIdentity(element.Source));
    });
    UnitLineagePtr lineage = UnitLineage::Create(snapshot->CreationKind, std::move(parents));
    return UnitPersistenceMetadata::Create(std::move(progress), std::move(attachments), std::move(lineage),
                                           std::move(sources), std::move(mechanisms));
}

// ---- bonuses

AttributeSourceSnapshot UnitSnapshotCodec::Encode(const UnitAttributeSource& source) {
    AttributeSourceSnapshot snapshot;
    snapshot.Target = source.Target().ToString();
    EncodeIdentityInto(snapshot, source.Identity());
    snapshot.AttributeKey = source.AttributeKey().Text();
    snapshot.Operation = source.Operation();
    snapshot.Value = EncodeValue(source.Value());
    snapshot.Priority = source.Priority();
    snapshot.Scope = source.Scope();
    snapshot.SavePolicy = source.SavePolicy();
    snapshot.Occurrences = source.Occurrences();
    // A dependency need not belong to a unit. Its id is then invalid and becomes empty text, so
    // Decode restores it as unitless instead of failing to parse it.
    snapshot.Dependencies = EncodeEach<AttributeDependencySnapshot>(
        source.Dependencies(), [](const AttributeDependencyInput& input) {
            return AttributeDependencySnapshot{OptionalIdText(input.unit), input.attributeKey.Text(),
                                               input.version, EncodeValue(input.value)};
        });
    return snapshot;
}

UnitAttributeSourcePtr UnitSnapshotCodec::Decode(const std::optional<AttributeSourceSnapshot>& snapshot) {
    if (!snapshot || !snapshot->Route || !snapshot->Dependencies)
        ThrowArgument("来源快照缺失结构或包含矛盾的数值类型。");
    // Called for its errors alone: a malformed route is reported before any dependency is looked
    // at. DecodeIdentityFrom parses the route again for use.
    DecodeUnits(*snapshot->Route);
    auto dependencies = TurnEach(snapshot->Dependencies, "来源依赖记录缺失。", "", [](const auto& element) {
        const UnitId unit = DecodeOptionalUnitId(element.UnitId);
        return AttributeDependencyInput(unit, element.AttributeKey, element.Version,
                                        DecodeValue(element.Value));
    });
    AttributeSourceIdentityPtr identity = DecodeIdentityFrom(*snapshot);
    const UnitId target = UnitId::Parse(snapshot->Target);
    return UnitAttributeSource::Create({.target = target,
                                        .identity = std::move(identity),
                                        .attributeKey = snapshot->AttributeKey,
                                        .operation = snapshot->Operation,
                                        .value = DecodeValue(snapshot->Value),
                                        .scope = snapshot->Scope,
                                        .savePolicy = snapshot->SavePolicy,
                                        .occurrences = snapshot->Occurrences,
                                        .priority = snapshot->Priority,
                                        .dependencies = std::move(dependencies)});
}

std::optional<AttributeIdentitySnapshot> UnitSnapshotCodec::EncodeIdentity(
    const AttributeSourceIdentity* identity) {
    if (!identity) return std::nullopt;
    AttributeIdentitySnapshot snapshot;
    EncodeIdentityInto(snapshot, *identity);
    return snapshot;
}

AttributeSourceIdentityPtr UnitSnapshotCodec::DecodeIdentity(
    const std::optional<AttributeIdentitySnapshot>& snapshot) {
    // The test for no identity comes before the route check. A record of empty texts with no route
    // is therefore simply none, while one with a RuleId but no route is an error.
    if (!snapshot || IsNoIdentity(*snapshot)) return nullptr;
    if (!snapshot->Route) ThrowArgument("机制来源缺少路径结构。");
    return DecodeIdentityFrom(*snapshot);
}

UnitId UnitSnapshotCodec::DecodeOptionalUnitId(std::string_view text) {
    return text.empty() ? UnitId() : UnitId::Parse(text);
}

// ---- values

ModifierValueSnapshot UnitSnapshotCodec::EncodeValue(const GameplayModifierValue& value) {
    ModifierValueSnapshot snapshot;
    // DecodeValue insists that the fields of other kinds are zero, so each case fills just its
    // own. A ratio of 3 to 4 sets Numerator and Denominator and leaves IntegerValue and FloatValue
    // at their defaults.
    snapshot.Kind = value.Kind();
    switch (value.Kind()) {
        case GameplayModifierValueKind::Undefined: break;
        case GameplayModifierValueKind::Integer: snapshot.IntegerValue = value.GetInteger(); break;
        case GameplayModifierValueKind::Float: snapshot.FloatValue = value.GetFloat(); break;
        case GameplayModifierValueKind::Ratio:
            snapshot.Numerator = value.Numerator();
            snapshot.Denominator = value.Denominator();
            break;
    }
    return snapshot;
}

GameplayModifierValue UnitSnapshotCodec::DecodeValue(const std::optional<ModifierValueSnapshot>& snapshot) {
    if (!snapshot) ThrowArgument("来源或公式依赖缺少带类型的数值。");
    const ModifierValueSnapshot& value = *snapshot;
    // Zero counts as not set, because the record has no other mark for an unused field. Integer 5
    // with FloatValue 0.5 matches no branch below and is refused; Integer 0 with all else zero
    // decodes to 0.
    const bool hasInteger = value.IntegerValue != 0;
    const bool hasFloat = value.FloatValue != 0;  // true for NaN
    const bool hasRatio = value.Numerator != 0 || value.Denominator != 0;
    if (value.Kind == GameplayModifierValueKind::Integer && !hasFloat && !hasRatio)
        return GameplayModifierValue::FromInteger(value.IntegerValue);
    if (value.Kind == GameplayModifierValueKind::Float && !hasInteger && !hasRatio)
        return GameplayModifierValue::FromFloat(value.FloatValue);
    // The numbers themselves are not judged here: 3 over 0 passes this condition and is left to
    // FromRatio.
    if (value.Kind == GameplayModifierValueKind::Ratio && !hasInteger && !hasFloat)
        return GameplayModifierValue::FromRatio(value.Numerator, value.Denominator);
    // Reached for an undefined or unknown kind as well as for mixed fields. ThrowArgument must not
    // return, as the function has no value to give after it.
    ThrowArgument("数值类型缺失或包含其他类型的矛盾字段。");
}

// ---- copies

UnitPersistentSnapshot UnitSnapshotCodec::Clone(const UnitPersistentSnapshot& snapshot) {
    if (snapshot.FormatVersion != UnitPersistentSnapshot::CurrentFormatVersion || !snapshot.Metadata)
        ThrowArgument("单位快照缺少当前版本结构。", "snapshot");
    UnitPersistentSnapshot copy = snapshot;
    copy.Metadata = Clone(snapshot.Metadata);
    return copy;
}

UnitPersistenceMetadataSnapshot UnitSnapshotCodec::Clone(
    const std::optional<UnitPersistenceMetadataSnapshot>& source) {
    if (!source || !source->Progress || !source->Attachments || !source->PermanentSources ||
        !source->MechanismValues || !source->ParentUnits)
        ThrowArgument("单位元数据快照结构缺失。", "source");
    const auto same = [](const auto& element) { return element; };
    // TurnEach is used here for its refusal of missing elements. The lists it returns are dropped,
    // since the copy of the whole source below already contains them.
    TurnEach(source->Progress, "单位进度快照缺失。", "source", same);
    TurnEach(source->Attachments, "单位附着物快照缺失。", "source", same);
    // Parent ids are copied as text and not parsed. The sources of mechanism values, in contrast,
    // pass through decoding and encoding, so a malformed identity does throw here.
    UnitPersistenceMetadataSnapshot copy = *source;
    for (auto& element : *copy.PermanentSources) element = Clone(element);
    for (auto& element : *copy.MechanismValues) {
        if (!element) ThrowArgument("单位机制快照缺失。", "source");
        element->Value = Clone(element->Value);
        // An identity of nothing but empty texts becomes none.
        element->Source = EncodeIdentity(DecodeIdentity(element->Source).get());
    }
    return copy;
}

AttributeSourceSnapshot UnitSnapshotCodec::Clone(const std::optional<AttributeSourceSnapshot>& source) {
    if (!source) ThrowArgument("单位快照来源缺失。", "source");
    AttributeSourceSnapshot copy = *source;
    // A missing dependency list stays missing in the copy, and Route is not looked at; Decode
    // refuses the absence of either.
    if (copy.Dependencies)
        for (auto& element : *copy.Dependencies) element = Clone(element);
    copy.Value = Clone(copy.Value);
    return copy;
}

AttributeDependencySnapshot UnitSnapshotCodec::Clone(
    const std::optional<AttributeDependencySnapshot>& source) {
    if (!source) ThrowArgument("单位快照依赖缺失。", "source");
    AttributeDependencySnapshot copy = *source;
    copy.Value = Clone(copy.Value);
    return copy;
}

ModifierValueSnapshot UnitSnapshotCodec::Clone(const std::optional<ModifierValueSnapshot>& source) {
    if (!source) ThrowArgument("单位快照数值缺失。", "source");
    return *source;
}

}  // namespace game
