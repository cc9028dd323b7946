/*
 * Plays the rescue events in a running game: a guest arrives between two fights, stands on the
 * board, and either is kept alive and joins the camp or is beaten and flees. Begin forces one
 * event and wins the first fight, WaitForArrival lets the guest come in, and the tests then fight
 * on, quit or cut him short. What they check is read from the run state, from the saved progress
 * of the profile, and from what stands on the board. The planning of paths and schedules is tested
 * without an event in play, the schedules over 50 seeds each.
 */
#include "camp/event_objective_grid_unit.h"
#include "camp/in_run_event_manager.h"
#include "camp/npcs/npc_presentation_view.h"
#include "camp/protection_event_objective.h"
#include "camp/rescue/in_run_event_catalog.h"
#include "camp/rescue/in_run_event_panel.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "camp/rescue/in_run_event_planning.h"
#include "core/language/localization_kit.h"
#include "economy/storage_box_item.h"
#include "engine/audio/sound_system.h"
#include "engine/base/text.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/entities/player_controller.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "presentation/camera/camera_controller.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "save/save_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "tutorials/dialogue/dialogue_manager.h"
#include "tutorials/guide_system_toggle_resolver.h"
#include "ui/tooltips/tooltip_manager.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using Planning = InRunEventPlanning;
using testing::ElementsAre;
using testing::HasSubstr;

// The rectangle runs from -1 to 1 on both axes. A path lists the points to walk to, the goal last
// and the start left out.
TEST(RescuePath, GoesOverCornersOnlyWhenItMust) {
    const Rect dragon{-1, -1, 2, 2};
    // This line lies 0.005 inside the upper edge, at 1, and still counts as free. A planner that
    // took any touch for a crossing would add needless corners here.
    EXPECT_THAT(Planning::TryBuildAvoidancePath({-5, 0.995f}, {5, 0.995f}, dragon),
                ElementsAre(Vector2{5, 0.995f}));
    // Here the straight way is blocked. The upper corners cost a climb of 0.5, the lower ones a
    // descent of 1.5, so the path goes over the top.
    EXPECT_THAT(Planning::TryBuildAvoidancePath({-5, 0.5f}, {2, 0.5f}, dragon),
                ElementsAre(Vector2{-1, 1}, Vector2{1, 1}, Vector2{2, 0.5f}));
    EXPECT_THAT(Planning::TryBuildAvoidancePath({-5, 0}, {0, 0}, dragon), ElementsAre());
}

class Rescue : public PlayFixture {
protected:
    void SetUp() override { StartOnOpenBoard(*this); }

    InRunEventManager& Events() { return Find<InRunEventManager>(); }
    // Speaks of the first scheduled event of the run, whichever guest is active, and throws when
    // nothing has been scheduled.
    InRunEventLifecycle Outcome() {
        return static_cast<InRunEventLifecycle>(Events().RunState()->ScheduledEvents.at(0).Lifecycle);
    }

    // Wins the first fight, after which the event is due.
    void Begin(const std::string& eventId) {
        // The assertions here end only this method, not the test that calls it. That is why
        // callers wrap it in ASSERT_NO_FATAL_FAILURE.
        std::string message;
        ASSERT_TRUE(Events().DebugForceSchedule(eventId, 2, message));
        StartFight(*this);
        WinFight(*this);
        PlayToState(*this, LevelState::Event);
        ASSERT_EQ(LevelManager::CurrentState(), LevelState::Event);
    }

    ProtectionEventObjective& WaitForArrival() {
        // The shop follows once the arrival is over. The reference is good only as long as the
        // guest is there; tests that look on after he has left keep it in a Ref, which turns false
        // then.
        WaitForState(*this, LevelState::Shop, 40);
        Run(2);
        return *Ref(Events().ActiveObjective());
    }

    static std::string TooltipText() {
        std::string all;
        const TooltipDisplayer& panel = *TooltipManager::Instance()->geneTooltipDisplayer;
        if (panel.IsShown())
            for (const Label* label : panel.UIPanel->GetAllBelow<Label>()) all += label->Text() + "\n";
        return all;
    }

