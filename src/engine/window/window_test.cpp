/*
 * Checks how locales become languages, how keys get their codes and names, how frames are spaced,
 * and how SDL events reach the game. The event tests share one offscreen window and the one Input,
 * so they reset Input first and make a World of their own. They push SDL events, call Update,
 * which drains the queue into Input and World, and then call BeginFrame before they ask Input for
 * the result. What the window itself remembers, such as its size and the held keys, lives on from
 * test to test.
 */
#include "engine/window/window.h"
#include "engine/input/input.h"
#include "engine/scene/object.h"
#include "engine/scene/world.h"
#include "engine/window/frame_pacer.h"
#include "engine/window/screen.h"
#include "engine/window/sdl_keys.h"

#include <SDL.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <optional>

namespace engine {
namespace {

TEST(Languages, ChineseIsToldApartByScriptOrRegion) {
    // Everything from the first dot or at sign is cut off, so "C.UTF-8" is just "c" and gives
    // nothing. In "zh-Hans-TW" the loop returns at "hans" before it comes to "tw".
    const std::pair<const char*, const char*> cases[] = {{"zh_CN.UTF-8", "zh-Hans"},
                                                         {"zh_SG", "zh-Hans"},
                                                         {"zh-Hant-HK", "zh-Hant"},
                                                         {"zh_TW.Big5", "zh-Hant"},
                                                         {"zh-Hans-TW", "zh-Hans"},
                                                         {"zh", "zh"},
                                                         {"ja_JP.UTF-8", "ja"},
                                                         {"pt_BR", "pt"},
                                                         {"de_DE@euro", "de"},
                                                         {"C.UTF-8", ""},
                                                         {"POSIX", ""},
                                                         {"", ""}};
    for (const auto& [locale, language] : cases) EXPECT_EQ(LanguageOf(locale), language) << locale;
}

// Desktops set LANG from how dates and prices are written, and LANGUAGE from what the player reads.
TEST(Languages, TheListOfThoseThatThePlayerReadsComesFirst) {
    struct Case {
        const char *locale, *list, *language;
    };
    // An empty list leaves the locale's language. "zh" is the beginning of the locale's "zh-Hans",
    // which says more and stays. An empty entry and "C" name no language, so the search goes on to
    // "ja".
    constexpr Case kCases[] = {{"en_US.UTF-8", "zh_CN:en_US", "zh-Hans"},
                               {"zh_CN.UTF-8", "en_GB:en", "en"},
                               {"zh_CN.UTF-8", "", "zh-Hans"},
                               {"zh_CN.UTF-8", "zh:en", "zh-Hans"},
                               {"de_DE.UTF-8", ":C:ja", "ja"}};
    constexpr const char* kNames[] = {"LC_ALL", "LC_MESSAGES", "LANG", "LANGUAGE"};
    std::map<const char*, std::optional<std::string>> before;
    // A variable that isn't set gets no entry; before[name] in the last loop then makes an empty
    // optional, which leads to unsetenv.
    for (const char* name : kNames)
        if (const char* value = std::getenv(name)) before[name] = value;
    for (const Case& row : kCases) {
        // LC_ALL and LC_MESSAGES are asked before LANG, so one left over from the machine would
        // hide the row's locale.
        for (const char* name : kNames) unsetenv(name);
        setenv("LANG", row.locale, 1);
        setenv("LANGUAGE", row.list, 1);
        EXPECT_EQ(SystemLanguage(), row.language) << row.locale << " " << row.list;
    }
    for (const char* name : kNames) before[name] ? setenv(name, before[name]->c_str(), 1) : unsetenv(name);
}

TEST(Keys, GoByTheirPlaceOnEveryLayout) {
    const auto code = [](SDL_Scancode place, SDL_Keycode printed) {
        return CodeOfKey({place, printed, 0, 0});
    };
    struct Layout {
        const char* name;
        SDL_Keycode w, a, s, d, q;
    };
    // Only the printed signs differ from row to row; the places handed in below stay the same, and
    // so must the codes.
    const Layout layouts[] = {{"American", 'w', 'a', 's', 'd', 'q'},
                              {"French", 'z', 'q', 's', 'd', 'a'},
                              {"Dvorak", ',', 'a', 'o', 'e', '\''},
                              {"Hebrew", '\'', 0x5e9, 0x5d3, 0x5d2, '/'},
                              {"Russian", 0x446, 0x444, 0x44b, 0x432, 0x439}};
    for (const Layout& layout : layouts) {
        SCOPED_TRACE(layout.name);
        EXPECT_EQ(code(SDL_SCANCODE_W, layout.w), 'w');
        EXPECT_EQ(code(SDL_SCANCODE_A, layout.a), 'a');
        EXPECT_EQ(code(SDL_SCANCODE_S, layout.s), 's');
        EXPECT_EQ(code(SDL_SCANCODE_D, layout.d), 'd');
        EXPECT_EQ(code(SDL_SCANCODE_Q, layout.q), 'q');
    }
    EXPECT_EQ(code(SDL_SCANCODE_KP_7, SDLK_KP_7), 263);
    EXPECT_EQ(code(SDL_SCANCODE_F12, SDLK_F12), 293);
    EXPECT_EQ(code(SDL_SCANCODE_GRAVE, SDLK_BACKQUOTE), 96);
    // Here the place alone doesn't decide: the same scancode is a backslash where the layout
    // prints one, and 0 where it prints '<'.
    EXPECT_EQ(code(SDL_SCANCODE_NONUSBACKSLASH, '\\'), '\\') << "British layout";
    EXPECT_EQ(code(SDL_SCANCODE_NONUSBACKSLASH, '<'), 0) << "German layout";
    EXPECT_EQ(code(SDL_SCANCODE_AUDIONEXT, SDLK_AUDIONEXT), 0);
}

TEST(Keys, HaveTheNamesThatTheLayoutPrints) {
    KeyLayout layout;
    EXPECT_EQ(layout.NameOf('w'), "W");
    EXPECT_EQ(layout.NameOf(key::kSpace), "");

    // Pairs of a key's code and the sign printed on it. PlaceOf goes the other way: 'a' is printed
    // on the key coded 'q', while 's', which isn't listed, stays where it is.
    layout.Set({{'w', 'z'}, {'a', 'q'}, {'q', 'a'}, {'z', 'w'}, {'m', ','}, {'1', '&'}, {';', 'm'}});
    EXPECT_EQ(layout.NameOf('w'), "Z");
    EXPECT_EQ(layout.NameOf('m'), ",");
    // The digit stays the name, though the layout prints '&' there.
    EXPECT_EQ(layout.NameOf('1'), "1");
    EXPECT_EQ(layout.PlaceOf('a'), 'q');
    EXPECT_EQ(layout.PlaceOf('s'), 's');

    // A Hebrew W types an apostrophe, but the letter stands on it too. Thai letters can't be drawn.
    layout.Set({{'w', '\''}, {'a', 0x5e9}, {';', 0x5e3}, {'\'', ','}, {'e', 0xe33}});
    EXPECT_EQ(layout.NameOf('w'), "W");
    EXPECT_EQ(layout.NameOf('a'), "ש");
    EXPECT_EQ(layout.NameOf('\''), ",");
    EXPECT_EQ(layout.NameOf('e'), "E");

    layout.Set({{'w', 0x3c2}, {'s', 0x3c3}, {'q', ';'}});
    // Both sigmas have the same capital, so the final one keeps its small form; otherwise two keys
    // would bear one name.
    EXPECT_EQ(layout.NameOf('w'), "ς");
    EXPECT_EQ(layout.NameOf('s'), "Σ");
}

TEST(Windows, PictureKeepsItsShapeInTheWindow) {
    const std::unique_ptr<Window> window = Window::OpenNull(1000, 500);
    EXPECT_EQ(window->PictureRect(), (Rect{0, 0, 1000, 500}));
    // min(1000 / 100, 500 / 100) = 5 makes the picture 500 by 500, and the 500 pixels left over
    // are split into 250 on each side.
    window->SetDrawnSize({100, 100});
    EXPECT_EQ(window->PictureRect(), (Rect{250, 0, 500, 500}));
}

// Never closed: see PictureTest::Device.
Window& OffscreenWindow() {
    // Opened at the first call. The released pointer is held by a reference, so no destructor runs
    // when the program ends.
    static Window& window = *Window::Open({.width = 640, .height = 360, .isOffscreen = true}).release();
    return window;
}

// Queues a move to a place in the window's units, counted from the top left; it takes effect at
// the next Update.
void MoveMouse(int x, int y) {
    SDL_Event event{};
    event.type = SDL_MOUSEMOTION;
    event.motion.x = x;
    event.motion.y = y;
    SDL_PushEvent(&event);
}

TEST(Windows, AFullScreenWindowDrawnSmallerCountsThePointerInItsOwnPixels) {
    Window& window = OffscreenWindow();
    Input::Shared().Reset();
    World world;
    window.SetMode(WindowMode::Windowed, {1920, 1080});
    window.Update(world);
    ASSERT_EQ(window.PixelSize(), Vector2Int(1920, 1080));
    window.SetMode(WindowMode::FullScreenWindow, {1280, 720});
    // The window takes the pixel's middle, (1919.5, 0.5). Of 1920 by 1080 that is 1919.5 / 1920 *
    // 1280 = 1279.7 across and (1 - 0.5 / 1080) * 720 = 719.7 up from the bottom.
    MoveMouse(1919, 0);
    window.Update(world);
    Input::Shared().BeginFrame();
    EXPECT_NEAR(Input::Shared().Pointer().x, 1280, 1);
    EXPECT_NEAR(Input::Shared().Pointer().y, 720, 1);
    EXPECT_EQ(world.Module<Screen>().Size(), Vector2(1280, 720));
    // Another size below a mouse that stands still.
    window.SetDrawnSize({640, 360});
    // No mouse event is pushed this time: Update notices the new drawn size and passes on the
    // remembered place again, now about (639.8, 359.8).
    window.Update(world);
    Input::Shared().BeginFrame();
    EXPECT_NEAR(Input::Shared().Pointer().x, 640, 1);
    EXPECT_NEAR(Input::Shared().Pointer().y, 360, 1);
    // Back to the size at which the window was opened, since the button test below reckons with
    // it. SetMode also drops the drawn size.
    window.SetMode(WindowMode::Windowed, {640, 360});
}

TEST(FramePacer, KeepsFramesApartAndDoesNotHurryAfterALongOne) {
    using namespace std::chrono_literals;
    const FramePacer::Time start{};
    FramePacer pacer(start);
    // At 50 a second frames are 20 ms apart. The second is due at 40 ms, counted from the first
    // one's due time and not from the 25 ms at which it was asked for.
    EXPECT_EQ(pacer.Next(start + 5ms, 50), start + 20ms);
    EXPECT_EQ(pacer.Next(start + 25ms, 50), start + 40ms);
    // After a long frame the next may start at once, but the one after it has to wait again: the
    // missed frames aren't made up for in a burst.
    EXPECT_LE(pacer.Next(start + 1s, 50), start + 1s);
    EXPECT_GE(pacer.Next(start + 1s, 50), start + 1015ms);
}

// What the game is told of its window.
struct Listener : Component {
    // Each call adds a word and a space, so one comparison checks which calls came and in what
    // order.
    std::string heard;
    void OnApplicationFocus(bool hasFocus) override { heard += hasFocus ? "focus " : "blur "; }
    void OnApplicationPause(bool isPaused) override { heard += isPaused ? "pause " : "resume "; }
    void OnApplicationQuit() override { heard += "quit "; }
};

TEST(Windows, LosingTheFocusReleasesKeysAndTellsTheGameWhichGoesOn) {
    Window& window = OffscreenWindow();
    Input::Shared().Reset();
    World world;
    Listener& listener = world.Create("Listener").Add<Listener>();
    SDL_Event event{};
    event.type = SDL_KEYDOWN;
    event.key.keysym = {SDL_SCANCODE_W, SDLK_w, 0, 0};
    SDL_PushEvent(&event);
    window.Update(world);
    world.Step(0.02);
    Input::Shared().BeginFrame();
    ASSERT_TRUE(Input::Shared().IsHeld('w'));
    // All events go into one Update, as the window forgets the released keys at the start of each.
    // The loop copies them because SDL_PushEvent wants a pointer to an event that isn't const.
    const auto update = [&](std::initializer_list<SDL_Event> events) {
        for (SDL_Event each : events) SDL_PushEvent(&each);
        window.Update(world);
        Input::Shared().BeginFrame();
    };
    SDL_Event release = event, lost{}, gained{};
    release.type = SDL_KEYUP;
    lost.type = gained.type = SDL_WINDOWEVENT;
    lost.window.event = SDL_WINDOWEVENT_FOCUS_LOST;
    gained.window.event = SDL_WINDOWEVENT_FOCUS_GAINED;
    // The release must stand before the loss: it notes W as let go in this frame, and the loss
    // copies that note into heldAtLoss_.
    update({release, lost});
    EXPECT_TRUE(Input::Shared().WentUp('w'));
    // Still under the finger, so the system repeats it; only a new press counts.
    update({gained, event});
    EXPECT_FALSE(Input::Shared().IsHeld('w'));
    // The dropped repeat has used up W's entry in heldAtLoss_, so this press counts even if it
    // comes within the 200 ms.
    update({release, event});
    EXPECT_TRUE(Input::Shared().WentDown('w'));
    update({release});
    EXPECT_FALSE(world.WantsToQuit());
    // No "pause" among them: that is told when the window is minimised, not when it loses the
    // focus.
    EXPECT_EQ(listener.heard, "blur focus ");
}

TEST(Windows, PassEventsOnToInputAndWorld) {
    Window& window = OffscreenWindow();
    // Open hands out a window even when it got no context, or the null one, so this has to be
    // asked.
    ASSERT_TRUE(window.HasContext());
    Input::Shared().Reset();
    World world;
    // Takes the event by value, so key can be changed and pushed again below.
    const auto push = [](SDL_Event event) { SDL_PushEvent(&event); };
    SDL_Event key{};
    key.type = SDL_KEYDOWN;
    key.key.keysym = {SDL_SCANCODE_W, SDLK_w, 0, 0};
    push(key);
    SDL_Event button{};
    button.type = SDL_MOUSEBUTTONDOWN;
    // SDL's number 3 for the right button becomes kMouse1, hence MouseWentDown(1) below.
    button.button.button = SDL_BUTTON_RIGHT;
    button.button.x = 100;
    button.button.y = 59;
    push(button);
    // The picture is half as large as the window: positions are the picture's, from its bottom.
    window.SetDrawnSize({320, 180});
    window.Update(world);
    Input::Shared().BeginFrame();
    EXPECT_TRUE(Input::Shared().WentDown('w'));
    EXPECT_TRUE(Input::Shared().MouseWentDown(1));
    // From the pixel's middle in a window of 640 by 360: 100.5 / 640 * 320 = 50.25, and (1 - 59.5
    // / 360) * 180 = 150.25, as SDL counts from the top.
    EXPECT_NEAR(Input::Shared().Pointer().x, 50.25f, 1e-3f);
    EXPECT_NEAR(Input::Shared().Pointer().y, 150.25f, 1e-3f);
    EXPECT_EQ(world.Module<Screen>().Width(), 320);

    // The layout changes while the key is held.
    key.type = SDL_KEYUP;
    // Only the printed sign changes, not the scancode. The release looks up the code that was
    // stored under the scancode at the press, so 'w' goes up and doesn't stay held.
    key.key.keysym.sym = 0x446;
    push(key);
    SDL_Event quit{};
    quit.type = SDL_QUIT;
    push(quit);
    window.Update(world);
    Input::Shared().BeginFrame();
    EXPECT_TRUE(Input::Shared().WentUp('w'));
    EXPECT_TRUE(world.WantsToQuit());
}

}  // namespace
}  // namespace engine
