/*
 * Draws falling snow and drifting mist as two batches of quads over the ground that the camera
 * sees. OnEnable makes the batches, and the first later frame with a view scatters the flakes and
 * mists from a fixed seed. After that OnLateUpdate moves both, writes their quads and uploads
 * them. Flakes keep world positions and are carried from the previous area to the current one,
 * while mists keep places relative to the area and so follow the view by themselves.
 */
#include "field/maps/procedural_snow_weather.h"

#include "engine/base/exact_math.h"
#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/material.h"
#include "engine/render/mesh_renderer.h"
#include "engine/scene/world.h"
#include "field/maps/weather_batch.h"

#include <algorithm>

namespace game {

using Weather = ProceduralSnowWeather;
REGISTER_TYPE(ProceduralSnowWeather)
    .Field("snowMaterial", &Weather::snowMaterial)
    .Field("fogMaterial", &Weather::fogMaterial)
    .Field("snowCount", &Weather::snowCount)
    .Field("snowSize", &Weather::snowSize)
    .Field("fallSpeed", &Weather::fallSpeed)
    .Field("snowOpacity", &Weather::snowOpacity)
    .Field("windSpeed", &Weather::windSpeed)
    .Field("fogCount", &Weather::fogCount)
    .Field("fogOpacity", &Weather::fogOpacity)
    .Field("fogWidth", &Weather::fogWidth)
    .Field("fogSpeed", &Weather::fogSpeed)
    .Field("visualSeed", &Weather::visualSeed);

// A soft round dot: full up to 0.3 from the quad's centre and gone at 0.5, its edge. The whole
// tint is scaled, not just its alpha.
REGISTER_SHADER({.name = "Weather/Snowflake", .fragment = R"(
vec4 Shade() { return vTint * (1.0 - smoothstep(0.3, 0.5, length(vUv0.xy - 0.5))); }
)"});

// The mist thins out toward the middle of the view, where the board is.
REGISTER_SHADER({.name = "Weather/Mist",
                 .properties = {{"_WeatherTime", 0.0f}, {"_ClearCenter", Vector4{0, 0, 1, 1}}},
                 .fragment = WithCloudNoise(R"(
vec4 Shade() {
    float patchy = 1.0 - smoothstep(0.1, 0.5, length(vUv0.xy - 0.5));
    float wisps = Clouds(vWorld * vec2(0.3, 0.6) - vec2(_WeatherTime * 0.06, 0.0));
    float outside = smoothstep(0.7, 1.6, length((vWorld - _ClearCenter.xy) / _ClearCenter.zw));
    return vTint * patchy * (0.4 + wisps) * (0.12 + 0.88 * outside);
}
)")});

namespace {

// The weather reaches this far beyond the view, so that nothing appears in sight.
constexpr float kMargin = 2;
// A hitch must not throw the flakes across the view.
constexpr float kLongestStep = 0.1f;
// Counted in unscaled time, so the weather also fades in while the game's clock is slowed or
// stopped.
constexpr float kFadeInSeconds = 1.5f;

}  // namespace

// Defined here because the header only declares WeatherBatch, and a unique_ptr needs the complete
// type to destroy it.
Weather::ProceduralSnowWeather() = default;
Weather::~ProceduralSnowWeather() = default;

// With null, OnLateUpdate uses the main camera.
void Weather::SetCamera(Camera* camera) {
    viewCamera = camera;
}

void Weather::OnEnable() {
    // Leaves snow null, which OnLateUpdate takes as the sign to do nothing.
    if (!snowMaterial || !fogMaterial) return;
    flakes.assign(static_cast<std::size_t>(Clamp(snowCount, 0, kMostFlakes)), {});
    mists.assign(static_cast<std::size_t>(Clamp(fogCount, 0, kMostMists)), {});
    // The batches are sized from the clamped vectors, since the Move methods write one quad per
    // element at its index.
    snow = std::make_unique<WeatherBatch>(Object(), "Snowflakes", flakes.size(), snowMaterial, 1);
    fog = std::make_unique<WeatherBatch>(Object(), "WhiteMist", mists.size(), fogMaterial, -1);
    // Scattering waits for OnLateUpdate, as the visible area is not known here. Resetting the
    // times makes the fade start over whenever the weather is enabled again.
    seeded = false;
    elapsed = visibilityElapsed = 0;
}

void Weather::OnDisable() {
    snow.reset();
    fog.reset();
}

// Of 12 patches, index 7 falls into column 1 of row 1 in a grid of 6 by 2; with both jitters at
// 0.5 that gives {0.25, 0.75}. An odd count rounds the columns up, so 5 patches get 3 columns and
// one cell stays empty.
Vector2 Weather::GetMistSeedUv(int index, int count, float jitterX, float jitterY) {
    const int rows = count > 1 ? 2 : 1, columns = std::max(1, (count + rows - 1) / rows);
    const Vector2 cell = Vector2Int{index % columns, index / columns}.ToFloat();
    return {(cell.x + 0.2f + 0.6f * Clamp01(jitterX)) / static_cast<float>(columns),
            (cell.y + 0.25f + 0.5f * Clamp01(jitterY)) / static_cast<float>(rows)};
}

float Weather::Wrap(float value, float minimum, float length) {
    // The lower bound on the length avoids dividing by zero for an empty view. Wrap(11, -10, 20)
    // gives -9.
    return minimum + Repeat(value - minimum, std::max(length, 0.01f));
}

Vector2 Weather::Carry(Vector2 place, const Rect& from, const Rect& to) {
    // Needs a from with nonzero width and height. A view that only pans has a growth of 1, so
    // flakes keep their place in the world and just those left behind wrap round: when the area
    // goes from -10..10 to -9..11, a flake at -9.5 lands at 10.5.
    const Vector2 growth{to.width / from.width, to.height / from.height};
    const Vector2 stretched = from.Center() + (place - from.Center()) * growth;
    return {Wrap(stretched.x, to.x, to.width), Wrap(stretched.y, to.y, to.height)};
}

void Weather::Seed(const Rect& area) {
    // The same seed and counts give the same scatter, so adding or reordering draws below changes
    // all that follows.
    Random random(static_cast<std::uint64_t>(visualSeed));
    snowfall = area;
    for (Flake& flake : flakes) {
        // Nearer flakes are larger, faster and brighter.
        const float nearness = random.Unit();
        flake = {.position = {random.Range(area.x, area.XMax()), random.Range(area.y, area.YMax())},
                 .size = Lerp(snowSize.x, snowSize.y, nearness),
                 .speed = random.Range(0.8f, 1.2f) * Lerp(fallSpeed.x, fallSpeed.y, nearness),
                 .phase = random.Range(0.0f, 2 * kPi),
                 .alpha = Lerp(0.35f, 1, nearness)};
    }
    int index = 0;
    for (Mist& mist : mists) {
        // Drawn in braces, which are evaluated left to right; as two arguments of one call their
        // order would be unspecified.
        const Vector2 jitter{random.Unit(), random.Unit()};
        mist = {.uv = GetMistSeedUv(index++, static_cast<int>(mists.size()), jitter.x, jitter.y),
                .width = Lerp(fogWidth.x, fogWidth.y, random.Unit()),
                .aspect = random.Range(0.35f, 0.55f),
                .phase = random.Range(0.0f, 2 * kPi),
                .speed = random.Range(0.65f, 1.3f)};
    }
}

void Weather::OnLateUpdate() {
    Rect view;
    // Checking snow is enough for both batches, as they are made and dropped together.
    if (!snow ||
        !TryGetGroundViewRect(viewCamera ? viewCamera.Get() : World().Module<Cameras>().Main(), view))
        return;
    const Rect area{view.x - kMargin, view.y - kMargin, view.width + 2 * kMargin, view.height + 2 * kMargin};
    // Seeds just once after enabling, on the first frame that has a view.
    if (!std::exchange(seeded, true)) Seed(area);
    const float seconds = std::min(Clock().Delta(), kLongestStep);
    elapsed += seconds;
    visibilityElapsed += std::min(Clock().UnscaledDelta(), kLongestStep);
    const float visibility = Clamp01(visibilityElapsed / kFadeInSeconds);
    MoveFlakes(area, seconds, visibility);
    MoveMists(area, seconds, visibility);

    properties.SetFloat(PropertyIdOf("_WeatherTime"), elapsed);
    // The clear ellipse has half sizes of 28 percent of the view, at least 1. For a view 20 wide
    // that is 5.6, so the mist starts to thicken 3.92 from the centre and is full at 8.96.
    properties.SetVector(PropertyIdOf("_ClearCenter"),
                         {view.Center().x, view.Center().y, std::max(1.0f, 0.28f * view.width),
                          std::max(1.0f, 0.28f * view.height)});
    fog->Renderer().ApplyProperties(properties);
}

void Weather::MoveFlakes(const Rect& area, float seconds, float visibility) {
    const float wind = windSpeed + 0.15f * exact::Sin(0.37f * elapsed);
    std::size_t index = 0;
    for (Flake& flake : flakes) {
        const Vector2 velocity{wind + 0.16f * exact::Sin(1.3f * elapsed + flake.phase), -flake.speed};
        // Moves first and wraps afterwards, so a flake that falls out at the bottom comes back at
        // the top in the same frame.
        flake.position = Carry(flake.position + velocity * seconds, snowfall, area);
        snow->Quad(index++, flake.position, Vector2::One() * flake.size, 0,
                   {1, 1, 1, visibility * snowOpacity * flake.alpha});
    }
    snow->Upload();
    // Set after the loop, because every flake has to be carried from the same old area.
    snowfall = area;
}

void Weather::MoveMists(const Rect& area, float seconds, float visibility) {
    std::size_t index = 0;
    for (Mist& mist : mists) {
        // Dividing by the area's width keeps the drift in world units a second, whatever the zoom.
        mist.uv.x = Repeat(mist.uv.x + seconds * fogSpeed * mist.speed / area.width, 1);
        const Vector2 bob{0, 0.3f * exact::Sin(0.12f * elapsed + mist.phase)};
        // It fades out before it leaves on one side and comes back on the other.
        const float inside = SmoothStep(std::min(mist.uv.x, 1 - mist.uv.x) / 0.13f);
        // Swings between 0.7 and 1, at a different moment for each patch.
        const float breath = 0.85f + 0.15f * exact::Sin(0.23f * elapsed + mist.phase);
        fog->Quad(index++, area.Min() + area.Size() * mist.uv + bob, {mist.width, mist.width * mist.aspect},
                  0.12f * exact::Sin(mist.phase), {1, 1, 1, visibility * inside * fogOpacity * breath});
    }
    fog->Upload();
}

}  // namespace game
