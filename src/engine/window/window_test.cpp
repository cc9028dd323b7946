#include "engine/window/window.h"
#include "engine/input/input.h"
#include "engine/scene/world.h"
#include "engine/window/screen.h"
#include "engine/window/sdl_keys.h"

#include <SDL.h>
#include <gtest/gtest.h>

namespace engine {
namespace {

TEST(Languages, ChineseIsToldApartByScriptOrRegion) {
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

TEST(Keys, TakeWhatIsPrintedElseTheUsPlace) {
    const auto code = [](SDL_Scancode place, SDL_Keycode printed) {
        return CodeOfKey({place, printed, 0, 0});
    };
    EXPECT_EQ(code(SDL_SCANCODE_Q, SDLK_a), 'a') << "French layout";
    EXPECT_EQ(code(SDL_SCANCODE_W, 0x446), 'w') << "Russian layout";
    EXPECT_EQ(code(SDL_SCANCODE_KP_7, SDLK_KP_7), 263);
    EXPECT_EQ(code(SDL_SCANCODE_F12, SDLK_F12), 293);
    EXPECT_EQ(code(SDL_SCANCODE_GRAVE, SDLK_BACKQUOTE), 96);
    EXPECT_EQ(code(SDL_SCANCODE_AUDIONEXT, SDLK_AUDIONEXT), 0);
}

TEST(Windows, PictureKeepsItsShapeInTheWindow) {
    const std::unique_ptr<Window> window = Window::OpenNull(1000, 500);
    EXPECT_EQ(window->PictureRect(), (Rect{0, 0, 1000, 500}));
    window->SetDrawnSize({100, 100});
    EXPECT_EQ(window->PictureRect(), (Rect{250, 0, 500, 500}));
}

TEST(Windows, PassEventsOnToInputAndWorld) {
    // Never closed: see PictureTest::Device.
    static Window& window = *Window::Open({.width = 640, .height = 360, .isOffscreen = true}).release();
    ASSERT_TRUE(window.HasContext());
    Input::Shared().Reset();
    World world;
    const auto push = [](SDL_Event event) { SDL_PushEvent(&event); };
    SDL_Event key{};
    key.type = SDL_KEYDOWN;
    key.key.keysym = {SDL_SCANCODE_W, SDLK_w, 0, 0};
    push(key);
    SDL_Event button{};
    button.type = SDL_MOUSEBUTTONDOWN;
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
    EXPECT_NEAR(Input::Shared().Pointer().x, 50.25f, 1e-3f);
    EXPECT_NEAR(Input::Shared().Pointer().y, 150.25f, 1e-3f);
    EXPECT_EQ(world.Module<Screen>().Width(), 320);

    // The layout changes while the key is held: its release still counts.
    key.type = SDL_KEYUP;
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
