/*
 * Keeps the list of registered worlds, in the order of their registration, for debugging tools. It
 * holds bare pointers and owns nothing, so a world has to unregister before it is destroyed.
 */
#include "combat/ability_system/diagnostics/debug_registry.h"

#include <vector>

namespace game {
namespace {

std::vector<GameplayAbilitySystemWorld*>& Worlds() {
    static std::vector<GameplayAbilitySystemWorld*> worlds;
    return worlds;
}

}  // namespace

void GameplayDebugRegistry::Register(GameplayAbilitySystemWorld& world) {
    Worlds().push_back(&world);
}
void GameplayDebugRegistry::Unregister(GameplayAbilitySystemWorld& world) {
    // Does nothing for a world that isn't listed. Worlds behind it move up, so an index holds just
    // until the next removal.
    std::erase(Worlds(), &world);
}
std::int32_t GameplayDebugRegistry::WorldCount() {
    return static_cast<std::int32_t>(Worlds().size());
}
GameplayAbilitySystemWorld& GameplayDebugRegistry::GetWorld(std::int32_t index) {
    // An index out of range throws; a negative one turns into a huge number and throws as well.
    return *Worlds().at(static_cast<std::size_t>(index));
}

}  // namespace game
