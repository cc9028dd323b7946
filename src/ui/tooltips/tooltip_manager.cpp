/*
 * Decides which tooltip is shown, with which record and where. A trigger enters through Show,
 * which remembers it and picks a panel by the type of its record; OnUpdate then refreshes that
 * panel after token changes or on a timer. The ShowBy functions show content without a trigger,
 * and so without refreshes. Apart from these, OnLateUpdate looks for special terrain under the
 * pointer and shows it in a copy of the gene panel, set beside the item's panel when both concern
 * the same unit. ForceHide clears all of it, and isActive_ holds tooltips back while a unit is
 * dragged.
 */
#include "ui/tooltips/tooltip_manager.h"

#include "core/events/events_manager.h"
#include "economy/shop_grid_unit.h"
#include "economy/shop_item_pool.h"
#include "economy/storage_box_grid_unit.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/ui/text/sprite_sheet.h"
#include "engine/window/screen.h"
#include "field/entities/field_item.h"
#include "field/entities/obstacle_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/mouse_input_manager.h"
#include "field/grid/input/overlay_mouse_input_manager.h"
#include "field/maps/special_terrain_tiles.h"
#include "run/loop/level_manager.h"
#include "ui/recipe_help/hover_combine_recipe_manager.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"
#include "ui/tooltips/tooltip_layout.h"
#include "ui/tooltips/tooltip_trigger.h"

