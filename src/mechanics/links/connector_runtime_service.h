#pragma once

#include <cstdint>

namespace game {

// Passes link effects on through connectors.
class ConnectorRuntimeService {
public:
    // UNBUILT: how many times a connector applies the effects that it passes on.
    void SetWeaponSkillEffectApplicationCount(std::int32_t /*count*/) {}
};

}  // namespace game
