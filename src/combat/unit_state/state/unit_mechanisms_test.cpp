/*
 * What a unit remembers for its mechanisms is written as commands, which run at once at a safe
 * point and wait inside InFlush. The tests queue several requests in one flush to show that each
 * builds on what the earlier ones wrote, not on the record seen when it was made. The growth tests
 * then follow amounts through thresholds, remainders and caps into permanent sources or mechanism
 * values. Version is compared to tell a real write from a request that changes nothing.
 */
#include "combat/ability_system/values/growth_precision.h"
#include "combat/unit_state/test_units.h"

#include <limits>

namespace game {
namespace {

using Kind = UnitProgressKind;

TEST(UnitMechanisms, CountersAndNumbersHaveTheirDefaults) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    // The two round values start at -1 because 0 is a value that can be recorded, as the write
    // below shows; the trigger count starts at 0.
    EXPECT_EQ(unit->MechanicalSeedPlacedRoundCount(), -1);
    EXPECT_EQ(unit->NightMarketLastObservedRound(), -1);
    EXPECT_EQ(unit->ScrapClaimTriggerCount(), 0);
    unit->SetNightMarketLastObservedRound(0);
    EXPECT_EQ(unit->NightMarketLastObservedRound(), 0);
    unit->SetScrapClaimTriggerCount(0);
    // The round write was version 1. The count already read as 0, but nothing was stored, so the
    // first 0 is written; the repeated 0 finds a record and is dropped.
    EXPECT_EQ(unit->Version(), 2) << "an explicit 0 is a record";
    unit->SetScrapClaimTriggerCount(0);
    EXPECT_EQ(unit->Version(), 2);
    ExpectError(ErrorKind::Argument, "机制消耗标记只接受0或1。",
                [&] { unit->SetProgress(Kind::CursedBladeUsed, 2); });
    ExpectError(ErrorKind::InvalidOperation, "钻石涂层缺少首次施加的上限输入。",
                [&] { unit->DiamondCoatingHealthInput(); });
    EXPECT_EQ(ExpectError(ErrorKind::ArgumentOutOfRange, "", [&] { unit->SetDiamondCoatingHealthInput(-1); })
                  .Parameter(),
              "value");
    // 2^31 is one more than a signed 32-bit integer holds. Storing it succeeds, and the narrower
    // typed read is what refuses it.
    unit->SetMechanismValue(UnitFacts::LanolinVialBonusArmorKey, std::int64_t{1} << 31);
    ExpectError(ErrorKind::Overflow, "", [&] { unit->LanolinVialBonusArmor(); });
}

// The later request must win although the stored value already equals it.
TEST(UnitMechanisms, TheLastOfSeveralWaitingRequestsWins) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    unit->SetRetainedRageStacks(5);
    unit->SetScrapClaimTriggerCount(5);
    unit->SetAttachmentContent(UnitAttachmentSlot::Coating, "P_Old", "1");
    // While the 7 waits, the stored value still is 5, so a setter that compares with it would drop
    // the second request and the unit would end at 7. The coating runs the same risk with P_Old.
    test.InFlush([&] {
        unit->SetRetainedRageStacks(7);
        unit->SetRetainedRageStacks(5);
        unit->SetScrapClaimTriggerCount(7);
        unit->SetScrapClaimTriggerCount(5);
        unit->SetAttachmentContent(UnitAttachmentSlot::Coating, "P_New", "1");
        unit->SetAttachmentContent(UnitAttachmentSlot::Coating, "P_Old", "1");
    });
    EXPECT_EQ(unit->RetainedRageStacks(), 5);
    EXPECT_EQ(unit->ScrapClaimTriggerCount(), 5);
    EXPECT_EQ(unit->GetAttachmentContentId(UnitAttachmentSlot::Coating), "P_Old");
    unit->RemoveAttachment(UnitAttachmentSlot::Coating);
    // The same with nothing stored: the blank content must still remove the coating that the
    // request before it will attach.
    test.InFlush([&] {
        unit->SetAttachmentContent(UnitAttachmentSlot::Coating, "P_New", "1");
        unit->SetAttachmentContent(UnitAttachmentSlot::Coating, "", "");
    });
    EXPECT_EQ(unit->GetAttachmentContentId(UnitAttachmentSlot::Coating), "");
}

// A new coating used to write the whole record as it was when the request was made.
TEST(UnitMechanisms, ACoatingKeepsWhatWasRequestedBeforeIt) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    // By the time the coating is committed, the two earlier requests have changed the record. A
    // copy taken when the coating was requested would lack both and erase them.
    test.InFlush([&] {
        unit->SetScrapClaimTriggerCount(3);
        unit->SetDiamondCoatingHealthInput(100);
        unit->SetAttachmentContent(UnitAttachmentSlot::Coating, "P_DiamondCoating", "1");
    });
    EXPECT_EQ(unit->ScrapClaimTriggerCount(), 3);
    EXPECT_EQ(unit->DiamondCoatingHealthInput(), 100);
    unit->SetAttachmentContent(UnitAttachmentSlot::Coating, "P_GildedCoating", "1");
    // Another coating drops the diamond coating's input but leaves the unrelated counter. The
    // record is asked directly because DiamondCoatingHealthInput() throws when the value is
    // absent.
    EXPECT_EQ(unit->Metadata().TryGetMechanismValue(UnitFacts::DiamondCoatingHealthInputKey), nullptr);
    EXPECT_EQ(unit->ScrapClaimTriggerCount(), 3);
}

