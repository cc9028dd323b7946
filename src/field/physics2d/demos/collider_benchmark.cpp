/*
 * Fills a grid with small sprites, sets them moving and lets one of two physics back ends find
 * which of them touch, so that frame rates can be compared. BuildBenchmark resolves the layers,
 * prepares the runtime root and, if asked to, a light world, then spawns the actors and last fits
 * the bounds to where they stand. After that the motion runs in fixed steps, either in a mover on
 * each actor or in the spawner's own loop, and both go through Advance and PlaceActor. Late update
 * gathers the search counts and draws the figures.
 */
#include "field/physics2d/demos/collider_benchmark.h"

#include "core/logging/game_log.h"
#include "engine/base/format.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/bodies/body.h"
#include "engine/bodies/collider.h"
#include "engine/registry/register.h"
#include "engine/scene/world.h"
#include "field/physics2d/demos/demo_common.h"
#include "field/physics2d/demos/demo_tools.h"
#include "field/physics2d/light_physics_system.h"

#include <algorithm>
#include <cmath>

namespace game {
namespace {

using Spawner = LightPhysicsBenchmarkSpawner;
using Motion = LightPhysicsBenchmarkRandomMover::Motion;

constexpr const char* kRootName = "BenchmarkRuntimeRoot";
// Compared with different things: a speed, a squared length, and a spin in degrees per second.
// Against a squared length it stands for 0.01, the root of 0.0001, so the checks on velocity are
// not equally strict.
constexpr float kSlowest = 0.0001f;
constexpr float kPixelsPerUnit = 128;

struct BenchmarkPicture {
    std::unique_ptr<Texture> texture;
    std::unique_ptr<Sprite> sprite;
};

// White boxes and discs in the size that they are drawn in; one for each size.
Ref<Sprite> GetBenchmarkSprite(Spawner::BenchmarkShape shape, Vector2 size) {
    // Map entries stay where they are when others are added, so the references handed out remain
    // good. Keys hold three decimals: sizes that differ only beyond that share whichever picture
    // was made first.
    static std::map<std::string, BenchmarkPicture> cached;
    const bool isBox = shape == Spawner::BenchmarkShape::Box;
    const std::string key =
        isBox ? Format("Box_{0:0.###}_{1:0.###}", size.x, size.y) : Format("Circle_{0:0.###}", size.x / 2);
    BenchmarkPicture& picture = cached[key];
    if (picture.sprite) return *picture.sprite;
    // A disc of radius 0.35 is 0.7 units across, which is 89.6 pixels, rounded up to 90; at the
    // same pixels per unit it shows about 0.703 wide. The floor of 8 keeps tiny sizes from losing
    // their shape.
    const int width = std::max(CeilToInt(size.x * kPixelsPerUnit), 8),
              height = std::max(CeilToInt(size.y * kPixelsPerUnit), 8);
    std::vector<Color32> pixels(static_cast<std::size_t>(width * height));
    // Pixel indices run from 0 to width - 1, so the middle of 90 pixels is 44.5. Pixel (0, 44)
    // lies about 44.5 away and is inside the radius of 45, while the corner (0, 0) is about 63
    // away and becomes transparent.
    const Vector2 middle = Vector2Int{width - 1, height - 1}.ToFloat() / 2;
    const float radius = static_cast<float>(width) / 2;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const bool isInside =
                isBox || (Vector2Int{x, y}.ToFloat() - middle).SquaredLength() <= radius * radius;
            pixels[static_cast<std::size_t>(y * width + x)].a = isInside ? 255 : 0;
        }
    picture.texture = std::make_unique<Texture>("BenchmarkTexture_" + key, width, height, pixels);
    const Rect all{0, 0, static_cast<float>(width), static_cast<float>(height)};
    picture.sprite = std::make_unique<Sprite>("BenchmarkSprite_" + key, *picture.texture,
                                              SpriteInfo{.rect = all, .pixelsPerUnit = kPixelsPerUnit});
    return *picture.sprite;
}

// One fixed step; true when it met an edge.
bool Advance(Motion& motion, Vector2 min, Vector2 max, float seconds) {
    motion.position += motion.velocity * seconds;
    const Vector2 before = motion.velocity;
    Bounce(motion.position, motion.velocity, min, max);
    // Wrapping keeps the angle from growing without end: 359 degrees plus 180 per second over 0.02
    // seconds is 362.6, stored as 2.6.
    if (std::fabs(motion.angularVelocity) > kSlowest)
        motion.rotation = Repeat(motion.rotation + motion.angularVelocity * seconds, 360);
    return motion.velocity != before;
}

// Motion is held relative to the runtime root. A body is moved in world space, so the root's place
// and angle are added here, and the transform must have a parent; without a body the local values
// are written straight to the transform.
void PlaceActor(Transform& transform, Body* engineBody, const Motion& motion) {
    if (engineBody) {
        const Transform& root = *transform.Parent();
        engineBody->MoveTo(root.PointToWorld(motion.position).XY());
        if (!engineBody->isRotationFrozen) engineBody->TurnTo(root.Angle() + motion.rotation);
        return;
    }
    transform.SetLocalPosition(motion.position);
    transform.SetLocalAngle(motion.rotation);
}

}  // namespace

