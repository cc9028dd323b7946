/*
 * Turns pointer events on handbook entries into looks, tooltips, lock tips and page turns, both
 * for units on the grid and for slots in a recipe. At most one entry is hovered at a time, held in
 * a shared reference; beginning a hover ends the previous one, and the looks are worked out from
 * that reference. With a mouse, entering and leaving drive the hover. In touch mode real enter
 * events are ignored, and a tap pins the hover or turns the page instead. The base class handles
 * the hover, while the two handlers supply the record, the lock state and the look.
 */
#include "ui/handbook/canvas_grid_mouse_handlers.h"

#include "catalog/records/enemy_data.h"
#include "catalog/records/enemy_tag.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/obstacle_data.h"
#include "catalog/records/tower_data.h"
#include "core/helpers/game_utils.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/sprite.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/ui/pointer/pointer_events.h"
#include "field/grid/input/mouse_input_manager.h"
#include "meta/item_unlocker_panel.h"
#include "presentation/audio/audio_manager.h"
#include "ui/handbook/canvas_grid_tile.h"
#include "ui/handbook/canvas_grid_unit.h"
#include "ui/handbook/handbook_lock_tip.h"
#include "ui/handbook/handbook_script.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"
#include "ui/tooltips/tooltip_manager.h"

namespace game {

using View = HandbookEntryView;
using OnGrid = CanvasGridUnitMouseHandler;
using Slot = CanvasCombUnitMouseHandler;
using Touch = MobileTooltipInteraction;

REGISTER_TYPE(HandbookEntryView).Field("image", &View::image);
REGISTER_TYPE(CanvasGridUnitMouseHandler).Base<View>();
REGISTER_TYPE(CanvasCombUnitMouseHandler).Base<View>();

namespace {

// In a recipe, a cell is this large unless the slot is too small for that.
constexpr float kRecipeCellSize = 56;
// From a purchase window's upper left corner to the upper right one of its tooltip.
constexpr Vector2 kPinnedTooltipOffset{-24, -86};

// The hovered entry, shared by both kinds of handler. It outlives any one handbook, hence the
// reset below.
Ref<View> activeHover;
REGISTER_HOOK(ProcessStage::Reset, "HandbookEntryView", [] { activeHover = nullptr; });

bool IsTooltipInputEnabled() {
    const MouseInputManager* pointer = MouseInputManager::TryGetExisting();
    return !pointer || pointer->TooltipInputEnabled();
}

// A missing event stands for a call from code and counts as a primary click.
bool IsPrimary(const PointerEvent* event) {
    return !event || (event->button == PointerButton::Left && !event->isDragging);
}

}  // namespace

HandbookScript* View::Handbook() const {
    return Object().TryGetAbove<HandbookScript>();
}

bool View::IsActiveHover() const {
    return activeHover.Get() == this;
}

// A call without an event still gets through in touch mode.
bool View::IgnoresEnter(const PointerEvent* event) {
    return event && Touch::Enabled();
}

// The few looks are shared materials, so that a whole page is drawn together.
void View::ApplyCurrentMask() {
    constexpr std::string_view kMaterials[] = {"", "Materials/Handbook/Highlight",
                                               "Materials/Handbook/Locked", "Materials/Handbook/Unknown"};
    // The mask's number is the index, so the paths must keep the order of the enum's values. The
    // empty path gives no material at all, which is the plain look.
    const std::string_view path = kMaterials[static_cast<std::size_t>(CurrentMask())];
    if (image) image->SetMaterial(path.empty() ? nullptr : Load<Material>(path));
}

// The reference is set before the mask is applied, because CurrentMask asks IsActiveHover. Calling
// it again for the hovered entry changes nothing. A locked entry gets a lock tip in place of the
// tooltip, provided it sits in a handbook.
void View::BeginHover() {
    if (IsActiveHover()) return;
    ReleaseActiveHover();
    activeHover = this;
    ApplyCurrentMask();
    if (!IsLocked())
        ShowTooltip(IsTooltipInputEnabled());
    else if (HandbookScript* handbook = Handbook())
        ShowLockTip(*handbook);
}

// The reference is emptied first, so that the view no longer counts as hovered when its mask is
// worked out again. An entry that is gone by now needs no clearing up.
void View::ReleaseActiveHover() {
    const Ref<View> view = std::exchange(activeHover, nullptr);
    if (!view) return;
    view->ShowTooltip(false);
    view->ApplyCurrentMask();
    if (HandbookScript* handbook = view->Handbook(); handbook && handbook->lockTip)
        handbook->lockTip->CloseLockTip();
}

void View::ReleaseHover() {
    if (IsActiveHover()) ReleaseActiveHover();
}

void View::EndHoverUnlessPinned() {
    if (!Touch::IsPinned(this)) ReleaseHover();
}

// Returns whether the entry is pinned now. The callback holds a Ref and checks it, since the entry
// may be gone by the time the pin is let go.
bool View::TogglePinnedHover() {
    const bool isPinned = Touch::Toggle(this, [self = Ref(this)] {
        if (self) self->ReleaseHover();
    });
    if (isPinned) BeginHover();
    return isPinned;
}

void View::ShowTooltip(bool isShown) {
    TooltipManager* tooltips = TooltipManager::TryGetExisting();
    // Acts only on a change, so OnUpdate can call it in every frame. The wish is recorded even
    // without a manager to carry it out.
    if (std::exchange(showing_, isShown) == isShown || !tooltips) return;
    if (!isShown) return tooltips->ForceHide();
    // Only towers and genes have tooltips here; any other record opens nothing. OnTooltipShown
    // runs after the content is shown, so that a slot can then move the tooltip.
    if (const auto* tower = dynamic_cast<const TowerDataSO*>(Record());
        tower && tooltips->towerTooltipDisplayer) {
        tooltips->ShowByTowerDataSO(tower, &Object());
        OnTooltipShown(*tooltips->towerTooltipDisplayer);
    } else if (const auto* gene = dynamic_cast<const GeneDataSO*>(Record());
               gene && tooltips->geneTooltipDisplayer) {
        tooltips->ShowByGeneDataSO(gene, &Object());
        OnTooltipShown(*tooltips->geneTooltipDisplayer);
    }
}

// Lets the tooltip go and come back during a hover as tooltip input is switched off and on.
void View::OnUpdate() {
    if (IsActiveHover() && !IsLocked()) ShowTooltip(IsTooltipInputEnabled());
}

// ---- on the grid

CanvasGridUnit& OnGrid::Unit() const {
    // Dereferenced without a check: the handler has to sit at or below a CanvasGridUnit.
    return *Object().TryGetAbove<CanvasGridUnit>();
}

bool OnGrid::IsLocked() const {
    return Unit().UnitData().IsLocked;
}

const EntityDataSO* OnGrid::Record() const {
    return Unit().UnitData().DataSO.Get();
}

View::Mask OnGrid::CurrentMask() const {
    const CanvasGridUnitData& entry = Unit().UnitData();
    // The lock decides before anything else, so a locked entry never shows a highlight, even under
    // the pointer.
    if (entry.IsLocked) return entry.IsDiscovery() ? Mask::Silhouette : Mask::Locked;
    const HandbookScript* handbook = Handbook();
    // Among picks, the item that the page shows would look like one of them.
    const bool isPickedOut = handbook && (handbook->IsSelectionMode() ? handbook->IsLoadoutSelected(entry.ID)
                                                                      : handbook->HighlightObj() == &Unit());
    return isPickedOut || IsActiveHover() ? Mask::Highlight : Mask::Plain;
}

void OnGrid::ShowLockTip(HandbookScript& handbook) {
    const RectTransform& rect = Transform().MakeRect();
    // The tag is tested before the record's type; whatever is neither tag, enemy nor obstacle is
    // treated as an item.
    if (Unit().UnitData().EnemyTagDataSO) return handbook.lockTip->ShowEnemyTagLockTip(rect);
    if (const auto* enemy = dynamic_cast<const EnemyDataSO*>(Record()))
        return handbook.lockTip->ShowEnemyLockTip(rect, *enemy);
    if (const auto* obstacle = dynamic_cast<const ObstacleDataSO*>(Record()))
        return handbook.lockTip->ShowObstacleLockTip(rect, *obstacle);
    handbook.lockTip->ShowItemLockTip(Unit());
}

void OnGrid::OnTilePointerEnter(PointerEvent* event) {
    if (IgnoresEnter(event) || !IsActiveAndEnabled() || IsActiveHover()) return;
    BeginHover();
    // Until something is in focus, the right page follows the pointer.
    HandbookScript* handbook = Handbook();
    if (handbook && !IsLocked() && !handbook->HoldsPage() && !handbook->IsSelectionMode())
        handbook->ShowInfo(Unit().UnitData());
}

// A unit can be hit through its own handler or through a tile it occupies. A handler found above
// the hit object settles the question; only without one is the tile's occupant compared.
bool OnGrid::IsPointerOverItem(const SceneObject* underPointer) const {
    if (!underPointer) return false;
    if (const auto* handler = underPointer->TryGetAbove<OnGrid>()) return handler == this;
    const auto* tile = underPointer->TryGetAbove<CanvasGridTile>();
    return tile && tile->OccupantUnit() == &Unit();
}

// Moving on to another part of the same unit doesn't end the hover, which would make the tooltip
// flicker. Without an event there is nothing to compare, so it ends unless pinned.
void OnGrid::OnTilePointerExit(PointerEvent* event) {
    if (!event || !IsPointerOverItem(event->hit.object.Get())) EndHoverUnlessPinned();
}

void OnGrid::OnTilePointerClick(PointerEvent* event) {
    HandbookScript* handbook = Handbook();
    if (!handbook || !IsActiveAndEnabled() || !IsPrimary(event)) return;
    const bool pins = Touch::Enabled() && !handbook->IsSelectionMode();
    // In touch mode a tap toggles the pin, and the tap that unpins does nothing more. A locked
    // entry also stops here, but its first tap has already shown the lock tip through the hover.
    if ((pins && !TogglePinnedHover()) || IsLocked()) return;
    handbook->SetHighlight(Unit());
    // While a loadout is being picked, a click adds or removes the item and never pins.
    if (handbook->IsSelectionMode()) return handbook->ToggleLoadoutItem(Unit().UnitData().ID);
    if (pins) return;
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_OnButtonClick);
    BeginHover();
}

