#pragma once

#include "core/prelude.h"
#include "engine/language/text_argument.h"

namespace game {

struct CustomDifficultyModifierDefinition;

// The texts of a run's set-up, from the table "UI_Teleport".
class TeleportUILocalization {
public:
    // The fallback is given as it is when the table lacks the key.
    static std::string Get(std::string_view key, std::string_view fallback,
                           const TextArguments& arguments = {});
    static std::string GetCustomDifficultyDescription(const CustomDifficultyModifierDefinition& definition,
                                                      std::int32_t level);
};

}  // namespace game
