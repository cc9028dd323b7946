/*
 * Sends out ripples that take the place of an effect's sprites. On enabling, the effect gathers
 * its sprites, hides them if asked, and late in the frame creates a separate object whose proxy
 * receives the settings and the sprites' places. The proxy builds a child for each ripple with a
 * renderer for each sprite, then derives scale, angle and colour from its own clock on each update
 * until it destroys itself. As it works on copies, the effect may be changed or disabled while a
 * wave is under way.
 */
#include "presentation/effects/force_wave_effect.h"

#include "engine/base/numbers.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/mesh.h"
#include "engine/render/mesh_renderer.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"

#include <map>

namespace game {
namespace {

// At 48 segments each one spans 7.5 degrees of the circle; fewer would show as corners.
constexpr std::int32_t MinimumSegmentCount = 48;

// The ring's profile from the centre outwards.
struct RingKey {
    float radius, alpha, brightness;
};
// Radii must not fall, as each key is joined to the one before it. Vertex colours blend across the
// triangles, so the narrow gap from 0.78 to 0.8 gives the bright band a soft edge, and the alpha
// of 0 at radius 1 lets the rim fade out.
constexpr RingKey kProfile[] = {{0, 0.04f, 0.82f},     {0.64f, 0.04f, 0.82f},  {0.66f, 0.1f, 0.9f},
                                {0.78f, 0.1f, 0.9f},   {0.8f, 0.98f, 1.12f},   {0.89f, 0.98f, 1.12f},
                                {0.91f, 0.22f, 1.04f}, {0.965f, 0.22f, 1.04f}, {0.985f, 0.04f, 1.08f},
                                {1, 0, 1.08f}};

// Of radius 1, and shared by all waves: a ripple scales it, and brings its colour as a property.
Mesh& CreateProceduralWaveMesh(std::int32_t segmentCount) {
    // Kept until the program ends and keyed by the limited count, so that requests for 10 and for
    // 48 segments share one mesh.
    static std::map<std::uint32_t, std::unique_ptr<Mesh>> meshes;
    const auto segments = static_cast<std::uint32_t>(std::max(MinimumSegmentCount, segmentCount));
    // A new count gets an empty slot here, which is filled through this same reference further
    // down.
    std::unique_ptr<Mesh>& mesh = meshes[segments];
    if (mesh) return *mesh;

    std::vector<Vector3> positions;
    std::vector<Color> colors;
    std::vector<std::uint32_t> triangles;
    // With 720 segments the 10 keys give 7200 vertices. Those of the first key all lie in the
    // centre, so half of the triangles next to it have no area.
    for (std::uint32_t ring = 0; ring < std::size(kProfile); ++ring) {
        const RingKey& key = kProfile[ring];
        for (std::uint32_t segment = 0; segment < segments; ++segment) {
            const float angle = static_cast<float>(segment) / static_cast<float>(segments) * 2 * kPi;
            positions.emplace_back(Vector2{std::cos(angle), std::sin(angle)} * key.radius);
            colors.push_back({key.brightness, key.brightness, key.brightness, key.alpha});
            // The remainder closes the circle: after segment 47 of 48 comes segment 0 of the same
            // ring.
            const std::uint32_t here = ring * segments + segment,
                                next = ring * segments + (segment + 1) % segments;
            // The first ring has none inside it, and its unsigned indices would wrap round when
            // segments is taken off.
            if (ring > 0)
                triangles.insert(triangles.end(),
                                 {here - segments, here, next - segments, next - segments, here, next});
        }
    }
    mesh = std::make_unique<Mesh>("ProceduralForceWave");
    mesh->SetVertices(positions);
    mesh->SetColors(std::span<const Color>(colors));
    mesh->SetTriangles(std::span<const std::uint32_t>(triangles));
    mesh->RecalculateBounds();
    return *mesh;
}

// A divisor near zero leaves the value as it is, so that an axis scaled flat gives no infinite
// scale.
float SafeDivide(float value, float divisor) {
    return ApproximatelyZero(divisor) ? value : value / divisor;
}

Vector3 DivideScale(Vector3 value, Vector3 divisor) {
    return {SafeDivide(value.x, divisor.x), SafeDivide(value.y, divisor.y), SafeDivide(value.z, divisor.z)};
}

// A size no longer than 0.01 counts as unset. Then the sprite's own size is used, and 1 by 1 if
// there is no sprite either.
Vector2 ResolveVisualSize(const SpriteRenderer& renderer) {
    if (renderer.Size().SquaredLength() > 0.0001f) return renderer.Size();
    return renderer.Sprite() ? renderer.Sprite()->Size() : Vector2::One();
}

// A sprite of the effect, as it lies relative to the visual root.
struct ForceWaveRendererTemplate {
    // Only a reference: the templates are used up within SpawnVisualProxy, and the proxy keeps
    // none of them.
    const SpriteRenderer& Source;
    Vector2 VisualSize;
    Vector3 LocalPosition;
    Quaternion LocalRotation;
    Vector3 LocalScale;

