#include "field/grid/airwall_systems.h"

#include "engine/registry/register.h"
#include "field/bullets/bullet_runtime.h"
#include "field/enemies/enemy_base.h"
#include "field/grid/airwall_controller.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_collider.h"
#include "player/gameplay_player_controller.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(PlayerAirwallSystem);
REGISTER_TYPE(EnemyAirwallSystem).Field("onlyClampDuringCombat", &EnemyAirwallSystem::onlyClampDuringCombat);
REGISTER_TYPE(CircleAirwallSystem)
    .Field("padding", &CircleAirwallSystem::padding)
    .Field("checkFrameInterval", &CircleAirwallSystem::checkFrameInterval)
    .Field("onlyDuringCombat", &CircleAirwallSystem::onlyDuringCombat);
REGISTER_TYPE(BulletAirwallSystem)
    .Base<CircleAirwallSystem>()
    .Field("projectileOnly", &BulletAirwallSystem::projectileOnly);
REGISTER_TYPE(SeedAirwallSystem).Base<CircleAirwallSystem>();

namespace {

constexpr float PositionEpsilonSqr = 1e-7f;

// Where the middle of a circle may be.
Bounds Inset(const Bounds& bounds, float radius) {
    return {bounds.center,
            {std::max(bounds.extents.x - radius, 0.0f), std::max(bounds.extents.y - radius, 0.0f)}};
}

// Puts `point`, which moves with the body, back inside, and slows the body so that its next step ends at the
// wall. The other axis keeps its speed, so that it slides along.
void HoldInside(LightBody2D& body, Vector2 point, const Bounds& range, float seconds) {
    const Vector2 inside = EnemyAirwallSystem::ClampPoint(point, range);
    if ((inside - point).SquaredLength() > PositionEpsilonSqr) {
        body.SetPosition(body.Position() + (inside - point));
        point = inside;
    }
    if (seconds <= 0) return;
    const Vector2 velocity = body.LinearVelocity();
    const Vector2 next = point + velocity * seconds;
    const Vector2 allowed = EnemyAirwallSystem::ClampPoint(next, range);
    const Vector2 slowed{Approximately(next.x, allowed.x) ? velocity.x : (allowed.x - point.x) / seconds,
                         Approximately(next.y, allowed.y) ? velocity.y : (allowed.y - point.y) / seconds};
    if (slowed != velocity) body.SetLinearVelocity(slowed);
}

}  // namespace

Vector2 PlayerAirwallSystem::ClampCircleCenter(Vector2 center, float radius, const Bounds& bounds) {
    return EnemyAirwallSystem::ClampPoint(center, Inset(bounds, radius));
}

void PlayerAirwallSystem::OnFixedUpdate() {
    const auto* player = dynamic_cast<GameplayPlayerController*>(PlayerController::MainPlayer());
    if (!player || !player->IsActiveAndEnabled()) return;
    auto* body = player->TryGet<LightBody2D>();
    const auto* circle = player->TryGet<LightCircleCollider2D>();
    auto* walls = TryGet<AirwallController>();
    Bounds bounds;
    if (!body || !circle || !walls || !walls->TryGetPlayerWorldBounds(bounds)) return;
    HoldInside(*body, circle->WorldCenter(), Inset(bounds, circle->WorldRadius()), Clock().FixedDelta());
}

Vector2 EnemyAirwallSystem::ClampPoint(Vector2 point, const Bounds& bounds) {
    return {Clamp(point.x, bounds.Min().x, bounds.Max().x), Clamp(point.y, bounds.Min().y, bounds.Max().y)};
}

void EnemyAirwallSystem::OnFixedUpdate() {
    if (onlyClampDuringCombat && !LevelManager::IsInCombat()) return;
    const SpawnManager* spawner = SpawnManager::TryGetExisting();
    auto* walls = TryGet<AirwallController>();
    Bounds bounds;
    if (!spawner || !walls || !walls->TryGetEnemyWorldBounds(bounds)) return;
    for (const Ref<EnemyBase>& enemy : spawner->EnemyList())
        if (LightBody2D* body = enemy && enemy->Object().IsActive() ? enemy->Rb() : nullptr)
            HoldInside(*body, body->Position(), bounds, Clock().FixedDelta());
}

void CircleAirwallSystem::OnCreate() {
    airwallController = TryGet<AirwallController>();
    if (!airwallController) airwallController = World().FindFirst<AirwallController>();
}

void CircleAirwallSystem::OnEnable() {
    LevelManager::OnSwitchLevelState.Add(this, &CircleAirwallSystem::HandleLevelStateChange);
    RefreshCombatState();
    RefreshBounds();
    checkFrameCountdown = 0;
}

void CircleAirwallSystem::OnDisable() {
    LevelManager::OnSwitchLevelState.Remove(this, &CircleAirwallSystem::HandleLevelStateChange);
}

void CircleAirwallSystem::RefreshCombatState() {
    isCombatState = LevelManager::IsInCombat();
}

void CircleAirwallSystem::HandleLevelStateChange(LevelState state) {
    isCombatState = state == LevelState::Combat;
    if (!isCombatState) return;
    checkFrameCountdown = 0;
    RefreshBounds();
}

void CircleAirwallSystem::RefreshBounds() {
    Bounds bounds;
    hasBounds = airwallController && airwallController->TryGetCombatEnemyWorldBounds(bounds);
    if (!hasBounds) return;
    cachedCenter = bounds.center.XY();
    cachedRadiusSqr = Inset(bounds, -padding).extents.XY().SquaredLength();
}

bool CircleAirwallSystem::IsOutsideBounds(Vector2 position) const {
    return (position - cachedCenter).SquaredLength() > cachedRadiusSqr;
}

bool CircleAirwallSystem::IsCheckDue() {
    if (onlyDuringCombat && !isCombatState) return false;
    if (!hasBounds) RefreshBounds();
    if (!hasBounds || checkFrameCountdown-- > 0) return false;
    checkFrameCountdown = std::max(checkFrameInterval, 1) - 1;
    return true;
}

void BulletAirwallSystem::OnEnable() {
    CircleAirwallSystem::OnEnable();
    BulletRuntimePreCollisionProcessorRegistry::Register(this);
}

void BulletAirwallSystem::OnDisable() {
    BulletRuntimePreCollisionProcessorRegistry::Unregister(this);
    CircleAirwallSystem::OnDisable();
}

bool BulletAirwallSystem::ShouldRecycle(BulletRuntime& bullet) {
    if (!bullet.IsFlying() || (projectileOnly && bullet.Identity.Kind != BulletKind::Projectile))
        return false;
    // A shot that has only just crossed the wall must still be swept along its last step.
    if (!IsOutsideBounds(bullet.Motion.Position) || !IsOutsideBounds(bullet.Motion.PrevPosition))
        return false;
    ++recycledCount;
    return true;
}

void SeedAirwallSystem::OnLateUpdate() {
    if (IsCheckDue()) ProcessSeedAirwall();
}

void SeedAirwallSystem::ProcessSeedAirwall() {
    SeedManager* seeds = SeedManager::TryGetExisting();
    if (!seeds) return;
    scanHandles.clear();
    seeds->GetAllSeedFruitsNonAlloc(scanHandles);
    for (const SeedHandle handle : scanHandles) {
        SeedReadonlyData seed;
        if (!seeds->TryGetReadonly(handle, seed) || !IsOutsideBounds(seed.Position)) continue;
        if (seeds->TryRemoveRuntime(handle, SeedEndReason::Airwall)) ++destroyedCount;
    }
}

}  // namespace game
