#include "catalog/black_board/game_black_board.h"
#include "diagnostics/build_transfer/build_code.h"
#include "diagnostics/build_transfer/build_transfer_service.h"
#include "economy/coin_manager.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/base/base64.h"
#include "engine/base/test_mode.h"
#include "engine/base/text.h"
#include "engine/registry/records.h"
#include "engine/storage/persistent_directory.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit_place_holder.h"
#include "mechanics/links/link_manager.h"
#include "player/weapon_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "save/save_manager.h"
#include "save/saved_units.h"
#include "skills/night_market_piggy_bank.h"
#include "skills/night_market_piggy_growth.h"
#include "skills/skill_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using namespace ::testing;
using Service = BuildTransferService;
using BuildData = Service::BuildData;
using build_transfer::EncodeCompressedCode;

// The JSON, or the refusal.
std::string Decoded(std::string_view code) {
    std::string json, error;
    return Service::TryDecodeBuildCodeToJson(code, json, error) ? json : error;
}

TEST(BuildCodes, SurviveWhatChatsDoToThem) {
    const std::string json = R"({"weaponID": "龙 ???>>>~~~", "currentRealCoin":7})";
    const std::string code = EncodeCompressedCode(json);
    const std::string urlSafe = ReplaceAll(ReplaceAll(ReplaceAll(code, "+", "-"), "/", "_"), "=", "");
    for (const std::string& pasted :
         {code, "\uFEFF " + code.substr(0, 9) + "\r\n\u200B=" + code.substr(9) + "\u3000", "C1:" + code,
          "看看这个: " + code, urlSafe, "\u200B\n" + json + " ", EncodeBase64(AsBytes(json))})
        EXPECT_EQ(Decoded(pasted), json) << pasted;
    EXPECT_EQ(Decoded(" \n"), "Build码为空");
    EXPECT_EQ(Decoded("C1:AAAAA"), "Build码长度不合法，无法还原为Base64");
    EXPECT_EQ(Decoded("C1:AA龙A"), "Build码包含非法字符: '龙'");
    EXPECT_EQ(Decoded(code.substr(0, 23)), "The compressed data is damaged.");
}

TEST(BuildCodes, AreReadWithoutTheirBadElements) {
    const LogCapture log;
    std::optional<BuildData> build;
    std::string error;
    ASSERT_TRUE(Service::TryParseBuildDataJson(
        R"({"later":1,"towers":[{"id":"a","rotateTimes":"1"},{"id":"b"}]})", build, error));
    ASSERT_EQ(build->towers.size(), 1u);
    EXPECT_EQ(build->towers[0].id, "b");
    EXPECT_EQ(log.Count(LogType::Warning), 1);
    for (const char* bad :
         {"null", "[]", R"({"unopenedChunks":[3]})", R"({"currentRealCoin":null})", "{} {}"})
        EXPECT_FALSE(Service::TryParseBuildDataJson(bad, build, error) || build || error.empty()) << bad;
}

class BuildTransfer : public PlayFixture {
protected:
    // Every tile is taken: by an obstacle, and by towers and genes of all shapes and turns from across the
    // catalogue. Some are hurt or coated; there are skills, and units in the storage box.
    void FillBoard() {
        StartOnOpenBoard(*this);
        PutObstacle(*this, GameBlackBoard::ObstaclesSO.begin()->first, {0, 0});
        GrantSkill(*this, "S_OffshoreVault");
        GrantSkill(*this, "S_Dice");
        std::vector<std::string> ids;
        for (const auto& [id, record] : GameBlackBoard::TowersSO)
            if (id != "T_1000" && id != "T_MiniDragon" && id != "T_Princess" && record->TowerTemplate)
                ids.push_back(id);
        for (const auto& [id, record] : GameBlackBoard::GenesSO)
            if (id.find("Coating") == std::string::npos) ids.push_back(id);
        Random random(7);
        for (int y = 0; y < Board().mapSize.y; ++y)
            for (int x = 0; x < Board().mapSize.x; ++x)
                for (int tries = 0; tries < 200 && !UnitOnCell({x, y}); ++tries) {
                    const std::string& id =
                        ids[static_cast<std::size_t>(random.Range(0, static_cast<int>(ids.size())))];
                    if (const int turns = tries % 4; Fits(id, {x, y}, turns))
                        PutUnit(*this, id, {x, y}, turns);
                }
        TowerBase& coated = *World().FindAll<TowerBase>().back();
        SaveManager::RestoreCoating(&coated, coated.TryGet<GridUnit>(), "P_RegenCoating");
        coated.SetReward(17);
        Hurt(DragonUnit().Get<TowerBase>(), 3);
        DropIntoTray(*this, "P_GoldRing");
        DropIntoTray(*this, "T_Pistol").MarkAsWarpPortalDestroyed(4, 9);
        CoinManager::Instance()->SetCoin(73);
        Run(0.5);
    }

