/*
 * Checks what GameBlackBoard loads and how it answers, mostly against the game's own content. The
 * fixture gives each of its tests a new world and board, with the log captured from before the
 * board exists. The test of damaged tables stands outside the fixture, because it swaps the
 * content folders and has to build a board for each damaged table. It must put the folders back
 * and forget the loaded assets, or the tests after it would run on its made-up records.
 */
#include "catalog/black_board/game_black_board.h"
#include "catalog/black_board/tower_gene_sprite_cache.h"
#include "core/hooks/run_rules.h"
#include "core/language/localization_kit.h"
#include "core/tables/data_table_utils.h"
#include "core/tables/rows/item_rows.h"
#include "engine/content/assets.h"
#include "engine/render/sprite.h"
#include "engine/storage/persistent_directory.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using testing::Contains;
using testing::ElementsAre;

// The game's own content, loaded once.
struct BlackBoardTest : testing::Test {
    // Members are built in the order they are declared, so the log has to stay first to catch what
    // the board reports while it loads.
    LogCapture log;
    World world;
    GameBlackBoard& board = world.Create("Board").Add<GameBlackBoard>();
    ~BlackBoardTest() override {
        // The hooks are globals and outlive the test: one left set would change the traits seen by
        // the next.
        RunRules::hasDifficultyModifier = nullptr;
        RunRules::ownedTokenTags = nullptr;
    }
};

TEST_F(BlackBoardTest, LoadsTheShippedContent) {
    EXPECT_TRUE(board.IsPersistenceContentReady);
    // This library lacks the gameplay's classes, which some records name; the content checker has them all.
    for (const LogEntry& entry : log.Entries()) {
        // What is left after this line is an error or an exception, and has to be one of the two
        // kinds named below.
        if (entry.type == LogType::Log || entry.type == LogType::Warning) continue;
        EXPECT_THAT(entry.message, testing::ContainsRegex("there is no (component|data asset of class)"));
    }
    ASSERT_TRUE(board.GetTowerData("T_Pistol"));
    EXPECT_EQ(board.GetTowerData("T_Pistol")->BuyCost, 3);
    // A gene is found as an entity and is the very same object, while an obstacle is found through
    // its own getter and not as an entity.
    EXPECT_EQ(board.GetEntityData("P_Scope"), board.GetGeneData("P_Scope"));
    EXPECT_FALSE(board.GetEntityData("O_Stone"));
    EXPECT_TRUE(board.GetObstacleData("O_Stone"));
    EXPECT_FALSE(board.GetTowerData(""));
    EXPECT_THAT(GameBlackBoard::ComboData->data,
                Contains(CombinableData{{"T_Pistol", "T_Pistol"}, "T_DoublePistol"}));
    EXPECT_TRUE(GameBlackBoard::IsBossImmuneToEffect("GE_ExecuteOnCrit"));
    EXPECT_THAT(board.GetAllEnemysID(), testing::IsSupersetOf({"Common", "Strong", "Archer", "Suicider",
                                                               "Knight", "Sheep", "B_ShieldHero"}));
    // The expected numbers are counted from the files, so a new record needs no change here, while
    // one that fails to load makes the two differ.
    const auto countFiles = [](const char* folder) { return GameContent().FindBelow(folder, "json").size(); };
    EXPECT_THAT(DescribeContent(),
                testing::StartsWith(Format("Content: towers {0}, genes {1}, ", countFiles("SO/Towers"),
                                           countFiles("SO/Genes"))));
}

TEST_F(BlackBoardTest, FollowsRenamedAndStandInIds) {
    EXPECT_EQ(board.GetTowerDataForDisplay("T_Base"), board.GetTowerData("T_1000"));
    EXPECT_EQ(board.GetTowerDataForDisplay("GameplayPlayer(Clone)"), board.GetTowerData("Gun"));
    EXPECT_EQ(board.GetWeaponDataForDisplay("T_Gun"), board.GetWeaponData("Gun"));
    EXPECT_FALSE(board.GetWeaponDataForDisplay("T_Nothing"));
    // Two empty results would compare equal, so the record has to be shown to exist before the
    // next line means anything.
    ASSERT_TRUE(board.GetGeneData("P_IronRuler"));
    EXPECT_EQ(board.GetGeneData("P_IronPaddle"), board.GetGeneData("P_IronRuler"));
}

