/*
 * Draws moving air over what the camera sees, either sand dust with heat haze or a fog with holes
 * in it, and works out how its wind speeds, slows or carries the player. Each late update runs
 * RefreshVisuals, which advances the clock, samples the wind, fits a quad to the view and fills
 * one property set that the shaders read by name. In the fog it also refreshes the crystals, whose
 * pulse sizes both their halo and their hole. Movement code asks through static functions, which
 * search the list of enabled atmospheres, so the answers hold only between OnEnable and OnDisable.
 */
#include "field/maps/map_atmosphere.h"

#include "engine/base/exact_math.h"
#include "engine/base/smoothing.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/material.h"
#include "engine/render/mesh_renderer.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/world.h"
#include "field/entities/player_controller.h"
#include "field/maps/weather_batch.h"

#include <algorithm>
#include <cmath>

namespace game {

REGISTER_ENUM(MapAtmosphere::EnvironmentKind).All();
// The glow fields shape the halo and the reveal fields the hole in the fog. Two of them reach
// further: glowOffset moves both, and glowBreathing makes both swell, because the hole's radius is
// multiplied by the same pulse.
REGISTER_TYPE(CrystalGlowSource)
    .Field("glowColor", &CrystalGlowSource::glowColor)
    .Field("glowRadius", &CrystalGlowSource::glowRadius)
    .Field("glowOffset", &CrystalGlowSource::glowOffset)
    .Field("glowIntensity", &CrystalGlowSource::glowIntensity)
    .Field("glowBreathing", &CrystalGlowSource::glowBreathing)
    .Field("glowBreathingSpeed", &CrystalGlowSource::glowBreathingSpeed)
    .Field("revealRadius", &CrystalGlowSource::revealRadius)
    .Field("revealFeather", &CrystalGlowSource::revealFeather);
// environmentKind decides which fields have an effect. Wind, dust and heat act in the desert; fog,
// vision, crystal edge and halo act in the other kind. overlayMaterial serves both, so it must
// hold the shader that fits the kind.
REGISTER_TYPE(MapAtmosphere)
    .Field("environmentKind", &MapAtmosphere::environmentKind)
    .Field("windDirection", &MapAtmosphere::windDirection)
    .Field("windCycleDuration", &MapAtmosphere::windCycleDuration)
    .Field("windCalmDuration", &MapAtmosphere::windCalmDuration)
    .Field("windRampDuration", &MapAtmosphere::windRampDuration)
    .Field("windMaxAngle", &MapAtmosphere::windMaxAngle)
    .Field("windMovementInfluence", &MapAtmosphere::windMovementInfluence)
    .Field("windIdlePlayerSpeed", &MapAtmosphere::windIdlePlayerSpeed)
    .Field("overlayMaterial", &MapAtmosphere::overlayMaterial)
    .Field("heatMaterial", &MapAtmosphere::heatMaterial)
    .Field("crystalHaloMaterial", &MapAtmosphere::crystalHaloMaterial)
    .Field("dustColor", &MapAtmosphere::dustColor)
    .Field("dustOpacity", &MapAtmosphere::dustOpacity)
    .Field("dustSpeed", &MapAtmosphere::dustSpeed)
    .Field("gustStrength", &MapAtmosphere::gustStrength)
    .Field("edgeDustColor", &MapAtmosphere::edgeDustColor)
    .Field("edgeDustOpacity", &MapAtmosphere::edgeDustOpacity)
    .Field("edgeDustWidth", &MapAtmosphere::edgeDustWidth)
    .Field("dustCenterBrightening", &MapAtmosphere::dustCenterBrightening)
    .Field("dustCenterReduction", &MapAtmosphere::dustCenterReduction)
    .Field("heatStrengthPixels", &MapAtmosphere::heatStrengthPixels)
    .Field("heatEdgeWidth", &MapAtmosphere::heatEdgeWidth)
    .Field("fogColor", &MapAtmosphere::fogColor)
    .Field("fogOpacity", &MapAtmosphere::fogOpacity)
    .Field("fogMotionSpeed", &MapAtmosphere::fogMotionSpeed)
    .Field("fogEdgeMotion", &MapAtmosphere::fogEdgeMotion)
    .Field("fogDensityVariation", &MapAtmosphere::fogDensityVariation)
    .Field("fogBreathing", &MapAtmosphere::fogBreathing)
    .Field("princessVisionRadius", &MapAtmosphere::princessVisionRadius)
    .Field("princessVisionFeather", &MapAtmosphere::princessVisionFeather)
    .Field("crystalEdgeDarkness", &MapAtmosphere::crystalEdgeDarkness)
    .Field("crystalEdgeWidth", &MapAtmosphere::crystalEdgeWidth)
    .Field("visionTarget", &MapAtmosphere::visionTarget);
// An empty visionTarget is a normal setting, since VisionPoint then falls back to the player and
// after that to the camera.
MAY_STAY_EMPTY(MapAtmosphere, "visionTarget");

// Streaks of sand that fly with the gusts, and a rim of dust round the view.
REGISTER_SHADER({.name = "Weather/SandDust",
                 .properties = {{"_Tint", Color()},
                                {"_Opacity", 0.5f},
                                {"_EffectTime", 0.0f},
                                {"_DriftSpeed", 1.0f},
                                {"_Wind", Vector4()},
                                {"_WindOffset", Vector4()},
                                {"_ViewRect", Vector4{0, 0, 1, 1}},
                                {"_EdgeDustColor", Color()},
                                {"_EdgeDust", Vector4()},
                                {"_DustCenter", Vector4()}},
                 .fragment = WithCloudNoise(R"(
vec4 Shade() {
    vec2 view = (vWorld - _ViewRect.xy) / _ViewRect.zw;
    float fromMiddle = length(view - 0.5) * 1.414;
    vec2 carried = vWorld - _WindOffset.xy - vec2(_EffectTime * _DriftSpeed * 0.03, 0.0);
    float clouds = smoothstep(0.35, 0.9, Clouds(carried * vec2(0.16, 0.5)));
    float streaks = smoothstep(0.78, 0.95, CloudNoise((carried - _WindOffset.xy) * vec2(0.5, 9.0)));
    float gust = _Wind.z * _Wind.w;
    float dust = _Opacity * (clouds * (0.2 + 0.6 * gust) + streaks * 0.5 * gust);
    dust *= 1.0 - _DustCenter.y * (1.0 - fromMiddle);
    vec4 c = vec4(_Tint.rgb * (1.0 + _DustCenter.x * (1.0 - fromMiddle)), 1.0) * dust;
    float rim = _EdgeDust.x * smoothstep(1.0 - 2.0 * _EdgeDust.y, 1.1, fromMiddle) * (0.7 + 0.3 * clouds);
    return c + vec4(_EdgeDustColor.rgb, 1.0) * rim * (1.0 - c.a);
}
)")});

// Draws what lies behind once more, wavering toward the edges of the picture.
REGISTER_SHADER({.name = "Weather/HeatHaze",
                 .properties = {{"_MainTex", Ref<Texture>()},
                                {"_HeatStrength", 0.0f},
                                {"_EdgeWidth", 0.2f},
                                {"_EffectTime", 0.0f}},
                 .fragment = R"(
vec4 Shade() {
    vec2 fromEdge = min(vScreen, 1.0 - vScreen);
    float heat = 1.0 - smoothstep(0.0, _EdgeWidth, min(fromEdge.x, fromEdge.y));
    vec2 waves = sin(vWorld.yx * vec2(9.0, 6.0) + _EffectTime * vec2(3.1, 2.3));
    return vec4(texture(_MainTex, vScreen + waves * heat * _HeatStrength / uPictureSize).rgb, 1.0);
}
)"});

// Each reveal is a hole in the fog: x, y, radius, and the width of its soft border.
REGISTER_SHADER({.name = "Weather/CrystalFog",
                 .properties = {{"_Tint", Color()},
                                {"_Opacity", 0.5f},
                                {"_EffectTime", 0.0f},
                                {"_ViewRect", Vector4{0, 0, 1, 1}},
                                {"_FogMotion", Vector4()},
                                {"_CrystalEdge", Vector4()},
                                {"_RevealCount", std::int32_t{0}},
                                {"_Reveals", std::vector<Vector4>(MapAtmosphere::MaxReveals)},
                                {"_RevealPulses", std::vector<float>(MapAtmosphere::MaxReveals)}},
                 .fragment = WithCloudNoise(R"(
vec4 Shade() {
    float time = _EffectTime * _FogMotion.x;
    float clouds = Clouds(vWorld * 0.35 + vec2(0.2, 0.07) * time) - 0.5;
    float clear = 0.0;
    for (int i = 0; i < _RevealCount; ++i) {
        float radius = _Reveals[i].z * _RevealPulses[i] + clouds * _FogMotion.y;
        clear = max(clear, 1.0 - smoothstep(radius - _Reveals[i].w, radius + _Reveals[i].w, distance(vWorld, _Reveals[i].xy)));
    }
    float fog = _Opacity * (1.0 + clouds * _FogMotion.z) * (1.0 + _FogMotion.w * sin(time)) * (1.0 - clear);
    float fromMiddle = length((vWorld - _ViewRect.xy) / _ViewRect.zw - 0.5) * 1.414;
    float rim = _CrystalEdge.x * smoothstep(1.0 - 2.0 * _CrystalEdge.y, 1.1, fromMiddle);
    return vec4(_Tint.rgb, 1.0) * clamp(fog + rim * (1.0 - fog), 0.0, 1.0);
}
)")});

// Without alpha it only adds light.
REGISTER_SHADER({.name = "Weather/CrystalHalo",
                 .properties = {{"_Tint", Color()},
                                {"_Opacity", 1.0f},
                                {"_EffectTime", 0.0f},
                                {"_GlowMotion", Vector4{0, 0, 1, 0}}},
                 .fragment = R"(
vec4 Shade() {
    vec2 away = vUv0.xy * 2.0 - 1.0;
    float rays = 1.0 + _GlowMotion.x * 0.4 * sin(atan(away.y, away.x + 0.0001) * 5.0 + _EffectTime * 0.5 + _GlowMotion.y);
    return vec4(_Tint.rgb * pow(max(1.0 - length(away), 0.0), 2.5) * rays * _Opacity * _GlowMotion.z, 0.0);
}
)"});

namespace {

// A hitch must not make the wind jump.
constexpr float kLongestStep = 0.1f;
// The overlay reaches beyond the view, which may still shake.
constexpr Vector2 kOverlayMargin{4, 4};

// The enabled atmospheres, oldest first.
std::vector<const MapAtmosphere*> Active;
// The list holds plain pointers and outlives any one scene, so a reset must empty it or later
// searches would follow pointers to components that are gone.
REGISTER_HOOK(ProcessStage::Reset, "MapAtmosphere", [] { Active.clear(); });

}  // namespace

// The header only declares AtmosphereQuad, and a unique_ptr needs the full type to delete it. The
// constructor and destructor are therefore defined here, where the type is known.
CrystalGlowSource::CrystalGlowSource() = default;
CrystalGlowSource::~CrystalGlowSource() = default;

// Needs a SpriteRenderer on the object. Callers here ask IsEmitting first, which copes with a
// missing one.
Vector3 CrystalGlowSource::Center() const {
    return Get<SpriteRenderer>().Bounds().center + glowOffset;
}

// Decides both halo and hole: a crystal whose picture is hidden or empty gives no light and clears
// no fog.
bool CrystalGlowSource::IsEmitting() const {
    const auto* picture = TryGet<SpriteRenderer>();
    return IsActiveAndEnabled() && picture && picture->IsEnabled() && picture->Sprite();
}

// Called by WriteReveals on each refresh, with the atmosphere's own clock. The halo is made on the
// first call that can show it and dropped as soon as the crystal stops emitting, so it may be made
// again later.
void CrystalGlowSource::Refresh(Material* haloMaterial, float time) {
    if (!IsEmitting() || !haloMaterial) return Release();
    if (!halo)
        halo = std::make_unique<AtmosphereQuad>(Object(), "CrystalHalo", haloMaterial, Object().Layer(), 1);
    const Vector2 center = Center().XY();
    // By its place, so that no two crystals pulse together.
    const float phase = 0.73f * center.x + 1.21f * center.y;
    // Perlin noise from 0 to 1 becomes a flicker from -1 to 1, and a slower sine is added to it
    // below. With glowBreathing 0.25 the pulse strays from 1 by at most 0.25 * (0.55 + 0.65) =
    // 0.3, so it stays between 0.7 and 1.3.
    const float flicker = 2 * (PerlinNoise(2.8f * glowBreathingSpeed * time, phase + 100) - 0.5f);
    lightPulse_ =
        1 + glowBreathing * (flicker * 0.55f + 0.65f * exact::Sin(1.8f * glowBreathingSpeed * time + phase));
    // The size is a full width, hence twice the radius. The halo shader fades to nothing at the
    // circle that touches the quad's sides, which is exactly glowRadius from the center.
    halo->SetBounds(center, Vector2::One() * (2 * glowRadius));
    properties.SetColor(PropertyIdOf("_Tint"), glowColor);
    properties.SetFloat(PropertyIdOf("_Opacity"), glowIntensity);
    properties.SetFloat(PropertyIdOf("_EffectTime"), time);
    // The shader takes ray strength, phase and brightness from x, y and z. The brightness is the
    // same pulse that LightPulse hands to the fog, so light and hole grow together.
    properties.SetVector(PropertyIdOf("_GlowMotion"), {glowBreathing, phase, lightPulse_, 0});
    halo->Renderer().ApplyProperties(properties);
}

void CrystalGlowSource::Release() {
    halo.reset();
}

// Defined here for the same reason as the crystal's, and for Material too, which runtimeHeat owns.
MapAtmosphere::MapAtmosphere() = default;
MapAtmosphere::~MapAtmosphere() = default;

// Starting the clock at 0 starts the wind in a calm, as its strength at time 0 is 0. The wind is
// sampled at once so that movement asked for before the first refresh gets a proper value. The
// crystals are gathered only here; one added below later is not seen until the next enabling.
void MapAtmosphere::OnEnable() {
    Active.push_back(this);
    elapsed = 0;
    currentWind = SampleWind(0);
    windOffset = {};
    const std::vector<CrystalGlowSource*> below = Object().GetAllBelow<CrystalGlowSource>(true);
    crystals.assign(below.begin(), below.end());
}

// Leaving the list comes first, so that the static functions no longer find this atmosphere. The
// haze was built on a plain pointer to runtimeHeat and so goes before it. The halos belong to the
// crystals, but nobody would refresh them from now on, so they are released too.
void MapAtmosphere::OnDisable() {
    std::erase(Active, this);
    overlay.reset();
    haze.reset();
    runtimeHeat.reset();
    for (const Ref<CrystalGlowSource>& crystal : crystals)
        if (crystal) crystal->Release();
}

// Depends only on the time and the settings, so the same time gives the same wind. Each cycle is a
// rise, a steady blow, a fall and a calm. A negative time counts as the start of the first cycle.
Vector3 MapAtmosphere::SampleWind(float time) const {
    const Vector2 main = windDirection.SquaredLength() > 0.001f ? windDirection.Normalized() : Vector2{1, 0};
    const float cycle = std::max(windCycleDuration, 6.0f);
    const float number = std::floor(std::max(time, 0.0f) / cycle);
    const float into = Clamp(time - number * cycle, 0.0f, cycle);
    // The calm may take at most four fifths of the cycle, so a gust always remains, and the ramp
    // at most half the gust, so rise and fall never overlap. With the defaults the gust lasts 26 -
    // 8 = 18 seconds and each ramp 4.
    const float gust = cycle - Clamp(windCalmDuration, 0.5f, 0.8f * cycle);
    const float ramp = Clamp(windRampDuration, 0.1f, gust / 2);
    // The first factor rises from the start, the second falls toward the end of the gust. With the
    // defaults, 2 seconds in gives 0.5 * 1, and from 18 seconds on the second factor keeps the
    // strength at 0.
    const float envelope = SmoothStep(into / ramp) * SmoothStep((gust - into) / ramp);

    const float most = Clamp(windMaxAngle, 0.0f, 30.0f);
    // The tilt is measured from the horizontal, without regard to left or right; side puts that
    // back below.
    const float tilt = exact::Atan2(main.y, std::abs(main.x)) * kRadiansToDegrees;
    // Each gust leans a little differently but within windMaxAngle. The default direction tilts
    // about 6.8 degrees: gust 0 keeps that, gust 1 adds 13 * sin(2.4), about 8.8, and gust 2 ends
    // near -6.1.
    const float angle =
        Clamp(tilt + 0.65f * most * exact::Sin(2.4f * number), -most, most) * kDegreesToRadians;
    // Even gusts blow toward the side windDirection points to, odd ones the opposite way. Only x
    // is turned; the angle alone settles y.
    const float side = (main.x >= 0) == (ToInt32(number) % 2 == 0) ? 1 : -1;
    const float flutter =
        0.96f + 0.08f * exact::Sin(0.85f * time) + 0.06f * exact::Sin(1.73f * time + number);
    // x and y keep unit length even in a calm, so whoever uses the direction must also multiply by
    // z.
    return {side * exact::Cos(angle), exact::Sin(angle), Clamp01(flutter) * envelope};
}

// The dot product is 1 with the wind, -1 against it and 0 across it. At influence 0.35 and full
// strength that gives 1.35, 0.65 and 1. The cap of 0.5 on influence means the wind can at most
// halve a speed, never stop or reverse it.
float MapAtmosphere::CalculateMovementMultiplier(Vector2 movement, Vector3 wind, float influence) {
    // Someone standing still has no direction to compare with the wind.
    if (movement.SquaredLength() < 1e-6f) return 1;
    return 1 + Clamp(influence, 0.0f, 0.5f) * Clamp01(wind.z) *
                   Dot(wind.XY().Normalized(), movement.Normalized());
}

// The oldest enabled desert of the scene wins; the winds of several are not added up.
const MapAtmosphere* MapAtmosphere::FindDesert(const Scene* scene) {
    for (const MapAtmosphere* atmosphere : Active)
        if (atmosphere->IsDesert() && atmosphere->Object().Scene() == scene) return atmosphere;
    return nullptr;
}

// Uses the wind of the last refresh rather than sampling anew, so movement agrees with the dust on
// screen.
float MapAtmosphere::MovementMultiplier(const Scene* scene, Vector2 movement) {
    const MapAtmosphere* desert = FindDesert(scene);
    return desert ? CalculateMovementMultiplier(movement, desert->currentWind, desert->windMovementInfluence)
                  : 1;
}

// A velocity, not a step: the caller has to apply the time. At half strength and the default speed
// its length is 0.5 * 0.35 = 0.175.
Vector2 MapAtmosphere::IdlePlayerDrift(const Scene* scene) {
    const MapAtmosphere* desert = FindDesert(scene);
    if (!desert) return {};
    return desert->currentWind.XY().Normalized() *
           (Clamp01(desert->currentWind.z) * Clamp01(desert->windIdlePlayerSpeed));
}

// The atmosphere keeps ownership, and the material is gone after OnDisable. It is also null until
// RefreshHeat has made the copy.
Material* MapAtmosphere::HeatFor(const Camera* camera) {
    for (const MapAtmosphere* atmosphere : Active)
        if (atmosphere->IsDesert() && atmosphere->viewCamera == camera && atmosphere->heatStrengthPixels > 0)
            return atmosphere->runtimeHeat.get();
    return nullptr;
}

// A refresh of 0 seconds fits the quads to the new camera at once, without moving the wind on.
void MapAtmosphere::SetCamera(Camera* camera) {
    viewCamera = camera;
    RefreshVisuals(0);
}

// Steps are held between 0 and 0.1 seconds, so a half-second hitch advances the weather by only
// 0.1.
void MapAtmosphere::RefreshVisuals(float seconds) {
    seconds = Clamp(seconds, 0.0f, kLongestStep);
    elapsed += seconds;
    currentWind = SampleWind(elapsed);
    // The path is added up step by step because the wind turns and fades; computed from the total
    // time, the dust would leap at each change. At full strength and dustSpeed 4.2, a step of 0.1
    // carries it 0.42.
    windOffset += currentWind.XY() * (seconds * currentWind.z * dustSpeed);
    if (!viewCamera) viewCamera = World().Module<Cameras>().Main();
    Rect view;
    // Stands after the wind is sampled, so the wind still pushes the player when there is nothing
    // to draw with or no ground in view.
    if (!overlayMaterial || !TryGetGroundViewRect(viewCamera.Get(), view)) return;

    if (!overlay && IsDesert())
        overlay =
            std::make_unique<AtmosphereQuad>(Object(), "SandDust", overlayMaterial, Layers::kEnvironment, 20);
    // In the desert the quad exists by now, so only the fog gets here. The kind is looked at just
    // when the quad is made; changing it later keeps the old quad until the atmosphere is
    // disabled.
    if (!overlay) {
        overlay =
            std::make_unique<AtmosphereQuad>(Object(), "CrystalFog", overlayMaterial, Layers::kForeground, 2);
        overlay->Renderer().SetSortingLayerName("Unit");
    }
    overlay->SetBounds(view.Center(), view.Size() + kOverlayMargin);
    WriteOverlayProperties(view);
    // WriteReveals adds to the same property set, so it must run before the set is applied below.
    if (IsDesert())
        RefreshHeat(view);
    else
        WriteReveals();
    overlay->Renderer().ApplyProperties(properties);
}

// Writes the values of both kinds whichever is active. In _Wind, z is the gustStrength setting and
// w the present strength; the dust shader multiplies the two.
void MapAtmosphere::WriteOverlayProperties(const Rect& view) {
    const auto set = [&](std::string_view name, PropertyValue value) {
        properties.Set(PropertyIdOf(name), std::move(value));
    };
    set("_Tint", IsDesert() ? dustColor : fogColor);
    set("_Opacity", IsDesert() ? dustOpacity : fogOpacity);
    set("_EffectTime", elapsed);
    set("_DriftSpeed", dustSpeed);
    set("_Wind", Vector4{currentWind.x, currentWind.y, gustStrength, currentWind.z});
    set("_WindOffset", Vector4{windOffset.x, windOffset.y, 0, 0});
    set("_ViewRect", Vector4{view.x, view.y, view.width, view.height});
    set("_EdgeDustColor", edgeDustColor);
    set("_EdgeDust", Vector4{edgeDustOpacity, edgeDustWidth, 0, 0});
    set("_DustCenter", Vector4{dustCenterBrightening, dustCenterReduction, 0, 0});
    set("_FogMotion", Vector4{fogMotionSpeed, fogEdgeMotion, fogDensityVariation, fogBreathing});
    set("_CrystalEdge", Vector4{crystalEdgeDarkness, crystalEdgeWidth, 0, 0});
}

// A player in another scene is passed over. The last resort is the camera, which RefreshVisuals
// looks up before it comes here.
Vector3 MapAtmosphere::VisionPoint() const {
    if (visionTarget) return visionTarget->Position();
    const PlayerController* player = PlayerController::MainPlayer();
    return player && player->Object().Scene() == Object().Scene() ? player->VisualCenterPosition()
                                                                  : viewCamera->Transform().Position();
}

// The vision point goes first, so it always gets a place and leaves 95 for crystals. Those beyond
// that keep their halo but clear no fog.
void MapAtmosphere::WriteReveals() {
    std::size_t count = 0;
    const auto reveal = [&](Vector3 at, float radius, float feather, float pulse) {
        if (count == MaxReveals) return;
        reveals[count] = {at.x, at.y, radius, feather};
        revealPulses[count++] = pulse;
    };
    reveal(VisionPoint(), princessVisionRadius, princessVisionFeather, 1);
    for (const Ref<CrystalGlowSource>& crystal : crystals) {
        if (!crystal) continue;
        // Must come before LightPulse is read, or the hole would lag one refresh behind the halo.
        // Without a halo material the crystal still clears fog, with its last pulse, which is 1 at
        // first.
        crystal->Refresh(crystalHaloMaterial.Get(), elapsed);
        if (crystal->IsEmitting())
            reveal(crystal->Center(), crystal->revealRadius, crystal->revealFeather, crystal->LightPulse());
    }
    // Entries past the count may hold values from earlier refreshes; the shader's loop stops at
    // the count and never reads them.
    properties.SetInt(PropertyIdOf("_RevealCount"), static_cast<std::int32_t>(count));
    properties.SetVectors(PropertyIdOf("_Reveals"), reveals);
    properties.SetFloats(PropertyIdOf("_RevealPulses"), revealPulses);
}

// The haze is a quad just above the dust, not a pass over the camera's picture: that picture holds the
// interface too, whose texts must not waver.
void MapAtmosphere::RefreshHeat(const Rect& view) {
    if (!heatMaterial) return;
    if (!runtimeHeat) {
        // A copy, so that the values written on each refresh don't change the shared material. It
        // is made once, and another heatMaterial set later takes effect only after the atmosphere
        // has been disabled and enabled again.
        runtimeHeat = heatMaterial->Copy();
        runtimeHeat->SetTexture(PropertyIdOf("_MainTex"), Texture::Background());
        haze = std::make_unique<AtmosphereQuad>(Object(), "HeatHaze", runtimeHeat.get(), Layers::kEnvironment,
                                                21);
    }
    runtimeHeat->SetFloat(PropertyIdOf("_HeatStrength"), heatStrengthPixels);
    runtimeHeat->SetFloat(PropertyIdOf("_EdgeWidth"), heatEdgeWidth);
    runtimeHeat->SetFloat(PropertyIdOf("_EffectTime"), elapsed);
    haze->SetBounds(view.Center(), view.Size() + kOverlayMargin);
    // HeatFor is null when heatStrengthPixels is 0 or less, which hides the haze but keeps the
    // quad for when the strength is raised again.
    haze->Renderer().SetEnabled(HeatFor(viewCamera.Get()) != nullptr);
}

}  // namespace game
