#include "app/running_game.h"

#include "engine/audio/sound_system.h"
#include "engine/base/log.h"
#include "engine/content/scene_files.h"
#include "engine/input/input.h"
#include "engine/render/camera.h"
#include "engine/render/draw_system.h"
#include "engine/scene/process_hooks.h"
#include "engine/window/screen.h"
#include "engine/window/window.h"

namespace game {
namespace {

// The game's scenes in the order of their build numbers. The first one stays for the whole run.
const std::vector<std::string> kScenes{"Persistent", "MainMenu", "Camp", "Gameplay", "End"};

}  // namespace

RunningGame::RunningGame(Window& window, GraphicsDevice* device) : window_(window) {
    // What is asked for most often is found soonest.
    world_.Module<Screen>();
    world_.Module<Cameras>();
    world_.Module<DrawSystem>().SetDevice(device);
    world_.AddToFrame(FramePlace::Begin, -100, [this] {
        Input::Shared().BeginFrame(static_cast<double>(world_.Clock().UnscaledDelta()));
        PumpLogNotices();
    });
    SoundSystem::ConnectTo(world_);
    window_.Update(world_);
}

bool RunningGame::Start(const std::string& scene) {
    ConnectSceneFiles(world_);
    world_.SetSceneList(kScenes);
    RunProcessHooks(ProcessStage::BeforeFirstScene);
    const Subscription first = world_.sceneLoaded.Subscribe([isFirst = true](Scene&) mutable {
        if (std::exchange(isFirst, false)) RunProcessHooks(ProcessStage::AfterFirstScene);
    });
    if (!world_.LoadSceneNow(kScenes[0])) return false;
    // Left alone, the persistent scene brings up the title.
    if (scene.empty()) return true;
    Scene* loaded = world_.LoadSceneNow(scene);
    if (loaded) world_.SetActiveScene(*loaded);
    return loaded != nullptr;
}

void RunningGame::Step(double seconds) {
    window_.Update(world_);
    world_.Step(seconds);
}

}  // namespace game
