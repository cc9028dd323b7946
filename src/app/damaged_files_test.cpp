// The game's own files, damaged one at a time under a profile that owns everything and a run in its fourth
// round. Whatever happens, both are as before once the file is whole again.

#include "app/damage_notice.h"
#include "camp/rescue/in_run_event_catalog.h"
#include "camp/rescue/in_run_event_states.h"
#include "catalog/black_board/game_black_board.h"
#include "economy/coin_manager.h"
#include "engine/base/git_sum.h"
#include "engine/base/json.h"
#include "engine/base/log.h"
#include "engine/base/test_mode.h"
#include "engine/content/assets.h"
#include "engine/content/content_faults.h"
#include "engine/content/content_list.h"
#include "engine/language/language.h"
#include "engine/storage/persistent_directory.h"
#include "engine/ui/text/font_textures.h"
#include "engine/ui/text/label.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "save/achievement_save_manager.h"
#include "save/format/save_file_policy.h"
#include "save/save_manager.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_units.h"
#include "ui/front_end/start/main_menu_panel.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using ::testing::HasSubstr;
using ::testing::IsSupersetOf;

enum class Harm { Cut, Emptied, Removed };
constexpr Harm kHarms[] = {Harm::Cut, Harm::Emptied, Harm::Removed};

// Without the recipes, which no game reads.
std::vector<FilePath> FilesBelow(const FilePath& folder) {
    std::vector<FilePath> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        const FilePath inside = entry.path().lexically_relative(folder);
        if (entry.is_regular_file() && *inside.begin() != "Art" && *inside.begin() != "Sounds")
            files.push_back(entry.path());
    }
    std::ranges::sort(files);
    return files;
}

// Every text of a save with the names above it: what is owned, levels, kills, units on the board.
void AddTexts(const JsonValue& json, const std::string& place, std::set<std::string>& texts) {
    if (json.IsObject())
        for (const auto& [name, value] : json.Members()) AddTexts(value, place + "/" + name, texts);
    else if (json.IsArray())
        for (const JsonValue& item : json.Items()) AddTexts(item, place, texts);
    else
        texts.insert(place + ": " + WriteJson(json));
}

class DamagedFiles : public PlayFixture {
protected:
    DamagedFiles() {
        std::filesystem::copy("content", copy_, std::filesystem::copy_options::recursive);
        std::string list;
        for (const FilePath& file : FilesBelow(copy_))
            list += "100644 " + GitSumHex(ReadBinaryFile(file)) + " 0\t" + NameOf(file) + "\n";
        WriteFile(list_, list);
    }
    ~DamagedFiles() override {
        Quit();
        SetContentFolders({"content", "build/assets"});
        ForgetLoadedAssets();
    }

    std::string NameOf(const FilePath& file) const {
        return "content/" + file.lexically_relative(copy_).generic_string();
    }
    static void Do(Harm harm, const FilePath& file) {
        if (harm == Harm::Removed) return DeleteFile(file);
        const std::string text = ReadTextFile(file);
        WriteFile(file, harm == Harm::Cut ? text.substr(0, text.size() / 2) : "");
    }
    void Mend(const FilePath& file) const { WriteFile(file, ReadBinaryFile(NameOf(file))); }

    // As the program does, up to the first frame.
    void StartProgram(bool hasList) {
        Quit();
        SetContentFolders({copy_, "build/assets"});
        ForgetLoadedAssets();
        if (hasList) CompareWithList(GameContent(), list_);
        Start({.scene = ""});
    }

    // In the fourth round, with a board, a tray and skills, by somebody who has bought all there is.
    void PlayToTheFourthRound() {
        SetContentFolders({copy_, "build/assets"});
        ForgetLoadedAssets();
        StartInFullCamp(*this, true, 3000);
        IdList weapons;
        for (const auto& [id, weapon] : GameBlackBoard::WeaponsSO) weapons.push_back(id);
        UnlockForChoice({}, true);
        SaveManager& saves = *SaveManager::Instance();
        saves.MainProgress().Inputs.SetUnlockedWeapons(weapons);
        ASSERT_TRUE(saves.SaveMainProgress({MainProgressField::UnlockedWeapons}));
        SetOut(*this, {});
        WaitForShop(*this);
        CoinManager::Instance()->SetCoin(100);
        for (const char* id : {"T_Pistol", "P_Spring"}) ASSERT_TRUE(BuyOnto(*this, id, FreeSpot())) << id;
        DropIntoTray(*this, "T_BalloonGun");
        for (int round = 1; round < 4; ++round) {
            StartFight(*this);
            WinFight(*this);
            PlayToNextShop(*this);
            WaitForShop(*this);
        }
        ASSERT_TRUE(saves.SaveLevel() && saves.SaveAutoSave());
        AchievementSaveManager::AddKillCount(5);
        AchievementSaveManager::MarkAchievementCompleted("TotalCombine50");
        Quit();
    }

