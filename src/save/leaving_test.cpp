// A player who leaves a run in the middle and comes back, by pointer and keys, and what the files may have
// become meanwhile.

#include "combat/session/combat_session.h"
#include "economy/coin_manager.h"
#include "economy/currency_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_controls.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "engine/base/json.h"
#include "engine/base/log.h"
#include "engine/render/light.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/maps/day_night_transition.h"
#include "field/obstacles/cursed_vault_curse_service.h"
#include "meta/meta_progress_runtime.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "run/loop/transition_manager.h"
#include "run/waves/wave_manager.h"
#include "save/format/save_file_store.h"
#include "save/save_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "ui/hud/base_info_panel.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

// Plays through title, shops and fights to check what a run keeps when it is restarted, left and
// continued, or when its file is changed while no game has it open. A typical test brings the game
// to a known place with the play helpers, quits, alters the file, starts again and then compares
// the notice, the managers and the files on disk. The helpers read the live singletons, so they
// are of use only while a game is started, and changes to the run's file come after a Quit.
class Leaving : public PlayFixture {
protected:
    // Asked for anew on each call, so that no test carries a reference over a restart.
    static SaveManager& Saves() { return *Ref(SaveManager::TryGetExisting()); }
    static FilePath RunFile() { return SaveFilePolicy::GetPath("autosave"); }
    static float Speed() { return TimeManager::Instance()->TimeScale(); }

    // Both flags have to clear, since the reload and the transition are tracked apart. A failed
    // ASSERT leaves only this function, so callers wrap the call in ASSERT_NO_FATAL_FAILURE to
    // stop as well.
    void WaitForReload() {
        ASSERT_TRUE(RunUntil(
            [] { return !Saves().IsReloadingScene() && !TransitionManager::Instance()->IsTransition(); }));
    }
    void RestartRound() {
        PressKey(key::kEscape);
        Run(0.5);
        Click(Find("Buttons/Restart"));
        ASSERT_NO_FATAL_FAILURE(WaitForReload());
    }
    // Asks for no save before leaving, so whatever comes back is what the game has written on its
    // own.
    void QuitAndContinue() {
        // Another seed, so that nothing comes back by luck.
        StartAtTitle(*this, {.seed = 99});
        ContinueFromTitle(*this);
    }
    // What the file holds then.
    static std::string PutForeignUnitIntoRun() {
        std::string text = ReadTextFile(RunFile());
        // "T_1000" becomes "X_1000": the length and the JSON stay sound, and only the unit's id is
        // unknown. The changed place no longer matches, so the search can go on one character
        // further.
        for (std::size_t at = 0; (at = text.find("T_1000", at)) != std::string::npos; ++at) text[at] = 'X';
        WriteFile(RunFile(), text);
        return text;
    }
    // Without a notice the text is empty, so a check for words in it fails instead of following a
    // null pointer.
    std::string Notice() {
        SceneObject* notice = TryFind("SaveTroubleNotice/Message");
        return notice ? notice->TryGetBelow<Label>()->Text() : "";
    }

    // Where the coming enemies come from, as the shop marks it.
    std::vector<float> Sides() {
        // The angles keep the order of the distribution list and are compared exactly, so a reload
        // has to lead to the very same numbers.
        const WaveManager& waves = Find<WaveManager>();
        std::vector<float> angles;
        for (const DistributionData& direction : waves.CurrentWaveData()->DistributionList())
            angles.push_back(waves.GetWaveProcessedPosition(direction));
        return angles;
    }
};

