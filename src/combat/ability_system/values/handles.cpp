/*
 * Writes handles as text for people to read; a generation below 1 makes a handle invalid and hides
 * its numbers.
 */
#include "combat/ability_system/values/handles.h"

namespace game {

std::string EntityHandle::ToString() const {
    if (!IsValid()) return "Entity(Invalid)";
    // The world comes first here, but last in the constructor.
    return "Entity(" + std::to_string(worldId) + ":" + std::to_string(index) + ":" +
           std::to_string(generation) + ")";
}

std::string FormatSlotHandle(std::string_view name, std::int32_t index, std::int32_t generation) {
    const std::string text(name);
    if (generation < 1) return text + "(Invalid)";
    return text + "(" + std::to_string(index) + ":" + std::to_string(generation) + ")";
}

}  // namespace game
