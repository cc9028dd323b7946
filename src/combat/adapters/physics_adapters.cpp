/*
 * Answers target queries from the physics grids and moves bodies towards a point frame by frame. A
 * query runs in two stages: Overlap gathers colliders with a box or circle into a buffer that is
 * reused between queries, then Query maps them to entities and drops those that the exact shape
 * does not hold. WaitTargetAsync repeats that query with a pause between tries. The motor is
 * independent of this; it shares only the entity map, through which it finds the body and the
 * steering lock.
 */
#include "combat/adapters/physics_adapters.h"

#include "combat/session/gameplay_entity_map.h"
#include "engine/base/exact_math.h"
#include "engine/base/scope_exit.h"
#include "engine/time/waits.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_collider.h"

#include <cmath>
#include <limits>
#include <numbers>

namespace game {
namespace {

using Shape = TargetQueryShape2D;

constexpr float kShortestPollingInterval = 0.001f, kThinRay = 0.05f, kArrivalDistance = 0.01f;
constexpr float kRadiansInDegree = std::numbers::pi_v<float> / 180;

// A zero vector cannot be normalized, so a request without a direction points along positive x.
Vector2 DirectionOf(const TargetQuery2DRequest& request) {
    return request.direction == Vector2() ? Vector2{1, 0} : request.direction.Normalized();
}

float RayWidth(const TargetQuery2DRequest& request) {
    return request.size.y > 0 ? request.size.y : kThinRay;
}

// The finer test after Overlap. Boxes and circles pass at once, since the overlap has already
// decided them.
bool Holds(const TargetQuery2DRequest& request, Vector2 offset) {
    const float square = Dot(offset, offset), along = Dot(offset, DirectionOf(request));
    // The angle is the full opening, so half lies on each side. With radius 5, angle 90 and
    // direction (1, 0), the offset (3, 2) has along 3 against 0.707 * 3.61 = 2.55 and is inside;
    // (2, 3) has along 2 and is outside.
    if (request.shape == Shape::Sector)
        return square <= request.radius * request.radius &&
               along >= exact::Cos(request.angle / 2 * kRadiansInDegree) * std::sqrt(square);
    if (request.shape != Shape::Ray) return true;
    // What remains after removing the part along the ray is the sideways distance. Its square is
    // compared with the square of half the width, hence the division by 4.
    const Vector2 aside = offset - DirectionOf(request) * along;
    return along >= 0 && along <= request.distance &&
           Dot(aside, aside) <= RayWidth(request) * RayWidth(request) / 4;
}

}  // namespace

// ---- targets

LightPhysicsTargetQuery2D::LightPhysicsTargetQuery2D(LightPhysicsQueries& queries,
                                                     const GameplayEntityMap& entityMap,
                                                     float defaultWaitPollingInterval)
    : queries_(queries),
      entityMap_(entityMap),
      defaultWaitPollingInterval_(std::max(kShortestPollingInterval, defaultWaitPollingInterval)) {}

void LightPhysicsTargetQuery2D::Overlap(const TargetQuery2DRequest& request) {
    queryResults_.clear();
    const LayerMask layers(static_cast<std::uint32_t>(request.layerMask));
    if (request.shape == Shape::Box)
        return queries_.OverlapBox(request.center, request.size, request.angle, layers, queryResults_);
    // Sectors and nearest queries also start from the full circle; Query narrows them down.
    if (request.shape != Shape::Ray)
        return queries_.OverlapCircle(request.center, request.radius, layers, queryResults_);
    const Vector2 direction = DirectionOf(request);
    const float length = std::max(0.0f, request.distance);
    // The box is centred halfway along the ray and turned to it. From (0, 0) along (0, 1) with
    // distance 4, it is centred at (0, 2), 4 long and turned by 90 degrees.
    queries_.OverlapBox(request.center + direction * (length / 2), {length, RayWidth(request)},
                        exact::Atan2(direction.y, direction.x) / kRadiansInDegree, layers, queryResults_);
}

std::int32_t LightPhysicsTargetQuery2D::Query(const TargetQuery2DRequest& request,
                                              std::span<EntityHandle> results) {
    if (results.empty()) ThrowArgument("目标查询结果缓冲区不能为空。", "results");
    queries_.BeginBatch();
    Overlap(request);
    // A maximum below 1 means as many as the buffer holds. A buffer of 8 with a maximum of 3 gives
    // 3.
    const std::size_t limit =
        request.maximumResults < 1
            ? results.size()
            : std::min(results.size(), static_cast<std::size_t>(request.maximumResults));
    std::size_t count = 0;
    float nearest = std::numeric_limits<float>::infinity();
    for (const Ref<LightCollider2D>& collider : queryResults_) {
        LightColliderSnapshot snapshot;
        if (!queries_.TryGetSnapshot(collider.Get(), snapshot)) continue;
        const EntityHandle entity = entityMap_.GetEntity(&collider->Object());
        if (!entity.IsValid() || entity == request.source) continue;
        const Vector2 offset = snapshot.Center - request.center;
        // Keeps one candidate in the first place and replaces it only by a strictly closer one, so
        // the first found wins a tie. The limit plays no part here.
        if (request.shape == Shape::Nearest) {
            if (Dot(offset, offset) >= nearest) continue;
            nearest = Dot(offset, offset);
            results[0] = entity;
            count = 1;
        } else if (Holds(request, offset) && std::ranges::count(results.first(count), entity) == 0) {
            // An entity with several colliders comes up several times, so it is added only if it
            // is not among the results yet.
            results[count] = entity;
            if (++count == limit) break;
        }
    }
    return static_cast<std::int32_t>(count);
}

Task<EntityHandle> LightPhysicsTargetQuery2D::WaitTargetAsync(TargetQuery2DRequest request,
                                                              CancellationToken token) {
    const float interval =
        request.waitPollingInterval > 0 ? request.waitPollingInterval : defaultWaitPollingInterval_;
    for (EntityHandle found;;) {
        // Checked before each try, so a cancelled wait does not return a target that turns up
        // later.
        token.ThrowIfCancelled();
        if (Query(request, {&found, 1}) > 0) co_return found;
        co_await Delay(interval, token);
    }
}

// ---- movement

Task<> LightBodyMovementMotor2D::MoveToAsync(GameplayMoveRequest2D request, CancellationToken token) {
    engine::Transform* transform = nullptr;
    LightBody2D* found = nullptr;
    IGameplayMovementLock* steering = nullptr;
    if (!entityMap_.TryGetMovement(request.entity, transform, found, steering))
        ThrowInvalidOperation("MoveTo Task 要求实体预制体配置 LightBody2D。");
    // Written as a negation so that NaN is refused too. Both checks come before the lock is taken,
    // so a refused move leaves the steering alone.
    if (!(request.speed > 0)) ThrowOutOfRange("Speed", "MoveTo 速度必须大于 0。");
    const Ref<LightBody2D> body = found;
    const Ref<IGameplayMovementLock> lock = request.lockMovement ? steering : nullptr;
    if (lock) lock->SetGameplayMovementLocked(true);
    // Releases the steering however the move ends: on arrival, on cancellation or on another
    // exception.
    const ScopeExit unlock([&lock] {
        if (lock) lock->SetGameplayMovementLocked(false);
    });
    for (;;) {
        token.ThrowIfCancelled();
        const Vector2 position = body->Transform().Position().XY(), left = request.destination - position;
        // Compares squares to spare the root. A body that starts within 0.01 of the destination
        // finishes without being moved.
        if (Dot(left, left) <= kArrivalDistance * kArrivalDistance) co_return;
        // The step follows the body's own clock: speed 5 and a delta of 0.02 move it by 0.1 in
        // this frame.
        body->SetPosition(MoveTowards(position, request.destination, request.speed * body->Clock().Delta()));
        co_await NextFrame(token);
    }
}

}  // namespace game
