#include "engine/base/log.h"
#include "engine/base/numbers.h"
#include "engine/base/text.h"
#include "engine/input/input.h"
#include "engine/scene/world.h"
#include "engine/window/frame_pacer.h"
#include "engine/window/screen.h"
#include "engine/window/sdl_keys.h"
#include "engine/window/window.h"

// A false alarm of g++ 12 about moved variants, in optimised builds.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"

#include <SDL.h>

#include <unordered_map>
#include <unordered_set>

namespace engine {
namespace {

// A key that repeats does so more often than this.
constexpr Uint32 kRepeatMilliseconds = 200;

struct SdlText {
    char* text;
    ~SdlText() { SDL_free(text); }
};

bool StartVideo(bool isOffscreen) {
    SDL_SetMainReady();
    // Touches are touches and the mouse is the mouse: the game tells them apart.
    SDL_SetHint(SDL_HINT_TOUCH_MOUSE_EVENTS, "0");
    SDL_SetHint(SDL_HINT_MOUSE_TOUCH_EVENTS, "0");
    SDL_SetHint(SDL_HINT_ORIENTATIONS, "LandscapeLeft LandscapeRight");
    SDL_SetHint(SDL_HINT_VIDEO_MINIMIZE_ON_FOCUS_LOSS, "0");
    // Only those that show something: left to itself the library ends at one that draws for nobody, and says
    // nothing. Wayland complains aloud where it can't be. The variable SDL_VIDEODRIVER still wins.
    SDL_SetHintWithPriority(SDL_HINT_VIDEODRIVER,
                            std::getenv("XDG_RUNTIME_DIR") ? "x11,wayland,KMSDRM" : "x11,KMSDRM",
                            SDL_HINT_DEFAULT);
    if (SDL_InitSubSystem(SDL_INIT_EVENTS) != 0) return false;
    if (!isOffscreen) return SDL_InitSubSystem(SDL_INIT_VIDEO) == 0;
    return SDL_WasInit(SDL_INIT_VIDEO) != 0 || SDL_VideoInit("offscreen") == 0;
}

class SdlWindow final : public Window {
public:
    SdlWindow(SDL_Window* window, SDL_GLContext context, bool isOffscreen)
        : window_(window), context_(context), isOffscreen_(isOffscreen) {
        // It starts switched on, and an input method would swallow the movement keys.
        SDL_StopTextInput();
        KeyLayout::Shared().Set(PrintedSigns());
        SetSyncCount(isOffscreen ? 0 : 1);
    }
    ~SdlWindow() override {
        if (context_) SDL_GL_DeleteContext(context_);
        SDL_DestroyWindow(window_);
    }

    void Update(World& world) override {
        released_.clear();
        for (SDL_Event event; SDL_PollEvent(&event);) Take(event, world);
        NoticePause(world);
        KeepPointerInPlace();
        Screen& screen = world.Module<Screen>();
        screen.SetWindow(this);
        screen.SetSize(DrawnSize().x, DrawnSize().y);
        screen.SetDotsPerInch(DotsPerInch());
        ShowInputState();
    }

    Vector2Int PixelSize() const override {
        Vector2Int size;
        SDL_GL_GetDrawableSize(window_, &size.x, &size.y);
        return size;
    }
    void SetDrawnSize(Vector2Int size) override { drawn_ = size; }
    Vector2Int DrawnSize() const override { return drawn_.x > 0 && drawn_.y > 0 ? drawn_ : PixelSize(); }

    WindowMode Mode() const override {
        const Uint32 flags = SDL_GetWindowFlags(window_);
        if ((flags & SDL_WINDOW_FULLSCREEN_DESKTOP) == SDL_WINDOW_FULLSCREEN_DESKTOP)
            return WindowMode::FullScreenWindow;
        if (flags & SDL_WINDOW_FULLSCREEN) return WindowMode::ExclusiveFullScreen;
        return flags & SDL_WINDOW_MAXIMIZED ? WindowMode::Maximized : WindowMode::Windowed;
    }
    void SetMode(WindowMode mode, Vector2Int size, double ratePerSecond) override;
    std::vector<DisplayMode> SupportedModes() const override;
    Vector2Int DesktopSize() const override {
        SDL_DisplayMode mode;
        if (SDL_GetDesktopDisplayMode(Display(), &mode) != 0) return {};
        return {mode.w, mode.h};
    }
    float DotsPerInch() const override {
        float dots = 0;
        return SDL_GetDisplayDPI(Display(), &dots, nullptr, nullptr) == 0 ? dots : 0;
    }