    // Turns the sprite's world pose into one relative to the root, which the proxy's object then
    // stands in for. A world scale of 6 under a root of 2 becomes 3.
    static ForceWaveRendererTemplate Create(const SpriteRenderer& renderer, const engine::Transform& root) {
        const engine::Transform& own = renderer.Transform();
        return {renderer, ResolveVisualSize(renderer), root.PointToLocal(own.Position()),
                root.Rotation().Inverse() * own.Rotation(), DivideScale(own.WorldScale(), root.WorldScale())};
    }
};

// One wave on its way.
class ForceWaveEffectProxy : public Component {
public:
    // The life span must be above 0, since each update divides by it. Applying progress 0 sets the
    // opening scale and leaves every ripple invisible until the first update.
    void Initialize(const ForceWaveSettings& config, float lifeSpan,
                    std::span<const ForceWaveRendererTemplate> rendererTemplates) {
        config_ = config;
        lifeSpan_ = lifeSpan;
        CreateLayers(rendererTemplates);
        Apply(0);
    }

    void OnUpdate() override {
        elapsed_ += Clock().Delta();
        // A long frame may overshoot: with a life span of 1, a step from 0.95 to 1.1 still applies
        // progress 1 before the object goes.
        Apply(Clamp01(elapsed_ / lifeSpan_));
        if (elapsed_ >= lifeSpan_) World().Destroy(Object());
    }

private:
    struct Part {
        Ref<Renderer> renderer;
        // The sprite's colour at the start. Each frame is worked out from it and not from the
        // colour last painted, or the fading would pile up.
        Color baseColor;
    };
    struct LayerRuntime {
        Ref<SceneObject> root;
        std::vector<Part> parts;
    };

    void CreateLayers(std::span<const ForceWaveRendererTemplate> rendererTemplates) {
        // A count set from code may be 0 or less; one ripple is made even then.
        for (std::int32_t index = 0; index < std::max(1, config_.rippleCount); ++index) {
            LayerRuntime& layer =
                layers_.emplace_back(LayerRuntime{Object().AddChild(Format("Ripple_{0}", index))});
            for (const ForceWaveRendererTemplate& original : rendererTemplates)
                layer.parts.push_back({CreatePart(original, *layer.root, index), original.Source.Color()});
        }
    }

    Renderer& CreatePart(const ForceWaveRendererTemplate& original, SceneObject& ripple,
                         std::int32_t index) const {
        const SpriteRenderer& source = original.Source;
        SceneObject& object = ripple.AddChild(Format("{0}_{1}", source.Name(), index));
        object.SetLayer(source.Object().Layer());
        object.Transform().SetLocalPosition(original.LocalPosition);
        object.Transform().SetLocalRotation(original.LocalRotation);
        Vector3 scale = original.LocalScale;
        Renderer* renderer = nullptr;
        if (config_.forceLegacySpriteWave) {
            renderer = &object.Add<SpriteRenderer>([&](SpriteRenderer& copy) { copy.CopyLookFrom(source); });
        } else {
            const Vector2 half = original.VisualSize / 2;
            // The ring has radius 1, so half the size stretches it to the sprite's extent: a
            // sprite of 4 by 2 gives 2 and 1, an ellipse.
            scale = scale * Vector3{std::max(0.01f, half.x), std::max(0.01f, half.y), 1};
            renderer = &object.Add<MeshRenderer>([&](MeshRenderer& ring) {
                ring.SetMesh(CreateProceduralWaveMesh(config_.proceduralSegmentCount));
            });
        }
        object.Transform().SetLocalScale(scale);
        renderer->SetSortingLayer(source.SortingLayer());
        // With a source order of 10 and a step of -1, three ripples get 10, 9 and 8, so later ones
        // lie beneath earlier ones.
        renderer->SetSortingOrder(source.SortingOrder() + index * config_.sortingOrderStep);
        return *renderer;
    }