TEST(UnitMechanisms, ARestoredRecordExchangesThePermanentBonuses) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    const TestUnits::Bonus health{.rule = "Health", .attribute = "Combat.MaximumHealth", .value = 50};
    unit->SetPersistentMaximumHealthSource(TestUnits::Permanent(*unit, health), true);
    EXPECT_EQ(unit->ReadHealth(), 150);
    UnitListener listener(*unit);
    const auto attack = TestUnits::Permanent(*unit, {.rule = "Attack"});
    // The new record has the attack bonus and no health bonus. The maximum falls from 150 to 100
    // and takes health with it, while attack rises to 15, all told in one round.
    unit->RestorePersistentMetadata(UnitPersistenceMetadata::Empty()->WithAttributeSource(attack));
    EXPECT_EQ(unit->ReadMaximumHealth(), 100);
    EXPECT_EQ(unit->ReadScalar(EUnitProperty::Atk), 15);
    EXPECT_EQ(listener.Take(), "Health:150>100 Atk MaxHp Hp");

    // This source is not permanent, yet it has the same stable id as the permanent one restored
    // below. The clash is found before anything is exchanged, so the record pointer and attack 10
    // + 5 + 5 = 20 stay.
    unit->SetSource(TestUnits::Source(*unit, {.rule = "Field"}));
    const auto before = unit->MetadataPtr();
    ExpectError(ErrorKind::Argument, "持久来源键与当前场上来源冲突。", [&] {
        unit->RestorePersistentMetadata(UnitPersistenceMetadata::Empty()->WithAttributeSource(
            TestUnits::Permanent(*unit, {.rule = "Field"})));
    });
    EXPECT_EQ(unit->MetadataPtr(), before);
    EXPECT_EQ(unit->ReadScalar(EUnitProperty::Atk), 20);
}

// ---- growth

AttributeSourceIdentityPtr Vase(const UnitState& unit, std::string_view slot = "Attack",
                                std::span<const UnitId> route = {}) {
    // Provider, slot and route can vary while rule and content stay fixed, so the tests can tell
    // one vase from another and the same vase by two ways.
    return AttributeSourceIdentity::Create({.ruleId = "Gene.BouquetVase",
                                            .instanceKey = slot,
                                            .originalUnit = unit.Id(),
                                            .contentId = "P_BouquetVase",
                                            .contentVersion = "1",
                                            .route = route});
}

TEST(UnitGrowth, SumsMillionthsExactlyAndEndsAtZero) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    const auto identity = TestUnits::Reason(*unit, "Growth.Test");
    const auto grow = [&](float delta, EPropertyBonusType bonus = EPropertyBonusType::AddValue) {
        unit->AddPersistentAttributeSource(identity, EUnitProperty::Atk, bonus, delta);
    };
    // All three requests are made before the first is carried out. Each must add to the sum found
    // at its own turn, or two of them would be lost.
    test.InFlush([&] {
        for (int i = 0; i < 3; ++i) grow(0.1f);
    });
    const auto sources = unit->Metadata().PermanentSources();
    ASSERT_EQ(sources.size(), 1u);
    // Each 0.1f is rounded to 100000 millionths before adding, so the sum is exactly 300000 and
    // -0.3f cancels it. A sum of 0 removes the source.
    EXPECT_EQ(sources[0]->Value(), GameplayModifierValue(300000, 1000000));
    EXPECT_EQ(sources[0]->Occurrences(), 3);
    grow(-0.3f);
    EXPECT_TRUE(unit->CaptureSources().empty());
    const std::int64_t version = unit->Version();
    // A tenth of a millionth rounds to nothing, so there is no write and no new version.
    grow(0.0000001f);
    EXPECT_EQ(unit->Version(), version);
    grow(2.5f, EPropertyBonusType::Percent);
    // Percentages are stored as fractions: 2.5 percent is 0.025, or 25000 millionths, and is
    // turned back into 2.5 when read.
    EXPECT_EQ(GameplayGrowthPrecision::ReadUnits(unit->CaptureSources().at(0)->Value()), 25000);
    EXPECT_EQ(unit->ReadPersistentAttributeSource(*identity, EUnitProperty::Atk, EPropertyBonusType::Percent),
              2.5f);

    unit->AddPersistentCriticalDamageGrowth(10);
    EXPECT_EQ(unit->ReadScalar(EUnitProperty::CriHitDamage), 2.1f);
    EXPECT_EQ(unit->SumPersistentAttributeSources("Growth.CriticalDamage", "Persistent",
                                                  EUnitProperty::CriHitDamage, EPropertyBonusType::BaseValue),
              0.1f);
}

