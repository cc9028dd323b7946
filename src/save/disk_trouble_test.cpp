// What a full disk, a read-only folder and bad sectors may take from a player: nothing that the game still
// knows.

#include "camp/rescue/in_run_event_catalog.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "catalog/black_board/game_black_board.h"
#include "economy/coin_manager.h"
#include "economy/currency_manager.h"
#include "engine/base/log.h"
#include "engine/base/scope_exit.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "save/achievement_save_manager.h"
#include "save/save_manager.h"
#include "testing/out_of_reach.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "ui/settlement/settlement_panel.h"
#include "ui/widgets/messages/message_pip_panel.h"

#include <gmock/gmock.h>

#include <filesystem>

namespace game {
namespace {

using ::testing::HasSubstr;

class DiskTrouble : public PlayFixture {
protected:
    static SaveManager& Saves() { return *Ref(SaveManager::TryGetExisting()); }
    static LevelManager& Level() { return *Ref(LevelManager::TryGetExisting()); }
    static FilePath RunFile() { return SaveFilePolicy::GetPath("autosave"); }
    // Until its window can be used.
    void WaitForSettlement() {
        WaitForState(*this, LevelState::Settlement);
        Run(1);
        ASSERT_TRUE(RunUntil([&] { return !Find<SettlementPanel>().IsEntering(); }, 20));
        Run(0.5);
    }
    // What the notice above all scenes says now.
    std::string Notice() const {
        const SceneObject* notice = TryFind("SaveTroubleNotice/Message");
        const MessagePipPanel* pip = notice ? &notice->Get<MessagePipPanel>() : nullptr;
        return pip && pip->IsPlaying() ? pip->messageText->Text() : "";
    }
};

void WithFullDisk(FunctionRef<void()> work) {
    WithRoomFor(100, work);
}

void WithReadOnlyFolder(FunctionRef<void()> work) {
    namespace fs = std::filesystem;
    const FilePath folder = SaveFilePolicy::GetPath("mainsave").parent_path();
    fs::permissions(folder, fs::perms(0555));
    const ScopeExit opened([&] { fs::permissions(folder, fs::perms(0755)); });
    work();
}

TEST_F(DiskTrouble, AFullDiskOrAReadOnlyFolderIsToldAndLosesNothing) {
    StartAtFirstShop(*this);
    const auto files = [] {
        std::map<std::string, std::string> all;
        for (const FileInfo& file : ListFiles(RunFile().parent_path()))
            all[file.name] = ReadTextFile(RunFile().parent_path() / file.name);
        return all;
    };
    std::int32_t crystals = 0;
    for (const auto hinder : {WithFullDisk, WithReadOnlyFolder}) {
        SCOPED_TRACE(hinder == WithFullDisk ? "full" : "read-only");
        crystals += 10;
        CoinManager::Instance()->SetCoin(crystals);
        ASSERT_TRUE(Saves().SaveLevel());
        // It waits for a player who is there.
        MoveTo(Aim::OnScreen({static_cast<float>(crystals), 1}));
        ASSERT_TRUE(RunUntil([&] { return Notice().empty(); }, 20));
        const auto before = files();
        bool hasWritten = true;
        {
            LogCapture log;
            hinder([&] {
                SaveManager::BackupMainSaveBeforeRun();
                hasWritten = Saves().SaveAutoSave() || Saves().TrySettleRunCurrency(crystals, true) ||
                             Saves().TryPrepareNewGame();
            });
        }
        EXPECT_FALSE(hasWritten);
        EXPECT_EQ(files(), before);
        Run(0.5);
        EXPECT_THAT(Notice(), HasSubstr("could not be saved"));
        SavePicture("save_not_written");

        ASSERT_TRUE(Saves().SaveAutoSave() && Saves().TrySettleRunCurrency(crystals, true));
        EXPECT_EQ(Saves().TryReadRunCheckpoint()->Coin(), crystals);
        EXPECT_EQ(Saves().TryReadMainSaveSnapshot()->CurrencyBalance(), crystals);
    }
}

TEST_F(DiskTrouble, ANewGamePaysForWhatTheRunEarnedWhileTheDiskWasFull) {
    for (const bool isStillShort : {false, true}) {
        StartInCamp(*this);
        const std::int32_t before = Saves().TryReadMainSaveSnapshot()->CurrencyBalance();
        SetOut(*this, {});
        WaitForShop(*this);
        LogCapture log;
        // The profile is shorter than a run.
        WithRoomFor(ReadTextFile(RunFile()).size() / 2, [&] {
            StartFight(*this);
            CurrencyManager::Instance()->GetCurrency(20);
            WinFight(*this);
            PlayToNextShop(*this);
            WaitForShop(*this);
            ChangeScene(*this, TransitionManager::Instance()->menuIndex);
            WaitForMenu(*this);
            if (isStillShort) EXPECT_TRUE(Saves().TryPrepareNewGame());
        });
        if (!isStillShort) EXPECT_TRUE(Saves().TryPrepareNewGame());
        EXPECT_EQ(Saves().TryReadMainSaveSnapshot()->CurrencyBalance(), before + 20);
        EXPECT_FALSE(FileExists(RunFile()));
    }
}

TEST_F(DiskTrouble, WhoClosesTheGameWhileThereIsRoomForTheProfileAloneKeepsTheCrystals) {
    StartInCamp(*this);
    SetOut(*this, {});
    WaitForShop(*this);
    LogCapture log;
    WithRoomFor(ReadTextFile(RunFile()).size() / 2, [&] {
        StartFight(*this);
        CurrencyManager::Instance()->GetCurrency(20);
        WinFight(*this);
        WaitForState(*this, LevelState::Loot);
        Quit();
    });
    StartAtTitle(*this);
    EXPECT_EQ(Saves().TryReadMainSaveSnapshot()->CurrencyBalance(), 20);
    // The run goes on from before that fight. What it earns there is no longer owed.
    ContinueFromTitle(*this);
    WaitForShop(*this);
    CurrencyManager::Instance()->GetCurrency(15);
    ASSERT_TRUE(Saves().SaveLevel() && Saves().SaveAutoSave() && Saves().TryPrepareNewGame());
    EXPECT_EQ(Saves().TryReadMainSaveSnapshot()->CurrencyBalance(), 20);
}

// However the run ends: in the settlement, which holds whoever has won until the disk takes the crystals, or
// by a new game after it went on.
TEST_F(DiskTrouble, WhatARunHasOpenedWhileTheDiskWasFullIsKeptAtItsEnd) {
    for (const bool isGivenUpAtTheTitle : {false, true}) {
        SCOPED_TRACE(isGivenUpAtTheTitle ? "given up at the title" : "ended in the settlement");
        // The robot opens its box after the next victory.
        StartInCamp(*this, {}, [] {
            InRunEventPermanentState rescues;
            rescues.RescuedNpcs = {{std::string(InRunEventCatalog::BlacksmithNpcId), 1, true, true}};
            rescues.AssistantRobotUnlocked = rescues.AssistantRobotUnlockStateInitialized = true;
            rescues.AssistantRobotDialogueStage = 1;
            rescues.AssistantRobotIntroductionCompletedBattleOrdinal = 0;
            InRunEventPersistence::SavePermanentState(rescues, false, true);
        });
        SetOut(*this, {});
        WaitForShop(*this);
        Level().SkipRound(Level().MaxRound() - 1);
        WaitForShop(*this);
        LogCapture log;
        WithFullDisk([&] {
            StartFight(*this);
            WinFight(*this);
            WaitForSettlement();
            if (!isGivenUpAtTheTitle) return;
            Click(*Find<SettlementPanel>().continueEndlessButton);
            WaitForState(*this, LevelState::Loot);
            ChangeScene(*this, TransitionManager::Instance()->menuIndex);
            WaitForMenu(*this);
        });
        if (isGivenUpAtTheTitle) {
            ASSERT_TRUE(Saves().TryPrepareNewGame());
            // The next run reads the achievements anew.
            ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
        } else {
            Click(*Find<SettlementPanel>().returnButton);
            WaitForScene(*this, TransitionManager::Instance()->campIndex);
        }
        EXPECT_EQ(GameBlackBoard::Instance()->GetMaxUnlockedLinearTierIndex(), 1);
        const auto profile = Saves().TryReadMainSaveSnapshot();
        EXPECT_TRUE(profile->ForestCleared());
        EXPECT_EQ(profile->DifficultyProgress()->MaxUnlockedLinearTierIndex, 1);
        EXPECT_EQ(profile->PermanentEvents()->TotalVictories(), 1);
        EXPECT_TRUE(InRunEventPersistence::IsAssistantRobotBoxAvailable(*profile->PermanentEvents()));
        Quit();
        StartAtTitle(*this);
        EXPECT_TRUE(AchievementSaveManager::IsAchievementCompleted("FirstVictory"));
        // The next one has won nothing yet.
        Quit();
        SaveManager::DeleteSaveFamily("achievement_data.json");
        SaveManager::DeleteSaveFamily(kMainSave);
    }
}

TEST_F(DiskTrouble, WhoClosesTheGameInTheSettlementIsPaidOnceTheDiskIsFree) {
    StartInCamp(*this);
    LogCapture log;
    WithFullDisk([&] {
        SetOut(*this, {});
        WaitForShop(*this);
        StartFight(*this);
        CurrencyManager::Instance()->GetCurrency(20);
        Level().Defeat();
        WaitForSettlement();
    });
    Quit();
    StartAtTitle(*this);
    EXPECT_EQ(Saves().TryReadMainSaveSnapshot()->CurrencyBalance(), 20);
}

TEST_F(DiskTrouble, ARunThatNeverGotAFileIsNotGivenUpBeforeItCanBePaidFor) {
    StartInCamp(*this);
    LogCapture log;
    WithFullDisk([&] {
        SetOut(*this, {});
        WaitForShop(*this);
        StartFight(*this);
        CurrencyManager::Instance()->GetCurrency(20);
        WinFight(*this);
        PlayToNextShop(*this);
        WaitForShop(*this);
        ChangeScene(*this, TransitionManager::Instance()->menuIndex);
        WaitForMenu(*this);
        EXPECT_FALSE(Saves().TryPrepareNewGame());
        EXPECT_TRUE(Saves().CheckCanContinue());
    });
    EXPECT_TRUE(Saves().TryPrepareNewGame());
    EXPECT_EQ(Saves().TryReadMainSaveSnapshot()->CurrencyBalance(), 20);
}

// The first run teaches the game, so its defeat leads to the title.
TEST_F(DiskTrouble, ARunThatIsLostAfterTheDiskWasFullStaysLost) {
    StartAtFirstShop(*this);
    {
        LogCapture log;
        WithFullDisk([&] {
            StartFight(*this);
            WinFight(*this);
            PlayToNextShop(*this);
            WaitForShop(*this);
        });
    }
    StartFight(*this);
    Level().Defeat();
    WaitForSettlement();
    Click(*Find<SettlementPanel>().returnButton);
    WaitForScene(*this, TransitionManager::Instance()->menuIndex);
    EXPECT_FALSE(Saves().CheckCanContinue());
    Quit();
    EXPECT_FALSE(FileExists(RunFile()));
}

TEST_F(DiskTrouble, ABadSectorUnderTheRunsFileCostsNoLaterCheckpoint) {
    StartAtFirstShop(*this);
    const OutOfReach file("autosave");
    CoinManager::Instance()->SetCoin(37);
    EXPECT_TRUE(Saves().SaveLevel() && Saves().SaveAutoSave());
    EXPECT_TRUE(file.IsKeptAside());
    EXPECT_EQ(Saves().TryReadRunCheckpoint()->Coin(), 37);
}

TEST_F(DiskTrouble, WhoLeavesARunWhoseFileLiesOnABadSectorByNowCanContinueAtOnce) {
    StartInCamp(*this);
    SetOut(*this, {});
    WaitForShop(*this);
    CoinManager::Instance()->SetCoin(37);
    ASSERT_TRUE(Saves().SaveLevel() && Saves().SaveAutoSave());
    StartFight(*this);
    const OutOfReach file("autosave");
    LogCapture log;
    ChangeScene(*this, TransitionManager::Instance()->menuIndex);
    WaitForMenu(*this);
    ContinueFromTitle(*this);
    WaitForShop(*this);
    EXPECT_EQ(CoinManager::Instance()->Coin(), 37);
}

TEST_F(DiskTrouble, ABadSectorUnderAnySaveTakesNothingWhileTheDiskIsFullToo) {
    StartAtFirstShop(*this);
    const auto commit = [](const char* item) {
        MainProgressData found;
        found.Inputs.SetUnlockedItems({item});
        return Saves().SaveMainProgressFrom(found, {MainProgressField::UnlockedItems});
    };
    ASSERT_TRUE(commit("T_AK47"));
    const std::string run = ReadTextFile(RunFile()),
                      profile = ReadTextFile(SaveFilePolicy::GetPath("mainsave"));
    for (const char* name : {"autosave", "mainsave"}) {
        const OutOfReach file(name);
        LogCapture log;
        WithFullDisk([&] {
            EXPECT_FALSE(Saves().SaveAutoSave());
            EXPECT_FALSE(commit("T_Gatling"));
        });
        EXPECT_FALSE(file.IsKeptAside());
    }
    EXPECT_EQ(ReadTextFile(RunFile()), run);
    EXPECT_EQ(ReadTextFile(SaveFilePolicy::GetPath("mainsave")), profile);
}

TEST_F(DiskTrouble, ABadSectorHoldsNobodyInTheSettlementAndBringsNoLostRunBack) {
    for (const char* name : {"autosave", "mainsave"})
        for (const bool isClosedThere : {false, true}) {
            SCOPED_TRACE(Format("{0}, closed there: {1}", name, isClosedThere));
            StartInCamp(*this);
            const std::int32_t before = Saves().TryReadMainSaveSnapshot()->CurrencyBalance();
            SetOut(*this, {});
            WaitForShop(*this);
            StartFight(*this);
            CurrencyManager::Instance()->GetCurrency(20);
            // Nobody reads the profile after this.
            ASSERT_TRUE(Saves().SaveMainProgress({MainProgressField::EnemyHandbook}));
            {
                const OutOfReach file(name);
                LogCapture log;
                Level().Defeat();
                WaitForSettlement();
                if (isClosedThere) {
                    Quit();
                } else {
                    Click(*Find<SettlementPanel>().returnButton);
                    WaitForScene(*this, TransitionManager::Instance()->campIndex);
                }
            }
            StartAtTitle(*this);
            EXPECT_FALSE(Saves().CheckCanContinue());
            EXPECT_EQ(Saves().TryReadMainSaveSnapshot()->CurrencyBalance(), before + 20);
        }
}

// The question that asks before a run is left promises this shop.
TEST_F(DiskTrouble, WhoLeavesARunWhileTheDiskIsFullComesBackToItsLastShop) {
    StartInCamp(*this);
    SetOut(*this, {});
    WaitForShop(*this);
    const auto leave = [&] { ChangeScene(*this, TransitionManager::Instance()->menuIndex); };
    for (const bool isFreedBeforeTheEnd : {false, true}) {
        const std::int32_t round = Level().Round() + 1;
        LogCapture log;
        WithFullDisk([&] {
            StartFight(*this);
            WinFight(*this);
            PlayToNextShop(*this);
            WaitForShop(*this);
            ASSERT_EQ(Level().Round(), round);
            leave();
            WaitForMenu(*this);
            ContinueFromTitle(*this);
            EXPECT_EQ(Level().Round(), round);
            leave();
            WaitForMenu(*this);
            if (!isFreedBeforeTheEnd) Quit();
        });
        // What the disk never took is gone with the game; what it can take at the end isn't.
        Start({.scene = ""});
        WaitForMenu(*this);
        ContinueFromTitle(*this);
        EXPECT_EQ(Level().Round(), isFreedBeforeTheEnd ? round : round - 1);
    }
}

}  // namespace
}  // namespace game