    // Sets the whole look from the progress alone; nothing carries over from the frame before.
    void Apply(float progress) {
        const auto count = static_cast<float>(layers_.size());
        for (std::size_t i = 0; i < layers_.size(); ++i) {
            const auto index = static_cast<float>(i);
            const float delay = Clamp01(config_.rippleDelay * index);
            // Each ripple squeezes its course into the time left after its delay, so that all end
            // together. With a delay of 0.14 the third starts at 0.28, and at progress 0.64 it is
            // at 0.36 / 0.72 = 0.5. The lower limit avoids a division by zero when the delay is 1.
            const float time = Clamp01((progress - delay) / std::max(1 - delay, 0.0001f));
            // From 0 for the first ripple to 1 for the last.
            const float rank = count > 1 ? index / (count - 1) : 0;
            layers_[i].root->Transform().SetLocalScale({ScaleAt(time, index, rank), 1});
            layers_[i].root->Transform().SetLocalAngle(time * config_.rotationOverLifetime);

            // For three ripples the bases are 1, 0.75 and 0.5; a falloff of 0.75 makes them about
            // 1, 0.81 and 0.59.
            const float falloff = std::pow(1 - index / (count + 1), config_.rippleAlphaFalloff);
            // A ripple that hasn't begun must be hidden here, because at time 0 the alpha curve
            // may already be high, 0.92 by default.
            const float alpha = progress > delay ? falloff * Clamp01(config_.alphaCurve.Evaluate(time)) *
                                                       config_.alphaMultiplier
                                                 : 0;
            // The tint's own alpha plays no part: the sprite's is used, and limited to 1 as the
            // multiplier may exceed it.
            for (const Part& part : layers_[i].parts)
                Paint(*part.renderer, LerpUnclamped(part.baseColor, config_.rippleTint, rank)
                                          .WithAlpha(Clamp01(alpha * part.baseColor.a)));
        }
    }

    // Later ripples start smaller: with a start of 0.18 and a step of 0.22, the middle one of
    // three starts at 0.07 and the last at 0. The end is limited to 1, the size of the sprites.
    // The pulse dies away as time nears 1, and the index shifts its phase so that the ripples
    // don't swell in step.
    Vector2 ScaleAt(float time, float index, float rank) const {
        const float lag = rank * config_.rippleScaleStep;
        const Vector2 start{std::max(0.0f, config_.startScaleMultiplier.x - lag),
                            std::max(0.0f, config_.startScaleMultiplier.y - lag)};
        const Vector2 end{Clamp01(config_.endScaleMultiplier.x), Clamp01(config_.endScaleMultiplier.y)};
        const float pulse = (1 - time) * config_.pulseAmplitude *
                            std::sin((index * 0.08f + time) * 2 * kPi * config_.pulseFrequency);
        return LerpUnclamped(start, end, Clamp01(config_.scaleCurve.Evaluate(time))) * (1 + pulse);
    }

    // The cast holds because CreatePart chose the renderer's type by the same flag, and the
    // proxy's copy of the settings doesn't change after Initialize.
    void Paint(Renderer& renderer, const Color& color) {
        if (config_.forceLegacySpriteWave)
            static_cast<SpriteRenderer&>(renderer).SetColor(color);
        else
            ApplyProceduralColor(renderer, color);
    }

    void ApplyProceduralColor(Renderer& renderer, const Color& color) {
        static const PropertyId kColor = PropertyIdOf("_Color");
        tint_.SetColor(kColor, color);
        renderer.ApplyProperties(tint_);
    }