TEST(UnitGrowth, BouquetSeedsGrantAttackUpToTheCaps) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    const UnitStatePtr provider = test.AddUnit();
    const UnitStatePtr relay = test.AddUnit();
    const UnitId route[] = {relay->Id()};
    std::vector<float> granted;
    const auto seed = [&](const AttributeSourceIdentityPtr& from) {
        // Three seeds make a step of 2 attack, with at most 5 from one provider and 6 from all
        // together.
        unit->AddBouquetSeed(from, 3, 2, 5, 6, [&](float grant) { granted.push_back(grant); });
    };
    // Both ways count for one remainder.
    seed(Vase(*provider));
    seed(Vase(*provider, "Attack", route));
    EXPECT_TRUE(granted.empty());
    // These make 12 seeds. The 3rd and 6th grant 2, the 9th grants the 1 left below the cap of 5,
    // and the 12th grants nothing, so the callback is not called.
    for (int i = 0; i < 10; ++i) seed(Vase(*provider));
    EXPECT_EQ(granted, (std::vector<float>{2, 2, 1})) << "5 are this vase's most";
    EXPECT_EQ(unit->ReadScalar(EUnitProperty::Atk), 15);
    // The second vase is far from its own cap of 5, but 5 of the combined 6 are used. Its 3rd seed
    // grants 1 and its 6th nothing.
    for (int i = 0; i < 6; ++i) seed(Vase(*relay));
    EXPECT_EQ(granted.back(), 1) << "6 are the most of all vases";
    EXPECT_EQ(granted.size(), 4u);
    EXPECT_EQ(unit->CaptureSources().at(0)->Dependencies().size(), 4u);
}

TEST(UnitGrowth, GenesTurnManaAndKillsIntoGrowth) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    // 250 mana holds two full hundreds, each worth 2, and the remaining 50 wait for the next call.
    unit->AddManaGeneGrowth(Kind::ManablightAccumulatedMana, 250, 100, 2, 10);
    EXPECT_EQ(unit->ManablightBonusPoisonStack(), 4);
    EXPECT_EQ(unit->ManablightAccumulatedMana(), 50);
    ExpectError(ErrorKind::Argument, "非魔力成长进度。",
                [&] { unit->AddManaGeneGrowth(Kind::IcePiercerFrozenKillProgress, 1, 1, 1, 1); });

    for (int i = 0; i < 5; ++i) unit->AddFrozenKillGrowth(5, 1.5f);
    EXPECT_EQ(unit->IcePiercerFrozenKillProgress(), 0);
    EXPECT_EQ(unit->IcePiercerFrozenDamageBonusPercent(), 1.5f);
    // A threshold of 0 is not refused here: the kill is counted and stays as progress.
    unit->AddFrozenKillGrowth(0, 1.5f);
    EXPECT_EQ(unit->IcePiercerFrozenKillProgress(), 1);

    const std::int64_t version = unit->Version();
    int committed = 0;
    // 25 mana gives two steps of 0.1 and leaves 5. Bonus and remainder are written in one commit,
    // so the version rises once.
    unit->AddShadowBellMana(25, 10, 0.1f, [&] { ++committed; });
    EXPECT_EQ(unit->Version(), version + 1);
    EXPECT_EQ(unit->ShadowBellDurationGrowthBonus(), 0.2f);
    EXPECT_EQ(unit->ShadowBellAccumulatedMana(), 5);
    ExpectError(ErrorKind::ArgumentOutOfRange, "阈值成长需要非负输入及正阈值。",
                [&] { unit->AddShadowBellMana(-1, 10, 0.1f, [&] { ++committed; }); });
    EXPECT_EQ(committed, 1);
}

TEST(UnitGrowth, WeightAddsUpOverItsSources) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    const auto first = TestUnits::Reason(*unit, "Weight.A"), second = TestUnits::Reason(*unit, "Weight.B");
    unit->AddPersistentWeight(first, 1.7f);
    unit->AddPersistentWeight(first, -0.2f);
    unit->AddPersistentWeight(second, 0.25f);
    EXPECT_EQ(unit->PersistentBonusWeight(), 1.75f);
    // The amounts are kept apart by source under one key: 1.7 - 0.2 = 1.5 for the first, and the
    // total adds the second's 0.25.
    EXPECT_EQ(*unit->Metadata().TryGetMechanismValue(UnitFacts::PersistentBonusWeightKey, first.get()),
              GameplayModifierValue(1500000, 1000000));
}

TEST(UnitGrowth, HealthRisesWithItsPermanentMaximumOnlyWhenGranted) {
    for (const bool grants : {true, false}) {
        TestUnits test;
        const UnitStatePtr unit = test.AddUnit();
        unit->SetResource(UnitResource::Health, 80, TestUnits::Reason(*unit));
        unit->SetPersistentMaximumHealthSource(
            TestUnits::Permanent(*unit, {.attribute = "Combat.MaximumHealth", .value = 50}), grants);
        EXPECT_EQ(unit->ReadMaximumHealth(), 150);
        // A granted increase adds the 50 to current health, 80 to 130, so the missing 20 stay
        // missing. Otherwise only the maximum moves.
        EXPECT_EQ(unit->ReadHealth(), grants ? 130 : 80);
    }
}

}  // namespace
}  // namespace game