TEST_F(Leaving, ARunThatCannotGoOnIsKeptAndTheTitleSaysSo) {
    StartAtFirstShop(*this);
    Quit();
    const std::string good = ReadTextFile(RunFile());
    // Parses the good text again on each call, so a case differs from it in one header field only.
    const auto withHeader = [&](const char* field, const char* value) {
        JsonValue file = ParseJson(good);
        file.Find("header")->Set(field, value);
        return WriteJson(file);
    };
    // Each case holds its name, the whole text of the run's file, and words that the notice must
    // contain.
    const std::tuple<const char*, std::string, const char*> cases[] = {
        {"cut off", good.substr(0, good.size() / 2), "can't be read"},
        {"a wrong character", "?" + good, "can't be read"},
        {"no header", "{}", "can't be read"},
        {"another profile", withHeader("profileId", "0123456789abcdef0123456789abcdef"), "another profile"},
    };
    int kept = 0;
    for (const auto& [what, text, told] : cases) {
        SCOPED_TRACE(what);
        // From the second case on, the game of the case before is still running here.
        Quit();
        WriteFile(RunFile(), text);
        LogCapture log;
        StartAtTitle(*this);
        EXPECT_EQ(TryFind("Entries/Continue"), nullptr);
        EXPECT_THAT(Notice(), HasSubstr(told));
        if (kept == 0) SavePicture("leaving_unreadable");
        // The files set aside earlier stay, so the number grows with the cases: the first text
        // ends up in ".damaged1" and the fourth in ".damaged4".
        EXPECT_EQ(ReadTextFile(RunFile().string() + Format(".damaged{0}", ++kept)), text);
        EXPECT_FALSE(FileExists(RunFile()));
    }
    // Nothing stands in a new game's way.
    Click(Find("Entries/Start"));
    WaitForScene(*this, TransitionManager::Instance()->campIndex);
}

TEST_F(Leaving, ARunWithAForeignUnitIsPaidForAndKeptWhenANewGameBegins) {
    StartAtFirstShop(*this);
    CurrencyManager::Instance()->SetCurrency(20);
    // The 20 crystals must be in the run's file before the game closes, as they are to be paid
    // from there.
    ASSERT_TRUE(Saves().SaveLevel() && Saves().SaveAutoSave());
    Quit();
    const std::string text = PutForeignUnitIntoRun();
    LogCapture log;
    StartAtTitle(*this);
    EXPECT_EQ(TryFind("Entries/Continue"), nullptr);
    EXPECT_THAT(Notice(), HasSubstr("can't be read"));
    // Leads straight to the camp. A run that can still go on would first raise a question that has
    // to be confirmed.
    Click(Find("Entries/Start"));
    WaitForScene(*this, TransitionManager::Instance()->campIndex);
    EXPECT_EQ(ReadTextFile(RunFile().string() + ".damaged1"), text);
    // The unit makes the run unplayable, but its crystals can still be read and are credited.
    EXPECT_EQ(CurrencyManager::Instance()->Currency(), 20);
}

// Such a start asks no question, and wrote over the run and its crystals.
TEST_F(Leaving, ASceneThatIsStartedDirectlyPaysForTheSavedRunThatItEnds) {
    for (const char* scene : {"Camp", "Gameplay"})
        for (const bool canGoOn : {true, false}) {
            SCOPED_TRACE(Format("{0}, the run can go on: {1}", scene, canGoOn));
            StartAtFirstShop(*this);
            // Read in every pass, so that the check below holds for whatever balance the start has
            // left: only the difference of 20 counts.
            const std::int32_t before = Saves().TryReadMainSaveSnapshot()->CurrencyBalance();
            CurrencyManager::Instance()->SetCurrency(20);
            ASSERT_TRUE(Saves().SaveLevel() && Saves().SaveAutoSave());
            Quit();
            if (!canGoOn) PutForeignUnitIntoRun();
            LogCapture log;
            Start({.scene = scene});
            Run(2);
            EXPECT_EQ(Saves().TryReadMainSaveSnapshot()->CurrencyBalance(), before + 20);
            EXPECT_EQ(log.Count(LogType::Warning), 1);
            // A sound run is paid for and leaves no copy; only one that can't go on is kept aside.
            EXPECT_EQ(FileExists(RunFile().string() + ".damaged1"), !canGoOn);
            Quit();
            // Otherwise a copy from this pass would still be there in the next, where the check
            // for ".damaged1" may expect none.
            DeleteFile(RunFile().string() + ".damaged1");
        }
}

