/*
 * Checks telemetry in three layers: the journal's files, the events a recorder makes of calls, and
 * the journal a played game leaves behind. The first tests feed lines straight to
 * LocalTelemetryJournal and look at counts and files after waiting for its writer. The next pass
 * every event through its JSON text into an Events list and compare short briefs, a name plus its
 * telling word. The last switch local telemetry on in the preferences, play rounds and read the
 * files back into the same kind of list.
 */
#include "catalog/records/skill_data.h"
#include "diagnostics/telemetry/local_telemetry.h"
#include "diagnostics/telemetry/local_telemetry_journal.h"
#include "diagnostics/telemetry/telemetry_recorder.h"
#include "economy/coin_manager.h"
#include "economy/storage_box_controller.h"
#include "engine/base/scope_exit.h"
#include "engine/base/text.h"
#include "engine/storage/persistent_directory.h"
#include "engine/storage/preferences.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"
#include "testing/machine_player.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <algorithm>
#include <csignal>
#include <thread>

namespace game {
namespace {

using namespace ::testing;
using Journal = LocalTelemetryJournal;
using Lines = std::vector<std::string>;

const std::string kSession(32, 'a');

// The writer has a thread of its own. The limit only ends a test that has failed.
bool WaitForWriter(FunctionRef<bool()> condition) {
    // 12,000 tries of 5 ms make at least a minute. The condition is asked before the first sleep,
    // so one that already holds costs no time.
    for (int tries = 0; tries < 12'000; ++tries) {
        if (condition()) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return false;
}

// Disposing ends the intake but not the writing: lines already queued still reach the disk, so
// counts and files are settled once the writer has stopped. A failed ASSERT leaves this function
// only, and the calling test goes on.
void Finish(Journal& journal) {
    journal.Dispose();
    ASSERT_TRUE(WaitForWriter([&] { return !journal.IsWriting(); }));
}

// With digest, tab and line end it takes that many bytes.
std::string LineOf(std::size_t bytes) {
    // The 66 are 64 digits of the digest, the tab and the line end; the 3 are the UTF-8 bytes of
    // the first character, which tells bytes from characters. LineOf(400) is thus a text of 334
    // bytes with 331 x. Below 69 the unsigned subtraction would wrap.
    return "龙" + std::string(bytes - 66 - 3, 'x');
}

// ---- the files

TEST(JournalFiles, ALineProvesItself) {
    const std::string line = Journal::Frame("{}");
    EXPECT_EQ(line, "44136FA355B3678A1146AD16F7E8649E94FB4FC21FE77E8310C060F61CAAFF8A\t{}");
    std::string json;
    EXPECT_TRUE(Journal::TryReadFrame(line, json));
    EXPECT_EQ(json, "{}");
    // In turn: a digest in small letters, a text that no longer matches its digest, a digest and
    // tab with nothing behind them, and an empty line.
    for (const std::string& bad : {ToLower(line), line + " ", line.substr(0, 65), std::string()})
        EXPECT_FALSE(Journal::TryReadFrame(bad, json)) << bad;
    // The id keeps its 32 characters, three replaced by a step out of the folder, so its length
    // alone can't be the reason for the refusal.
    EXPECT_THROW(Journal(PersistentDirectory(), "../" + kSession.substr(3), {}), Error);
}

// Both limits count the whole framed line, not just its JSON. A line may fill the memory limit
// exactly, and one byte more is refused.
TEST(JournalFiles, MemoryAndSegmentsAreBoundInBytes) {
    Journal small(PersistentDirectory() / "small", kSession, {.memory = 1000});
    EXPECT_FALSE(small.TryEnqueue(""));
    EXPECT_FALSE(small.TryEnqueue(LineOf(1001)));
    EXPECT_TRUE(small.TryEnqueue(LineOf(1000)));
    Finish(small);
    EXPECT_FALSE(small.TryEnqueue("{}"));
    // Three calls were refused, the empty line, the oversized one and the one after the end, yet
    // the count of dropped lines is 2.
    EXPECT_EQ(std::pair(small.Written(), small.Dropped()), std::pair(1L, 2L));

    const FilePath folder = PersistentDirectory() / "cut";
    Journal cut(folder, kSession, {.segment = 1000});
    // With 1000 bytes to a segment, 400 and 400 share the first file, and the third 400 would make
    // 1200, so it opens the second. 1500 fits no segment and gets a file to itself instead of
    // being dropped or split; 100 then starts the fourth.
    for (const std::size_t size : {400, 400, 400, 1500, 100}) cut.TryEnqueue(LineOf(size));
    Finish(cut);
    std::vector<std::int64_t> lengths;
    for (const FileInfo& file : ListFiles(folder)) lengths.push_back(file.length);
    EXPECT_THAT(lengths, ElementsAre(800, 400, 1500, 100));

    // The same session id leads to the same file names. The journal must fail rather than append
    // to or overwrite what is there, so the first file keeps its 800 bytes.
    Journal again(folder, kSession, {});
    again.TryEnqueue("{}");
    Finish(again);
    EXPECT_EQ(again.Failure(), "IOException");
    EXPECT_EQ(FileLength(folder / (kSession + "-0.jsonl")), 800);
}

// The file size limit of the process stands in for a full disk. Two lines of 400 bytes fit below
// 1000 and the third doesn't; it and the seven after it count as dropped, and nothing stays
// queued.
TEST(JournalFiles, ADiskThatRefusesEndsItAndEveryLostLineIsCounted) {
    Journal journal(PersistentDirectory(), kSession, {});
    {
        rlimit before{};
        getrlimit(RLIMIT_FSIZE, &before);
        // Going over the limit raises SIGXFSZ, which by default ends the process. Ignored, it lets
        // the write fail with an error the journal can handle.
        const auto handler = std::signal(SIGXFSZ, SIG_IGN);
        // Limit and handler hold for the whole process, so both are put back on leaving the block,
        // before the checks below and any other test.
        const ScopeExit restore([&] {
            setrlimit(RLIMIT_FSIZE, &before);
            std::signal(SIGXFSZ, handler);
        });
        const rlimit full{1000, before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &full);
        for (int i = 0; i < 10; ++i) journal.TryEnqueue(LineOf(400));
        // The wait must lie inside the block, or the limit could be lifted before the writer
        // reaches it. Nobody disposes the journal here: the writer has to stop by itself after the
        // failure.
        WaitForWriter([&] { return !journal.IsWriting(); });
    }
    EXPECT_EQ(journal.Failure(), "IOException");
    EXPECT_EQ(std::tuple(journal.Written(), journal.Dropped(), journal.QueuedBytes()), std::tuple(2, 8, 0));
}

// ---- the events

std::string TextAt(const JsonValue& object, std::string_view name) {
    // A missing member gives an empty text, while one that is present but null gives "null".
    // Numbers and arrays come back as their JSON, so 7 reads "7".
    const JsonValue* value = object.Find(name);
    return !value ? "" : value->IsText() ? value->AsText() : WriteJson(*value);
}

// The event's name, and the word that tells it from its like.
std::string Brief(const JsonValue& event) {
    // The words are added in the order of the list, each only if the payload has it. Every event
    // must carry a payload, since it is dereferenced unchecked.
    std::string brief = TextAt(event, "event_name");
    for (const char* word : {"capture_reason", "outcome", "source_content_id", "restore_context_quality",
                             "milestone", "choice_kind"})
        if (const std::string value = TextAt(*event.Find("payload"), word); !value.empty())
            brief += " " + value;
    return brief;
}

// Holds all events for good and marks how far Take has read. Payloads and Last search the whole
// list, so they still find events that were already taken.
class Events {
public:
    // Those since the last call.
    Lines Take() {
        Lines briefs;
        for (; taken_ < all.size(); ++taken_) briefs.push_back(Brief(all[taken_]));
        return briefs;
    }
    std::vector<JsonValue> Payloads(std::string_view brief) const {
        std::vector<JsonValue> found;
        for (const JsonValue& event : all)
            if (Brief(event).starts_with(brief)) found.push_back(*event.Find("payload"));
        return found;
    }
    // The placeholder text makes a comparison fail with a message that says why, instead of
    // reading from an empty list.
    std::string Last(std::string_view brief, std::string_view name) const {
        const auto found = Payloads(brief);
        return found.empty() ? "no such event" : TextAt(found.back(), name);
    }

    std::vector<JsonValue> all;

private:
    std::size_t taken_ = 0;
};

// Drives a recorder by direct calls, or by way of GameTelemetry once a test has made it the
// receiver. The destructor takes it out again before the members die, so no later call reaches a
// dead recorder.
class JournalEvents : public PlayFixture {
protected:
    ~JournalEvents() override { GameTelemetry::SetReceiver(nullptr); }

    // Leaves run and wave open and discards what their start has told, so that a test sees only
    // its own events.
    void BeginWave() {
        recorder.BeginRun("run");
        recorder.WaveStarted(0, true);
        events.Take();
    }

    // Must stay declared before the recorder, whose sink writes into it: members are destroyed in
    // reverse order, so the list outlives the recorder.
    Events events;
    TelemetryRecorder recorder{
        [this](TelemetryEvent& event) { events.all.push_back(ParseJson(event.ToJson())); }, [] { return 0; }};
};

// Damage commits nest, and only the outermost end releases what was held back. The wave is then
// told before the run, though EndRun was called first, and the hit of 7 that came in between is
// still part of the ledger. Of the wave's two ends, one is told.
TEST_F(JournalEvents, WhatEndsDuringAHitIsToldAfterIt) {
    BeginWave();
    recorder.BeginDamageCommit();
    recorder.BeginDamageCommit();
    recorder.PhaseEntered(LevelState::Loot, 0);
    recorder.EndRun("victory_exit");
    recorder.WaveEnded("cleared", true);
    recorder.WaveEnded("cleared", false);
    // No checkpoint can be taken in the middle of a hit. The old text must be emptied, or a save
    // would carry a place in the journal that isn't its own.
    TelemetryCheckpointText text = "old";
    recorder.AttachCheckpoint(text);
    EXPECT_EQ(text, "");
    recorder.EndDamageCommit();
    EXPECT_THAT(events.Take(), ElementsAre("build_snapshot wave_end_before_reentrant_cleanup"));
    // A hit without a source is booked under "unknown" instead of being lost.
    recorder.DamageCommitted("", 7, false, true);
    recorder.EndDamageCommit();
    EXPECT_THAT(events.Take(), ElementsAre("run_integrity_changed", "combat_source_summary unknown",
                                           "build_snapshot wave_ended", "wave_ended cleared",
                                           "build_snapshot run_ended", "run_ended victory_exit"));
}

TEST_F(JournalEvents, TheLedgerIsBoundAndANewRunEndsTheOld) {
    BeginWave();
    // 1024 summaries come out: 1023 sources with a line each and one for the remaining 77. Their
    // sum, 77 times 2,147,483,647, is 165,356,240,819, far beyond 32 bits, so the ledger has to
    // add in 64.
    for (int source = 0; source < 1100; ++source)
        recorder.DamageCommitted(std::to_string(source), std::numeric_limits<std::int32_t>::max(), false,
                                 true);
    recorder.WaveEnded("cleared", false);
    EXPECT_EQ(events.Payloads("combat_source_summary").size(), 1024u);
    EXPECT_EQ(events.Last("combat_source_summary other_overflow", "applied_hp_damage"),
              std::to_string(77 * 2147483647L));

    recorder.WaveStarted(1, true);
    events.Take();
    // Beginning the run that is already going tells nothing. Another id first closes the open
    // wave, then the old run, and only then starts the new one.
    recorder.BeginRun("run");
    recorder.BeginRun("next");
    EXPECT_THAT(events.Take(),
                ElementsAre("wave_ended abandoned", "run_ended replaced_by_new_run", "run_started"));
    // From 3 to 0 only -3 of the requested -10 was applied, which leaves -7 as clamped.
    recorder.CoinChanged({.before = 3, .requested = -10, .after = 0});
    EXPECT_EQ(events.Last("economy_transaction", "clamped_amount"), "-7");
    // JSON has no form for NaN. The failure is counted and must not get out to the game.
    recorder.Record("broken", [] { return JsonValue(std::nanf("")); });
    EXPECT_EQ(recorder.AdapterErrors(), 1);
}

TEST_F(JournalEvents, RestoresAreLinkedPartialOrFailed) {
    BeginWave();
    recorder.Milestone("first");
    TelemetryCheckpointText saved;
    recorder.AttachCheckpoint(saved);
    events.Take();
    // The milestone at the end shows whether the old ones were carried over: it is told again only
    // if the restored run doesn't know it yet.
    const auto restore = [&](std::string_view run, const TelemetryCheckpointText& text, bool success) {
        recorder.RestoreRequested(text);
        recorder.RestoreFinished(run, text, success);
        recorder.Milestone("first");
        return events.Take();
    };
    EXPECT_THAT(restore("run", saved, true), ElementsAre("wave_ended restarted", "restore_requested",
                                                         "restore_completed linked", "run_resumed"));
    const Lines partial{"restore_requested", "restore_completed partial", "run_resumed",
                        "run_milestone first"};
    // A checkpoint of another run can't be linked, nor can a text that isn't JSON. Both still
    // resume the run, but without its milestones. The broken text is handed over twice, at the
    // request and at the finish, and two errors are counted.
    EXPECT_EQ(restore("other", saved, true), partial);
    EXPECT_EQ(restore("run", "{broken", true), partial);
    EXPECT_EQ(recorder.AdapterErrors(), 2);
    // After a failed restore even the milestone is ignored, and capturing stays off until a new
    // run begins.
    EXPECT_THAT(restore("run", saved, false), ElementsAre("restore_requested", "restore_failed"));
    EXPECT_FALSE(recorder.IsCapturing());
    recorder.BeginRun("fresh");
    EXPECT_TRUE(recorder.IsCapturing());
}

// Covers the offer and its answer first, then the units in a snapshot: one on the board, one in
// the tray, and none at all while a unit is in transition.
TEST_F(JournalEvents, ChoicesAndSnapshotsTellWhatThePlayerHad) {
    StartOnOpenBoard(*this);
    GameTelemetry::SetReceiver(&recorder);
    recorder.BeginRun("run");
    // The empty option is skipped and takes no number, so the last skill gets slot 1 rather than
    // 2.
    const engine::Ref<SkillDataSO> options[] = {SkillRecord("S_Dice"), nullptr,
                                                SkillRecord("S_OffshoreVault")};
    const auto choice = GameTelemetry::PresentSkills(options, 1, true);
    EXPECT_THAT(events.Last("choice_presented", "candidates"),
                HasSubstr(R"("content_id":"S_OffshoreVault","slot_index":1)"));
    // A repeated index, one past the two options and two picks at once make the three errors. {1}
    // then resolves the choice, and the late {0} neither changes it nor counts as an error.
    for (const std::vector<int>& indices : {std::vector{0, 0}, {2}, {0, 1}, {1}, {0}})
        GameTelemetry::ResolveChoice(choice, "select", indices);
    EXPECT_EQ(recorder.AdapterErrors(), 3);
    EXPECT_EQ(events.Last("choice_resolved", "selected_option_ids"), "[\"" + choice->OptionIds[1] + "\"]");

    const GridUnit& pistol = PutUnit(*this, "T_Pistol", {1, 1});
    DropIntoTray(*this, "P_GoldRing");
    recorder.PhaseEntered(LevelState::Shop, 0);
    // Taken as a copy, because Payloads returns a temporary list that is gone after this
    // statement.
    const JsonValue::Array units = events.Payloads("build_snapshot").back().Find("units")->Items();
    ASSERT_EQ(units.size(), 3u);
    EXPECT_EQ(units[1].Find("occupied_cells")->Items().size(), CellsHeldBy(pistol).size());
    // The three texts are joined into one comparison: a stored item has the context "Stored" and
    // holds no cells of the board.
    EXPECT_EQ(
        TextAt(units[2], "content_id") + TextAt(units[2], "context") + TextAt(units[2], "occupied_cells"),
        "P_GoldRingStored[]");
    // As long as this object lives, units count as being in transition. The recorder then reports
    // that it has no snapshot instead of writing a half-moved state.
    const auto moving = StorageBoxController::Instance()->BeginUnitTransition();
    recorder.PhaseEntered(LevelState::Shop, 0);
    EXPECT_EQ(events.Take().back(), "snapshot_unavailable shop_entered");
}

TEST_F(JournalEvents, ACombinationNamesTheUnitItMade) {
    StartOnOpenBoard(*this);
    GameTelemetry::SetReceiver(&recorder);
    recorder.BeginRun("run");
    PutUnit(*this, "T_GrenadeLauncher", {1, 1});
    Find<CoinManager>().SetCoin(50);
    // Buying the same unit onto the first one combines the two; the 50 coins are there so the
    // purchase can be paid.
    BuyOnto(*this, "T_GrenadeLauncher", Board().GridPosToWorldPos({1, 1}));
    Run(1);
    const auto combinations = events.Payloads("combination_committed");
    ASSERT_EQ(combinations.size(), 1u);
    const JsonValue& result = *combinations[0].Find("result");
    const auto towers = World().FindAll<TowerBase>();
    const auto made = std::ranges::find(towers, TextAt(result, "content_id"), &TowerBase::ContentId);
    ASSERT_NE(made, towers.end()) << WriteJson(result);
    // The event must name the tower that now stands on the field, by the id that tower itself
    // carries.
    EXPECT_EQ(TextAt(result, "logical_unit_id"), (*made)->UnitState()->Id().ToString());
}

// The damage must be booked before the wave's end is told, although that same hit causes the end.
TEST_F(JournalEvents, TheHitThatClearsAWaveIsInItsLedger) {
    StartOnOpenBoard(*this);
    GameTelemetry::SetReceiver(&recorder);
    recorder.BeginRun("run");
    // With the towers silent, the hit below is the only source of damage, which leaves a single
    // summary.
    CeaseFire(*this);
    StartWaveOf(*this, {{.ID = "Common", .Count = 1}});
    ASSERT_TRUE(RunUntil([] { return !EnemiesOnField().empty(); }, 30));
    events.Take();
    // Read before the hit, as the enemy may be gone afterwards. The ledger must show this health
    // and not the million dealt: what goes beyond it isn't applied damage.
    const std::int64_t health = EnemiesOnField().front()->Hp();
    HitEnemy(*EnemiesOnField().front(), 1'000'000);
    WaitForState(*this, LevelState::Loot);
    EXPECT_THAT(events.Take(),
                IsSupersetOf({"build_snapshot wave_ended", "wave_ended cleared", "phase_entered"}));
    ASSERT_EQ(events.Payloads("combat_source_summary").size(), 1u);
    EXPECT_EQ(events.Last("combat_source_summary", "applied_hp_damage"), std::to_string(health));
    EXPECT_EQ(events.Last("combat_source_summary", "kills"), "1");
}

// ---- the journal of a game

class PlayedJournal : public PlayFixture {
protected:
    // A missing folder reads as an empty text, so it can be polled before the journal has written
    // anything.
    static std::string TextOfFiles() {
        std::string text;
        const FilePath folder = LocalTelemetry::JournalDirectory();
        if (FolderExists(folder))
            for (const FileInfo& file : ListFiles(folder)) text += ReadTextFile(folder / file.name);
        return text;
    }

    static Events ReadEndedJournal() {
        std::string text;
        EXPECT_TRUE(WaitForWriter([&] {
            text = TextOfFiles();
            // The files are read while the writer may still be at work. The line end makes sure
            // the last line is whole before its digest is checked.
            return text.find("session_ended") != std::string::npos && text.ends_with('\n');
        }));
        Events events;
        for (const std::string& line : Split(text, "\n", EmptyParts::Drop)) {
            std::string json;
            EXPECT_TRUE(Journal::TryReadFrame(line, json)) << line;
            events.all.push_back(ParseJson(json));
            // Numbers start at 1 and must match the position in the files. An event that failed or
            // was dropped leaves a gap, and every line after it would fail here.
            EXPECT_EQ(TextAt(events.all.back(), "event_seq"), std::to_string(events.all.size()));
        }
        return events;
    }
};

TEST_F(PlayedJournal, IsCompleteFromTheFirstShopToTheDefeat) {
    Preferences::Shared().SetInt(LocalTelemetry::EnabledKey, 1);
    StartAtFirstShop(*this);
    MachinePlayer player(*this, 1);
    ASSERT_TRUE(player.PlayRound());
    ASSERT_TRUE(SaveManager::Instance()->LoadLevel());
    ASSERT_TRUE(RunUntil([] { return !SaveManager::Instance()->IsGameplayRestoreBlocked(); }));
    WaitForShop(*this);
    player.Shop();
    // Noted before the fight starts, to be compared with the balance in the snapshot taken at that
    // moment.
    const std::int32_t coins = CoinManager::Instance()->Coin();
    StartFight(*this);
    Hurt(DragonUnit().Get<TowerBase>(), 1'000'000);
    WaitForState(*this, LevelState::Settlement);
    EXPECT_THAT(LocalTelemetry::Status(), EndsWith("丢弃 0，错误 0，正常"));
    Quit();

    Events events = ReadEndedJournal();
    const Lines told = events.Take();
    auto next = told.begin();
    for (const char* step :
         {"run_started", "build_snapshot shop_entered", "choice_presented shop_slot", "purchase_committed",
          "wave_started", "combat_source_summary", "wave_ended cleared", "choice_presented skill_or_token",
          "skill_loadout_changed", "checkpoint_persisted", "restore_requested", "restore_completed linked",
          "build_snapshot restore_completed", "wave_started", "wave_ended dragon_dead", "run_ended defeat",
          "session_ended"}) {
        // Each search goes on from the last match, so the steps must come in this order while
        // other events may lie between them. Comparing beginnings lets a step leave out the second
        // word, as with the source of a damage summary.
        next =
            std::find_if(next, told.end(), [&](const std::string& brief) { return brief.starts_with(step); });
        ASSERT_NE(next, told.end()) << step << " in\n" << Join(told, "\n");
    }
    EXPECT_EQ(events.Payloads("choice_resolved").size(),
              events.Payloads("choice_presented skill_or_token").size());
    EXPECT_EQ(events.Last("session_ended", "reason"), "application_quit");
    EXPECT_EQ(events.Last("build_snapshot combat_start_resolved", "spendable_coin"), std::to_string(coins));
    for (const JsonValue& snapshot : events.Payloads("build_snapshot"))
        EXPECT_EQ(TextAt(snapshot, "state_quality"), "supported_units_complete")
            << TextAt(snapshot, "capture_reason");

    // No coin comes or goes untold, and each purchase has its offer and its payment.
    std::map<std::string, std::string> paid;
    std::string balance;
    for (const JsonValue& event : events.all) {
        const JsonValue& change = *event.Find("payload");
        // Only a plain transaction must start where the last one ended. Other economy events may
        // set the balance anew; they aren't checked but give the next one its starting point.
        if (Brief(event) == "economy_transaction" && !balance.empty()) {
            EXPECT_EQ(TextAt(change, "before"), balance);
        }
        if (!Brief(event).starts_with("economy_")) continue;
        balance = TextAt(change, "after");
        paid[TextAt(change, "transaction_id")] = TextAt(change, "applied_delta");
    }
    for (const JsonValue& purchase : events.Payloads("purchase_committed")) {
        EXPECT_EQ(TextAt(purchase, "exposure_coverage"), "linked");
        // A price of 5 needs an applied change of "-5" under the same transaction id. An id
        // without a payment reads as an empty text here and fails.
        EXPECT_EQ(paid[TextAt(purchase, "transaction_id")], "-" + TextAt(purchase, "price_amount"));
    }
}

// Plays the same round with telemetry off and with a journal that can't write, and expects equal
// frames, coins and health.
TEST_F(PlayedJournal, AFullFolderOrNoJournalAtAllChangesNothingOfTheGame) {
    const auto playRound = [](GameDriver& game) {
        StartAtFirstShop(game);
        EXPECT_TRUE(MachinePlayer(game, 1).PlayRound());
        return std::tuple(game.World().Clock().Frame(), CoinManager::Instance()->Coin(),
                          DragonUnit().Get<TowerBase>().Hp());
    };
    {
        // The first round of a process loads templates, which shifts it by some frames.
        const TemporaryDataFolder scratch;
        GameDriver first;
        playRound(first);
    }
    // A driver of its own, since each further start of one draws other ids.
    GameDriver other;
    const auto plain = playRound(other);
    EXPECT_EQ(LocalTelemetry::Status(), "本地探针：关闭（无采集/无上传）");
    EXPECT_FALSE(FolderExists(LocalTelemetry::JournalDirectory()));
    other.Quit();

    const TemporaryDataFolder fresh;
    const FilePath old = LocalTelemetry::JournalDirectory() / "old.jsonl";
    CreateFolder(old.parent_path());
    WriteFile(old, "");
    // One old file of 64 MiB is enough to fill the folder; resizing it saves writing that many
    // bytes.
    std::filesystem::resize_file(old, 64 << 20);
    Preferences::Shared().SetInt(LocalTelemetry::EnabledKey, 1);
    const LogCapture log;
    EXPECT_EQ(playRound(*this), plain);
    ASSERT_TRUE(WaitForWriter([] { return LocalTelemetry::Status().ends_with("IOException"); }));
    Run(1);
    EXPECT_THAT(LocalTelemetry::Status(), StartsWith("本地探针：已写 0，"));
    // A lasting failure is logged once, not again for each lost event, and never as an error or
    // exception.
    EXPECT_EQ(std::ranges::count_if(
                  log.Entries(),
                  [](const LogEntry& entry) { return entry.message.starts_with("The local journal"); }),
              1);
    EXPECT_EQ(log.Count(LogType::Error) + log.Count(LogType::Exception), 0);

    // The next journal tells its own first loss, however many the last one had.
    LocalTelemetry::SetLocalEnabled(false);
    DeleteFile(old);
    LocalTelemetry::SetLocalEnabled(true);
    // No run was begun for this journal, so it reports one observed midway. The 5 MiB payload
    // after it is too large and becomes the single loss to be reported.
    GameTelemetry::PhaseEntered(LevelState::Loot, 1);
    GameTelemetry::Record("too_large", [] { return JsonValue(std::string(5 << 20, 'x')); });
    Run(0.3);
    Quit();
    EXPECT_TRUE(WaitForWriter([] { return TextOfFiles().find("session_ended") != std::string::npos; }));
    EXPECT_THAT(TextOfFiles(),
                AllOf(HasSubstr("run_observed"), HasSubstr(R"("dropped_since_last_report":1})")));
}

}  // namespace
}  // namespace game