    void QuitAndContinue() {
        GuideSystemToggleResolver::MarkTutorialCompletedAndSave();
        Quit();
        Start({.scene = "MainMenu"});
        SaveManager::Instance()->ContinueGame();
        // Without this wait the caller would look for things while the scene is still being
        // replaced. What it found before quitting belongs to the old scene, so it must be looked
        // up again.
        ASSERT_TRUE(RunUntil([] { return !SaveManager::Instance()->IsReloadingScene(); }));
    }

    static DamageInfo EnemyHit(std::int32_t damage) {
        DamageInfo hit;
        hit.damage = damage;
        hit.sourceKind = DamageSourceKind::EnemyAttack;
        return hit;
    }
};

// Whoever is sent to the antiquarian must know him when they meet.
TEST_F(Rescue, GuestsBearTheNamesThatOtherTextsUse) {
    struct Mention {
        std::string_view npcId, table, key, word;
    };
    for (const Mention& mention :
         {Mention{"Antiquarian", "UI_Unlock", "WeaponStand_TokenLocked", "antiquarian"},
          Mention{"AltarRestorer", "UI_Teleport", "SceneLocked_NeedRestorer", "restorer"},
          Mention{"Illusionist", "UI_Unlock", "SkinSelection_Gift", "illusionist"},
          Mention{"BlackSmith", "Dialogue_NPC", "UI_CampFunctionUnlockNeedBlacksmith", "smith"}}) {
        // The text must hold the word as it stands, in small letters, while the name may have a
        // capital: "Brann the Smith" is lowered to "brann the smith" before "smith" is sought.
        EXPECT_THAT(LocalizationKit::GetLocalizedText(mention.table, mention.key), HasSubstr(mention.word));
        const std::string name = InRunEventCatalog::GetByNpcId(mention.npcId)->NpcName();
        EXPECT_THAT(ToLower(name), HasSubstr(mention.word));
    }
}

TEST_F(Rescue, WhoLivesThroughTwoFightsJoinsTheCamp) {
    ASSERT_NO_FATAL_FAILURE(Begin("RescueBlackSmith"));
    EXPECT_TRUE(GameplayInputGate::IsLocked());
    Run(3);
    SavePicture("rescue_arrival");
    const Ref<ProtectionEventObjective> smith = WaitForArrival();
    EXPECT_FALSE(GameplayInputGate::IsLocked());
    const std::vector<Vector2Int> cells = CellsHeldBy(*smith->GridUnit());
    ASSERT_EQ(cells.size(), 1u);
    Drag(AimAtCell(cells[0]), AimAtCell({0, 0}));
    EXPECT_EQ(CellsHeldBy(*smith->GridUnit()), cells);

    MoveTo(AimAtCell(cells[0]));
    Run(0.3);
    SavePicture("rescue_tooltip");
    EXPECT_THAT(TooltipText(), HasSubstr("Brann the Smith"));
    EXPECT_THAT(TooltipText(), HasSubstr("Fights left: 2."));

    StartEmptyFight(*this);
    const Vector2 place = smith->Transform().Position().XY();
    PlayerController& princess = Find<PlayerController>();
    princess.TeleportTo(place + Vector2{1.2f, 0});
    HoldKey('a');
    Run(0.6);
    ReleaseKey('a');
    EXPECT_GT(princess.BodyPosition().x, place.x + 0.5f) << "She walks through him.";
    CeaseFire(*this);
    // Normalizing his position gives the direction from the origin to him, so the enemy starts on
    // his far side, 1.2 away.
    PutEnemy(*this, "Common", place + place.Normalized() * 1.2f);
    ASSERT_TRUE(RunUntil([&] { return smith->Hp() < smith->MaxHp(); }));
    Run(0.3);
    SavePicture("rescue_attacked");
    WinFight(*this);
    PlayToNextShop(*this);
    EXPECT_FALSE(InRunEventPersistence::IsNpcRescued("BlackSmith"));

    StartFight(*this);
    WinFight(*this);
    EXPECT_TRUE(InRunEventPersistence::IsNpcRescued("BlackSmith"));
    EXPECT_TRUE(InRunEventPersistence::IsAssistantRobotAvailable());
    EXPECT_EQ(Outcome(), InRunEventLifecycle::Succeeded);
    const Rect screen{0, 0, 1280, 720};
    // He may be destroyed between two frames of the walk, so the Ref is asked before his view is
    // used.
    const auto hasLeftThePicture = [&] {
        return !smith || !screen.Contains(Aim(*smith->PresentationView()).Pixel(World()));
    };
    ASSERT_TRUE(RunUntil(hasLeftThePicture, 30));
    EXPECT_TRUE(RunUntil([] { return !GameplayInputGate::IsLocked(); }, 0.7))
        << "She waits for somebody whom nobody sees, and clicks on the chests do nothing.";
    EXPECT_FALSE(smith);
    EXPECT_EQ(UnitOnCell(cells[0]), nullptr);
}

