#pragma once

#include "combat/unit_state/persistence/unit_snapshot.h"
#include "engine/base/ordered_map.h"
#include "engine/base/ordered_set.h"

#include <functional>
#include <span>

namespace game {

// Between the saved form of a unit and the records of the running game. Every decoding checks all rules of
// those records, so nothing that comes out of a file can break them. Only MigratePersistent changes what it
// is given.
class UnitSnapshotCodec {
public:
    using UnitRemap = std::function<UnitId(UnitId)>;
    using RunSourceRemap = std::function<std::string(const std::string&)>;

    // Version 7 becomes 8; others stay as they are. Null is accepted.
    static void MigratePersistent(UnitPersistentSnapshot* snapshot);
    static UnitPersistenceMetadataPtr ValidatePersistent(const UnitPersistentSnapshot* snapshot);
    static UnitPersistenceMetadataPtr ValidatePersistent(const UnitPersistentSnapshot& snapshot) {
        return ValidatePersistent(&snapshot);
    }

    static UnitPersistenceMetadataSnapshot EncodeMetadata(const UnitPersistenceMetadataPtr& metadata);
    static UnitPersistenceMetadataPtr DecodeMetadata(
        const std::optional<UnitPersistenceMetadataSnapshot>& snapshot);
    static AttributeSourceSnapshot Encode(const UnitAttributeSource& source);
    static UnitAttributeSourcePtr Decode(const std::optional<AttributeSourceSnapshot>& snapshot);
    static std::optional<AttributeIdentitySnapshot> EncodeIdentity(const AttributeSourceIdentity* identity);
    // Null for no identity.
    static AttributeSourceIdentityPtr DecodeIdentity(
        const std::optional<AttributeIdentitySnapshot>& snapshot);
    static ModifierValueSnapshot EncodeValue(const GameplayModifierValue& value);
    static GameplayModifierValue DecodeValue(const std::optional<ModifierValueSnapshot>& snapshot);
    // Empty text gives the invalid id.
    static UnitId DecodeOptionalUnitId(std::string_view text);

    // Deep copies that refuse records with missing parts. Values are copied unchecked.
    static UnitPersistentSnapshot Clone(const UnitPersistentSnapshot& snapshot);
    static UnitPersistenceMetadataSnapshot Clone(
        const std::optional<UnitPersistenceMetadataSnapshot>& source);
    static AttributeSourceSnapshot Clone(const std::optional<AttributeSourceSnapshot>& source);
    static AttributeDependencySnapshot Clone(const std::optional<AttributeDependencySnapshot>& source);
    static ModifierValueSnapshot Clone(const std::optional<ModifierValueSnapshot>& source);

    // The snapshot of a new unit that is a copy of this one.
    static UnitPersistentSnapshot CreateCopy(const UnitPersistentSnapshot& snapshot);
    static UnitPersistenceMetadataPtr CreateCopyMetadata(const UnitPersistenceMetadataPtr& metadata,
                                                         UnitId parent, UnitId copy);

    // Gives units new identities. Remap leaves the root record unchecked; RemapBatch checks it first.
    static UnitPersistentSnapshot Remap(const UnitPersistentSnapshot& snapshot, const UnitRemap& remapUnit,
                                        const RunSourceRemap& remapRunSource);
    static UnitAttributeSourcePtr RemapSource(const UnitAttributeSourcePtr& source,
                                              const UnitRemap& remapUnit,
                                              const RunSourceRemap& remapRunSource);

    struct RemappedBatch {
        std::vector<UnitPersistentSnapshot> snapshots;
        // From old to new, also for units outside the batch that it refers to.
        engine::OrderedMap<UnitId, UnitId> units;
    };
    // `remapRunSource` is asked once for each run source, and must not join two.
    static RemappedBatch RemapBatch(std::span<const UnitPersistentSnapshot> snapshots,
                                    const RunSourceRemap& remapRunSource);

    static void CollectReferencedUnits(const UnitPersistentSnapshot& snapshot,
                                       engine::OrderedSet<UnitId>& units);
};

}  // namespace game
