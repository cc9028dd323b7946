#include "engine/render/shader.h"

namespace engine {
namespace {

constexpr Color kWhite = Color::White();

// Colours stay multiplied by their alpha all the way: mixing towards a colour mixes towards colour × alpha.
constexpr const char* kSpriteFragment = R"(
float Hash(vec2 p) { return fract(sin(dot(p, vec2(127.1, 311.7))) * 43758.5453); }
float Noise(vec2 p) {
    vec2 i = floor(p), f = fract(p);
    f = f * f * (3.0 - 2.0 * f);
    return mix(mix(Hash(i), Hash(i + vec2(1, 0)), f.x), mix(Hash(i + vec2(0, 1)), Hash(i + vec2(1, 1)), f.x), f.y);
}
vec4 ShadeSprite() {
    vec4 c = texture(_MainTex, vUv0.xy);
#ifdef USE_MaskIntensity
    // Damage: scorched and cracked, from below upwards, the more the less health is left.
    // Upwards in the world, however the picture is turned. _MaskMaxHeight is how far the mask can reach above
    // and below the picture's middle, in world units.
    mat2 toWorld = mat2(dFdx(vWorld), dFdy(vWorld)) * inverse(mat2(dFdx(vUv1), dFdy(vUv1)));
    if (_MaskIntensity > 0.0) {
        float reach = min(_MaskMaxHeight, (abs(toWorld[0].y) + abs(toWorld[1].y)) * 0.5);
        float height = (toWorld * (vUv1 - 0.5)).y / max(2.0 * reach, 0.0001) + 0.5;
        float edge = _MaskIntensity * 1.15 - height + (Noise(vUv1 * 9.0) - 0.5) * 0.3;
        float scorch = smoothstep(0.0, 0.12, edge);
        float crack = 1.0 - smoothstep(0.02, 0.07, abs(Noise(vUv1 * 6.0 + 3.7) - 0.5));
        c.rgb *= mix(vec3(1.0), vec3(0.5, 0.36, 0.4), scorch) * (1.0 - 0.6 * crack * scorch);
    }
#endif
#ifdef USE_SoftEdges
    // Bands have no clear pixels around them that would smooth their sides.
    c *= clamp(min(vUv1.y, 1.0 - vUv1.y) / fwidth(vUv1.y), 0.0, 1.0);
#endif
    c *= vTint;
    // Whoever flashes keeps the lines of his drawing, or under dense fire he would be a blank for seconds.
    float ink = 1.0 - smoothstep(0.2, 0.5, max(max(c.r, c.g), c.b) / max(c.a, 0.001));
    float most = 1.0 - 0.6 * ink;
    c.rgb = mix(c.rgb, vOverlay.rgb * c.a, vOverlay.a * most);
#ifdef USE_BlendAmount
    c.rgb = mix(c.rgb, _BlendColor.rgb * c.a, clamp(_BlendAmount, 0.0, 1.0) * most);
#endif
#ifdef USE_OverlayAmount
    c.rgb = mix(c.rgb, _OverlayColor.rgb * c.a, clamp(_OverlayAmount * _OverlayColor.a, 0.0, 1.0));
#endif
#ifdef USE_ShaftAmount
    // A streak of light that runs over the picture; large pictures wait longer for the next one.
    float run = fract(uTime * 0.6 / max(_ShaftOffsetMultiplier, 0.01)) * (_ShaftOffsetMultiplier + 1.0) - 0.5;
    float shaft = 1.0 - smoothstep(0.0, _ShaftWidth, abs(vUv1.x * 0.7 + vUv1.y * 0.3 - run));
    c.rgb += c.a * shaft * _ShaftIntensity * clamp(_ShaftAmount, 0.0, 1.0);
#endif
#ifdef USE_Glow
    // Strong glows near a limit, so that the picture stays readable without bloom.
    c.rgb += c.rgb * _GlowColor.rgb * (1.0 - exp(-0.25 * _Glow)) * _GlowGlobal;
#endif
#if defined(USE_Outline) || defined(USE_Overlay)
    vec2 step = _OutlineWidth / vec2(textureSize(_MainTex, 0));
    // Beyond the picture's edge lies its neighbour on the page, which must not get a line.
    mat2 toPicture = mat2(dFdx(vUv1), dFdy(vUv1)) * inverse(mat2(dFdx(vUv0.xy), dFdy(vUv0.xy)));
    float around = 0.0;
    for (int i = 0; i < 8; ++i) {
        float angle = float(i) * 0.785398;
        vec2 shift = vec2(cos(angle), sin(angle)) * step;
        bool isBeyond = any(greaterThan(abs(vUv1 + toPicture * shift - 0.5), vec2(0.5)));
        around = max(around, texture(_MainTex, vUv0.xy + shift).a * (isBeyond ? 0.0 : 1.0));
    }
    float line = around * _OutlineAlpha * clamp(max(_Outline, _Overlay), 0.0, 1.0) * _OutlineColor.a * vColor.a;
    c += vec4(_OutlineColor.rgb, 1.0) * line * (1.0 - c.a);
#endif
    return c;
}
)";

constexpr const char* kInterfaceFragment = R"(
vec4 Shade() {
    vec4 c = texture(_MainTex, vUv0.xy);
    c *= vTint;
    c.rgb = mix(c.rgb, _MaskColor.rgb * c.a, clamp(_MaskAmount * _MaskColor.a, 0.0, 1.0));
    return c;
}
)";

