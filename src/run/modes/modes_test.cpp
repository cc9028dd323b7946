#include "catalog/black_board/game_black_board.h"
#include "core/language/content_variant_localization.h"
#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_grid_unit.h"
#include "economy/shop_item.h"
#include "economy/shop_item_pool.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "engine/base/scope_exit.h"
#include "engine/input/input.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/rect_transform.h"
#include "engine/storage/preferences.h"
#include "engine/ui/canvas/points.h"
#include "field/entities/gene_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/obstacles/obstacle_ids.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "meta/meta_progress_runtime.h"
#include "player/weapon_base.h"
#include "run/hud/enemy_spawn_point_tips.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/modes/game_mode_manager.h"
#include "run/modes/game_mode_unlock_progress.h"
#include "run/modes/survivor_held_weapon_view.h"
#include "run/modes/survivor_mode_tutorial.h"
#include "run/modes/survivor_weapon_slot.h"
#include "save/save_manager.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/companions/compound_eye_temporary_view.h"
#include "skills/dragon/dragon_skill_runtime.h"
#include "skills/loot/skill_spawn_kit.h"
#include "skills/mechanical_seed_runtime.h"
#include "skills/skill_manager.h"
#include "skills/skill_ui_manager.h"
#include "testing/finger.h"
#include "testing/machine_player.h"
#include "testing/play_camp.h"
#include "testing/play_difficulty.h"
#include "testing/play_mechanisms.h"
#include "testing/play_next_run.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_texts.h"
#include "testing/play_units.h"
#include "tutorials/steps/tutorial_manager.h"
#include "tutorials/steps/tutorial_views.h"
#include "ui/hud/item_status_bar_view.h"
#include "ui/recipe_help/quick_combine_preview.h"
#include "ui/recipe_help/recipe_rows.h"
#include "ui/settlement/settlement_item_hint.h"
#include "ui/settlement/settlement_panel.h"
#include "ui/tooltips/tooltip_displayer.h"
#include "ui/tooltips/tooltip_manager.h"

#include <gmock/gmock.h>