// ---- in a recipe

void Slot::SetItem(const std::string& id, bool isLocked) {
    // Comes before the change, as the tip on show belongs to the old item. An id that isn't found
    // hides the slot and leaves the rest untouched.
    ReleaseHover();
    const std::optional<HandbookItem> item = HandbookItem::Find(id);
    Object().SetActive(item.has_value());
    if (!item) return;
    ID = id;
    dataSO = item->record;
    image->SetSprite(item->sprite);
    SetLockedState(isLocked);
    // An image on the slot's own object keeps the slot's size; only a separate one is fitted.
    if (&image->Object() == &Object()) return;
    const Vector2 cells = ShapeSize(EnumToShape(item->shape)).ToFloat(), room = Transform().MakeRect().Size();
    // One cell size for both directions keeps the shape's proportions. A shape of 2 by 3 in a room
    // of 120 by 120 takes the least of 56, 60 and 40, and so measures 80 by 120.
    image->Rect().SetSizeDelta(cells * std::min({kRecipeCellSize, room.x / cells.x, room.y / cells.y}));
}

void Slot::SetLockedState(bool isLocked) {
    isLocked_ = isLocked;
    if (!image) image = TryGet<Image>();
    ApplyCurrentMask();
}

const EntityDataSO* Slot::Record() const {
    return dataSO.Get();
}