REGISTER_ENUM(LightPhysicsBenchmarkSpawner::BenchmarkBackend).All();
REGISTER_ENUM(LightPhysicsBenchmarkSpawner::BenchmarkMode).All();
REGISTER_ENUM(LightPhysicsBenchmarkSpawner::BenchmarkPresentationMode).All();
REGISTER_ENUM(LightPhysicsBenchmarkSpawner::BenchmarkShape).All();
REGISTER_ENUM(LightPhysicsBenchmarkSpawner::MovementMode).All();
REGISTER_TYPE(LightPhysicsBenchmarkRandomMover);
// Each public setting is listed under its own name; a new one needs a line here too. What a build
// produces, such as actors and bounds, is left out.
REGISTER_TYPE(LightPhysicsBenchmarkSpawner)
    .Field("presentationMode", &Spawner::presentationMode)
    .Field("backend", &Spawner::backend)
    .Field("benchmarkMode", &Spawner::benchmarkMode)
    .Field("shape", &Spawner::shape)
    .Field("spawnCount", &Spawner::spawnCount)
    .Field("columnCount", &Spawner::columnCount)
    .Field("spacing", &Spawner::spacing)
    .Field("spawnCenter", &Spawner::spawnCenter)
    .Field("bodyLayerName", &Spawner::bodyLayerName)
    .Field("useSelfLayerAsCollisionTarget", &Spawner::useSelfLayerAsCollisionTarget)
    .Field("collisionTargetLayerName", &Spawner::collisionTargetLayerName)
    .Field("spawnOnStart", &Spawner::spawnOnStart)
    .Field("circleRadius", &Spawner::circleRadius)
    .Field("boxSize", &Spawner::boxSize)
    .Field("normalColor", &Spawner::normalColor)
    .Field("collidingColor", &Spawner::collidingColor)
    .Field("movementMode", &Spawner::movementMode)
    .Field("movementBoundsPadding", &Spawner::movementBoundsPadding)
    .Field("moveSpeed", &Spawner::moveSpeed)
    .Field("enableRandomRotation", &Spawner::enableRandomRotation)
    .Field("randomRotationSpeedRange", &Spawner::randomRotationSpeedRange)
    .Field("autoCreateWorld", &Spawner::autoCreateWorld)
    .Field("lightWorldPadding", &Spawner::lightWorldPadding)
    .Field("lightGridCellSize", &Spawner::lightGridCellSize)
    .Field("showStatsOverlay", &Spawner::showStatsOverlay)
    .Field("logAfterBuild", &Spawner::logAfterBuild);