    ForceWaveSettings config_;
    std::vector<LayerRuntime> layers_;
    PropertySet tint_;
    float lifeSpan_ = 1, elapsed_ = 0;
};

// Only loaded values pass through here. Settings changed later from code don't, which is why the
// proxy and the mesh builder limit some of them again.
void KeepWithinBounds(ForceWaveEffect& wave) {
    wave.rippleCount = std::max(1, wave.rippleCount);
    wave.rippleDelay = Clamp01(wave.rippleDelay);
    wave.proceduralSegmentCount = std::max(MinimumSegmentCount, wave.proceduralSegmentCount);
    for (float* value : {&wave.rippleScaleStep, &wave.rippleAlphaFalloff, &wave.alphaMultiplier,
                         &wave.pulseAmplitude, &wave.pulseFrequency})
        *value = std::max(0.0f, *value);
}

}  // namespace

REGISTER_TYPE(ForceWaveEffect)
    .Base<LifeSpan>()
    .Field("visualRoot", &ForceWaveEffect::visualRoot)
    .Field("includeChildrenRenderers", &ForceWaveEffect::includeChildrenRenderers)
    .Field("hideSourceWhilePlaying", &ForceWaveEffect::hideSourceWhilePlaying)
    .Field("rippleCount", &ForceWaveEffect::rippleCount)
    .Field("rippleDelay", &ForceWaveEffect::rippleDelay)
    .Field("rippleScaleStep", &ForceWaveEffect::rippleScaleStep)
    .Field("rippleAlphaFalloff", &ForceWaveEffect::rippleAlphaFalloff)
    .Field("rippleTint", &ForceWaveEffect::rippleTint)
    .Field("sortingOrderStep", &ForceWaveEffect::sortingOrderStep)
    .Field("alphaMultiplier", &ForceWaveEffect::alphaMultiplier)
    .Field("startScaleMultiplier", &ForceWaveEffect::startScaleMultiplier)
    .Field("endScaleMultiplier", &ForceWaveEffect::endScaleMultiplier)
    .Field("scaleCurve", &ForceWaveEffect::scaleCurve)
    .Field("alphaCurve", &ForceWaveEffect::alphaCurve)
    .Field("pulseAmplitude", &ForceWaveEffect::pulseAmplitude)
    .Field("pulseFrequency", &ForceWaveEffect::pulseFrequency)
    .Field("rotationOverLifetime", &ForceWaveEffect::rotationOverLifetime)
    .Field("forceLegacySpriteWave", &ForceWaveEffect::forceLegacySpriteWave)
    .Field("proceduralSegmentCount", &ForceWaveEffect::proceduralSegmentCount)
    .Loaded(KeepWithinBounds);
// An open root is filled in by AutoAssignVisualRoot when the effect is enabled.
MAY_STAY_EMPTY(ForceWaveEffect, "visualRoot");

// The sprites must be gathered before they are hidden, as SetSourceVisible goes through the
// gathered list.
void ForceWaveEffect::OnEnable() {
    LifeSpan::OnEnable();
    CacheTargets();
    if (hideSourceWhilePlaying) SetSourceVisible(false);
    spawnPending_ = true;
}

// Not at once: whoever plays the effect still places, scales and tints it after enabling it.
void ForceWaveEffect::OnLateUpdate() {
    // Clearing the flag in the same step gives one wave for each enabling, however many late
    // updates follow.
    if (std::exchange(spawnPending_, false)) SpawnVisualProxy();
}

// Disabled before its late update, the effect sends out no wave; one already under way goes on.
void ForceWaveEffect::OnDisable() {
    spawnPending_ = false;
    if (sourceHidden_) SetSourceVisible(true);
}

// A root that is set, by hand or by an earlier enabling, is kept.
void ForceWaveEffect::AutoAssignVisualRoot() {
    if (!visualRoot)
        visualRoot = Object().ChildCount() > 0 && !TryGet<SpriteRenderer>() ? Object().Child(0) : Object();
}

void ForceWaveEffect::CacheTargets() {
    AutoAssignVisualRoot();
    const std::vector<SpriteRenderer*> found = includeChildrenRenderers
                                                   ? visualRoot->GetAllBelow<SpriteRenderer>(true)
                                                   : visualRoot->GetAll<SpriteRenderer>();
    sourceRenderers_.assign(found.begin(), found.end());
}

// Sprites destroyed since they were gathered are skipped. The flag tells OnDisable whether there
// is hiding to undo.
void ForceWaveEffect::SetSourceVisible(bool isVisible) {
    for (const Ref<SpriteRenderer>& source : sourceRenderers_)
        if (source) source->SetEnabled(isVisible);
    sourceHidden_ = !isVisible;
}

void ForceWaveEffect::SpawnVisualProxy() {
    if (!visualRoot || sourceRenderers_.empty()) return;
    const engine::Transform& root = visualRoot->Transform();
    SceneObject& wave = World().Create(Name() + "_Runtime");
    wave.Transform().SetPositionAndRotation(root.Position(), root.Rotation());
    wave.Transform().SetLocalScale(root.WorldScale());
    std::vector<ForceWaveRendererTemplate> rendererTemplates;
    for (const Ref<SpriteRenderer>& source : sourceRenderers_)
        if (source) rendererTemplates.push_back(ForceWaveRendererTemplate::Create(*source, root));
    // Passes the effect as its settings, which the proxy copies. The lower limit keeps a life span
    // of 0 from becoming a divisor.
    wave.Add<ForceWaveEffectProxy>().Initialize(*this, std::max(0.01f, lifeSpan), rendererTemplates);
}

}  // namespace game