TEST_F(BlackBoardTest, TraitsShowStrongerValuesWhenTheRunAsksForThem) {
    EXPECT_EQ(board.GetEnemyTagData("GE_ET_Angry")->at(0), TableValue(1.4f));
    EXPECT_EQ(board.GetEnemyTagData("GE_ET_Nothing"), nullptr);
    EXPECT_THAT(board.GetEnemyTagLocalizationArguments("GE_ET_Angry"), ElementsAre("40", "30"));
    // The board has already loaded, yet the first value goes from 1.4 to 1.6: the hook is asked at
    // each query, not once at loading.
    RunRules::hasDifficultyModifier = [](std::string_view id) { return id == "Enemy_Tag_Buff"; };
    EXPECT_EQ(board.GetEnemyTagData("GE_ET_Angry")->at(0), TableValue(1.6f));
    std::int32_t debt = 0;
    EXPECT_TRUE(board.TryGetEnemyTagPlunderDebt("GE_ET_Angry", debt));
    EXPECT_EQ(debt, 60);
    // Semicolons part the values and a comma parts the two forms of one. With true, ' 20 , 30 '
    // gives the second form without its blanks, the blank entry is dropped, and 'fast', having a
    // single form, stands as it is.
    EXPECT_THAT(GameBlackBoard::GetEnemyTagLocalizationArguments(" 20 , 30 ; ;fast", true),
                ElementsAre("30", "fast"));

    EXPECT_TRUE(board.IsEnemyTagAvailableByCurrentTokenRules("GE_ET_IceArmor"));
    // Owning nothing but Normal rules out one trait and leaves the other, on the same board that
    // allowed the first a moment ago.
    RunRules::ownedTokenTags = [] { return std::optional(std::vector{EItemTag::Normal}); };
    EXPECT_FALSE(board.IsEnemyTagAvailableByCurrentTokenRules("GE_ET_IceArmor"));
    EXPECT_TRUE(board.IsEnemyTagAvailableByCurrentTokenRules("GE_ET_Angry"));
}

TEST_F(BlackBoardTest, KeepsTheChoicesForTheComingRun) {
    const DifficultySelectionState below{.SelectedLinearTierIndex = -2};
    board.SetDifficulty(3);
    // A custom state doesn't touch the difficulty chosen before it, which stays 3.
    const DifficultySelectionState custom{.Mode = DifficultyMode::Custom};
    board.SetDifficultySelectionState(&custom);
    EXPECT_EQ(board.GetDifficulty(), 3);
    // A tier of -2 is read as difficulty 0, while the state handed back still equals the one that
    // was given.
    board.SetDifficultySelectionState(&below);
    EXPECT_EQ(board.GetDifficulty(), 0);
    EXPECT_EQ(board.GetDifficultySelectionState(), below);
    board.SetGameplayMapId("Snow");
    // An empty id leads back to 'Forest'; it doesn't keep 'Snow'.
    board.SetGameplayMapId("");
    EXPECT_EQ(board.SelectedGameplayMapId(), "Forest");
    // Empty ids and repeats are dropped, and the rest keep the order in which they first came.
    board.SetPureModeSelectedItemIds(std::vector<std::string>{"a", "", "b", "a"});
    EXPECT_THAT(board.GetPureModeSelectedItemIds(), ElementsAre("a", "b"));
    board.SetGameData(EGameData::BasementTower_GO, &board.Object());
    EXPECT_EQ(board.GetGameData<SceneObject>(EGameData::BasementTower_GO), &board.Object());
    // Asking for a stored object as another type gives null instead of a wrong pointer.
    EXPECT_EQ(board.GetGameData<GameBlackBoard>(EGameData::BasementTower_GO), nullptr);
}

