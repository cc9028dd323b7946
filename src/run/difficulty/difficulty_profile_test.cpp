/*
 * Checks how a DifficultyProfile comes by its modifiers and tiers and what it answers about them:
 * from its built-in content, from content folders, from table rows, and from lists handed over
 * directly. The built-in and the loaded content are held against one expected list, so the two
 * must change together. Tests that point the content folders elsewhere change state shared by the
 * whole process, and put the usual folders back at their end.
 */
#include "run/difficulty/difficulty_profile.h"

#include "engine/base/log.h"
#include "engine/content/assets.h"
#include "engine/storage/persistent_directory.h"
#include "run/difficulty/difficulty_content_rules.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace game {
namespace {

using testing::ElementsAre;

std::vector<std::string> Describe(const std::vector<DifficultyTierModifierDefinition>& entries) {
    std::vector<std::string> texts;
    for (const auto& entry : entries) texts.push_back(entry.ModifierId + " " + entry.ParamValues);
    return texts;
}

// New_Enemy appears four times and New_Obstacle twice: entries with one id but different values
// stand side by side instead of replacing each other.
const std::vector<std::string> kTier12{
    "Enemy_Damage_Resist_Add 20",
    "New_Enemy Common,Archer,20,/",
    "Enemy_Num_Night_Add 20",
    "New_Obstacle O_TombStone|O_LegacyBox|O_MagicStone|O_AncientTentacle|O_MineShaft|O_WineBucket",
    "Enemy_Allpower_Add 20",
    "New_Enemy Assassin,Suicider,20,y=1+floor((x-1)/3)",
    "Item_Repair_Sub 30",
    "New_Obstacle O_CursedVault|O_CreepSpore|O_Utopia|O_SilencePillar|O_Aetherium|O_LockedSafe",
    "Obstacle_Num_Add 2",
    "New_Enemy Armor,Wizard|Priest,20,/",
    "Enemy_Tag_Buff true",
    "New_Enemy Common,Engineer,5,/"};

TEST(DifficultyProfile, ANewOneHasTheGamesTiers) {
    LogCapture log;
    const auto profile = MakeDataAsset<DifficultyProfile>("P");
    EXPECT_EQ(profile->Modifiers().size(), 22u);
    EXPECT_EQ(profile->GetMaxLinearTierIndex(), 15);
    EXPECT_EQ(Describe(profile->GetResolvedLinearTierModifiers(12)), kTier12);
    EXPECT_TRUE(profile->GetResolvedLinearTierModifiers(-3).empty());
    // An index past the last tier, 15, is no error: the entries of the tiers up to there come
    // back, while one below the tiers gives none.
    EXPECT_EQ(profile->GetResolvedLinearTierModifiers(99).size(), 15u);
    EXPECT_EQ(profile->GetIntroducedModifierForTier(6)->Id, "New_Enemy");
    EXPECT_EQ(profile->GetIntroducedModifierForTier(0), nullptr);
    EXPECT_EQ(profile->GetLinearChain()[1]->Id, "New_Enemy");
    EXPECT_TRUE(log.Entries().empty());
}

TEST(DifficultyProfile, TheGamesContentIsSound) {
    EXPECT_THAT(CheckDifficultyContent(), ElementsAre());
    const auto profile = DifficultyProfile::LoadRuntimeProfile();
    ASSERT_TRUE(profile);
    // Compares pointers, so the second call must return the kept object and not an equal new one.
    EXPECT_EQ(profile, DifficultyProfile::LoadRuntimeProfile());
    EXPECT_EQ(Describe(profile->GetResolvedLinearTierModifiers(12)), kTier12);
    EXPECT_EQ(profile->CustomModifiers().size(), 21u);
}

TEST(DifficultyProfile, ContentWithoutAnyIsAFault) {
    const TemporaryDataFolder empty;
    SetContentFolders({empty.Path()});
    // Without this, assets that earlier tests loaded could still be found although the folder is
    // empty.
    ForgetLoadedAssets();
    LogCapture log;
    EXPECT_EQ(CheckDifficultyContent().size(), 1u);
    EXPECT_TRUE(log.Has(LogType::Warning,
                        "[Difficulty] 未找到 Difficulty 词条 SO 或难度 SO，请先执行 DifficultyData 导表。"));
    EXPECT_EQ(DifficultyProfile::LoadRuntimeProfile(), nullptr);
    // Later tests need the real content again. The checks above are EXPECT and not ASSERT, as an
    // ASSERT that fails would return before this line.
    SetContentFolders({"content", "build/assets"});
    ForgetLoadedAssets();
}

TEST(DifficultyProfile, ContentThatARunWouldRefuseIsAFault) {
    const TemporaryDataFolder content;
    const auto write = [&](const char* path, const std::string& fields) {
        const FilePath file = content.Path() / "SO/Difficulty" / path;
        CreateFolder(file.parent_path());
        WriteFile(file, "{" + fields + "}");
    };
    const std::string modifier = R"("class": "DifficultyModifierDataSO", "ParamTypes": )";
    write("Modifiers/New_Enemy.json", modifier + R"("string;string;float;string", "ID": "New_Enemy")");
    write("Modifiers/Enemy_HP_Add.json", modifier + R"("string", "ID": "Enemy_HP_Add")");
    const std::string tier = R"("class": "DifficultyTierDataSO", "Difficulty": )";
    // For x = 1 the formula gives 0.5, which is no whole number. Tier 2 has three values for four
    // types, tier 3 lacks the "y=", and tier 4 with "/" is accepted, so three faults are expected,
    // in tier order.
    write("Tiers/1.json", tier + R"(1, "ModifierId": "New_Enemy", "ParamValues": "Common,Archer,20,y=x/2")");
    write("Tiers/2.json", tier + R"(2, "ModifierId": "New_Enemy", "ParamValues": "Common,Archer,20")");
    write("Tiers/3.json", tier + R"(3, "ModifierId": "Enemy_HP_Add", "ParamValues": "0.5")");
    write("Tiers/4.json", tier + R"(4, "ModifierId": "New_Enemy", "ParamValues": "Common,Archer,20,/")");
    SetContentFolders({content.Path()});
    ForgetLoadedAssets();
    EXPECT_THAT(CheckDifficultyContent(),
                ElementsAre("SO/Difficulty: tier 1: \"y=x/2\" in wave 1: "
                            "公式结果必须是整数，请使用 floor、ceil 或 round 明确取整。",
                            "SO/Difficulty: tier 2: New_Enemy wants four values for each rule",
                            "SO/Difficulty: tier 3: \"0.5\" in wave 1: "
                            "公式必须写成 y=表达式，x 表示从 1 开始的波次。"));
    SetContentFolders({"content", "build/assets"});
    ForgetLoadedAssets();
}

TEST(DifficultyTableBuilder, LaterRowsWinAndTiersAreNumberedThrough) {
    // The blank id is dropped. " A " is trimmed and meets the first row: its types replace "int",
    // but A stays ahead of B.
    const DifficultyModifierData modifiers[] = {
        {{"A"}, "int"}, {{" "}, "int"}, {{"B"}, " "}, {{" A "}, "int; ;float "}};
    // Tier −3 is raised to 0, and the blank modifier still leaves a tier 4 without entries, so
    // tiers 0, 2, 3 and 4 result.
    const DifficultyTierData tiers[] = {
        {{}, -3, "B", "1"}, {{}, 4, " ", ""}, {{}, 2, "A", " 5 "}, {{}, 2, "B", ""}, {{}, 3, "Unknown", "1"}};
    const auto data = DifficultyTableBuilder::BuildProfileData(modifiers, tiers);
    ASSERT_EQ(data.modifiers.size(), 2u);
    EXPECT_EQ(data.modifiers[0], (DifficultyModifierDefinition{"A", "A", "int;float", true, 2}));
    // B is also in tier 0, but only tiers above 0 count for the chain, hence 2.
    EXPECT_EQ(data.modifiers[1], (DifficultyModifierDefinition{"B", "B", "", true, 2}));
    ASSERT_EQ(data.linearTiers.size(), 4u);
    // Order runs on through the tiers: B in tier 0 took 0, so tier 2 goes on with 1 and 2.
    EXPECT_EQ(data.linearTiers[1].Modifiers,
              (std::vector<DifficultyTierModifierDefinition>{{"A", 1, 1, "5"}, {"B", 1, 2, ""}}));

    DifficultyProfile profile;
    profile.ApplyImportedData(data.modifiers, data.linearTiers, {});
    EXPECT_EQ(profile.GetLinearTier(4), nullptr) << "a tier that changes nothing is none";
    // No definition exists for "Unknown", so tier 3 has none to show, yet its entry stays among
    // the resolved ones.
    EXPECT_TRUE(profile.GetTierDeltaModifierDefinitions(3).empty());
    EXPECT_EQ(profile.GetResolvedLinearTierModifiers(3).back().ModifierId, "Unknown");
    // B was there since tier 0, so tier 2 is named after A.
    EXPECT_EQ(profile.GetIntroducedModifierForTier(2)->Id, "A");
}

TEST(DifficultyProfile, TiersWithoutModifiersUseTheGamesOwnAndSaySoOnce) {
    LogCapture log;
    DifficultyProfile profile;
    profile.ApplyImportedData({}, {{3, {{"Enemy_HP_Add", 7, 0, "1"}}}}, {});
    EXPECT_EQ(profile.GetMaxLinearTierIndex(), 3);
    EXPECT_EQ(profile.Modifiers().size(), 22u);
    // Entries are normalized when applied: the level 7 given above comes back as 1.
    EXPECT_EQ(profile.GetLinearTier(3)->Modifiers[0].Level, 1);
    EXPECT_EQ(log.Count(LogType::Warning), 1);
}

TEST(DifficultyProfile, CustomModifiersAreSortedAndUnique) {
    const auto make = [](const char* name, const char* id, std::int32_t levels) {
        return MakeDataAsset<CostumDifficultyDataSO>(name, [&](CostumDifficultyDataSO& asset) {
            asset.ModifierId = id;
            asset.MaxLevel = levels;
        });
    };
    const auto b = make("b", "Known", 0), a = make("a", "Unknown", 3);
    // The null entry is skipped, and b stands before a to show that the result is sorted.
    const std::vector<Ref<CostumDifficultyDataSO>> assets{b.get(), nullptr, a.get()};
    const DifficultyModifierDefinition known[] = {{"Known", "Known", "int"}};
    auto customs = DifficultyProfile::BuildCustomModifierDefinitions(assets, known);
    // Adds a second entry with the same key, then one without a modifier id; neither may survive.
    customs.push_back(customs[0]);
    customs.push_back({.SelectionKey = "c"});
    DifficultyProfile profile;
    profile.ApplyImportedData({known[0]}, {}, customs);
    ASSERT_EQ(profile.CustomModifiers().size(), 2u);
    EXPECT_EQ(profile.CustomModifiers()[0].Name, "Unknown");
    EXPECT_EQ(profile.GetCustomModifier("b")->MaxLevel, 1);
    EXPECT_EQ(profile.GetFirstCustomModifierById("Known")->ParamTypes, "int");
    // As modifiers were given, the missing tiers aren't filled from the game's own, which would
    // give 15.
    EXPECT_EQ(profile.GetMaxLinearTierIndex(), 0);
}

}  // namespace
}  // namespace game
