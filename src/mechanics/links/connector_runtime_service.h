#pragma once

#include <cstdint>
#include <string_view>

namespace game {

struct ConnectorRules {
    static bool IsConnectorGeneId(std::string_view id) {
        return id.starts_with("P_Connector") || id == "P_ArmorConnector";
    }
};

// Passes link effects on through connectors.
class ConnectorRuntimeService {
public:
    // UNBUILT: how many times a connector applies the effects that it passes on.
    void SetWeaponSkillEffectApplicationCount(std::int32_t /*count*/) {}
};

}  // namespace game
