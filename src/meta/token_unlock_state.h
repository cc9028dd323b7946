#pragma once

#include <string_view>

namespace game {

// Which tokens the player has unlocked and not switched off.
class TokenUnlockState {
public:
    // UNBUILT: the tokens that the saved progress has unlocked count too, and those it has disabled do not.
    static bool IsTokenAvailable(std::string_view id) {
        return !id.ends_with("Token") || id == "S_BulletToken" || id == "S_DefendToken" ||
               id == "S_FreezeToken" || id == "S_ExplosiveToken" || id == "S_PoisonToken";
    }
};

}  // namespace game
