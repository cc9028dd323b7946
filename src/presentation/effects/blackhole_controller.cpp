/*
 * Collects the black holes reported between two updates and bends the field's picture around them
 * with one quad that covers the whole view. AddBlackhole fills a list, OnUpdate converts it to
 * view coordinates through the feature's Send and empties it, and Draw later uses the values that
 * were sent. A hole therefore has to be reported again for every frame in which it should show.
 * ClearBlackhole suppresses the reports until ResumeBlackhole.
 */
#include "presentation/effects/blackhole_controller.h"

#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/draw_list.h"
#include "engine/render/material.h"
#include "engine/render/property_set.h"
#include "engine/render/sorting_layers.h"

namespace game {

REGISTER_TYPE(BlackholeController)
    .Field("radius", &BlackholeController::radius)
    .Field("distortStrength", &BlackholeController::distortStrength)
    .Field("falloff", &BlackholeController::falloff)
    .Field("edgeGlow", &BlackholeController::edgeGlow)
    .Field("distortMaterial", &BlackholeController::distortMaterial);

namespace {

// The shader's arrays and the ones filled in Send share this size, and AddBlackhole keeps the list
// within it.
constexpr std::size_t kMost = BlackholeController::MaxBlackholes;

// Within a hole's radius the picture is pulled inwards and twisted, darkens toward the middle and glows at
// the rim. Distances are shares of the view's width.
[[maybe_unused]] const Shader& kDistortShader =
    Shader::Add({.name = "Effects/BlackHoleDistort",
                 .properties = {{"_MainTex", Ref<Texture>()},
                                {"_BlackholeCount", std::int32_t{0}},
                                {"_BlackHolePositions", std::vector<Vector4>(kMost)},
                                {"_Radii", std::vector<float>(kMost)},
                                {"_DistortStrengths", std::vector<float>(kMost)},
                                {"_Falloffs", std::vector<float>(kMost)},
                                {"_EdgeGlows", std::vector<float>(kMost)},
                                {"_Aspect", 1.0f}},
                 .fragment = R"(
vec4 Shade() {
    vec2 toSquare = vec2(1.0, 1.0 / _Aspect);
    vec2 shift = vec2(0.0);
    float shade = 1.0, glow = 0.0;
    for (int i = 0; i < _BlackholeCount; ++i) {
        vec2 away = (vUv0.xy - _BlackHolePositions[i].xy) * toSquare;
        float share = length(away) / max(_Radii[i], 0.0001);
        if (share >= 1.0) continue;
        float pull = _DistortStrengths[i] * pow(1.0 - share, 1.0 + _Falloffs[i]);
        shift += (away * 0.6 + vec2(-away.y, away.x)) * pull;
        shade *= 1.0 - min(0.5 * pull, 0.7);
        glow += _EdgeGlows[i] * min(_DistortStrengths[i], 1.0) * 0.25 * smoothstep(0.2, 0.0, abs(share - 0.8));
    }
    // vUv1 is the share of the picture that the camera covers.
    vec3 behind = texture(_MainTex, vScreen + shift / toSquare * vUv1).rgb;
    return vec4(behind * shade + vec3(0.55, 0.3, 1.0) * glow, 1.0);
}
)"});

}  // namespace

// Draws the field's picture once more, through the material, in frames that have a black hole. Bars, numbers
// and the interface come after it, and stay readable.
class BlackholeController::BlackHoleDistortFeature : public Drawable {
public:
    // The controller's own reference is kept, not a copy, so a material assigned after
    // construction is still picked up in Draw.
    explicit BlackHoleDistortFeature(const Ref<Material>& material) : material_(material) {
        // The highest order puts the quad at the end of its sorting layer, after the things whose
        // picture it bends.
        item_.sortingLayer = sorting_layers::IdOf("FG");
        item_.order = std::numeric_limits<std::int32_t>::max();
        item_.isAlwaysVisible = true;
    }

    void Enter(const BlackholeController& controller) {
        item_.Enter(controller.Object(), controller.InstanceId());
    }
    void Leave() { item_.Leave(); }