TEST_F(Rescue, OnlyMonstersHurtAndTheBeatenOneFlees) {
    ASSERT_NO_FATAL_FAILURE(Begin("RescueCook"));
    const Ref<ProtectionEventObjective> cook = WaitForArrival();
    const std::vector<Vector2Int> cells = CellsHeldBy(*cook->GridUnit());
    ASSERT_EQ(cells.size(), 2u);
    StartEmptyFight(*this);
    DamageInfo friendly = EnemyHit(5), deadly = EnemyHit(cook->MaxHp() + 7), late = EnemyHit(5),
               bite = EnemyHit(5);
    // The kind still says enemy attack, but the source object is the dragon, and that alone must
    // turn the hit away.
    friendly.sourceObj = DragonUnit().Object();
    EXPECT_EQ(cook->TakeCombatDamageWithResult(friendly), HostDamageResult{});
    // Whoever keeps him may be looking elsewhere.
    const auto playing = [] { return SoundSystem::Shared().PlayingCount(); };
    int soundsBefore = playing();
    EXPECT_EQ(cook->TakeCombatDamageWithResult(bite), (HostDamageResult{5, 5, false, true}));
    EXPECT_GT(playing(), soundsBefore);
    Run(1);
    soundsBefore = playing();
    // The first number is the damage asked for, the second the life that was left to lose. With 30
    // life the bite of 5 leaves 25, so a hit of 37 gives 37 and 25.
    EXPECT_EQ(cook->TakeCombatDamageWithResult(deadly),
              (HostDamageResult{cook->MaxHp() + 7, cook->MaxHp() - 5, true, true}));
    EXPECT_GT(playing(), soundsBefore);
    EXPECT_EQ(cook->TakeCombatDamageWithResult(late), HostDamageResult{});
    EXPECT_EQ(Outcome(), InRunEventLifecycle::Failed);
    // The cell is given up at once, while his figure has up to 3.1 seconds to run off.
    EXPECT_EQ(UnitOnCell(cells[0]), nullptr);
    EXPECT_TRUE(RunUntil([&] { return !cook; }, 3.1));
    EXPECT_FALSE(InRunEventPersistence::IsNpcRescued("Cook"));
}

TEST_F(Rescue, AContinuedRunReplaysTheArrivalAndLaterKeepsTheWounds) {
    ASSERT_NO_FATAL_FAILURE(Begin("RescueMage"));
    // A copy, since it is compared with what the run holds after it has been quit and loaded
    // twice.
    const ActiveProtectionEventState planned = Events().RunState()->ActiveProtection;
    ASSERT_NO_FATAL_FAILURE(QuitAndContinue());
    EXPECT_EQ(LevelManager::CurrentState(), LevelState::Event);
    EXPECT_TRUE(Find<CameraController>().openChunkCamera->IsEnabled()) << "The whole board is to be seen.";
    const std::vector<Vector2Int> cells = CellsHeldBy(*WaitForArrival().GridUnit());
    ASSERT_EQ(cells.size(), 2u);
    EXPECT_EQ(cells[0], planned.BaseGridPosition);

    StartEmptyFight(*this);
    DamageInfo hit = EnemyHit(8);
    Events().ActiveObjective()->TakeCombatDamage(hit);
    WinFight(*this);
    PlayToNextShop(*this);
    ASSERT_NO_FATAL_FAILURE(QuitAndContinue());
    ASSERT_NE(Events().ActiveObjective(), nullptr);
    EXPECT_EQ(Events().ActiveObjective()->Hp(), planned.CurrentHp - 8);
    EXPECT_EQ(Events().ActiveSurvivedRounds(), 1);
    EXPECT_EQ(CellsHeldBy(*Events().ActiveObjective()->GridUnit()), cells);
    // Continuing twice must not count as starting battles: the profile still knows of one.
    EXPECT_EQ(InRunEventPersistence::LoadPermanentState().TotalBattleStarts, 1);
}