    static bool Fits(const std::string& id, Vector2Int cell, int turns) {
        std::set<std::pair<int, int>> cells;
        SaveManager::ValidatePlacementInput(id, cell, turns, cells);
        return std::ranges::all_of(cells, [](auto at) {
            return Board().GetTileByGridPos({at.first, at.second}) && !UnitOnCell({at.first, at.second});
        });
    }

    void SetUpSmallBoard() {
        StartOnOpenBoard(*this);
        PutUnit(*this, "T_Pistol", {1, 1});
        PutUnit(*this, "T_Pistol", {1, 4}, 1);
        PutUnit(*this, "P_GoldRing", {4, 1});
        DropIntoTray(*this, "P_GoldRing");
        GrantSkill(*this, "S_Dice");
    }

    // What a player can see, asked of the scene and not of the export.
    static std::string Describe() {
        std::vector<std::string> lines{DescribeBoardFaults(),
                                       Format("coins {0}", CoinManager::Instance()->Coin())};
        for (int y = 0; y < Board().mapSize.y; ++y)
            for (int x = 0; x < Board().mapSize.x; ++x) {
                const GridUnit* unit = UnitOnCell({x, y});
                if (!unit) continue;
                std::string& line =
                    lines.emplace_back(Format("{0},{1} {2}", x, y, EnumName(unit->UnitType())));
                const auto* item = unit->TryGet<FieldItem>();
                if (!item) continue;
                line += Format(" {0} turned {1}, {2}/{3}, attack {4}, speed {5}, worth {6} {7}",
                               item->ContentId(), unit->GetRotationTimes(), item->Hp(), item->MaxHp(),
                               item->ReadPropertyValue(EUnitProperty::Atk),
                               item->ReadPropertyValue(EUnitProperty::AttackSpeed), item->Reward(),
                               item->UnitState()->GetAttachmentContentId(UnitAttachmentSlot::Coating));
            }
        for (const StorageBoxItem* item : StorageBoxController::Instance()->Items())
            lines.push_back(Format("stored {0} {1} {2}", item->ID(), item->FixedAssetCoinValue,
                                   item->WarpPortalRepairCost()));
        for (const auto& [id, level] : SkillManager::Instance()->GetSkillIdAndLevel())
            lines.push_back(Format("{0} {1}", id, level));
        return Join(lines, "\n");
    }

    // Why it was refused; empty when it went in.
    static std::string Import(const std::string& code, bool withSkills = true) {
        const LogCapture log;
        std::string error;
        const bool isDone = Service::ImportBuildFromCode(code, withSkills, &error);
        EXPECT_EQ(isDone, error.empty());
        for (const LogEntry& entry : log.Entries())
            if (entry.type == LogType::Error || entry.type == LogType::Exception) {
                EXPECT_FALSE(isDone) << entry.message;
            }
        return error;
    }
    static std::string Import(const BuildData& build, bool withSkills = true) {
        return Import(EncodeCompressedCode(RecordToJson(build)), withSkills);
    }

    void WaitForReload() {
        ASSERT_TRUE(RunUntil([] { return !SaveManager::Instance()->IsGameplayRestoreBlocked(); }));
        WaitForShop(*this);
    }
};

