#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"

#include <set>
#include <string>

namespace game {

class MainProgressData;
class RunProgressInputs;

// Which of her weapons the princess owns for good. In a save without such a list, the chosen one counts too.
class CharacterWeaponUnlockState {
public:
    using Ids = std::set<std::string>;
    static constexpr std::string_view DefaultWeaponId = "Gun", StarterSwordWeaponId = "SwordAndShield";
    static constexpr std::int32_t DefaultUnlockCost = 150;
    static Event<> Changed;

    static bool IsStarterWeapon(std::string_view id) {
        return id == DefaultWeaponId || id == StarterSwordWeaponId;
    }
    // By the progress in force.
    static bool IsWeaponUnlocked(std::string_view id);
    static bool IsWeaponUnlocked(const MainProgressData* record, std::string_view id);
    static bool IsWeaponUnlocked(const RunProgressInputs* inputs, std::string_view selectedId,
                                 std::string_view id);
    static Ids LoadUnlocked(Ids defaults = {});
    // False when nothing was written.
    static bool Save(Ids unlocked, bool replaceUnlocked = false);
};

}  // namespace game
