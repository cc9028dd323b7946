#pragma once

#include "engine/base/curve.h"
#include "engine/base/gradient.h"
#include "engine/base/random.h"
#include "engine/render/renderer.h"
#include "engine/render/sprite.h"

#include <optional>

namespace engine {

// A start value: constant, drawn from a range, or following a curve over the system's duration.
struct ParticleValue {
    float min = 0, max = 0;
    // With keys: its value times a number from the range.
    Curve curve;

    ParticleValue() = default;
    ParticleValue(float constant) : min(constant), max(constant) {}
    ParticleValue(float from, float to) : min(from), max(to) {}
    bool operator==(const ParticleValue&) const = default;
    float Pick(float shareOfDuration, float random) const;
    // The largest value that it can give.
    float Max() const;
};

struct ParticleColor {
    Color min, max;
    // With keys: read at a random place for each particle.
    std::optional<Gradient> gradient;

    ParticleColor() = default;
    ParticleColor(const Color& constant) : min(constant), max(constant) {}
    ParticleColor(const Color& from, const Color& to) : min(from), max(to) {}
    bool operator==(const ParticleColor&) const = default;
    Color Pick(float random) const;
};

struct ParticleBurst {
    float time = 0;
    float minCount = 10, maxCount = 10;
    // 0 = as long as the system runs.
    int cycles = 1;
    float interval = 0.01f;
};

enum class ParticleShape : std::uint8_t {
    // In all directions.
    Point,
    // From within a disc, outwards.
    Circle,
    // From a short base line upwards, spreading.
    Cone,
    // From within a box upwards.
    Box
};
enum class ParticleSheetMode : std::uint8_t {
    // From the first to the last picture over its life.
    OverLife,
    // One picture for its whole life, by its seed.
    BySeed,
};

struct Particle {
    Vector3 position;
    Vector3 velocity;
    // Radians.
    float rotation = 0, angularVelocity = 0;
    float startSize = 1;
    Color startColor;
    float startLife = 1, remainingLife = 1;
    std::uint32_t seed = 0;
};

// Values that replace the start values of emitted particles.
struct ParticleOverrides {
    std::optional<Vector3> position, velocity;
    std::optional<float> rotation, size, life;
    std::optional<Color> color;
    // Adds the shape's offset to a given position.
    bool appliesShape = false;
};

// Small pictures that fly: smoke, sparks, coins. All settings may change at any time; start values then count
// for later particles.
class ParticleSystem : public Renderer {
public:
    // ---- time
    float duration = 5;
    bool isLooping = true;
    float startDelay = 0;
    bool playsOnActivation = true;
    bool usesUnscaledTime = false;
    float simulationSpeed = 1;

    // ---- at the start of a particle
    ParticleValue startLife{5}, startSpeed{5}, startSize{1};
    // Radians.
    ParticleValue startRotation{0};
    ParticleColor startColor{Color::White()};
    // Times the game's gravity of 9.81 downwards.
    float gravity = 0;
    bool simulatesInWorld = false;
    int maxParticles = 1000;

    // ---- emission
    bool emits = true;
    float rate = 10;
    std::vector<ParticleBurst> bursts;

    // ---- shape, in the object's space
    ParticleShape shape = ParticleShape::Point;
    float shapeRadius = 1;
    // Degrees to each side of the cone's axis.
    float shapeAngle = 25;
    Vector3 shapeSize{1, 1, 1};

    // ---- over life
    std::optional<Gradient> colorOverLife;
    std::optional<Curve> sizeOverLife;
    Vector3 forceOverLife;
    bool isForceInWorld = false;
    ParticleValue angularVelocity{0};
    float drag = 0;

    // ---- looks
    int sheetColumns = 1, sheetRows = 1;
    ParticleSheetMode sheetMode = ParticleSheetMode::OverLife;
    engine::Sprite* Sprite() const { return sprite_.Get(); }
    // None: the material's texture, then a soft dot.
    void SetSprite(Ref<engine::Sprite> sprite) { sprite_ = std::move(sprite); }

    // No restart while playing. Children are the systems below this object.
    void Play(bool withChildren = true);
    // Living particles finish.
    void StopEmitting(bool withChildren = true);
    void StopAndClear(bool withChildren = true);
    void Clear(bool withChildren = true);
    // Emitting, or particles are left.
    bool IsPlaying(bool withChildren = false) const;
    bool IsEmitting() const { return isRunning_; }

    // Now, also with `emits` off or while stopped.
    void Emit(int count);
    void Emit(int count, const ParticleOverrides& overrides);

    int LiveCount() const { return static_cast<int>(particles_.size()); }
    std::span<const Particle> Particles() const { return particles_; }
    void SetParticles(std::span<const Particle> particles);

    void OnLiveChanged(bool isLive) override;
    engine::Bounds Bounds() const override;
    void PrepareDraw() override;
    void Draw(DrawSink& sink) override;

private:
    friend class Effects;
    void Advance(float seconds);
    // What falls due between two times of one cycle.
    void EmitDue(float from, float to);
    void Move(float seconds);
    Particle MakeParticle();
    void PickPlace(Vector3& place, Vector3& direction);
    void PutQuad(const Particle& particle, float scale, const Rect& uv, Vector2 shape, Vertex* corners) const;
    template <class Action>
    void ForFamily(bool withChildren, Action action);

    Ref<engine::Sprite> sprite_;
    std::vector<Particle> particles_;
    Random random_;
    bool isRunning_ = false;
    // Since its start, negative during the delay; and the part of a particle that the rate still owes.
    float time_ = 0, owed_ = 0;
};

}  // namespace engine