namespace game {

REGISTER_TYPE(TooltipManager)
    .Field("enableRealtimeRefresh", &TooltipManager::enableRealtimeRefresh)
    .Field("realtimeRefreshInterval", &TooltipManager::realtimeRefreshInterval)
    .Field("towerTooltipDisplayer", &TooltipManager::towerTooltipDisplayer)
    .Field("geneTooltipDisplayer", &TooltipManager::geneTooltipDisplayer);

namespace {

using Usage = TooltipDisplayer::TooltipUsageContext;

// In pixels, between the two panels and to the screen's edges.
constexpr float kPairGap = 12;

// Any text may name a tag or a currency by its picture.
REGISTER_HOOK(ProcessStage::BeforeFirstScene, "TagSheet",
              [] { SpriteSheet::SetDefault(Load<SpriteSheet>("Sprite Assets/Tag_Sheet")); });
REGISTER_HOOK(ProcessStage::Reset, "TagSheet", [] { SpriteSheet::SetDefault(nullptr); });

// Objects with a rectangle below a canvas are seen by that canvas's camera, others by the main
// one. With no object or no camera the result is the screen's origin.
Vector2 DisplayPointOf(const SceneObject* object) {
    if (!object) return {};
    const Transform& place = object->Transform();
    if (place.TryRect() && object->TryGetAbove<Canvas>())
        return WorldToScreen(CameraOf(place), place.Position());
    const Camera* camera = object->World().Module<Cameras>().Main();
    return camera ? camera->WorldToScreen(place.Position()).XY() : Vector2();
}

// Takes corners 0 and 2 as the lower left and upper right ones, which suits a rectangle that isn't
// rotated.
Rect ScreenBoundsOf(const RectTransform& rect) {
    Camera* camera = CameraOf(rect.Owner());
    const std::array<Vector3, 4> corners = rect.WorldCorners();
    return Rect::FromMinMax(WorldToScreen(camera, corners[0]), WorldToScreen(camera, corners[2]));
}

// Units in the storage box or the shop hide the terrain behind them just as marked overlays do.
bool CoversTheBoard(const Collider* collider) {
    return collider && (OverlayMouseInputManager::HasOverlayInputBlockerInHierarchy(collider) ||
                        collider->Object().TryGetAbove<StorageBoxGridUnit>() ||
                        collider->Object().TryGetAbove<ShopGridUnit>());
}

// Null for any other kind of unit, in which case ArrangePair keeps only the panel and its badges
// clear.
const SpriteRenderer* BodyOf(const GridUnit& unit) {
    if (const auto* item = unit.TryGet<FieldItem>()) return item->sr.Get();
    const auto* obstacle = unit.TryGet<ObstacleBase>();
    return obstacle ? obstacle->sr.Get() : nullptr;
}

}  // namespace

void TooltipManager::OnCreate() {
    Singleton::OnCreate();
    TooltipDisplayer::ConfigurePassivePanel(Object());
}

void TooltipManager::OnEnable() {
    // Keeps each subscription in the list that OnDisable clears, so that enabling again doesn't
    // leave two listeners.
    const auto listen = [this](auto& event, auto listener) {
        subscriptions_.push_back(event.Subscribe(listener));
    };
    // Only notes the change, so that several in one frame cost a single refresh in OnUpdate.
    listen(ShopItemPool::TokenStateChanged, [this] { tokenStateRefreshPending_ = true; });
    listen(GridUnitPlaceHolder::OnBeginDragGridUnit, [this](GridUnit*) {
        MobileTooltipInteraction::CancelGesture();
        // Blocks Show, the refreshes and the terrain panel until the drag ends or the unit is
        // placed. Either event lifts the block.
        isActive_ = false;
        ForceHide();
    });
    listen(GridUnitPlaceHolder::OnEndDragGridUnit, [this](GridUnit*) { isActive_ = true; });
    listen(GridUnitPlaceHolder::OnPlaceGridUnit, [this](const auto&) { isActive_ = true; });
    listen(LevelManager::OnSwitchLevelState, [this](LevelState) {
        MobileTooltipInteraction::CancelGesture();
        // With touch tooltips off, an open panel stays through the change of state.
        if (MobileTooltipInteraction::Enabled()) ForceHide();
    });
}

void TooltipManager::OnDisable() {
    // OnLateUpdate hides this panel otherwise, and it doesn't run while the component is disabled.
    if (terrainDisplayer_) terrainDisplayer_->Hide();
    subscriptions_.clear();
    tokenStateRefreshPending_ = false;
}

void TooltipManager::OnDestroy() {
    // The copy hangs below the gene panel's parent, but it was made here and has to be removed
    // here.
    if (terrainDisplayer_) World().Destroy(terrainDisplayer_->Object());
    Singleton::OnDestroy();
}

TooltipTrigger* TooltipManager::CurrentTooltipTrigger() const {
    return currentTrigger_.Get();
}

// Null while the token system is off. The result points into the pool itself, so it shouldn't be
// kept beyond the moment.
const std::vector<EItemTag>* TooltipManager::OwnedTokenTags() const {
    const ShopItemPool* pool = ShopItemPool::TryFind();
    return pool && pool->tokenSystemEnabled ? &pool->tokenList : nullptr;
}

void TooltipManager::Show(TooltipTrigger& trigger) {
    if (!isActive_) return;
    const TooltipDataPtr data = trigger.TooltipData();
    // Comes before the shortcut for the same trigger, so the item's position is remembered afresh
    // on each call.
    if (HoverCombineRecipeManager* recipes = HoverCombineRecipeManager::TryGetExisting();
        recipes && data && trigger.IsFieldItem())
        recipes->RememberInspectedItem(data->ID, trigger.Transform().Position());
    // The same trigger again only updates the open panel. Hiding and showing it would make the
    // badges' side be decided anew and raise the event again.
    if (currentTrigger_ == &trigger) return RefreshCurrentPanel();

    // A tooltip of the handbook has no trigger, and must go too.
    ForceHide();
    // Must follow ForceHide, which clears the current trigger.
    currentTrigger_ = trigger;
    RefreshCurrentPanel();
    // Replaces the later time that RefreshCurrentPanel has just set, so the first timed refresh is
    // due at the next update.
    nextRealtimeRefreshTime_ = Clock().UnscaledTime();
    EventsManager::CallEvent<EventType::T0_OnShowHoverTip>();
}

// Needs a current trigger, which both callers make sure of.
void TooltipManager::RefreshCurrentPanel() {
    // With an interval of 0.2 at time 10 the next refresh is due at 10.2. A negative interval
    // counts as 0 and refreshes in every update.
    nextRealtimeRefreshTime_ = Clock().UnscaledTime() + std::max(0.0f, realtimeRefreshInterval);
    TooltipDisplayer* panel = GetDisplayerByTrigger(*currentTrigger_);
    if (!panel) return;
    // Set before the record, so that SetData already finds the new context.
    panel->SetUsageContext(currentTrigger_->IsFieldItem() ? Usage::Field : Usage::Default);
    panel->SetData(currentTrigger_->TooltipData());
    // Only a change of panels hides and shows; a refresh leaves the panel open.
    if (currentDisplayer_ != panel) {
        if (currentDisplayer_) currentDisplayer_->Hide();
        currentDisplayer_ = panel;
        panel->Show();
    }
    // Comes after the record, since in the shop SetPos measures the new badges to choose a side.
    panel->SetPos(DisplayPointOf(&currentTrigger_->Object()));
}

// The type of the record decides, not that of the trigger. A null record matches neither cast and
// ends in the error as well.
TooltipDisplayer* TooltipManager::GetDisplayerByTrigger(const TooltipTrigger& trigger) const {
    const TooltipDataPtr data = trigger.TooltipData();
    if (dynamic_cast<const TowerTooltipData*>(data.get())) return towerTooltipDisplayer.Get();
    if (dynamic_cast<const GeneTooltipData*>(data.get())) return geneTooltipDisplayer.Get();
    GameLog::LogError("未设置对应面板: " + trigger.Name());
    return nullptr;
}

void TooltipManager::Hide(const TooltipTrigger* trigger) {
    // When the pointer moves from one item to another, a late call for the first one mustn't close
    // the second one's panel.
    if (!trigger || currentTrigger_ != trigger) return;
    if (HoverCombineRecipeManager* recipes = HoverCombineRecipeManager::TryGetExisting()) recipes->LookAway();
    ForceHide();
}

// Also closes panels opened without a trigger, which the current trigger and displayer don't tell
// of.
void TooltipManager::ForceHide() {
    for (const Ref<TooltipDisplayer>& panel :
         {terrainDisplayer_, towerTooltipDisplayer, geneTooltipDisplayer})
        if (panel) panel->Hide();
    currentTrigger_ = nullptr;
    currentDisplayer_ = nullptr;
    nextRealtimeRefreshTime_ = 0;
}

void TooltipManager::RefreshCurrentTooltip() {
    if (!isActive_ || !currentTrigger_) return;
    currentTrigger_->RefreshTooltipData();
    // A trigger that no longer has a record leaves the panel as it was.
    if (currentTrigger_->TooltipData()) RefreshCurrentPanel();
}

void TooltipManager::OnUpdate() {
    // The flag is tested first, so it is taken back even when the timer is due too. A token change
    // with no current panel is thereby dropped.
    const bool isDue = std::exchange(tokenStateRefreshPending_, false) ||
                       (enableRealtimeRefresh && Clock().UnscaledTime() >= nextRealtimeRefreshTime_);
    if (isDue && currentDisplayer_) RefreshCurrentTooltip();
}

template <class Record, class Content>
void TooltipManager::ShowContent(const Content* content, TooltipDisplayer* panel, const SceneObject* beside) {
    // Lifts the block of a drag even when there is nothing to show.
    isActive_ = true;
    if (!content) return;
    // Leaves the current trigger and displayer empty, and they stay so here. The panel then isn't
    // refreshed by OnUpdate, and Hide for a trigger doesn't close it; the next Show does.
    ForceHide();
    if (!panel) return;
    const auto record = std::make_shared<Record>();
    record->Fill(*content);
    record->SetFiguresOnBoard();
    panel->SetUsageContext(beside && beside->TryGet<FieldItem>() ? Usage::Field : Usage::Default);
    panel->SetData(record);
    // A hidden panel only stores its place, and the layout waits for Show below. Both happen
    // before the next drawing, so the panel isn't seen at its old place.
    panel->SetPosForHB(DisplayPointOf(beside));
    panel->Show();
}

void TooltipManager::ShowByTowerDataSO(const TowerDataSO* towerData, const SceneObject* beside) {
    ShowContent<TowerTooltipData>(towerData, towerTooltipDisplayer.Get(), beside);
}

void TooltipManager::ShowByGeneDataSO(const GeneDataSO* geneData, const SceneObject* beside) {
    ShowContent<GeneTooltipData>(geneData, geneTooltipDisplayer.Get(), beside);
}

// Obstacles share the gene panel.
void TooltipManager::ShowByObstacleDataSO(const ObstacleDataSO* obstacleData, const SceneObject* beside) {
    ShowContent<ObstacleTooltipData>(obstacleData, geneTooltipDisplayer.Get(), beside);
}

// Leaves the terrain panel out, as FindHoveredTerrainTile asks this to find out whether an item's
// panel has precedence.
bool TooltipManager::IsItemTooltipShown() const {
    return (towerTooltipDisplayer && towerTooltipDisplayer->IsShown()) ||
           (geneTooltipDisplayer && geneTooltipDisplayer->IsShown());
}

GridTile* TooltipManager::FindHoveredTerrainTile() const {
    const LevelManager* level = LevelManager::TryGetExisting();
    // Terrain is explained only in the shop and in combat, and only where tooltips open by
    // hovering.
    if (!isActive_ || !level ||
        (level->State() != LevelState::Shop && level->State() != LevelState::Combat) ||
        !TooltipTrigger::CanShowTooltipByHover() ||
        !MouseInputManager::TryGetExisting()->IgnoreLevelStateInputEnabled())
        return nullptr;
    const OverlayMouseInputManager* pointer = OverlayMouseInputManager::TryGetExisting();
    const GridMapManager* board = GridMapManager::TryGetExisting();
    if (!pointer || !pointer->overlayCamera || !board || !board->gridTilesMap ||
        CoversTheBoard(pointer->CurrentHoveredCollider()))
        return nullptr;

    const Vector2 screenPoint = GameplayInputGate::PointerScreenPosition().XY();
    const Ray ray = pointer->overlayCamera->ScreenRay(screenPoint);
    // A ray parallel to the board's plane doesn't meet it, and the division below would fail.
    if (ray.direction.z == 0) return nullptr;
    // How far along the ray the board's depth is reached: from z -10 with a direction of 0.5 to a
    // board at 0, that is 20.
    const float distance = (board->Transform().Position().z - ray.origin.z) / ray.direction.z;
    Vector2Int cell;
    // Points beside the board give no cell, in place of the nearest one.
    if (!board->TryWorldPosToGridPosNoClamp((ray.origin + ray.direction * distance).XY(), cell))
        return nullptr;
    GridTile* tile = board->GetTileByGridPos(cell);
    // In combat an occupied tile or an open item panel has precedence. In the shop both panels may
    // be open, and OnLateUpdate arranges them.
    if (!tile || !SpecialTerrainTiles::TryFind(*tile) || !SpecialTerrainTiles::IsRevealed(tile) ||
        (level->State() == LevelState::Combat && (tile->gridUnit || IsItemTooltipShown())))
        return nullptr;
    return World().Module<PointerEvents>().IsOverInterface(screenPoint) ? nullptr : tile;
}

// Made at the first need and then kept. The caller has checked that the gene panel is there.
TooltipDisplayer& TooltipManager::EnsureTerrainDisplayer() {
    if (terrainDisplayer_) return *terrainDisplayer_;
    TooltipDisplayer& copy =
        Instantiate(*geneTooltipDisplayer, {.parent = geneTooltipDisplayer->Object().Parent()});
    copy.Object().SetName("Panel_Tooltip_Terrain");
    // The original may be shrunk now for what it shows.
    if (RectTransform* panel = copy.PanelRect()) {
        // The copy remembers the first scale and width it reads as its usual ones, so both must be
        // right before its first layout.
        panel->Owner().SetLocalScale(geneTooltipDisplayer->GetDesignPanelScale());
        panel->SetWidth(geneTooltipDisplayer->DesignWidth());
    }
    terrainDisplayer_ = copy;
    return copy;
}

void TooltipManager::OnLateUpdate() {
    const GridTile* tile = FindHoveredTerrainTile();
    if (!tile || !geneTooltipDisplayer) {
        if (terrainDisplayer_) terrainDisplayer_->Hide();
        return;
    }
    // One record is filled again for each tile, in place of making a new one per frame.
    terrainData_->Refresh(SpecialTerrainTiles::TryFind(*tile)->TooltipKey());
    TooltipDisplayer& panel = EnsureTerrainDisplayer();
    panel.SetData(terrainData_);
    if (!panel.IsShown()) panel.Show();
    panel.SetPos(OverlayMouseInputManager::TryGetExisting()
                     ->overlayCamera->WorldToScreen(tile->Transform().Position())
                     .XY());
    // Done at once, because ArrangePair measures the panel on the screen. The place is restored
    // because ArrangePair moved the panel in the last frame, and an equal SetPos alone wouldn't
    // bring it back.
    panel.RefreshLayoutAndFitToScreen(false, true);
    // The panels are arranged as a pair only when the open tooltip belongs to the unit that stands
    // on this tile.
    if (tile->gridUnit && currentDisplayer_ && currentDisplayer_->IsShown() && currentTrigger_ &&
        tile->gridUnit == currentTrigger_->Object().TryGetAbove<GridUnit>())
        ArrangePair(*currentDisplayer_, panel, BodyOf(*tile->gridUnit));
}

void TooltipManager::ArrangePair(TooltipDisplayer& primary, TooltipDisplayer& secondary,
                                 const SpriteRenderer* item) const {
    RectTransform* rect = secondary.PanelRect();
    if (!primary.PanelRect() || !rect) return;
    // Brings the first panel's size up to date before it is measured, without sending it back to
    // its stored place.
    primary.RefreshLayoutAndFitToScreen(false, false);
    Rect taken = ScreenBoundsOf(*primary.PanelRect());
    // Widens the occupied area until it also encloses the given one. The second panel then avoids
    // the whole box, empty corners included.
    const auto leaveInSight = [&taken](const Rect& area) {
        taken = Rect::FromMinMax({std::min(taken.x, area.x), std::min(taken.y, area.y)},
                                 {std::max(taken.XMax(), area.XMax()), std::max(taken.YMax(), area.YMax())});
    };
    if (const SceneObject* badges = primary.BuffBadgeRoot())
        leaveInSight(ScreenBoundsOf(*badges->Transform().TryRect()));
    // It lies beside its own panel, where the second one would cover it.
    if (item) {
        const Camera& camera = *OverlayMouseInputManager::TryGetExisting()->overlayCamera;
        const Bounds body = item->Bounds();
        leaveInSight(
            Rect::FromMinMax(camera.WorldToScreen(body.Min()).XY(), camera.WorldToScreen(body.Max()).XY()));
    }
    const Rect screen = World().Module<Screen>().SafeArea();
    // On a safe area 1920 wide this leaves 1896. The lower limit of 1 keeps the size positive on a
    // tiny screen.
    const Rect safe{screen.x + kPairGap, screen.y + kPairGap, std::max(1.0f, screen.width - 2 * kPairGap),
                    std::max(1.0f, screen.height - 2 * kPairGap)};
    const Rect own = ScreenBoundsOf(*rect);
    const Rect place = TerrainTooltipLayout::PlaceSecondary(taken, {own.width, own.height}, safe, kPairGap);
    // The next OnLateUpdate shows it again and makes another attempt.
    if (place.width <= 0 || place.height <= 0) return secondary.Hide();

    engine::Transform& panel = rect->Owner();
    // Both widths are in pixels, so their ratio is the further shrinking: from 400 to 300 is 0.75,
    // which turns a scale of 0.8 into 0.6.
    panel.SetLocalScale(panel.LocalScale() * (place.width / own.width));
    // With the pivot in the lower left corner, the panel's position is that of the place's
    // minimum. The stored placement brings the old pivot back in the next pass.
    rect->SetPivot({0, 0});
    Vector3 corner;
    // If the point can't be converted, the panel keeps its position.
    if (ScreenToWorld(*panel.Parent()->TryRect(), place.Min(), CameraOf(panel), corner))
        panel.SetPosition(corner);
}

}  // namespace game
