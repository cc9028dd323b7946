#pragma once

#include "engine/render/property_set.h"

#include <memory>
#include <string>
#include <vector>

namespace engine {

enum class BlendMode : std::uint8_t { Alpha, Add, Opaque };

struct ShaderProperty {
    std::string name;
    // Its kind is the property's kind: a float becomes `uniform float`, a texture `uniform sampler2D`, a list
    // an array of that length.
    PropertyValue standard;
};

struct ShaderInfo {
    std::string name;
    // Other names and resource paths that find it.
    std::vector<std::string> aliases;
    std::vector<ShaderProperty> properties;
    // GLSL ES 3.00 with a function `vec4 Shade()` that gives the pixel's colour, times its alpha already. It
    // may read
    //   vColor, vTint (the same times its alpha), vUv0 (vec4), vUv1 (vec2), vWorld (vec2), vScreen (vec2,
    //   place in the picture from 0 to 1), uTime (seconds, scaled), uPictureSize (pixels)
    // and its own properties by their names. Textures hold colours times alpha.
    std::string fragment;
    // Properties of costly effects: while "_Glow" has its standard value, the fragment is compiled without
    // what stands in `#ifdef USE_Glow`.
    std::vector<std::string> switches;
    // Colours that vColor is multiplied by already.
    std::vector<std::string> tints;
    BlendMode blend = BlendMode::Alpha;
};

// How materials turn textures and values into pixels. Shaders live as long as the process; one that the
// driver refuses is logged once and draws nothing.
class Shader : public Tracked {
public:
    // Null when there is none.
    static Shader* Find(std::string_view name);
    // The first one of a name stays.
    static Shader& Add(ShaderInfo info);
    static std::vector<Shader*> All();

    const std::string& Name() const { return info_.name; }
    const ShaderInfo& Info() const { return info_; }
    bool Has(PropertyId id) const { return StandardOf(id) != nullptr; }
    const PropertyValue* StandardOf(PropertyId id) const;
    // In the order of Info().properties.
    std::span<const PropertyId> PropertyIds() const { return ids_; }
    // In the order of Info().switches.
    std::span<const PropertyId> SwitchIds() const { return switchIds_; }
    std::span<const PropertyId> TintIds() const { return tintIds_; }

private:
    explicit Shader(ShaderInfo info);
    ShaderInfo info_;
    std::vector<PropertyId> ids_, switchIds_, tintIds_;
};

// A shader with all properties and effects of the sprite shader (flash, outline, damage, glow), and more of
// its own. Its fragment calls `vec4 ShadeSprite()` for the pixel as that shader would draw it.
ShaderInfo WithSpriteEffects(ShaderInfo info);

// A shader is registered at namespace scope beside the code that uses it, and a test compiles every one:
//
//     REGISTER_SHADER({.name = "Custom/Ripple", .properties = {{"_Speed", 1.0f}}, .fragment = kRipple});
#define REGISTER_SHADER(...) ENGINE_REGISTER_SHADER_AT(__COUNTER__, __VA_ARGS__)
#define ENGINE_REGISTER_SHADER_AT(number, ...) ENGINE_REGISTER_SHADER_NAMED(number, __VA_ARGS__)
#define ENGINE_REGISTER_SHADER_NAMED(number, ...)                 \
    [[maybe_unused]] static const bool registeredShader##number = \
        ::engine::detail::AddShaderLater([]() -> ::engine::ShaderInfo { return __VA_ARGS__; })

namespace detail {
bool AddShaderLater(ShaderInfo (*describe)());
}

// Names of the shaders that come with the engine.
namespace shaders {
// Sprites, lines and particles, with all the effects of units (see standard_shaders.cpp).
inline constexpr std::string_view kSprite = "Sprites/Default";
// Distance fields: vUv0.xy texture, vUv0.w glyph scale, vUv1 corner of the quad.
// "_FaceColor"; "_FaceDilate": weight, −1 to 1; "_Softness": texels; "_OutlineColor", "_OutlineWidth": 0 to 1
// of the margin; "_UnderlayColor", "_UnderlayOffset": x and y in texels, "_UnderlaySoftness"; "_Margin":
// Font::Margin().
inline constexpr std::string_view kText = "Text/DistanceField";
// Interface pictures: "_MaskColor", "_MaskAmount" (0 picture, 1 silhouette).
inline constexpr std::string_view kInterface = "UI/Default";
}  // namespace shaders

}  // namespace engine
