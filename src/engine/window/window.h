#pragma once

#include "engine/base/color.h"
#include "engine/base/rect.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace engine {

class World;

enum class WindowMode : std::int32_t {
    ExclusiveFullScreen = 0,
    FullScreenWindow = 1,
    Maximized = 2,
    Windowed = 3
};

struct DisplayMode {
    int width = 0, height = 0;
    // Pictures a second as a fraction; 0/1 = unknown.
    std::uint32_t rateNumerator = 0, rateDenominator = 1;
    bool operator==(const DisplayMode&) const = default;
};

struct WindowOptions {
    std::string title = "Wyrmhearth";
    int width = 1280, height = 720;
    // Draws real pictures on a machine without a display, and shows none.
    bool isOffscreen = false;
};

// The game's window with its graphics context. Without a display everything answers harmlessly.
class Window {
public:
    // Never null: a machine that can't open one gets the null version, with one warning in the log.
    static std::unique_ptr<Window> Open(const WindowOptions& options);
    static std::unique_ptr<Window> OpenNull(int width = 1920, int height = 1080);
    virtual ~Window() = default;

    // Takes the system's events: passes input on, keeps the world's Screen at the drawn size, and tells the
    // world of focus, pause and closing. Call once a frame, before World::Step.
    virtual void Update(World& world) = 0;

    // ---- size
    // Of the window's inside, in pixels.
    virtual Vector2Int PixelSize() const = 0;
    // The size that is drawn; the window shows it scaled up when it is larger. (0, 0) = the window's own.
    virtual void SetDrawnSize(Vector2Int size) = 0;
    virtual Vector2Int DrawnSize() const = 0;
    virtual WindowMode Mode() const = 0;
    // All at once. A rate of 0 takes the display's.
    virtual void SetMode(WindowMode mode, Vector2Int size, double ratePerSecond = 0) = 0;
    // Of the display that holds the window; may be empty.
    virtual std::vector<DisplayMode> SupportedModes() const = 0;
    virtual Vector2Int DesktopSize() const = 0;
    virtual float DotsPerInch() const = 0;

    // Where the drawn picture lies in the window, in its pixels from the bottom left: as large as fits.
    Rect PictureRect() const;

    // ---- pace
    // Pictures a second; −1 = as the display shows them.
    virtual void SetTargetFrameRate(int rate) = 0;
    virtual int TargetFrameRate() const = 0;
    // 0 or 1.
    virtual void SetSyncCount(int count) = 0;
    virtual int SyncCount() const = 0;

    // ---- graphics context
    virtual bool HasContext() const = 0;
    virtual void MakeCurrent() = 0;
    // Shows what was drawn into the default framebuffer.
    virtual void Swap() = 0;
    // Sleeps until the next frame is due.
    virtual void WaitForNextFrame() = 0;

    // False for offscreen windows: nobody looks at them, so nothing need be copied there.
    virtual bool IsVisible() const = 0;

    // Row 0 is at the bottom.
    virtual void SetIcon(Vector2Int /*size*/, std::span<const Color32> /*pixels*/) {}
    // Empty when there is none.
    virtual std::string ClipboardText() const = 0;
    virtual void SetClipboardText(const std::string& text) = 0;
};

// The language that the player's system speaks: "en", "ja", "pt" …, and for Chinese "zh-Hans" or "zh-Hant",
// or "zh" when neither script nor region tells which. Empty when the system doesn't say.
std::string SystemLanguage();
// From "zh_TW.UTF-8", "zh-Hant-HK", "de_AT" and the like.
std::string LanguageOf(std::string_view locale);

}  // namespace engine
