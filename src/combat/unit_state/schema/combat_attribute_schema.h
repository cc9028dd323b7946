#pragma once

#include "combat/ability_system/attributes/integer_modifier.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/unit_state/records/gameplay_unit_snapshot.h"
#include "combat/unit_state/values/attribute_source.h"

#include <array>
#include <unordered_map>

namespace game {

class AbilitySystemComponent;
class CombatAttributeSchema;
using CombatAttributeSchemaPtr = std::shared_ptr<const CombatAttributeSchema>;

struct UnitBaseValues {
    std::int64_t health = 0;
    std::int64_t maximumHealth = 0;
    std::int64_t armor = 0;
    std::int64_t mana = 0;
    float attack = 0;
    float attackSpeed = 0;
    float criticalChance = 0;
    float criticalMultiplier = 0;
    float moveSpeed = 0;
    float mass = 0;
};

// The vocabulary of unit values in one catalog set: its attributes and tags, and one ready-made effect for
// each pair of a float attribute and an operation, through which bonuses reach a unit. Made before anything
// else is registered there, so that its ids are the same everywhere; files hold the keys, not the ids.
class CombatAttributeSchema {
public:
    explicit CombatAttributeSchema(std::shared_ptr<GameplayCatalogSet> catalogs);

    IntegerAttributeId Health;
    IntegerAttributeId MaximumHealth;  // the only one that takes bonuses
    IntegerAttributeId Armor;          // may be negative
    IntegerAttributeId Mana;
    GameplayAttributeId Attack;
    GameplayAttributeId AttackSpeed;
    GameplayAttributeId CriticalChance;
    GameplayAttributeId CriticalMultiplier;
    GameplayAttributeId MoveSpeed;
    GameplayAttributeId Mass;
    GameplayAttributeId AttackRange;
    GameplayAttributeId TargetCount;
    GameplayAttributeId ClipCapacity;
    GameplayAttributeId LoadDuration;
    GameplayAttributeId RandomBulletSplitAngle;
    GameplayAttributeId BulletCount;
    GameplayAttributeId BulletSpeed;
    GameplayAttributeId BulletSplitAngle;
    GameplayAttributeId BulletImpulse;
    GameplayAttributeId BulletPenetrationCount;
    GameplayTagId Frozen;
    GameplayTagId Enemy;
    GameplayTagId Boss;
    GameplayTagId Tower;
    GameplayTagId Gene;
    GameplayTagId DamageImmunity;
    GameplayTagId DebuffImmunity;
    GameplayTagId ForcedMovementImmunity;
    GameplayTagId CombatPhase;

    const GameplayCatalogSet& Catalogs() const { return *catalogs_; }
    bool BelongsTo(const GameplayCatalogSet& value) const { return catalogs_.get() == &value; }

    // Of Atk to MoveSpeed; a missing-key error for the others, which are resources.
    GameplayAttributeId GetScalar(EUnitProperty property) const;
    InternedText GetScalarKey(EUnitProperty property) const;
    // None for an attribute without a property.
    EUnitProperty TryGetProperty(GameplayAttributeId attribute) const;
    // The effect that carries the source; a missing-key error when there is none for its attribute, operation
    // and priority.
    EffectRuntimeId ResolveSourceOperation(const UnitAttributeSource& source) const;
    // Invalid for all keys but those of derived integer attributes.
    IntegerAttributeId TryGetDerivedInteger(InternedText key) const;

    static GameplayIntegerModifier IntegerModifier(const UnitAttributeSource& source);
    // Without any unit: for stored and saved ones.
    std::int64_t EvaluateMaximumHealth(std::int64_t baseValue,
                                       std::span<const UnitAttributeSourcePtr> sources,
                                       GameplayIntegerRounding rounding, UnitContext context) const;

    void Initialize(AbilitySystemComponent& asc, const UnitBaseValues& values) const;
    GameplayUnitSnapshot Snapshot(const AbilitySystemComponent& asc) const;

private:
    static constexpr std::size_t kPropertyCount = 19;
    static constexpr std::size_t kOperationCount = 9;
    using SourceEffects = std::array<EffectRuntimeId, kOperationCount>;

    void RegisterIntegers();
    void RegisterScalars();
    void RegisterTags();
    void RegisterSourceOperations(GameplayAttributeId attribute);

    std::shared_ptr<GameplayCatalogSet> catalogs_;
    std::array<GameplayAttributeId, kPropertyCount> attributesByProperty_;
    std::array<InternedText, kPropertyCount> keysByProperty_;
    // By attribute id; 0 is none.
    std::vector<EUnitProperty> propertiesByAttribute_;
    // All of priority 0: no others exist.
    std::unordered_map<InternedText, SourceEffects> sourceEffects_;
    InternedText maximumHealthKey_;
};

}  // namespace game
