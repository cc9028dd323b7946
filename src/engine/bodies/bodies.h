#pragma once

#include "engine/base/scratch_list.h"
#include "engine/bodies/body.h"
#include "engine/bodies/collider.h"
#include "engine/scene/world.h"

#include <memory>
#include <vector>

namespace engine {

class BodySpace;
class ContactBook;

// Which colliders a query finds.
struct ColliderFilter {
    LayerMask layers = LayerMask::All();
    bool withTriggers = true;

    constexpr ColliderFilter() = default;
    constexpr ColliderFilter(LayerMask layers_, bool withTriggers_ = true)
        : layers(layers_), withTriggers(withTriggers_) {}
};

struct RayHit {
    Collider* collider = nullptr;
    Vector2 point, normal;
    float distance = 0;
};

constexpr float kSmallestMass = 1e-4f;

// All colliders and bodies of a world: world.Module<Bodies>(). It moves the bodies in each fixed step and
// answers what lies where.
//
// Every query sees what has been moved, switched or changed before it, also while the game's time stands
// still. Results replace what the list held, each collider once.
class Bodies {
public:
    explicit Bodies(World& world);
    ~Bodies();

    // What each query does first. Nothing moves.
    void TakeUpTransforms();

    // The nearest `most` hits in order of distance; at one distance, the topmost drawn first. Without a
    // direction: all colliders that contain the point. A ray that begins inside a collider hits it at once.
    void RayCast(Vector2 from, Vector2 direction, float length, std::vector<RayHit>& hits,
                 const ColliderFilter& filter = {}, std::size_t most = SIZE_MAX);
    // False when nothing is hit.
    bool TryRayCast(Vector2 from, Vector2 direction, float length, RayHit& hit,
                    const ColliderFilter& filter = {});
    // The topmost drawn first.
    void CollectAt(Vector2 point, std::vector<Collider*>& found, const ColliderFilter& filter = {});
    // These two: the oldest first.
    void OverlapCircle(Vector2 center, float radius, std::vector<Collider*>& found,
                       const ColliderFilter& filter = {});
    void OverlapBox(Vector2 center, Vector2 size, float degrees, std::vector<Collider*>& found,
                    const ColliderFilter& filter = {});

private:
    friend class Body;
    friend class Collider;

    void Join(Collider& collider);
    void Leave(Collider& collider);
    void NoteChange(Collider& collider);
    void Join(Body& body);
    void Leave(Body& body);
    void ApplySimulated(Body& body);
    void ApplyTorqueImpulse(Body& body, float impulse);
    void Teleport(Body& body, const Body::Pose& pose);
    // Its pieces as they lie in the world; false when it is nowhere.
    static bool ShapesNow(const Collider& collider, std::vector<ConvexShape>& shapes);

    void Step();
    void ShowBetweenSteps();
    void Show(Body& body, const Body::Pose& pose);
    void TakeUpWrites(Body& body);
    void Fit(Collider& collider);
    void Rehost(Body& body);
    void SortBodies();
    void Overlap(const ConvexShape& area, std::vector<Collider*>& found, const ColliderFilter& filter);
    void CollectNear(const Rect& box, std::vector<Collider*>& found, const ColliderFilter& filter);

    World& world_;
    std::unique_ptr<BodySpace> space_;
    std::unique_ptr<ContactBook> contacts_;
    int channel_;
    // Parents before their children.
    std::vector<Body*> bodies_;
    bool isSorted_ = true;
    std::vector<Ref<Collider>> changed_;
};

}  // namespace engine
