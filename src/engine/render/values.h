#pragma once

#include "engine/registry/values.h"
#include "engine/render/particle_system.h"

// How drawing's own values stand in files.
namespace engine {

// A number, [from, to], or {"from": 0, "to": 1, "curve": …}.
template <>
struct ValueTrait<ParticleValue> {
    static constexpr std::string_view kName = "ParticleValue";
    static bool Read(ParticleValue& value, const JsonValue& json);
    static JsonValue Write(const ParticleValue& value);
};

// A colour, {"from": colour, "to": colour}, or {"gradient": …}.
template <>
struct ValueTrait<ParticleColor> {
    static constexpr std::string_view kName = "ParticleColor";
    static bool Read(ParticleColor& value, const JsonValue& json);
    static JsonValue Write(const ParticleColor& value);
};

}  // namespace engine