// ---- the mover

void LightPhysicsBenchmarkRandomMover::Configure(Body* engineBody, const Motion& motion) {
    engineBody_ = engineBody;
    // The motion is copied, and from here on the mover advances its own copy; the spawner's
    // SpawnedActor keeps the starting values.
    motion_ = motion;
    // A random first delay keeps actors that were made together from all turning in the same step.
    directionJitterTimer_ = Random::Shared().Range(0.2f, 0.8f);
}

// Called at the end of the build, after Configure, because the edges depend on where all the
// actors were placed.
void LightPhysicsBenchmarkRandomMover::SetBounds(Vector2 min, Vector2 max) {
    min_ = min;
    max_ = max;
}

void LightPhysicsBenchmarkRandomMover::OnFixedUpdate() {
    if (motion_.velocity.SquaredLength() <= kSlowest && std::fabs(motion_.angularVelocity) <= kSlowest)
        return;
    Random& random = Random::Shared();
    const float seconds = Clock().FixedDelta();
    directionJitterTimer_ -= seconds;
    if (directionJitterTimer_ <= 0 && motion_.velocity.Length() > kSlowest) {
        motion_.velocity = Rotate(motion_.velocity, random.Range(-35.0f, 35.0f));
        directionJitterTimer_ = random.Range(0.2f, 0.8f);
    }
    // The turn after a bounce comes once the step is done, so it takes effect from the next step
    // on and breaks up paths that would repeat between the same edges.
    if (Advance(motion_, min_, max_, seconds))
        motion_.velocity = Rotate(motion_.velocity, random.Range(-20.0f, 20.0f));
    PlaceActor(Transform(), engineBody_.Get(), motion_);
}

// ---- building

void Spawner::ClampSettings() {
    const auto atLeast = [](Vector2 v, float least) {
        return Vector2{std::max(v.x, least), std::max(v.y, least)};
    };
    spawnCount = std::max(spawnCount, 0);
    columnCount = std::max(columnCount, 1);
    spacing = atLeast(spacing, 0.1f);
    circleRadius = std::max(circleRadius, 0.05f);
    boxSize = atLeast(boxSize, 0.05f);
    movementBoundsPadding = std::max(movementBoundsPadding, 0.0f);
    moveSpeed = std::max(moveSpeed, 0.0f);
    randomRotationSpeedRange.x = std::max(randomRotationSpeedRange.x, 0.0f);
    // Must follow the line above, since the upper end is raised to the clamped lower one: a range
    // of 180 to 45 becomes 180 to 180 and is not swapped.
    randomRotationSpeedRange.y = std::max(randomRotationSpeedRange.y, randomRotationSpeedRange.x);
    lightWorldPadding = std::max(lightWorldPadding, 0.0f);
    lightGridCellSize = std::max(lightGridCellSize, 0.1f);
}

void Spawner::OnStart() {
    if (spawnOnStart) BuildBenchmark();
}

void Spawner::ResolveLayers() {
    // A negative number for the actors' layer falls back to layer 0, but a negative target gives a
    // default mask instead, so it is not mistaken for layer 0.
    bodyLayer_ = std::max(Layers::NumberOf(bodyLayerName), 0);
    const int target =
        useSelfLayerAsCollisionTarget ? bodyLayer_ : Layers::NumberOf(collisionTargetLayerName);
    targetMask_ = target < 0 ? LayerMask() : LayerMask{target};
}