    void Send(std::span<const BlackholeParams> holes, const Camera* camera) {
        // Without a camera nothing can be projected, so the count drops to 0 and Draw skips the
        // frame.
        count_ = camera ? holes.size() : 0;
        values_.SetInt(PropertyIdOf("_BlackholeCount"), static_cast<std::int32_t>(count_));
        if (count_ == 0) return;
        for (std::size_t i = 0; i < count_; ++i) {
            const Vector3 seen = camera->WorldToViewport(holes[i].position);
            positions_[i] = {seen.x, seen.y, seen.z, 0};
            radii_[i] = WorldRadiusToScreenRadius(holes[i].position, holes[i].radius, *camera);
            // The shader weakens the pull toward the rim: strength 1.5 and falloff 0.5 give 1.5 *
            // 0.5^1.5, about 0.53, halfway out, which darkens the picture there to about 0.73.
            strengths_[i] = holes[i].distortStrength;
            falloffs_[i] = holes[i].falloff;
            edgeGlows_[i] = holes[i].edgeGlow;
        }
        // The arrays go over whole. Entries past the count may be left from earlier frames, but
        // the shader's loop stops at the count.
        values_.SetVectors(PropertyIdOf("_BlackHolePositions"), positions_);
        values_.SetFloats(PropertyIdOf("_Radii"), radii_);
        values_.SetFloats(PropertyIdOf("_DistortStrengths"), strengths_);
        values_.SetFloats(PropertyIdOf("_Falloffs"), falloffs_);
        values_.SetFloats(PropertyIdOf("_EdgeGlows"), edgeGlows_);
        // The shader divides vertical distances by this to measure them in view widths, like the
        // radii. At an aspect of 2, half the view's height counts as 0.25.
        values_.SetFloat(PropertyIdOf("_Aspect"), camera->Aspect());
    }

    void Draw(DrawSink& sink) override {
        const Camera* camera = sink.ViewedBy();
        const Material* material = material_.Get();
        // Cameras of other kinds are skipped, so they don't apply the distortion again.
        if (count_ == 0 || !material || !camera || camera->kind != CameraKind::Base) return;
        constexpr Vector2 kCorners[] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}};
        Vertex* vertex =
            sink.AddQuads({.texture = &Texture::Background(), .material = material, .properties = &values_},
                          1)
                .data();
        // Each corner doubles as a texture coordinate, which lets the shader compare it directly
        // with the holes' viewport positions. The viewport's size goes along to scale the shift to
        // the camera's part of the picture.
        for (const Vector2 corner : kCorners)
            *vertex++ = {camera->ViewportToWorld({corner, camera->nearPlane + 1}),
                         {},
                         {corner.x, corner.y},
                         camera->viewport.Size()};
    }

    std::size_t Count() const { return count_; }

private:
    // It refers to a member of the controller, which owns this feature and so has to outlive it.
    const Ref<Material>& material_;
    DrawItem item_{*this};
    PropertySet values_;
    std::size_t count_ = 0;
    std::array<Vector4, kMost> positions_{};
    std::array<float, kMost> radii_{}, strengths_{}, falloffs_{}, edgeGlows_{};
};

BlackholeController::BlackholeController()
    : distortFeature_(std::make_unique<BlackHoleDistortFeature>(distortMaterial)) {}
BlackholeController::~BlackholeController() = default;

// Reports beyond the 64th in a frame are dropped without notice. While cleared, reports are still
// taken in, but OnUpdate discards them.
void BlackholeController::AddBlackhole(Vector3 position, float worldRadius, float strength, float holeFalloff,
                                       float glow) {
    if (blackholeList_.size() < MaxBlackholes)
        blackholeList_.push_back({position, worldRadius, strength, holeFalloff, glow});
}

// A pending idle request is forgotten too, or it could clear the controller again after a resume.
void BlackholeController::ClearBlackhole() {
    isClear_ = true;
    clearWhenIdleRequestFrame_.reset();
    blackholeList_.clear();
}

void BlackholeController::ResumeBlackhole() {
    isClear_ = false;
    clearWhenIdleRequestFrame_.reset();
}

// The rim is taken along the camera's right, so the distance is a share of the width. In an
// orthographic view 20 units wide, a radius of 2 gives 0.1.
float BlackholeController::WorldRadiusToScreenRadius(Vector3 worldPosition, float worldRadius,
                                                     const Camera& camera) {
    const Vector3 rim = worldPosition + camera.Transform().Right() * worldRadius;
    return Distance(camera.WorldToViewport(worldPosition).XY(), camera.WorldToViewport(rim).XY());
}

std::size_t BlackholeController::DrawnCount() const {
    return distortFeature_->Count();
}

void BlackholeController::OnEnable() {
    distortFeature_->Enter(*this);
}

void BlackholeController::OnDisable() {
    distortFeature_->Leave();
}

void BlackholeController::OnUpdate() {
    // The list is emptied before Send rather than Send being skipped, so that the count falls to 0
    // and the last holes don't stay on screen.
    if (isClear_) blackholeList_.clear();
    distortFeature_->Send(blackholeList_, World().Module<Cameras>().Main());
    // For a request in frame 10, frame 11 is still spared and frame 12 is the first that can
    // clear. Frames with holes put it off further.
    if (blackholeList_.empty() && clearWhenIdleRequestFrame_ &&
        Clock().Frame() > *clearWhenIdleRequestFrame_ + 1)
        ClearBlackhole();
    // Send has copied what it needs, so the list starts empty for the next round of reports.
    blackholeList_.clear();
}

}  // namespace game