TEST_F(Rescue, OneWhoseThanksAreCutShortByTheNextRescueStillLeaves) {
    ASSERT_NO_FATAL_FAILURE(Begin("RescueBlackSmith"));
    const Ref<ProtectionEventObjective> smith = WaitForArrival();
    // The smith needs two fights. The first is won here, the second below, after the cook has been
    // scheduled, so that the thanks and the next arrival fall together.
    StartFight(*this);
    WinFight(*this);
    PlayToNextShop(*this);
    std::string message;
    ASSERT_TRUE(Events().DebugForceSchedule("RescueCook", 1, message));
    StartFight(*this);
    WinFight(*this);
    ASSERT_TRUE(GameplayInputGate::IsLocked());
    ASSERT_TRUE(Events().TryBeginScheduledEventBeforeNextRound());
    EXPECT_EQ(WaitForArrival().EventId(), "RescueCook");
    EXPECT_FALSE(smith);
    EXPECT_FALSE(GameplayInputGate::IsLocked());
}

TEST_F(Rescue, AnArrivalThatIsCutShortHoldsNeitherControlsNorActor) {
    ASSERT_NO_FATAL_FAILURE(Begin("RescueBlackSmith"));
    // On the way in, while speaking, and on the way to the place.
    for (const double seconds : {0.2, 2.5, 60.0}) {
        SCOPED_TRACE(seconds);
        const Ref<NpcPresentationView> actor = World().FindFirst<NpcPresentationView>();
        bool hasSpoken = false;
        // True in the one frame in which speaking stops: the exchange hands back what the last
        // frame saw and stores what this one sees. Before the first word both are false, so
        // silence at the start doesn't count as the end.
        const auto hasFinishedSpeaking = [&] {
            const bool speaks = Find<DialogueManager>().IsDialoguePlaying();
            return std::exchange(hasSpoken, speaks) && !speaks;
        };
        // The short waits must run out in the midst of things; only the wait of 60 seconds may end
        // by the condition.
        EXPECT_EQ(RunUntil(hasFinishedSpeaking, seconds), seconds > 10);
        Step(3);
        ASSERT_TRUE(actor && GameplayInputGate::IsLocked());
        Events().SetEnabled(false);
        Step();
        EXPECT_FALSE(actor || GameplayInputGate::IsLocked());
        // The continued run begins the arrival anew, so the next pass of the loop can cut it at a
        // later moment.
        ASSERT_NO_FATAL_FAILURE(QuitAndContinue());
    }
    EXPECT_EQ(WaitForArrival().EventId(), "RescueBlackSmith");
}

