/*
 * Runs the program once, from its start options to its exit code. RunGame opens the window and,
 * when pictures are wanted, a graphics device, compares the content with a list and lends window
 * and device to Play. Play owns the RunningGame and steps it until its world wants to quit or the
 * asked number of frames is over. The game is therefore gone before the preferences are flushed,
 * and before the device and the window are destroyed. A false from Play becomes exit code 1.
 */
#include "app/game_loop.h"

#include "app/running_game.h"
#include "catalog/black_board/game_black_board.h"
#include "engine/audio/sound_system.h"
#include "engine/base/log.h"
#include "engine/base/random.h"
#include "engine/content/content_list.h"
#include "engine/platform/quit_signals.h"
#include "engine/render/draw_system.h"
#include "engine/render/graphics_device.h"
#include "engine/render/picture_read_ahead.h"
#include "engine/render/sprite_pixels.h"
#include "engine/scene/process_hooks.h"
#include "engine/storage/preferences.h"
#include "engine/window/window.h"

#include <chrono>
#include <cstdio>

namespace game {
namespace {

// Seconds of play in each headless step, however long the step really takes: 60 frames are one
// second on a slow machine as on a fast one.
constexpr double kHeadlessFrame = 1.0 / 60;
constexpr int kIconFrame = 20;

// A picture needs a graphics context, a headless run alone doesn't.
bool NeedsPictures(const StartOptions& options) {
    return !options.isHeadless || !options.screenshot.empty();
}

// A headless run that writes a screenshot still opens a real window, only an offscreen one.
std::unique_ptr<Window> OpenWindow(const StartOptions& options) {
    if (!NeedsPictures(options)) return Window::OpenNull(options.width, options.height);
    return Window::Open(
        {.width = options.width, .height = options.height, .isOffscreen = options.isHeadless});
}

// Without the sprite the window keeps the icon it has.
void GiveIcon(Window& window) {
    const Ref<Sprite> dragon = Load<Sprite>("Sprites/Towers/T_1000");
    if (!dragon) return;
    const Bitmap icon = ReadPixels(*dragon);
    window.SetIcon({icon.width, icon.height}, icon.pixels);
}

// The first Next counts from the construction, each later one from the call before. The clock is a
// steady one, so a change of the system's time can't make a frame negative or huge.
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

// False means that the scene didn't start, that damage is told of, or that the screenshot couldn't
// be written. Zero frames set no limit, and 3 run the frames 1, 2 and 3.
bool Play(Window& window, GraphicsDevice* device, const StartOptions& options) {
    RunningGame game(window, device);
    if (!game.Start(options.scene)) return false;
    // The log has told what is damaged.
    if (game.IsTellingOfDamage() && options.isHeadless) return false;
    // The verbose log has told it already.
    if (!options.isVerbose && !game.IsTellingOfDamage()) std::puts(DescribeContent().c_str());

    // Made after Start, so that the time spent on loading isn't part of the first step.
    FrameTimer timer;
    for (int frame = 1; !game.World().WantsToQuit() && (options.frames == 0 || frame <= options.frames);
         ++frame) {
        World& world = game.World();
        // Asked before the device is chosen below, so that a frame which a signal makes the last
        // can still be drawn for the screenshot.
        if (QuitSignals::WereSent()) world.Quit();
        // Nobody looks at a headless run, so only the frame whose picture is written is drawn.
        if (options.isHeadless && options.frames > 0)
            world.Module<DrawSystem>().SetDevice(frame == options.frames || world.WantsToQuit() ? device
                                                                                                : nullptr);
        // Taken in frames that aren't played too: otherwise all the time spent minimised would
        // arrive as one long step when the window is back.
        const double passed = timer.Next();
        // Nobody guards the dragon while the window is minimised, so its time stands still.
        const bool isPlayed = options.isHeadless || window.IsVisible();
        SoundSystem::Shared().SetPaused(!isPlayed);
        if (isPlayed)
            game.Step(options.isHeadless ? kHeadlessFrame : passed);
        else
            window.Update(world);
        // A headless run never waits between frames and so goes as fast as it can.
        if (options.isHeadless) continue;
        // The title doesn't wait for the page that the icon is on.
        if (frame == kIconFrame) GiveIcon(window);
        window.WaitForNextFrame();
    }
    // Without a path nothing is captured and that counts as drawn. The capture needs the world, so
    // it comes before the game goes out of scope.
    const bool isDrawn =
        options.screenshot.empty() || game.World().Module<DrawSystem>().CaptureScreen(options.screenshot);
    return isDrawn && !game.IsTellingOfDamage();
}

}  // namespace

int RunGame(const StartOptions& options) {
    ResetStatics();
    const QuitSignals signals;
    // Seeded before Play, so that what the start of the scene draws from the shared numbers
    // follows the seed too.
    if (options.seed) Random::Shared() = Random(*options.seed);
    std::optional<PictureReadAhead> pages;
    if (NeedsPictures(options)) pages.emplace();
    // Declared before the device: locals are destroyed in reverse order, so the device goes while
    // its window is still there.
    const std::unique_ptr<Window> window = OpenWindow(options);
    const std::unique_ptr<GraphicsDevice> device =
        window->HasContext() ? GraphicsDevice::Create(*window) : nullptr;
    // Only a headless run without a screenshot may go on with a null device.
    if (NeedsPictures(options) && !device) {
        std::fputs(
            "The game can't be shown: it needs a display and a graphics driver with OpenGL ES 3, which on "
            "Debian are the packages libegl1, libgl1 and libgl1-mesa-dri. With --headless it runs without "
            "them.\n",
            stderr);
        return 1;
    }
    if (!options.isHeadless) SoundSystem::Shared().SetOutput(SoundOutput::Open(), SoundOutput::TryOpen);

    // With an error code read_symlink doesn't throw: if the link can't be read, the comparison
    // gets an empty path.
    std::error_code failure;
    if (!options.contentList.empty())
        CompareWithList(GameContent(), options.contentList);
    else
        CompareWithOwnList(GameContent(), std::filesystem::read_symlink("/proc/self/exe", failure));
    const bool isFine = Play(*window, device.get(), options);
    // What the scenes set as they were unloaded is written too.
    Preferences::Shared().Flush();
    // With failsOnError a single logged error is enough for exit code 1, even if Play found the
    // run fine.
    return isFine && !(options.failsOnError && LoggedErrorCount() > 0) ? 0 : 1;
}

}  // namespace game
