#include "economy/currency_manager.h"
#include "engine/storage/persistent_directory.h"
#include "field/entities/field_item.h"
#include "field/entities/player_controller.h"
#include "process.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"
#include "testing/play_run.h"
#include "trial.h"

#include <filesystem>

namespace game::autoplay {
namespace {

// A game that is killed sooner has hardly started; in the longer time a weak player ends a run or two.
constexpr int kEarliestKillMilliseconds = 20, kLatestKillMilliseconds = 6000;

// A checkpoint doesn't hold where she stands, but some bonuses go by it.
constexpr const char* kPrincessFile = "princess.json";

JsonValue AskChild(Options options, const std::string& trial, const FilePath& folder) {
    options.trial = trial;
    options.dataFolder = folder;
    options.pictures.clear();
    const Outcome outcome = RunChild(options, kLongestTrial);
    if (!outcome.failure.empty()) ThrowInvalidOperation(trial + ": " + outcome.failure + "\n" + outcome.log);
    return outcome.messages.back();
}

// The two texts around the first place where they part.
std::string DescribeDifference(const std::string& before, const std::string& after) {
    const auto same = static_cast<std::size_t>(std::ranges::mismatch(before, after).in1 - before.begin());
    const std::size_t from = same - std::min<std::size_t>(same, 200);
    return "\n  before: " + before.substr(from, 400) + "\n  after:  " + after.substr(from, 400);
}

JsonValue ToJson(const RunDescription& description) {
    JsonValue entries = JsonValue::NewObject();
    for (const auto& [key, value] : description) entries.Set(key, value);
    return entries;
}

// What the profile holds for each run, by its id: credited, or still waiting in the checkpoint.
JsonValue CrystalsByRun(SaveManager& saves) {
    JsonValue crystals = JsonValue::NewObject();
    const auto profile = saves.TryReadMainSaveSnapshot();
    if (!profile) ThrowInvalidOperation("The profile can't be read.");
    std::int64_t credited = 0;
    if (const SettlementLedger* ledger = profile->RunCurrencySettlements())
        for (const auto& [run, amount] : *ledger) {
            crystals.Set(run, amount);
            credited += amount;
        }
    if (profile->CurrencyBalance() != credited)
        ThrowInvalidOperation(Format("The runs have earned {0} crystals, but the profile holds {1}.",
                                     credited, profile->CurrencyBalance()));
    if (const auto run = saves.TryReadRunCheckpoint(); run && !crystals.Find(run->RunId()))
        crystals.Set(run->RunId(), run->EarnedCurrency());
    return crystals;
}

}  // namespace

// ---- continuing

JsonValue PlayResumed(const Options& options) {
    Sitting sitting(options);
    int checkpoints = 0;
    // The first difference of each entry: most stay for the rest of the run.
    std::map<std::string, std::string> faults;
    const Subscription checking = sitting.player.pausing.Subscribe([&](std::string_view moment) {
        if (moment == "fight" || moment == "settlement") return;
        // A unit that was stunned in the fight's last moments wakes at once in a continued run.
        const auto areAllAwake = [&] {
            return std::ranges::none_of(sitting.game.World().FindAll<FieldItem>(),
                                        &FieldItem::IsTemporarilyDisabled);
        };
        if (!areAllAwake() && sitting.game.RunUntil(areAllAwake)) sitting.game.Step(2);
        // A shop is continued from the file that the game wrote itself, which must hold all that was paid.
        const bool takesOwnFile = moment == "shop";
        const FilePath saves = PersistentDirectory();
        RunDescription before = takesOwnFile ? RunDescription() : SaveAndDescribeRun();
        const JsonValue answer = [&] {
            const TemporaryDataFolder copy;
            std::filesystem::copy(saves, copy.Path(), std::filesystem::copy_options::recursive);
            const Vector2 princess = PlayerController::MainPlayer()->BodyPosition();
            WriteFile(copy.Path() / kPrincessFile, WriteJson(JsonValue::Array{princess.x, princess.y}));
            // Another seed, so that nothing comes back by luck.
            Options later = options;
            later.seed += 1000;
            return AskChild(later, "continued", copy.Path());
        }();
        if (takesOwnFile) before = SaveAndDescribeRun();
        const JsonValue& after = *answer.Find("run");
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
        ++checkpoints;
    });
    sitting.StartAtTitle();
    sitting.EnterCamp();
    sitting.SetOut();
    JsonValue result = sitting.PlayRun();
    std::string changes;
    for (const auto& [key, fault] : faults) changes += fault;
    if (!changes.empty()) ThrowInvalidOperation("The run comes back changed." + changes);
    result.Set("checkpoints", checkpoints);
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
    std::map<std::string, std::int32_t> promised;
    Options victim = options;
    victim.trial = "victim";
    victim.dataFolder = PersistentDirectory();
    for (int kills = 0; kills < options.repeats; ++kills) {
        victim.seed = static_cast<std::uint32_t>(random.Next());
        const std::chrono::milliseconds life(
            random.Range(kEarliestKillMilliseconds, kLatestKillMilliseconds));
        const Outcome outcome = RunChild(victim, life);
        if (!outcome.wasKilled) ThrowInvalidOperation("The game ended before it was killed.\n" + outcome.log);
        for (const JsonValue& promise : outcome.messages)
            promised[promise.Find("run")->AsText()] = promise.Find("crystals")->AsInt32();

        const JsonValue held = AskChild(options, "profile", PersistentDirectory());
        for (const auto& [run, crystals] : promised)
            if (const JsonValue* found = held.Find(run); (found ? found->AsInt32() : 0) < crystals)
                ThrowInvalidOperation(
                    Format("After kill {0}, crystals of the run {1} are lost.", kills + 1, run));
    }
    return JsonValue::Object{{"kills", options.repeats}, {"runs", promised.size()}};
}

// It tells the crystals that the player may count on: those at each shop, and those of each settlement.
JsonValue PlayUntilKilled(const Options& options) {
    Sitting sitting(options);
    const Subscription promising = sitting.player.pausing.Subscribe([](std::string_view moment) {
        const RunCheckpointData* run = SaveManager::ActiveRunCheckpoint();
        if (run && (moment == "shop" || moment == "settlement"))
            Tell(JsonValue::Object{{"run", run->RunId()},
                                   {"crystals", CurrencyManager::Instance()->Currency()}});
    });
    sitting.StartAtTitle();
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
        sitting.player.LeaveSettlement();
        ThrowIfErrorWasLogged();
    }
}

JsonValue DescribeProfile(const Options& options) {
    Sitting sitting(options);
    sitting.StartAtTitle();
    return CrystalsByRun(*SaveManager::Instance());
}

}  // namespace game::autoplay
