/*
 * Registers the difficulty choice and converts its modifiers between a list and a map of levels.
 * The way there and back is not lossless: selection keys are dropped, and so are levels of 0.
 */
#include "core/content/difficulty_selection.h"

#include "engine/base/text.h"
#include "engine/registry/register.h"

#include <algorithm>

namespace game {

REGISTER_ENUM(DifficultyMode).All();
REGISTER_TYPE(DifficultyModifierSelection)
    .Field("SelectionKey", &DifficultyModifierSelection::SelectionKey)
    .Field("ModifierId", &DifficultyModifierSelection::ModifierId)
    .Field("Level", &DifficultyModifierSelection::Level);
REGISTER_TYPE(DifficultySelectionState)
    .Field("Mode", &DifficultySelectionState::Mode)
    .Field("SelectedLinearTierIndex", &DifficultySelectionState::SelectedLinearTierIndex)
    .Field("SelectedModifiers", &DifficultySelectionState::SelectedModifiers);

const std::string& DifficultyModifierSelection::GetSelectionKey() const {
    // The reference points into this record, so it must not outlive it.
    return IsBlank(SelectionKey) ? ModifierId : SelectionKey;
}

DifficultySelectionState::Levels DifficultySelectionState::BuildModifierDictionary() const {
    Levels levels;
    // Negative levels become 0 but keep their entry. Choices of 3 and then 1 for one modifier give
    // 1.
    for (const DifficultyModifierSelection& selection : SelectedModifiers)
        if (!IsBlank(selection.ModifierId))
            levels.InsertOrAssign(selection.ModifierId, std::max(0, selection.Level));
    return levels;
}

void DifficultySelectionState::SetModifierLevels(const Levels& levels) {
    // Replaces the whole list. The new entries have no selection key, so GetSelectionKey answers
    // with their modifier id.
    SelectedModifiers.clear();
    for (const auto& [id, level] : levels)
        if (!IsBlank(id) && level > 0) SelectedModifiers.push_back({.ModifierId = id, .Level = level});
}

}  // namespace game
