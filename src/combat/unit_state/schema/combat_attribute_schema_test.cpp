/*
 * Pins the attribute schema down to its numbers: the ids it hands out, the bonus operations it
 * accepts, the rounding of maximum health and the refusal of impossible resources. Each schema
 * registers into a catalog set that must still be open, and the tests read the results back
 * through the schema's own look-ups. The last test covers the control rules, where slow strength
 * is derived from one attribute with a limited range.
 */
#include "combat/unit_state/schema/combat_attribute_schema.h"

#include "combat/ability_system/definitions/effect_definition.h"
#include "combat/unit_state/schema/control_rule_schema.h"
#include "combat/unit_state/test_units.h"

namespace game {
namespace {

TEST(CombatAttributeSchema, IdsAreTheSameInEveryCatalogSet) {
    const auto catalogs = std::make_shared<GameplayCatalogSet>();
    const CombatAttributeSchema schema(catalogs);
    // Health and Attack both have the value 1, so they are numbered separately; a bare value
    // doesn't tell which attribute is meant.
    EXPECT_EQ(schema.Health.value, 1);
    EXPECT_EQ(schema.Mana.value, 4);
    EXPECT_EQ(schema.Attack.value, 1);
    EXPECT_EQ(schema.Mass.value, 6);
    EXPECT_EQ(schema.AttackRange.value, 7);
    EXPECT_EQ(schema.BulletPenetrationCount.value, 16);
    EXPECT_EQ(catalogs->effects.Count(), 144);
    // The keys resolved here get the first and the last of the 144 ids, so an effect added,
    // dropped or moved to either end shows up.
    EXPECT_EQ(catalogs->effects.Resolve("Combat.Source.Combat.Attack.FlatAdd.0").value, 1);
    EXPECT_EQ(catalogs->effects.Resolve("Combat.Source.Physics.Mass.TotalPercentAdd.0").value, 144);
    for (int i = 4; i <= 18; ++i)
        EXPECT_EQ(schema.TryGetProperty(schema.GetScalar(EUnitProperty(i))), EUnitProperty(i));
    // Mass has an id but no unit property, and the reverse look-up says None instead of throwing.
    EXPECT_EQ(schema.TryGetProperty(schema.Mass), EUnitProperty::None);
    // 19 lies just past the range of the loop above. GetScalar throws for a property without a
    // scalar rather than return an invalid id.
    for (const EUnitProperty property : {EUnitProperty::None, EUnitProperty::MaxHp, EUnitProperty(19)})
        ExpectError(ErrorKind::KeyNotFound, "", [&] { schema.GetScalar(property); });
    // Building a schema registers into the catalogs, so it can't be done once they are sealed.
    catalogs->Seal();
    ExpectError(ErrorKind::InvalidOperation, "", [&] { CombatAttributeSchema again(catalogs); });
}

TEST(CombatAttributeSchema, OnlyRegisteredOperationsCarryBonuses) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    const auto parts = TestUnits::Source(*unit, {.operation = AttributeModifierOperation::Override})->Parts();
    const auto resolve = [&](std::int32_t priority, const char* key) {
        UnitAttributeSourceParts changed = parts;
        changed.priority = priority;
        changed.attributeKey = key;
        return test.schema->ResolveSourceOperation(*UnitAttributeSource::Create(changed));
    };
    // Override resolves for attack at priority 0 only: the same source at priority 5, or on
    // maximum health, is an unknown key.
    EXPECT_TRUE(resolve(0, "Combat.Attack").IsValid());
    ExpectError(ErrorKind::KeyNotFound, "", [&] { resolve(5, "Combat.Attack"); });
    ExpectError(ErrorKind::KeyNotFound, "", [&] { resolve(0, "Combat.MaximumHealth"); });
    EXPECT_EQ(test.schema->TryGetDerivedInteger("Combat.MaximumHealth"), test.schema->MaximumHealth);
    EXPECT_FALSE(test.schema->TryGetDerivedInteger("Combat.Health").IsValid());
}

TEST(CombatAttributeSchema, MaximumHealthOfUnitsWithoutAWorldTakesOnlyWhatActsThere) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    constexpr char kKey[] = "Combat.MaximumHealth";
    const std::vector<UnitAttributeSourcePtr> sources = {
        TestUnits::Permanent(*unit, {.rule = "B", .attribute = kKey, .value = 20}),
        TestUnits::Permanent(*unit, {.rule = "A",
                                     .attribute = kKey,
                                     .operation = AttributeModifierOperation::BasePercentAdd,
                                     .value = {1, 3}}),
        TestUnits::Source(*unit, {.attribute = kKey, .value = 1000, .scope = AttributeSourceScope::Combat}),
        TestUnits::Permanent(*unit, {.value = 500.0f})};
    const auto evaluate = [&](GameplayIntegerRounding rounding) {
        return test.schema->EvaluateMaximumHealth(100, sources, rounding, UnitContext::Stored);
    };
    // The third is taken of the base alone: 100 + 20 + 100/3 = 153.33, not 120 * 4/3 = 160. The
    // combat source of 1000 and the 500 on another attribute don't count.
    EXPECT_EQ(evaluate(GameplayIntegerRounding::TowardZero), 153);
    EXPECT_EQ(evaluate(GameplayIntegerRounding::Ceiling), 154);
}

TEST(CombatAttributeSchema, RefusesImpossibleResourcesBeforeWritingAny) {
    TestUnits test;
    const auto asc = test.world->CreateAbilitySystem();
    test.schema->Initialize(*asc, {.health = 5, .maximumHealth = 10, .armor = -5, .mass = 1});
    EXPECT_EQ(test.schema->Snapshot(*asc).armor, -5);
    // Both bad sets carry armor 7, so an early write would replace the -5 that is checked at the
    // end.
    for (const UnitBaseValues& bad : {UnitBaseValues{.health = 10, .maximumHealth = 5, .armor = 7},
                                      UnitBaseValues{.armor = 7, .mana = -1}})
        ExpectError(ErrorKind::Argument, "战斗资源初始化值无效。",
                    [&] { test.schema->Initialize(*asc, bad); });
    EXPECT_EQ(test.schema->Snapshot(*asc).armor, -5);
}

TEST(ControlRuleSchema, WeakeningTakesSlowsAway) {
    TestWorld test;
    const ControlRuleSchema rules(test.catalogs->attributes);
    test.Start();
    const auto unit = test.AddUnit();
    unit->Attributes().SetBaseValue(rules.SlowWeakening, 0.25f);
    EXPECT_EQ(rules.GetSlowStrength(*unit), 0.75f);
    // 7 is cut to the attribute's maximum of 1, which gives a strength of 0 and not -6.
    unit->Attributes().SetBaseValue(rules.SlowWeakening, 7);
    EXPECT_EQ(rules.GetSlowStrength(*unit), 0);
}

}  // namespace
}  // namespace game
