/*
 * Keeps one fixed table of layers, in which ids, names, ranks and lighting are looked up by linear
 * search. Place in the table is the drawing order, while the id is made from the name, so moving a
 * row changes ranks but leaves ids alone. IdOf throws for an unknown name; RankOf and LightingOf
 * fall back to the first row.
 */
#include "engine/render/sorting_layers.h"

#include "engine/base/error.h"
#include "engine/base/format.h"
#include "engine/base/hash.h"

#include <algorithm>
#include <vector>

namespace engine::sorting_layers {
namespace {

// The ground may go dark; what stands or flies on it must stay easy to read.
constexpr float kLeastFigureLight = 0.9f;

struct Layer {
    std::string_view name;
    Lighting lighting;
    // Needs name to be declared before it, since members are initialised in order of declaration.
    // Renaming a layer gives it another id.
    std::int32_t id = name == "Default" ? 0 : static_cast<std::int32_t>(Fnv1a32(name));
};

// Lowest first.
const std::vector<Layer>& Layers() {
    static const std::vector<Layer> layers{
        {.name = "Default", .lighting = {.isLit = true}},
        {.name = "GroundedBullet", .lighting = {.isLit = true}},
        {.name = "Unit", .lighting = {.isLit = true, .least = kLeastFigureLight}},
        {.name = "FG", .lighting = {.isLit = true, .least = kLeastFigureLight}},
        {.name = "ItemHealthBar"},
        {.name = "FloatingText"},
        {.name = "InteractPrompt"},
        {.name = "BaseInfoUI"},
        {.name = "SkillInventoryUI"},
        {.name = "TooltipUI"},
        {.name = "SettingUI"},
    };
    return layers;
}

const Layer* Find(std::int32_t id) {
    const auto found = std::ranges::find(Layers(), id, &Layer::id);
    return found == Layers().end() ? nullptr : &*found;
}
const Layer* Find(std::string_view name) {
    const auto found = std::ranges::find(Layers(), name, &Layer::name);
    return found == Layers().end() ? nullptr : &*found;
}
const Layer& GetOrDefault(std::int32_t id) {
    const Layer* layer = Find(id);
    // The fallback is the first row, so "Default" must stay there.
    return layer ? *layer : Layers().front();
}

}  // namespace

std::int32_t IdOf(std::string_view name) {
    if (const Layer* layer = Find(name)) return layer->id;
    ThrowInvalidOperation(Format("there is no sorting layer '{0}'", name));
}
bool Exists(std::int32_t id) {
    return Find(id) != nullptr;
}
bool Exists(std::string_view name) {
    return Find(name) != nullptr;
}
int RankOf(std::int32_t id) {
    // Works because GetOrDefault returns a reference into the table itself: "Unit" is the third
    // row, so its rank is 2.
    return static_cast<int>(&GetOrDefault(id) - Layers().data());
}
std::string_view NameOf(std::int32_t id) {
    const Layer* layer = Find(id);
    return layer ? layer->name : std::string_view();
}
Lighting LightingOf(std::int32_t id) {
    return GetOrDefault(id).lighting;
}

}  // namespace engine::sorting_layers