TEST_F(BuildTransfer, AFullBoardGoesOutAndComesBackInAnotherRun) {
    FillBoard();
    const auto board = Describe();
    ASSERT_GE(std::ranges::count(board, '\n'), Board().mapSize.x * Board().mapSize.y);
    const std::string code = Service::ExportCurrentBuildToCode();
    const BuildData exported = Service::ExportCurrentBuild();
    SavePicture("build_exported");
    Quit();

    const TemporaryDataFolder otherMachine;
    StartAtFirstShop(*this, {.seed = 2});
    ASSERT_EQ(Import(code), "");
    Run(1.5);
    EXPECT_EQ(Describe(), board);
    SavePicture("build_imported");
    const BuildData again = Service::ExportCurrentBuild();
    EXPECT_EQ(again.currentVirtualCoin, exported.currentVirtualCoin);
    EXPECT_EQ(again.towers[0].persistentSnapshot->UnitId, exported.towers[0].persistentSnapshot->UnitId);

    // Onto itself, twice in one frame, where every identity is taken.
    ASSERT_EQ(Import(code), "");
    EXPECT_NE(Service::ExportCurrentBuild().towers[0].persistentSnapshot->UnitId,
              exported.towers[0].persistentSnapshot->UnitId);
    ASSERT_EQ(Import(Service::ExportCurrentBuildToCode()), "");
    Run(0.5);
    EXPECT_EQ(Describe(), board);

    // Continuing in the same shop pays and grows nothing a second time.
    ASSERT_TRUE(SaveManager::Instance()->SaveLevel() && SaveManager::Instance()->LoadLevel());
    WaitForReload();
    Run(3);
    EXPECT_EQ(Describe(), board);
}

TEST_F(BuildTransfer, TheImportedDragonAndTowersTakePartInTheRun) {
    StartAtFirstShop(*this);
    const auto locked = Describe();
    const std::string beginning = Service::ExportCurrentBuildToCode();
    Quit();
    const TemporaryDataFolder otherMachine;
    SetUpSmallBoard();
    const std::string code = Service::ExportCurrentBuildToCode();
    BeginDrag(AimAtCell({4, 1}));
    DragTo(AimAtCell({5, 2}));
    ASSERT_TRUE(GridUnitPlaceHolder::Instance()->IsHoldingUnit());
    ASSERT_EQ(Import(beginning), "");
    Drop();
    Run(1.5);
    EXPECT_EQ(Describe(), locked);

    ASSERT_EQ(Import(code), "");
    StartQuietFight(*this);
    EXPECT_EQ(Import(code), "构筑只能在商店阶段的已提交状态导入。");
    const EnemyBase& dummy = PutDummy(*this, UnitOnCell({1, 1})->GetPosition() + Vector2{-1.5f, 0});
    EXPECT_TRUE(RunUntil([&] { return dummy.Hp() < 1'000'000; }));
    Hurt(DragonUnit().Get<TowerBase>(), 1'000'000);
    WaitForState(*this, LevelState::Settlement);
}

