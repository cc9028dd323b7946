#include "economy/currency_manager.h"
#include "economy/pickups.h"
#include "engine/base/guid.h"
#include "engine/base/log.h"
#include "engine/storage/persistent_directory.h"
#include "field/entities/field_item.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "process.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/setup/teleport_panel.h"
#include "save/format/save_file_policy.h"
#include "save/format/save_format.h"
#include "save/save_manager.h"
#include "skills/skill_ui_manager.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "trial.h"

#include <filesystem>

namespace game::autoplay {
namespace {

// A game that is killed sooner has hardly started; in the longer time a weak player ends a run or two.
constexpr int kEarliestKillMilliseconds = 20, kLatestKillMilliseconds = 6000;
// Steps of a Tripwire; a save has three.
constexpr int kMostStepsBeforeKill = 30;
// The profile is saved, and the run's file deleted.
constexpr int kStepsOfSettlement = 4;
// For more runs than any trial begins, and less than a purse holds.
constexpr std::int32_t kCrystalsForFees = 9000;
constexpr const char* kDefeatSignal = "defeat.signal";
constexpr int kKillsBetweenSpoiledRuns = 5;

// A checkpoint doesn't hold where she stands, but some bonuses go by it.
constexpr const char* kPrincessFile = "princess.json";
constexpr const char* kTrayEntry = "StorageItems";

JsonValue AskChild(Options options, const std::string& trial, const FilePath& folder) {
    options.trial = trial;
    options.dataFolder = folder;
    options.pictures.clear();
    const Outcome outcome = RunChild(options, kLongestTrial);
    if (!outcome.failure.empty()) ThrowInvalidOperation(trial + ": " + outcome.failure + "\n" + outcome.log);
    return outcome.messages.back();
}

// In a copy of the saves, so that the trial itself goes on with the good file. Answers how many it has met.
int MeetSpoiledRunsInACopy(const Options& options) {
    if (!FileExists(SaveFilePolicy::GetPath("autosave"))) return 0;
    const FilePath saves = PersistentDirectory();
    const TemporaryDataFolder copy;
    std::filesystem::copy(saves, copy.Path(), std::filesystem::copy_options::recursive);
    return AskChild(options, "spoiled", copy.Path()).Find("kept")->AsInt32();
}

// The two texts around the first place where they part.
std::string DescribeDifference(const std::string& before, const std::string& after) {
    const auto same = static_cast<std::size_t>(std::ranges::mismatch(before, after).in1 - before.begin());
    const std::size_t from = same - std::min<std::size_t>(same, 200);
    return "\n  before: " + before.substr(from, 400) + "\n  after:  " + after.substr(from, 400);
}

// A safe that a key opens as the shop begins does so after the game has saved, and so again in the continued
// run. It must give the same, but what it gives is a new unit each time: one that the file doesn't hold.
std::string WithoutIdsOfNewUnits(const std::string& storageItems, const std::string& file) {
    JsonValue entry = ParseJson(storageItems);
    for (JsonValue& item : entry.Find("v")->Items())
        for (const char* kind : {"towerPersistence", "genePersistence"}) {
            JsonValue& unit = *item.Find(kind);
            JsonValue& snapshot = *unit.Find("persistentSnapshot");
            if (file.find(snapshot.Find("UnitId")->AsText()) != std::string::npos) continue;
            snapshot.Remove("UnitId");
            unit.Remove("entityID");
        }
    return WriteJson(entry);
}

JsonValue ToJson(const RunDescription& description) {
    JsonValue entries = JsonValue::NewObject();
    for (const auto& [key, value] : description) entries.Set(key, value);
    return entries;
}

// What the saves hold of each run, by its id: the crystals credited to the profile, and the crystals and the
// round that wait in the checkpoint.
JsonValue DescribeSavedRuns(const MainProgressData& profile, SaveManager& saves, std::int32_t fee) {
    JsonValue runs = JsonValue::NewObject();
    std::int64_t due = fee > 0 ? kCrystalsForFees : 0;
    if (const SettlementLedger* ledger = profile.RunCurrencySettlements())
        for (const auto& [run, amount] : *ledger) {
            runs.Set(run, JsonValue::Object{{"crystals", amount}});
            due += amount;
        }
    if (const auto run = saves.TryReadRunCheckpoint()) {
        // A kill between paying a defeat and deleting its file leaves a run that can be continued; the ledger
        // then pays only what it earns beyond.
        const JsonValue* paid = runs.Find(run->RunId());
        const std::int32_t crystals =
            std::max(run->EarnedCurrency(), paid ? paid->Find("crystals")->AsInt32() : 0);
        runs.Set(run->RunId(), JsonValue::Object{{"crystals", crystals}, {"round", run->Round()}});
    }
    due -= std::int64_t{fee} * static_cast<std::int64_t>(runs.Members().size());
    // What was paid for a run that never began comes back only with the next new game.
    if (const SettlementLedger* fees = profile.RunEntryFees())
        for (const auto& [run, paid] : *fees)
            if (!runs.Find(run)) due -= paid;
    if (profile.CurrencyBalance() != due)
        ThrowInvalidOperation(
            Format("The profile should hold {0} crystals, but has {1}.", due, profile.CurrencyBalance()));
    return runs;
}

// What the killed games have told of their runs, and what the saves must therefore hold.
class Promises {
public:
    void Hear(const JsonValue& message) {
        Run& run = runs_[message.Find("run")->AsText()];
        const std::int32_t crystals = message.Find("crystals")->AsInt32();
        run.mostCrystals = std::max(run.mostCrystals, crystals);
        if (const JsonValue* round = message.Find("round")) {
            run.leastCrystals = std::max(run.leastCrystals, crystals);
            run.round = round->AsInt32();
        }
    }

