#pragma once

#include "core/prelude.h"
#include "engine/base/enumerators.h"
#include "engine/base/ordered_map.h"

#include <cstdint>
#include <string>
#include <vector>

namespace game {

enum class EKeySlot : std::int32_t { Primary, Secondary };

// What the player can do with a key or a mouse button. Names are part of stored preferences.
enum class EKeyBoardType : std::int32_t {
    Drag,
    RotateItemClockwise,
    RotateItemCounterClockwise,
    Refresh,
    Sell,
    Up,
    Down,
    Left,
    Right,
    ActiveSkill,
    Start,
    HandBook,
    Escape,
    TooltipToggle,
    HoverCombineRecipe,
    DragonSkill,
    Interact,
};
constexpr int kKeyBoardTypeCount = static_cast<int>(kEvery<EKeyBoardType>.size());

// The fixed tables behind the bindings. Keys are the engine's codes; 0 is none.
class KeyBoardData {
public:
    static const OrderedMap<EKeyBoardType, std::int32_t> DefaultPrimaryKeyBindings;
    static const OrderedMap<EKeyBoardType, std::int32_t> DefaultSecondaryKeyBindings;
    // What may be bound, in the order in which a pressed key is looked for.
    static const std::vector<std::int32_t> AvailableKeyCodes;
    // Where a key's own name is too long, or none.
    static const OrderedMap<std::int32_t, std::string> KeyCodeDisplayNames;

    // Bold, in the labels' markup; empty for no key.
    static std::string GetKeyDisplayName(std::int32_t keyCode);
};

}  // namespace game