TEST_F(BuildTransfer, ABadBuildIsRefusedWithItsReasonAndChangesNothing) {
    SetUpSmallBoard();
    const std::string before = Service::ExportCurrentBuildToJson();
    const BuildData good = Service::ExportCurrentBuild();
    using Spoil = void (*)(BuildData&);
    const std::pair<const char*, Spoil> cases[] = {
        {"新格式 BD 的属性来源版本不受支持。", [](BuildData& b) { b.attributeSourceFormatVersion = 15; }},
        {"不支持的 BD 结构版本", [](BuildData& b) { b.buildFormatVersion = 2; }},
        {"不支持的属性来源格式",
         [](BuildData& b) { b.buildFormatVersion = 0, b.attributeSourceFormatVersion = 17; }},
        {"缺少完整基地状态", [](BuildData& b) { b.basement->skinId.clear(); }},
        {"不相容", [](BuildData& b) { b.basement->skinId = "Dragon_Mini"; }},
        {"构筑基地的上下文或旋转无效。", [](BuildData& b) { b.basement->rotateTimes = -1; }},
        {"不能混入普通塔集合",
         [](BuildData& b) { b.towers[0].persistentSnapshot->DefinitionId = b.towers[0].id = "T_1000"; }},
        {"单位内容种类不匹配：P_GoldRing。",
         [](BuildData& b) { b.towers[0].persistentSnapshot->DefinitionId = b.towers[0].id = "P_GoldRing"; }},
        {"构筑塔的上下文或旋转无效。",
         [](BuildData& b) { b.towers[0].persistentSnapshot->Context = UnitContext::Stored; }},
        {"构筑因子的上下文或旋转无效。", [](BuildData& b) { b.genes[0].rotateTimes = 4; }},
        {"构筑仓库旋转无效。", [](BuildData& b) { b.storageItems[0].rotateTimes = 4; }},
        {"占地重叠", [](BuildData& b) { b.genes[0].gridPos = b.basement->gridPos; }},
        {"构筑占地越界：(-1, 0)。",
         [](BuildData& b) {
             b.genes[0].gridPos = {-1, 0};
         }},
        {"overflow", [](BuildData& b) { b.genes[0].gridPos.x = 2147483647; }},
        {"旧 BD 未记录基地",
         [](BuildData& b) { b.buildFormatVersion = 0, b.genes[0].gridPos = b.basement->gridPos; }},
        {"实体 ID", [](BuildData& b) { b.towers[0].entityID = 2147483647; }},
        {"实体 ID", [](BuildData& b) { b.storageItems[0].genePersistence.entityID = b.towers[1].entityID; }},
        {"地块或障碍物",
         [](BuildData& b) {
             b.unopenedChunks = {{1e30f, 0}};
         }},
    };
    for (const auto& [reason, spoil] : cases) {
        BuildData build = good;
        spoil(build);
        EXPECT_THAT(Import(build), HasSubstr(reason));
    }
    JsonValue json = ParseJson(before);
    json.Set("genes", nullptr);
    std::string manyFaults = R"({"towers":[0)";
    for (int i = 0; i < 100'000; ++i) manyFaults += ",0";
    const std::pair<const char*, std::string> texts[] = {
        {"构筑缺少单位集合。", WriteJson(json)},
        {"构筑缺少基地快照。", R"({"buildFormatVersion":1,"attributeSourceFormatVersion":16})"},
        {"too large", std::string(64 << 20, ' ')},
        {"构筑数据过大。", manyFaults + "]}"},
        {"line 1", std::string(1'000'000, '[')},
    };
    for (const auto& [reason, text] : texts)
        EXPECT_THAT(Import(EncodeCompressedCode(text)), HasSubstr(reason));
    EXPECT_EQ(Service::ExportCurrentBuildToJson(), before);
}

TEST_F(BuildTransfer, NoMutationOfACodeHarmsTheRun) {
    SetUpSmallBoard();
    const std::string json = Service::ExportCurrentBuildToJson(), code = EncodeCompressedCode(json);
    constexpr std::string_view kSpice[] = {"-",  "9",  "0",  "null",   "2147483647", "1e38",
                                           "[]", "{}", "\"", "T_1000", "C1:"};
    int refused = 0;
    for (RandomTest test(LongTests() ? 20'000 : 300, 1, 60); test.Next();) {
        const std::string text = Damage(test.Run() % 4 == 0 ? code : json, kSpice, test.Source());
        const std::string before = Service::ExportCurrentBuildToJson();
        if (Import(text).empty()) {
            Step();
            ASSERT_EQ(DescribeBoardFaults(), "") << text;
            ASSERT_TRUE(SaveManager::Instance()->SaveLevel()) << text;
        } else {
            ++refused;
            ASSERT_EQ(Service::ExportCurrentBuildToJson(), before) << text;
        }
    }
    EXPECT_GT(refused, 0);
}

TEST_F(BuildTransfer, AnObstacleThatGivesWayToTheBuildLeavesItsNeighboursNothing) {
    SetUpSmallBoard();
    const std::string code = Service::ExportCurrentBuildToCode();
    PutObstacle(*this, "O_UniversalClay", {2, 1});
    const auto isWild = [] { return UnitOnCell({1, 1})->Get<TowerBase>().HasTag(EItemTag::Nature); };
    LinkManager::UpdateBoardLinks();
    ASSERT_TRUE(isWild());
    ASSERT_EQ(Import(code), "");
    EXPECT_FALSE(isWild());
}

TEST_F(BuildTransfer, AFailureHalfWayBringsTheRunBack) {
    SetUpSmallBoard();
    const auto board = Describe();
    BuildData build = Service::ExportCurrentBuild();
    // The first tower is set down, and the second finds an obstacle on its cell.
    build.currentRealCoin = 999;
    build.obstacles.push_back(
        {.id = GameBlackBoard::ObstaclesSO.begin()->first,
         .position =
             Board().GetTileByGridPos(CellsHeldBy(*UnitOnCell({1, 4})).front())->Transform().Position().XY(),
         .hp = 1});
    EXPECT_EQ(Import(build), "构筑导入失败，正在恢复导入前的完整检查点。");
    EXPECT_THROW(Service::ExportCurrentBuild(), Error);
    WaitForReload();
    EXPECT_EQ(Describe(), board);
    StartFight(*this);
}

TEST_F(BuildTransfer, HerWeaponIsTheBuildsUntilACheckpointBringsItsOwn) {
    SetUpSmallBoard();
    SaveManager& saves = *SaveManager::Instance();
    saves.ProgressInputs().SetUnlockedWeapons({"Gun", "SwordAndShield", "Bow"});
    ASSERT_TRUE(saves.SaveLevel());
    const RunCheckpointData checkpoint = *saves.CurrentRun();
    const auto expectWeapon = [](std::string_view id, std::string_view other) {
        const SceneObject& princess = PlayerController::MainPlayer()->Object();
        EXPECT_EQ(WeaponManager::Instance()->CurrentWeaponID(), id);
        EXPECT_TRUE(princess.FindPath(id) && !princess.FindPath(other));
    };
    const WeaponSkillDataSO* gunSkill = WeaponManager::Instance()->BoundWeaponSkillData();
    BuildData build = Service::ExportCurrentBuild(), broken = build;
    build.weaponID = broken.weaponID = "Bow";
    broken.obstacles.push_back(
        {.id = GameBlackBoard::ObstaclesSO.begin()->first,
         .position =
             Board().GetTileByGridPos(CellsHeldBy(*UnitOnCell({1, 4})).front())->Transform().Position().XY(),
         .hp = 1});
    EXPECT_NE(Import(broken), "");
    WaitForReload();
    expectWeapon("Gun", "Bow");

    ASSERT_EQ(Import(build), "");
    Step(2);
    expectWeapon("Bow", "Gun");
    EXPECT_NE(WeaponManager::Instance()->BoundWeaponSkillData(), gunSkill);
    StartFight(*this);
    expectWeapon("Bow", "Gun");
    WinFight(*this);

    saves.RestoreCheckpointHistory(checkpoint);
    ASSERT_TRUE(saves.LoadLevel());
    WaitForReload();
    expectWeapon("Gun", "Bow");
}

TEST_F(BuildTransfer, AnImportedPiggyBankTakesNoReloadForARound) {
    SetUpSmallBoard();
    GeneBase& bank = PutGene(*this, std::string(NightMarketPiggyBankFactory::PiggyBankGeneId), {4, 4});
    NightMarketPiggyGrowth::EnsureFor(&bank)->Configure(4, 1, 2, 0, 7);
    ASSERT_EQ(Import(Service::ExportCurrentBuildToCode()), "");
    for (int reload = 0; reload < 2; ++reload) {
        ASSERT_TRUE(SaveManager::Instance()->SaveLevel() && SaveManager::Instance()->LoadLevel());
        WaitForReload();
        EXPECT_EQ(UnitOnCell({4, 4})->Get<GeneBase>().Reward(), 4);
    }
}

TEST_F(BuildTransfer, WhatCanBeMendedIsAndOldBuildsKeepTheDragon) {
    SetUpSmallBoard();
    BuildData build = Service::ExportCurrentBuild();
    build.skills = {{"S_Dice", 0}, {"S_OffshoreVault", 999}, {"S_OffshoreVault", 1}, {"S_Gone", 1}};
    build.skillRuntimeStates.emplace();
    build.weaponID = "../Gone";
    build.currentRealCoin = -5;
    build.towers[1].persistentSnapshot = build.towers[0].persistentSnapshot;
    build.genes[0].id = "P_Gone";
    build.towers[0].entityID = 5000;
    ASSERT_EQ(Import(build, false), "");
    EXPECT_TRUE(SkillManager::Instance()->HasSkillById("S_Dice"));
    ASSERT_EQ(Import(build), "");
    const BuildData mended = Service::ExportCurrentBuild();
    EXPECT_THAT(mended.skills,
                ElementsAre(StringIntPair{"S_OffshoreVault", SkillRecord("S_OffshoreVault").MaxStack}));
    EXPECT_EQ(std::tuple(mended.weaponID, mended.currentRealCoin, mended.towers.size(), mended.genes.size()),
              std::tuple("Gun", 0, 1u, 0u));
    EXPECT_GT(PutTower(*this, "T_Pistol", {1, 4}).Persistence()->EntityID(), 5000);

    const engine::Ref<GridUnit> dragon = DragonUnit();
    ASSERT_EQ(
        Import(R"({"towers":[{"id":"T_Pistol","gridPos":{"x":2,"y":1}}],"storageItems":[{"id":"P_GoldRing"}],
                         "skills":[{"key":"S_LaserToken","value":1}]})"),
        "");
    Step();
    EXPECT_EQ(dragon.Get(), &DragonUnit());
    const BuildData old = Service::ExportCurrentBuild();
    EXPECT_EQ(std::tuple(old.towers.size(), old.towers.at(0).gridPos.x, old.storageItems.size()),
              std::tuple(1u, 2, 1u));
    EXPECT_THAT(old.ownedTokenTags, Contains(EItemTag::Laser));
}

// Each start of the game counts its items from 1, so an old build may have the numbers of what is on offer.
TEST_F(BuildTransfer, ARunIsStillSavedOnceAnOfferIsBoughtBesideTheBuild) {
    SetUpSmallBoard();
    CoinManager::Instance()->SetCoin(99);
    ShopItem& offer = *ShopSlotAt(0).ShopItem();
    BuildData build = Service::ExportCurrentBuild();
    build.towers[0].entityID = offer.Persistence()->EntityID();
    ASSERT_EQ(Import(build), "");
    ASSERT_TRUE(StorageBoxController::Instance()->Store(&offer.Get<GridUnit>()));
    Run(0.5);
    ASSERT_TRUE(SaveManager::Instance()->SaveLevel() && SaveManager::Instance()->SaveAutoSave());
    EXPECT_EQ(SaveManager::Instance()->TryReadRunCheckpoint()->StorageItems()->size(), 2u);
}

TEST_F(BuildTransfer, ASavedRunGivesTheSameBuild) {
    SetUpSmallBoard();
    ASSERT_TRUE(SaveManager::Instance()->SaveLevel() && SaveManager::Instance()->SaveAutoSave());
    const FilePath path = SaveFilePolicy::GetPath("autosave");
    std::optional<BuildData> saved;
    std::string error;
    ASSERT_TRUE(Service::TryLoadBuildDataFromSaveFile(path, saved, error)) << error;
    BuildData live = Service::ExportCurrentBuild();
    live.currentVirtualCoin = live.currentEffectiveCoin = 0;
    std::ranges::sort(*saved->skillRuntimeStates, OrdinalLess(), &StringIntPair::key);
    EXPECT_EQ(RecordToJson(*saved, 1), RecordToJson(live, 1));

    JsonValue file = ParseJson(ReadTextFile(path));
    file.Find("header")->Set("releaseVersion", 999'999);
    WriteFile(path, WriteJson(file));
    const std::pair<FilePath, std::string> refusals[] = {
        {path, "此存档的发行版本、特殊标记或结构不允许转换构筑。"},
        {" ", "存档路径为空"},
        {"none", "存档文件不存在: none"}};
    for (const auto& [name, reason] : refusals) {
        EXPECT_FALSE(Service::TryLoadBuildDataFromSaveFile(name, saved, error) || saved);
        EXPECT_EQ(error, reason);
    }
}

TEST_F(BuildTransfer, TheTowerInHerHandsTravelsInTheStorageBox) {
    StartOnOpenBoard(*this);
    GameBlackBoard::Instance()->SetGameMode(EGameMode::Survivor);
    SurvivorWeaponSlot* hands = SurvivorWeaponSlot::Ensure(World().FindFirst<PlayerController>());
    ASSERT_TRUE(hands && hands->TryEquip(&PutUnit(*this, "T_Pistol", {1, 1})));
    ASSERT_EQ(Import(Service::ExportCurrentBuildToCode()), "");
    Run(0.5);
    EXPECT_EQ(hands->HeldTower(), nullptr);
    EXPECT_THAT(Describe(), HasSubstr("stored T_Pistol"));
    EXPECT_TRUE(SaveManager::Instance()->SaveLevel());
}

}  // namespace
}  // namespace game
