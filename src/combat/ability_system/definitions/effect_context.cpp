#include "combat/ability_system/definitions/effect_logic.h"

namespace game {

std::int32_t GameplayEffectLogic::OnSourceInvalidated(const Context&, EntityHandle, std::int32_t currentStacks) {
    return currentStacks;
}

}  // namespace game
