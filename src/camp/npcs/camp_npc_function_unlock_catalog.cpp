#include "camp/npcs/camp_npc_function_unlock_catalog.h"

#include "camp/rescue/in_run_event_catalog.h"

namespace game {
namespace {

// UNBUILT: each must also name the texts of its purchase window.
constexpr CampNpcFunctionUnlockDefinition kDefinitions[] = {
    {.NpcId = "BlackSmith", .Cost = 100},
    {.NpcId = "Cook", .Cost = 100, .PrerequisiteNpcId = "BlackSmith"},
    {.NpcId = "Antiquarian", .Cost = 50},
    {.NpcId = "Illusionist", .Cost = 50},
    {.NpcId = "AltarRestorer", .Cost = 100, .PrerequisiteNpcId = "BlackSmith"},
};

}  // namespace

const CampNpcFunctionUnlockDefinition* CampNpcFunctionUnlockCatalog::TryGet(std::string_view npcId) {
    for (const CampNpcFunctionUnlockDefinition& definition : kDefinitions)
        if (definition.NpcId == InRunEventCatalog::NormalizeNpcId(npcId)) return &definition;
    return nullptr;
}

}  // namespace game
