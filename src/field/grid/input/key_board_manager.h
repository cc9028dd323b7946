#pragma once

#include "core/scene/singleton.h"
#include "engine/base/event.h"
#include "engine/input/input.h"
#include "field/grid/input/key_board_data.h"

#include <array>
#include <optional>
#include <utility>

namespace game {

class BindingTip;

// Which keys do what, and whether they are pressed. Each action has two slots. Every change is stored at
// once.
//
// While windows lock the gameplay's input, only the handbook, escape and the two keys for tips answer.
class KeyBoardManager : public Singleton<KeyBoardManager> {
public:
    // The hint that floats beside a button waiting for a key.
    Ref<game::BindingTip> BindingTip;

    // After each change of one slot, with its new key; and for all, when the player changes to a layout that
    // names them otherwise.
    static Event<EKeyBoardType, EKeySlot, std::int32_t> OnKeyBindingChanged;

    // ---- this frame
    bool GetKeyDown(EKeyBoardType action) const;
    bool GetKey(EKeyBoardType action) const;
    bool GetKeyUp(EKeyBoardType action) const;
    // For a key outside the bindings: it does nothing while the player has given it another meaning.
    static bool IsUnboundKeyDown(std::int32_t keyCode);

    // ---- bindings
    std::int32_t GetKeyCode(EKeyBoardType action, EKeySlot slot) const;
    std::int32_t GetDefaultKeyCode(EKeyBoardType action, EKeySlot slot) const;
    // False, and nothing changes, for fixed actions and for a key that another slot holds; `replaceConflict`
    // takes it away from there, unless that action is fixed.
    bool SetKeyBinding(EKeyBoardType action, EKeySlot slot, std::int32_t keyCode, bool replaceConflict);
    // Doesn't look whether another slot holds the default key meanwhile.
    void ResetKeyBinding(EKeyBoardType action, EKeySlot slot);
    void ResetAllKeyBindings();
    // For signs on the screen: the name of the action's first key; empty without one.
    std::string GetKeyName(EKeyBoardType action) const;
    // For texts: the name of the action's first key that is no mouse button, or kNoKey.
    std::string GetKeyHint(EKeyBoardType action) const;
    static constexpr std::string_view kNoKey = "–";
    // With the hints in the text: "{Up}" stands for the key that walks up.
    static std::string NameKeys(std::string text);
    std::optional<std::pair<EKeyBoardType, EKeySlot>> GetKeyTypeByKeyCode(std::int32_t keyCode) const;
    bool IsKeyCodeBound(std::int32_t keyCode) const { return GetKeyTypeByKeyCode(keyCode).has_value(); }

    // Silent while windows lock the input.
    static bool IsGameplayInputKey(EKeyBoardType action);
    // Always on their default keys.
    static bool IsFixedSystemKey(EKeyBoardType action);

    void LoadAllKeyBindings();
    static std::string GetPreferenceKey(EKeyBoardType action, EKeySlot slot);

    void OnCreate() override;

private:
    static constexpr std::string_view PREFERENCE_KEY_PREFIX = "KeyBinding_";
    using KeyState = bool (Input::*)(std::int32_t) const;

    void PlaceStoredKeys() const;
    void FreeIdleDragKey();
    bool Ask(EKeyBoardType action, KeyState state) const;
    std::int32_t LoadKeyBinding(EKeyBoardType action, EKeySlot slot) const;
    static void SaveKeyBinding(EKeyBoardType action, EKeySlot slot, std::int32_t keyCode);
    void ClearKeyBindingInternal(EKeyBoardType action, EKeySlot slot);
    void Store(EKeyBoardType action, EKeySlot slot, std::int32_t keyCode);

    OrderedMap<EKeyBoardType, std::array<std::int32_t, 2>> keyBindings;
};

}  // namespace game
