#include "engine/render/sorting_layers.h"

#include "engine/base/hash.h"

#include <vector>

namespace engine::sorting_layers {
namespace {

struct Layer {
    std::int32_t id;
    std::string name;
};

std::int32_t MakeId(std::string_view name) {
    return name == "Default" ? 0 : static_cast<std::int32_t>(Fnv1a32(name));
}

std::vector<Layer> MakeLayers(std::span<const std::string> names) {
    std::vector<Layer> layers;
    if (std::find(names.begin(), names.end(), "Default") == names.end()) layers.push_back({0, "Default"});
    for (const std::string& name : names) layers.push_back({MakeId(name), name});
    return layers;
}

std::vector<Layer>& Layers() {
    static const std::string kNames[] = {"Default",          "GroundedBullet", "Unit",           "FG",
                                         "ItemHealthBar",    "FloatingText",   "InteractPrompt", "BaseInfoUI",
                                         "SkillInventoryUI", "TooltipUI",      "SettingUI"};
    static std::vector<Layer> layers = MakeLayers(kNames);
    return layers;
}

const Layer* Find(std::int32_t id) {
    for (const Layer& layer : Layers())
        if (layer.id == id) return &layer;
    return nullptr;
}

}  // namespace

std::int32_t IdOf(std::string_view name) {
    for (const Layer& layer : Layers())
        if (layer.name == name) return layer.id;
    return 0;
}
bool Exists(std::int32_t id) {
    return Find(id) != nullptr;
}
bool Exists(std::string_view name) {
    for (const Layer& layer : Layers())
        if (layer.name == name) return true;
    return false;
}
int RankOf(std::int32_t id) {
    const Layer* layer = Find(id);
    if (!layer) layer = Find(0);
    return static_cast<int>(layer - Layers().data());
}
std::string_view NameOf(std::int32_t id) {
    const Layer* layer = Find(id);
    return layer ? std::string_view(layer->name) : std::string_view();
}

}  // namespace engine::sorting_layers