void Spawner::BuildBenchmark() {
    // Comes first because SpawnOneActor reads the layer and the mask.
    ResolveLayers();
    root_ = PrepareRuntimeRoot(Object(), kRootName);
    actors_.clear();
    movers_.clear();
    lastQueryActorCount_ = lastQueryHitCount_ = 0;
    runtimeWorld_ = nullptr;
    // The world has to exist before the actors, since AttachLightSide hands it to their search
    // listeners. Without autoCreateWorld, or on the engine's side, it stays null, and FitBounds
    // checks for that.
    if (backend == BenchmarkBackend::LightPhysics && autoCreateWorld)
        runtimeWorld_ = World().Create("Auto LightPhysicsSystem", root_.Get()).Add<LightPhysicsSystem>();
    // Searches alone bring the world up to date; stepping it would be measured too.
    if (runtimeWorld_) runtimeWorld_->SetAutoSimulate(benchmarkMode == BenchmarkMode::GameplayTriggerPath);
    for (int i = 0; i < spawnCount; ++i) SpawnOneActor(i);
    lastBuiltCount_ = std::max(spawnCount, 0);
    FitBounds();
    meter_.Restart(*this, 6);
    if (logAfterBuild)
        GameLog::LogInfo(
            Format("[LightPhysicsBenchmarkSpawner] Built benchmark: backend={0}, benchmarkGroup={1}, "
                   "presentation={2}, count={3}, movement={4}, randomRotation={5}, targetLayer={6}",
                   EnumName(backend), EnumName(benchmarkMode), EnumName(presentationMode), lastBuiltCount_,
                   EnumName(movementMode), enableRandomRotation, TargetLayerText("(Self)")),
            this);
}

void Spawner::ClearBenchmark() {
    root_ = PrepareRuntimeRoot(Object(), kRootName);
    actors_.clear();
    movers_.clear();
    runtimeWorld_ = nullptr;
    lastBuiltCount_ = lastQueryActorCount_ = lastQueryHitCount_ = 0;
    meter_.Restart(*this, 3);
}

void Spawner::SpawnOneActor(int index) {
    SceneObject& object = World().Create(Format("{0}_Actor_{1:0000}", EnumName(backend), index), root_.Get());
    object.SetLayer(bodyLayer_);
    SpawnedActor actor{.transform = object.Transform()};
    actor.motion.position = spawnCenter + GridPlace(index, spawnCount, columnCount, spacing);
    object.Transform().SetLocalPosition(actor.motion.position);
    const Vector2 size = shape == BenchmarkShape::Box ? boxSize : Vector2{2 * circleRadius, 2 * circleRadius};
    SpriteRenderer& renderer = object.Add<SpriteRenderer>([&](SpriteRenderer& made) {
        made.SetSprite(GetBenchmarkSprite(shape, size));
        made.SetColor(normalColor);
    });
    if (movementMode != MovementMode::None) GiveMotion(actor);
    object.Transform().SetLocalAngle(actor.motion.rotation);
    if (backend == BenchmarkBackend::LightPhysics)
        AttachLightSide(object, renderer, actor);
    else
        AttachEngineSide(object, renderer, actor);
    // Either the mover or the spawner's OnFixedUpdate advances an actor, depending on
    // presentationMode; adding movers in RealTest too would place it twice per step from two
    // separate motions.
    if (presentationMode == BenchmarkPresentationMode::Visual && movementMode != MovementMode::None) {
        auto& mover = object.Add<LightPhysicsBenchmarkRandomMover>();
        mover.Configure(actor.engineBody.Get(), actor.motion);
        movers_.emplace_back(mover);
    }
    actors_.push_back(std::move(actor));
}

void Spawner::GiveMotion(SpawnedActor& actor) const {
    Random& random = Random::Shared();
    const Vector2 drawn = random.InsideUnitCircle();
    // A draw within 0.01 of the centre is too short to give a dependable direction, so it becomes
    // straight right. With moveSpeed 1.5 the speed then falls between 1.125 and 1.875.
    const Vector2 direction = drawn.SquaredLength() <= kSlowest ? Vector2{1, 0} : drawn.Normalized();
    actor.motion.velocity = direction * (moveSpeed * random.Range(0.75f, 1.25f));
    if (!enableRandomRotation) return;
    actor.motion.rotation = random.Range(0.0f, 360.0f);
    const float speed = random.Range(randomRotationSpeedRange.x, randomRotationSpeedRange.y);
    if (speed > kSlowest) actor.motion.angularVelocity = random.Unit() < 0.5f ? -speed : speed;
}

