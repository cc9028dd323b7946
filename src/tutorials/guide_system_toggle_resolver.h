#pragma once

#include "core/prelude.h"

#include <cstdint>

namespace game {

// Decides whether runs are guided. They are, until the fourth combat of a guided run begins.
class GuideSystemToggleResolver {
public:
    static bool IsGuideTutorialCompleted();
    // Sets the guide flag from the main save.
    static void ApplySavedCompletion();

    static bool ShouldCompleteOnCombatStarted(std::int32_t roundIndex, bool guideEnabled, bool isReloading,
                                              bool survivorMode);
    static bool ShouldCompleteAfterWaveClear(std::int32_t completedWaves, bool guideEnabled, bool isReloading,
                                             bool survivorMode);
    static void OnCombatStarted(std::int32_t roundIndex);
    // This is the second chance, for when the write at the combat's start has failed.
    static void OnCombatWaveCleared(std::int32_t completedWaves);

    static bool MarkTutorialCompletedAndSave();
    static void ResetTutorialCompletionAndSave();
};

}  // namespace game
