/*
 * Works out the rectangles that hold the player and the enemies in each level state. A change of
 * state sets the target and starts a tween of the player's size and hidden width, which FinishMove
 * ends on the exact values; the enemies' size changes at once. Asking for the current bounds
 * computes them afresh from these sizes, the object's transform and, outside the shop, the main
 * camera. Whichever call comes first takes the starting state from the LevelManager.
 */
#include "field/grid/airwall_controller.h"

#include "engine/bodies/collider.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "field/grid/airwall_systems.h"
#include "run/loop/level_manager.h"

#include <algorithm>
#include <cmath>

namespace game {

REGISTER_TYPE(AirwallController)
    .Field("localCenterOffset", &AirwallController::localCenterOffset)
    .Field("shopPlayerSize", &AirwallController::shopPlayerSize)
    .Field("lootPlayerSize", &AirwallController::lootPlayerSize)
    .Field("shopHiddenWidth", &AirwallController::shopHiddenWidth)
    .Field("combatPlayerSize", &AirwallController::combatPlayerSize)
    .Field("constrainCombatPlayerToCamera", &AirwallController::constrainCombatPlayerToCamera)
    .Field("combatPlayerScreenPadding", &AirwallController::combatPlayerScreenPadding)
    .Field("combatPlayerBottomPadding", &AirwallController::combatPlayerBottomPadding)
    .Field("combatEnemySize", &AirwallController::combatEnemySize)
    .Field("moveDuration", &AirwallController::moveDuration)
    .Field("easeType", &AirwallController::easeType)
    .Loaded(&AirwallController::ApplyConfigurationLimits);

namespace {

constexpr float kLeastSide = 0.1f;
// Keeps a clipped span from shrinking to nothing, so its bounds still pass IsValidBounds.
constexpr float kLeastHalfSide = 0.005f;

// All other states count as Loot, so going from one of them to another moves nothing.
LevelState NormalizeState(LevelState state) {
    return state == LevelState::Combat || state == LevelState::Shop ? state : LevelState::Loot;
}

// A size of zero stands for no rectangle at all, as for the enemies outside combat.
bool IsValidBounds(const Bounds& bounds) {
    return bounds.extents.x > 0 && bounds.extents.y > 0;
}

bool HasSameSize(Vector2 a, Vector2 b) {
    // Compares squares: 1e-6 is a difference of 0.001 in length.
    return (a - b).SquaredLength() <= 1e-6f;
}

Bounds BuildBounds(Vector2 center, Vector2 size) {
    // Bounds takes half sizes, so 6 by 4 becomes extents of 3 by 2.
    return {center, size / 2};
}

// One axis of the clip: the middle and the half size of what the view leaves of the span.
std::pair<float, float> ClipSpan(float least, float most, float viewCenter, float viewHalf) {
    // Padding larger than the view would make the half size negative and turn the limits round.
    viewHalf = std::max(viewHalf, kLeastHalfSide);
    const float viewLeast = viewCenter - viewHalf, viewMost = viewCenter + viewHalf;
    least = Clamp(least, viewLeast, viewMost);
    most = Clamp(most, viewLeast, viewMost);
    const float half = std::max((most - least) / 2, kLeastHalfSide);
    // With a view from -2 to 6, a span from 0 to 10 becomes 0 to 6: middle 3, half 3. A span from
    // 10 to 12 falls together at 6; it gets the least half size, and its middle moves to 5.995 so
    // that it stays within the view.
    return {std::max(viewLeast + half, std::min((least + most) / 2, viewMost - half)), half};
}

}  // namespace

// Runs once the fields have been loaded. A duration of 0 is allowed and makes MoveAirwallToState
// go straight to the end.
void AirwallController::ApplyConfigurationLimits() {
    for (Vector2* size : {&shopPlayerSize, &lootPlayerSize, &combatPlayerSize, &combatEnemySize})
        *size = {std::max(size->x, kLeastSide), std::max(size->y, kLeastSide)};
    combatPlayerScreenPadding = std::max(combatPlayerScreenPadding, 0.0f);
    moveDuration = std::max(moveDuration, 0.0f);
}

void AirwallController::OnCreate() {
    EnsureInitialized();
    // The walls are arithmetic; an edge collider left below this object would only catch falling items.
    for (EdgeCollider* edge : Object().GetAllBelow<EdgeCollider>(true)) edge->SetEnabled(false);
    Object().GetOrAdd<PlayerAirwallSystem>();
    Object().GetOrAdd<EnemyAirwallSystem>();
    Object().GetOrAdd<BulletAirwallSystem>();
}

void AirwallController::OnEnable() {
    LevelManager::OnSwitchLevelState.Add(this, &AirwallController::HandleLevelStateChange);
}

void AirwallController::OnDisable() {
    LevelManager::OnSwitchLevelState.Remove(this, &AirwallController::HandleLevelStateChange);
    // The sizes stay where the tween left them, and currentState still names the state before the
    // move.
    moveTween.Kill();
}

void AirwallController::EnsureInitialized() {
    if (std::exchange(isInitialized, true)) return;
    const LevelManager* level = LevelManager::TryGetExisting();
    // Without a LevelManager the shop is assumed.
    ApplyStateImmediately(level ? level->State() : LevelState::Shop);
}

void AirwallController::ApplyStateImmediately(LevelState state) {
    moveTween.Kill();
    // Must be set before FinishMove, which takes the hidden width and the new currentState from
    // it.
    targetState = NormalizeState(state);
    currentEnemyLocalSize = GetEnemyLocalSize(state);
    FinishMove(GetPlayerLocalSize(state));
}

void AirwallController::HandleLevelStateChange(LevelState state) {
    EnsureInitialized();
    UpdateAirwall(state);
}

void AirwallController::UpdateAirwall(LevelState state) {
    state = NormalizeState(state);
    // Both must match. When only the target does, a move is still under way or was cut short by
    // OnDisable, and it starts again from the present size.
    if (state == targetState && state == currentState) return;
    targetState = state;
    MoveAirwallToState(state);
}

void AirwallController::MoveAirwallToState(LevelState state) {
    // Starts from the running values, so a change in the middle of a move carries on from where
    // the walls stand instead of jumping.
    const Vector2 from = currentPlayerLocalSize, to = GetPlayerLocalSize(state);
    const float hiddenFrom = currentHiddenWidth_, hiddenTo = GetHiddenWidth(state);
    currentEnemyLocalSize = GetEnemyLocalSize(state);
    moveTween.Kill();
    if ((HasSameSize(from, to) && hiddenFrom == hiddenTo) || moveDuration <= 0) return FinishMove(to);
    moveTween = Progress(moveDuration,
                         [=, this](float part) {
                             // Unclamped, so an ease that swings past its end may carry the size
                             // beyond the target for a while; FinishMove then sets it exactly.
                             currentPlayerLocalSize = LerpUnclamped(from, to, part);
                             currentHiddenWidth_ = LerpUnclamped(hiddenFrom, hiddenTo, part);
                         })
                    .SetEase(easeType)
                    .SetClock(TweenClock::Fixed)
                    .SetTarget(*this)
                    .OnComplete([=, this] { FinishMove(to); });
}

void AirwallController::FinishMove(Vector2 size) {
    currentPlayerLocalSize = size;
    currentHiddenWidth_ = GetHiddenWidth(targetState);
    currentState = targetState;
}

Vector2 AirwallController::GetWorldCenter() const {
    return Transform().PointToWorld(localCenterOffset).XY();
}

Vector2 AirwallController::GetWorldSize(Vector2 localSize) const {
    const Vector2 size = localSize * Transform().WorldScale().XY();
    // A mirrored object has a negative scale, but a size must not: 3 by 4 at a scale of (-2, 1)
    // gives 6 by 4.
    return {std::abs(size.x), std::abs(size.y)};
}

Vector2 AirwallController::GetPlayerLocalSize(LevelState state) const {
    if (state == LevelState::Combat) return combatPlayerSize;
    return state == LevelState::Shop ? shopPlayerSize : lootPlayerSize;
}

Vector2 AirwallController::GetEnemyLocalSize(LevelState state) const {
    return state == LevelState::Combat ? combatEnemySize : Vector2();
}

float AirwallController::GetHiddenWidth(LevelState state) const {
    return state == LevelState::Shop ? shopHiddenWidth : 0;
}

// Cuts the hidden width off the right side and leaves the left edge in place. A width of 10 around
// 0 with 2 hidden gets its middle at -1 and a width of 8, from -5 to 3.
Bounds AirwallController::BuildPlayerBounds(Vector2 localSize, float hiddenWidth) const {
    const Vector2 hidden = GetWorldSize({hiddenWidth, 0});
    return BuildBounds(GetWorldCenter() - hidden / 2, GetWorldSize(localSize) - hidden);
}

// Every question refreshes, so the clip follows the camera in each physics step.
void AirwallController::RefreshRuntimeBoundsCache() {
    EnsureInitialized();
    playerBounds_ = BuildPlayerBounds(currentPlayerLocalSize, currentHiddenWidth_);
    enemyBounds_ = BuildBounds(GetWorldCenter(), GetWorldSize(currentEnemyLocalSize));
    // The bars at the top stay after a fight; the shop's rectangle lies below them by itself.
    if (targetState == LevelState::Shop || !constrainCombatPlayerToCamera) return;
    const Camera* camera = World().Module<Cameras>().Main();
    // Without an orthographic main camera the rectangle stays unclipped.
    if (!camera || !camera->isOrthographic) return;
    const Vector2 view = camera->Transform().Position().XY();
    // Worked out before the clip, which overwrites the wall's own lower edge. With the view around
    // 0, a half height of 5, a bottom padding of 0.2 and the wall's edge at -8, this is -4.8.
    const float bottom =
        std::max(playerBounds_.Min().y, view.y - camera->halfHeight + combatPlayerBottomPadding);
    playerBounds_ = ClipPlayerBoundsToCamera(playerBounds_, view, camera->halfHeight, camera->Aspect(),
                                             combatPlayerScreenPadding);
    // The clip used the common padding on all four sides; this lets the lower edge down again to
    // its own. With a padding of 1 the clip gives -4, which becomes -4.8. The edge is never raised
    // here, so a bottom padding above the common one has no effect.
    if (const Vector3 least = playerBounds_.Min(); bottom < least.y)
        playerBounds_ = Bounds::FromMinMax({least.x, bottom, least.z}, playerBounds_.Max());
}

Bounds AirwallController::ClipPlayerBoundsToCamera(const Bounds& bounds, Vector2 cameraCenter,
                                                   float halfHeight, float aspect, float inset) {
    inset = std::max(inset, 0.0f);
    // The half width of the view is its half height times the aspect, less the inset: 5 at an
    // aspect of 1.6 with an inset of 1 leaves 7.
    const auto [x, halfX] =
        ClipSpan(bounds.Min().x, bounds.Max().x, cameraCenter.x, halfHeight * aspect - inset);
    const auto [y, halfY] = ClipSpan(bounds.Min().y, bounds.Max().y, cameraCenter.y, halfHeight - inset);
    return {{x, y}, {halfX, halfY}};
}

Bounds AirwallController::CurrentPlayerWorldBounds() {
    RefreshRuntimeBoundsCache();
    return playerBounds_;
}

Bounds AirwallController::CurrentEnemyWorldBounds() {
    RefreshRuntimeBoundsCache();
    return enemyBounds_;
}

// The bounds are written even when the answer is false.
bool AirwallController::TryGetPlayerWorldBounds(Bounds& bounds) {
    return IsValidBounds(bounds = CurrentPlayerWorldBounds());
}

bool AirwallController::TryGetEnemyWorldBounds(Bounds& bounds) {
    return IsValidBounds(bounds = CurrentEnemyWorldBounds());
}

// Answers from the configured combat size whatever the present state, so neither a running move
// nor the camera changes it.
bool AirwallController::TryGetCombatEnemyWorldBounds(Bounds& bounds) const {
    return IsValidBounds(bounds = BuildBounds(GetWorldCenter(), GetWorldSize(combatEnemySize)));
}

// The shop's full rectangle less its hidden strip, as it will be when a move there has ended.
bool AirwallController::TryGetShopPlayerWorldBounds(Bounds& bounds) const {
    return IsValidBounds(bounds = BuildPlayerBounds(shopPlayerSize, shopHiddenWidth));
}

}  // namespace game