TEST_F(Rescue, ATowerMakesRoomButAnObstacleDoesNot) {
    ASSERT_NO_FATAL_FAILURE(Begin("RescueBlackSmith"));
    const Vector2Int cell = Events().RunState()->ActiveProtection.BaseGridPosition;
    PutUnit(*this, "T_Pistol", cell);
    ProtectionEventObjective& smith = WaitForArrival();
    EXPECT_EQ(UnitOnCell(cell), smith.GridUnit());
    EXPECT_NE(World().FindFirst<StorageBoxItem>(), nullptr);

    DamageInfo hit = EnemyHit(1000);
    smith.TakeDamage(hit);
    ASSERT_NO_FATAL_FAILURE(Begin("RescueBlackSmith"));
    PutObstacle(*this, "O_Stone", Events().RunState()->ActiveProtection.BaseGridPosition);
    WaitForState(*this, LevelState::Shop, 40);
    Run(1);
    SavePicture("rescue_failed");
    EXPECT_EQ(Outcome(), InRunEventLifecycle::Failed);
    // It lies over all other windows, so none may open beneath it.
    for (const std::int32_t key : {key::kTab, key::kEscape}) {
        PressKey(key);
        EXPECT_FALSE(TimeManager::Instance()->IsPaused());
    }
    EXPECT_FALSE(Find<InRunEventPanel>().Object().IsActive());
    EXPECT_FALSE(GameplayInputGate::IsLocked());
}

TEST_F(Rescue, EventsAreScheduledApartWithinTheirWavesAndEverybodyHasWordsAndAPicture) {
    InRunEventPermanentState progress;
    progress.RescuedNpcs = {{"BlackSmith", 2, true}};
    InRunEventRunState run;
    run.BattleOrdinal = 3;
    for (std::int32_t seed = 0; seed < 50; ++seed) {
        const auto schedule = Planning::BuildGuaranteedSchedule(progress, run, seed);
        ASSERT_EQ(schedule.size(), 2u);
        // Waves 3 and 5 would do, 3 and 4 would not.
        EXPECT_GE(schedule[1].TriggerWave - schedule[0].TriggerWave, 2);
        for (const ScheduledInRunEventState& entry : schedule) {
            EXPECT_GE(entry.TriggerWave, InRunEventCatalog::Get(entry.EventId)->MinimumWave);
            EXPECT_LE(entry.TriggerWave, InRunEventCatalog::Get(entry.EventId)->MaximumWave);
        }
    }
    for (const InRunEventDefinition& event : InRunEventCatalog::All()) {
        EXPECT_FALSE(event.GetIntroDialogueGroups().empty() || event.GetSuccessDialogueGroups().empty())
            << event.EventId;
        EXPECT_NE(InRunEventNpcVisualCatalog::Get(event.NpcId), nullptr) << event.EventId;
    }
}

// Whoever comes while another one is still being protected has to wait.
TEST_F(Rescue, HoweverManyComeTheLastOneCanStillBeSavedInTheRun) {
    constexpr std::int32_t kLastFight = 12;
    const auto& events = InRunEventCatalog::All();
    std::size_t most = 0;
    // Each bit of the mask stands for one event: 5, binary 101, means that the first and the third
    // guest are rescued already. So each possible mix of rescued and missing guests is planned
    // for.
    for (std::uint32_t rescued = 0; rescued < 1u << events.size(); ++rescued) {
        InRunEventPermanentState progress;
        progress.CampWeaponGuideCompleted = true;
        for (std::size_t i = 0; i < events.size(); ++i)
            if ((rescued >> i) & 1) progress.RescuedNpcs.push_back({events[i].NpcId, 2, true});
        progress.VictoriousBattleOrdinals = {1};
        InRunEventRunState run;
        run.BattleOrdinal = 20;
        for (std::int32_t seed = 0; seed < 50; ++seed) {
            const auto schedule = Planning::BuildGuaranteedSchedule(progress, run, seed);
            most = std::max(most, schedule.size());
            std::int32_t next = 0;
            // next is the first wave free for another guest. One due at wave 2 with two rounds
            // makes it max(0, 2) + 2 = 4; a second with two rounds, due at wave 3, waits until 4
            // and makes it 6, so the last fight needed is 5.
            for (const ScheduledInRunEventState& entry : schedule)
                next = std::max(next, entry.TriggerWave) +
                       InRunEventCatalog::Get(entry.EventId)->RequiredSurvivalRounds;
            ASSERT_LE(next - 1, kLastFight) << schedule.back().EventId;
        }
    }
    // Without this the test would also pass if the planner scheduled little or nothing.
    EXPECT_GE(most, 4u);
}

}  // namespace
}  // namespace game
