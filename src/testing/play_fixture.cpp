#include "testing/play_fixture.h"

#include "engine/content/assets.h"
#include "engine/content/content_watch.h"
#include "engine/render/material.h"
#include "engine/scene/process_hooks.h"

#include <algorithm>

namespace game {
namespace {

// An empty world still reports the tasks and listeners of the whole process.
std::map<std::string, int> AliveInProcess() {
    return World().LiveOwners();
}

ContentWatch::Question AskMaterial(Tracked& asset) {
    const auto* material = dynamic_cast<const Material*>(&asset);
    if (!material) return {};
    return [material, before = std::shared_ptr<const Material>(material->Copy())] {
        return &material->Shader() == &before->Shader() &&
               std::ranges::equal(material->Values().Entries(), before->Values().Entries());
    };
}

// Content stays loaded from test to test, as in the game from run to run. Never destroyed, as content itself.
ContentWatch& Content() {
    static auto* content = new ContentWatch(&AskMaterial);
    return *content;
}
// After all that completes the records.
REGISTER_HOOK(ProcessStage::AfterFirstScene, "Watched content", [] { Content().Accept(); });

}  // namespace

PlayFixture::PlayFixture() : aliveBefore_(AliveInProcess()) {}

PlayFixture::~PlayFixture() {
    Quit();
    ResetStatics();
    // A test may change a record to see what follows. The next one gets it as it is in its file.
    if (!Content().FindChanges().empty()) ForgetLoadedAssets();
    for (const auto& [owner, count] : AliveInProcess())
        if (const int left = count - aliveBefore_[owner]; left > 0)
            ADD_FAILURE() << "Still alive after the game's end: " << left << " × " << owner;
}

}  // namespace game