// The page holds the distance to the outline: 0.5 on it, 1 and 0 a margin inside and outside.
constexpr const char* kTextFragment = R"(
float Inside(vec2 uv) { return (texture(_MainTex, uv).a - 0.502) * 2.0 * _Margin; }
vec4 Shade() {
    vec2 texels = vUv0.xy * vec2(textureSize(_MainTex, 0));
    // Texels a pixel of the picture: edges are one pixel soft at every size.
    float pixel = max(length(vec4(dFdx(texels), dFdy(texels))) * 0.7071, 0.0001);
    float soft = pixel + _Softness;
    float weight = _FaceDilate * _Margin;
    float distance = Inside(vUv0.xy) + weight;
    float face = clamp(distance / soft + 0.5, 0.0, 1.0);
    vec4 faceColor = vColor * _FaceColor;
    vec4 c = vec4(faceColor.rgb, 1.0) * faceColor.a * face;
#ifdef USE_OutlineWidth
    float rim = clamp((distance + _OutlineWidth * _Margin) / soft + 0.5, 0.0, 1.0);
    c += vec4(_OutlineColor.rgb, 1.0) * _OutlineColor.a * vColor.a * rim * (1.0 - c.a);
#endif
#ifdef USE_UnderlayColor
    vec2 shift = _UnderlayOffset.xy / vec2(textureSize(_MainTex, 0));
    float under = Inside(vUv0.xy - shift) + weight + _OutlineWidth * _Margin;
    float shadow = clamp(under / (soft + _UnderlaySoftness) + 0.5, 0.0, 1.0);
    c += vec4(_UnderlayColor.rgb, 1.0) * _UnderlayColor.a * vColor.a * shadow * (1.0 - c.a);
#endif
    return c;
}
)";

// Dashes that march along a line whose texture is tiled: one tile is as long as the line is wide.
constexpr const char* kAntsFragment = R"(
vec4 Shade() {
    float period = max(_DashLength + _GapLength, 0.0001);
    float place = mod(vUv0.x * _LineWidth - uTime * _Speed, period);
    float soft = max(fwidth(vUv0.x * _LineWidth), 0.0001);
    float dash = clamp(place / soft, 0.0, 1.0) * clamp((_DashLength - place) / soft + 1.0, 0.0, 1.0);
    return vTint * dash;
}
)";

// A soft rim around the sprite's shape, for a copy of it that was enlarged by the rim's width on each side.
constexpr const char* kGlowFragment = R"(
float Shape(vec2 pixel) {
    vec2 at = pixel / _SpritePixelSize.xy;
    if (at.x < 0.0 || at.y < 0.0 || at.x > 1.0 || at.y > 1.0) return 0.0;
    float a = texture(_MainTex, mix(_SpriteUvRect.xy, _SpriteUvRect.zw, at)).a;
    return a > _AlphaThreshold ? a : 0.0;
}
vec4 Shade() {
    vec2 pixel = vUv1 * (_SpritePixelSize.xy + 2.0 * _OutlineWidth) - _OutlineWidth;
    float around = 0.0;
    for (int ring = 1; ring <= 3; ++ring)
        for (int i = 0; i < 12; ++i) {
            float angle = float(i) * 0.5236 + float(ring);
            float reach = _OutlineWidth * float(ring) / 3.0;
            around += Shape(pixel + vec2(cos(angle), sin(angle)) * reach) / 36.0;
        }
    float glow = clamp(around * 1.6, 0.0, 1.0) * clamp(_GlowColor.a * _GlowIntensity, 0.0, 1.0) * vColor.a;
    return vec4(min(_GlowColor.rgb, vec3(1.5)) * vColor.rgb, 1.0) * glow;
}
)";

