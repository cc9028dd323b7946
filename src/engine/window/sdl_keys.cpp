#include "engine/window/sdl_keys.h"

#include "engine/input/key_codes.h"

namespace engine {
namespace {

struct Row {
    SDL_Scancode place;
    std::int32_t code;
};
constexpr Row kNamedKeys[] = {
    {SDL_SCANCODE_BACKSPACE, key::kBackspace},
    {SDL_SCANCODE_TAB, key::kTab},
    {SDL_SCANCODE_RETURN, key::kReturn},
    {SDL_SCANCODE_PAUSE, key::kPause},
    {SDL_SCANCODE_ESCAPE, key::kEscape},
    {SDL_SCANCODE_SPACE, key::kSpace},
    {SDL_SCANCODE_DELETE, key::kDelete},
    {SDL_SCANCODE_KP_0, key::kKeypad0},
    {SDL_SCANCODE_KP_PERIOD, key::kKeypadPeriod},
    {SDL_SCANCODE_KP_DIVIDE, key::kKeypadDivide},
    {SDL_SCANCODE_KP_MULTIPLY, key::kKeypadMultiply},
    {SDL_SCANCODE_KP_MINUS, key::kKeypadMinus},
    {SDL_SCANCODE_KP_PLUS, key::kKeypadPlus},
    {SDL_SCANCODE_KP_ENTER, key::kKeypadEnter},
    {SDL_SCANCODE_KP_EQUALS, key::kKeypadEquals},
    {SDL_SCANCODE_UP, key::kUp},
    {SDL_SCANCODE_DOWN, key::kDown},
    {SDL_SCANCODE_RIGHT, key::kRight},
    {SDL_SCANCODE_LEFT, key::kLeft},
    {SDL_SCANCODE_INSERT, key::kInsert},
    {SDL_SCANCODE_HOME, key::kHome},
    {SDL_SCANCODE_END, key::kEnd},
    {SDL_SCANCODE_PAGEUP, key::kPageUp},
    {SDL_SCANCODE_PAGEDOWN, key::kPageDown},
    {SDL_SCANCODE_NUMLOCKCLEAR, key::kNumLock},
    {SDL_SCANCODE_CAPSLOCK, key::kCapsLock},
    {SDL_SCANCODE_SCROLLLOCK, key::kScrollLock},
    {SDL_SCANCODE_RSHIFT, key::kRightShift},
    {SDL_SCANCODE_LSHIFT, key::kLeftShift},
    {SDL_SCANCODE_RCTRL, key::kRightControl},
    {SDL_SCANCODE_LCTRL, key::kLeftControl},
    {SDL_SCANCODE_RALT, key::kRightAlt},
    {SDL_SCANCODE_LALT, key::kLeftAlt},
    {SDL_SCANCODE_LGUI, key::kLeftWindows},
    {SDL_SCANCODE_RGUI, key::kRightWindows},
    {SDL_SCANCODE_PRINTSCREEN, key::kPrint},
    {SDL_SCANCODE_APPLICATION, key::kMenu},
};

// What a US keyboard prints there.
constexpr Row kUsPunctuation[] = {
    {SDL_SCANCODE_MINUS, '-'},        {SDL_SCANCODE_EQUALS, '='},     {SDL_SCANCODE_LEFTBRACKET, '['},
    {SDL_SCANCODE_RIGHTBRACKET, ']'}, {SDL_SCANCODE_BACKSLASH, '\\'}, {SDL_SCANCODE_SEMICOLON, ';'},
    {SDL_SCANCODE_APOSTROPHE, '\''},  {SDL_SCANCODE_GRAVE, '`'},      {SDL_SCANCODE_COMMA, ','},
    {SDL_SCANCODE_PERIOD, '.'},       {SDL_SCANCODE_SLASH, '/'},      {SDL_SCANCODE_0, '0'},
};

template <std::size_t N>
std::int32_t Find(const Row (&rows)[N], SDL_Scancode place) {
    for (const Row& row : rows)
        if (row.place == place) return row.code;
    return 0;
}

std::int32_t UsCode(SDL_Scancode place) {
    if (place >= SDL_SCANCODE_A && place <= SDL_SCANCODE_Z) return 'a' + (place - SDL_SCANCODE_A);
    if (place >= SDL_SCANCODE_1 && place <= SDL_SCANCODE_9) return '1' + (place - SDL_SCANCODE_1);
    return Find(kUsPunctuation, place);
}

constexpr SDL_Scancode kLastTypingKey = SDL_SCANCODE_SLASH;

}  // namespace

std::int32_t CodeOfKey(const SDL_Keysym& key) {
    if (const std::int32_t named = Find(kNamedKeys, key.scancode)) return named;
    if (key.scancode >= SDL_SCANCODE_KP_1 && key.scancode <= SDL_SCANCODE_KP_9)
        return key::kKeypad0 + 1 + (key.scancode - SDL_SCANCODE_KP_1);
    if (key.scancode >= SDL_SCANCODE_F1 && key.scancode <= SDL_SCANCODE_F12)
        return key::kF1 + (key.scancode - SDL_SCANCODE_F1);
    if (const std::int32_t code = UsCode(key.scancode)) return code;
    // A British keyboard has a key more, and types the backslash with it.
    return KeyLayout::IsUsSign(key.sym) ? key.sym : 0;
}

KeyLayout::Signs PrintedSigns() {
    KeyLayout::Signs signs;
    for (int i = SDL_SCANCODE_A; i <= kLastTypingKey; ++i) {
        const auto place = static_cast<SDL_Scancode>(i);
        // Keys that type nothing by themselves, as many accents, have this mark.
        const SDL_Keycode printed = SDL_GetKeyFromScancode(place);
        if (const std::int32_t code = UsCode(place); code && !(printed & SDLK_SCANCODE_MASK))
            signs[code] = static_cast<char32_t>(printed);
    }
    return signs;
}

}  // namespace engine