    void Check(const JsonValue& saves) {
        const std::string profile = saves.Find("profile")->AsText();
        if (!runs_.empty() && !profile_.empty() && profile != profile_)
            ThrowInvalidOperation("Another profile has taken the place of the first.");
        profile_ = profile;
        const JsonValue& held = *saves.Find("runs");
        for (const JsonMember& run : held.Members()) runs_.try_emplace(run.name);
        for (const auto& [id, run] : runs_) {
            if (!held.Find(id) && !run.round) continue;
            if (!held.Find(id)) ThrowInvalidOperation(Format("The run {0} is lost.", id));
            const std::int32_t crystals = held.Find(id)->Find("crystals")->AsInt32();
            if (crystals < run.leastCrystals || crystals > run.mostCrystals)
                ThrowInvalidOperation(Format("The run {0} has earned {1} to {2} crystals, but {3} are saved.",
                                             id, run.leastCrystals, run.mostCrystals, crystals));
            if (const JsonValue* round = held.Find(id)->Find("round"); round && round->AsInt32() < run.round)
                ThrowInvalidOperation(Format("The run {0} has lost its round {1}.", id, *run.round + 1));
        }
    }

    std::size_t RunCount() const { return runs_.size(); }

private:
    struct Run {
        // At its last shop or its defeat; and the most that its wallet ever held.
        std::int32_t leastCrystals = 0, mostCrystals = 0;
        std::optional<std::int32_t> round;
    };
    std::map<std::string, Run> runs_;
    std::string profile_;
};

void BringCrystalsForFees(const Options& options) {
    Sitting sitting(options);
    if (TeleportPanel::GetModeEntryCost(sitting.Choice().mode) < 1) return;
    sitting.StartAtTitle();
    UnlockForChoice(sitting.Choice(), options.isUnlocked);
    MainProgressData purse;
    purse.SetCurrencyBalance(kCrystalsForFees);
    SaveManager::Instance()->SaveMainProgressFrom(purse, {MainProgressField::CurrencyBalance});
}

// In turn by the clock, within any save, and while a defeat is paid into the profile.
Outcome PlayAndKill(const Options& victim, int turn, const FilePath& saveFolder, Random& random) {
    if (turn % 3 == 0) {
        const int life = random.Range(kEarliestKillMilliseconds, kLatestKillMilliseconds);
        return RunChild(victim, std::chrono::milliseconds(life));
    }
    CreateFolder(saveFolder);
    Tripwire wire = turn % 3 == 1
                        ? Tripwire(saveFolder, random.Range(1, kMostStepsBeforeKill + 1))
                        : Tripwire(saveFolder, random.Range(1, kStepsOfSettlement + 1), kDefeatSignal);
    return RunChild(victim, kLongestTrial, {}, &wire);
}

}  // namespace

// ---- continuing

JsonValue PlayResumed(const Options& options) {
    Sitting sitting(options);
    int checkpoints = 0, spoiledRuns = 0;
    // The first difference of each entry: most stay for the rest of the run.
    std::map<std::string, std::string> faults;
    const Subscription checking = sitting.player.pausing.Subscribe([&](std::string_view moment) {
        if (moment == "fight" || moment == "settlement") return;
        // A unit that was stunned in the fight's last moments wakes at once in a continued run.
        // Coins in the air are saved, but the guns that go by the purse count them only when they arrive.
        const auto isAtRest = [&world = sitting.game.World()] {
            return !world.FindFirst<Coin>() &&
                   std::ranges::none_of(world.FindAll<FieldItem>(), &FieldItem::IsTemporarilyDisabled);
        };
        const auto state = LevelManager::CurrentState();
        if (!isAtRest() && sitting.game.RunUntil(isAtRest)) sitting.game.Step(2);
        // Meanwhile the princess may have opened a chest.
        if (LevelManager::CurrentState() != state || SkillUIManager::Instance()->IsChestOpening()) return;
        // A shop is continued from the file that the game wrote itself, which must hold all that was paid.
        const bool takesOwnFile = moment == "shop";
        const FilePath saves = PersistentDirectory();
        RunDescription before = takesOwnFile ? RunDescription() : SaveAndDescribeRun();
        JsonValue answer = [&] {
            const TemporaryDataFolder copy;
            std::filesystem::copy(saves, copy.Path(), std::filesystem::copy_options::recursive);
            const Vector2 princess = PlayerController::MainPlayer()->BodyPosition();
            WriteFile(copy.Path() / kPrincessFile, WriteJson(JsonValue::Array{princess.x, princess.y}));
            // Another seed, so that nothing comes back by luck.
            Options later = options;
            later.seed += 1000;
            return AskChild(later, "continued", copy.Path());
        }();
        JsonValue& after = *answer.Find("run");
        if (takesOwnFile) {
            const std::string file = SaveFormat::SerializeFileFields(
                SaveManager::Instance()->TryReadRunCheckpoint().value().ToFields());
            before = SaveAndDescribeRun();
            before[kTrayEntry] = WithoutIdsOfNewUnits(before[kTrayEntry], file);
            after.Set(kTrayEntry, WithoutIdsOfNewUnits(after.Find(kTrayEntry)->AsText(), file));
        }
        for (const JsonMember& entry : after.Members()) before.try_emplace(entry.name);
        for (const auto& [key, value] : before) {
            const std::string found = after.Find(key) ? after.Find(key)->AsText() : "";
            if (found == value || faults.contains(key)) continue;
            faults[key] = Format("\nRound {0}, {1}: {2}{3}", LevelManager::Instance()->Round() + 1, moment,
                                 key, DescribeDifference(value, found));
            if (const JsonValue* bonuses = answer.Find("bonuses")->Find(key); options.isVerbose)
                faults[key] +=
                    "\nbefore:\n" + ExplainTowers()[key] + "\nafter:\n" + (bonuses ? bonuses->AsText() : "");
        }
        if (checkpoints++ == 0) spoiledRuns = MeetSpoiledRunsInACopy(options);
    });
    sitting.StartAtTitle();
    sitting.EnterCamp();
    sitting.SetOut();
    JsonValue result = sitting.PlayRun();
    std::string changes;
    for (const auto& [key, fault] : faults) changes += fault;
    if (!changes.empty()) ThrowInvalidOperation("The run comes back changed." + changes);
    result.Set("checkpoints", checkpoints);
    result.Set("spoiledRuns", spoiledRuns);
    return result;
}

JsonValue DescribeContinued(const Options& options) {
    Sitting sitting(options);
    sitting.StartAtTitle();
    const JsonValue place = ParseJson(ReadTextFile(PersistentDirectory() / kPrincessFile));
    const Subscription placing = PutPrincessBackAt({place.Items()[0].AsFloat(), place.Items()[1].AsFloat()});
    ContinueFromTitle(sitting.game);
    sitting.game.Run(1);
    return JsonValue::Object{{"run", ToJson(SaveAndDescribeRun())}, {"bonuses", ToJson(ExplainTowers())}};
}

// ---- killing

JsonValue PlayKilled(const Options& options) {
    Random random(options.seed);
    Promises promises;
    Options victim = options;
    victim.trial = "victim";
    victim.dataFolder = PersistentDirectory();
    const FilePath saveFolder = SaveFilePolicy::GetPath("mainsave").parent_path();
    BringCrystalsForFees(options);
    int spoiledRuns = 0;
    for (int kills = 0; kills < options.repeats; ++kills) {
        victim.seed = static_cast<std::uint32_t>(random.Next());
        const Outcome outcome = PlayAndKill(victim, kills, saveFolder, random);
        if (!outcome.wasKilled) ThrowInvalidOperation("The game ended before it was killed.\n" + outcome.log);
        for (const JsonValue& message : outcome.messages) promises.Hear(message);
        promises.Check(AskChild(options, "profile", PersistentDirectory()));
        if (kills % kKillsBetweenSpoiledRuns == 0) spoiledRuns += MeetSpoiledRunsInACopy(victim);
        // The game would mend this from a backup, but a kill must not even damage a file.
        if (!ListFiles(saveFolder, "*.damaged*").empty()) ThrowInvalidOperation("A save was damaged.");
    }
    return JsonValue::Object{{"kills", options.repeats},
                             {"runs", promises.RunCount()},
                             {"spoiledRuns", spoiledRuns},
                             {"filesCutOff", ListFiles(saveFolder, "*.tmp").size()}};
}

// It tells each change of a run's wallet, and with the round what the player may count on: the crystals at
// each shop and each defeat.
JsonValue PlayUntilKilled(const Options& options) {
    // The kill would hide an error that was only counted.
    const LogListener failing([](const LogEntry&) {
        if (LoggedErrorCount() > 0) std::_Exit(EXIT_FAILURE);
    });
    Sitting sitting(options);
    const auto tell = [](bool isPromise) {
        const RunCheckpointData* run = SaveManager::ActiveRunCheckpoint();
        const LevelManager* level = LevelManager::TryGetExisting();
        if (!run || !level || level->State() == LevelState::Standby) return;
        JsonValue message =
            JsonValue::Object{{"run", run->RunId()}, {"crystals", CurrencyManager::Instance()->Currency()}};
        if (isPromise) message.Set("round", level->Round());
        Tell(message);
    };
    Subscription signalling;
    const Subscription promising = sitting.player.pausing.Subscribe([&](std::string_view moment) {
        if (moment != "shop") return;
        tell(true);
        signalling = DragonUnit().Get<TowerBase>().OnUnitDead.Subscribe([] {
            const FilePath signal = SaveFilePolicy::GetPath(kDefeatSignal);
            WriteFile(signal, "");
            DeleteFile(signal);
        });
    });
    sitting.StartAtTitle();
    const Subscription earning =
        CurrencyManager::OnUpdateCurrency.Subscribe([&](std::int32_t) { tell(false); });
    if (sitting.game.TryFind("Entries/Continue")) {
        ContinueFromTitle(sitting.game);
        sitting.player.PlayToShopOrEnd();
    } else {
        sitting.game.Click(sitting.game.Find("Entries/Start"));
        WaitForScene(sitting.game, TransitionManager::Instance()->campIndex);
        sitting.SetOut();
    }
    for (;; sitting.SetOut()) {
        while (LevelManager::CurrentState() == LevelState::Shop) sitting.player.PlayRound();
        // A victory is paid only when its settlement is left.
        if (!LevelManager::Instance()->IsVictorySettlementPhase()) tell(true);
        sitting.player.LeaveSettlement();
    }
}

JsonValue DescribeProfile(const Options& options) {
    Sitting sitting(options);
    sitting.StartAtTitle();
    SaveManager& saves = *SaveManager::Instance();
    const auto profile = saves.TryReadMainSaveSnapshot();
    if (!profile) ThrowInvalidOperation("The profile can't be read.");
    const std::int32_t fee = TeleportPanel::GetModeEntryCost(sitting.Choice().mode);
    return JsonValue::Object{{"profile", profile->ProfileId},
                             {"runs", DescribeSavedRuns(*profile, saves, fee)}};
}

// A run that is cut off or another profile's can't go on. Its file must be kept, and a new game begin all the
// same.
JsonValue MeetSpoiledRuns(const Options& options) {
    const FilePath file = SaveFilePolicy::GetPath("autosave");
    const std::string good = ReadTextFile(file);
    JsonValue foreign = ParseJson(good);
    foreign.Find("header")->Set("profileId", NewGuid());
    int kept = 0;
    for (const std::string& text : {good.substr(0, good.size() / 2), WriteJson(foreign)}) {
        WriteFile(file, text);
        const LogCapture expected;
        Sitting sitting(options);
        sitting.StartAtTitle();
        if (sitting.game.TryFind("Entries/Continue"))
            ThrowInvalidOperation("A spoiled run can be continued.");
        if (!sitting.game.TryFind("SaveTroubleNotice/Message"))
            ThrowInvalidOperation("The title says nothing of the spoiled run.");
        for (const FileInfo& aside : ListFiles(file.parent_path(), "autosave.json.damaged*"))
            kept += ReadTextFile(file.parent_path() / aside.name) == text;
        sitting.game.Click(sitting.game.Find("Entries/Start"));
        WaitForScene(sitting.game, TransitionManager::Instance()->campIndex);
    }
    if (kept != 2) ThrowInvalidOperation("A spoiled run's file is gone.");
    return JsonValue::Object{{"kept", kept}};
}

}  // namespace game::autoplay
