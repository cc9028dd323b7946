#include "app/all_content_rules.h"
#include "core/prelude.h"
#include "engine/base/log.h"
#include "engine/content/assets.h"
#include "engine/content/content_files.h"
#include "engine/storage/files.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <regex>

namespace game {
namespace {

// Without a text to find, the file is taken away.
struct PlantedFault {
    const char *file, *find, *put, *told;
};

constexpr PlantedFault kFaults[] = {
    // An id of the code without a record.
    {"SO/Genes/P_PhoenixAsh", nullptr, nullptr, "the known id 'P_PhoenixAsh' has no record"},
    {"SO/Obstacles/O_Worm", nullptr, nullptr, "the known id 'O_Worm' has no record"},
    {"SO/Skill/S_Alarm", nullptr, nullptr, "no record names the skill class 'Skill_Alarm'"},
    {"SO/Enemys/EnemyTags/GE_ET_Wilt", nullptr, nullptr, "the known id 'GE_ET_Wilt' has no record"},
    {"SO/Skill/S_Amber", "Skill_Amber", "Skill_Ember", "S_Amber.json: there is no skill class 'Skill_Ember'"},
    // Without a template.
    {"Prefabs/Enemys/E_Priest", nullptr, nullptr, "there is no template Prefabs/Enemys/E_Priest"},
    {"Prefabs/Weapons/Bow", nullptr, nullptr, "there is no template Prefabs/Weapons/Bow"},
    {"SO/EnemySpawn/Waves/Wave_08", "\"Knight\"", "\"Night\"", "Wave_08.json: there is no enemy 'Night'"},
    {"SO/EnemySpawn/Waves/Wave_03", "GE_ET_Angry", "GE_ET_Hungry",
     "Wave_03.json: there is no trait 'GE_ET_Hungry'"},
    {"Prefabs/Effect/GE_ET_Burden", nullptr, nullptr,
     "GE_ET_Burden.json: the trait's look is missing: Prefabs/Effect/GE_ET_Burden.json"},
    {"DataTable/JsonData/EnemyTag", "\"GE_ET_Pests\"", "\"GE_ET_Pets\"",
     "EnemyTag.json: the trait 'GE_ET_Pests' has no row"},
    {"SO/BulletRuntime/Templates/Projectile/Enemy_Arrow_RuntimeTemplate", nullptr, nullptr,
     "Prefabs/Bullet/Enemy_Arrow.json: the bullet's looks are missing"},
    // Silent.
    {"Audio/AudioEventDatabase", "event:/Fight/IceGun", "event:/Fight/IcyGun",
     "'_SFX_Weapon_IceGun' has an event that no file in Audio/Events holds"},
    {"Audio/AudioEventDatabase", "_SFX_Weapon_AcidGun", "None", "'_SFX_Weapon_AcidGun' has no event"},
    // Without a picture, or with that of another.
    {"Prefabs/UI/NewGameQuestion", "UI/Panel\"", "UI/Panle\"",
     "Prefabs/UI/NewGameQuestion.json:19:44: There is no picture 'Sprites/UI/Panle'"},
    {"SO/Genes/P_Tracker", "\"P_Tracker\"", "\"P_Stalker\"", "'P_Stalker' has no picture"},
    {"SO/Enemys/EnemyTags/GE_ET_Fly", "TraitFly", "TraitFlea", "'GE_ET_Fly' has no picture"},
    {"SO/Towers/T_Revolver", "\"ID\"", "\"Sprite\": \"Sprites/Towers/T_Pistol\", \"ID\"",
     "T_Revolver.json: 'T_Pistol' has the same picture"},
    // Without a text.
    {"Localization/zh-Hans/Tower", "T_AK47_Name", "X", "no text 'T_AK47_Name' in Localization/zh-Hans"},
    {"Localization/en/Skill", "S_Dice_Desc", "X", "no text 'S_Dice_Desc' in Localization/en"},
    {"Localization/en/Enemy", "Wolf_Name", "X", "no text 'Wolf_Name' in Localization/en"},
    {"Prefabs/UI/NewGameQuestion", "NewGameTitle", "NewGameTitel",
     "NewGameQuestion.json:43:60: there is no text 'NewGameTitel' in Localization/en/MainMenu.json"},
    {"Localization/en/EnemyTag", "\"Giant_Desc", "\"X", "there is no text 'Giant_Desc' in en"},
    {"Localization/en/Mech", "\"T_VenomGun\"", "\"X\"", "there is no text 'T_VenomGun' in en/Mech.json"},
    {"Localization/en/UI_Teleport", "CustomDifficulty_New_Obstacle", "X",
     "there is no text 'CustomDifficulty_New_Obstacle'"},
    {"Localization/zh-Hans/UI_Teleport", "CustomDifficulty_New_Obstacle", "X",
     "there is no text 'CustomDifficulty_New_Obstacle'"},
    {"Localization/en/UI_Teleport", "Difficulty15Description", "Y",
     "there is no text 'Difficulty15Description'"},
    {"Localization/zh-Hans/UI_Teleport", "Difficulty15Description", "Y",
     "there is no text 'Difficulty15Description'"},
    // A placeholder without a value.
    {"Localization/en/Prop", "\"P_Spring_Desc\": \"", "\"P_Spring_Desc\": \"{8}",
     "'P_Spring_Desc' in en asks for 9"},
    {"Localization/zh-Hans/Skill", "\"S_Fan_Desc\": \"", "\"S_Fan_Desc\": \"{8}",
     "'S_Fan_Desc' in zh-Hans asks for 9"},
    {"Localization/en/EnemyTag", "\"Angry_Desc\": \"", "\"Angry_Desc\": \"{8}",
     "'Angry_Desc' in en asks for 9"},
    {"Localization/zh-Hans/Dialogue_NPC", "花费 {0}", "花费 {2}",
     "'UI_CampFunctionUnlockCostWithIcon' asks for other values in Localization/en/Dialogue_NPC.json"},
    // What players would read on a card, in a tooltip and in the handbook.
    {"SO/WeaponSkills/WS_HoloLens", ":number>秒留下", ">秒留下",
     "Localization/en/WeaponSkill.json:27:22: players read \"Every {0} seconds the princess leaves a lens"},
    {"Localization/en/SkillBond", "Value:0:number> seconds, and deal", "Value:7:number> seconds, and deal",
     "Localization/en/SkillBond.json:2:18: players read \"After a dash, thorns circle the princess for "
     "<Skill"},
    {"Localization/en/Obstacle", "Pays 1 coin", "Pays {0} coins", "players read \"Pays {0} coins whenever"},
    {"Localization/en/Skill", "Each Freeze item", "Each freeze item", "family of \"freeze item\""},
    {"Localization/en/Skill", "{0:wound|wounds} to their", "wound to their", "players read \"2 wound\""},
    {"Localization/en/Tower", "T_PhotonRifle_Desc\": \"Its laser pierces 4 enemies",
     "T_PhotonRifle_Desc\": \"Its laser pierces everything", "'T_PhotonRifle' pierces 4 enemies"},
    {"Localization/zh-Hans/Tower", "晨光。每次射击后停歇1秒", "晨光",
     "'T_LaserGun' rests 1 s after each shot"},
    {"Localization/en/Prop", "every {0} weight of the gun", "every {0} weight",
     "it doesn't tell whose weight counts"},
    {"SO/Skill/S_WarpPortal", "\"DebugOnly\": true,", "",
     "'S_WarpPortal' and 'WS_WarpPortal' can be offered under one name"},
    {"Localization/zh-Hans/DragonSkill", "时光倒流\"", "倒流时光\"",
     "players read '时光倒流', the record's displayName"},
    // A reference that the code reads.
    {"Prefabs/UI/Teleport/TeleportPanel", ", \"modeSelectedSprite\": \"Sprites/Setup/PlateChosen\"", "",
     "Prefabs/UI/Teleport/TeleportPanel.json:8:22: no template sets 'modeSelectedSprite' of TeleportPanel"},
    {"Prefabs/UI/NpcFunctionUnlock/NpcFunctionUnlock", "\"closeButton\": \"./Content/Close\", ", "",
     "NpcFunctionUnlock.json:5:35: no template sets 'closeButton' of CampNpcFunctionUnlockPanel"},
    // It would lie below everything.
    {"Prefabs/Skills/DogeFollower", "\"sortingLayer\": \"Unit\"", "\"sortingLayer\": \"Uint\"",
     "'sortingLayer': there is no sorting layer 'Uint'"},
    // A black shape like another's.
    {"SO/Enemys/EnemyTags/GE_ET_Giant", "TraitGiant", "TraitAngry",
     "GE_ET_Giant.json:2:32: while it is locked, 'GE_ET_Giant' looks like 'GE_ET_Angry' in the handbook"},
    // Names that are looked up only when they are needed.
    {"SO/Obstacles/O_Bush", "OnBushDestroy", "OnBusDestroy", "there is no particle effect 'OnBusDestroy'"},
    {"SO/SkinSelection/SkinSelectionCatalog", "SwordVictory", "SwordsVictory",
     "there is no achievement 'SwordsVictory'"},
    {"SO/Achievements/A_FirstVictory", "\"FirstVictory\"", "\"FirstVictori\"",
     "A_FirstVictory.json: there is no rule for 'FirstVictori'"},
    {"SO/SkillBonds/B_ThornRush", "SkillBond_ThornRush", "SkillBond_ThornRash",
     "B_ThornRush.json: there is no class of bonds 'SkillBond_ThornRash'"},
    {"SO/SkillBonds/B_FateChoice", "\"S_Dice\"", "\"S_Dyce\"", "there is no skill 'S_Dyce'"},
    {"SO/Weapons/Orb", "\"Orb\"", "\"Globe\"", "weapon_manager.cpp names no token for 'Globe'"},
    {"Prefabs/Weapons/WeaponForCamp/Gun", nullptr, nullptr,
     "Gun.json: there is no template Prefabs/Weapons/WeaponForCamp/Gun"},
    {"SO/WeaponSkills/WS_Projector", "WeaponSkill_Projector", "WeaponSkill_Projektor",
     "there is no class of weapon skills 'WeaponSkill_Projektor'"},
    {"SO/WeaponSkills/WS_Jack", "SledgeHammer", "Sledgehammer", "there is no weapon 'Sledgehammer'"},
    {"SO/Maps/Snow", "\"Snow\"", "\"Snwo\"", "Snow.json:3:12: there is no land 'Snwo'"},
    {"SO/Maps/Snow", "\"environmentPrefab\": \"Prefabs/Maps/Snow\",", "",
     "Snow.json:3:3: a land has a 'mapId', an 'environmentPrefab' and two 'gridSprites'"},
    {"Prefabs/UI/Teleport/TeleportPanel", "\"position\": [360, 0]", "\"position\": [120, 0]",
     "the card 'Desert' lies on 'Crystal'"},
    {"SO/Difficulty/Tiers/04_New_Obstacle", "O_WineBucket", "O_WineBarrel",
     "there is no obstacle 'O_WineBarrel'"},
    {"DataTable/JsonData/InRunEventData", "\"RequiredRescuedNpcIds\": \"Cook\"",
     "\"RequiredRescuedNpcIds\": \"Coook\"", "there is no person 'Coook'"},
    {"Prefabs/Tutorials/FirstFight", "\"Obstacle\"", "\"Obstackle\"",
     "there is no tutorial text 'Obstackle'"},
    // Numbers that can't be.
    {"SO/Towers/T_Pistol", "\"Hp\": ", "\"Hp\": -", "T_Pistol.json:5:3: 'Hp' is -20, and must be at least 1"},
    {"SO/Towers/T_ArcPrism", "\"BuyCost\": ", "\"BuyCost\": -", "T_ArcPrism.json: 'BuyCost' is -"},
    {"SO/Towers/T_VerdantArray", "\"BuyCost\": ", "\"BuyCost\": 9",
     "'BuyCost' is 922, but a purse holds 99 coins"},
    {"SO/Towers/T_AK47", "\"AttackSpeed\": ", "\"AttackSpeed\": -",
     "T_AK47.json: 'AttackSpeed' must be above 0"},
    {"SO/EnemySpawn/Waves/Wave_05", "\"Count\": ", "\"Count\": -", "Wave_05.json: '"},
    {"SO/Towers/T_ArcaneFissionBlaster", "\"LinkEffectTargetMask\": 15", "\"LinkEffectTargetMask\": 5",
     "T_ArcaneFissionBlaster.json: 'TagParams' say what charms beside it add"},
    // Out of reach, and recipes.
    {"SO/Genes/P_CrownofGuns", "\"CanSell\": true", "\"CanSell\": false",
     "no run can obtain 'P_CrownofGuns'"},
    {"SO/Genes/P_DominionCrown", "\"RankLevel\": 5", "\"RankLevel\": 6",
     "'P_DominionCrown' is on sale, but no round's shop draws its rarity"},
    {"SO/Towers/T_DoublePistol", "[\"T_Pistol\",", "[\"T_Gatling\",", "its recipe needs 'T_Gatling' itself"},
    {"SO/Towers/T_SniperRifle", "P_Scope", "P_AdvancedArmorPiercingBullet",
     "its recipe makes 'T_ReaperOfDeath' too"},
};

struct PlantedFaults : testing::Test {
    PlantedFaults() { std::filesystem::copy("content", copy, std::filesystem::copy_options::recursive); }
    ~PlantedFaults() override {
        SetContentFolders({"content", "build/assets"});
        // Or the tests that follow would play with the faulty records.
        ForgetLoadedAssets();
        std::filesystem::remove_all(copy);
    }
    FilePath copy = std::filesystem::temp_directory_path() / ("planted_faults_" + std::to_string(getpid()));
};

TEST_F(PlantedFaults, TheCheckerFindsEachInACopyOfTheGamesContent) {
    for (const PlantedFault& fault : kFaults) {
        const FilePath file = copy / (std::string(fault.file) + ".json");
        std::string text = ReadTextFile(file);
        std::filesystem::remove(file);
        if (!fault.find) continue;
        const std::size_t at = text.find(fault.find);
        ASSERT_NE(at, std::string::npos) << fault.file;
        WriteFile(file, text.replace(at, std::string_view(fault.find).size(), fault.put));
    }
    SetContentFolders({copy, "build/assets"});
    ForgetLoadedAssets();

    const LogCapture quiet;
    std::vector<std::string> told = CheckAllContent();
    // Most rows name the file alone, since lines move.
    for (const std::string& line : std::vector(told))
        told.push_back(std::regex_replace(line, std::regex("json:[0-9]+:[0-9]+: "), "json: "));
    for (const PlantedFault& fault : kFaults)
        EXPECT_THAT(told, testing::Contains(testing::HasSubstr(fault.told)));
}

TEST_F(PlantedFaults, WithoutLanguagesAllElseIsCheckedAndTold) {
    WriteFile(copy / "Localization/locales.json", R"([{"code": "en"} {"code": "zh-Hans"}])");
    WriteFile(copy / "SO/EnemySpawn/Level/Level_1.json",
              R"({"class": "EnemySpawnDataPerLevel", "Waves": []})");
    SetContentFolders({copy, "build/assets"});
    ForgetLoadedAssets();

    const LogCapture quiet;
    const std::vector<std::string> told = CheckAllContent();
    for (const char* fault : {"Localization/locales.json:1:17: Unexpected character '{' in JSON",
                              "Level_1.json:1:37: 'Waves' is empty: the level is won at once"})
        EXPECT_THAT(told, testing::Contains(testing::HasSubstr(fault)));
}

TEST_F(PlantedFaults, AFileThatCannotBeReadIsToldOnceAndEndsNothing) {
    WriteFile(copy / "SO/Towers/T_AK47.json", R"({"class": "TowerDataSO" "ID": "T_AK47"})");
    // The title contains it.
    WriteFile(copy / "Prefabs/UI/NewGameQuestion.json", R"({"components": {"Lost": {}}})");
    SetContentFolders({copy, "build/assets"});
    ForgetLoadedAssets();

    const LogCapture quiet;
    const std::vector<std::string> told = CheckAllContent();
    for (const char* fault : {"SO/Towers/T_AK47.json:1:25: Unexpected character '\"' in JSON", "'Lost'"})
        EXPECT_EQ(std::ranges::count_if(
                      told, [&](const std::string& line) { return line.find(fault) != line.npos; }),
                  1)
            << fault;
    EXPECT_THAT(told, testing::Not(testing::Contains(testing::HasSubstr("'T_AK47' has no record"))));
}

}  // namespace
}  // namespace game
