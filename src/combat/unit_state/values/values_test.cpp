/*
 * Tests the values that describe a unit: its id, the identity and contents of an attribute source,
 * scalar bases and the whole definition. The refusal tests for identities, sources and definitions
 * start from accepted parts, spoil them through a small function and compare the error's kind and
 * message. Parts() and SourceParts() build their parts afresh on each call, so one case can't see
 * the changes of another. Further checks pin down the exact text of stable ids and the properties
 * that each tested role supports.
 */
#include "combat/ability_system/abilities/ability_set.h"
#include "combat/ability_system/error_expectations.h"
#include "combat/unit_state/values/unit_definition.h"
#include "engine/base/test_mode.h"

#include <algorithm>
#include <limits>

namespace game {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr UnitId kTower(1, 2);
constexpr UnitId kGene(3, 4);

// Accepted parts owned by a run source. No original unit is set, since an identity takes exactly
// one of the two owners.
AttributeSourceIdentityParts Parts() {
    return {.ruleId = "Obstacle.Bush",
            .instanceKey = "Attack",
            .runSourceId = "Field.Obstacles",
            .contentId = "O_Bush",
            .contentVersion = "1"};
}

// An accepted source on the tower that acts on the field. The cases below change it, so what it
// leaves at its default must stay valid too.
UnitAttributeSourceParts SourceParts() {
    return {.target = kTower,
            .identity = AttributeSourceIdentity::Create(Parts()),
            .attributeKey = "Combat.Attack",
            .value = 1.5f,
            .scope = AttributeSourceScope::Field};
}

TEST(UnitId, TextsAreStrictAndOrderAsIdsDo) {
    const std::string text = "0123456789abcdef0123456789ABCDEF";
    EXPECT_EQ(UnitId::Parse("  " + text + "\n").ToString(), "0123456789abcdef0123456789abcdef");
    EXPECT_EQ(UnitId().ToString(), std::string(32, '0'));
    // The last case has 31 digits and a space: it is 32 characters long, but trimming leaves one
    // digit too few. The case with dashes shows that the usual GUID notation is refused.
    for (const std::string& bad :
         std::vector<std::string>{std::string(), std::string(32, '0'), text + "0", text.substr(1),
                                  std::string("01234567-89ab-cdef-0123-456789abcdef"), "g" + text.substr(1),
                                  text.substr(0, 31) + " "}) {
        EXPECT_FALSE(UnitId::TryParse(bad)) << bad;
        ExpectError(ErrorKind::Format, "单位身份缺失或格式无效。", [&] { UnitId::Parse(bad); });
    }
    // Texts have a fixed width and lower-case digits, and '0' to '9' come before 'a' to 'f' in
    // ASCII, so comparing texts gives the numeric order. The strict comparison also fails if two
    // of the 50 ids are equal.
    std::vector<UnitId> ids(50);
    std::generate(ids.begin(), ids.end(), UnitId::Create);
    std::sort(ids.begin(), ids.end());
    for (std::size_t i = 1; i < ids.size(); ++i) EXPECT_LT(ids[i - 1].ToString(), ids[i].ToString());
}

TEST(AttributeSourceIdentity, StableIdNamesRuleSlotOwnerAndRouteButNotTheContent) {
    AttributeSourceIdentityParts parts = Parts();
    // Each part is written as its length, a colon and its text: "Obstacle.Bush" has 13 characters
    // and becomes "13:Obstacle.Bush". With the lengths, parts can't run into each other, whatever
    // characters they contain.
    EXPECT_EQ(AttributeSourceIdentity::Create(parts)->StableId().Text(),
              "13:Obstacle.Bush6:Attack3:Run15:Field.Obstacles");
    // A new content id or version must leave the stable id as it is, or a source would lose its
    // identity when its content is updated.
    parts.contentId = "O_Other";
    parts.contentVersion = "2";
    EXPECT_EQ(AttributeSourceIdentity::Create(parts)->StableId(),
              AttributeSourceIdentity::Create(Parts())->StableId());
    // The owner moves from the run to a unit. The blank run source counts as unset, so there is
    // still exactly one owner. The text then says "Unit" in place of "Run", and each unit of the
    // route follows as 32 digits.
    parts.runSourceId = " ";
    parts.originalUnit = kTower;
    parts.route = std::span(&kGene, 1);
    const auto owned = AttributeSourceIdentity::Create(parts);
    EXPECT_EQ(owned->StableId().Text(),
              "13:Obstacle.Bush6:Attack4:Unit32:" + kTower.ToString() + "32:" + kGene.ToString());
    EXPECT_FALSE(owned->RunSourceId().IsSet()) << "blank is none";
    // A length counts characters, not bytes.
    parts = Parts();
    // These two characters take six bytes in UTF-8, yet the expected length is 2.
    parts.instanceKey = "攻击";
    EXPECT_EQ(AttributeSourceIdentity::Create(parts)->StableId().Text(),
              "13:Obstacle.Bush2:攻击3:Run15:Field.Obstacles");
}

TEST(AttributeSourceIdentity, RefusesMissingPartsAndUnclearOwners) {
    // The route is a span and owns nothing, so this id must outlive the cases that point to it;
    // their function captures it by reference.
    const UnitId none;
    struct Case {
        const char* message;
        std::function<void(AttributeSourceIdentityParts&)> spoil;
    };
    // The first rule id is a full-width space, which counts as blank. The two owner cases cover
    // both ways to go wrong: a unit besides the run source, and no owner at all.
    const Case cases[] = {
        {"来源必须声明稳定规则、实例槽、内容身份和版本。", [](auto& p) { p.ruleId = "　"; }},
        {"来源必须声明稳定规则、实例槽、内容身份和版本。", [](auto& p) { p.contentVersion = ""; }},
        {"来源必须且只能属于一个原始单位或一个本局来源。", [](auto& p) { p.originalUnit = kTower; }},
        {"来源必须且只能属于一个原始单位或一个本局来源。", [](auto& p) { p.runSourceId = ""; }},
        {"转发路径包含无效单位身份。", [&](auto& p) { p.route = std::span(&none, 1); }},
    };
    for (const Case& each : cases) {
        AttributeSourceIdentityParts parts = Parts();
        each.spoil(parts);
        ExpectError(ErrorKind::Argument, each.message, [&] { AttributeSourceIdentity::Create(parts); });
    }
}

TEST(UnitAttributeSource, RefusesWhatNoUnitCouldCarry) {
    using Policy = AttributeSourceSavePolicy;
    // The lowest priority is refused for an override, but the same number passes when the
    // operation keeps its default.
    constexpr auto kLeast = std::numeric_limits<std::int32_t>::min();
    constexpr char kMissing[] = "属性来源缺少目标、身份、属性或有效输入。";
    constexpr char kOperation[] = "属性来源操作或覆盖优先级无效。";
    constexpr char kScope[] = "属性来源作用域或保存策略无效。";
    constexpr char kStored[] = "基础定义和个人永久来源必须同时适用于箱内与场上，其他来源不能作用于箱内。";
    struct Case {
        const char* message;  // null: accepted
        std::function<void(UnitAttributeSourceParts&)> change;
    };
    // The numbers cast to enums stand for no accepted value and must be refused. Scopes are flags:
    // Field and Combat together are accepted, while an empty scope is not.
    const Case cases[] = {
        {kMissing, [](auto& p) { p.identity = nullptr; }},
        {kMissing, [](auto& p) { p.occurrences = 0; }},
        {kMissing, [](auto& p) { p.value = {}; }},
        {kOperation, [](auto& p) { p.operation = AttributeModifierOperation(9); }},
        {kOperation,
         [](auto& p) {
             p.operation = AttributeModifierOperation::Override;
             p.priority = kLeast;
         }},
        {nullptr, [](auto& p) { p.priority = kLeast; }},
        {kScope, [](auto& p) { p.scope = {}; }},
        {kScope, [](auto& p) { p.scope = AttributeSourceScope(8); }},
        {kScope, [](auto& p) { p.savePolicy = Policy(4); }},
        {kStored, [](auto& p) { p.savePolicy = Policy::Unit; }},
        {kStored,
         [](auto& p) {
             // The counterpart of the case before: there a unit's policy lacks the permanent
             // scope, here the permanent scope comes with a policy that may not have it.
             p.savePolicy = Policy::Run;
             p.scope = kPermanentScope;
         }},
        {nullptr, [](auto& p) { p.scope = AttributeSourceScope::Field | AttributeSourceScope::Combat; }},
        {"派生来源不能包含默认输入记录。", [](auto& p) { p.dependencies.resize(1); }},
    };
    for (const Case& each : cases) {
        UnitAttributeSourceParts parts = SourceParts();
        each.change(parts);
        if (each.message)
            ExpectError(ErrorKind::Argument, each.message, [&] { UnitAttributeSource::Create(parts); });
        else
            EXPECT_TRUE(UnitAttributeSource::Create(parts));
    }
}

TEST(UnitAttributeSource, NewValuesKeepTheKeyAndScopesDecideWhereItActs) {
    UnitAttributeSourceParts parts = SourceParts();
    parts.scope = AttributeSourceScope::Combat;
    const auto source = UnitAttributeSource::Create(parts);
    // The target's 32 digits come first without a length. The identity's text is nested as one
    // part of 47 characters: 16 + 8 + 5 + 18 for its four parts with their prefixes.
    EXPECT_EQ(source->StableId().Text(),
              kTower.ToString() + "47:13:Obstacle.Bush6:Attack3:Run15:Field.Obstacles13:Combat.Attack1:0");
    // Value and occurrences are not part of the key, so the changed source can still be matched
    // with the one it came from. Zero occurrences are refused here as in Create.
    const auto grown = source->WithValue(7, 3);
    EXPECT_EQ(grown->StableId(), source->StableId());
    EXPECT_EQ(grown->Occurrences(), 3);
    ExpectError(ErrorKind::Argument, "来源数值或次数无效。", [&] { source->WithValue(7, 0); });

    // A source with the Combat scope acts in the field context only when the second argument is
    // true. In the stored context even that doesn't help.
    EXPECT_FALSE(source->AppliesTo(UnitContext::Field, false));
    EXPECT_TRUE(source->AppliesTo(UnitContext::Field, true));
    EXPECT_FALSE(source->AppliesTo(UnitContext::Stored, true));
    // ExpectError hands back the caught error, so the name of the refused parameter can be checked
    // as well.
    EXPECT_EQ(
        ExpectError(ErrorKind::ArgumentOutOfRange, "", [&] { source->AppliesTo({}, true); }).Parameter(),
        "context");
    ExpectError(ErrorKind::Argument, "派生输入缺少属性、有效版本或有限数值。",
                [] { AttributeDependencyInput(UnitId(), "Weight.Self", -1, 1); });
}

TEST(UnitAttributeBase, TakesScalarsWithBoundsThatMayBeEndless) {
    using Base = UnitAttributeBase;
    // Infinite bounds mean no limit and are accepted, also for the last argument. The value itself
    // must be finite.
    EXPECT_NO_THROW(Base(EUnitProperty::AttackRange, 3, -kInfinity, kInfinity, kInfinity));
    const float nan = std::numeric_limits<float>::quiet_NaN();
    constexpr auto kRange = EUnitProperty::AttackRange;
    // The cases cover a resource instead of a scalar, NaN in different places, a lower bound of 2
    // above an upper one of 1, and a negative last argument. A lower bound of plus infinity is
    // refused although it doesn't exceed the upper one.
    for (const auto& bad : std::vector<std::function<void()>>{
             [] { Base(EUnitProperty::MaxHp, 1, 0, 1, 0); }, [&] { Base(kRange, nan, 0, 1, 0); },
             [] { Base(kRange, 1, 2, 1, 0); }, [&] { Base(kRange, 1, nan, 1, 0); },
             [] { Base(kRange, 1, kInfinity, kInfinity, 0); }, [&] { Base(kRange, 1, 0, 1, nan); },
             [] { Base(kRange, 1, 0, 1, -1); }})
        ExpectError(ErrorKind::Argument, "标量基础定义不能包含资源、非有限值或无效边界。", bad);
}

TEST(GameplayUnitDefinition, ChecksItselfAndKnowsWhatItsRoleSupports) {
    // Health, armor and the other numbers keep their defaults, so a definition of zeros is valid.
    // The ability set may be empty but not null.
    GameplayUnitDefinitionBuilder good{
        .id = "T_Test",
        .version = "1",
        .role = GameplayUnitRole::Tower,
        .abilities = std::make_shared<const GameplayAbilitySet>("Set", std::vector<AbilitySetAbility>(),
                                                                std::vector<GameplayEffectSpec>()),
        .additionalAttributes = {{EUnitProperty::BulletNum, 1, 0, 9, 9}}};
    struct Case {
        const char* message;
        std::function<void(GameplayUnitDefinitionBuilder&)> spoil;
    };
    // An infinite maximum is the default and means no limit, but minus infinity is refused. The
    // last two cases differ: one declares the same scalar twice, the other declares a core
    // property that has its own field in the builder.
    const Case cases[] = {
        {"单位定义包含缺失 ID、无效数值或缺失 AbilitySet。", [](auto& d) { d.abilities = nullptr; }},
        {"单位定义包含缺失 ID、无效数值或缺失 AbilitySet。", [](auto& d) { d.mass = 0; }},
        {"单位定义包含缺失 ID、无效数值或缺失 AbilitySet。", [](auto& d) { d.attack = kInfinity; }},
        {"单位定义的属性上限无效。", [](auto& d) { d.attackMaximum = -kInfinity; }},
        {"单位标量定义缺失身份或重复。",
         [](auto& d) { d.additionalAttributes.push_back(d.additionalAttributes[0]); }},
        {"核心属性不能在附加定义中重复声明。",
         [](auto& d) { d.additionalAttributes[0].property = EUnitProperty::Atk; }},
    };
    for (const Case& each : cases) {
        GameplayUnitDefinitionBuilder bad = good;
        each.spoil(bad);
        ExpectError(ErrorKind::Argument, each.message, [&] { bad.Build(); });
    }

    // Writes the role into the shared builder, which is why it comes after the refusal cases that
    // copy it. Everything else stays equal, so differences between the lists below come from the
    // role.
    const auto supported = [&](GameplayUnitRole role) {
        good.role = role;
        const auto definition = good.Build();
        std::string names;
        // Goes through the properties by number and collects the supported ones, so a failure
        // shows the whole list at once.
        for (int i = 0; i <= 18; ++i)
            if (definition->SupportsProperty(EUnitProperty(i))) names += std::to_string(i) + " ";
        return names;
    };
    EXPECT_EQ(supported(GameplayUnitRole::Tower), "1 2 3 4 6 11 16 17 ");
    EXPECT_EQ(supported(GameplayUnitRole::Gene), "1 2 3 ");
    EXPECT_EQ(supported(GameplayUnitRole::Enemy), "4 6 18 ");
}

}  // namespace
}  // namespace game