TEST_F(Leaving, ANewerBuildsRunStandsInTheWayAndTheTitleSaysSo) {
    StartAtFirstShop(*this);
    Quit();
    JsonValue file = ParseJson(ReadTextFile(RunFile()));
    // Only the version in the header changes, so the run is refused for its age and not for
    // damage.
    file.Find("header")->Set("releaseVersion", 1'000'000);
    const std::string text = WriteJson(file);
    WriteFile(RunFile(), text);
    LogCapture log;
    StartAtTitle(*this);
    Click(Find("Entries/Start"));
    Run(1);
    EXPECT_THAT(Notice(), HasSubstr("newer version"));
    // The file stays under its own name with the same bytes; it is neither set aside nor replaced
    // by the new game.
    EXPECT_EQ(ReadTextFile(RunFile()), text);
}

TEST_F(Leaving, TheEnemiesStillComeFromTheSideThatTheShopHasShown) {
    StartAtFirstShop(*this);
    // Collects the sides of all three rounds. If they were the same in each, the comparisons below
    // would pass without proving anything.
    std::set<std::vector<float>> rounds;
    for (int round = 0; round < 3; ++round) {
        const auto sides = Sides();
        ASSERT_FALSE(sides.empty());
        rounds.insert(sides);
        ASSERT_NO_FATAL_FAILURE(RestartRound());
        EXPECT_EQ(Sides(), sides) << "restarted in round " << round;
        StartFight(*this);
        // Leaves in the middle of the fight. The run comes back in the shop before it, which is
        // why the fight is started a second time.
        QuitAndContinue();
        EXPECT_EQ(Sides(), sides) << "continued from the fight of round " << round;
        StartFight(*this);
        EXPECT_EQ(Sides(), sides);
        WinFight(*this);
        PlayToNextShop(*this);
    }
    EXPECT_GT(rounds.size(), 1u) << "Each round has sides of its own.";
}

TEST_F(Leaving, TheChosenSpeedComesBackWithTheRunButNotIntoTheNext) {
    StartAtFirstShop(*this);
    // The button switches between normal and fast, so an even number of presses ends where it
    // began.
    const auto press = [&] { Click(Find<SwitchSpeedButton>()); };
    press();
    ASSERT_EQ(Speed(), SwitchSpeedButton::kFastSpeed);
    ASSERT_NO_FATAL_FAILURE(RestartRound());
    EXPECT_EQ(Speed(), SwitchSpeedButton::kFastSpeed);
    // Chosen after the last save.
    press();
    // The press before the fight went back to normal, and the one in it makes the speed fast
    // again. Fast is thus the last choice and must return.
    StartFight(*this);
    press();
    QuitAndContinue();
    EXPECT_EQ(Speed(), SwitchSpeedButton::kFastSpeed);
    EXPECT_EQ(Find<SwitchSpeedButton>().Object().TryGetBelow<Label>()->Text(), "x1.5");
    press();
    QuitAndContinue();
    EXPECT_EQ(Speed(), 1);
    // Leaves the old run at fast speed, so that the 1 below shows that a new run takes nothing
    // over from it.
    press();
    StartAtFirstShop(*this);
    EXPECT_EQ(Speed(), 1);
}