TEST_F(BlackBoardTest, TablesOfItemsComeFromTheirRecords) {
    const TowerData* row = DataTableUtils::LoadDataTable<TowerData>("T_SniperGun");
    ASSERT_NE(row, nullptr);
    EXPECT_EQ(row->AttackRange, 8);
    EXPECT_EQ(row->AssetPath, "SO/Towers/T_SniperGun");
    EXPECT_EQ(row->AudioKey, Audio::AudioKey::_SFX_Weapon_Sniper);
    // The same address comes back, so the row is made once and kept.
    EXPECT_EQ(DataTableUtils::LoadDataTable<TowerData>("T_SniperGun"), row);
    EXPECT_EQ(DataTableUtils::LoadDataTable<GeneData>("P_AlloyArmorPlate")->Hp, 20);
    EXPECT_EQ(DataTableUtils::LoadDataTable<TowerData>("T_Nothing"), nullptr);
    EXPECT_TRUE(log.Has(LogType::Warning, "DataTable:无法找到数据表TowerData ID:T_Nothing,获取jsonData失败"));
}

TEST_F(BlackBoardTest, PicturesAreKeptById) {
    auto& cache = world.Create("Pictures").Add<TowerGeneSpriteCache>();
    Ref<Sprite> sprite;
    EXPECT_TRUE(cache.TryGetSprite("T_Base", sprite));
    ASSERT_TRUE(sprite);
    EXPECT_EQ(sprite->Name(), "T_1000");
    // The reference still holds the picture found above, so this also shows that a failed search
    // empties it.
    EXPECT_FALSE(cache.TryGetSprite("T_Nothing", sprite));
    EXPECT_FALSE(sprite);
}

// Saves name traits and effects: none may be read, and perhaps cut down, while these are unknown.
TEST(BlackBoardLoading, ADamagedTableEndsItAndKeepsSavesShut) {
    const TemporaryDataFolder content;
    const auto write = [&](const char* path, std::string_view text) {
        CreateFolder((content.Path() / path).parent_path());
        WriteFile(content.Path() / path, text);
    };
    // The two records stand on either side of the table: the tower is loaded before it is read,
    // the gene would come after.
    write("SO/Towers/T_Last.json", R"({"class": "TowerDataSO", "ID": "T_Last"})");
    write("SO/Genes/P_Late.json", R"({"class": "GeneDataSO", "ID": "P_Late"})");
    write("DataTable/JsonData/BossImmuneGE.json", "[]");
    SetContentFolders({content.Path()});
    // Three kinds of damage: no file at all, an object in place of the list, and a parameter with
    // a type but no value. The empty text must come first, since it writes nothing and the later
    // ones create the file.
    for (const char* table : {"", "{}", R"([{"ID": "a", "Params": "float"}])"}) {
        if (*table) write("DataTable/JsonData/EnemyTag.json", table);
        // Without this, a round could be answered from what the one before it had loaded.
        ForgetLoadedAssets();
        LogCapture log;
        World world;
        const auto& board = world.Create("Board").Add<GameBlackBoard>();
        EXPECT_FALSE(board.IsPersistenceContentReady) << table;
        EXPECT_TRUE(board.GetTowerData("T_Last")) << table;
        EXPECT_FALSE(board.GetGeneData("P_Late")) << table;
        // The failure is logged once and doesn't leave Add as an exception. The capture is made
        // anew for each table, so the count starts at zero.
        EXPECT_EQ(log.Count(LogType::Exception), 1) << table;
    }
    SetContentFolders({"content", "build/assets"});
    ForgetLoadedAssets();
}

TEST_F(BlackBoardTest, NamesResolveInBothLanguages) {
    Language language;
    for (const auto& [code, name] : {std::pair("en", "Ember Popper"), std::pair("zh-Hans", "火星短铳")}) {
        language.Select(language.FindLocale(code));
        EXPECT_EQ(LocalizationKit::GetLocalizedTextOrOriginal("Tower", "T_Pistol_Name"), name);
    }
}

}  // namespace
}  // namespace game