void Spawner::AttachLightSide(SceneObject& object, SpriteRenderer& renderer, SpawnedActor& actor) {
    const auto configure = [&](LightCollider2D& collider) {
        collider.SetStatic(movementMode == MovementMode::None);
        collider.SetTrigger(benchmarkMode == BenchmarkMode::GameplayTriggerPath);
        collider.SetCollisionMask(targetMask_);
    };
    LightCollider2D* collider = nullptr;
    if (shape == BenchmarkShape::Box)
        collider = &object.Add<LightBoxCollider2D>([&](LightBoxCollider2D& box) {
            configure(box);
            box.SetSize(boxSize);
        });
    else
        collider = &object.Add<LightCircleCollider2D>([&](LightCircleCollider2D& circle) {
            configure(circle);
            circle.SetRadius(circleRadius);
        });
    // Searching actors get a listener with a source to query, stored for the counts in
    // OnLateUpdate; the others are told of contacts, and their overlapListener stays empty.
    if (benchmarkMode == BenchmarkMode::OverlapQueryCore) {
        auto& listener = object.Add<LightPhysicsBenchmarkLightOverlapListener>();
        listener.Configure(&renderer, normalColor, collidingColor);
        listener.SetSource(runtimeWorld_.Get(), collider, targetMask_);
        actor.overlapListener = &listener;
    } else {
        object.Add<LightPhysicsBenchmarkLightCollisionListener>().Configure(&renderer, normalColor,
                                                                            collidingColor);
        // The listener was added after the collider, so the collider's cached listeners are
        // brought up to date once it is there.
        collider->RefreshListenerCache();
    }
}

void Spawner::AttachEngineSide(SceneObject& object, SpriteRenderer& renderer, SpawnedActor& actor) {
    const bool isTriggerPath = benchmarkMode == BenchmarkMode::GameplayTriggerPath;
    // In search mode no body is made, so PlaceActor moves the transforms of these actors directly.
    if (isTriggerPath)
        // Carried about, yet dynamic: two kinematic bodies would not notice each other.
        actor.engineBody = object.Add<Body>([&](Body& body) {
            body.gravityScale = 0;
            body.isRotationFrozen = !enableRandomRotation;
        });
    const auto configure = [&](Collider& collider) {
        collider.SetTrigger(isTriggerPath);
        collider.contactLayers = targetMask_;
    };
    Collider* collider = nullptr;
    if (shape == BenchmarkShape::Box)
        collider = &object.Add<BoxCollider>([&](BoxCollider& box) {
            configure(box);
            box.SetSize(boxSize);
        });
    else
        collider = &object.Add<CircleCollider>([&](CircleCollider& circle) {
            configure(circle);
            circle.SetRadius(circleRadius);
        });
    if (isTriggerPath) {
        object.Add<LightPhysicsBenchmarkEngineTriggerListener>().Configure(&renderer, normalColor,
                                                                           collidingColor);
        return;
    }
    auto& listener = object.Add<LightPhysicsBenchmarkEngineOverlapListener>();
    listener.Configure(&renderer, normalColor, collidingColor);
    listener.SetSource(collider, targetMask_);
    actor.overlapListener = &listener;
}

// A turning box needs room for its half diagonal in each direction: 0.7 by 0.7 gives 0.99 / 2,
// about 0.495, against 0.35 when it stays upright. Without movement there is no rotation either,
// as GiveMotion is not called.
Vector2 Spawner::ActorHalfSize() const {
    if (shape == BenchmarkShape::Circle) return {circleRadius, circleRadius};
    if (movementMode == MovementMode::None || !enableRandomRotation) return boxSize / 2;
    const float half = boxSize.Length() / 2;
    return {half, half};
}

