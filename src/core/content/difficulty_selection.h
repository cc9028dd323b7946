#pragma once

#include "core/prelude.h"
#include "engine/base/ordered_map.h"

#include <cstdint>
#include <vector>

namespace game {

enum class DifficultyMode : std::int32_t { Linear, Custom };

// One modifier that the player chose for a custom difficulty.
struct DifficultyModifierSelection {
    // The name of the chosen definition; may be blank.
    std::string SelectionKey;
    std::string ModifierId;
    // 0 is not chosen.
    std::int32_t Level = 0;

    const std::string& GetSelectionKey() const;
    bool operator==(const DifficultyModifierSelection&) const = default;
};

// The player's choice of difficulty for the coming run: one of the tiers in their row, or modifiers.
struct DifficultySelectionState {
    DifficultyMode Mode = DifficultyMode::Linear;
    std::int32_t SelectedLinearTierIndex = 0;
    std::vector<DifficultyModifierSelection> SelectedModifiers;

    using Levels = OrderedMap<std::string, std::int32_t>;
    // From modifier to level; of two choices the later counts.
    Levels BuildModifierDictionary() const;
    // Takes those with an id and a level above 0, in their order.
    void SetModifierLevels(const Levels& levels);
    DifficultySelectionState Clone() const { return *this; }
    bool operator==(const DifficultySelectionState&) const = default;
};

}  // namespace game
