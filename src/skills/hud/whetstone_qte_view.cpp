/*
 * Keeps a timing bar above the player in step with a session that it holds only weakly. After
 * Bind, OnLateUpdate counts the timers down and calls Refresh, which places the bar through the
 * main camera and copies the session's window, marker, score and time into the widgets. ShowResult
 * starts a fading red shake on a miss, or plays an effect on a success. Finish freezes the window
 * and the marker for a moment before the object destroys itself, which it also does once the
 * player or the session is gone.
 */
#include "skills/hud/whetstone_qte_view.h"

#include "engine/base/exact_math.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "field/entities/player_controller.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "presentation/effects/classified_safe_open_effect.h"
#include "skills/catalogue/whetstone_qte_session.h"
#include "tutorials/dialogue/dialogue_manager.h"

namespace game {

REGISTER_TYPE(WhetstoneQteView)
    .Field("panel", &WhetstoneQteView::panel)
    .Field("successZone", &WhetstoneQteView::successZone)
    .Field("marker", &WhetstoneQteView::marker)
    .Field("outline", &WhetstoneQteView::outline)
    .Field("zoneImage", &WhetstoneQteView::zoneImage)
    .Field("successCount", &WhetstoneQteView::successCount)
    .Field("countdown", &WhetstoneQteView::countdown)
    .Field("widthInCells", &WhetstoneQteView::widthInCells)
    .Field("heightAbovePlayer", &WhetstoneQteView::heightAbovePlayer);

namespace {

constexpr Color Neutral{0.88f, 0.95f, 1, 1}, kMissColor{1, 0, 0, 1};
// Three entries, so whatever indexes this table has to be capped at 2.
constexpr Color TierColors[] = {{0.2f, 0.72f, 1, 1}, {0.75f, 0.35f, 1, 1}, {1, 0.78f, 0.12f, 1}};
constexpr float kMissSeconds = 0.3f, kClosingSeconds = 0.4f, kMostOfScreenWidth = 0.72f;
// The purse, the flags and the buttons at the top, as a share of the screen's height.
constexpr float kTopBars = 0.1f;

}  // namespace

void WhetstoneQteView::Bind(PlayerController& princess, std::weak_ptr<const WhetstoneQteSession> game) {
    player = &princess;
    session = std::move(game);
    if (auto* dialogue = DialogueManager::TryGetExisting()) dialogue->KeepQuiet(princess.Object(), *this);
    Refresh();
}

void WhetstoneQteView::ShowResult(bool success, std::int32_t successes) {
    if (!success) {
        // A further miss during the shake starts it again at full strength.
        failureRemaining = kMissSeconds;
    } else if (player) {
        using enum ClassifiedSafeEffectTier;
        // One success gives tier 0, three or more give tier 2. The tier picks both the effect and
        // the colour of the counter.
        const std::int32_t tier = std::clamp(successes - 1, 0, 2);
        ClassifiedSafeOpenEffect::Play(player->VisualCenterPosition(), std::array{Rank2, Rank3, Rank4}[tier],
                                       player->Object().TryGetBelow<SpriteRenderer>());
        // This colour lasts until the next success, since Refresh changes only the counter's text
        // and size.
        successCount->SetColor(TierColors[tier]);
    }
    Refresh();
}

void WhetstoneQteView::Finish() {
    closing = true;
    closingRemaining = kClosingSeconds;
}

// The canvas has no scaler: its units are pixels.
void WhetstoneQteView::Refresh() {
    const auto game = session.lock();
    const Camera* camera = World().Module<Cameras>().Main();
    if (!player || !game || !camera) return;
    const GridMapManager* map = GridMapManager::TryGetExisting();
    const float cell = map ? map->cellSize() : 1;
    const Vector3 anchor = player->VisualCenterPosition() + Vector3{0, cell * heightAbovePlayer, 0};
    const Vector2 screen = Transform().MakeRect().Size();
    Vector2 place = camera->WorldToScreen(anchor).XY();
    // The width is measured between two projected points, so the bar follows the camera's zoom. If
    // five cells cover 200 pixels, the height is max(12, 11) = 12; at 400 pixels it is 22.
    const float width =
        std::min(camera->WorldToScreen(anchor + Vector3{cell * widthInCells, 0, 0}).x - place.x,
                 kMostOfScreenWidth * screen.x);
    const float height = std::max(12.0f, 0.055f * width);
    // The numbers beside it are twice as high.
    place.y = std::min(place.y, (1 - kTopBars) * screen.y - height);
    // Falls from 1 to 0 after a miss and fades the shake and the red together. The sine starts at
    // 0, so the bar doesn't jump, and the swing stays within 0.3 of the bar's height.
    const float miss = Clamp01(failureRemaining / kMissSeconds);
    const float shake = miss * height * exact::Sin((kMissSeconds - failureRemaining) * 110) * 0.3f;
    RectTransform& bar = panel->Transform().MakeRect();
    bar.SetSizeDelta({width, height});
    bar.SetAnchoredPosition(place + Vector2{shake, 0});
    outline->SetColor(LerpUnclamped(Neutral, kMissColor, miss));

    if (!closing) {
        RectTransform &zone = successZone->Transform().MakeRect(), &needle = marker->Transform().MakeRect();
        // Anchors are shares of the bar: a window that starts at 0.4 and is 0.2 wide spans 0.4 to
        // 0.6 at whatever width the bar has.
        zone.SetAnchors({game->WindowStart, 0}, {game->WindowStart + game->WindowWidth(), 1});
        zone.SetOffsets({}, {});
        zoneImage->SetColor(TierColors[std::min(game->Attempts, 2)]);
        needle.SetAnchors({game->Marker(), 0.5f}, {game->Marker(), 0.5f});
        needle.SetAnchoredPosition({});
        needle.SetSizeDelta({std::max(3.0f, 0.012f * width), height + 8});
    }
    successCount->SetText(std::to_string(game->Successes) + "/3");
    // Rounded up, so that 2.1 seconds show as 3 and 0 appears only when no time is left.
    countdown->SetText(std::to_string(ToInt32(std::ceil(game->Remaining()))));
    for (Label* text : {successCount.Get(), countdown.Get()}) {
        text->SetSize(std::max(16.0f, 1.1f * height));
        text->Transform().MakeRect().SetSizeDelta({3 * height, 2 * height});
    }
}

void WhetstoneQteView::OnLateUpdate() {
    failureRemaining = std::max(0.0f, failureRemaining - Clock().Delta());
    if (closing) closingRemaining -= Clock().Delta();
    // The closing timer starts below zero, so it counts only together with the flag; by itself it
    // would destroy the view in its first frame.
    if (!player || session.expired() || (closing && closingRemaining <= 0)) return World().Destroy(Object());
    // It lies over every window, and its game stands still there.
    panel->SetActive(!GameplayInputGate::IsLocked());
    Refresh();
}

}  // namespace game