    // As far as the damaged game lets anybody: from the title into the run, and its next save. It may end at
    // any moment to tell of the damage, with all that is in it.
    void PlayOn() {
        const auto runUntil = [&](FunctionRef<bool()> isThere) {
            return RunUntil([&] { return World().FindFirst<DamageNotice>() || isThere(); }, 20) &&
                   !World().FindFirst<DamageNotice>();
        };
        const bool isBack = runUntil([&] {
                                const MainMenuPanel* menu = World().FindFirst<MainMenuPanel>();
                                return menu && menu->CurrentState() == MainMenuPanel::PanelState::Shown &&
                                       TryFind("Entries/Continue");
                            }) &&
                            (Click(Find("Entries/Continue")),
                             runUntil([] { return LevelManager::CurrentState() == LevelState::Shop; }));
        if (isBack) Run(2);
        SaveManager* saves = SaveManager::TryGetExisting();
        if (!saves) return;
        if (saves->SaveLevel()) saves->SaveAutoSave();
        // Any write cleans the whole profile.
        saves->TrySetTutorialCompleted(true);
    }

    // All that stood in the profile still does.
    void ExpectOwned(const std::string& before) const {
        std::set<std::string> old, now;
        AddTexts(ParseJson(before), "", old);
        AddTexts(ParseJson(ReadTextFile(saves_ / "mainsave.json")), "", now);
        for (const std::string& text : old) EXPECT_TRUE(now.contains(text)) << text;
    }

    std::map<std::string, std::string> ReadSaves() const {
        std::map<std::string, std::string> files;
        for (const FileInfo& file : ListFiles(saves_)) files[file.name] = ReadTextFile(saves_ / file.name);
        return files;
    }
    void WriteSaves(const std::map<std::string, std::string>& files) const {
        for (const FileInfo& file : ListFiles(saves_)) DeleteFile(saves_ / file.name);
        for (const auto& [name, text] : files) WriteFile(saves_ / name, text);
    }

    const FilePath copy_ = PersistentDirectory() / "copied content", list_ = PersistentDirectory() / "list";
    // Where they lie is content too.
    const FilePath saves_ = SaveFilePolicy::GetPath("mainsave").parent_path();
};

// What the checks of the saves ask, one of each kind: these come first.
constexpr const char* kKinds[] = {"DataTable/JsonData/InRunEventData.json",
                                  "SO/Weapons/SwordAndShield.json",
                                  "SO/MetaProgress/AdvancedForge.json",
                                  "SO/Towers/T_Pistol.json",
                                  "SO/Genes/P_Spring.json",
                                  "SO/Skill/S_BulletToken.json",
                                  "SO/SkillBonds/B_AbsoluteZero.json",
                                  "SO/SkinSelection/SkinSelectionCatalog.json",
                                  "Prefabs/Units/Obstacle.json"};

// The first of many runs already go through all folders.
std::size_t Spread(std::int64_t run, std::size_t count) {
    constexpr std::size_t kStep = 7919;
    return static_cast<std::size_t>(run) * kStep % count;
}

TEST_F(DamagedFiles, AreToldBeforeTheTitleAndNoSaveIsTouched) {
    ASSERT_NO_FATAL_FAILURE(PlayToTheFourthRound());
    const std::vector<FilePath> files = FilesBelow(copy_);
    const auto saves = ReadSaves();
    int told = 0;
    for (RandomTest test(static_cast<std::int64_t>(files.size() * std::size(kHarms))); test.Next();) {
        const std::size_t at = Spread(test.Run(), files.size() * std::size(kHarms));
        const FilePath& file = files[at / std::size(kHarms)];
        const Harm harm = kHarms[at % std::size(kHarms)];
        // Half a text that no rule reads is a text.
        if (file.extension() != ".json" && harm != Harm::Removed) continue;
        SCOPED_TRACE(NameOf(file) + " " + std::to_string(static_cast<int>(harm)));
        Do(harm, file);
        LogCapture log;
        StartProgram(true);
        Run(0.1);
        ASSERT_TRUE(World().FindFirst<DamageNotice>());
        EXPECT_THAT(Find("DamageNotice/Files").Get<Label>().Text(),
                    HasSubstr(file.lexically_relative(copy_).generic_string()));
        if (told == 0) SavePicture("damage_notice");
        PressKey(key::kEscape);
        EXPECT_TRUE(World().WantsToQuit());
        Quit();
        ++told;
        ASSERT_EQ(ReadSaves(), saves);
        Mend(file);
    }
    EXPECT_GT(told, 0);
    StartProgram(true);
    EXPECT_FALSE(World().FindFirst<DamageNotice>());
}

// Later tests of the process would have no letters.
TEST_F(DamagedFiles, AFontThatIsBackIsDrawnAgain) {
    const FilePath font = copy_ / "Fonts/Default.json";
    for (const bool isWhole : {false, true}) {
        isWhole ? Mend(font) : DeleteFile(font);
        LogCapture log;
        StartProgram(false);
        Run(0.1);
        EXPECT_EQ(DefaultFont() != nullptr, isWhole);
    }
}

