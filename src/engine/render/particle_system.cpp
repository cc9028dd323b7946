/*
 * Simulates a cloud of particles and draws each as one quad. Play sets the clock; Advance moves
 * the living particles and then lets EmitDue work out how many new ones the passed time owes,
 * which Emit adds with random starting values. Draw only reads the result. Positions and
 * velocities are in the world's or the object's space, as simulatesInWorld says, and code that
 * touches them has to respect that. Emitting and living are separate: a stopped system goes on
 * moving what it has.
 */
#include "engine/render/particle_system.h"

#include "engine/base/numbers.h"
#include "engine/base/scratch_list.h"
#include "engine/render/effects.h"
#include "engine/scene/object.h"

namespace engine {
namespace {

constexpr float kGravity = 9.81f;

// Stands in where neither sprite nor material has a picture: a dot that fades to its rim.
Texture& SoftDot() {
    // Made on first use and then kept. Pixel centres are mapped to the range -1 to 1, so that in a
    // row of 32 the outermost lie at -0.97 and 0.97, and the opacity follows from 1 minus the
    // distance to the middle.
    static const std::unique_ptr<Texture> dot = [] {
        constexpr int kSide = 32;
        std::vector<Color32> pixels;
        for (int i = 0; i < kSide * kSide; ++i) {
            const float x = (static_cast<float>(i % kSide) + 0.5f) / kSide * 2 - 1;
            const float y = (static_cast<float>(i / kSide) + 0.5f) / kSide * 2 - 1;
            pixels.push_back(ToColor32(Color::White().WithAlpha(SmoothStep(1 - std::sqrt(x * x + y * y)))));
        }
        return std::make_unique<Texture>("SoftDot", kSide, kSide, pixels);
    }();
    return *dot;
}

}  // namespace

// The random number chooses between min and max, and a curve with keys scales the result: min 2,
// max 4, random 0.5 and a curve value of 0.5 give 1.5.
float ParticleValue::Pick(float shareOfDuration, float random) const {
    const float picked = min + (max - min) * random;
    return curve.keys.empty() ? picked : picked * curve.Evaluate(shareOfDuration);
}
float ParticleValue::Max() const {
    const float largest = std::max(min, max);
    if (curve.keys.empty()) return largest;
    float peak = curve.keys.front().value;
    for (const CurveKey& key : curve.keys) peak = std::max(peak, key.value);
    // Min 2, max 4 and keys of 0.5 and 1.5 give 4 * 1.5 = 6.
    return largest * peak;
}
Color ParticleColor::Pick(float random) const {
    // The gradient is sampled at a random place, not by time.
    return gradient ? gradient->Evaluate(random) : LerpUnclamped(min, max, random);
}

template <class Action>
void ParticleSystem::ForFamily(bool withChildren, Action action) {
    if (!withChildren) return action(*this);
    ScratchList<ParticleSystem*> family;
    Object().CollectBelow(*family, true);
    for (ParticleSystem* system : family) action(*system);
}

void ParticleSystem::OnLiveChanged(bool isLive) {
    Renderer::OnLiveChanged(isLive);
    std::vector<ParticleSystem*>& live = World().Module<Effects>().particles_;
    if (isLive) {
        live.push_back(this);
        if (playsOnActivation) Play(false);
    } else {
        std::erase(live, this);
        StopAndClear(false);
    }
}

void ParticleSystem::Play(bool withChildren) {
    ForFamily(withChildren, [](ParticleSystem& system) {
        // A running system is left alone, so playing it again doesn't set its clock back.
        if (system.isRunning_ || !system.IsActiveAndEnabled()) return;
        system.isRunning_ = true;
        // The delay is a negative clock: with a delay of 2, two simulated seconds pass before
        // time_ reaches 0, where the rate begins to count.
        system.time_ = -system.startDelay;
        system.owed_ = 0;
    });
}
void ParticleSystem::StopEmitting(bool withChildren) {
    // Living particles stay and age in Advance until their life runs out.
    ForFamily(withChildren, [](ParticleSystem& system) { system.isRunning_ = false; });
}
void ParticleSystem::Clear(bool withChildren) {
    ForFamily(withChildren, [](ParticleSystem& system) { system.particles_.clear(); });
}
void ParticleSystem::StopAndClear(bool withChildren) {
    StopEmitting(withChildren);
    Clear(withChildren);
}
bool ParticleSystem::IsPlaying(bool withChildren) const {
    if (isRunning_ || !particles_.empty()) return true;
    if (!withChildren) return false;
    for (const ParticleSystem* system : Object().GetAllBelow<ParticleSystem>())
        if (system->isRunning_ || !system->particles_.empty()) return true;
    return false;
}

void ParticleSystem::PickPlace(Vector3& place, Vector3& direction) {
    // Angles are measured from straight up, clockwise: 0 gives (0, 1) and 90 degrees give (1, 0).
    const auto turned = [](float angle) { return Vector3{std::sin(angle), std::cos(angle), 0}; };
    switch (shape) {
        case ParticleShape::Point:
            place = {};
            direction = turned(random_.Unit() * 2 * kPi);
            return;
        case ParticleShape::Circle: {
            const Vector2 inside = random_.InsideUnitCircle();
            place = Vector3(inside * shapeRadius);
            const Vector2 outwards = inside.Normalized();
            // The exact middle has no outward direction, so up stands in.
            direction = outwards == Vector2{} ? Vector3{0, 1, 0} : Vector3(outwards);
            return;
        }
        case ParticleShape::Cone: {
            const float side = random_.Range(-1.0f, 1.0f);
            place = {side * shapeRadius, 0, 0};
            // From the base's edge the particles lean outwards, so that the sides stay straight.
            const float lean = shapeRadius > 0 ? side : random_.Range(-1.0f, 1.0f);
            // With a shapeAngle of 30, a particle at the right edge leans 30 degrees to the right,
            // one halfway there 15. A radius of 0 has no edge, so the lean is then drawn on its
            // own.
            direction = turned(lean * shapeAngle * kPi / 180);
            return;
        }
        case ParticleShape::Box:
            place = {(random_.Unit() - 0.5f) * shapeSize.x, (random_.Unit() - 0.5f) * shapeSize.y,
                     (random_.Unit() - 0.5f) * shapeSize.z};
            direction = {0, 1, 0};
            return;
    }
}

Particle ParticleSystem::MakeParticle() {
    // Tells where on their curves the start values are read. Clamped, because time_ is negative
    // during the delay and already past the end while Advance closes a cycle: 2.5 of 2 seconds
    // counts as 1.
    const float share = duration > 0 ? Clamp01(time_ / duration) : 0;
    Particle particle;
    // Fixed for life, so that a sheet read by seed keeps its frame.
    particle.seed = static_cast<std::uint32_t>(random_.Next() >> 32);
    Vector3 direction;
    PickPlace(particle.position, direction);
    particle.velocity = direction * startSpeed.Pick(share, random_.Unit());
    particle.startLife = particle.remainingLife = startLife.Pick(share, random_.Unit());
    particle.startSize = startSize.Pick(share, random_.Unit());
    particle.rotation = startRotation.Pick(share, random_.Unit());
    particle.angularVelocity = angularVelocity.Pick(share, random_.Unit());
    particle.startColor = startColor.Pick(random_.Unit());
    // Up to here all is in the object's space. The velocity is only turned, so the object's scale
    // doesn't change it. Angle gives degrees, while rotation is in radians.
    if (simulatesInWorld) {
        particle.position = Transform().PointToWorld(particle.position);
        particle.velocity = Transform().Rotation() * particle.velocity;
        particle.rotation += Transform().Angle() * kPi / 180;
    }
    return particle;
}

void ParticleSystem::Emit(int count) {
    Emit(count, {});
}

void ParticleSystem::Emit(int count, const ParticleOverrides& overrides) {
    // Stops without notice at the limit: with 98 of 100 alive, a count of 5 adds 2.
    for (int i = 0; i < count && LiveCount() < maxParticles; ++i) {
        Particle particle = MakeParticle();
        if (overrides.position) {
            // The given position is in the space of the simulation. With appliesShape the particle
            // keeps its offset from the emitter: an emitter at x = 5, a particle at 6 and a given
            // 10 make 11.
            const Vector3 origin = simulatesInWorld ? Transform().Position() : Vector3{};
            const Vector3 offset = overrides.appliesShape ? particle.position - origin : Vector3{};
            particle.position = *overrides.position + offset;
        }
        if (overrides.velocity) particle.velocity = *overrides.velocity;
        if (overrides.rotation) particle.rotation = *overrides.rotation;
        if (overrides.size) particle.startSize = *overrides.size;
        // Both are set together, because the age is worked out from their ratio.
        if (overrides.life) particle.startLife = particle.remainingLife = *overrides.life;
        if (overrides.color) particle.startColor = *overrides.color;
        particles_.push_back(particle);
    }
}

void ParticleSystem::SetParticles(std::span<const Particle> particles) {
    particles_.assign(particles.begin(), particles.end());
}

void ParticleSystem::Advance(float seconds) {
    seconds *= simulationSpeed;
    if (seconds <= 0) return;
    // Moving comes before emitting, so that new particles are first shown where they were born. It
    // also comes before the test of isRunning_, or the last particles of a stopped system would
    // hang still.
    Move(seconds);
    if (!isRunning_) return;
    float from = time_;
    time_ += seconds;
    // A long frame may hold several short cycles; the rest of an absurd number is dropped.
    for (int cycle = 0; time_ >= duration && cycle < 100; ++cycle) {
        // Emits up to the end of the cycle and then wraps the clock. With a duration of 2, a step
        // from 1.5 to 2.5 covers 1.5 to 2 here and 0 to 0.5 in the call after the loop.
        EmitDue(from, duration);
        // A duration of 0 ends even a looping system, since subtracting it would not bring time_
        // down.
        if (!isLooping || duration <= 0) {
            isRunning_ = false;
            return;
        }
        from = 0;
        time_ -= duration;
    }
    EmitDue(from, time_);
}

void ParticleSystem::EmitDue(float from, float to) {
    if (!emits) return;
    // Time before 0 is the delay and owes nothing: from -0.1 to 0.2 at a rate of 10 makes 2.
    // Fractions wait in owed_, so 3.2 emits 3 and carries 0.2 into the next frame.
    if (to > 0) owed_ += rate * (to - std::max(from, 0.0f));
    int due = ToInt32(static_cast<double>(owed_));
    owed_ -= static_cast<float>(due);
    for (const ParticleBurst& burst : bursts) {
        // Each cycle's bursts at `time`, `time + interval` and so on.
        const float interval = std::max(burst.interval, 0.001f);
        // The stretch includes its start but not its end, so a burst on the border fires once.
        // With time 0, interval 0.5 and a stretch from 0.4 to 1.1, first is 1 and the bursts at
        // 0.5 and 1.0 fire; the next stretch begins with number 3.
        const int first = std::max(CeilToInt((from - burst.time) / interval), 0);
        // Without a number of cycles only the stretch's end stops the loop, which is why the
        // interval must stay above 0.
        const int most = burst.cycles > 0 ? burst.cycles : INT32_MAX;
        for (int i = first; i < most && burst.time + static_cast<float>(i) * interval < to; ++i)
            due += RoundToInt(random_.Range(burst.minCount, burst.maxCount));
    }
    if (due > 0) Emit(due);
}

void ParticleSystem::Move(float seconds) {
    if (particles_.empty()) return;
    // Gravity points down in the world, so for particles in the object's space it is turned back
    // by the object's rotation.
    const Quaternion toLocal = simulatesInWorld ? Quaternion::Identity() : Transform().Rotation().Inverse();
    Vector3 pull = toLocal * Vector3{0, -kGravity * gravity, 0};
    // When both flags name the same space, the force fits as it is; otherwise it is turned from
    // one into the other.
    if (simulatesInWorld == isForceInWorld)
        pull += forceOverLife;
    else
        pull += simulatesInWorld ? Transform().Rotation() * forceOverLife : toLocal * forceOverLife;
    // The exponential makes slowing independent of the frame length: two steps of 0.1 seconds slow
    // as much as one of 0.2.
    const float slowing = drag > 0 ? std::exp(-drag * seconds) : 1;
    std::erase_if(particles_, [&](Particle& particle) {
        particle.remainingLife -= seconds;
        particle.velocity = (particle.velocity + pull * seconds) * slowing;
        particle.position += particle.velocity * seconds;
        particle.rotation += particle.angularVelocity * seconds;
        return particle.remainingLife <= 0;
    });
}

engine::Bounds ParticleSystem::Bounds() const {
    const Vector3 origin = Transform().Position();
    if (particles_.empty()) return {origin, {}};
    Vector3 min, max;
    float largest = 0;
    for (std::size_t i = 0; i < particles_.size(); ++i) {
        const Particle& particle = particles_[i];
        const Vector3 p = simulatesInWorld ? particle.position : Transform().PointToWorld(particle.position);
        // The first particle starts the box; zeros would stretch it to the world's origin.
        if (i == 0) min = max = p;
        min = {std::min(min.x, p.x), std::min(min.y, p.y), std::min(min.z, p.z)};
        max = {std::max(max.x, p.x), std::max(max.y, p.y), std::max(max.z, p.z)};
        largest = std::max(largest, particle.startSize);
    }
    // Half a diagonal; growth over life at most doubles it in practice.
    const float reach = largest * std::abs(Transform().WorldScale().x) * 1.5f;
    engine::Bounds bounds = engine::Bounds::FromMinMax(min, max);
    // Quads lie flat, so only x and y grow. For a size of 1 half the diagonal is 0.71, doubled
    // 1.41, which the factor 1.5 covers.
    bounds.extents += Vector3{reach, reach, 0};
    // Sorted by the object, not by its cloud.
    bounds.center.z = origin.z;
    return bounds;
}

void ParticleSystem::PrepareDraw() {
    item_.isCarried = !simulatesInWorld;
    item_.bounds = Bounds();
}

void ParticleSystem::PutQuad(const Particle& particle, float scale, const Rect& uv, Vector2 shape,
                             Vertex* corners) const {
    // Runs from 0 at birth to 1 at death; a particle without a lifetime counts as old.
    const float age = particle.startLife > 0 ? Clamp01(1 - particle.remainingLife / particle.startLife) : 1;
    const Color color =
        colorOverLife ? particle.startColor * colorOverLife->Evaluate(age) : particle.startColor;
    const float size = particle.startSize * scale * (sizeOverLife ? sizeOverLife->Evaluate(age) : 1);
    const Vector3 center = simulatesInWorld ? particle.position : Transform().PointToWorld(particle.position);
    // Half the width along the particle's own x axis. Turning it by a quarter, from (x, y) to (-y,
    // x), gives the way up, and shape then shortens the smaller side.
    const Vector3 across{std::cos(particle.rotation) * size / 2, std::sin(particle.rotation) * size / 2, 0};
    const Vector3 right = across * shape.x, up = Vector3{-across.y, across.x, 0} * shape.y;
    const int frames = std::max(sheetColumns, 1) * std::max(sheetRows, 1);
    Rect part = uv;
    if (frames > 1) {
        // By age the frames run through once, and the minimum catches age 1, which with 8 frames
        // would give 8 where 7 is the last.
        const int frame =
            sheetMode == ParticleSheetMode::BySeed
                ? static_cast<int>(particle.seed % static_cast<std::uint32_t>(frames))
                : std::min(ToInt32(static_cast<double>(age * static_cast<float>(frames))), frames - 1);
        // In a sheet of 4 by 2 with the full uv, frame 5 is column 1 of the second row: x becomes
        // 0.25 and y becomes 1 - 0.5 * 2 = 0.
        part.width /= static_cast<float>(sheetColumns);
        part.height /= static_cast<float>(sheetRows);
        part.x += part.width * static_cast<float>(frame % sheetColumns);
        // Sheets are read from their upper left corner.
        part.y = uv.YMax() - part.height * static_cast<float>(frame / sheetColumns + 1);
    }
    // Lower left, upper left, upper right, lower right. The last pair spans 0 to 1 over the quad,
    // whatever part of the sheet it shows.
    corners[0] = {center - right - up, color, {part.x, part.y, 0, 1}, {0, 0}};
    corners[1] = {center - right + up, color, {part.x, part.YMax(), 0, 1}, {0, 1}};
    corners[2] = {center + right + up, color, {part.XMax(), part.YMax(), 0, 1}, {1, 1}};
    corners[3] = {center + right - up, color, {part.XMax(), part.y, 0, 1}, {1, 0}};
}

void ParticleSystem::Draw(DrawSink& sink) {
    if (particles_.empty()) return;
    static const PropertyId kMainTexture = PropertyIdOf("_MainTex");
    const engine::Sprite* sprite = sprite_.Get();
    Texture* texture = sprite ? sprite->Texture() : nullptr;
    // The sprite's picture comes first, then the material's, for which texture stays null, and the
    // dot last.
    if (!texture && !SharedMaterial()->GetTexture(kMainTexture)) texture = &SoftDot();
    const Rect uv = sprite ? sprite->Uv() : Rect{0, 0, 1, 1};
    // The larger side of a picture is the particle's size.
    Vector2 shape{1, 1};
    // Measured on one frame: a sprite of 4 by 1 units with 4 columns has square frames, and one of
    // 2 by 1 without a sheet gives (1, 0.5).
    if (sprite) {
        const Vector2 size = sprite->Size() * Vector2{1 / static_cast<float>(std::max(sheetColumns, 1)),
                                                      1 / static_cast<float>(std::max(sheetRows, 1))};
        shape = size / std::max(size.x, size.y);
    }
    const float scale = std::abs(Transform().WorldScale().x);
    // Room for all quads is taken at once; PutQuad fills four corners, so the pointer moves on by
    // four.
    Vertex* corners = sink.AddQuads(StateFor(texture), particles_.size()).data();
    for (const Particle& particle : particles_) {
        PutQuad(particle, scale, uv, shape, corners);
        corners += 4;
    }
}

}  // namespace engine
