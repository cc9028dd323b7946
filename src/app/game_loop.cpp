#include "app/game_loop.h"

#include "catalog/black_board/game_black_board.h"
#include "engine/audio/sound_system.h"
#include "engine/base/log.h"
#include "engine/base/random.h"
#include "engine/content/content_files.h"
#include "engine/content/scene_files.h"
#include "engine/input/input.h"
#include "engine/jobs/main_thread_queue.h"
#include "engine/platform/quit_signals.h"
#include "engine/render/draw_system.h"
#include "engine/render/graphics_device.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/world.h"
#include "engine/storage/preferences.h"
#include "engine/window/window.h"

#include <chrono>
#include <cstdio>

namespace game {
namespace {

using namespace engine;

// The game's scenes in the order of their build numbers. The first one stays for the whole run.
const std::vector<std::string> kScenes{"Persistent", "MainMenu", "Camp", "Gameplay", "End"};
// Until the menu is there, the game is this.
constexpr const char* kFirstScene = "Demos/Shooter";

constexpr double kHeadlessFrame = 1.0 / 60;

std::unique_ptr<Window> OpenWindow(const StartOptions& options) {
    // A picture needs a graphics context, a headless run alone doesn't.
    if (options.isHeadless && options.screenshot.empty())
        return Window::OpenNull(options.width, options.height);
    return Window::Open(
        {.width = options.width, .height = options.height, .isOffscreen = options.isHeadless});
}

void ConnectDevices(World& world) {
    world.AddToFrame(FramePlace::Begin, -100, [] {
        Input::Shared().BeginFrame();
        PumpLogNotices();
        PumpMainThreadQueue();
    });
    SoundSystem::ConnectTo(world);
}

class FrameTimer {
public:
    double Next() {
        const auto now = std::chrono::steady_clock::now();
        const double passed = std::chrono::duration<double>(now - last_).count();
        last_ = now;
        return passed;
    }

private:
    std::chrono::steady_clock::time_point last_ = std::chrono::steady_clock::now();
};

bool LoadFirstScenes(World& world, const std::string& asked) {
    ConnectSceneFiles(world);
    world.SetSceneList(kScenes);
    RunProcessHooks(ProcessStage::BeforeFirstScene);
    const Subscription first = world.sceneLoaded.Subscribe([isFirst = true](Scene&) mutable {
        if (std::exchange(isFirst, false)) RunProcessHooks(ProcessStage::AfterFirstScene);
    });
    if (GameContent().TryFind("Scenes/" + kScenes[0], "json")) world.LoadSceneNow(kScenes[0]);
    Scene* scene = world.LoadSceneNow(asked.empty() ? kFirstScene : asked);
    if (scene) world.SetActiveScene(*scene);
    return scene != nullptr;
}

void RunFrames(World& world, Window& window, const StartOptions& options) {
    FrameTimer timer;
    for (int frame = 0; !world.WantsToQuit() && (options.frames == 0 || frame < options.frames); ++frame) {
        window.Update(world);
        if (QuitSignals::WereSent()) world.Quit();
        world.Step(options.isHeadless ? kHeadlessFrame : timer.Next());
        if (!options.isHeadless) window.WaitForNextFrame();
    }
}

}  // namespace

int RunGame(const StartOptions& options) {
    ResetStatics();
    const QuitSignals signals;
    if (options.seed) Random::Shared() = Random(*options.seed);
    const std::unique_ptr<Window> window = OpenWindow(options);
    const std::unique_ptr<GraphicsDevice> device =
        window->HasContext() ? GraphicsDevice::Create(*window) : nullptr;

    if (!options.isHeadless) SoundSystem::Shared().SetOutput(SoundOutput::Open());

    bool isFine = true;
    // Its end tells everybody and unloads the scenes; what they still set is written after that.
    {
        World world;
        world.Module<DrawSystem>().SetDevice(device.get());
        ConnectDevices(world);
        window->Update(world);
        isFine = LoadFirstScenes(world, options.scene);
        // The log has told it already.
        if (isFine && !options.isVerbose) std::puts(DescribeContent().c_str());
        if (isFine) RunFrames(world, *window, options);
        if (isFine && !options.screenshot.empty())
            isFine = world.Module<DrawSystem>().CaptureScreen(options.screenshot);
    }
    Preferences::Shared().Flush();
    return isFine && !(options.failsOnError && LoggedErrorCount() > 0) ? 0 : 1;
}

}  // namespace game
