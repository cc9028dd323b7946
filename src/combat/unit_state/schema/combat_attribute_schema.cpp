/*
 * Registers the combat attributes, tags and bonus effects in a catalog set, then uses the
 * resulting ids to start, read and evaluate units. Two constant tables drive the registration, and
 * the constructor runs it once, filling the id members and the lookup tables that the const
 * methods read afterwards. A bonus source is turned into an effect id by its attribute key and
 * operation, while maximum health is computed from integer modifiers instead. Initialize writes a
 * unit's base values and Snapshot reads its current ones.
 */
#include "combat/unit_state/schema/combat_attribute_schema.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/effect_definition.h"
#include "combat/ability_system/definitions/effect_logic.h"
#include "combat/unit_state/schema/attribute_transactions.h"
#include "engine/base/error.h"

#include <algorithm>
#include <limits>

namespace game {
namespace {

// As a bound this means no limit at all; kLargest is used where the value itself has to stay
// finite.
constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kLargest = std::numeric_limits<float>::max();
constexpr std::int64_t kMostInteger = std::numeric_limits<std::int64_t>::max();

using Schema = CombatAttributeSchema;

// In the order of registration, which fixes the ids.
struct ScalarRow {
    // A pointer to member, so that one loop can store each new id in the schema field that the row
    // names.
    GameplayAttributeId Schema::*id;
    const char* key;
    EUnitProperty property = EUnitProperty::None;
    float minimum = -kInfinity;
    float maximum = kInfinity;
    // Slows scale the base alone, and leave this much of it.
    bool percentAffectsBaseOnly = false;
    float minimumPercentFactor = -kInfinity;
    bool negativeBasePercentUsesReciprocal = false;
};
// Moving or inserting a row shifts the ids of the rows after it, and with them the effects
// registered per attribute. Mass is the one row without a property. Its minimum of 0.0001 keeps it
// above zero, while MoveSpeed may fall to 0.
constexpr ScalarRow kScalars[] = {
    {.id = &Schema::Attack, .key = "Combat.Attack", .property = EUnitProperty::Atk},
    {.id = &Schema::AttackSpeed,
     .key = "Combat.AttackSpeed",
     .property = EUnitProperty::AttackSpeed,
     .minimum = -kLargest,
     .maximum = kLargest,
     .negativeBasePercentUsesReciprocal = true},
    {.id = &Schema::CriticalChance, .key = "Combat.CriticalChance", .property = EUnitProperty::CriHitRate},
    {.id = &Schema::CriticalMultiplier,
     .key = "Combat.CriticalMultiplier",
     .property = EUnitProperty::CriHitDamage},
    {.id = &Schema::MoveSpeed,
     .key = "Combat.MoveSpeed",
     .property = EUnitProperty::MoveSpeed,
     .minimum = 0,
     .maximum = kLargest,
     .percentAffectsBaseOnly = true,
     .minimumPercentFactor = 0.3f},
    {.id = &Schema::Mass, .key = "Physics.Mass", .minimum = 0.0001f, .maximum = kLargest},
    {.id = &Schema::AttackRange, .key = "Combat.AttackRange", .property = EUnitProperty::AttackRange},
    {.id = &Schema::TargetCount, .key = "Combat.TargetCount", .property = EUnitProperty::TargetNumToAttack},
    {.id = &Schema::ClipCapacity, .key = "Combat.ClipCapacity", .property = EUnitProperty::ClipCapacity},
    {.id = &Schema::LoadDuration, .key = "Combat.LoadDuration", .property = EUnitProperty::LoadDuration},
    {.id = &Schema::RandomBulletSplitAngle,
     .key = "Combat.RandomBulletSplitAngle",
     .property = EUnitProperty::RandomBulletSplitAngle},
    {.id = &Schema::BulletCount, .key = "Combat.BulletCount", .property = EUnitProperty::BulletNum},
    {.id = &Schema::BulletSpeed, .key = "Combat.BulletSpeed", .property = EUnitProperty::BulletSpeed},
    {.id = &Schema::BulletSplitAngle,
     .key = "Combat.BulletSplitAngle",
     .property = EUnitProperty::BulletSplitAngle},
    {.id = &Schema::BulletImpulse,
     .key = "Combat.BulletImpulse",
     .property = EUnitProperty::BulletImpulseStrenth},
    {.id = &Schema::BulletPenetrationCount,
     .key = "Combat.BulletPenetrationCount",
     .property = EUnitProperty::BulletPenetrationNum},
};

struct TagRow {
    GameplayTagId Schema::*id;
    const char* name;
};
constexpr TagRow kTags[] = {
    {&Schema::Frozen, "State.Debuff.Frozen"},
    {&Schema::Enemy, "Unit.Enemy"},
    {&Schema::Boss, "Unit.Enemy.Boss"},
    {&Schema::Tower, "Unit.Tower"},
    {&Schema::Gene, "Unit.Gene"},
    {&Schema::DamageImmunity, "Immunity.Damage"},
    {&Schema::DebuffImmunity, "Immunity.Debuff"},
    {&Schema::ForcedMovementImmunity, "Immunity.ForcedMovement"},
    {&Schema::CombatPhase, "Phase.Combat"},
};

// The bonus is exactly what the application says.
class SourceInputLogic final : public GameplayEffectLogic {
public:
    // One instance serves all source effects. It can be shared because it has no state: the result
    // depends on the effect passed in.
    static const std::shared_ptr<SourceInputLogic>& Instance() {
        static const auto instance = std::make_shared<SourceInputLogic>();
        return instance;
    }
    // Neither the modifier definition nor the float argument is used, so one definition can carry
    // bonuses of any size: an effect applied with magnitude 12.5 gives 12.5.
    float CalculateModifierMagnitude(const ActiveGameplayEffect& effect, const AttributeModifierDefinition&,
                                     float) override {
        return effect.magnitude;
    }
};

// Shared by the property and source lookups, so both fail with the same KeyNotFound error.
[[noreturn]] void ThrowMissingKey() {
    throw Error(ErrorKind::KeyNotFound, "The given key was not present in the dictionary.");
}

}  // namespace

CombatAttributeSchema::CombatAttributeSchema(std::shared_ptr<GameplayCatalogSet> catalogs)
    : catalogs_(std::move(catalogs)) {
    // Has to come before the registrations, which all dereference the pointer.
    if (!catalogs_) ThrowArgumentNull("catalogs");
    // Scalars must be registered before the source operations below, which read the ids stored in
    // the schema fields. The 16 scalars with 9 operations each give 144 effects.
    RegisterIntegers();
    RegisterScalars();
    RegisterTags();
    // Mass comes last: it is no property.
    for (const ScalarRow& row : kScalars)
        if (row.property != EUnitProperty::None) RegisterSourceOperations(this->*row.id);
    RegisterSourceOperations(Mass);
}

// The last argument is true for MaximumHealth alone, the one that takes bonuses. Armor gets the
// full 64-bit range and may go below zero; the other three stop at 0.
void CombatAttributeSchema::RegisterIntegers() {
    GameplayIntegerAttributeCatalog& integers = catalogs_->integerAttributes;
    Health = integers.Register("Combat.Health", 0, kMostInteger, false);
    MaximumHealth = integers.Register("Combat.MaximumHealth", 0, kMostInteger, true);
    Armor = integers.Register("Combat.Armor", std::numeric_limits<std::int64_t>::min(), kMostInteger, false);
    Mana = integers.Register("Combat.Mana", 0, kMostInteger, false);
    // Kept so that TryGetDerivedInteger can answer the common key without a catalog lookup.
    maximumHealthKey_ = "Combat.MaximumHealth";
}

void CombatAttributeSchema::RegisterScalars() {
    for (const ScalarRow& row : kScalars) {
        const GameplayAttributeId id =
            catalogs_->attributes.Register({row.key, row.minimum, row.maximum, row.percentAffectsBaseOnly,
                                            row.minimumPercentFactor, row.negativeBasePercentUsesReciprocal});
        this->*row.id = id;
        // Makes the table just long enough for this id, so that back() is its slot: id 3 gives
        // size 4 and index 3. Skipped slots, such as 0, become None. This relies on ids that rise
        // from row to row; a smaller one would cut off entries already written.
        propertiesByAttribute_.resize(static_cast<std::size_t>(id.value) + 1, EUnitProperty::None);
        propertiesByAttribute_.back() = row.property;
        // Mass leaves here, with None already noted by id. Going on would file it under None as
        // though that were a property.
        if (row.property == EUnitProperty::None) continue;
        attributesByProperty_[static_cast<std::size_t>(row.property)] = id;
        keysByProperty_[static_cast<std::size_t>(row.property)] = row.key;
    }
}

void CombatAttributeSchema::RegisterTags() {
    for (const TagRow& row : kTags) this->*row.id = catalogs_->tags.Register(row.name);
}

void CombatAttributeSchema::RegisterSourceOperations(GameplayAttributeId attribute) {
    // Checked before anything is added, so a sealed set fails without leaving a half-filled entry
    // in sourceEffects_.
    if (catalogs_->IsSealed()) ThrowInvalidOperation("属性来源目录已封存。");
    const std::string& key = catalogs_->attributes.Get(attribute).assetId;
    SourceEffects& effects = sourceEffects_[key];
    // The operation's number is also its index in the array, which ResolveSourceOperation relies
    // on. Operations therefore have to be numbered 0 to 8 without gaps, and kOperationCount must
    // grow with them.
    for (std::size_t i = 0; i < kOperationCount; ++i) {
        const auto operation = static_cast<AttributeModifierOperation>(i);
        GameplayEffectDefinitionBuilder builder;
        // For the key Combat.Attack the id is "Combat.Source.Combat.Attack.", then the operation's
        // name, then ".0".
        builder.assetId = "Combat.Source." + key + "." + std::string(NameOf(operation)) + ".0";
        builder.durationType = GameplayEffectDurationType::Infinite;
        builder.logic = SourceInputLogic::Instance();
        // The 1 has no say in the bonus, because SourceInputLogic ignores the modifier definition
        // and returns the effect's magnitude.
        builder.modifiers = {{attribute, operation, 1}};
        // Sources with the same attribute and operation share this definition, so their
        // applications must not be merged into one stack.
        builder.stacking.scope = GameplayEffectStackingScope::Independent;
        effects[i] = catalogs_->effects.Register(builder.Build());
    }
}

GameplayAttributeId CombatAttributeSchema::GetScalar(EUnitProperty property) const {
    const auto index = static_cast<std::size_t>(property);
    // The range test comes first, so a property of 19 or above never indexes the array. An empty
    // slot holds an invalid id and fails in the same way.
    if (index >= kPropertyCount || !attributesByProperty_[index].IsValid()) ThrowMissingKey();
    return attributesByProperty_[index];
}

InternedText CombatAttributeSchema::GetScalarKey(EUnitProperty property) const {
    // Called for its check alone: it throws for a property without an attribute, where the array
    // would give an empty key.
    GetScalar(property);
    return keysByProperty_[static_cast<std::size_t>(property)];
}

// Unlike GetScalar this does not throw: an id beyond the table gives None, as Mass does.
EUnitProperty CombatAttributeSchema::TryGetProperty(GameplayAttributeId attribute) const {
    const auto index = static_cast<std::size_t>(attribute.value);
    return index < propertiesByAttribute_.size() ? propertiesByAttribute_[index] : EUnitProperty::None;
}

EffectRuntimeId CombatAttributeSchema::ResolveSourceOperation(const UnitAttributeSource& source) const {
    const auto effects = sourceEffects_.find(source.AttributeKey());
    const auto operation = static_cast<std::size_t>(source.Operation());
    // The end test guards the dereference below, and the operation test guards the index. A
    // priority other than 0 is refused, because effects are registered for that one only.
    if (effects == sourceEffects_.end() || operation >= kOperationCount || source.Priority() != 0)
        ThrowMissingKey();
    return effects->second[operation];
}

IntegerAttributeId CombatAttributeSchema::TryGetDerivedInteger(InternedText key) const {
    if (key == maximumHealthKey_) return MaximumHealth;
    // Looks the text up without registering it. "Combat.Armor" is found but is not derived, so the
    // caller gets an invalid id, just as for an unknown key.
    const IntegerAttributeId id = catalogs_->integerAttributes.TryResolve(key.Text());
    return id.IsValid() && catalogs_->integerAttributes.IsDerived(id) ? id : IntegerAttributeId();
}

// Does not look at the source's attribute; EvaluateMaximumHealth filters by attribute before
// calling it. The stable id and rule id form the key by which modifiers are sorted.
GameplayIntegerModifier CombatAttributeSchema::IntegerModifier(const UnitAttributeSource& source) {
    return {{source.StableId(), source.Identity().RuleId(), 0},
            source.Operation(),
            source.Value(),
            source.Priority()};
}

std::int64_t CombatAttributeSchema::EvaluateMaximumHealth(std::int64_t baseValue,
                                                          std::span<const UnitAttributeSourcePtr> sources,
                                                          GameplayIntegerRounding rounding,
                                                          UnitContext context) const {
    // Sources that do not apply in this context or belong to another attribute are left out.
    // Pointers in the span must not be null. With no match the list stays empty and the base value
    // is evaluated without modifiers.
    std::vector<GameplayIntegerModifier> modifiers;
    for (const UnitAttributeSourcePtr& source : sources)
        if (source->AppliesTo(context, false) &&
            TryGetDerivedInteger(source->AttributeKey()) == MaximumHealth)
            modifiers.push_back(IntegerModifier(*source));
    // Puts modifiers in key order, so that the result does not hang on the order in which the
    // caller listed the sources.
    std::sort(modifiers.begin(), modifiers.end(),
              [](const auto& left, const auto& right) { return left.key < right.key; });
    return catalogs_->integerAttributes.EvaluateDerived(MaximumHealth, baseValue, modifiers, rounding);
}

void CombatAttributeSchema::Initialize(AbilitySystemComponent& asc, const UnitBaseValues& values) const {
    // Tested before the transactions open, so bad input changes nothing. Health 120 with a maximum
    // of 100 is refused, while 0 of 0 passes. Armor is not tested, since it may be negative.
    if (values.health > values.maximumHealth || values.health < 0 || values.maximumHealth < 0 ||
        values.mana < 0)
        ThrowArgument("战斗资源初始化值无效。");
    InAttributeTransactions(asc, [&] {
        GameplayIntegerAttributeSet& integers = asc.IntegerAttributes();
        // Set before health, so that the new health is not held against an older, lower maximum.
        integers.Set(MaximumHealth, values.maximumHealth);
        integers.Set(Health, values.health);
        integers.Set(Armor, values.armor);
        integers.Set(Mana, values.mana);
        AttributeSet& floats = asc.Attributes();
        // Writes six of the sixteen scalars; the ten from AttackRange on are not touched here.
        floats.SetBaseValue(Attack, values.attack);
        floats.SetBaseValue(AttackSpeed, values.attackSpeed);
        floats.SetBaseValue(CriticalChance, values.criticalChance);
        floats.SetBaseValue(CriticalMultiplier, values.criticalMultiplier);
        floats.SetBaseValue(MoveSpeed, values.moveSpeed);
        floats.SetBaseValue(Mass, values.mass);
    });
}

// Reads current values and not the base values that Initialize wrote, so active bonuses show in
// the result. The component is not changed.
GameplayUnitSnapshot CombatAttributeSchema::Snapshot(const AbilitySystemComponent& asc) const {
    const GameplayIntegerAttributeSet& integers = asc.IntegerAttributes();
    const AttributeSet& floats = asc.Attributes();
    return {.entity = asc.Owner(),
            .health = integers.Get(Health),
            .maximumHealth = integers.Get(MaximumHealth),
            .armor = integers.Get(Armor),
            .mana = integers.Get(Mana),
            .attack = floats.GetCurrentValue(Attack),
            .attackSpeed = floats.GetCurrentValue(AttackSpeed),
            .criticalChance = floats.GetCurrentValue(CriticalChance),
            .criticalMultiplier = floats.GetCurrentValue(CriticalMultiplier),
            .moveSpeed = floats.GetCurrentValue(MoveSpeed),
            .mass = floats.GetCurrentValue(Mass),
            .isFrozen = asc.Tags().HasTag(Frozen)};
}

}  // namespace game
