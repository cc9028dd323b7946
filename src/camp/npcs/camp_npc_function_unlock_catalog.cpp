#include "camp/npcs/camp_npc_function_unlock_catalog.h"

#include "camp/rescue/in_run_event_catalog.h"
#include "engine/base/text.h"

namespace game {
namespace {

constexpr CampNpcFunctionUnlockDefinition kDefinitions[] = {
    {"BlackSmith", 100, "锻造台", "想正式开工，还需要100枚能源水晶来打造锻造台。",
     "太好了！有了这座锻造台，我就能正式开工了。谢谢你！", ""},
    {"Cook", 100, "炊具与食物功能", "请铁匠帮我打造一套炊具吧，需要准备100枚能源水晶。",
     "炊具齐全啦！谢谢你，之后的饭菜就交给我吧。", "BlackSmith"},
    {"Antiquarian", 50, "古董研究", "我需要一些研究用的书籍和材料，准备50枚能源水晶就够了。",
     "这些正是我需要的研究材料。谢谢你，我会好好利用它们。", ""},
    {"Illusionist", 50, "衣柜与换装功能", "要施展完整的换装幻术，得先打造一个衣柜，需要50枚能源水晶。",
     "衣柜完成了，谢谢你！现在可以随时来换装了。", ""},
    {"AltarRestorer", 100, "祭坛修理", "请铁匠准备一套修理装备，需要100枚能源水晶。",
     "修理工具都齐了，谢谢你。接下来祭坛就交给我吧。", "BlackSmith"},
};

}  // namespace

std::string CampNpcFunctionUnlockDefinition::TryLocalize(std::string_view key, std::string_view fallback) {
    const std::optional<std::string> text = InRunEventLocalization::TryGet(key);
    return text && !IsBlank(*text) ? *text : std::string(fallback);
}

const CampNpcFunctionUnlockDefinition* CampNpcFunctionUnlockCatalog::TryGet(std::string_view npcId) {
    for (const CampNpcFunctionUnlockDefinition& definition : kDefinitions)
        if (definition.NpcId == InRunEventCatalog::NormalizeNpcId(npcId)) return &definition;
    return nullptr;
}

bool CampNpcFunctionUnlockCatalog::RequiresPayment(std::string_view npcId) {
    const CampNpcFunctionUnlockDefinition* definition = TryGet(npcId);
    return definition && definition->Cost > 0;
}

}  // namespace game
