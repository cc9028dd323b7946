#include "testing/play_difficulty.h"

#include "run/difficulty/difficulty_parameters.h"
#include "run/difficulty/difficulty_profile.h"
#include "run/modes/difficulty_manager.h"
#include "run/waves/endless_level_manager.h"

namespace game {

void ImposeDifficulty(const GameDriver& game, const DifficultyModifiers& modifiers) {
    auto& manager = game.Find<DifficultyManager>();
    RunDifficultyState state{.RandomState = {.RootSeed = 7}};
    for (const auto& [id, values] : modifiers) {
        DifficultyManager::Entry entry{.ModifierId = id, .Level = 1};
        entry.ParamValues = DifficultyParameterUtility::BuildTypedParamValues(
            manager.Profile()->GetModifier(id)->ParamTypes, values);
        entry.HasResolvedValue =
            DifficultyParameterUtility::TryGetFloatParam(entry.ParamValues, 0, entry.ResolvedValue);
        state.RunSnapshot->ActiveModifiers.push_back(entry);
    }
    manager.RestoreRunState(&state);
    game.Find<EndlessLevelManager>().InvalidateRoundRuntimeCache(true);
}

}  // namespace game