void Spawner::FitBounds() {
    if (actors_.empty()) return;
    Vector2 min = actors_[0].motion.position, max = min;
    for (const SpawnedActor& actor : actors_) {
        const Vector2 place = actor.motion.position;
        min = {std::min(min.x, place.x), std::min(min.y, place.y)};
        max = {std::max(max.x, place.x), std::max(max.y, place.y)};
    }
    min -= ActorHalfSize();
    max += ActorHalfSize();
    const float way = movementMode == MovementMode::None ? 0 : movementBoundsPadding;
    if (runtimeWorld_) {
        // If the actors span 40 units, movement padding 6 and world padding 4 give a world of 40 +
        // 2 * (4 + 12) = 72 and a movement area of 40 + 12 = 52, so 10 units remain on each side
        // beyond the edges where actors bounce.
        runtimeWorld_->ConfigureWorldBounds((min + max) / 2,
                                            max - min + Vector2::One() * (2 * (lightWorldPadding + 2 * way)));
        runtimeWorld_->ConfigureGrid(lightGridCellSize);
    }
    movementMin_ = min - Vector2::One() * movementBoundsPadding;
    movementMax_ = max + Vector2::One() * movementBoundsPadding;
    for (const auto& mover : movers_) mover->SetBounds(movementMin_, movementMax_);
}

// ---- running

void Spawner::OnFixedUpdate() {
    if (presentationMode != BenchmarkPresentationMode::RealTest || movementMode == MovementMode::None) return;
    for (SpawnedActor& actor : actors_) {
        if (!actor.transform) continue;
        // The result is ignored: actors moved here keep their heading between edges, without the
        // random turns of the mover.
        Advance(actor.motion, movementMin_, movementMax_, Clock().FixedDelta());
        PlaceActor(*actor.transform, actor.engineBody.Get(), actor.motion);
    }
}

void Spawner::OnLateUpdate() {
    if (benchmarkMode == BenchmarkMode::OverlapQueryCore) {
        // Counted afresh each frame. Two actors that find each other add two hits, one from either
        // search, and a negative count adds none.
        lastQueryActorCount_ = lastQueryHitCount_ = 0;
        for (const SpawnedActor& actor : actors_) {
            if (!actor.overlapListener || !actor.overlapListener->IsQueryReady()) continue;
            ++lastQueryActorCount_;
            lastQueryHitCount_ += std::max(actor.overlapListener->LastOverlapCount(), 0);
        }
    }
    if (showStatsOverlay) ShowFigures();
}

std::string Spawner::TargetLayerText(const char* selfMark) const {
    return useSelfLayerAsCollisionTarget ? bodyLayerName + selfMark : collisionTargetLayerName;
}

void Spawner::ShowFigures() {
    std::string text = Format(
        "Backend: {0}\nBenchmark Group: {1}\nPresentation: {2}\nSpawned: {3}\nMovement: {4}\n"
        "Random Rotation: {5}\nTarget Layer: {6}\nFPS: {7:0.0}\nAvg FPS: {8}",
        EnumName(backend), EnumName(benchmarkMode), EnumName(presentationMode), lastBuiltCount_,
        EnumName(movementMode), enableRandomRotation ? "On" : "Off", TargetLayerText(" (Self)"),
        meter_.FramesPerSecond(), meter_.AverageText(*this));
    if (benchmarkMode == BenchmarkMode::OverlapQueryCore)
        text += Format("\nQuery Actors: {0}\nOverlap Hits: {1}", lastQueryActorCount_, lastQueryHitCount_);
    // The world is empty on the engine's side or without autoCreateWorld, so PhysicsFigures is
    // handed a null pointer there.
    overlay_.Show(Object(), {12, 12, 340, 260}, text + PhysicsFigures(runtimeWorld_.Get()));
}

}  // namespace game
