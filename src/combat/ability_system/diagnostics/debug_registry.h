#pragma once

#include <cstdint>

namespace game {

class GameplayAbilitySystemWorld;

// The worlds that live now, for debugging tools.
class GameplayDebugRegistry {
public:
    // Each world does this itself.
    static void Register(GameplayAbilitySystemWorld& world);
    static void Unregister(GameplayAbilitySystemWorld& world);

    static std::int32_t WorldCount();
    static GameplayAbilitySystemWorld& GetWorld(std::int32_t index);
};

}  // namespace game
