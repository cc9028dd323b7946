/*
 * Moves an enemy forward in one jump, by as much of the wanted distance as ends on a free spot.
 * Flash takes the body and its forward direction, and a short-lived FlashQuery finds the distance:
 * it cuts it at the axes, probes back from the far end in steps, and narrows the result by
 * halving. Only landing spots are tested, so a jump may pass over something solid. When no
 * distance is left, the enemy keeps its place and its motion.
 */
#include "engine/base/scratch_list.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/enemies/traits/enemy_trait_service.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_composite_collider.h"
#include "field/physics2d/light_physics_system.h"

#include <algorithm>

namespace game {

// Finds how far an enemy can jump ahead and land on nothing solid.
class EnemyTraitService::FlashQuery {
public:
    FlashQuery(const LightBody2D& body, Vector2 direction)
        : body_(body), start_(body.Position()), direction_(direction) {}

    float ResolveSafeDashDistance(float maxDistance) const {
        const float farthest = LimitDashDistanceByZeroAxes(maxDistance);
        LightPhysicsSystem* physics = LightPhysicsSystem::Instance();
        const float radius = ResolveDashQueryRadius();
        // Without physics or a radius nothing can be probed, and the distance cut at the axes is
        // returned as it is.
        if (farthest <= 0 || !physics || radius <= 0) return farthest;
        physics->SynchronizeQueries();
        LightPhysicsQueryBatch batch = physics->Queries().BeginBatch();
        const float step = std::max(radius / 2, DashMinProbeStep);
        // The first free spot is the farthest one probed: radius 0.5 and distance 1 try 1, 0.75,
        // 0.5 and 0.25. The spot one step beyond was blocked, which gives the refinement its upper
        // end; if the first probe is free, both ends are equal and nothing is refined.
        for (float distance = farthest; distance >= DashMinProbeDistance; distance -= step)
            if (!IsDashLandingBlocked(distance, radius, batch))
                return RefineSafeDashDistance(distance, std::min(farthest, distance + step), radius, batch);
        return 0;
    }

private:
    static constexpr float DashMinProbeDistance = 0.05f, DashMinProbeStep = 0.1f;
    static constexpr float DashAxisBoundaryEpsilon = 0.0001f;
    static constexpr int DashBinarySearchIterations = 4;

    // The dragon stands at the origin, so a jump that crosses no axis never overshoots it.
    float LimitDashDistanceByZeroAxes(float distance) const {
        distance = LimitDashDistanceBySingleAxis(start_.x, direction_.x, distance);
        return std::max(0.0f, LimitDashDistanceBySingleAxis(start_.y, direction_.y, distance));
    }

    static float LimitDashDistanceBySingleAxis(float start, float direction, float distance) {
        // A start on the axis, or a move along or away from it, cannot cross it.
        if (std::abs(start) <= DashAxisBoundaryEpsilon || start * direction >= 0) return distance;
        // From -3 with a direction of 0.6 the limit is 2.9999 / 0.6, just under 5, so the landing
        // keeps its side of the axis.
        return std::min(distance, (std::abs(start) - DashAxisBoundaryEpsilon) / std::abs(direction));
    }

    // The body's own radius, and a margin.
    float ResolveDashQueryRadius() const {
        // The margin is 0.08 up to a radius of 0.4 and a fifth of the radius above that: 0.3
        // becomes 0.38, and 1 becomes 1.2.
        const auto widened = [](float radius) { return radius + std::max(0.2f * radius, 0.08f); };
        const auto around = [&](const LightAABB& bounds) {
            return widened(std::max(bounds.size.x, bounds.size.y) / 2);
        };
        const LightCollider2D* collider = body_.AttachedCollider();
        if (const auto* circle = dynamic_cast<const LightCircleCollider2D*>(collider))
            return widened(circle->WorldRadius());
        if (collider) return around(collider->WorldBounds());
        const LightCompositeCollider2D* composite = body_.AttachedCompositeCollider();
        return composite ? around(composite->WorldBounds()) : 0.5f;
    }

    bool IsDashLandingBlocked(float distance, float radius, LightPhysicsQueryBatch batch) const {
        const LayerMask blocking{Layers::kGridUnit, Layers::kObstacle, Layers::kBase};
        ScratchList<Ref<LightCollider2D>> found;
        batch.OverlapCircle(start_ + direction_ * distance, radius, blocking, *found);
        return std::ranges::any_of(*found, [&](const Ref<LightCollider2D>& collider) {
            // Triggers, disabled colliders and the enemy's own do not block.
            return collider && collider->IsActiveAndEnabled() && !collider->IsTrigger() &&
                   collider->OwnerBody() != &body_;
        });
    }

    float RefineSafeDashDistance(float safe, float blocked, float radius,
                                 LightPhysicsQueryBatch batch) const {
        // The lower end has always been probed as free, so stopping at any point is valid. A gap
        // of 0.25 falls below 0.05 after three halvings.
        for (int i = 0; i < DashBinarySearchIterations && blocked - safe > DashMinProbeDistance; ++i) {
            const float middle = (safe + blocked) / 2;
            (IsDashLandingBlocked(middle, radius, batch) ? blocked : safe) = middle;
        }
        return safe;
    }

    const LightBody2D& body_;
    Vector2 start_, direction_;
};

void EnemyTraitService::Flash(EnemyBase* enemy, float distance) {
    LightBody2D* body = enemy ? enemy->Rb() : nullptr;
    if (!body) return;
    const Vector2 direction = Forward(*enemy);
    const float safeDistance = FlashQuery(*body, direction).ResolveSafeDashDistance(distance);
    if (safeDistance <= 0) return;
    // Motion left from before the jump would carry the enemy on from the spot that was tested.
    if (EnemyMovementController* movement = enemy->MovementController()) movement->ClearExternalMotion();
    body->SetLinearVelocity({});
    body->SetPosition(body->Position() + direction * safeDistance);
}

}  // namespace game
