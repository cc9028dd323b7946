#include "combat/unit_state/persistence/persistence_metadata.h"

#include "combat/ability_system/error_expectations.h"
#include "combat/unit_state/persistence/mechanism_key.h"
#include "combat/unit_state/persistence/progress_arithmetic.h"

#include <limits>

namespace game {
namespace {

using Metadata = UnitPersistenceMetadata;
constexpr UnitId kTower(1, 2);
constexpr UnitId kGene(3, 4);

AttributeSourceIdentityPtr Identity(std::string_view rule, UnitId unit = kGene,
                                    std::span<const UnitId> route = {}) {
    return AttributeSourceIdentity::Create({.ruleId = rule,
                                            .instanceKey = "Slot",
                                            .originalUnit = unit,
                                            .contentId = "P_Test",
                                            .contentVersion = "1",
                                            .route = route});
}

UnitAttributeSourcePtr Source(
    std::string_view rule, const char* key = "Combat.Attack", GameplayModifierValue value = 1.0f,
    AttributeModifierOperation operation = AttributeModifierOperation::BaseValueAdd) {
    return UnitAttributeSource::Create({.target = kTower,
                                        .identity = Identity(rule),
                                        .attributeKey = key,
                                        .operation = operation,
                                        .value = value,
                                        .scope = kPermanentScope,
                                        .savePolicy = AttributeSourceSavePolicy::Unit});
}

TEST(UnitPersistenceMetadata, ElementsCheckThemselves) {
    using Kind = UnitProgressKind;
    EXPECT_EQ(UnitProgressRecord(Kind::MechanicalSeedPlacedRoundCount, -1).value, -1);
    constexpr char kCount[] = "机制进度类型或计数无效。";
    ExpectError(ErrorKind::Argument, kCount, [] { UnitProgressRecord(Kind::ScrapClaimTriggerCount, -1); });
    ExpectError(ErrorKind::Argument, kCount, [] { UnitProgressRecord(Kind(13), 0); });
    ExpectError(ErrorKind::Argument, "机制消耗标记只接受0或1。",
                [] { UnitProgressRecord(Kind::CursedBladeUsed, 2); });

    constexpr char kSeeds[] = "Gene.BouquetVase.SeedRemainder";
    constexpr char kWeight[] = "Weight.PersonalPermanentBonus";
    constexpr char kSeedRefusal[] = "花瓶种子余数必须是非负整数。";
    const auto plain = Identity("Seeds");
    ExpectError(ErrorKind::Argument, "来源型机制输入必须声明真实提供者。",
                [&] { UnitMechanismValue(kSeeds, 1); });
    ExpectError(ErrorKind::Argument, kSeedRefusal, [&] { UnitMechanismValue(kSeeds, -1, plain); });
    ExpectError(ErrorKind::Argument, kSeedRefusal, [&] { UnitMechanismValue(kSeeds, 1.0f, plain); });
    ExpectError(ErrorKind::Argument, kSeedRefusal,
                [&] { UnitMechanismValue(kSeeds, 1, Identity("Seeds", kGene, std::span(&kTower, 1))); });
    ExpectError(ErrorKind::Argument, "永久质量必须保存百万分位输入或既有有限浮点输入。", [&] {
        UnitMechanismValue(kWeight, {1, 1000}, plain);
    });
    EXPECT_NO_THROW(UnitMechanismValue(kWeight, {1, 1000000}, plain));

    ExpectError(ErrorKind::Argument, "单位创建方式与父单位数量不匹配。",
                [] { UnitLineage::Create(UnitCreationKind::Combination, {kTower}); });
    ExpectError(ErrorKind::Argument, "血缘包含无效或重复单位。", [] {
        UnitLineage::Create(UnitCreationKind::Combination, {kTower, kGene, kTower});
    });
}

TEST(UnitPersistenceMetadata, SortsItsListsAndRefusesRepetition) {
    using Kind = UnitProgressKind;
    const auto metadata =
        Metadata::Create({{Kind::ShadowBellAccumulatedMana, 1}, {Kind::ScrapClaimTriggerCount, 2}}, {},
                         UnitLineage::Original(), {Source("Z"), Source("A")}, {{"Z", 1}, {"A", 2}});
    EXPECT_EQ(metadata->Progress()[0].kind, Kind::ScrapClaimTriggerCount);
    EXPECT_EQ(metadata->PermanentSources()[0]->Identity().RuleId().Text(), "A");
    EXPECT_EQ(metadata->MechanismValues()[0].key.Text(), "A");
    ExpectError(ErrorKind::Argument, "机制进度重复。", [] {
        Metadata::Create({{Kind::ScrapClaimTriggerCount, 1}, {Kind::ScrapClaimTriggerCount, 1}}, {},
                         UnitLineage::Original(), {}, {});
    });
    constexpr char kBadSource[] = "个人永久来源缺失、作用域或身份无效。";
    ExpectError(ErrorKind::Argument, kBadSource, [] {
        Metadata::Create({}, {}, UnitLineage::Original(), {Source("A"), Source("A")}, {});
    });
    ExpectError(ErrorKind::Argument, kBadSource,
                [] { Metadata::Create({}, {}, UnitLineage::Original(), {nullptr}, {}); });
}

TEST(UnitPersistenceMetadata, AnswersItselfWhenNothingChanges) {
    const UnitAttachment coating(UnitAttachmentSlot::Coating, "P_DiamondCoating", "1");
    const UnitProgressRecord progress(UnitProgressKind::ScrapClaimTriggerCount, 0);
    const UnitAttributeSourcePtr source = Source("A");
    const UnitMechanismValue value("Key", 5, Identity("A"));
    const UnitPersistenceMetadataPtr full = Metadata::Empty()
                                                ->WithProgress(progress)
                                                ->WithAttachment(coating)
                                                ->WithAttributeSource(source)
                                                ->WithMechanismValue(value);
    EXPECT_EQ(full->WithProgress(progress)->WithAttachment(coating), full);
    EXPECT_EQ(full->WithAttributeSource(source)->WithMechanismValue(value), full);
    EXPECT_EQ(full->WithoutMechanismValue("Other")->WithoutAttributeSource("Other"), full);
    EXPECT_EQ(full->WithLineage(UnitLineage::Original()), full);

    EXPECT_NE(full->WithMechanismValue({"Key", 5.0f, value.source}), full) << "another kind of number";
    EXPECT_EQ(full->WithAttributeSource(Source("A", "Combat.Attack", 9.0f))->PermanentSources().size(), 1u);
    const auto empty = full->WithoutAttachment(UnitAttachmentSlot::Coating)
                           ->WithoutAttributeSource(source->StableId())
                           ->WithoutMechanismValue("Key");
    EXPECT_TRUE(empty->Attachments().empty() && empty->PermanentSources().empty() &&
                empty->MechanismValues().empty());
    EXPECT_EQ(full->Attachments().size(), 1u) << "the old record stays";
}

TEST(UnitPersistenceMetadata, MechanismValuesOfSeveralSourcesStandSideBySide) {
    const auto a = Identity("A"), b = Identity("B");
    const auto metadata =
        Metadata::Empty()->WithMechanismValue({"Key", 1, a})->WithMechanismValue({"Key", 2, b});
    EXPECT_EQ(*metadata->TryGetMechanismValue("Key", b.get()), GameplayModifierValue(2));
    EXPECT_EQ(metadata->TryGetMechanismValue("Key"), nullptr);
    EXPECT_TRUE(metadata->WithoutMechanismValue("Key")->MechanismValues().empty());
}

// By the types of their keys, also where the record comes out of a file.
TEST(UnitPersistenceMetadata, TellsGrowthFromWhatOnlyTheRulesNote) {
    const GrowthKey growth("Test.Growth");
    const NoteKey note("Test.Note");
    const auto hasGrown = [](std::string_view key, GameplayModifierValue value) {
        return Metadata::Empty()->WithMechanismValue({key, value})->HasGrown();
    };
    EXPECT_TRUE(hasGrown("Test.Growth", 0.5f));
    EXPECT_FALSE(hasGrown("Test.Growth", 0));
    EXPECT_FALSE(hasGrown("Test.Note", 1));
    EXPECT_FALSE(hasGrown("Test.NobodyKnows", 1));
    EXPECT_TRUE(Metadata::Empty()->WithAttributeSource(Source("Growth.A"))->HasGrown());
    EXPECT_FALSE(Metadata::Empty()->WithAttributeSource(Source("Skill.A"))->HasGrown());
    using Kind = UnitProgressKind;
    EXPECT_TRUE(Metadata::Empty()->WithProgress({Kind::BloodPactAbsorbedRageStacks, 1})->HasGrown());
    EXPECT_FALSE(Metadata::Empty()->WithProgress({Kind::ManablightAccumulatedMana, 1})->HasGrown());
}

TEST(UnitPersistenceMetadata, BelongsToOneUnitAndKeepsCriticalGrowthExact) {
    const auto metadata = Metadata::Empty()->WithAttributeSource(Source("A"));
    EXPECT_NO_THROW(metadata->ValidateOwner(kTower));
    ExpectError(ErrorKind::Argument, "个人永久来源目标与单位身份不一致。",
                [&] { metadata->ValidateOwner(kGene); });
    const auto copy = metadata->WithLineage(UnitLineage::Create(UnitCreationKind::Copy, {kTower}));
    ExpectError(ErrorKind::Argument, "单位不能以自身作为创建来源。", [&] { copy->ValidateOwner(kTower); });

    constexpr char kRule[] = "Growth.CriticalDamage";
    constexpr char kKey[] = "Combat.CriticalMultiplier";
    EXPECT_NO_THROW(metadata->WithAttributeSource(Source(kRule, kKey, {100000, 1000000})));
    ExpectError(ErrorKind::Argument, "永久暴伤必须保存百万分位累计来源。",
                [&] { metadata->WithAttributeSource(Source(kRule, kKey, 0.1f)); });
}

TEST(ProgressArithmetic, TurnsCountsIntoGrowthWithoutOverflow) {
    constexpr std::int32_t kMost = std::numeric_limits<std::int32_t>::max();
    EXPECT_EQ(LanolinProgress::AddArmor(-5, 3), 3);
    EXPECT_EQ(LanolinProgress::AddArmor(5, -9), 0);
    EXPECT_EQ(LanolinProgress::AddArmor(5, std::numeric_limits<std::int64_t>::max()), kMost);
    std::int32_t progress = 1, armor = 0;
    LanolinProgress::AddKill(progress, armor, 3, 2);
    LanolinProgress::AddKill(progress, armor, 3, 2);
    EXPECT_EQ(std::pair(progress, armor), std::pair(0, 2));
    LanolinProgress::AddKill(progress, armor, 0, 2);
    EXPECT_EQ(std::pair(progress, armor), std::pair(0, 4));
    progress = 11;
    LanolinProgress::Normalize(progress, armor, 4, 3);
    EXPECT_EQ(std::pair(progress, armor), std::pair(3, 10));

    EXPECT_EQ(ManaArithmetic::SaturatingMultiplyPositive(3, 1000000000), kMost);
    EXPECT_EQ(ManaArithmetic::SaturatingMultiplyPositive(0, 5), 0);
    EXPECT_EQ(ManaArithmetic::AccumulateToThreshold(7, 5, 10), 10);
    EXPECT_EQ(ManaArithmetic::AccumulateToThreshold(7, -5, 10), 7);
    EXPECT_EQ(ManaArithmetic::CalculateThresholdBonus(25, 10, 1.5f, 10), 3.0f);
    EXPECT_EQ(ManaArithmetic::CalculateThresholdBonus(250, 10, 1.5f, 10), 10.0f);

    struct Case {
        std::int32_t growth, progress, step, maximum, expectedGrowth, expectedProgress;
    };
    for (const Case& c :
         {Case{9, 250, 2, 10, 10, 0}, Case{0, 250, 2, 10, 4, 50}, Case{0, 99, 2, 10, 0, 99},
          Case{3, 250, 0, 10, 3, 0}, Case{50, -4, 2, 10, 10, 0}, Case{0, kMost, kMost, kMost, kMost, 0}}) {
        std::int32_t growth = c.growth, mana = c.progress;
        ManaGrowthProgress::Normalize(growth, mana, 100, c.step, c.maximum);
        EXPECT_EQ(std::pair(growth, mana), std::pair(c.expectedGrowth, c.expectedProgress)) << c.progress;
    }
}

}  // namespace
}  // namespace game