// As the guide to the content invites him to.
TEST_F(DamagedFiles, WhatAPlayerChangesAndAddsIsPlayedAndSaved) {
    ASSERT_NO_FATAL_FAILURE(PlayToTheFourthRound());
    const auto change = [&](const char* name, std::string_view from, std::string_view to) {
        std::string text = ReadTextFile(copy_ / name);
        const std::size_t at = text.find(from);
        ASSERT_NE(at, text.npos) << name;
        WriteFile(copy_ / name, text.replace(at, from.size(), to));
    };
    ASSERT_NO_FATAL_FAILURE(change("SO/Towers/T_Pistol.json", "\"Atk\": ", "\"Atk\": 1"));
    for (const char* name : {"Scenes/Gameplay.json", "Prefabs/Units/Tower.json", "SO/GameMode/Standard.json"})
        change(name, "{", "\n{ ");
    WriteFile(copy_ / "SO/Skill/S_Own.json",
              R"({"class": "SkillDataSO", "ID": "S_Own", "SkillClassName": "Skill_Garlic"})");
    StartProgram(true);
    WaitForMenu(*this);
    ContinueFromTitle(*this);
    EXPECT_TRUE(SaveManager::Instance()->SaveLevel() && SaveManager::Instance()->SaveAutoSave());
    EXPECT_TRUE(SaveManager::Instance()->TrySetTutorialCompleted(true));
}

// Texts are only seen. Whoever has read which are missing may go on.
TEST_F(DamagedFiles, AMissingTableOfTextsKeepsNobodyFromPlaying) {
    ASSERT_NO_FATAL_FAILURE(PlayToTheFourthRound());
    const auto saves = ReadSaves();
    for (const char* table : {"Tower.json", "MainMenu.json", "../locales.json"}) {
        const FilePath file = (copy_ / "Localization/en" / table).lexically_normal();
        Do(Harm::Cut, file);
        LogCapture log;
        StartProgram(true);
        Run(0.1);
        ASSERT_TRUE(World().FindFirst<DamageNotice>()) << table;
        SavePicture("damage_notice_texts");
        Click(Find("DamageNotice/Play"));
        WaitForMenu(*this);
        ContinueFromTitle(*this);
        Quit();
        Mend(file);
        EXPECT_EQ(ReadSaves(), saves) << table;
    }
}

// The list of what the game came with knows nothing of a language that a player has added or changed.
TEST_F(DamagedFiles, ATextThatIsFirstAskedForInARunDoesNotEndIt) {
    const FilePath file = copy_ / "Localization/zh-Hans/Tower.json";
    WriteFile(file, R"({"T_Pistol_Name": 5})");
    SetContentFolders({copy_, "build/assets"});
    ForgetLoadedAssets();
    CompareWithList(GameContent(), list_);
    Start();
    WaitForShop(*this);
    LogCapture log;
    Language& language = Language::Shared();
    language.Select(language.FindLocale("zh-Hans"));
    Run(0.5);
    EXPECT_FALSE(ContentFaults().empty());
    EXPECT_FALSE(World().FindFirst<DamageNotice>());
    EXPECT_EQ(LevelManager::CurrentState(), LevelState::Shop);
}

class DamagedFilesMetInPlay : public DamagedFiles, public ::testing::WithParamInterface<int> {};
constexpr int kParts = 4;
INSTANTIATE_TEST_SUITE_P(Parts, DamagedFilesMetInPlay, ::testing::Range(0, kParts));

// Nothing has told the game what it came with, as after an accident in the middle of play: what is damaged is
// met as it is asked for.
TEST_P(DamagedFilesMetInPlay, CostNothing) {
    ASSERT_NO_FATAL_FAILURE(PlayToTheFourthRound());
    const auto saves = ReadSaves();
    const auto describe = [&] {
        StartProgram(false);
        WaitForMenu(*this);
        ContinueFromTitle(*this);
        return SaveAndDescribeRun();
    };
    const RunDescription run = describe();
    const std::vector<FilePath> files = FilesBelow(copy_);
    constexpr std::int64_t kFirst = std::size(kKinds);
    for (RandomTest test((static_cast<std::int64_t>(files.size()) + kFirst) / kParts + 1); test.Next();) {
        Quit();
        WriteSaves(saves);
        const std::int64_t number = test.Run() * kParts + GetParam();
        const FilePath file =
            number < kFirst ? copy_ / kKinds[number] : files[Spread(number - kFirst, files.size())];
        SCOPED_TRACE(NameOf(file));
        Do(number % 2 == 0 ? Harm::Cut : Harm::Emptied, file);
        {
            LogCapture log;
            StartProgram(false);
            PlayOn();
            Quit();
        }
        Mend(file);
        RunDescription after = describe();
        EXPECT_EQ(after.size(), run.size());
        for (const auto& [key, value] : run) EXPECT_EQ(after[key], value) << key;
        ExpectOwned(saves.at("mainsave.json"));
    }
}

}  // namespace
}  // namespace game
