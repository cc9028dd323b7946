#pragma once

#include <cstdint>
#include <string_view>

namespace engine {

// The named layers that cameras draw one over the other, lowest first. The number of a layer comes from its
// name and never changes; 0 is "Default".
namespace sorting_layers {

// Throws for unknown names.
std::int32_t IdOf(std::string_view name);
bool Exists(std::int32_t id);
bool Exists(std::string_view name);
// Place in the order, from 0; unknown layers count as "Default".
int RankOf(std::int32_t id);
// Empty for unknown layers.
std::string_view NameOf(std::int32_t id);

// Whether the lights of the scene colour what lies on a layer, and how bright it stays without any.
struct Lighting {
    bool isLit = false;
    float least = 0;
};
// Unknown layers count as "Default".
Lighting LightingOf(std::int32_t id);

}  // namespace sorting_layers

}  // namespace engine