    void SetTargetFrameRate(int rate) override { rate_ = rate; }
    int TargetFrameRate() const override { return rate_; }
    void SetSyncCount(int count) override {
        sync_ = count > 0 ? 1 : 0;
        if (!context_) return;
        MakeCurrent();
        SDL_GL_SetSwapInterval(sync_);
    }
    int SyncCount() const override { return sync_; }

    bool HasContext() const override { return context_ != nullptr; }
    void MakeCurrent() override {
        if (SDL_GL_GetCurrentContext() != context_) SDL_GL_MakeCurrent(window_, context_);
    }
    void Swap() override { SDL_GL_SwapWindow(window_); }
    void WaitForNextFrame() override;
    bool IsVisible() const override {
        return !isOffscreen_ && !(SDL_GetWindowFlags(window_) & SDL_WINDOW_MINIMIZED);
    }

    void SetIcon(Vector2Int size, std::span<const Color32> pixels) override {
        if (pixels.empty() || std::ssize(pixels) != size.x * size.y) return;
        std::vector<Color32> fromTop;
        for (auto row = pixels.end(); row != pixels.begin(); row -= size.x)
            fromTop.insert(fromTop.end(), row - size.x, row);
        SDL_Surface* icon = SDL_CreateRGBSurfaceWithFormatFrom(fromTop.data(), size.x, size.y, 32, size.x * 4,
                                                               SDL_PIXELFORMAT_RGBA32);
        if (!icon) return;
        SDL_SetWindowIcon(window_, icon);
        SDL_FreeSurface(icon);
    }
    std::string ClipboardText() const override {
        const SdlText text{SDL_GetClipboardText()};
        return text.text ? text.text : "";
    }
    void SetClipboardText(const std::string& text) override { SDL_SetClipboardText(text.c_str()); }

private:
    int Display() const { return std::max(SDL_GetWindowDisplayIndex(window_), 0); }
    void Take(const SDL_Event& event, World& world);
    void TakeKey(const SDL_KeyboardEvent& event);
    bool IsLeftover(const SDL_KeyboardEvent& event);
    void TakeWindow(const SDL_WindowEvent& event, World& world);
    void NoticePause(World& world);
    void KeepPointerInPlace();
    void FindPointer();
    void PointAt(int x, int y);
    // From the window's own units, counted from the top left, to the picture's pixels; and back.
    Vector2 ToPicture(Vector2 place) const;
    Vector2 ToWindow(Vector2 place) const;
    Vector2 UnitSize() const;
    void ShowInputState();

