/*
 * Keeps the two keys of each action, answers whether they are pressed, and stores changes in the
 * preferences. OnCreate fills keyBindings from there, after bringing old entries into the present
 * form; later changes go through Store, which updates the map, saves and raises
 * OnKeyBindingChanged. Questions about an action in this frame go through Ask, which holds back
 * field actions while the gate is locked. SetKeyBinding empties the former holder of a key before
 * giving it to another slot.
 */
#include "field/grid/input/key_board_manager.h"

#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "engine/storage/preferences.h"
#include "engine/window/key_layout.h"
#include "field/grid/input/binding_tip.h"
#include "field/grid/input/gameplay_input_gate.h"

#include <cctype>
#include <set>

namespace game {

REGISTER_TYPE(KeyBoardManager)
    .Field("dontDestroyOnLoad", &KeyBoardManager::dontDestroyOnLoad)
    .Field("BindingTip", &KeyBoardManager::BindingTip);

Event<EKeyBoardType, EKeySlot, std::int32_t> KeyBoardManager::OnKeyBindingChanged;

namespace {

constexpr EKeySlot kSlots[] = {EKeySlot::Primary, EKeySlot::Secondary};
constexpr std::string_view kStoredByPlace = "KeysByPlace";

// Fixed ones come too.
void ForEachSlot(FunctionRef<void(EKeyBoardType, EKeySlot)> visit) {
    for (int i = 0; i < kKeyBoardTypeCount; ++i)
        for (const EKeySlot slot : kSlots) visit(static_cast<EKeyBoardType>(i), slot);
}

std::size_t IndexOf(EKeySlot slot) {
    return slot == EKeySlot::Primary ? 0 : 1;
}

// Both ends count, and the order of EKeyBoardType decides what lies between: an action inserted
// there joins the group.
bool IsBetween(EKeyBoardType action, EKeyBoardType first, EKeyBoardType last) {
    return action >= first && action <= last;
}

}  // namespace

void KeyBoardManager::OnCreate() {
    Singleton::OnCreate();
    LoadAllKeyBindings();
    // The same keys, but they have other names now.
    KeyLayout::Shared().changed.Add(this, [this] {
        // Nothing is stored here; the event with unchanged codes makes its listeners read the
        // names again. 17 actions with two slots give 34 events.
        ForEachSlot([this](auto action, auto slot) {
            OnKeyBindingChanged.Raise(action, slot, GetKeyCode(action, slot));
        });
    });
}

// HandBook, Escape, TooltipToggle and HoverCombineRecipe don't belong to the field, so they still
// answer while the gate is locked.
bool KeyBoardManager::IsGameplayInputKey(EKeyBoardType action) {
    return !IsBetween(action, EKeyBoardType::HandBook, EKeyBoardType::HoverCombineRecipe);
}

// HandBook is left out: it works behind a locked gate like the other three, yet can be bound anew.
bool KeyBoardManager::IsFixedSystemKey(EKeyBoardType action) {
    return IsBetween(action, EKeyBoardType::Escape, EKeyBoardType::HoverCombineRecipe);
}

// ---- this frame

bool KeyBoardManager::Ask(EKeyBoardType action, KeyState state) const {
    if (GameplayInputGate::IsLocked() && IsGameplayInputKey(action)) return false;
    const Input& input = Input::Shared();
    for (const EKeySlot slot : kSlots) {
        const std::int32_t code = GetKeyCode(action, slot);
        // One pressed slot is enough. Empty slots are skipped, so an action without keys never
        // counts as pressed.
        if (code != key::kNone && (input.*state)(code)) return true;
    }
    return false;
}

bool KeyBoardManager::GetKeyDown(EKeyBoardType action) const {
    return Ask(action, &Input::WentDown);
}
bool KeyBoardManager::GetKey(EKeyBoardType action) const {
    return Ask(action, &Input::IsHeld);
}
bool KeyBoardManager::GetKeyUp(EKeyBoardType action) const {
    return Ask(action, &Input::WentUp);
}
bool KeyBoardManager::IsUnboundKeyDown(std::int32_t keyCode) {
    const KeyBoardManager* keys = TryGetExisting();
    return Input::Shared().WentDown(keyCode) && !(keys && keys->IsKeyCodeBound(keyCode));
}

// ---- bindings

std::int32_t KeyBoardManager::GetKeyCode(EKeyBoardType action, EKeySlot slot) const {
    const auto* codes = keyBindings.Find(action);
    // The defaults answer for an action that hasn't been loaded yet.
    return codes ? (*codes)[IndexOf(slot)] : GetDefaultKeyCode(action, slot);
}

std::int32_t KeyBoardManager::GetDefaultKeyCode(EKeyBoardType action, EKeySlot slot) const {
    const auto& defaults = slot == EKeySlot::Primary ? KeyBoardData::DefaultPrimaryKeyBindings
                                                     : KeyBoardData::DefaultSecondaryKeyBindings;
    const std::int32_t* code = defaults.Find(action);
    return code ? *code : key::kNone;
}

std::optional<std::pair<EKeyBoardType, EKeySlot>> KeyBoardManager::GetKeyTypeByKeyCode(
    std::int32_t keyCode) const {
    if (keyCode == key::kNone) return {};
    for (const auto& [action, codes] : keyBindings)
        for (const EKeySlot slot : kSlots)
            if (codes[IndexOf(slot)] == keyCode) return std::pair(action, slot);
    return {};
}

bool KeyBoardManager::SetKeyBinding(EKeyBoardType action, EKeySlot slot, std::int32_t keyCode,
                                    bool replaceConflict) {
    if (IsFixedSystemKey(action)) return false;
    const auto holder = GetKeyTypeByKeyCode(keyCode);
    // A slot that already holds the key is in no conflict with itself. kNone never has a holder,
    // so emptying a slot always gets past this test.
    if (holder && *holder != std::pair(action, slot)) {
        if (!replaceConflict || IsFixedSystemKey(holder->first)) return false;
        // The old holder is emptied first. When 'q' goes to Interact, listeners hear of
        // DragonSkill without a key, then of Interact with 'q', and never find both holding it.
        ClearKeyBindingInternal(holder->first, holder->second);
    }
    Store(action, slot, keyCode);
    return true;
}

void KeyBoardManager::ClearKeyBindingInternal(EKeyBoardType action, EKeySlot slot) {
    Store(action, slot, key::kNone);
}

void KeyBoardManager::ResetKeyBinding(EKeyBoardType action, EKeySlot slot) {
    Store(action, slot, GetDefaultKeyCode(action, slot));
}

void KeyBoardManager::ResetAllKeyBindings() {
    ForEachSlot([this](auto action, auto slot) { ResetKeyBinding(action, slot); });
}

std::string KeyBoardManager::GetKeyName(EKeyBoardType action) const {
    const std::int32_t primary = GetKeyCode(action, EKeySlot::Primary);
    return KeyBoardData::GetKeyDisplayName(primary ? primary : GetKeyCode(action, EKeySlot::Secondary));
}

std::string KeyBoardManager::GetKeyHint(EKeyBoardType action) const {
    for (const EKeySlot slot : kSlots) {
        const std::int32_t code = GetKeyCode(action, slot);
        // Codes from kMouse0 up are passed over. RotateItemClockwise has kMouse1 first and 'r'
        // second by default, so its hint names 'r'; Drag has nothing left by default and gets
        // kNoKey.
        if (code == key::kNone || code >= key::kMouse0) continue;
        const std::string name = KeyBoardData::GetKeyDisplayName(code),
                          sign = KeyLayout::Shared().NameOf(code);
        // Amid a sentence nobody would take the comma of a Dvorak keyboard for a key.
        const bool isMark = sign.size() == 1 && std::ispunct(static_cast<unsigned char>(sign.front()));
        return isMark ? "\"" + name + "\"" : name;
    }
    return std::string(kNoKey);
}

std::string KeyBoardManager::NameKeys(std::string text) {
    const KeyBoardManager* keys = TryGetExisting();
    if (!keys || text.find('{') == text.npos) return text;
    for (int i = 0; i < kKeyBoardTypeCount; ++i) {
        const auto action = static_cast<EKeyBoardType>(i);
        // The format yields the action's name in braces, so {Interact} becomes the hint for 'e' by
        // default. Braces around other words stay as they are.
        text = ReplaceAll(text, Format("{{{0}}}", EnumName(action)), keys->GetKeyHint(action));
    }
    return text;
}

// The map comes first, because listeners such as KeyBoardBtn ask GetKeyCode during the event and
// would otherwise show the old key.
void KeyBoardManager::Store(EKeyBoardType action, EKeySlot slot, std::int32_t keyCode) {
    keyBindings[action][IndexOf(slot)] = keyCode;
    SaveKeyBinding(action, slot, keyCode);
    OnKeyBindingChanged.Raise(action, slot, keyCode);
}

// ---- preferences

void KeyBoardManager::LoadAllKeyBindings() {
    // Must come before the loading, which takes the stored codes for places.
    PlaceStoredKeys();
    keyBindings.clear();
    ForEachSlot([this](auto action, auto slot) {
        keyBindings[action][IndexOf(slot)] = LoadKeyBinding(action, slot);
    });
    FreeIdleDragKey();
}

// Keys were once stored by what they print. Each stays the one that the player pressed. Where a default would
// now lie on one of those, the defaults stay where they were, too.
void KeyBoardManager::PlaceStoredKeys() const {
    Preferences& preferences = Preferences::Shared();
    if (preferences.GetInt(kStoredByPlace)) return;
    const KeyLayout& layout = KeyLayout::Shared();
    std::set<std::int32_t> stored, standard;
    ForEachSlot([&](auto action, auto slot) {
        const std::string name = GetPreferenceKey(action, slot);
        if (preferences.Has(name))
            stored.insert(layout.PlaceOfPrinted(preferences.GetInt(name)));
        else
            standard.insert(GetDefaultKeyCode(action, slot));
    });
    // With nothing stored there is nothing to move, and the mark stays unset until SaveKeyBinding
    // writes it along with the first key.
    if (stored.empty()) return;
    // Say the layout has the printed 'a' at place 'q', and 'a' was stored for Interact. It now
    // lies on DragonSkill's default 'q', so all slots are written out below, with the defaults
    // converted as well. Slots without a key can't collide.
    const bool isCrowded = std::ranges::any_of(
        standard, [&](std::int32_t code) { return code != key::kNone && stored.contains(code); });
    ForEachSlot([&](auto action, auto slot) {
        const std::string name = GetPreferenceKey(action, slot);
        if (isCrowded || preferences.Has(name))
            preferences.SetInt(
                name, layout.PlaceOfPrinted(preferences.GetInt(name, GetDefaultKeyCode(action, slot))));
    });
    preferences.SetInt(kStoredByPlace, 1);
    preferences.Flush();
}

// Things are dragged by the mouse alone, but this slot once took keys. Who lost one to it has it back.
void KeyBoardManager::FreeIdleDragKey() {
    const std::int32_t idle = GetKeyCode(EKeyBoardType::Drag, EKeySlot::Secondary);
    if (idle == key::kNone) return;
    const auto set = [this](EKeyBoardType action, EKeySlot slot, std::int32_t code) {
        keyBindings[action][IndexOf(slot)] = code;
        SaveKeyBinding(action, slot, code);
    };
    set(EKeyBoardType::Drag, EKeySlot::Secondary, key::kNone);
    // Asked after Drag has let go, or Drag itself would count as the holder. If Drag had 'r',
    // RotateItemClockwise gets it back in its second slot, provided that slot is empty and no
    // other action holds 'r'.
    if (IsKeyCodeBound(idle)) return;
    ForEachSlot([&](auto action, auto slot) {
        if (GetDefaultKeyCode(action, slot) == idle && GetKeyCode(action, slot) == key::kNone)
            set(action, slot, idle);
    });
}

std::int32_t KeyBoardManager::LoadKeyBinding(EKeyBoardType action, EKeySlot slot) const {
    const std::int32_t standard = GetDefaultKeyCode(action, slot);
    // A slot that the player emptied is stored as kNone, so it stays empty instead of falling back
    // to the default. Fixed actions ignore whatever is stored under their names.
    return IsFixedSystemKey(action) ? standard
                                    : Preferences::Shared().GetInt(GetPreferenceKey(action, slot), standard);
}

void KeyBoardManager::SaveKeyBinding(EKeyBoardType action, EKeySlot slot, std::int32_t keyCode) {
    Preferences::Shared().SetInt(GetPreferenceKey(action, slot), keyCode);
    // What is saved here is a place already; without the mark the next start would convert it once
    // more.
    Preferences::Shared().SetInt(kStoredByPlace, 1);
    Preferences::Shared().Flush();
}

std::string KeyBoardManager::GetPreferenceKey(EKeyBoardType action, EKeySlot slot) {
    // Up in its second slot gives the prefix followed by Up_Secondary. After a renaming, the old
    // entry would no longer be found and the default would return.
    return Format("{0}{1}_{2}", PREFERENCE_KEY_PREFIX, EnumName(action), EnumName(slot));
}

}  // namespace game