View::Mask Slot::CurrentMask() const {
    return isLocked_ ? Mask::Locked : IsActiveHover() ? Mask::Highlight : Mask::Plain;
}

void Slot::ShowLockTip(HandbookScript& handbook) {
    handbook.lockTip->ShowLockTip(Transform().Position());
}

bool Slot::IsUnderItemUnlocker() const {
    return Object().TryGetAbove<ItemUnlockerPanel>() != nullptr;
}

void Slot::OnTooltipShown(TooltipDisplayer& tooltip) {
    if (IsUnderItemUnlocker()) PinTooltipToPanelLeft(tooltip);
}

// Needs an ItemUnlockerPanel above, which OnTooltipShown has checked. The window's own panel, if
// there is one, replaces the given anchor. The corner goes through screen space, because the
// anchor and the tooltip may lie on different canvases. The pivot {1, 1} puts the tooltip's upper
// right corner at that place.
void Slot::PinTooltipToPanelLeft(TooltipDisplayer& tooltip) const {
    const RectTransform* anchor = Object().TryGetAbove<ItemUnlockerPanel>()->TooltipAnchor();
    if (!tooltip.PanelRect() || !anchor) return;
    if (SceneObject* panel = anchor->Owner().Object().FindChild("UnlockerPanel"))
        anchor = &panel->Transform().MakeRect();
    const Vector2 corner = WorldToScreen(CameraOf(anchor->Owner()), anchor->WorldCorners()[1]);
    const Vector2 place = GameUtils::ScreenPosToUIPos(corner, *tooltip.PanelRect());
    tooltip.ApplyAnchoredLayoutAndFit({place + kPinnedTooltipOffset, {1, 1}}, true);
}

// Null for a locked item or outside a handbook, and then there is no page to turn to.
HandbookScript* Slot::HandbookToTurn() const {
    return isLocked_ ? nullptr : Handbook();
}

void Slot::OnPointerEnter(PointerEvent* event) {
    if (!IgnoresEnter(event) && !ID.empty()) BeginHover();
}

void Slot::OnPointerExit(PointerEvent*) {
    // A press that leaves the slot is forgotten, so letting go after coming back turns no page.
    isPressed_ = false;
    EndHoverUnlessPinned();
}

void Slot::OnPointerDown(PointerEvent* event) {
    if (IsPrimary(event)) isPressed_ = true;
}

// The mouse turns the page here, and touch does so in OnPointerClick; each of the two returns
// early in the other's mode, so one tap can't turn twice. A press held for LongPressThreshold or
// longer doesn't count.
void Slot::OnPointerUp(PointerEvent* event) {
    const bool wasPressed = std::exchange(isPressed_, false);
    const double held = event ? World().Module<PointerEvents>().HeldSeconds(event->pointerId) : 0;
    // A press that has become a drag of the list, or was broken off, isn't eligible any more.
    const bool isTap = !event || (event->isClickEligible && held < LongPressThreshold);
    if (!wasPressed || Touch::Enabled() || !isTap) return;
    if (HandbookScript* handbook = HandbookToTurn()) handbook->TurnToItem(ID, false);
}

// Where there is no page to turn, for a locked item or outside a handbook, a tap pins the tip
// instead.
void Slot::OnPointerClick(PointerEvent* event) {
    if (!Touch::Enabled() || ID.empty() || !IsPrimary(event)) return;
    if (HandbookScript* handbook = HandbookToTurn())
        handbook->TurnToItem(ID, true);
    else
        TogglePinnedHover();
}

}  // namespace game