    SDL_Window* window_;
    SDL_GLContext context_;
    bool isOffscreen_;
    Vector2Int drawn_;
    int rate_ = -1, sync_ = 1;
    FramePacer pacer_;
    // The layout may change while a key is held: its release must carry the code of its press.
    std::unordered_map<int, std::int32_t> pressed_;
    // Keys let go in this frame, and those that were held when the focus went.
    std::unordered_set<int> released_, heldAtLoss_;
    Uint32 focusTime_ = 0;
    bool isTyping_ = false, isCursorShown_ = true, isPaused_ = false;
    Vector2 textPlace_;
    // In the window's own units, once the mouse has moved, and the picture that it was last counted in.
    std::optional<Vector2> mouse_;
    Rect picture_;
    Vector2Int pictureSize_;
};

void SdlWindow::SetMode(WindowMode mode, Vector2Int size, double ratePerSecond) {
    const bool hasSize = size.x > 0 && size.y > 0;
    const bool wasWindowed = Mode() == WindowMode::Windowed;
    SDL_SetWindowFullscreen(window_, 0);
    drawn_ = {};
    switch (mode) {
        case WindowMode::ExclusiveFullScreen: {
            const Vector2Int wanted = hasSize ? size : DesktopSize();
            SDL_DisplayMode ask{};
            ask.w = wanted.x;
            ask.h = wanted.y;
            ask.refresh_rate = static_cast<int>(std::lround(ratePerSecond));
            SDL_DisplayMode best;
            if (SDL_GetClosestDisplayMode(Display(), &ask, &best)) SDL_SetWindowDisplayMode(window_, &best);
            SDL_SetWindowFullscreen(window_, SDL_WINDOW_FULLSCREEN);
            break;
        }
        case WindowMode::FullScreenWindow:
            SDL_SetWindowFullscreen(window_, SDL_WINDOW_FULLSCREEN_DESKTOP);
            // Drawn at the chosen size and scaled up.
            drawn_ = hasSize ? size : Vector2Int{};
            break;
        case WindowMode::Maximized: SDL_MaximizeWindow(window_); break;
        case WindowMode::Windowed:
            SDL_RestoreWindow(window_);
            // One that was full a moment ago still tells that size, and takes its old one soon after.
            if (!hasSize || (wasWindowed && size.ToFloat() == UnitSize())) break;
            SDL_SetWindowSize(window_, size.x, size.y);
            // Grown from its corner, it would hang over the screen's edge.
            const auto middle =
                static_cast<int>(SDL_WINDOWPOS_CENTERED_DISPLAY(static_cast<Uint32>(Display())));
            SDL_SetWindowPosition(window_, middle, middle);
            break;
    }
}

std::vector<DisplayMode> SdlWindow::SupportedModes() const {
    std::vector<DisplayMode> modes;
    const int count = SDL_GetNumDisplayModes(Display());
    for (int i = 0; i < count; ++i) {
        SDL_DisplayMode mode;
        if (SDL_GetDisplayMode(Display(), i, &mode) != 0) continue;
        const DisplayMode found{mode.w, mode.h, static_cast<std::uint32_t>(std::max(mode.refresh_rate, 0)),
                                1};
        // The same size and rate comes once for each colour format.
        if (std::find(modes.begin(), modes.end(), found) == modes.end()) modes.push_back(found);
    }
    return modes;
}

void SdlWindow::WaitForNextFrame() {
    if (isOffscreen_) return;
    double rate = rate_;
    // Some drivers ignore vertical sync; without a cap the game would spin.
    if (rate_ <= 0) {
        SDL_DisplayMode mode;
        const bool isKnown = SDL_GetCurrentDisplayMode(Display(), &mode) == 0 && mode.refresh_rate > 0;
        rate = isKnown ? mode.refresh_rate * 1.05 : 63;
    }
    pacer_.Wait(rate);
}

Vector2 SdlWindow::UnitSize() const {
    Vector2Int size{1, 1};
    SDL_GetWindowSize(window_, &size.x, &size.y);
    return {static_cast<float>(std::max(size.x, 1)), static_cast<float>(std::max(size.y, 1))};
}

Vector2 SdlWindow::ToPicture(Vector2 place) const {
    const Vector2 units = UnitSize(), pixels = PixelSize().ToFloat(), drawn = DrawnSize().ToFloat();
    const Rect picture = PictureRect();
    if (picture.width <= 0 || picture.height <= 0) return {};
    const Vector2 inWindow{place.x / units.x * pixels.x, (1 - place.y / units.y) * pixels.y};
    return {(inWindow.x - picture.x) / picture.width * drawn.x,
            (inWindow.y - picture.y) / picture.height * drawn.y};
}

Vector2 SdlWindow::ToWindow(Vector2 place) const {
    const Vector2 units = UnitSize(), pixels = PixelSize().ToFloat(), drawn = DrawnSize().ToFloat();
    const Rect picture = PictureRect();
    if (picture.width <= 0 || picture.height <= 0) return {};
    return {(picture.x + place.x / drawn.x * picture.width) / pixels.x * units.x,
            (1 - (picture.y + place.y / drawn.y * picture.height) / pixels.y) * units.y};
}

// Restored windows tell of it in several ways, so we look at the state.
void SdlWindow::NoticePause(World& world) {
    const bool isMinimized = SDL_GetWindowFlags(window_) & SDL_WINDOW_MINIMIZED;
    if (isMinimized == isPaused_) return;
    isPaused_ = isMinimized;
    world.NotifyPause(isPaused_);
}

// The mouse stands still while the picture below it takes another size.
void SdlWindow::KeepPointerInPlace() {
    const Rect picture = PictureRect();
    const Vector2Int size = DrawnSize();
    if (picture == picture_ && size == pictureSize_) return;
    picture_ = picture;
    pictureSize_ = size;
    if (mouse_) Input::Shared().Push(PointerInput{ToPicture(*mouse_)});
}

// A window that moves below a mouse at rest isn't told where the mouse now is.
void SdlWindow::FindPointer() {
    if (isOffscreen_ || !mouse_) return;
    Vector2Int mouse, corner;
    SDL_GetGlobalMouseState(&mouse.x, &mouse.y);
    SDL_GetWindowPosition(window_, &corner.x, &corner.y);
    PointAt(mouse.x - corner.x, mouse.y - corner.y);
}

void SdlWindow::PointAt(int x, int y) {
    // The middle of the pixel.
    mouse_ = {static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f};
    Input::Shared().Push(PointerInput{ToPicture(*mouse_)});
}

void SdlWindow::Take(const SDL_Event& event, World& world) {
    Input& input = Input::Shared();
    const auto finger = [&](TouchInput::Kind kind) {
        const Vector2 units = UnitSize();
        const Vector2 place = ToPicture({event.tfinger.x * units.x, event.tfinger.y * units.y});
        input.Push(TouchInput{event.tfinger.fingerId, kind, place});
    };
    switch (event.type) {
        case SDL_QUIT: world.Quit(); break;
        case SDL_WINDOWEVENT: TakeWindow(event.window, world); break;
        case SDL_KEYDOWN:
        case SDL_KEYUP: TakeKey(event.key); break;
        case SDL_KEYMAPCHANGED: KeyLayout::Shared().Set(PrintedSigns()); break;
        case SDL_TEXTINPUT: input.Push(TextInput{event.text.text}); break;
        case SDL_MOUSEMOTION: PointAt(event.motion.x, event.motion.y); break;
        case SDL_MOUSEBUTTONDOWN:
        case SDL_MOUSEBUTTONUP: {
            // SDL counts left, middle, right.
            constexpr std::int32_t kCodes[] = {
                0, key::kMouse0, key::kMouse2, key::kMouse1, key::kMouse3, key::kMouse4};
            PointAt(event.button.x, event.button.y);
            if (event.button.button < std::size(kCodes))
                input.Push(KeyInput{kCodes[event.button.button], event.type == SDL_MOUSEBUTTONDOWN});
            break;
        }
        case SDL_MOUSEWHEEL: {
            const float sign = event.wheel.direction == SDL_MOUSEWHEEL_FLIPPED ? -1.0f : 1.0f;
            input.Push(WheelInput{{event.wheel.preciseX * sign, event.wheel.preciseY * sign}});
            break;
        }
        case SDL_FINGERDOWN: finger(TouchInput::Kind::Begin); break;
        case SDL_FINGERMOTION: finger(TouchInput::Kind::Move); break;
        case SDL_FINGERUP: finger(TouchInput::Kind::End); break;
        default: break;
    }
}

// A key that is held while the focus comes back goes on repeating, and the first repeat looks like a press.
bool SdlWindow::IsLeftover(const SDL_KeyboardEvent& event) {
    return heldAtLoss_.erase(event.keysym.scancode) > 0 && event.timestamp - focusTime_ < kRepeatMilliseconds;
}

void SdlWindow::TakeKey(const SDL_KeyboardEvent& event) {
    const bool isDown = event.type == SDL_KEYDOWN;
    Input& input = Input::Shared();
    if (event.repeat) {
        // No press for the game, but a text field deletes on.
        if (isTyping_ && event.keysym.scancode == SDL_SCANCODE_BACKSPACE) input.Push(TextInput{"\b"});
        return;
    }
    std::int32_t code = 0;
    if (!isDown) released_.insert(event.keysym.scancode);
    if (isDown) {
        if (IsLeftover(event)) return;
        code = pressed_[event.keysym.scancode] = CodeOfKey(event.keysym);
    } else if (const auto pressed = pressed_.extract(event.keysym.scancode)) {
        code = pressed.mapped();
    }
    if (code) input.Push(KeyInput{code, isDown});
}

void SdlWindow::TakeWindow(const SDL_WindowEvent& event, World& world) {
    switch (event.event) {
        case SDL_WINDOWEVENT_FOCUS_GAINED:
        case SDL_WINDOWEVENT_FOCUS_LOST: {
            const bool hasFocus = event.event == SDL_WINDOWEVENT_FOCUS_GAINED;
            // The releases came just before.
            if (hasFocus)
                focusTime_ = event.timestamp;
            else
                heldAtLoss_ = released_;
            pressed_.clear();
            Input::Shared().Push(FocusInput{hasFocus});
            world.NotifyFocus(hasFocus);
            break;
        }
        case SDL_WINDOWEVENT_MOVED: FindPointer(); break;
        default: break;
    }
}

// What the game has asked of the devices since the last frame.
void SdlWindow::ShowInputState() {
    const Input& input = Input::Shared();
    if (input.IsCursorVisible() != isCursorShown_) {
        isCursorShown_ = input.IsCursorVisible();
        SDL_ShowCursor(isCursorShown_ ? SDL_ENABLE : SDL_DISABLE);
    }
    const bool isTyping = input.TakesText();
    if (isTyping != isTyping_) {
        isTyping_ = isTyping;
        isTyping ? SDL_StartTextInput() : SDL_StopTextInput();
    }
    if (isTyping && !(input.TextPlace() == textPlace_)) {
        textPlace_ = input.TextPlace();
        const Vector2 place = ToWindow(textPlace_);
        const SDL_Rect area{ToInt32(place.x), ToInt32(place.y), 1, 20};
        SDL_SetTextInputRect(&area);
    }
}

SDL_Window* MakeWindow(const WindowOptions& options, Uint32 flags) {
    return SDL_CreateWindow(options.title.c_str(), SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED,
                            options.width, options.height, flags);
}

// Desktops may set the locale after the region, and list apart what the player likes to read, best first.
std::string PreferredLanguage(const std::string& ofLocale) {
    const char* list = std::getenv("LANGUAGE");
    for (const std::string& entry : Split(list ? list : "", ":"))
        if (const std::string language = LanguageOf(entry); !language.empty())
            // A plain "zh" tells less than the locale.
            return ofLocale.starts_with(language) ? ofLocale : language;
    return ofLocale;
}

}  // namespace

std::unique_ptr<Window> Window::Open(const WindowOptions& options) {
    if (!StartVideo(options.isOffscreen)) {
        LogWarning(std::string("No window can be opened: ") + SDL_GetError());
        return OpenNull(options.width, options.height);
    }
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_ES);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 0);
    const Uint32 looks =
        options.isOffscreen ? SDL_WINDOW_HIDDEN : SDL_WINDOW_RESIZABLE | SDL_WINDOW_ALLOW_HIGHDPI;
    SDL_Window* window = MakeWindow(options, looks | SDL_WINDOW_OPENGL);
    const SDL_GLContext context = window ? SDL_GL_CreateContext(window) : nullptr;
    const std::string reason = context ? "" : SDL_GetError();
    if (!window) window = MakeWindow(options, looks);
    if (!window) {
        LogWarning(std::string("No window can be opened: ") + SDL_GetError());
        return OpenNull(options.width, options.height);
    }
    if (!context) LogWarning("Nothing can be drawn: " + reason);
    return std::make_unique<SdlWindow>(window, context, options.isOffscreen);
}

std::string SystemLanguage() {
    // The variables tell the script, which SDL drops.
    for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"})
        if (const char* value = std::getenv(variable); value && *value)
            if (const std::string language = LanguageOf(value); !language.empty())
                return PreferredLanguage(language);
    SDL_Locale* locales = SDL_GetPreferredLocales();
    std::string language;
    if (locales && locales->language)
        language =
            LanguageOf(std::string(locales->language) + "_" + (locales->country ? locales->country : ""));
    SDL_free(locales);
    return language;
}

}  // namespace engine
