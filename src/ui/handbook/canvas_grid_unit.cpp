#include "ui/handbook/canvas_grid_unit.h"

#include "catalog/records/enemy_tag.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/sprite.h"
#include "engine/scene/rect_transform.h"
#include "engine/tween/tween.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/pointer_event.h"
#include "field/grid/input/mouse_input_manager.h"
#include "presentation/audio/audio_manager.h"
#include "ui/handbook/handbook_script.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"
#include "ui/tooltips/tooltip_manager.h"

namespace game {

using View = HandbookEntryView;

REGISTER_TYPE(HandbookEntryView).Field("image", &View::image);
REGISTER_TYPE(CanvasGridUnit)
    .Base<View>()
    .Field("singleGridBackground", &CanvasGridUnit::singleGridBackground);
REGISTER_TYPE(CanvasCombUnitMouseHandler).Base<View>();

namespace {

// In a recipe, a cell is this large unless the slot is too small for that.
constexpr float kRecipeCellSize = 56;

Ref<View> activeHover;

bool IsTooltipInputEnabled() {
    const MouseInputManager* pointer = MouseInputManager::TryGetExisting();
    return !pointer || pointer->TooltipInputEnabled();
}

// Enemies, traits and obstacles.
bool IsDiscovery(const CanvasGridUnitData& entry) {
    return !HandbookItem::Of(entry.DataSO.Get()) && !dynamic_cast<SkillDataSO*>(entry.DataSO.Get());
}

}  // namespace

HandbookScript* View::Handbook() const {
    return Object().TryGetAbove<HandbookScript>();
}

void View::SetUnitData(CanvasGridUnitData data) {
    if (activeHover == this) ReleaseActiveHover();
    data_ = std::move(data);
    image->SetSprite(data_.Sprite);
    RefreshLook();
}

// The few looks are shared materials, so that a whole page is drawn together.
void View::RefreshLook() {
    std::string_view look;
    if (data_.IsLocked)
        look = IsDiscovery(data_) ? "Materials/Handbook/Unknown" : "Materials/Handbook/Locked";
    else if (activeHover == this || IsPickedOut())
        look = "Materials/Handbook/Highlight";
    image->SetMaterial(look.empty() ? nullptr : Load<Material>(look));
}

void View::BeginHover() {
    if (activeHover == this) return;
    ReleaseActiveHover();
    activeHover = this;
    RefreshLook();
    if (!data_.IsLocked) {
        ShowTooltip(IsTooltipInputEnabled());
        OnHovered();
    } else if (HandbookScript* handbook = Handbook()) {
        handbook->ShowLockTip(*this);
    }
}

void View::ReleaseActiveHover() {
    const Ref<View> view = std::exchange(activeHover, nullptr);
    if (!view) return;
    view->ShowTooltip(false);
    view->RefreshLook();
    if (HandbookScript* handbook = view->Handbook()) handbook->CloseLockTip();
}

void View::ShowTooltip(bool isShown) {
    TooltipManager* tooltips = TooltipManager::TryGetExisting();
    if (std::exchange(showsTooltip_, isShown) == isShown || !tooltips) return;
    if (!isShown) return tooltips->ForceHide();
    if (const auto* tower = dynamic_cast<TowerDataSO*>(data_.DataSO.Get()))
        tooltips->ShowByTowerDataSO(tower, &Object());
    if (const auto* gene = dynamic_cast<GeneDataSO*>(data_.DataSO.Get()))
        tooltips->ShowByGeneDataSO(gene, &Object());
}

void View::OnPointerEnter(PointerEvent* event) {
    if (!event || !MobileTooltipInteraction::Enabled()) BeginHover();
}

void View::OnPointerExit(PointerEvent*) {
    if (activeHover == this && !MobileTooltipInteraction::IsPinned(this)) ReleaseActiveHover();
}

void View::OnPointerClick(PointerEvent* event) {
    if (event && (event->button != PointerButton::Left || event->isDragging)) return;
    const Ref<View> self(this);
    if ((!data_.IsLocked && !OnChosen()) || !MobileTooltipInteraction::Enabled()) return;
    const auto release = [self] {
        if (activeHover == self) ReleaseActiveHover();
    };
    if (MobileTooltipInteraction::Toggle(this, release)) BeginHover();
}

void View::OnUpdate() {
    if (activeHover == this && !data_.IsLocked) ShowTooltip(IsTooltipInputEnabled());
}

void View::OnDisable() {
    if (activeHover == this) ReleaseActiveHover();
}

// ---- on the grid

void CanvasGridUnit::Place(Vector2Int origin, float cellSize) {
    cellSize_ = cellSize;
    const Vector2 size = ShapeSize(UnitData().Shape).ToFloat() * cellSize;
    const Vector2 middle = origin.ToFloat() * cellSize + size / 2;
    Transform().MakeRect().SetAll({0, 1}, {0, 1}, {0.5f, 0.5f}, {middle.x, -middle.y}, size);
    singleGridBackground->SetActive(IsDiscovery(UnitData()));
}

void CanvasGridUnit::PlayAppearAnimation(float startScale, float duration) {
    KillTweens(Transform());
    Transform().SetLocalScale(Vector3::One() * (duration > 0 ? Clamp(startScale, 0.01f, 1.0f) : 1));
    if (duration > 0) ScaleTo(Transform(), 1.0f, duration).SetEase(Ease::OutBack).SetUnscaled();
}

bool CanvasGridUnit::IsRaycastLocationValid(Vector2 screenPoint, Camera* camera) {
    const RectTransform& rect = Transform().MakeRect();
    Vector2 local;
    if (!ScreenToLocal(rect, screenPoint, camera, local)) return false;
    const Vector2 fromCorner = (Vector2{local.x, -local.y} + rect.Size() / 2) / cellSize_;
    return std::ranges::count(UnitData().Shape,
                              Vector2Int{FloorToInt(fromCorner.x), FloorToInt(fromCorner.y)}) > 0;
}

bool CanvasGridUnit::IsPickedOut() const {
    const HandbookScript* handbook = Handbook();
    if (!handbook) return false;
    return handbook->IsSelectionMode() ? handbook->IsLoadoutSelected(UnitData().ID)
                                       : handbook->HighlightObj() == this;
}

void CanvasGridUnit::OnHovered() {
    if (!Handbook()->HighlightObj() && !Handbook()->IsSelectionMode()) Handbook()->ShowInfo(&UnitData());
}

bool CanvasGridUnit::OnChosen() {
    HandbookScript& handbook = *Handbook();
    handbook.UpdateFocus(UnitData().ID, false);
    if (handbook.IsSelectionMode())
        handbook.ToggleLoadoutItem(UnitData().ID);
    else
        Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_OnButtonClick);
    return true;
}

// ---- in a recipe

void CanvasCombUnitMouseHandler::SetItem(const std::string& id, bool isLocked) {
    const std::optional<HandbookItem> item = HandbookItem::Find(id);
    Object().SetActive(item.has_value());
    if (!item) return;
    SetUnitData({id, EnumToShape(item->shape), item->sprite, {}, item->record, {}, isLocked});
    const Vector2 cells = ShapeSize(UnitData().Shape).ToFloat(), room = Transform().MakeRect().Size();
    image->Rect().SetSizeDelta(cells * std::min({kRecipeCellSize, room.x / cells.x, room.y / cells.y}));
}

bool CanvasCombUnitMouseHandler::OnChosen() {
    HandbookScript* handbook = Handbook();
    // The page that this slot is part of is made anew.
    const std::string id = UnitData().ID;
    if (!handbook || !handbook->HasPlacedUnit(id)) return true;
    handbook->UpdateFocus(id, true);
    return false;
}

}  // namespace game
