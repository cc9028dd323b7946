#pragma once

#include "combat/unit_state/persistence/persistence_metadata.h"

#include <optional>
#include <string>
#include <vector>

// The saved form of one unit, as it stands in the game's files: plain records whose fields are the members of
// the JSON. UnitSnapshotCodec turns them into the checked records of the running game and back.
//
// What is optional here can be missing in a damaged file, and is then refused instead of read as empty. An
// absent text is "". Unit ids are 32 hexadecimal digits.
namespace game {

template <class T>
using SnapshotList = std::optional<std::vector<std::optional<T>>>;

struct ModifierValueSnapshot {
    GameplayModifierValueKind Kind{};
    // One of the three belongs to the kind; the others are 0.
    std::int64_t IntegerValue = 0;
    float FloatValue = 0;
    std::int64_t Numerator = 0;
    std::int64_t Denominator = 0;
};

struct AttributeDependencySnapshot {
    std::string UnitId;  // or absent
    std::string AttributeKey;
    std::int64_t Version = 0;
    std::optional<ModifierValueSnapshot> Value;
};

// All empty: no identity.
struct AttributeIdentitySnapshot {
    std::string RuleId;
    std::string InstanceKey;
    std::string OriginalUnit;  // or absent
    std::string RunSourceId;   // or absent
    std::string ContentId;
    std::string ContentVersion;
    std::optional<std::vector<std::string>> Route;
};

struct AttributeSourceSnapshot {
    std::string Target;
    std::string RuleId;
    std::string InstanceKey;
    std::string OriginalUnit;
    std::string RunSourceId;
    std::string ContentId;
    std::string ContentVersion;
    std::optional<std::vector<std::string>> Route;
    std::string AttributeKey;
    AttributeModifierOperation Operation{};
    std::optional<ModifierValueSnapshot> Value;
    std::int32_t Priority = 0;
    AttributeSourceScope Scope{};
    AttributeSourceSavePolicy SavePolicy{};
    std::int64_t Occurrences = 0;
    SnapshotList<AttributeDependencySnapshot> Dependencies;
};

struct UnitProgressSnapshot {
    UnitProgressKind Kind{};
    std::int64_t Value = 0;
};

struct UnitAttachmentSnapshot {
    UnitAttachmentSlot Slot{};
    std::string ContentId;
    std::string ContentVersion;
};

struct UnitMechanismValueSnapshot {
    std::string Key;
    std::optional<ModifierValueSnapshot> Value;
    std::optional<AttributeIdentitySnapshot> Source;
};

struct UnitPersistenceMetadataSnapshot {
    SnapshotList<UnitProgressSnapshot> Progress;
    SnapshotList<UnitAttachmentSnapshot> Attachments;
    SnapshotList<AttributeSourceSnapshot> PermanentSources;
    SnapshotList<UnitMechanismValueSnapshot> MechanismValues;
    UnitCreationKind CreationKind{};
    std::optional<std::vector<std::string>> ParentUnits;
};

struct UnitPersistentSnapshot {
    static constexpr std::int32_t CurrentFormatVersion = 8;

    std::int32_t FormatVersion = 0;
    std::string UnitId;
    std::string DefinitionId;
    UnitContext Context{};
    // The unit's change counter at capture.
    std::int64_t Revision = 0;
    std::int64_t Health = 0;
    std::int64_t Armor = 0;
    std::int64_t Mana = 0;
    std::optional<UnitPersistenceMetadataSnapshot> Metadata;
};

}  // namespace game
