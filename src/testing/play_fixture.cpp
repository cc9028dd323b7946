#include "testing/play_fixture.h"

#include "engine/content/assets.h"
#include "engine/scene/process_hooks.h"

namespace game {
namespace {

// An empty world still reports the tasks and listeners of the whole process.
std::map<std::string, int> AliveInProcess() {
    return World().LiveOwners();
}

}  // namespace

PlayFixture::PlayFixture() : aliveBefore_(AliveInProcess()) {}

PlayFixture::~PlayFixture() {
    Quit();
    ResetStatics();
    // Loaded templates listen to their own parts, and they stay loaded from test to test.
    if (AliveInProcess() != aliveBefore_) ForgetLoadedAssets();
    for (const auto& [owner, count] : AliveInProcess())
        if (const int left = count - aliveBefore_[owner]; left > 0)
            ADD_FAILURE() << "Still alive after the game's end: " << left << " × " << owner;
}

}  // namespace game
