#pragma once

#include <cstdint>
#include <string_view>

namespace game {

// What one of the camp's people needs before they can work.
struct CampNpcFunctionUnlockDefinition {
    std::string_view NpcId;
    std::int32_t Cost = 0;
    // Whose function must be bought first; empty for nobody's.
    std::string_view PrerequisiteNpcId;
};

class CampNpcFunctionUnlockCatalog {
public:
    // Null for those who work for nothing.
    static const CampNpcFunctionUnlockDefinition* TryGet(std::string_view npcId);
};

}  // namespace game
