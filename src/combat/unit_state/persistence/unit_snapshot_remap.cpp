// Saved units under new identities: copies, and whole batches that are imported beside others.

#include "combat/unit_state/persistence/unit_snapshot_codec.h"
#include "engine/base/error.h"
#include "engine/base/text.h"

#include <algorithm>

namespace game {
namespace {

// The unit's own permanent bonuses, each turned into its successor.
template <class Turn>
std::vector<UnitAttributeSourcePtr> TurnOwnSources(const UnitPersistenceMetadata& metadata, UnitId owner,
                                                   const char* refusal, Turn&& turn) {
    std::vector<UnitAttributeSourcePtr> sources;
    for (const UnitAttributeSourcePtr& source : metadata.PermanentSources()) {
        // The successor gets a new target, which makes sense just for bonuses that belong to this
        // unit. One bonus aimed at another unit, or saved under another policy, refuses the whole
        // operation.
        if (source->Target() != owner || source->SavePolicy() != AttributeSourceSavePolicy::Unit)
            ThrowArgument(refusal);
        sources.push_back(turn(source));
    }
    return sources;
}

// The metadata exposes its lists as spans, while UnitPersistenceMetadata::Create is given lists of
// its own.
template <class T>
std::vector<T> Copy(std::span<const T> list) {
    return {list.begin(), list.end()};
}

}  // namespace

// ---- copies

UnitPersistentSnapshot UnitSnapshotCodec::CreateCopy(const UnitPersistentSnapshot& snapshot) {
    const UnitPersistenceMetadataPtr metadata = ValidatePersistent(snapshot);
    const UnitId parent = UnitId::Parse(snapshot.UnitId);
    const UnitId copy = UnitId::Create();
    // Health, mana, armor, context and definition are taken over; identity, revision and metadata
    // are replaced below.
    UnitPersistentSnapshot result = snapshot;
    result.UnitId = copy.ToString();
    result.Revision = 0;
    result.Metadata = EncodeMetadata(CreateCopyMetadata(metadata, parent, copy));
    return result;
}

// The copy's lineage names just the unit it was made from; the parents of that unit are not
// carried over. Mechanism values and source identities stay unchanged, so they still refer to the
// same units as before.
UnitPersistenceMetadataPtr UnitSnapshotCodec::CreateCopyMetadata(const UnitPersistenceMetadataPtr& metadata,
                                                                 UnitId parent, UnitId copy) {
    if (!metadata) ThrowArgumentNull("metadata");
    metadata->ValidateOwner(parent);
    std::vector<UnitAttributeSourcePtr> sources =
        TurnOwnSources(*metadata, parent, "复制元数据包含外部目标或非个人永久来源。",
                       [&](const UnitAttributeSourcePtr& source) {
                           UnitAttributeSourceParts parts = source->Parts();
                           parts.target = copy;
                           return UnitAttributeSource::Create(std::move(parts));
                       });
    // WithProgress comes last so that it overrides the value carried over by Copy: an original
    // with CursedBladeUsed at 1 gives a copy with 0, while its other progress is kept.
    return UnitPersistenceMetadata::Create(Copy(metadata->Progress()), Copy(metadata->Attachments()),
                                           UnitLineage::Create(UnitCreationKind::Copy, {parent}),
                                           std::move(sources), Copy(metadata->MechanismValues()))
        ->WithProgress({UnitProgressKind::CursedBladeUsed, 0});
}

// ---- new identities

UnitPersistentSnapshot UnitSnapshotCodec::Remap(const UnitPersistentSnapshot& snapshot,
                                                const UnitRemap& remapUnit,
                                                const RunSourceRemap& remapRunSource) {
    // remapUnit is asked about the same unit several times in the course of this, so it must give
    // one answer per id; otherwise targets, parents and identities drift apart.
    const UnitId oldId = UnitId::Parse(snapshot.UnitId);
    const UnitId newId = remapUnit(oldId);
    const UnitPersistenceMetadataPtr metadata = DecodeMetadata(snapshot.Metadata);
    metadata->ValidateOwner(oldId);

    std::vector<UnitId> parents;
    for (const UnitId parent : metadata->Lineage()->Parents()) parents.push_back(remapUnit(parent));
    std::vector<UnitAttributeSourcePtr> sources = TurnOwnSources(
        *metadata, oldId, "重映射元数据包含外部目标或非个人永久来源。",
        [&](const UnitAttributeSourcePtr& source) { return RemapSource(source, remapUnit, remapRunSource); });
    std::vector<UnitMechanismValue> mechanisms;
    for (const UnitMechanismValue& value : metadata->MechanismValues())
        mechanisms.emplace_back(value.key.Text(), value.value,
                                value.source ? value.source->Remap(remapUnit, remapRunSource) : nullptr);
    const UnitPersistenceMetadataPtr remapped =
        UnitPersistenceMetadata::Create(Copy(metadata->Progress()), Copy(metadata->Attachments()),
                                        UnitLineage::Create(metadata->Lineage()->Kind(), std::move(parents)),
                                        std::move(sources), std::move(mechanisms));
    // Catches a remapUnit that answered differently for the unit and for the targets of its
    // sources.
    remapped->ValidateOwner(newId);

    // The revision is kept, unlike in CreateCopy, which starts again at 0.
    UnitPersistentSnapshot result = snapshot;
    result.UnitId = newId.ToString();
    result.Metadata = EncodeMetadata(remapped);
    return result;
}

UnitAttributeSourcePtr UnitSnapshotCodec::RemapSource(const UnitAttributeSourcePtr& source,
                                                      const UnitRemap& remapUnit,
                                                      const RunSourceRemap& remapRunSource) {
    if (!source) ThrowArgumentNull("source");
    if (!remapUnit) ThrowArgumentNull("remapUnit");
    if (!remapRunSource) ThrowArgumentNull("remapRunSource");
    UnitAttributeSourceParts parts = source->Parts();
    for (AttributeDependencyInput& input : parts.dependencies) {
        if (!input.unit.IsValid()) continue;
        input.unit = remapUnit(input.unit);
        // An invalid result must not slip through: it would turn a dependency on a unit into one
        // without a unit.
        if (!input.unit.IsValid()) ThrowArgument("依赖单位缺少重映射。");
    }
    parts.target = remapUnit(parts.target);
    parts.identity = parts.identity->Remap(remapUnit, remapRunSource);
    return UnitAttributeSource::Create(std::move(parts));
}

UnitSnapshotCodec::RemappedBatch UnitSnapshotCodec::RemapBatch(
    std::span<const UnitPersistentSnapshot> snapshots, const RunSourceRemap& remapRunSource) {
    if (!remapRunSource) ThrowArgumentNull("remapRunSource");
    RemappedBatch batch;
    // Two passes are needed. In a single one, a first snapshot naming the second as its parent
    // would have unitOf register that id, and the second's own TryAdd would then fail as a
    // duplicate. It also means that the whole batch is validated before remapRunSource is called
    // at all.
    for (const UnitPersistentSnapshot& snapshot : snapshots) {
        ValidatePersistent(snapshot);
        if (!batch.units.TryAdd(UnitId::Parse(snapshot.UnitId), UnitId::Create()))
            ThrowArgument("重映射包含重复单位身份。");
    }

    const UnitRemap unitOf = [&](UnitId unit) {
        if (!unit.IsValid()) ThrowArgument("重映射引用无效单位。");
        // A unit outside the batch gets its new id at the first reference and the same one after
        // that, so batch.units can keep growing while snapshots are remapped.
        if (!batch.units.Contains(unit)) batch.units.TryAdd(unit, UnitId::Create());
        return batch.units.At(unit);
    };
    OrderedMap<std::string, std::string> runSources;
    const RunSourceRemap runSourceOf = [&](const std::string& old) {
        if (const std::string* known = runSources.Find(old)) return *known;
        std::string next = remapRunSource(old);
        // If old names A and B both map to C, A is recorded first and B then finds C taken.
        // Accepting it would make two sources indistinguishable.
        const bool isTaken = std::any_of(runSources.begin(), runSources.end(),
                                         [&](const auto& entry) { return entry.second == next; });
        if (IsBlank(next) || isTaken) ThrowArgument("本局来源映射缺失或将不同来源合并。");
        runSources.TryAdd(old, next);
        return next;
    };
    for (const UnitPersistentSnapshot& snapshot : snapshots)
        batch.snapshots.push_back(Remap(snapshot, unitOf, runSourceOf));
    return batch;
}

void UnitSnapshotCodec::CollectReferencedUnits(const UnitPersistentSnapshot& snapshot,
                                               OrderedSet<UnitId>& units) {
    // Validation comes before the first Add, so a refused snapshot leaves the caller's set as it
    // was. Units already in the set are kept.
    const UnitPersistenceMetadataPtr metadata = ValidatePersistent(snapshot);
    // Ids are optional in identities and dependencies, so invalid ones are passed over.
    const auto add = [&](UnitId unit) {
        if (unit.IsValid()) units.Add(unit);
    };
    const auto addIdentity = [&](const AttributeSourceIdentity& identity) {
        add(identity.OriginalUnit());
        for (const UnitId unit : identity.Route()) add(unit);
    };
    add(UnitId::Parse(snapshot.UnitId));
    for (const UnitId parent : metadata->Lineage()->Parents()) add(parent);
    for (const UnitMechanismValue& value : metadata->MechanismValues())
        if (value.source) addIdentity(*value.source);
    // RemapSource replaces the ids in these same places; if sources gain another unit id, both
    // have to handle it.
    for (const UnitAttributeSourcePtr& source : metadata->PermanentSources()) {
        add(source->Target());
        addIdentity(source->Identity());
        for (const AttributeDependencyInput& input : source->Dependencies()) add(input.unit);
    }
}

}  // namespace game
