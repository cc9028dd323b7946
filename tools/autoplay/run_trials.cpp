/*
 * Plays whole runs by machine and fails, by an exception, when the game doesn't repeat itself,
 * breaks under random input or keeps too much alive. PlayRuns notes a fingerprint of the run at
 * each "bought" moment, and PlayRepeated compares those notes between child processes. PlayMonkey
 * alternates scripted play with random deeds, then starts the same profile anew. WatchMemory plays
 * runs in one process and holds the last against the second.
 */
#include "engine/base/log.h"
#include "engine/storage/persistent_directory.h"
#include "field/grid/input/key_board_manager.h"
#include "process.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "testing/monkey.h"
#include "testing/play_camp.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "trial.h"

#include <malloc.h>

namespace game::autoplay {
namespace {

constexpr int kManyWorkers = 8;
// How long the monkey has the game before it is started anew.
constexpr float kLeastMonkeySeconds = 20, kMostMonkeySeconds = 120;
// Pools and caches still grow a little as later runs meet new units.
constexpr double kToleratedGrowth = 1.05;

// FNV-1a, which is the same with every compiler.
void Mix(std::uint64_t& hash, std::string_view text) {
    // Where char is signed, a byte from 0x80 up would be sign-extended without the cast and change
    // the high bits of the hash too.
    for (const char letter : text) hash = (hash ^ static_cast<unsigned char>(letter)) * 0x100000001b3;
}

// Begins in the camp. The result is taken before the settlement is left; a run that stops short of
// its settlement stays where it is, and the camp isn't reached.
JsonValue PlayToCamp(Sitting& sitting) {
    sitting.SetOut();
    JsonValue result = sitting.PlayRun();
    if (LevelManager::CurrentState() == LevelState::Settlement) sitting.player.LeaveSettlement();
    return result;
}

// What a player would do who comes back to a game that the monkey has had: close all windows and play on.
void TakeOverFromMonkey(Sitting& sitting) {
    GameDriver& game = sitting.game;
    const TransitionManager& scenes = *TransitionManager::Instance();
    game.Run(2);
    WaitForScene(game, scenes.CurSceneIndex());
    KeyBoardManager::Instance()->ResetAllKeyBindings();
    sitting.player.CloseWindows();
    if (scenes.CurSceneIndex() == scenes.menuIndex) return WaitForMenu(game);
    if (scenes.CurSceneIndex() == scenes.campIndex) return OpenTeleporter(game);
    if (LevelManager::CurrentState() == LevelState::Combat) sitting.player.Fight();
    sitting.player.PlayToShopOrEnd();
    // A round is played only from a shop. If the run was over already, or ends in this round, the
    // settlement is left; otherwise the run simply stays open.
    if (LevelManager::CurrentState() != LevelState::Shop || !sitting.player.PlayRound())
        sitting.player.LeaveSettlement();
}

double MegabytesInUse() {
    const struct mallinfo2 heap = mallinfo2();
    // Blocks that malloc maps on their own are missing from uordblks, so hblkhd is added.
    return static_cast<double>(heap.uordblks + heap.hblkhd) / (1 << 20);
}

}  // namespace

JsonValue PlayRuns(const Options& options) {
    Sitting sitting(options);
    std::uint64_t hash = 0xcbf29ce484222325;
    JsonValue::Array hashes;
    // The hash is never reset, so each entry covers all rounds up to its own, and the first entry
    // that differs marks the round where two runs parted.
    const Subscription hashing = sitting.player.pausing.Subscribe([&](std::string_view moment) {
        if (moment != "bought") return;
        // The run's own name is no part of what happens in it.
        for (const auto& [key, value] : SaveAndDescribeRun())
            if (key != "SingleRunId") Mix(hash, value);
        // The number is drawn from a temporary, which leaves the game's own sequence alone, yet
        // shows when two runs have used up chance differently before anything visible differs.
        Mix(hash, std::to_string(Random(Random::Shared()).Next()));
        // Text keeps all 64 bits; a double would hold only 53 exactly.
        hashes.emplace_back(std::to_string(hash));
    });
    sitting.StartAtTitle();
    sitting.EnterCamp();
    JsonValue result = PlayToCamp(sitting);
    result.Set("hashes", std::move(hashes));
    return result;
}

JsonValue PlayRepeated(const Options& options) {
    const auto play = [&](int workers, const std::string& program) {
        Options run = options;
        run.trial = "runs";
        run.workers = workers;
        const Outcome outcome = RunChild(run, kLongestTrial, program);
        if (!outcome.failure.empty()) ThrowInvalidOperation(outcome.failure + "\n" + outcome.log);
        // The last message is the trial's result; those before it are ignored.
        return outcome.messages.back();
    };
    const JsonValue first = play(1, {});
    const auto compare = [&](const JsonValue& other, std::string_view how) {
        if (other == first) return;
        const auto& hashes = first.Find("hashes")->Items();
        // The index of the first differing hash is the number of rounds that agreed: a, b, c
        // against a, b, d gives 2. The search ends with the shorter list, and if only other
        // results differ, it gives the full count.
        const auto round = std::ranges::mismatch(hashes, other.Find("hashes")->Items()).in1 - hashes.begin();
        ThrowInvalidOperation(Format("{0} the run differs after {1} rounds.", how, round));
    };
    compare(play(kManyWorkers, {}), "With eight workers");
    if (!options.otherProgram.empty()) compare(play(1, options.otherProgram), "In the other program");
    return first;
}

// A monkey alone would seldom get past the first rounds, so a player takes the game to some phase first. When
// the monkey has had its time, whatever it has left must be playable: as it stands, or after a new start.
JsonValue PlayMonkey(const Options& options) {
    Random random(options.seed);
    double secondsLeft = options.minutes * 60.0;
    std::int64_t deeds = 0;
    // The budget is game time and pays only for the monkey's share, not for scripted play. It is
    // checked between turns, so the last turn may overrun it: with 10 seconds left, a full turn of
    // 20 or more still begins.
    for (Options turn = options; secondsLeft > 0; ++turn.seed) {
        // Stands before the sitting, which locks the data folder as it is built, and so also
        // outlives it.
        const TemporaryDataFolder profile;
        Sitting sitting(turn);
        // At -2 the monkey gets the title, at -1 the camp, at 0 a run just begun, and above that a
        // run after so many rounds, or fewer if it ends sooner.
        const int depth = random.Range(-2, options.rounds);
        const bool isGuided = depth == -2 && random.Chance(50);
        if (depth == -2) {
            StartAtTitle(sitting.game, {.seed = turn.seed, .language = turn.language}, isGuided);
        } else {
            sitting.StartAtTitle();
            sitting.EnterCamp();
        }
        if (depth >= 0) sitting.SetOut();
        for (int round = 0; round < depth && sitting.player.PlayRound();) ++round;

        World& world = sitting.game.World();
        const auto now = [&] {
            return static_cast<double>(world.Clock().Frame()) * GameDriver::kFrameSeconds;
        };
        const double start = now(), end = start + random.Range(kLeastMonkeySeconds, kMostMonkeySeconds);
        Monkey monkey(sitting.game, turn.seed);
        for (; now() < end && !world.WantsToQuit(); ++deeds) {
            monkey.Meddle();
            // Checked after each deed, so that a failure stops the game close to its cause.
            ThrowIfErrorWasLogged();
        }
        secondsLeft -= now() - start;

        // The machine player can't follow a tutorial.
        if (random.Chance(70) && !isGuided && !world.WantsToQuit()) {
            monkey.Rest();
            TakeOverFromMonkey(sitting);
        }
        // The same sitting and profile start again, so the title meets whatever saves the monkey
        // left.
        sitting.StartAtTitle();
        if (!sitting.game.TryFind("Entries/Continue")) continue;
        // The monkey may have changed the keys.
        KeyBoardManager::Instance()->ResetAllKeyBindings();
        ContinueFromTitle(sitting.game);
        sitting.player.PlayToShopOrEnd();
        sitting.player.PlayRound();
    }
    return JsonValue::Object{{"deeds", deeds}};
}

JsonValue WatchMemory(const Options& options) {
    if (options.repeats < 3) ThrowInvalidOperation("It takes three runs to see anything grow.");
    // Only a run that is played to its settlement leads back to the camp.
    Options whole = options;
    whole.rounds = LevelManager::EndlessVictoryMinimumCompletedWaves;
    Sitting sitting(whole);
    sitting.StartAtTitle();
    sitting.EnterCamp();
    std::map<std::string, int> aliveAtFirst;
    World::Counts countsAtFirst;
    JsonValue::Array megabytes;
    for (int run = 1; run <= options.repeats; ++run) {
        PlayToCamp(sitting);
        sitting.game.Run(10);
        const World& world = sitting.game.World();
        const World::Counts counts = world.CountLive();
        megabytes.emplace_back(static_cast<int>(MegabytesInUse()));
        Tell(JsonValue::Object{{"run", run},
                               {"megabytes", megabytes.back()},
                               {"objects", counts.objects},
                               {"listeners", counts.listeners},
                               {"tweens", counts.tweens},
                               {"tasks", counts.tasks}});
        // The second run is the measure, because the first also fills pools and caches.
        if (run == 2) countsAtFirst = counts, aliveAtFirst = world.LiveOwners();
        if (run <= 2 || run < options.repeats) continue;

        std::string grown;
        // An owner unknown after the second run is entered with 0 and so listed in full. The list
        // only explains a failure; it doesn't cause one.
        for (const auto& [owner, count] : world.LiveOwners())
            if (count > aliveAtFirst[owner])
                grown += Format("\n  {0} more × {1}", count - aliveAtFirst[owner], owner);
        // The extra 2 spares small counts, where five percent is less than one object: 100 may
        // become 107, and 0 may become 2. For memory, megabytes[1] is the second run's figure.
        const auto hasGrown = [](double now, double before) { return now > before * kToleratedGrowth + 2; };
        if (hasGrown(counts.objects, countsAtFirst.objects) ||
            hasGrown(counts.listeners, countsAtFirst.listeners) ||
            hasGrown(counts.tweens, countsAtFirst.tweens) || hasGrown(counts.tasks, countsAtFirst.tasks) ||
            hasGrown(megabytes.back().AsDouble(), megabytes[1].AsDouble()))
            ThrowInvalidOperation("More is alive after the last run than after the second." + grown);
    }
    return JsonValue::Object{{"megabytes", std::move(megabytes)}};
}

}  // namespace game::autoplay