std::vector<ShaderProperty> SpriteProperties() {
    return {{"_MainTex", Ref<Texture>()},
            {"_Color", kWhite},
            {"_RendererColor", kWhite},
            {"_BaseColor", kWhite},
            {"_Alpha", 1.0f},
            {"_BlendColor", kWhite},
            {"_BlendAmount", 0.0f},
            {"_Overlay", 0.0f},
            {"_OverlayColor", kWhite},
            {"_OverlayAmount", 0.0f},
            {"_Outline", 0.0f},
            {"_OutlineColor", kWhite},
            {"_OutlineWidth", 2.0f},
            {"_OutlineAlpha", 1.0f},
            {"_MaskIntensity", -1.0f},
            {"_MaskMaxHeight", 9999.0f},
            {"_ShaftAmount", 0.0f},
            {"_ShaftIntensity", 0.6f},
            {"_ShaftWidth", 0.12f},
            {"_ShaftOffsetMultiplier", 1.5f},
            {"_Glow", 0.0f},
            {"_GlowColor", kWhite},
            {"_GlowGlobal", 1.0f},
            {"_SoftEdges", 0.0f}};
}

std::vector<ShaderProperty> InterfaceProperties() {
    return {{"_MainTex", Ref<Texture>()}, {"_Color", kWhite}, {"_MaskColor", kWhite}, {"_MaskAmount", 0.0f}};
}

}  // namespace

ShaderInfo WithSpriteEffects(ShaderInfo info) {
    for (ShaderProperty& property : SpriteProperties()) info.properties.push_back(std::move(property));
    info.fragment = kSpriteFragment + info.fragment;
    info.switches.insert(info.switches.end(), {"_BlendAmount", "_OverlayAmount", "_Outline", "_Overlay",
                                               "_MaskIntensity", "_ShaftAmount", "_Glow", "_SoftEdges"});
    info.tints.insert(info.tints.end(), {"_Color", "_RendererColor", "_BaseColor", "_Alpha"});
    return info;
}

void AddStandardShaders() {
    Shader::Add(WithSpriteEffects(
        {.name = std::string(shaders::kSprite), .fragment = "vec4 Shade() { return ShadeSprite(); }"}));
    Shader::Add({.name = std::string(shaders::kInterface),
                 .properties = InterfaceProperties(),
                 .fragment = kInterfaceFragment,
                 .tints = {"_Color"}});
    // Looks the same; the game tells pictures that may be tinted by its name.
    Shader::Add({.name = "Custom/S_UI",
                 .properties = InterfaceProperties(),
                 .fragment = kInterfaceFragment,
                 .tints = {"_Color"}});
    Shader::Add({.name = std::string(shaders::kText),
                 .properties = {{"_MainTex", Ref<Texture>()},
                                {"_FaceColor", kWhite},
                                {"_FaceDilate", 0.0f},
                                {"_Softness", 0.0f},
                                {"_OutlineColor", Color::Black()},
                                {"_OutlineWidth", 0.0f},
                                {"_UnderlayColor", Color::Clear()},
                                {"_UnderlayOffset", Vector4{}},
                                {"_UnderlaySoftness", 0.0f},
                                {"_Margin", 6.0f}},
                 .fragment = kTextFragment,
                 .switches = {"_OutlineWidth", "_UnderlayColor"}});
    Shader::Add({.name = "Custom/MarchingAnts",
                 .properties = {{"_Color", kWhite},
                                {"_DashLength", 0.15f},
                                {"_GapLength", 0.1f},
                                {"_LineWidth", 0.05f},
                                {"_Speed", 0.5f}},
                 .fragment = kAntsFragment,
                 .tints = {"_Color"}});
    Shader::Add({.name = "Custom/SpriteGlowGrayTint",
                 .aliases = {"Materials/S_SpriteGlowGrayTint"},
                 .properties = {{"_MainTex", Ref<Texture>()},
                                {"_GlowColor", kWhite},
                                {"_GlowIntensity", 1.0f},
                                {"_OutlineWidth", 1.0f},
                                {"_AlphaThreshold", 0.05f},
                                {"_SpriteUvRect", Vector4{0, 0, 1, 1}},
                                {"_SpritePixelSize", Vector4{1, 1, 0, 0}}},
                 .fragment = kGlowFragment});
}

}  // namespace engine
