/*
 * Connects the scene to a physics world and runs that world in the fixed step. Colliders report
 * through static methods, which reach the enabled system by way of instance_; while there is none,
 * registrations wait in pendingColliders_ and change marks are dropped. OnEnable takes in the
 * waiting colliders and those already in the scene, and OnDisable empties the world again. Each
 * simulated step makes sure that the bodies are registered before the world moves anything.
 */
#include "field/physics2d/light_physics_system.h"

#include "engine/registry/register.h"
#include "engine/scene/world.h"
#include "field/physics2d/light_body.h"

#include <algorithm>
#include <cmath>

namespace game {

// Filled only while no system is enabled, and shared by all of them: the next one to be enabled
// takes the whole list.
std::vector<Ref<LightCollider2D>> LightPhysicsSystem::pendingColliders_;

namespace {

// Runs the enabled systems of a world in each fixed step.
class LightPhysicsSteps {
public:
    explicit LightPhysicsSteps(World& world) {
        // The callback holds this pointer, so the object must stay at its address for as long as
        // the world's frame may call it.
        world.AddToFrame(FramePlace::FixedStep, -100, [this] { Run(); });
    }
    // Raw pointers that OnEnable adds and OnDisable removes; a system has to leave the list before
    // it ends.
    std::vector<LightPhysicsSystem*> systems;

private:
    void Run() {
        // By index: a listener may switch systems on and off.
        for (std::size_t at = 0; at < systems.size(); ++at)
            if (systems[at]->AutoSimulate()) systems[at]->Simulate();
    }
};

}  // namespace

REGISTER_TYPE(LightPhysicsSystem)
    .Property("worldCenter", &LightPhysicsSystem::WorldCenter,
              [](LightPhysicsSystem& system, Vector2 center) {
                  // Centre and size are set together, so each property passes the current value of
                  // the other one along.
                  system.ConfigureWorldBounds(center, system.WorldSize());
              })
    .Property("worldSize", &LightPhysicsSystem::WorldSize,
              [](LightPhysicsSystem& system, Vector2 size) {
                  system.ConfigureWorldBounds(system.WorldCenter(), size);
              })
    .Property("gridCellSize", &LightPhysicsSystem::GridCellSize, &LightPhysicsSystem::ConfigureGrid)
    .Property("autoSimulate", &LightPhysicsSystem::AutoSimulate, &LightPhysicsSystem::SetAutoSimulate)
    .Property("enableCollisionEvents", &LightPhysicsSystem::EnableCollisionEvents,
              &LightPhysicsSystem::SetEnableCollisionEvents);

// The world gets a function instead of a number, so it can ask for the current frame whenever it
// needs it. The queries work on this same world_ and are of no use without it.
LightPhysicsSystem::LightPhysicsSystem() : world_([this] { return Clock().Frame(); }), queries_(world_) {}

LightPhysicsSystem::~LightPhysicsSystem() {
    // Another system may have taken over in the meantime, and its entry must stay.
    if (instance_ == this) instance_ = nullptr;
    LightBody2D::UnbindRuntimeWorld(world_.Bodies());
}

void LightPhysicsSystem::SetAutoSimulate(bool value) {
    // The flag is kept twice: LightPhysicsSteps asks this object, and the world has its own copy.
    // Both must be written together.
    autoSimulate_ = value;
    world_.SetAutoSimulate(value);
}

void LightPhysicsSystem::SetEnableCollisionEvents(bool value) {
    enableCollisionEvents_ = value;
    world_.SetCollisionEvents(value);
}

void LightPhysicsSystem::ConfigureWorldBounds(Vector2 center, Vector2 size) {
    worldCenter_ = center;
    // Negative extents are turned positive: (-40, 20) is stored as (40, 20).
    worldSize_ = {std::fabs(size.x), std::fabs(size.y)};
}

void LightPhysicsSystem::SynchronizeQueries() {
    world_.SynchronizeQueries();
}

// Doesn't look at AutoSimulate, which only LightPhysicsSteps asks, so a system with it switched
// off can be stepped by hand.
void LightPhysicsSystem::Simulate() {
    LightBody2D::EnsureRegisteredBodies();
    world_.RunFrame(Clock().FixedDelta());
}

void LightPhysicsSystem::SimulateWithInjectedSnapshots(std::span<const LightColliderSnapshot> snapshots,
                                                       float seconds) {
    // As in Simulate, bodies come first, since the step that follows works on those already
    // registered.
    LightBody2D::EnsureRegisteredBodies();
    world_.SimulateWithInjectedSnapshots(snapshots, seconds);
}

void LightPhysicsSystem::InjectBatchedSnapshots(std::span<const LightColliderSnapshot> snapshots) {
    world_.InjectBatchedSnapshots(snapshots);
}

void LightPhysicsSystem::SimulateCurrentSnapshots() {
    world_.SimulateCurrentSnapshots();
}

void LightPhysicsSystem::SimulateInjectedRawOnly(std::span<const LightColliderSnapshot> snapshots,
                                                 CollisionPipeline::Pairs pairs) {
    world_.SimulateInjectedRawOnly(snapshots, pairs);
}

LightCollider2D* LightPhysicsSystem::TryGetComponentColliderByCombinedIndex(std::int32_t index) {
    // A null result stays null through the cast.
    return static_cast<LightCollider2D*>(world_.Registry().GetCollider(index));
}

void LightPhysicsSystem::RegisterCollider(LightCollider2D* collider) {
    if (!collider) return;
    if (instance_)
        instance_->world_.RegisterCollider(collider);
    else if (std::find(pendingColliders_.begin(), pendingColliders_.end(), collider) ==
             pendingColliders_.end())
        pendingColliders_.emplace_back(collider);
}

void LightPhysicsSystem::UnregisterCollider(LightCollider2D* collider) {
    if (!collider) return;
    if (instance_)
        instance_->world_.UnregisterCollider(collider);
    else
        std::erase_if(pendingColliders_,
                      [&](const Ref<LightCollider2D>& pending) { return pending == collider; });
}

void LightPhysicsSystem::MarkColliderStateDirty(LightCollider2D* collider) {
    // The world learns only that some state changed, not whose; a change of shape names its
    // collider. Without a system nothing is lost, since OnEnable registers colliders as they are
    // by then.
    if (collider && instance_) instance_->world_.MarkColliderStateDirty();
}

void LightPhysicsSystem::MarkColliderShapeDirty(LightCollider2D* collider) {
    if (collider && instance_) instance_->world_.MarkColliderShapeDirty(collider);
}

void LightPhysicsSystem::NotifyQueryPoseChanged() {
    if (instance_) instance_->world_.NotifyQueryPoseChanged();
}

bool LightPhysicsSystem::HadContact(const LightCollider2D& collider) {
    return instance_ && instance_->world_.Dispatcher().HadContact(collider.ColliderId());
}

void LightPhysicsSystem::OnEnable() {
    // Set before anything else, so that colliders registering from here on go to this world and
    // not to the waiting list.
    instance_ = this;
    World().Module<LightPhysicsSteps>().systems.push_back(this);
    LightBody2D::BindRuntimeWorld(world_.Bodies());
    for (const Ref<LightCollider2D>& pending : pendingColliders_) world_.RegisterCollider(pending.Get());
    pendingColliders_.clear();
    // Finds colliders that were never waiting, such as those still enabled when an earlier system
    // was switched off. One that was waiting may be registered a second time here, so the world
    // has to put up with repeats.
    for (LightCollider2D* collider : World().FindAll<LightCollider2D>())
        if (collider->IsActiveAndEnabled()) world_.RegisterCollider(collider);
}

void LightPhysicsSystem::OnDisable() {
    // From here on colliders go to the waiting list. Those that stay enabled aren't put there; the
    // search in OnEnable brings them back.
    if (instance_ == this) instance_ = nullptr;
    std::erase(World().Module<LightPhysicsSteps>().systems, this);
    LightBody2D::UnbindRuntimeWorld(world_.Bodies());
    // Comes last, after the bodies have been unbound from the data that it clears.
    world_.Reset();
}

}  // namespace game
