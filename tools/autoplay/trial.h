#pragma once

#include "engine/base/json.h"
#include "engine/storage/folder_lock.h"
#include "options.h"
#include "testing/machine_player.h"
#include "testing/play_profile.h"

#include <chrono>

// Each trial gives its result as a JSON object, and throws when it has found a fault. An error in the log
// is a fault too.
namespace game::autoplay {

constexpr std::chrono::hours kLongestTrial{2};

// The game with a player in front of it, as the options want them.
class Sitting {
public:
    explicit Sitting(const Options& options);
    // When a failure ends it, it leaves a picture of the game in build/pictures.
    ~Sitting();

private:
    // As the program does. A killed game must never keep the next one out.
    FolderLock lock_;

public:
    GameDriver game;
    MachinePlayer player;

    void StartAtTitle();
    // From the title's menu into the camp, on a profile that allows the chosen run.
    void EnterCamp();
    void SetOut();
    // Plays on until the dragon falls or so many rounds are won. It tells how the run went.
    JsonValue PlayRun(int rounds);
    // As many as the options want.
    JsonValue PlayRun() { return PlayRun(options_.rounds); }
    const RunChoice& Choice() const { return choice_; }

private:
    const Options& options_;
    RunChoice choice_;
    int pictures_ = 0;
    Subscription pausing_;
};

void ThrowIfErrorWasLogged();

// ---- gifts.cpp
// In the first shop: opens the board, and gives the units and skills that the seed deals.
void GiveGifts(GameDriver& game, const Options& options);

// ---- run_trials.cpp
JsonValue PlayRuns(const Options& options);
JsonValue PlayRepeated(const Options& options);
JsonValue PlayMonkey(const Options& options);
JsonValue WatchMemory(const Options& options);

// ---- journey_trial.cpp
JsonValue PlayJourney(const Options& options);

// ---- save_trials.cpp; the last four are the helpers that the first two start
JsonValue PlayResumed(const Options& options);
JsonValue PlayKilled(const Options& options);
JsonValue DescribeContinued(const Options& options);
JsonValue PlayUntilKilled(const Options& options);
JsonValue DescribeProfile(const Options& options);
JsonValue MeetSpoiledRuns(const Options& options);

}  // namespace game::autoplay
