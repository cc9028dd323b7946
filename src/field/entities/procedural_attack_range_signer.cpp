/*
 * Draws a flat disc mesh in place of a marker's range sprite and pulses its opacity. Install reads
 * colour, sorting and pulse from the components it replaces and hands them to Configure, which
 * first has EnsureInitialized provide a child renderer and the mesh. From then on each update runs
 * ApplyAlpha, which turns the clock into an opacity and writes it to the renderer's own material.
 * Discs of equal segment count and radius share one mesh, so nothing that belongs to a single
 * marker may go into the vertices.
 */
#include "field/entities/procedural_attack_range_signer.h"

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/mesh_renderer.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/object.h"
#include "presentation/effects/breath_fade_effect.h"

#include <map>

namespace game {

// These fields can be set without going through Configure, so BuildMesh and ApplyAlpha apply their
// lower bounds again.
REGISTER_TYPE(ProceduralAttackRangeSigner)
    .Field("segmentCount", &ProceduralAttackRangeSigner::segmentCount)
    .Field("radius", &ProceduralAttackRangeSigner::radius)
    .Field("baseColor", &ProceduralAttackRangeSigner::baseColor)
    .Field("minAlpha", &ProceduralAttackRangeSigner::minAlpha)
    .Field("maxAlpha", &ProceduralAttackRangeSigner::maxAlpha)
    .Field("cycleTime", &ProceduralAttackRangeSigner::cycleTime);

namespace {

constexpr std::int32_t kFewestSegments = 48;
// Floor for the radius and for the cycle time, which ApplyAlpha divides by.
constexpr float kSmallest = 0.01f;
constexpr float kVisibleAlphaStep = 0.002f;

// Values are blended across the triangles between two rings, so the last step, from alpha 0.86 at
// 0.997 to 0 at 1, gives the disc a soft edge.
struct Ring {
    float radius, alpha, brightness;
};
// From the centre outward, as shares of the disc's radius, alpha and colour.
constexpr Ring kRings[] = {
    {.radius = 0, .alpha = 0.68f, .brightness = 0.92f},
    {.radius = 0.52f, .alpha = 0.68f, .brightness = 0.92f},
    {.radius = 0.72f, .alpha = 0.72f, .brightness = 0.94f},
    {.radius = 0.84f, .alpha = 0.78f, .brightness = 0.97f},
    {.radius = 0.91f, .alpha = 0.86f, .brightness = 1},
    {.radius = 0.985f, .alpha = 0.86f, .brightness = 1},
    {.radius = 0.997f, .alpha = 0.86f, .brightness = 1},
    {.radius = 1, .alpha = 0, .brightness = 1},
};

// A grey disc: colour and pulse are values of the renderer, so all discs of one size share it.
std::shared_ptr<Mesh> MakeDisc(std::uint32_t segments, float radius) {
    std::vector<Vector3> positions;
    std::vector<Vector2> uvs;
    std::vector<Color> colors;
    for (const Ring& ring : kRings)
        for (std::uint32_t segment = 0; segment < segments; ++segment) {
            const float angle = static_cast<float>(segment) / static_cast<float>(segments) * 2 * kPi;
            const Vector2 onRing = Vector2{exact::Cos(angle), exact::Sin(angle)} * ring.radius;
            positions.emplace_back(onRing * radius);
            // Taken before the radius is applied, so the coordinates span 0 to 1 across a disc of
            // whatever size.
            uvs.push_back(onRing / 2 + Vector2{0.5f, 0.5f});
            colors.push_back({ring.brightness, ring.brightness, ring.brightness, ring.alpha});
        }
    std::vector<std::uint32_t> triangles;
    // Joins each ring to the next one out, so the outermost starts no strip. With 720 segments
    // there are 5760 vertices, and inner runs from 0 to 4320.
    for (std::uint32_t inner = 0; inner + segments < positions.size(); inner += segments)
        for (std::uint32_t segment = 0; segment < segments; ++segment) {
            // The remainder closes the circle: segment 719 of 720 is followed by segment 0 of the
            // same ring.
            const std::uint32_t here = inner + segment, next = inner + (segment + 1) % segments;
            triangles.insert(triangles.end(),
                             {here, here + segments, next, next, here + segments, next + segments});
        }
    auto mesh = std::make_shared<Mesh>("ProceduralAttackRangeSigner");
    mesh->SetVertices(positions);
    mesh->SetUvs(uvs);
    mesh->SetColors(std::span<const Color>(colors));
    mesh->SetTriangles(std::span<const std::uint32_t>(triangles));
    mesh->RecalculateBounds();
    return mesh;
}

// It lives as long as some ring shows it.
std::shared_ptr<Mesh> SharedDisc(std::int32_t segments, float radius) {
    static std::map<std::pair<std::int32_t, float>, std::weak_ptr<Mesh>> discs;
    // A reference into the map, so the assignment below also refills an entry whose disc has
    // expired.
    std::weak_ptr<Mesh>& known = discs[{segments, radius}];
    std::shared_ptr<Mesh> disc = known.lock();
    if (!disc) known = disc = MakeDisc(static_cast<std::uint32_t>(segments), radius);
    return disc;
}

}  // namespace

ProceduralAttackRangeSigner* ProceduralAttackRangeSigner::Install(SceneObject* marker) {
    if (!marker) return nullptr;
    auto* sprite = marker->TryGet<SpriteRenderer>();
    if (sprite && sprite->Sprite() && !sprite->Sprite()->Name().ends_with(RangeCircleSpriteName))
        return nullptr;

    auto& ring = marker->GetOrAdd<ProceduralAttackRangeSigner>();
    const Color color = sprite ? sprite->Color() : ring.baseColor;
    // Without a breath effect both ends stay at the same alpha, and the disc shows steadily
    // instead of pulsing.
    float least = color.a, most = color.a, cycle = ring.cycleTime;
    auto* breath = marker->TryGet<BreathFadeEffect>();
    if (breath) breath->GetSettings(least, most, cycle);
    if (sprite) sprite->SetEnabled(false);
    if (!ring.Configure(color, least, most, cycle, sprite ? sprite->SortingLayer() : 0,
                        sprite ? sprite->SortingOrder() : 0))
        return nullptr;
    ring.SetEnabled(true);
    // Done only once Configure has succeeded, because ApplyAlpha now produces the pulse.
    if (breath) breath->SetEnabled(false);
    return &ring;
}

bool ProceduralAttackRangeSigner::Configure(Color color, float minAlphaValue, float maxAlphaValue,
                                            float cycleTimeValue, std::int32_t sortingLayerId,
                                            std::int32_t sortingOrder) {
    if (!EnsureInitialized()) {
        SetEnabled(false);
        return false;
    }
    // The alpha is dropped here, since ApplyAlpha supplies it from minAlpha and maxAlpha.
    baseColor = color.WithAlpha(1);
    cycleTime = std::max(cycleTimeValue, kSmallest);
    minAlpha = Clamp01(minAlphaValue);
    maxAlpha = Clamp01(maxAlphaValue);
    meshRenderer_->SetSortingLayer(sortingLayerId);
    meshRenderer_->SetSortingOrder(sortingOrder);
    // Forced, because the threshold compares alpha alone and would skip a new colour whose alpha
    // is unchanged.
    ApplyAlpha(true);
    return true;
}

bool ProceduralAttackRangeSigner::EnsureInitialized() {
    if (!meshRenderer_) {
        SceneObject* child = Object().FindChild(RenderObjectName);
        if (!child) child = &Object().AddChild(RenderObjectName);
        child->SetLayer(Object().Layer());
        meshRenderer_ = child->GetOrAdd<MeshRenderer>();
    }
    // Runs only while there is no mesh; a later change of segmentCount or radius shows after
    // another call of BuildMesh.
    if (!mesh_) BuildMesh();
    return meshRenderer_->Mesh() != nullptr;
}

void ProceduralAttackRangeSigner::BuildMesh() {
    segmentCount = std::max(segmentCount, kFewestSegments);
    radius = std::max(radius, kSmallest);
    mesh_ = SharedDisc(segmentCount, radius);
    // The renderer gets a bare pointer, so mesh_ has to keep the disc alive; the cache holds it
    // only weakly.
    if (meshRenderer_) meshRenderer_->SetMesh(mesh_.get());
}

void ProceduralAttackRangeSigner::OnEnable() {
    EnsureInitialized();
    ApplyAlpha(true);
}

void ProceduralAttackRangeSigner::ApplyAlpha(bool force) {
    if (!meshRenderer_) return;
    // Whole cycles are dropped, which keeps the angle within one turn. With alphas 0.4 and 0.7 and
    // a cycle of 1 second, the disc has 0.55 at phase 0, 0.7 at 0.25 and 0.4 at 0.75.
    const auto phase = static_cast<float>(std::fmod(Clock().Time() / std::max(cycleTime, kSmallest), 1.0));
    const float alpha = Lerp(minAlpha, maxAlpha, (exact::Sin(phase * 2 * kPi) + 1) / 2);
    // Compared with the alpha last written, not last computed, so slow changes add up until they
    // pass the step.
    if (!force && std::abs(alpha - lastAlpha_) < kVisibleAlphaStep) return;
    lastAlpha_ = alpha;
    static const PropertyId colorProperty = PropertyIdOf("_Color");
    meshRenderer_->OwnMaterial().SetColor(colorProperty, baseColor.WithAlpha(alpha));
}

}  // namespace game
