/*
 * Puts a marker at the board's edge for each direction from which the coming wave or a shrine
 * acts, while the shop is open. The manager listens for level states, gathers the directions and
 * makes one marker per entry, and rebuilds them all when the shrines' directions change. Each
 * marker turns its direction into a world point, pins itself to the matching place on its panel
 * and shows a hint on hover or tap. Directions are in degrees, counted anticlockwise from the
 * right.
 */
#include "run/hud/enemy_spawn_point_tips.h"

#include "combat/session/combat_session.h"
#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/content/instantiate.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/window/screen.h"
#include "field/grid/input/mouse_input_manager.h"
#include "field/obstacles/obstacle_runtime_service.h"
#include "run/loop/level_manager.h"
#include "run/waves/wave_manager.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"
#include "ui/widgets/motion/mobile_side_hint_layout.h"

#include <algorithm>
#include <cmath>

namespace game {

REGISTER_TYPE(EnemySpawnPointTipUI)
    .Field("body", &EnemySpawnPointTipUI::body)
    .Field("arrowAnchor", &EnemySpawnPointTipUI::arrowAnchor)
    .Field("tipLabel", &EnemySpawnPointTipUI::tipLabel)
    .Field("floatDistance", &EnemySpawnPointTipUI::floatDistance)
    .Field("floatDuration", &EnemySpawnPointTipUI::floatDuration)
    .Field("arrowFloatDistance", &EnemySpawnPointTipUI::arrowFloatDistance)
    .Field("arrowFloatDuration", &EnemySpawnPointTipUI::arrowFloatDuration);
REGISTER_TYPE(EnemySpawnPointTipManager)
    .Field("tipTemplate", &EnemySpawnPointTipManager::tipTemplate)
    .Field("uiPanel", &EnemySpawnPointTipManager::uiPanel);
// Markers go below the manager's own object when no panel is set.
MAY_STAY_EMPTY(EnemySpawnPointTipManager, "uiPanel");

namespace {

// Half the board, in world units.
constexpr Vector2 kHalfBoard{6, 4};
// In canvas units: the row of flags with a marker's arrow below it, and the shop, whose offers carry
// stickers, with an arrow above it.
constexpr float kRoomAtTop = 184, kRoomAtBottom = 332;
constexpr float kHoveredAlpha = 0.5f;
constexpr double kFadeSeconds = 0.2;

// A shrine that stands in a direction which has a marker needs none of its own.
constexpr float kDegreesOfOneMarker = 15;

// Without a session or its obstacles the list is empty, which OnUpdate() compares like any other.
std::vector<float> FindShrineDirections() {
    const CombatSession* session = LevelManager::CurrentSession();
    return session && session->Obstacles() ? session->Obstacles()->WaveDirections() : std::vector<float>();
}

Vector2 DirectionOf(float degrees) {
    return {exact::Cos(degrees * kDegreesToRadians), exact::Sin(degrees * kDegreesToRadians)};
}

// `seconds` covers the way there and back, hence the half for each leg. The movement starts from
// the present position and repeats without end, so an earlier tween is killed first.
void Bob(Transform& rect, Vector2 by, float seconds) {
    KillTweens(rect);
    AnchoredMoveTo(rect, rect.MakeRect().AnchoredPosition() + by, seconds / 2)
        .SetEase(Ease::InOutQuad)
        .SetLoops(-1, LoopKind::BackAndForth);
}

}  // namespace

// Stretches the direction until it meets the edge of the 12 by 8 board. 0 degrees gives (6, 0) and
// 90 gives (0, 4). At 45 the upper edge is met first, giving (4, 4). The divisor cannot be zero,
// as sine and cosine never vanish together.
Vector2 EnemySpawnPointTipUI::EdgePoint(float degrees) {
    const Vector2 direction = DirectionOf(degrees);
    return direction / std::max(std::abs(direction.x) / kHalfBoard.x, std::abs(direction.y) / kHalfBoard.y);
}

void EnemySpawnPointTipUI::Initialize(float degrees, Vector3 worldCenter) {
    const Vector2 edge = EdgePoint(degrees);
    targetWorldPosition_ = worldCenter + Vector3{edge.x, edge.y, 0};
    hasTargetWorldPosition_ = true;
    // Comes before the bobbing, which sways the children while the marker itself stays pinned.
    Pin();
    if (body) Bob(body->Transform(), {0, floatDistance}, floatDuration);
    if (!arrowAnchor) return;
    // An arrow at angle 0 stands for 90 degrees, straight up, so a quarter turn is taken off.
    arrowAnchor->Transform().SetLocalAngle(degrees - 90);
    Bob(arrowAnchor->Transform(), DirectionOf(degrees) * arrowFloatDistance, arrowFloatDuration);
}

// Converts the world point through the screen into the panel's space. Without a target, a panel or
// a valid conversion the marker stays where it is.
void EnemySpawnPointTipUI::Pin() {
    const RectTransform* panel = Transform().Parent() ? Transform().Parent()->TryRect() : nullptr;
    if (!hasTargetWorldPosition_ || !panel) return;
    Camera* camera = CameraOf(Transform());
    Vector2 local;
    if (!ScreenToLocal(*panel, WorldToScreen(camera, targetWorldPosition_), camera, local)) return;
    const Rect screen = panel->LocalRect();
    // Just the height is limited. On a panel reaching from −540 to 540, y is kept between −208 and
    // 356, while x follows the board's edge.
    Transform().MakeRect().SetAnchoredPosition(
        {local.x, Clamp(local.y, screen.y + kRoomAtBottom, screen.YMax() - kRoomAtTop)});
}

void EnemySpawnPointTipUI::OnPointerEnter(PointerEvent*) {
    const MouseInputManager* pointer = MouseInputManager::TryGetExisting();
    // No hint appears while gameplay input is switched off, and this holds for taps too, since
    // OnPointerClick() comes through here.
    if (pointer && !pointer->GameplayInputEnabled()) return;
    if (tipLabel) {
        const float x = WorldToScreen(CameraOf(Transform()), Transform().Position()).x;
        // The marker of another side may stand where the words are.
        Object().MoveToEnd();
        tipLabel->SetActive(true);
        // The last argument tells whether the marker stands in the left half of the screen.
        MobileSideHintLayout::Place(tipLabel.Get(), &Object(), x < World().Module<Screen>().Size().x / 2);
    }
    FadeBody(kHoveredAlpha);
}

void EnemySpawnPointTipUI::OnPointerExit(PointerEvent*) {
    // A hint pinned by a tap stays open when the pointer leaves.
    if (!MobileTooltipInteraction::IsPinned(this)) HideHint();
}

void EnemySpawnPointTipUI::OnPointerClick(PointerEvent* event) {
    MobileTooltipInteraction::HandleClick(
        *this, event, [=, this] { OnPointerEnter(event); }, [this] { HideHint(); });
}

void EnemySpawnPointTipUI::HideHint() {
    if (tipLabel) tipLabel->SetActive(false);
    FadeBody(1);
}

void EnemySpawnPointTipUI::FadeBody(float alpha) {
    if (!body) return;
    // A quick enter and exit would otherwise leave two fades working on the same alpha.
    KillTweens(*body);
    FadeTo(*body, alpha, kFadeSeconds);
}

void EnemySpawnPointTipManager::OnEnable() {
    LevelManager::OnSwitchLevelState.Add(this, [this](LevelState state) {
        // Every change of state removes the old markers, so entering the shop starts from an empty
        // list.
        ClearTips();
        if (state == LevelState::Shop) CreateTipsForCurrentWave();
    });
}

// A shrine can be broken, moved or set up while the shop is open.
void EnemySpawnPointTipManager::OnUpdate() {
    // shrineDirections_ holds what the present markers were built from. Any difference in values,
    // number or order rebuilds them all.
    if (LevelManager::CurrentState() != LevelState::Shop || FindShrineDirections() == shrineDirections_)
        return;
    ClearTips();
    CreateTipsForCurrentWave();
}

void EnemySpawnPointTipManager::OnDisable() {
    LevelManager::OnSwitchLevelState.RemoveAll(this);
    ClearTips();
}

void EnemySpawnPointTipManager::CreateTipsForCurrentWave() {
    const WaveManager* waves = World().FindFirst<WaveManager>(true);
    const RoundRuntimeDataPtr round = waves ? waves->CurrentWaveData() : nullptr;
    // With no wave manager or no data for the wave, no markers are made, not even for shrines.
    if (!round) return;
    std::vector<float> directions;
    // The round's own directions override those of its points.
    for (const DistributionData& direction : round->DistributionList())
        directions.push_back(waves->GetWaveProcessedPosition(direction));
    // The points are asked only when the round does not control its directions, and then only
    // those points that set their own.
    if (!round->EnableDistributionControl())
        for (const EnemySpawnDataPerPoint& point : round->Points())
            if (point.EnableDistributionControl)
                for (const DistributionData& direction : point.DistributionList)
                    directions.push_back(waves->GetPreprocessedPosition(direction, false));
    // Kept in the member as well, so that OnUpdate() has something to compare with.
    shrineDirections_ = FindShrineDirections();
    for (const float shrine : shrineDirections_)
        if (std::ranges::none_of(directions, [shrine](float other) {
                // The difference wraps around: 355 and 5 degrees are 10 apart and share a marker.
                // As each added shrine joins the list, two shrines close to each other share one
                // too.
                return std::abs(DeltaAngle(shrine, other)) < kDegreesOfOneMarker;
            }))
            directions.push_back(shrine);
    for (const float direction : directions) CreateTip(direction, waves->Transform().Position());
}

void EnemySpawnPointTipManager::CreateTip(float degrees, Vector3 worldCenter) {
    if (!tipTemplate) return;
    SceneObject& marker = Instantiate(*tipTemplate, uiPanel ? *uiPanel : Object());
    auto* tip = marker.TryGet<EnemySpawnPointTipUI>();
    // A template without the component gives nothing to control, so the copy is removed at once.
    if (!tip) return World().Destroy(marker);
    tip->Initialize(degrees, worldCenter);
    activeTips_.emplace_back(tip);
}

void EnemySpawnPointTipManager::ClearTips() {
    // The list is emptied before anything is destroyed, and a marker that has already gone is
    // skipped.
    for (const auto& tip : std::exchange(activeTips_, {}))
        if (tip) World().Destroy(tip->Object());
}

}  // namespace game
