#pragma once

#include "combat/ability_system/attributes/modifier.h"
#include "combat/ability_system/interned_text.h"
#include "combat/ability_system/values/modifier_value.h"
#include "combat/unit_state/values/source_kinds.h"
#include "combat/unit_state/values/unit_id.h"
#include "core/vocabulary/unit_property.h"

#include <functional>
#include <memory>
#include <span>
#include <vector>

namespace game {

class AttributeSourceIdentity;
class UnitAttributeSource;
using AttributeSourceIdentityPtr = std::shared_ptr<const AttributeSourceIdentity>;
using UnitAttributeSourcePtr = std::shared_ptr<const UnitAttributeSource>;

struct AttributeSourceIdentityParts {
    std::string_view ruleId;
    std::string_view instanceKey;
    // Exactly one of these two is given. A blank run source is none.
    UnitId originalUnit;
    std::string_view runSourceId;
    std::string_view contentId;
    std::string_view contentVersion;
    std::span<const UnitId> route = {};
};

// Where a bonus comes from, or why a resource changed: which slot of which rule, from which unit or which
// thing of the run, and over which units it was passed on. Never changes; two identities are the same when
// their stable ids are.
class AttributeSourceIdentity {
public:
    static AttributeSourceIdentityPtr Create(const AttributeSourceIdentityParts& parts);

    InternedText RuleId() const { return ruleId_; }
    // What players call growth. Rules that make one unit stronger for good are named so.
    bool IsGrowth() const { return ruleId_.Text().starts_with("Growth."); }
    // Which of several bonuses of the rule.
    InternedText InstanceKey() const { return instanceKey_; }
    // Invalid for what belongs to the run.
    UnitId OriginalUnit() const { return originalUnit_; }
    // None for what belongs to a unit.
    InternedText RunSourceId() const { return runSourceId_; }
    InternedText ContentId() const { return contentId_; }
    InternedText ContentVersion() const { return contentVersion_; }
    std::span<const UnitId> Route() const { return route_; }
    // Of all but the content, so that a new version of a content replaces what the old one gave.
    InternedText StableId() const { return stableId_; }

    // For a new set of units. Every unit must be mapped to a valid one.
    AttributeSourceIdentityPtr Remap(
        const std::function<UnitId(UnitId)>& remapUnit,
        const std::function<std::string(const std::string&)>& remapRunSource) const;

private:
    explicit AttributeSourceIdentity(const AttributeSourceIdentityParts& parts);

    std::vector<UnitId> route_;
    InternedText ruleId_;
    InternedText instanceKey_;
    UnitId originalUnit_;
    InternedText runSourceId_;
    InternedText contentId_;
    InternedText contentVersion_;
    InternedText stableId_;
};

// One input from which a bonus was computed, as it was read then.
struct AttributeDependencyInput {
    // Invalid for an input that belongs to no unit.
    UnitId unit;
    InternedText attributeKey;
    // The input's change counter; 0 when it has none.
    std::int64_t version = 0;
    GameplayModifierValue value;

    // No input: sources refuse it.
    AttributeDependencyInput() = default;
    AttributeDependencyInput(UnitId unit, InternedText attributeKey, std::int64_t version,
                             GameplayModifierValue value);
    bool operator==(const AttributeDependencyInput&) const = default;
};

struct UnitAttributeSourceParts {
    UnitId target;
    AttributeSourceIdentityPtr identity;
    InternedText attributeKey;
    AttributeModifierOperation operation = AttributeModifierOperation::FlatAdd;
    GameplayModifierValue value;
    AttributeSourceScope scope{};
    AttributeSourceSavePolicy savePolicy = AttributeSourceSavePolicy::None;
    // How many contributions are folded into this one.
    std::int64_t occurrences = 1;
    std::int32_t priority = 0;
    std::vector<AttributeDependencyInput> dependencies = {};
};

// One bonus: one operation with one exact value on one attribute of one unit. Never changes.
class UnitAttributeSource {
public:
    static UnitAttributeSourcePtr Create(UnitAttributeSourceParts parts);

    UnitId Target() const { return parts_.target; }
    const AttributeSourceIdentity& Identity() const { return *parts_.identity; }
    const AttributeSourceIdentityPtr& IdentityPtr() const { return parts_.identity; }
    InternedText AttributeKey() const { return parts_.attributeKey; }
    AttributeModifierOperation Operation() const { return parts_.operation; }
    const GameplayModifierValue& Value() const { return parts_.value; }
    std::int32_t Priority() const { return parts_.priority; }
    AttributeSourceScope Scope() const { return parts_.scope; }
    AttributeSourceSavePolicy SavePolicy() const { return parts_.savePolicy; }
    std::int64_t Occurrences() const { return parts_.occurrences; }
    std::span<const AttributeDependencyInput> Dependencies() const { return parts_.dependencies; }
    // Of target, identity, attribute and operation: a source with a new value replaces the old one.
    InternedText StableId() const { return stableId_; }

    // What its unit keeps in the storage box.
    bool IsStored() const {
        return SavePolicy() == AttributeSourceSavePolicy::Unit ||
               SavePolicy() == AttributeSourceSavePolicy::Definition;
    }
    bool AppliesTo(UnitContext context, bool inCombat) const;

    UnitAttributeSourcePtr WithValue(const GameplayModifierValue& value, std::int64_t occurrences) const;
    UnitAttributeSourcePtr WithInputs(const GameplayModifierValue& value,
                                      std::vector<AttributeDependencyInput> inputs) const;
    // To copy with changes: hand the changed parts to Create.
    const UnitAttributeSourceParts& Parts() const { return parts_; }

    static InternedText CreateStableId(UnitId target, const AttributeSourceIdentity& identity,
                                       InternedText attributeKey, AttributeModifierOperation operation);

private:
    UnitAttributeSource(UnitAttributeSourceParts parts, InternedText stableId);

    UnitAttributeSourceParts parts_;
    InternedText stableId_;
};

// The base of one scalar stat in a unit's definition.
struct UnitAttributeBase {
    EUnitProperty property = EUnitProperty::None;
    float value = 0;
    float minimum = 0;
    float maximum = 0;
    // Bonuses may lift the value by this much above its base.
    float maximumBonus = 0;

    UnitAttributeBase() = default;
    // Only Atk to MoveSpeed; bounds may be infinite on their side.
    UnitAttributeBase(EUnitProperty property, float value, float minimum, float maximum, float maximumBonus);
    bool operator==(const UnitAttributeBase&) const = default;
};

}  // namespace game
