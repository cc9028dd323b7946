/*
 * Drives the princess's light body and keeps it from getting stuck among the grid's units. Each
 * fixed step first trims a velocity that would carry her through units and then, for the main
 * player, moves her out of a unit she is buried in; the late update frees her when she is shut in
 * and lets her visible parts glide after the body. The same object is registered as a bullet
 * processor between OnEnable and OnDisable, and recycles enemy projectiles that cross either of
 * her two circles. The tile searches at the top serve these rescues and also the choice of her
 * spawn position.
 */
#include "player/gameplay_player_controller.h"

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/scratch_list.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_template_asset.h"
#include "field/grid/airwall_controller.h"
#include "field/grid/airwall_systems.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "field/grid/input/overlay_mouse_input_manager.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_composite_collider.h"
#include "player/bullet_interception.h"
#include "player/gameplay_player_spawn_utility.h"
#include "player/player_touch_trigger.h"
#include "player/weapon_base.h"
#include "presentation/camera/camera_controller.h"
#include "presentation/effects/particle_manager.h"
#include "run/loop/level_manager.h"

namespace game {

REGISTER_TYPE(GameplayPlayerController)
    .Base<PlayerController>()
    .Field("smoothVisuals", &GameplayPlayerController::smoothVisuals)
    .Field("visualSmoothSharpness", &GameplayPlayerController::visualSmoothSharpness)
    .Field("visualSnapDistance", &GameplayPlayerController::visualSnapDistance);

namespace {

// Two decimals are enough here, as the text goes only into the interception logs.
std::string Describe(Vector2 point) {
    return Format("({0:F2}, {1:F2})", point.x, point.y);
}

using Interception = PrincessEnemyBulletInterceptionUtility;

constexpr const char* kInterceptLog = "[PrincessEnemyBulletIntercept]";
// Time enough for the physics to push her out of a single unit.
constexpr float kMostBuriedSeconds = 0.1f;
// The walls count as having left a point alone when clamping moves it by no more than this. The
// comparison needs some tolerance for rounding.
constexpr float kSlack = 0.01f;

// OnEnable adds to this list and OnDisable takes away. The Reset hook clears what is left, since a
// variable at namespace scope outlives the scene whose players it refers to.
std::vector<Ref<GameplayPlayerController>> activeControllers;
REGISTER_HOOK(ProcessStage::Reset, "GameplayPlayerController", [] { activeControllers.clear(); });

// A unit without a composite collider counts as solid. One that has a collider stops her only if
// it is no trigger and its mask includes the default layer.
bool StopsHer(const GridUnit& unit) {
    const auto* body = unit.TryGet<LightCompositeCollider2D>();
    return !body || (!body->IsTrigger() && body->CollisionMask().Has(Layers::kDefault));
}

// A chunk that is still locked is no obstacle to her.
bool IsFreeForPlayer(const GridTile* tile) {
    // An empty slot is free, and both slots of a tile must be. A null tile isn't free, so callers
    // that accept places beside the board have to test for null themselves.
    const auto isFree = [](const Ref<GridUnit>& unit) {
        return !unit || unit->UnitType() == GridUnitType::UnlockChunk || !StopsHer(*unit);
    };
    return tile && isFree(tile->gridUnit) && isFree(tile->gridUnitProperty);
}

// The free tiles from which she can walk off the board.
std::vector<const GridTile*> TilesWithWayOut(const GridMapManager& map) {
    // Both lists grow together: cells is the queue of the flood fill, tiles is its result and also
    // the record of what has been visited.
    std::vector<Vector2Int> cells;
    std::vector<const GridTile*> tiles;
    // Missing, blocked and already recorded tiles are dropped here, so each tile enters once and
    // the fill must end.
    const auto reach = [&](Vector2Int cell) {
        const GridTile* tile = map.GetTileByGridPos(cell);
        if (!IsFreeForPlayer(tile) || std::ranges::count(tiles, tile) > 0) return;
        cells.push_back(cell);
        tiles.push_back(tile);
    };
    // The fill starts from the free tiles on the board's rim. Corners are offered by both loops,
    // and the second offer is ignored as a duplicate.
    for (std::int32_t x = 0; x < map.mapSize.x; ++x)
        for (const std::int32_t y : {0, map.mapSize.y - 1}) reach({x, y});
    for (std::int32_t y = 0; y < map.mapSize.y; ++y)
        for (const std::int32_t x : {0, map.mapSize.x - 1}) reach({x, y});
    // The loop goes by index because reach appends to cells while it runs, which could invalidate
    // iterators. Only the four straight neighbours are tried, so a gap between two units that meet
    // at a corner is no way out.
    for (std::size_t next = 0; next < cells.size(); ++next)
        for (const Vector2Int step : {Vector2Int{1, 0}, {-1, 0}, {0, 1}, {0, -1}}) reach(cells[next] + step);
    return tiles;
}

// The nearest tile that is free, or place beside the board, to which the walls of the field let her go. One
// from which she can't walk away comes last.
std::optional<Vector2> NearestPlaceToStand(const GridMapManager& map, Vector2 here, float radius,
                                           const Bounds& reach) {
    // Computed once for the whole search, as the cost of every tile on the board asks whether it
    // is in this list.
    const std::vector<const GridTile*> open = TilesWithWayOut(map);
    const auto space = map.CaptureCoordinateSpace();
    // A strip beside the board is wide enough when she fits between it and the wall.
    const float spare = (space.CellCenter({1, 0}).x - space.CellCenter({0, 0}).x) / 2 - radius;
    std::optional<Vector2> best;
    std::pair<bool, float> leastCost;
    // Running from -1 up to and including the map's size adds a ring one cell wide round the
    // board.
    for (std::int32_t y = -1; y <= map.mapSize.y; ++y)
        for (std::int32_t x = -1; x <= map.mapSize.x; ++x) {
            const GridTile* tile = map.GetTileByGridPos({x, y});
            const Vector2 middle = space.CellCenter({x, y}),
                          place = PlayerAirwallSystem::ClampCircleCenter(middle, radius, reach);
            // On the board the walls must leave the tile's middle where it is. Beside it, where
            // there is no tile, they may shift the place by up to the spare width.
            if (tile ? !IsFreeForPlayer(tile) || Distance(place, middle) > kSlack
                     : Distance(place, middle) > spare)
                continue;
            // Pairs compare their first member first, so an enclosed tile at distance 0.1 loses to
            // an open one at distance 5. Places beside the board have no tile and count as open.
            const std::pair cost{tile && std::ranges::count(open, tile) == 0, Distance(place, here)};
            // Of equal costs the first one found stays. The cost is compared only once there is a
            // best place, as it means nothing before.
            if (best && cost >= leastCost) continue;
            best = place;
            leastCost = cost;
        }
    return best;
}

}  // namespace

// Hands out the live list and no copy. A loop over it must not enable or disable a player on the
// way, since that changes the vector under the iterator.
const std::vector<Ref<GameplayPlayerController>>& GameplayPlayerController::ActiveGameplayPlayers() {
    return activeControllers;
}

// The base class goes first. Setting the grid unit bit again after ConfigureMovementBody does no
// harm, as it is merely or-ed into the mask.
void GameplayPlayerController::OnEnable() {
    PlayerController::OnEnable();
    SetCollidesWith(Layers::kGridUnit, true);
    activeControllers.emplace_back(this);
    BulletRuntimePreCollisionProcessorRegistry::Register(this);
}

// Ending the pass-through first gives back the enemy bit when she is disabled in the middle of a
// dash. The visuals are put back as well, so no offset remains on the children while she is off.
// The base class comes last, in reverse of OnEnable.
void GameplayPlayerController::OnDisable() {
    SetDashEnemyPassThrough(false);
    BulletRuntimePreCollisionProcessorRegistry::Unregister(this);
    std::erase(activeControllers, Ref(this));
    ResetVisualSmoothing();
    PlayerController::OnDisable();
}

// ---- the light body

void GameplayPlayerController::CacheMovementComponents() {
    // Any of the three may stay null, and the methods that use them check for that. The trigger is
    // looked for below her object, the other two on it.
    lightBody_ = TryGet<LightBody2D>();
    lightCollider_ = TryGet<LightCircleCollider2D>();
    touchTrigger_ = Object().TryGetBelow<PlayerTouchTrigger>();
}

// A missing component is logged but doesn't stop her: position and touch radius then come from the
// base class, while mass and velocity read as zero.
void GameplayPlayerController::ConfigureMovementBody() {
    if (!lightBody_) GameLog::LogError("[GameplayPlayerController] " + Name() + " 缺少 LightBody2D 组件!");
    if (!lightCollider_)
        GameLog::LogError("[GameplayPlayerController] " + Name() + " 缺少 LightCircleCollider2D 组件!");
    SetCollidesWith(Layers::kGridUnit, true);
}

// Changes one bit and keeps the rest. With the mask 0101 and the bit 0010, switching on gives 0111
// and switching off again gives 0101.
void GameplayPlayerController::SetCollidesWith(int layer, bool collides) {
    if (!lightCollider_) return;
    const std::uint32_t mask = lightCollider_->CollisionMask().bits, bit = LayerMask{layer}.bits;
    lightCollider_->SetCollisionMask(LayerMask(collides ? mask | bit : mask & ~bit));
}

void GameplayPlayerController::SetDashEnemyPassThrough(bool isEnabled) {
    // A stored value means that the pass-through is on. Leaving when the state already fits keeps
    // a second enable from storing the bit that the first one has just cleared.
    if (!lightCollider_ || isEnabled == collidedWithEnemies_.has_value()) return;
    if (isEnabled) {
        // What she had is remembered before it is cleared. The end of the dash switches the bit on
        // only if it was on before, and empties the memory in either case.
        collidedWithEnemies_ = lightCollider_->CollisionMask().Has(Layers::kEnemy);
        SetCollidesWith(Layers::kEnemy, false);
    } else if (*std::exchange(collidedWithEnemies_, std::nullopt)) {
        SetCollidesWith(Layers::kEnemy, true);
    }
}

float GameplayPlayerController::BodyMass() const {
    return lightBody_ ? lightBody_->Mass() : 0;
}

void GameplayPlayerController::SetBodyMass(float mass) {
    if (lightBody_) lightBody_->SetMass(mass);
}

float GameplayPlayerController::ReadTouchColliderRadius() const {
    return lightCollider_ ? lightCollider_->Radius() : TouchRadius();
}

Vector2 GameplayPlayerController::GetTouchOffset() const {
    return lightCollider_ ? lightCollider_->Offset() : Vector2::Zero();
}

Vector2 GameplayPlayerController::GetBodyPosition() const {
    return lightBody_ ? lightBody_->Position() : PlayerController::GetBodyPosition();
}

void GameplayPlayerController::SetBodyPosition(Vector2 position) {
    if (lightBody_)
        lightBody_->SetPosition(position);
    else
        PlayerController::SetBodyPosition(position);
    // Without this the visuals would glide from the old place to the new one whenever the jump is
    // shorter than visualSnapDistance.
    ResetVisualSmoothing();
}

Vector2 GameplayPlayerController::GetBodyLinearVelocity() const {
    return lightBody_ ? lightBody_->LinearVelocity() : Vector2::Zero();
}

void GameplayPlayerController::SetBodyLinearVelocity(Vector2 velocity) {
    if (lightBody_) lightBody_->SetLinearVelocity(velocity);
}

// Units can be built over her and round her, and none can be moved in a fight. An archer whom no gun reaches
// would then keep the wave from ever ending.
void GameplayPlayerController::ClimbOutWhenShutIn() {
    constexpr float kStrainSeconds = 1, kStrainRadius = 0.4f;
    const GridMapManager* map = GridMapManager::TryGetExisting();
    // Frames that fail this test neither add to the strain nor clear it.
    if (!map || !LevelManager::IsInCombat() || GetMoveInput() == Vector2::Zero() || IsMovementRooted())
        return;
    const Vector2 place = BodyPosition();
    // The anchor moves only when she gets farther than the radius from it, so trembling against a
    // wall still counts as standing still.
    if (Distance(place, strainPlace_) > kStrainRadius) {
        strainPlace_ = place;
        strainSeconds_ = 0;
    }
    if ((strainSeconds_ += Clock().Delta()) < kStrainSeconds) return;
    // Cleared before the search below, so that the flood fill runs at most once for each second of
    // strain, even if it finds that nothing has to be done.
    strainSeconds_ = 0;

    Vector2Int cell;
    map->TryWorldPosToGridPosNoClamp(place, cell);
    const GridTile* under = map->GetTileByGridPos(cell);
    const std::vector<const GridTile*> open = TilesWithWayOut(*map);
    // Nothing happens beside the board, when no tile has a way out, or when her own tile has one
    // and she is only leaning on something. The test for an empty list also protects the
    // dereference of the minimum below.
    if (!under || open.empty() || std::ranges::count(open, under) > 0) return;
    // Distances are taken from a point ahead of her, so the side she steers to wins. With her at
    // (0, 0) and an input of (1, 0), a tile at (1, 0) is 0 away and one at (-1, 0) is 2 away.
    const auto distance = [ahead = place + GetMoveInput()](const GridTile* tile) {
        return Distance(tile->Transform().Position().XY(), ahead);
    };
    TeleportTo((*std::ranges::min_element(open, {}, distance))->Transform().Position().XY());
    if (ParticleManager* particles = ParticleManager::TryGetExisting())
        particles->PlayOneShot(ParticleEffectId::OnTowerPlace, BodyPosition());
}

// The trimming works on the velocity as the base class's step leaves it. It is done for every
// enabled controller, the rescue only for the main player.
void GameplayPlayerController::OnFixedUpdate() {
    PlayerController::OnFixedUpdate();
    SlowDownBeforeUnits();
    if (isMainPlayer) StepOutFromUnderUnits();
}

// In one step a dash takes her farther than she is wide. Two units that form a corner would then push her on
// to their other side.
void GameplayPlayerController::SlowDownBeforeUnits() {
    const auto* map = GridMapManager::TryGetExisting();
    // Half her radius is the longest move that goes unchecked. With a radius of 0.4 and steps of
    // 0.02 s, a speed of 5 covers 0.1 and returns early, while a speed of 25 covers 0.5 and is
    // examined.
    const float seconds = Clock().FixedDelta(), stride = BodyRadius() / 2;
    const Vector2 here = BodyPosition(), way = GetBodyLinearVelocity() * seconds;
    if (!map || stride <= 0 || way.Length() <= stride) return;
    // Nearer than this she leans on the unit, which the physics sees to.
    const auto isInUnit = [&](Vector2 place) {
        // She is probed at four points, one stride from the place along each axis. A point off the
        // board hits no unit.
        const auto isUnitAt = [&](Vector2 side) {
            Vector2Int cell;
            const GridTile* tile = map->TryWorldPosToGridPosNoClamp(place + side * stride, cell)
                                       ? map->GetTileByGridPos(cell)
                                       : nullptr;
            return tile && !IsFreeForPlayer(tile);
        };
        return isUnitAt({1, 0}) || isUnitAt({-1, 0}) || isUnitAt({0, 1}) || isUnitAt({0, -1});
    };
    // From inside a unit each part of the way would seem blocked and her velocity would drop to
    // zero, which would hold her there.
    if (isInUnit(here)) return;

    // Rounding up keeps each piece no longer than a stride: 0.5 at a stride of 0.2 makes 3 pieces
    // of about 0.167.
    const int strides = CeilToInt(way.Length() / stride);
    const Vector2 step = way / static_cast<float>(strides);
    // The x and y parts are tried one after the other, so a unit that blocks one of them still
    // lets her slide along it with the other.
    Vector2 place = here;
    bool isStopped = false;
    for (int i = 0; i < strides; ++i)
        for (const Vector2 part : {Vector2{step.x, 0}, Vector2{0, step.y}})
            if (isInUnit(place + part))
                isStopped = true;
            else
                place += part;
    // The new velocity ends this step exactly at the last free place. If the third of those 3
    // pieces is blocked, she gets 0.333 in 0.02 s, a speed of about 16.7 in place of 25. The
    // division is sound because a step of zero seconds has no length and returned above.
    if (isStopped) SetBodyLinearVelocity((place - here) / seconds);
}

// One unit pushes her out by itself. Several that touch only hand her to each other, without end, and so do a
// unit at the board's edge and the wall that closes in on it after a fight.
void GameplayPlayerController::StepOutFromUnderUnits() {
    const auto* map = GridMapManager::TryGetExisting();
    // Looked up again only while the reference is empty, and then kept for later steps.
    if (!walls_) walls_ = World().FindFirst<AirwallController>();
    Bounds reach;
    if (!map || !walls_ || !walls_->TryGetPlayerWorldBounds(reach)) return;
    // From here on her place is where the walls would put her, which is not always where the body
    // is.
    const Vector2 here = PlayerAirwallSystem::ClampCircleCenter(BodyPosition(), BodyRadius(), reach);
    Vector2Int cell;
    const GridTile* below =
        map->TryWorldPosToGridPosNoClamp(here, cell) ? map->GetTileByGridPos(cell) : nullptr;
    const bool isBuried = below && !IsFreeForPlayer(below);
    // Counts unbroken time only: one step with her middle over a free tile starts it anew.
    buriedSeconds_ = isBuried ? buriedSeconds_ + Clock().FixedDelta() : 0;
    // When the walls themselves push her into a unit there is no use in waiting for the physics,
    // so she is moved at once. Otherwise she has to be buried for kMostBuriedSeconds, about five
    // steps of 0.02 s.
    const bool isPressedIn = isBuried && Distance(here, BodyPosition()) > kSlack;
    if (!isPressedIn && buriedSeconds_ < kMostBuriedSeconds) return;
    // If no place is found she stays, and the search is repeated in the next step, as the count
    // isn't cleared here.
    if (const auto place = NearestPlaceToStand(*map, here, BodyRadius(), reach)) SetBodyPosition(*place);
}

// ---- pointer and touch

bool GameplayPlayerController::CanUseMouseMovement() const {
    return isMainPlayer && LevelManager::CurrentState() == LevelState::Combat;
}

bool GameplayPlayerController::IsPointerOverMouseMovementBlocker() const {
    // The base class's answer is enough to block. Without an overlay manager nothing more can.
    if (PlayerController::IsPointerOverMouseMovementBlocker()) return true;
    const auto* pointer = OverlayMouseInputManager::TryGetExisting();
    return pointer && (pointer->HasHoveredEnemy() || pointer->HasCurrentHoveredListener());
}

Camera* GameplayPlayerController::ResolveMouseMovementCamera() const {
    return CameraController::GameplayCamera();
}

// Outside combat, or without a trigger, the base class answers. MeleeWeapon::GetTouchedItems gets
// its objects through this call.
void GameplayPlayerController::GetTouchedObjects(std::vector<Ref<SceneObject>>& results) {
    if (touchTrigger_ && LevelManager::CurrentState() == LevelState::Combat)
        touchTrigger_->GetActiveTouchTargets(results);
    else
        PlayerController::GetTouchedObjects(results);
}

// ---- gliding after the body

void GameplayPlayerController::OnLateUpdate() {
    // Comes first so that the smoothing below works with the place she has after a rescue.
    ClimbOutWhenShutIn();
    // A sharpness of zero would make the fraction below zero, and the visuals would never follow.
    // It therefore switches smoothing off, as does a negative one.
    const bool smooths = smoothVisuals && visualSmoothSharpness > 0;
    if (lightBody_) lightBody_->carriesPictures = !smooths;
    if (!smooths || !lightBody_) return ResetVisualSmoothing();
    // Each frame closes a share of 1 - exp(-sharpness * delta) of the gap. At 80 and 1/60 s that
    // is about 0.74; two frames of 1/120 s leave the same remainder, so the glide doesn't depend
    // on the frame rate.
    const Vector2 position = lightBody_->SeenPosition();
    if (!smoothedVisualPosition_ || Distance(*smoothedVisualPosition_, position) >= visualSnapDistance)
        smoothedVisualPosition_ = position;
    *smoothedVisualPosition_ += (position - *smoothedVisualPosition_) *
                                Clamp01(1 - exact::Exp(-visualSmoothSharpness * Clock().Delta()));
    // The children are moved by their local positions, so the offset in the world is first turned
    // into her local space.
    ApplyVisualOffset(Transform().VectorToLocal(*smoothedVisualPosition_ - Transform().Position().XY()).XY());
}

void GameplayPlayerController::ApplyVisualOffset(Vector2 offset) {
    const auto shift = [this](Vector2 by) {
        for (const Ref<engine::Transform>& part : shiftedVisuals_)
            if (part) part->SetLocalPosition(part->LocalPosition() + by);
    };
    // The old offset is taken back from exactly the parts that got it, so offsets never add up,
    // and a weapon that has since been taken from her returns to its own position.
    shift(-visualOffset_);
    shiftedVisuals_.clear();
    visualOffset_ = offset;
    if (offset == Vector2::Zero()) return;
    // The parts are collected anew each time, which catches a weapon put in her hand since the
    // last frame.
    for (int i = 0; i < Object().ChildCount(); ++i) {
        SceneObject& child = Object().Child(i);
        if (child.Name() == "BodyHolder" || child.TryGet<WeaponBase>())
            shiftedVisuals_.emplace_back(child.Transform());
    }
    shift(offset);
}

// With the smoothed position forgotten, the next late update begins at the body and not at a stale
// place.
void GameplayPlayerController::ResetVisualSmoothing() {
    ApplyVisualOffset({});
    smoothedVisualPosition_.reset();
}

// ---- stopping enemy bullets

LightCircleCollider2D* GameplayPlayerController::TryGetEnemyBulletInterceptionRootCollider() {
    return isMainPlayer && Interception::TrySyncWithBody(lightCollider_.Get(), lightBody_.Get())
               ? lightCollider_.Get()
               : nullptr;
}

LightCircleCollider2D* GameplayPlayerController::TryGetEnemyBulletInterceptionTriggerCollider() {
    return isMainPlayer && touchTrigger_ ? touchTrigger_->TryGetRuntimeInterceptionCollider(lightBody_.Get())
                                         : nullptr;
}

bool GameplayPlayerController::ShouldProcess(float /*deltaTime*/) {
    if (!IsActiveAndEnabled() || !isMainPlayer) return false;
    // Both circles are fetched even when the first would settle the answer, as fetching one also
    // brings it to the body's position.
    const bool hasRoot = TryGetEnemyBulletInterceptionRootCollider() != nullptr;
    const bool hasTrigger = TryGetEnemyBulletInterceptionTriggerCollider() != nullptr;
    if (GameLog::EnableCombatHotPathLogs)
        GameLog::LogWarningFormat("{0} 预碰撞处理器激活：player={1} hasRoot={2} hasTrigger={3} bodyPos={4}",
                                  kInterceptLog, Name(), hasRoot, hasTrigger, Describe(BodyPosition()));
    return hasRoot || hasTrigger;
}

bool GameplayPlayerController::ShouldRecycle(BulletRuntime& bullet) {
    // Anything but an enemy projectile is left alone before a circle is fetched.
    if (!Interception::IsEnemyRuntimeProjectile(&bullet)) return false;
    for (const LightCircleCollider2D* circle :
         {TryGetEnemyBulletInterceptionRootCollider(), TryGetEnemyBulletInterceptionTriggerCollider()}) {
        // A circle that takes no part is null and is skipped. One crossing is enough, so the
        // second circle isn't tested after a hit on the first.
        if (!circle || !Interception::CrossesCircle(bullet, circle->WorldCenter(), circle->WorldRadius()))
            continue;
        if (GameLog::EnableCombatHotPathLogs)
            GameLog::LogWarningFormat(
                "{0} 预碰撞回收：template={1} shape={2} bulletGuardRadius={3:F3} collider={4} center={5} "
                "radius={6:F3} bulletPos={7}",
                kInterceptLog, bullet.Template ? bullet.Template->AssetName() : "null",
                bullet.Collision.ShapeType == LightColliderShapeType::Circle ? "Circle" : "Box",
                Interception::ResolveRuntimeBulletRadius(&bullet), circle->Name(),
                Describe(circle->WorldCenter()), circle->WorldRadius(),
                Describe(Interception::CollisionCenterAt(bullet, bullet.Motion.Position)));
        return true;
    }
    return false;
}

void GameplayPlayerSpawnUtility::EnsureMainPlayerSpawnPosition() {
    PlayerController* player = PlayerController::MainPlayer();
    const auto* map = GridMapManager::TryGetExisting();
    // Without a player there is no world to search, so walls stays null and the check below covers
    // both cases.
    auto* walls = player ? player->World().FindFirst<AirwallController>() : nullptr;
    Bounds reach;
    // These are the shop's bounds, unlike those StepOutFromUnderUnits uses. If anything is
    // missing, or no place is free, she stays where she is.
    if (!map || !walls || !walls->TryGetShopPlayerWorldBounds(reach)) return;
    const Vector2 usual = map->GridPosToWorldPos(DefaultSpawnGridPos);
    if (const auto place = NearestPlaceToStand(*map, usual, player->BodyRadius(), reach))
        player->SetBodyPosition(*place);
}

}  // namespace game
