#pragma once

#include "core/prelude.h"
#include "core/vocabulary/item_tag.h"
#include "engine/base/event.h"

#include <set>
#include <span>
#include <string>
#include <vector>

namespace game {

class RunProgressInputs;

// Which tokens the player owns for good, and which of them are switched off. A skill that is no token counts
// as owned. Questions without inputs ask those in force.
class TokenUnlockState {
public:
    using Ids = std::set<std::string>;
    static constexpr std::size_t DefaultMinimumEnabledCount = 5;
    static constexpr std::int32_t DefaultUnlockCost = 100;
    static constexpr std::string_view StarterTokenIds[] = {"S_BulletToken", "S_DefendToken", "S_FreezeToken",
                                                           "S_ExplosiveToken", "S_PoisonToken"};
    static Event<> Changed;

    static bool IsStarterToken(std::string_view id);
    static bool IsTokenUnlocked(std::string_view id);
    static bool IsTokenUnlocked(const RunProgressInputs* inputs, std::string_view id);
    static bool IsTokenAvailable(std::string_view id);
    static bool IsTokenAvailable(const RunProgressInputs* inputs, std::string_view id);
    // Without one of these, no run offers what belongs to these families alone. Empty when the player owns
    // one, or none is needed.
    static std::vector<std::string> MissingTokensOf(std::span<const EItemTag> families);
    static Ids LoadUnlocked();
    static Ids LoadDisabled();
    // When too many are switched off, those that sort last are switched on again. False when nothing was
    // written.
    static bool Save(Ids unlocked, const Ids& disabled, bool replaceUnlocked = false);
};

}  // namespace game
