#pragma once

#include "combat/unit_state/values/attribute_source.h"

namespace game {

// What item mechanisms count for one unit. The "Used" and "Locked" kinds are flags, 0 or 1.
enum class UnitProgressKind : std::int32_t {
    PhoenixAshRevivalUsed = 1,
    ScrapClaimTriggerCount,
    CementBucketLocked,
    MetaCriticalShieldUsed,
    LanolinVialSheepKillProgress,
    ManablightAccumulatedMana,
    ManafireTntAccumulatedMana,
    IcePiercerFrozenKillProgress,
    MechanicalSeedPlacedRoundCount,  // −1: not placed yet
    BloodPactAbsorbedRageStacks,
    ShadowBellAccumulatedMana,
    CursedBladeUsed,
};

struct UnitProgressRecord {
    UnitProgressKind kind{};
    std::int64_t value = 0;

    UnitProgressRecord(UnitProgressKind kind, std::int64_t value);
    bool operator==(const UnitProgressRecord&) const = default;
};

// One number that a mechanism remembers for a unit, under the text of its MechanismKey. Several of one key
// may stand side by side when they come from different sources.
struct UnitMechanismValue {
    InternedText key;
    GameplayModifierValue value;
    // Null for most.
    AttributeSourceIdentityPtr source;
    InternedText stableKey;

    UnitMechanismValue(std::string_view key, GameplayModifierValue value,
                       AttributeSourceIdentityPtr source = nullptr);
};

enum class UnitAttachmentSlot : std::int32_t { Coating = 1 };

// Content that sits on a unit: its coating.
struct UnitAttachment {
    UnitAttachmentSlot slot{};
    std::string contentId;
    std::string contentVersion;

    UnitAttachment(UnitAttachmentSlot slot, std::string contentId, std::string contentVersion);
    bool operator==(const UnitAttachment&) const = default;
};

enum class UnitCreationKind : std::int32_t { Original = 1, Copy, Combination };

class UnitLineage;
using UnitLineagePtr = std::shared_ptr<const UnitLineage>;

// How a unit came to be: bought or spawned, copied from one unit, or made of several.
class UnitLineage {
public:
    static UnitLineagePtr Create(UnitCreationKind kind, std::vector<UnitId> parents);
    static const UnitLineagePtr& Original();

    UnitCreationKind Kind() const { return kind_; }
    std::span<const UnitId> Parents() const { return parents_; }

private:
    UnitLineage(UnitCreationKind kind, std::vector<UnitId> parents);

    UnitCreationKind kind_;
    std::vector<UnitId> parents_;
};

class UnitPersistenceMetadata;
using UnitPersistenceMetadataPtr = std::shared_ptr<const UnitPersistenceMetadata>;

// What must survive saves, storage and copies of a unit, beside its resources. Never changes: each With and
// Without answers a changed record, or this very one when there is nothing to change.
class UnitPersistenceMetadata : public std::enable_shared_from_this<UnitPersistenceMetadata> {
public:
    template <class T>
    using List = std::shared_ptr<const std::vector<T>>;

    // Checks every rule, and sorts.
    static UnitPersistenceMetadataPtr Create(std::vector<UnitProgressRecord> progress,
                                             std::vector<UnitAttachment> attachments, UnitLineagePtr lineage,
                                             std::vector<UnitAttributeSourcePtr> permanentSources,
                                             std::vector<UnitMechanismValue> mechanismValues);
    static const UnitPersistenceMetadataPtr& Empty();

    // By kind, by slot, and by stable id or key; each at most once.
    std::span<const UnitProgressRecord> Progress() const { return *lists_.progress; }
    std::span<const UnitAttachment> Attachments() const { return *lists_.attachments; }
    const UnitLineagePtr& Lineage() const { return lists_.lineage; }
    // The bonuses that belong to this unit for good.
    std::span<const UnitAttributeSourcePtr> PermanentSources() const { return *lists_.sources; }
    std::span<const UnitMechanismValue> MechanismValues() const { return *lists_.mechanisms; }

    std::int64_t GetProgress(UnitProgressKind kind, std::int64_t initialValue) const;
    // Null when the slot is empty.
    const UnitAttachment* TryGetAttachment(UnitAttachmentSlot slot) const;
    // Whether anything of it is what players call growth, and a new unit would lack.
    bool HasGrown() const;
    // The value under this key from exactly this source (null: from none); null when there is none.
    const GameplayModifierValue* TryGetMechanismValue(std::string_view key,
                                                      const AttributeSourceIdentity* source = nullptr) const;

    UnitPersistenceMetadataPtr WithProgress(const UnitProgressRecord& value) const;
    UnitPersistenceMetadataPtr WithLineage(UnitLineagePtr lineage) const;
    UnitPersistenceMetadataPtr WithAttachment(const UnitAttachment& value) const;
    UnitPersistenceMetadataPtr WithoutAttachment(UnitAttachmentSlot slot) const;
    UnitPersistenceMetadataPtr WithAttributeSource(const UnitAttributeSourcePtr& source) const;
    UnitPersistenceMetadataPtr WithoutAttributeSource(InternedText stableId) const;
    UnitPersistenceMetadataPtr WithMechanismValue(const UnitMechanismValue& value) const;
    // Of every source.
    UnitPersistenceMetadataPtr WithoutMechanismValue(std::string_view key) const;
    // An empty id is that of no coating.
    UnitPersistenceMetadataPtr WithoutNotesOfOtherCoatings(std::string_view coatingId) const;

    // Throws unless the record can belong to this unit.
    void ValidateOwner(UnitId owner) const;

private:
    struct Lists {
        List<UnitProgressRecord> progress;
        List<UnitAttachment> attachments;
        UnitLineagePtr lineage;
        List<UnitAttributeSourcePtr> sources;
        List<UnitMechanismValue> mechanisms;
    };
    explicit UnitPersistenceMetadata(Lists lists) : lists_(std::move(lists)) {}
    // The one list that `change` replaces; the others are shared.
    template <class Change>
    UnitPersistenceMetadataPtr Changed(Change&& change) const;

    Lists lists_;
};

}  // namespace game
