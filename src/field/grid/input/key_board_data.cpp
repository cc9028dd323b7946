/*
 * Holds the constant tables from which bindings, key capture and key labels are drawn.
 * KeyBoardManager falls back on the two default tables, KeyBoardListener scans AvailableKeyCodes,
 * and GetKeyDisplayName turns a code into label text with KeyCodeDisplayNames as its second
 * source. The tables are filled during static initialization, so static initializers in other
 * source files can't count on them.
 */
#include "field/grid/input/key_board_data.h"

#include "engine/input/key_codes.h"
#include "engine/registry/register.h"
#include "engine/window/key_layout.h"

namespace game {

REGISTER_ENUM(EKeySlot).All();
REGISTER_ENUM(EKeyBoardType).All();

using Bindings = OrderedMap<EKeyBoardType, std::int32_t>;

// Refresh and Sell have no row, which GetDefaultKeyCode treats like kNone. No key stands twice in
// this table and the secondary one together: two actions would answer the same press, while a
// lookup by key finds just the first.
const Bindings KeyBoardData::DefaultPrimaryKeyBindings{
    {EKeyBoardType::Drag, key::kMouse0},
    {EKeyBoardType::RotateItemClockwise, key::kMouse1},
    {EKeyBoardType::RotateItemCounterClockwise, key::kNone},
    {EKeyBoardType::Up, 'w'},
    {EKeyBoardType::Down, 's'},
    {EKeyBoardType::Left, 'a'},
    {EKeyBoardType::Right, 'd'},
    {EKeyBoardType::ActiveSkill, key::kSpace},
    {EKeyBoardType::Start, key::kNone},
    {EKeyBoardType::HandBook, key::kTab},
    {EKeyBoardType::Escape, key::kEscape},
    {EKeyBoardType::TooltipToggle, key::kLeftControl},
    {EKeyBoardType::HoverCombineRecipe, key::kLeftAlt},
    {EKeyBoardType::DragonSkill, 'q'},
    {EKeyBoardType::Interact, 'e'},
};

// The four directions add the arrows to their letters, and 'r' gives RotateItemClockwise a key
// beside its mouse button, which GetKeyHint passes over.
const Bindings KeyBoardData::DefaultSecondaryKeyBindings{
    {EKeyBoardType::RotateItemClockwise, 'r'}, {EKeyBoardType::Up, key::kUp},
    {EKeyBoardType::Down, key::kDown},         {EKeyBoardType::Left, key::kLeft},
    {EKeyBoardType::Right, key::kRight},
};

// The order decides when several keys go down in one frame: with 'b' and F1 together, 'b' is
// taken. Escape stands last, so it empties a slot only if nothing else listed here went down with
// it.
const std::vector<std::int32_t> KeyBoardData::AvailableKeyCodes = [] {
    std::vector<std::int32_t> codes;
    const auto addRange = [&codes](std::int32_t first, std::int32_t last) {
        for (std::int32_t code = first; code <= last; ++code) codes.push_back(code);
    };
    addRange('a', 'z');
    addRange('0', '9');
    addRange(key::kF1, key::kF12);
    // Left Control, left Alt and the system's keys are missing: they can't be bound.
    for (const std::int32_t code :
         {key::kTab,   key::kCapsLock, key::kLeftShift, key::kRightShift, key::kRightControl, key::kRightAlt,
          key::kSpace, key::kReturn,   key::kBackspace, key::kMenu,       key::kInsert,       key::kDelete,
          key::kHome,  key::kEnd,      key::kPageUp,    key::kPageDown,   key::kUp,           key::kDown,
          key::kLeft,  key::kRight,    key::kPrint,     key::kScrollLock, key::kPause,        key::kNumLock})
        codes.push_back(code);
    for (const char sign : std::string_view("`-=[]\\;',./")) codes.push_back(sign);
    // Takes in each code from the first to the last, so whatever the engine numbers between these
    // two can be bound.
    addRange(key::kKeypad0, key::kKeypadEquals);
    for (const std::int32_t code : {key::kMouse0, key::kMouse1, key::kMouse2, key::kEscape})
        codes.push_back(code);
    return codes;
}();

const OrderedMap<std::int32_t, std::string> KeyBoardData::KeyCodeDisplayNames = [] {
    OrderedMap<std::int32_t, std::string> names{
        {key::kSpace, "Space"},
        {key::kReturn, "Enter"},
        {key::kEscape, "ESC"},
        {key::kTab, "Tab"},
        {key::kCapsLock, "Caps"},
        {key::kLeftShift, "L-Shift"},
        {key::kRightShift, "R-Shift"},
        {key::kLeftControl, "Ctrl"},
        {key::kRightControl, "R-Ctrl"},
        {key::kLeftAlt, "L-Alt"},
        {key::kRightAlt, "R-Alt"},
        {key::kBackspace, "Bksp"},
        {key::kLeftWindows, "L-Win"},
        {key::kRightWindows, "R-Win"},
        {key::kMenu, "Menu"},
        {key::kInsert, "Ins"},
        {key::kDelete, "Del"},
        {key::kPageUp, "PgUp"},
        {key::kPageDown, "PgDn"},
        {key::kScrollLock, "ScrLock"},
        {key::kNumLock, "NumLock"},
        {key::kUp, "<size=140%>▲</size>"},
        {key::kDown, "<size=140%>▼</size>"},
        {key::kLeft, "<size=140%>◀</size>"},
        {key::kRight, "<size=140%>▶</size>"},
        {key::kKeypadPeriod, "Num ."},
        {key::kKeypadDivide, "Num /"},
        {key::kKeypadMultiply, "Num *"},
        {key::kKeypadMinus, "Num -"},
        {key::kKeypadPlus, "Num +"},
        {key::kKeypadEnter, "NumEnt"},
        {key::kKeypadEquals, "Num ="},
    };
    for (int digit = 0; digit <= 9; ++digit) {
        // For 7 the pair of lines adds "7" for the key in the upper row and "Numpad 7" for the
        // keypad; the second sum needs the keypad's digits to be numbered in a row.
        names.TryAdd('0' + digit, std::to_string(digit));
        names.TryAdd(key::kKeypad0 + digit, "Numpad " + std::to_string(digit));
    }
    for (const char sign : std::string_view("`-=[]\\;',./")) names.TryAdd(sign, std::string(1, sign));
    return names;
}();

// The name from the current layout wins, then the short name, then KeyName. Home, for one, has no
// short name, so it gets KeyName's if the layout has none for it.
std::string KeyBoardData::GetKeyDisplayName(std::int32_t keyCode) {
    if (keyCode == key::kNone) return {};
    std::string name = KeyLayout::Shared().NameOf(keyCode);
    if (const std::string* shortName = KeyCodeDisplayNames.Find(keyCode); shortName && name.empty())
        name = *shortName;
    return "<b>" + (name.empty() ? KeyName(keyCode) : name) + "</b>";
}

}  // namespace game