TEST_F(Leaving, AShopsGiftsComeBackOnlyWithTheCoinsThatWereSpentInIt) {
    StartAtFirstShop(*this);
    Saves().ProgressInputs().SetMetaProgressLevels({{"FirstRollDiscount", 1}, {"AutoRestock", 1}});
    // The levels were changed under a running game, so the runtime has to read them again before
    // the next shop opens.
    MetaProgressRuntime::Instance()->ReloadUnlockedIds();
    LevelManager::Instance()->SkipRound(1);
    WaitForShop(*this);
    const auto price = [] { return ShopController::Instance()->GetRefreshCost(); };
    // Uses up both gifts, the free refresh and the refilled slot, and tells whether the first slot
    // holds an item after the purchase.
    const auto use = [&] {
        // The counter that has just come takes no press.
        WaitForShop(*this);
        Click(*ShopController::Instance()->RefreshBtn());
        Run(0.5);
        EXPECT_NE(BuyOnto(*this, "T_Pistol", FreeSpot()), nullptr);
        Run(0.2);
        return ShopSlotAt(0).ShopItem() != nullptr;
    };
    EXPECT_EQ(price(), 0);
    EXPECT_TRUE(use());
    EXPECT_EQ(price(), 1);
    QuitAndContinue();
    // Nothing was saved since the shop opened, so the refresh and the purchase are both undone,
    // and the gifts may be used again.
    EXPECT_EQ(price(), 0);
    EXPECT_TRUE(use());

    // A vault that is blown up in the shop saves what has happened there.
    LevelManager::CurrentSession()->CursedVaultCurses()->QueueCurse(3, 1.5f);
    Step(3);
    const std::int32_t coins = CoinManager::Instance()->Coin();
    QuitAndContinue();
    // This time the save came after the spending. The coins stay spent, so the refresh costs 1 and
    // the bought slot stays empty.
    EXPECT_EQ(CoinManager::Instance()->Coin(), coins);
    EXPECT_EQ(price(), 1);
    EXPECT_FALSE(use());
}

TEST_F(Leaving, TheQuestionTellsWhatIsUndone) {
    for (const char* language : {"en", "zh-Hans"}) {
        StartAtFirstShop(*this, {.language = language});
        PressKey(key::kEscape);
        Run(0.5);
        Click(Find("Buttons/Quit"));
        Run(0.5);
        // Each language is checked for a word of its own, so a text left in the other language
        // fails.
        EXPECT_THAT(Find("Question/Text").Get<Label>().Text(),
                    HasSubstr(std::string_view(language) == "en" ? "undone" : "撤销"));
        SavePicture(Format("leaving_question_{0}", language));
    }
}

TEST_F(Leaving, AVictoryIsSafeBeforeItsWindowIsLeftAndSoAreItsCrystals) {
    StartAtFirstShop(*this);
    const auto stored = [] { return Saves().TryReadMainSaveSnapshot()->CurrencyBalance(); };
    // Leads to the shop before the last fight, so that winning it ends the regular rounds.
    LevelManager::Instance()->SkipRound(LevelManager::Instance()->MaxRound() - 1);
    WaitForShop(*this);
    StartFight(*this);
    CurrencyManager::Instance()->SetCurrency(60);
    WinFight(*this);
    // The game is closed while the settlement still stands, without a click on its window. The
    // victory must be on disk by then.
    WaitForState(*this, LevelState::Settlement);
    const auto light = [this] { return Find<DayNightTransition>().dayLightList.front()->color; };
    const Color night = light();
    Quit();
    StartAtTitle(*this);
    EXPECT_EQ(stored(), 60);
    // Nobody has to win the last fight twice: the run goes on without end.
    ContinueFromTitle(*this);
    WaitForState(*this, LevelState::Loot);
    EXPECT_TRUE(LevelManager::Instance()->IsEndlessMode());
    // Gives the light time to change, should continuing the run wrongly start a transition.
    Run(2);
    EXPECT_EQ(light(), night);
    PlayToNextShop(*this);
    WaitForShop(*this);
    EXPECT_EQ(LevelManager::Instance()->Round(), 12);
    EXPECT_EQ(CurrencyManager::Instance()->Currency(), 60);
    // Nothing is paid a second time when the run is given up.
    StartAtTitle(*this);
    Click(Find("Entries/Start"));
    Run(0.5);
    // This run can go on, so a new game has to be confirmed first.
    Click(Find("NewGameQuestion/EnsureContent/Buttons/Confirm"));
    WaitForScene(*this, TransitionManager::Instance()->campIndex);
    // The run's total is still 60 and all of it was credited at the victory, so giving the run up
    // adds 0.
    EXPECT_EQ(stored(), 60);
}

}  // namespace
}  // namespace game