namespace game {
namespace {

class Modes : public MechanismFixture {
protected:
    void SetUp() override {}
    void StartRun(EGameMode mode, const std::vector<std::string>& picks = {},
                  const std::string& weapon = "Gun") {
        StartInCamp(*this, {}, [&] {
            UnlockForChoice({.weapon = weapon}, false);
            // Nothing else can be picked.
            MainProgressData bought;
            bought.Inputs.SetUnlockedItems(picks);
            SaveManager::Instance()->SaveMainProgressFrom(bought, {MainProgressField::UnlockedItems});
        });
        GameBlackBoard::Instance()->SetGameMode(mode);
        GameBlackBoard::Instance()->SetPureModeSelectedItemIds(picks);
        ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
        WaitForShop(*this);
    }
    void QuitAndContinue() {
        StartAtTitle(*this, {.seed = 99});
        ContinueFromTitle(*this);
        WaitForShop(*this);
    }
    // Beginning with what is on the counter now.
    std::set<std::string> OffersOfManyShops() {
        std::set<std::string> ids;
        for (int shops = 0; shops < 40; ++shops) {
            for (const Ref<ShopSlot>& slot : Find<ShopController>().Slots())
                if (slot->ShopItem()) ids.insert(slot->ShopItem()->ID());
            Find<ShopController>().RefreshAllShopItems();
            Step(2);
        }
        return ids;
    }
    static PlayerController& Princess() { return *PlayerController::MainPlayer(); }
    static SurvivorWeaponSlot& Slot() { return *Ref(SurvivorWeaponSlot::Current()); }
    static std::string HeldId() { return Slot().HeldTower() ? Slot().HeldTower()->ContentId() : ""; }
    std::size_t StoredCount() const { return Find<StorageBoxController>().Items().size(); }
    void HandOver(const std::string& id) {
        Find<CoinManager>().SetCoin(50);
        BuyOnto(*this, id, Slot().HintPosition().XY());
        Run(0.5);
    }
};

class EachMode : public Modes, public ::testing::WithParamInterface<EGameMode> {
protected:
    void StartOnOpenBoardOf(EGameMode mode) {
        StartRun(mode, {"T_Pistol", "T_AK47", "T_ShotGun", "P_Spring", "P_Scope", "T_Revolver"});
        Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
        Find<UnlockChunkManager>().OpenAllChunks();
        Run(0.5);
    }
};

// A green tile must take what it shows, also the one on which she stands.
TEST_P(EachMode, EveryFreeTileTakesACharmByMouseAndByFinger) {
    StartOnOpenBoardOf(GetParam());
    GridUnit& charm = PutUnit(*this, "P_Spring", {0, 0});
    for (const bool isByFinger : {false, true}) {
        PlayByFinger(isByFinger);
        std::string refused;
        for (int index = 0; index < Board().mapSize.x * Board().mapSize.y; ++index) {
            const Vector2Int cell = Board().IndexToGridPos(index);
            if (UnitOnCell(cell)) continue;
            Drag(AimAtCell(CellsHeldBy(charm).front()), AimAtCell(cell));
            Run(0.35);
            if (UnitOnCell(cell) != &charm) refused += Format("{0}, {1}; ", cell.x, cell.y);
        }
        EXPECT_EQ(refused, "") << (isByFinger ? "by finger" : "by mouse");
    }
    PlayByFinger(false);
}

INSTANTIATE_TEST_SUITE_P(Modes, EachMode,
                         ::testing::Values(EGameMode::Standard, EGameMode::NoConnector, EGameMode::Pure,
                                           EGameMode::Survivor));

TEST_F(Modes, WithoutConnectorsNothingThatIsMadeOfThemIsOffered) {
    const auto offersConnectors = [&] {
        Find<ShopItemPool>().SetTokenSystemEnabled(false);
        return Find<ShopItemPool>().GetAllSellableIDs().Contains("P_Connector1");
    };
    const auto offersTheirSkill = [&] {
        return Find<SkillManager>().PassesRuntimeSkillFilters(SkillRecord("S_TwinStars"));
    };
    StartRun(EGameMode::NoConnector);
    const auto excluded = NoConnectorModeRules::BuildExcludedItemIds();
    EXPECT_TRUE(excluded.Contains("P_LaserCoating"));
    for (const auto& [id, gene] : GameBlackBoard::GenesSO)
        for (const std::string& ingredient : gene->CombFormula)
            EXPECT_TRUE(!excluded.Contains(ingredient) || excluded.Contains(id)) << id;
    for (const bool isContinued : {false, true}) {
        SCOPED_TRACE(isContinued);
        if (isContinued) QuitAndContinue();
        EXPECT_FALSE(offersConnectors());
        EXPECT_FALSE(offersTheirSkill());
        for (const std::string& id : OffersOfManyShops()) EXPECT_FALSE(excluded.Contains(id)) << id;
    }
    Find<GameModeManager>().SetMode(EGameMode::Standard);
    EXPECT_TRUE(offersConnectors());
    EXPECT_TRUE(offersTheirSkill());
}

TEST_F(Modes, APureShopOffersThePicksAndNothingElse) {
    const std::vector<std::string> picks{"T_Pistol", "T_AK47",  "T_ShotGun",
                                         "P_Spring", "P_Scope", "T_Revolver"};
    StartRun(EGameMode::Pure, picks);
    EXPECT_THAT(OffersOfManyShops(), ::testing::UnorderedElementsAreArray(picks));
    QuitAndContinue();
    EXPECT_THAT(OffersOfManyShops(), ::testing::UnorderedElementsAreArray(picks));
}

// Each mode's list of recipes holds only what a player can get there.
TEST_F(Modes, RecipesNeedNothingThatTheModeNeverSells) {
    const auto forEachRow =
        [](FunctionRef<void(const std::string&, const HoverCombineRecipeViewData&)> check) {
            for (const auto& [id, tower] : GameBlackBoard::TowersSO)
                for (const auto& row : BuildRecipeRows(id)) check(id, row);
            for (const auto& [id, gene] : GameBlackBoard::GenesSO)
                for (const auto& row : BuildRecipeRows(id)) check(id, row);
        };
    StartRun(EGameMode::NoConnector);
    const auto excluded = NoConnectorModeRules::BuildExcludedItemIds();
    int rows = 0;
    forEachRow([&](const std::string& id, const HoverCombineRecipeViewData& row) {
        ++rows;
        if (excluded.Contains(id)) return;
        for (const std::string& part : {row.LeftSourceId, row.RightSourceId})
            EXPECT_FALSE(excluded.Contains(part)) << id << " with " << part;
    });
    EXPECT_GT(rows, 100);

    SaveManager::Instance()->DeleteAutoSave();
    // Two pistols make the pair, and that with the bloody one a storm.
    StartRun(EGameMode::Pure,
             {"T_Pistol", "T_BloodPistol", "T_ShotGun", "P_Spring", "P_Scope", "T_Revolver"});
    for (const auto& [id, made] :
         {std::pair("T_Pistol", "T_DoublePistol"), {"T_DoublePistol", "T_CrimsonStorm"}}) {
        std::set<std::string> results;
        for (const auto& row : BuildRecipeRows(id)) {
            EXPECT_TRUE(row.IsFullyAvailable) << row.TargetId;
            if (row.TargetId != id) results.insert(row.TargetId);
        }
        EXPECT_THAT(results, ::testing::ElementsAre(made));
    }
}

TEST_F(Modes, AChestOfAPureRunHoldsNoCardForWhatItNeverSells) {
    const auto offered = [] {
        std::set<std::string> ids;
        for (const char* id : {"S_BulletproofChip", "S_DamagedSensor", "S_GoldenArmor", "S_PureWater",
                               "S_StarDust", "S_UnbreakableMirror", "S_Amber", "S_HedgehogSkin", "S_Kunai",
                               "S_PressedBrick", "S_RustyKnife", "S_SeaUrchin"})
            if (SkillSpawnKit::PassesRuntimeSkillFilters(&SkillRecord(id))) ids.insert(id);
        return ids;
    };
    StartRun(EGameMode::Standard);
    const std::set<std::string> all = offered();
    EXPECT_EQ(all.size(), 12);
    SaveManager::Instance()->DeleteAutoSave();
    StartRun(EGameMode::Pure, {"T_Pistol", "T_AK47", "T_ShotGun", "P_CoinAmulet", "P_Scope", "T_Revolver"});
    EXPECT_THAT(offered(), ::testing::ElementsAre("S_GoldenArmor"));
    QuitAndContinue();
    EXPECT_THAT(offered(), ::testing::ElementsAre("S_GoldenArmor"));
    // A bottle and a weight make tempered glass.
    SaveManager::Instance()->DeleteAutoSave();
    StartRun(EGameMode::Pure, {"P_GlassBottle", "P_Weight", "P_ElectronicScale", "P_CoinAmulet",
                               "P_DiamondCoating", "P_BlackHoleDriver", "P_GlassCoating", "T_BloodWall"});
    EXPECT_EQ(offered(), all);
}

// A pick brings its family's token, though it may be the only one of its kind.
TEST_F(Modes, AChestOfAPureRunHoldsNoCardForAKindOfItemThatWasNotPicked) {
    struct Row {
        const char* pick;
        std::vector<std::string> idle, useful;
    };
    const Row rows[] = {
        {"P_Rangefinder", {"S_CommandWhistle", "S_Nest", "S_SwarmNetwork", "S_PuppetStrings"}, {}},
        {"P_ShadowMaker", {"S_CommandWhistle", "S_Nest"}, {"S_PuppetStrings", "S_DoubleYolk"}},
        {"T_StdSentry", {"S_CommandWhistle"}, {"S_Nest", "S_SwarmNetwork"}},
        {"P_FocusLens", {"S_Skillet", "S_LaserScalpel", "S_VenetianBlinds"}, {"S_CompoundEye"}},
        {"T_LaserGun",
         {"S_VenetianBlinds", "S_LaserScalpel", "S_RemoteControl"},
         {"S_Skillet", "S_Magnifier"}},
        {"T_DiscoBall", {}, {"S_RemoteControl"}},
        {"T_SentryOverlord", {"S_Skillet", "S_Magnifier", "S_LaserScalpel"}, {}},
        {"P_WateringCan", {"S_CoiledRoots"}, {}},
        {"P_PoisonPowder", {"S_Catalyst"}, {"S_BioSample"}},
        {"P_ManaCoil", {"S_SorceryFragments"}, {"S_MoonTray"}},
        {"T_MagPolestar", {}, {"S_SorceryFragments"}},
        {"T_PoisonGun", {"S_SpongePad", "S_CobraEye"}, {"S_BioSample", "S_AcidSprayer", "S_Catalyst"}},
        {"T_LavaGun", {"S_Firework", "S_RocketModel"}, {"S_ScorcheArmor"}},
        {"T_MutationBlaster", {}, {"S_Firework", "S_ShepherdsWhip", "S_FullmoonFlask"}},
        {"P_ManaOrb", {"S_ShepherdsWhip", "S_FullmoonFlask"}, {"S_MoonTray"}},
        {"T_IceShooter", {"S_Deicer", "S_FrostEye", "S_FrostYoYo"}, {"S_WinterHorn"}},
        // What only strikes the frozen harder freezes nobody, and what ripens seeds sows none.
        {"T_Icebreaker", {"S_Deicer", "S_FrostEye", "S_SnowSalt"}, {"S_WinterHorn"}},
        {"T_SpikeBallGun", {"S_Peanut", "S_RedApple"}, {"S_Beetle"}},
        {"T_SeedSower", {"S_Peanut", "S_RedApple"}, {"S_Ethylene", "S_SowingBag"}},
        // The tray feeds what only uses mana, and helps nobody else.
        {"P_BloodWhip", {"S_ArcaneCore", "S_MagicianHat", "S_ManaFunnel"}, {"S_MoonTray"}},
        {"T_SheepGun", {"S_MoonTray"}, {}},
        {"P_PhantomManaBox", {}, {"S_PuppetStrings", "S_DoubleYolk", "S_ArcaneCore"}},
        {"T_BloodLaserRifle", {}, {"S_Magnifier", "S_Skillet"}},
        {"P_ToxicIcicle", {}, {"S_Deicer", "S_FrostEye", "S_BioSample"}},
        {"T_BloodPistol", {"S_MineralSalts", "S_BloodCollector"}, {"S_BerserkPotion", "S_BloodlustCharm"}}};
    for (const Row& row : rows) {
        SCOPED_TRACE(row.pick);
        StartRun(EGameMode::Pure,
                 {"T_Pistol", "T_AK47", "T_ShotGun", "T_Revolver", "T_BurstRifle", row.pick});
        const auto isOffered = [](const std::string& id) {
            return SkillSpawnKit::PassesRuntimeSkillFilters(&SkillRecord(id));
        };
        for (const std::string& id : row.idle) EXPECT_FALSE(isOffered(id)) << id;
        for (const std::string& id : row.useful) EXPECT_TRUE(isOffered(id)) << id;
        SaveManager::Instance()->DeleteAutoSave();
    }
}

TEST_F(Modes, WhatASkillNeedsCanComeFromAnotherSkill) {
    StartRun(EGameMode::Pure, {"T_Pistol", "T_AK47", "T_ShotGun", "T_Revolver", "T_PoisonGun", "T_LavaGun"});
    const auto isOffered = [](const char* id) {
        return SkillSpawnKit::PassesRuntimeSkillFilters(&SkillRecord(id));
    };
    EXPECT_FALSE(isOffered("S_SpongePad") || isOffered("S_Firework"));
    GrantSkill(*this, "S_AcidSprayer");
    GrantSkill(*this, "S_BackupEnergy");
    EXPECT_TRUE(isOffered("S_SpongePad") && isOffered("S_Firework"));
    // This one is about guns alone.
    EXPECT_FALSE(isOffered("S_RocketModel"));
}

TEST_F(Modes, WhatASkillNeedsCanComeFromHerWeapon) {
    struct Row {
        const char *weapon, *pick, *skill;
    };
    for (const auto& [weapon, pick, skill] : {Row{"Bow", "T_BloodPistol", "S_MineralSalts"},
                                              {"Bow", "T_SentryOverlord", "S_LaserScalpel"},
                                              {"Laser", "P_FocusLens", "S_Skillet"},
                                              {"MagicWand", "P_ManaOrb", "S_ShepherdsWhip"}})
        for (const char* carried : {weapon, "SwordAndShield"}) {
            SCOPED_TRACE(Format("{0} for {1}", carried, skill));
            StartRun(EGameMode::Pure, {"T_Pistol", "T_AK47", "T_ShotGun", "T_Revolver", "T_BurstRifle", pick},
                     carried);
            EXPECT_EQ(SkillSpawnKit::PassesRuntimeSkillFilters(&SkillRecord(skill)), carried == weapon);
            SaveManager::Instance()->DeleteAutoSave();
        }
}

// Together, two skills may do without what one of them needs alone.
TEST_F(Modes, WhatASkillNeedsCanComeFromABond) {
    struct Row {
        const char *first, *second, *pick;
    };
    for (const auto& [first, second, pick] : {Row{"S_DoublePop", "S_Firework", "T_LavaGun"},
                                              {"S_Recoverer", "S_BigPolicy", "P_CoinAmulet"},
                                              {"S_Whetstone", "S_RustyKnife", "P_RotPotion"},
                                              {"S_PrismRail", "S_VenetianBlinds", "P_FocusLens"},
                                              {"S_PatrolMap", "S_SowingBag", "P_WateringCan"}}) {
        SCOPED_TRACE(second);
        StartRun(EGameMode::Pure, {"T_Pistol", "T_AK47", "T_ShotGun", "T_Revolver", "T_StdSentry", pick});
        const auto isOffered = [&] { return SkillSpawnKit::PassesRuntimeSkillFilters(&SkillRecord(second)); };
        EXPECT_FALSE(isOffered());
        GrantSkill(*this, first);
        EXPECT_TRUE(isOffered());
        SaveManager::Instance()->DeleteAutoSave();
    }
}

// With the whip, the flask treats every enemy as a sheep.
TEST_F(Modes, WhatASkillNeedsCanComeFromABondThatIsUnlocked) {
    StartRun(EGameMode::Pure, {"T_Pistol", "T_AK47", "T_ShotGun", "T_Revolver", "T_BurstRifle", "P_ManaOrb"});
    for (const bool isUnlocked : {false, true}) {
        if (isUnlocked) SaveManager::Instance()->ProgressInputs().SetUnlockedItems({"B_MoonFlock"});
        for (const char* id : {"S_FullmoonFlask", "S_ShepherdsWhip"})
            EXPECT_EQ(SkillSpawnKit::PassesRuntimeSkillFilters(&SkillRecord(id)), isUnlocked) << id;
    }
}

// A round draws some ranks only, so of mixed picks the same few would lie there for ever.
TEST_F(Modes, APaidRerollOfAPureShopBringsSomethingElse) {
    const std::vector<std::string> kMixed{"T_Pistol",    "T_DoublePistol",      "T_BurstRifle", "T_SniperGun",
                                          "T_Gatling",   "T_MetalTorrent",      "T_LaserGun",   "P_Scope",
                                          "P_LuckyClip", "P_ArmorPiercingRound"};
    const std::vector<std::string> kDear{"T_SniperGun",   "T_Gatling",   "T_MetalTorrent",       "T_LaserGun",
                                         "T_SniperRifle", "P_LuckyClip", "P_ArmorPiercingRound", "T_FireGun"};
    for (const std::vector<std::string>& picks : {kMixed, kDear}) {
        if (IsRunning()) SaveManager::Instance()->DeleteAutoSave();
        StartRun(EGameMode::Pure, picks);
        auto& shop = Find<ShopController>();
        for (const std::int32_t round : {0, 5, 11}) {
            LevelManager::Instance()->SetRound(round);
            OrderedSet<std::string> offered = shop.GetCurrentShopItemIdsExcept(nullptr);
            std::set<std::string> met;
            for (int rerolls = 0; rerolls < 150; ++rerolls) {
                shop.RefreshAllShopItemsManually();
                Step();
                const auto now = shop.GetCurrentShopItemIdsExcept(nullptr);
                EXPECT_TRUE(
                    std::ranges::any_of(now, [&](const std::string& id) { return !offered.Contains(id); }))
                    << "the same offers in round " << round + 1;
                offered = now;
                met.insert(now.begin(), now.end());
            }
            EXPECT_THAT(met, ::testing::UnorderedElementsAreArray(picks)) << "round " << round + 1;
        }
    }
}

// The shop would go on selling the token's items.
TEST_F(Modes, APureRunLosesNoTokenInTheForge) {
    StartRun(EGameMode::Pure, {"T_Pistol", "T_AK47", "T_ShotGun", "P_Spring", "P_Scope", "T_Revolver"});
    auto& dragon = Find<DragonSkillRuntime>();
    dragon.SetDebugSkill("DS_Dragonforge");
    GrantSkill(*this, "S_BloodToken");
    const std::int32_t owned = SkillManager::Instance()->GetSkillCount();
    PressKey('q');
    Run(1.5);
    EXPECT_FALSE(SkillUIManager::Instance()->IsChestOpening());
    EXPECT_EQ(SkillManager::Instance()->GetSkillCount(), owned);
}

TEST_F(Modes, ModesAndLandsOpenByEndlessWavesAndCrystals) {
    StartInCamp(*this);
    const auto open = [] {
        std::string names;
        for (const EGameMode mode : {EGameMode::NoConnector, EGameMode::Survivor, EGameMode::Pure})
            if (GameModeUnlockProgress::Load().IsUnread(mode)) names += EnumName(mode) + " ";
        return names;
    };
    GameModeUnlockProgress::RecordClear(false, 40);
    for (const auto& [wave, modes] : {std::pair(12, ""),
                                      {14, "NoConnector "},
                                      {15, "NoConnector Survivor "},
                                      {3, "NoConnector Survivor "}}) {
        GameModeUnlockProgress::RecordClear(true, wave);
        EXPECT_EQ(open(), modes) << wave;
    }
    EXPECT_FALSE(GameModeUnlockProgress::MarkSeen(EGameMode::Pure));
    EXPECT_TRUE(GameModeUnlockProgress::MarkSeen(EGameMode::NoConnector));
    EXPECT_EQ(open(), "Survivor ");

    SaveManager& saves = Find<SaveManager>();
    for (const std::int32_t crystals : {SceneUnlockProgress::Cost - 1, SceneUnlockProgress::Cost}) {
        saves.MainProgress().SetCurrencyBalance(crystals);
        ASSERT_TRUE(saves.SaveMainProgress({MainProgressField::CurrencyBalance}));
        EXPECT_EQ(SceneUnlockProgress::TryPurchase("snow"), crystals == SceneUnlockProgress::Cost);
    }
    EXPECT_TRUE(SceneUnlockProgress::Load().IsUnlocked("Snow"));
    EXPECT_EQ(saves.MainProgress().CurrencyBalance(), 0);
}

TEST_F(Modes, TheFirstSurvivorRunExplainsItself) {
    StartRun(EGameMode::Survivor);
    Preferences::Shared().Delete(SurvivorModeTutorial::CompletedPreferenceKey);
    const auto step = [] {
        const TutorialStep* current = Ref(TutorialManager::TryGetExisting())->CurrentStep();
        return current ? current->stepName : "";
    };
    std::vector<std::string> read;
    while (Run(1.2), read.size() < 10 && !step().empty()) {
        read.push_back(step());
        for (const char* code : {"zh-Hans", "en"}) {
            ContentVariantLocalization::ApplyPlayerLanguage(Language::Shared().FindLocale(code));
            Step(3);
            EXPECT_EQ(DescribeTextFaults(Find<TutorialPopupUI>().Object()), "") << step() << ", " << code;
        }
        // The player must see whom they are about, and where a gun can be dropped.
        const engine::Transform& popup = Find<TutorialPopupUI>().Transform();
        for (const Vector3& place : {Princess().VisualCenterPosition(), Slot().HintPosition()})
            EXPECT_FALSE(
                ContainsScreenPoint(*popup.TryRect(), Aim::InWorld(place).Pixel(World()), CameraOf(popup)));
        if (const SceneObject* confirm = TryFind("ButtonRow/Confirm"))
            Click(*confirm);
        else
            HandOver("T_Pistol");
    }
    EXPECT_THAT(
        read, ::testing::ElementsAre("欢迎", "初始武器", "持枪说明", "拖动枪械", "替换与合成", "异次元口袋"));

    ChangeScene(*this, TransitionManager::Instance()->campIndex);
    ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
    WaitForShop(*this);
    Run(1);
    EXPECT_EQ(step(), "");
}

// An empty storage box sends no page across the board, away from whoever is about to click on it.
TEST_F(Modes, TheSurvivorsGuideStaysOnItsSideBesideAnySign) {
    StartRun(EGameMode::Survivor);
    Preferences::Shared().Delete(SurvivorModeTutorial::CompletedPreferenceKey);
    Run(1.2);
    const auto& page = Find<TutorialPopupUI>();
    EnemySpawnPointTipUI& sign = *Find<EnemySpawnPointTipManager>().ActiveTips().front();
    for (int degrees = 0; degrees < 360; degrees += 15) {
        SCOPED_TRACE(degrees);
        sign.Initialize(static_cast<float>(degrees), {});
        Run(0.5);
        EXPECT_GT(Aim(page).Pixel(World()).x, Aim(Princess()).Pixel(World()).x);
    }
}

TEST_F(Modes, ASurvivorTakesGunsFromAnywhereButNeverOnCredit) {
    StartRun(EGameMode::Survivor);
    const auto hint = [] { return Aim::InWorld(Slot().HintPosition()); };
    Find<CoinManager>().SetCoin(0);
    StockShop(*this, {"T_AK47"});
    Drag(*ShopSlotAt(0).GridUnit(), hint());
    Run(0.5);
    EXPECT_EQ(HeldId(), "");

    Drag(DropIntoTray(*this, "T_Pistol"), hint());
    Run(0.5);
    EXPECT_EQ(HeldId(), "T_Pistol");
    EXPECT_EQ(StoredCount(), 0u);

    Find<CoinManager>().SetCoin(50);
    const Vector2 spot = FreeSpot(2);
    BeginDrag(*Ref(BuyOnto(*this, "T_ShotGun", spot)));
    DragTo(hint());
    Step(10);
    SavePicture("survivor_hint");
    Drop();
    Run(0.5);
    EXPECT_EQ(HeldId(), "T_ShotGun");
    EXPECT_EQ(UnitAtSpot(spot), nullptr);
    EXPECT_EQ(StoredCount(), 1u);

    Find<GameModeManager>().SetMode(EGameMode::Standard);
    Run(0.5);
    EXPECT_EQ(SurvivorWeaponSlot::Current(), nullptr);
    EXPECT_EQ(StoredCount(), 2u);
    EXPECT_NE(Princess().Object().TryGetBelow<WeaponBase>(true), nullptr);
}

// What she would take lands on no tile and combines with nobody, so neither may be promised.
TEST_F(Modes, ASurvivorIsPromisedNoCombinationWhereSheTakesTheGun) {
    StartRun(EGameMode::Survivor);
    HandOver("T_AK47");
    const Vector2 beside = Princess().BodyPosition() - Vector2{1, 0};
    ASSERT_NE(BuyOnto(*this, "T_Pistol", beside), nullptr);
    const GridTile& tile = *Board().GetTileByWorldPos(beside);
    const QuickCombinePreviewPanel& preview = *Find<QuickCombinePreviewManager>().previewPanel;
    StockShop(*this, {"T_Pistol"});
    BeginDrag(*ShopSlotAt(0).GridUnit());
    for (const bool isOverHer : {false, true}) {
        DragTo(Aim::InWorld(beside + Vector2{isOverHer ? 0.3f : -0.2f, 0}));
        Run(1);
        EXPECT_EQ(Slot().IsPointerOverPlayer(), isOverHer);
        EXPECT_EQ(preview.IsShowing(), !isOverHer);
        EXPECT_EQ(tile.placeMark->IsEnabled(), !isOverHer);
    }
    Drop();
    Run(0.5);
    EXPECT_EQ(HeldId(), "T_Pistol");
    EXPECT_EQ(GridUnitManager::GetUnitID(UnitAtSpot(beside)), "T_Pistol");
}

TEST_F(Modes, ASurvivorCarriesTheGunThatIsDroppedOnHer) {
    StartRun(EGameMode::Survivor);
    EXPECT_EQ(Princess().Object().TryGetBelow<WeaponBase>(true), nullptr);
    EXPECT_FALSE(Slot().CanEquip("T_SapphireWall"));
    HandOver("T_Pistol");
    ASSERT_EQ(HeldId(), "T_Pistol");
    HandOver("T_DoublePistol");
    EXPECT_EQ(HeldId(), "T_DoublePistol");
    ASSERT_EQ(StoredCount(), 1u);
    // The old one drops into the tray, and not out of her hands through the whole screen.
    const StorageBoxController& box = Find<StorageBoxController>();
    EXPECT_NEAR(box.Items().front()->Transform().Position().x, box.Slot()->SpawnPosition().x, 1);
    EXPECT_EQ(DescribeBoardFaults(), "");

    // The shield is the gun's, not hers, and leaves it to be seen.
    Slot().HeldTower()->AddArmor(5);
    Run(0.2);
    const Bounds gun = Slot().HeldTower()->BaseVisualRenderer()->Bounds();
    const Vector3 shield =
        Slot().HeldTower()->Object().TryGetBelow<ItemStatusBarView>()->armorRoot->Transform().Position();
    EXPECT_NEAR(shield.x, gun.center.x, 0.1f);
    EXPECT_NEAR(shield.y, gun.Max().y + 0.2f, 0.1f);

    StartEmptyFight(*this);
    Princess().TeleportTo({-7, 0});
    EnemyBase &close = DummyNear(Princess(), {0, -2}), &chosen = DummyNear(Princess(), {-2, 2});
    ASSERT_TRUE(RunUntil([&] { return HealthLost(close) + HealthLost(chosen) > 0; }));
    Slot().SetTarget(&chosen.Object());
    Run(1);
    const std::int64_t before = HealthLost(close);
    Run(1.5);
    SavePicture("survivor");
    EXPECT_EQ(HealthLost(close), before);
    EXPECT_GT(HealthLost(chosen), 0);

    close.Recycle();
    chosen.Recycle();
    Princess().TeleportTo({0, -2});
    EndFight();
    QuitAndContinue();
    ASSERT_EQ(HeldId(), "T_DoublePistol");

    Drag(Slot().HeldTower()->BaseVisualRenderer()->Object(), Aim::InWorld({FreeSpot(2).x, FreeSpot(2).y, 0}));
    Run(0.5);
    EXPECT_EQ(HeldId(), "");
}

// What the charms give her gun must end with it, though the tray holds its state by then.
// It would otherwise change the two guns until its shop is over.
TEST_F(Modes, AMachinePlayerSetsAGunDownBesideTheSurvivorWhoStandsInItsBestPlace) {
    StartRun(EGameMode::Survivor);
    HandOver("T_Revolver");
    GridUnit& stored = *DropIntoTray(*this, "T_Revolver").GridUnit();
    Random random(1);
    Princess().TeleportTo(BoardPlanner({}, random).BestMoveFor(stored)->spot);
    Find<CoinManager>().SetCoin(0);
    const Ref<TowerBase> held = Slot().HeldTower();
    MachinePlayer(*this, 1).Shop();
    EXPECT_TRUE(held && Slot().HeldTower() == held.Get());
    EXPECT_EQ(StoredCount(), 0u);
}

TEST_F(Modes, ASurvivorChangesHerGunWhileCharmsStandBesideTheDragon) {
    StartRun(EGameMode::Survivor);
    Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
    Vector2Int cell = CellsHeldBy(DragonUnit()).front() - Vector2Int{1, 0};
    for (const char* charm : {"P_WhiteLily", "P_SagePaddle"}) {
        PutGene(*this, charm, cell);
        ++cell.y;
    }
    HandOver("T_Pistol");
    HandOver("T_ShotGun");
    EXPECT_EQ(HeldId(), "T_ShotGun");
    EXPECT_EQ(StoredCount(), 1u);
}

// It says "Drop it on a gun", and hers is one.
TEST_F(Modes, ASurvivorsGunIsCoatedInHerHands) {
    StartRun(EGameMode::Survivor);
    HandOver("T_Pistol");
    const float usual = Stat(*Slot().HeldTower());
    for (const bool isCoatedAlready : {false, true}) {
        Find<CoinManager>().SetCoin(20);
        StockShop(*this, {"P_AlloyCoating"});
        Drag(*ShopSlotAt(0).GridUnit(), Slot().HeldTower()->BaseVisualRenderer()->Object());
        Run(0.5);
        EXPECT_EQ(Find<CoinManager>().Coin() == 20, isCoatedAlready);
    }
    const float coated = Stat(*Slot().HeldTower());
    EXPECT_GT(coated, usual);
    SaveAndContinueInShop(*this);
    ASSERT_EQ(HeldId(), "T_Pistol");
    EXPECT_FLOAT_EQ(Stat(*Slot().HeldTower()), coated);
}

TEST_F(Modes, ASurvivorsGunIsSeenBesideItsCard) {
    StartRun(EGameMode::Survivor);
    HandOver("T_Pistol");
    const SpriteRenderer& gun = *Slot().HeldTower()->BaseVisualRenderer();
    MoveTo(gun.Object());
    Run(0.5);
    SavePicture("survivor_gun_card");
    const TooltipDisplayer& card = *TooltipManager::Instance()->towerTooltipDisplayer;
    ASSERT_TRUE(card.IsShown());
    const auto corners = card.PanelRect()->WorldCorners();
    Camera* camera = CameraOf(card.PanelRect()->Owner());
    const Rect taken = Rect::FromMinMax(WorldToScreen(camera, corners[0]), WorldToScreen(camera, corners[2]));
    for (const Vector3 end : {gun.Bounds().Min(), gun.Bounds().Max()})
        EXPECT_FALSE(taken.Contains(Aim::InWorld(end).Pixel(World())));
}

TEST_F(Modes, AFingerGivesHerTheGunThatItHoldsOverHerAndATremblingTapLeavesItThere) {
    StartRun(EGameMode::Survivor);
    const auto touch = [&](TouchInput::Kind kind, const Aim& aim) {
        Input::Shared().Push(TouchInput{1, kind, aim.Pixel(World())});
        Run(0.5);
    };
    // The gun hangs above the finger, which is well below her by then.
    touch(TouchInput::Kind::Begin, DropIntoTray(*this, "T_Pistol"));
    touch(TouchInput::Kind::Move, Aim::InWorld({0, -2, 0}));
    const Vector2 body = Princess().VisualCenterPosition().XY(), finger{0, -2},
                  below = body - (Find<GridUnitPlaceHolder>().modifiedMousePos() - finger);
    ASSERT_GT(Distance(below, body), 0.6f);
    touch(TouchInput::Kind::Move, Aim::InWorld(below - Vector2{0, 0.3f}));
    SavePicture("survivor_finger");
    touch(TouchInput::Kind::End, Aim::InWorld(below - Vector2{0, 0.3f}));
    ASSERT_EQ(HeldId(), "T_Pistol");

    const Vector2 gun = Aim(Slot().HeldTower()->BaseVisualRenderer()->Object()).Pixel(World());
    touch(TouchInput::Kind::Begin, Aim::OnScreen(gun));
    touch(TouchInput::Kind::Move, Aim::OnScreen(gun + Vector2{5, 3}));
    EXPECT_EQ(HeldId(), "T_Pistol");
    touch(TouchInput::Kind::Move, Aim::OnScreen(gun + Vector2{60, 3}));
    EXPECT_EQ(HeldId(), "");
    touch(TouchInput::Kind::End, Aim::OnScreen(gun + Vector2{60, 3}));
}

TEST_F(Modes, ASurvivorsGunObeysTheDifficultyFromTheMomentSheHoldsIt) {
    StartRun(EGameMode::Survivor);
    ImposeDifficulty(*this, {{"Item_Durability_Sub", "50"}, {"Weapon_Range_Sub", "30"}});
    HandOver("T_AK47");
    const TowerBase& gun = *Slot().HeldTower();
    EXPECT_EQ(gun.MaxHp(), gun.Data()->Hp / 2);
    EXPECT_FLOAT_EQ(gun.ReadPropertyValue(EUnitProperty::AttackRange), gun.Data()->AttackRange * 0.7f);
}

TEST_F(Modes, WithoutAGunThatASurvivorCanHoldEveryShopOffersOne) {
    StartRun(EGameMode::Survivor);
    Find<ShopItemPool>().AddTokenTags(std::array{EItemTag::Guard});
    // It shoots by itself, but not in her hand.
    DropIntoTray(*this, "T_StdSentry");
    const auto isForHer = [](const Ref<ShopSlot>& slot) {
        return slot->ShopItem() && Slot().CanEquip(slot->ShopItem()->ID());
    };
    int without = 0;
    for (int shops = 0; shops < 100; ++shops) {
        Find<ShopController>().RefreshAllShopItems();
        without += std::ranges::none_of(Find<ShopController>().Slots(), isForHer);
    }
    EXPECT_EQ(without, 0);
}

TEST_F(Modes, SkillsForThePrincessesWeaponStrengthenASurvivorsGun) {
    StartRun(EGameMode::Survivor);
    HandOver("T_Pistol");
    StartEmptyFight(*this);
    const TowerBase& gun = *Ref(Slot().HeldTower());
    const float usual = Stat(gun);
    GrantSkill(*this, "S_ArtificialHeart");
    auto& dragon = DragonUnit().Get<TowerBase>();
    Run(0.2);
    dragon.SetHp(1);
    dragon.RecoverHp(1);
    Step(2);
    EXPECT_FLOAT_EQ(Stat(gun), 2 * usual);
    EndFight();
    EXPECT_FLOAT_EQ(Stat(gun), usual);
}

// They split what passes them, and her shots begin at the muzzle.
TEST_F(Modes, CompoundEyesCircleASurvivorBeyondTheMuzzleOfHerGun) {
    StartRun(EGameMode::Survivor);
    SkillBondDataSO& bond = *SkillBondDataCatalog::GetSkillBondData("B_CompoundStorm");
    const ScopeExit keepPrice([&bond, price = bond.UnlockCost] { bond.UnlockCost = price; });
    bond.UnlockCost = 0;
    for (const std::string& skill : bond.SkillIDs) GrantSkill(*this, skill);
    HandOver("T_SniperGun");
    StartEmptyFight(*this);
    SkillManager::Instance()->FindSkillById("S_CompoundEye")->Execute();
    Run(0.5);
    const Vector2 body = Princess().VisualCenterPosition().XY();
    const Vector3 muzzle = Slot().HeldTower()->Get<SurvivorHeldWeaponView>().MuzzlePosition();
    EXPECT_GT(Distance(Find<CompoundEyeTemporaryView>().Transform().Position().XY(), body),
              Distance(muzzle.XY(), body));
}

TEST_F(Modes, BoxesOnTheBoardHoldSomethingWhateverWasPickedForAPureRun) {
    StartRun(EGameMode::Pure,
             {"T_Pistol", "T_AK47", "T_ShotGun", "T_Revolver", "T_IceShooter", "T_PoisonGun"});
    Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
    StartEmptyFight(*this);
    for (const std::string_view box : {ObstacleIds::kLockedSafe, ObstacleIds::kLegacyBox}) {
        DamageInfo hit;
        hit.damage = 9999;
        PutObstacle(*this, box, {2, 2}).TakeDamage(hit);
        Step(2);
    }
    EXPECT_EQ(StoredCount(), 1u);
    WinFight(*this);
    PlayToNextShop(*this);
    EXPECT_EQ(StoredCount(), 3u);
}

// Also those that the storage box brings at the start, and whatever token the profile lacks.
TEST_F(Modes, TheGiftsOfAPureRunAreAmongItsPicks) {
    StartInCamp(*this, {}, [] {
        MainProgressData bought;
        bought.Inputs.SetUnlockedMetaProgress({"RoyalExpress"});
        SaveManager::Instance()->SaveMainProgressFrom(bought, {MainProgressField::UnlockedMetaProgress});
    });
    for (const std::vector<std::string>& picks :
         {std::vector<std::string>{"T_Pistol", "T_IceShooter", "P_Spring", "P_Scope", "T_Revolver", "P_Ice"},
          // Each is made of others.
          {"T_Revolver", "T_VenomGun", "T_PoisonWall", "T_IceWall", "P_CrystalSpike", "P_LuckyKey"}}) {
        StartRun(EGameMode::Pure, picks);
        const auto& box = *StorageBoxController::Instance();
        EXPECT_EQ(box.Items().size(), 1u);
        for (int runs = 0; runs < 30; ++runs) MetaProgressRuntime::Instance()->OnNewRunStarted();
        std::set<std::string> gifts;
        for (const StorageBoxItem* gift : box.Items()) gifts.insert(gift->ID());
        EXPECT_GT(gifts.size(), 3u);
        EXPECT_THAT(picks, testing::IsSupersetOf(gifts));
        SaveManager::Instance()->DeleteAutoSave();
    }
}

// Or into any charm, where none was picked.
TEST_F(Modes, AClockworkSeedOfAPureRunRipensIntoOneOfItsPicks) {
    for (const std::vector<std::string>& charms : {std::vector<std::string>{"P_Spring", "P_Scope"}, {}}) {
        std::vector<std::string> picks{"T_Pistol", "T_AK47", "T_ShotGun", "T_BurstRifle", "P_MechanicalSeed"};
        picks.insert(picks.end(), charms.begin(), charms.end());
        if (charms.empty()) picks.emplace_back("T_IceShooter");
        StartRun(EGameMode::Pure, picks);
        Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
        Find<UnlockChunkManager>().OpenAllChunks();
        Run(0.5);
        PutUnit(*this, "T_Pistol", {1, 1});
        PutUnit(*this, "P_MechanicalSeed", {1, 2});
        for (int round = 0; round < 2; ++round) {
            StartFight(*this);
            WinFight(*this);
            PlayToNextShop(*this);
            ASSERT_TRUE(RunUntil([] { return !MechanicalSeedRuntime::IsMaturing(); }));
        }
        const std::string grown = Find<GeneBase>().ContentId();
        EXPECT_NE(grown, "P_MechanicalSeed");
        if (!charms.empty()) EXPECT_THAT(charms, testing::Contains(grown));
        SaveManager::Instance()->DeleteAutoSave();
    }
}

// Her gun turns to the stone, and lies over it from then on.
TEST_F(Modes, AClickReachesTheObstacleUnderASurvivorsGun) {
    StartRun(EGameMode::Survivor);
    Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
    HandOver("T_AK47");
    StartEmptyFight(*this);
    const ObstacleBase& stone = PutObstacle(*this, ObstacleIds::kStone, {1, 2});
    Princess().TeleportTo(stone.Transform().Position().XY() + Vector2{1.3f, 0});
    Run(0.2);
    std::vector<bool> isAimedAt;
    for (int click = 0; click < 4; ++click) {
        Click(stone);
        Run(0.4);
        isAimedAt.push_back(Slot().HeldTower()->attackSolver->ManualLockedTarget() == &stone.Object());
    }
    EXPECT_THAT(isAimedAt, testing::ElementsAre(true, false, true, false));
}

// All colliders of the gun in her hands are off, and yet she touches it.
TEST_F(Modes, SkillsForWhatThePrincessTouchesReachASurvivorsGun) {
    StartRun(EGameMode::Survivor);
    HandOver("T_Pistol");
    Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
    const TowerBase &held = *Ref(Slot().HeldTower()), &standing = PutTower(*this, "T_Pistol", {1, 5});
    StartEmptyFight(*this);
    const auto numbers = [](const TowerBase& gun) {
        return std::vector{Stat(gun), Stat(gun, EUnitProperty::AttackSpeed), Weight(gun),
                           static_cast<float>(gun.Armor())};
    };
    for (const char* id :
         {"S_IronHourglass", "S_TurtleShell", "S_CementBucket", "S_SilverThread", "S_PlumbBob"}) {
        SCOPED_TRACE(id);
        const std::vector<float> before = numbers(held);
        Skill& skill = GrantSkill(*this, id);
        Princess().TeleportTo(standing.Transform().Position().XY());
        Run(0.1);
        skill.Execute();
        Run(3.5);
        EXPECT_NE(numbers(held), before);
        EXPECT_EQ(numbers(held), numbers(standing));
    }
}

TEST_F(Modes, EdibleOilQuickensASurvivorsGunWhileSheTouchesNothingElse) {
    StartRun(EGameMode::Survivor);
    HandOver("T_Pistol");
    StartEmptyFight(*this);
    Princess().TeleportTo({-7, 0});
    const TowerBase& gun = *Ref(Slot().HeldTower());
    const float usual = Stat(gun, EUnitProperty::AttackSpeed);
    GrantSkill(*this, "S_EdibleOil");
    Run(0.5);
    EXPECT_GT(Stat(gun, EUnitProperty::AttackSpeed), usual);
}

TEST_F(Modes, ASurvivorsGunStandsBesideNothingWhereverSheWalks) {
    StartRun(EGameMode::Survivor);
    HandOver("T_BurstRifle");
    Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
    const TowerBase &held = *Ref(Slot().HeldTower()), &standing = PutTower(*this, "T_BurstRifle", {1, 5});
    PutTower(*this, "T_BurstRifle", {1, 6});
    const float alone = Stat(held, EUnitProperty::AttackSpeed);
    Princess().TeleportTo(standing.Transform().Position().XY());
    Run(0.2);
    GrantSkill(*this, "S_Lubricant");
    Run(0.2);
    EXPECT_GT(Stat(standing, EUnitProperty::AttackSpeed), alone);
    EXPECT_FLOAT_EQ(Stat(held, EUnitProperty::AttackSpeed), alone);
}

TEST_F(Modes, TheSettlementShowsWhatASurvivorHolds) {
    StartRun(EGameMode::Survivor);
    const auto weapon = [] {
        const auto build = SettlementPanel::CollectBuild();
        const bool isThere = !build.empty() && build.front().ItemType == SettlementPanel::WTSItemType::Weapon;
        return isThere ? build.front().Id : "";
    };
    EXPECT_EQ(weapon(), "");
    HandOver("T_ShotGun");
    ASSERT_EQ(HeldId(), "T_ShotGun");
    LevelManager::Instance()->Defeat();
    ASSERT_TRUE(RunUntil([&] { return Find<SettlementPanel>().IsEntering(); }));
    ASSERT_TRUE(RunUntil([&] { return !Find<SettlementPanel>().IsEntering(); }, 20));
    EXPECT_EQ(weapon(), "T_ShotGun");
    MoveTo(*Find<SettlementPanel>().Object().TryGetBelow<SettlementItemHint>());
    Run(0.3);
    SavePicture("settlement_survivor");
    EXPECT_TRUE(Find<SettlementPanel>().Object().TryGetBelow<SettlementItemHint>()->Card());
}

TEST_F(Modes, ASafePaysASurvivorOnlyForTheHarmThatItTakes) {
    StartRun(EGameMode::Survivor);
    HandOver("T_Pistol");
    auto& spawner = Find<ObstacleSpawner>();
    spawner.ClearAllSpawnedObstacles();
    ASSERT_TRUE(spawner.SpawnSpecificObstacle(ObstacleIds::kLockedSafe));
    ObstacleBase& safe = *spawner.GetSpawnedObstacleEntities().front();
    Find<CoinManager>().SetCoin(0);
    DamageInfo hit;
    hit.damage = 300;
    hit.sourceObj = &Slot().HeldTower()->Object();
    safe.TakeDamage(hit);
    Run(3);
    EXPECT_EQ(safe.MaxHp() - safe.Hp(), 60);
    EXPECT_EQ(Find<CoinManager>().Coin(), 1);
}

}  // namespace
}  // namespace game
