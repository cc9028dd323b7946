#pragma once

#include <span>
#include <string_view>

namespace game {

// The ids of all towers, genes, items and obstacles that the rules of combat know.
struct CombatContentDefinitionCatalog {
    static std::span<const std::string_view> AllContentIds();
    static std::span<const std::string_view> CoatingIds();

    static bool IsKnown(std::string_view contentId);
    // Items without a life of their own in combat.
    static bool IsLifecycleFree(std::string_view contentId);
    static bool IsCoating(std::string_view contentId);
    // Coatings that need no record.
    static bool IsDefaultOnlyCoating(std::string_view contentId);
};

}  // namespace game
