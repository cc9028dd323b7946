#include "economy/storage_box_controls.h"

#include "core/language/localization_kit.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "economy/unit_moves.h"
#include "engine/registry/register.h"
#include "engine/ui/text/label.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_unit_overlay_system.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/mouse_input_manager.h"
#include "field/obstacles/obstacle_placement_rules.h"
#include "mechanics/links/link_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "run/waves/spawn_manager.h"
#include "skills/mechanical_seed_runtime.h"
#include "ui/widgets/motion/mobile_side_hint_layout.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(StorageBoxMagnet)
    .Field("tooltipPanel", &StorageBoxMagnet::tooltipPanel)
    .Operation("StoreAllItems", &StorageBoxMagnet::StoreAllItems);
REGISTER_TYPE(StorageBoxResetZone);

namespace {

StorageBoxItem* FindStored(std::int32_t entityID) {
    const std::vector<StorageBoxItem*> items = StorageBoxController::Instance()->Items();
    const auto found = std::ranges::find(items, entityID, &StorageBoxItem::entityID);
    return found != items.end() ? *found : nullptr;
}

}  // namespace

std::vector<Ref<GridUnit>> StorageBoxMagnet::MovableUnits() {
    std::vector<Ref<GridUnit>> units;
    const auto collect = [&](const auto& entities) {
        for (const auto& entity : entities) {
            GridUnit* unit = entity && !entity->IsDead() ? entity->template TryGet<GridUnit>() : nullptr;
            if (unit && unit->UnitType() != GridUnitType::Basement &&
                !ObstaclePlacementRules::IsMovementBlocked(unit))
                units.emplace_back(unit);
        }
    };
    collect(SpawnManager::Instance()->TowerList());
    collect(SpawnManager::Instance()->GeneList());
    return units;
}

void StorageBoxMagnet::StoreAllItems() {
    // The second half of a double click would undo the first.
    constexpr double kDoubleClickSeconds = 0.4;
    auto* hand = GridUnitPlaceHolder::TryGetExisting();
    // While a seed ripens, nothing leaves the board: it would miss its turn.
    if (!hand || hand->HasSelectedUnit() || !SpawnManager::TryGetExisting() ||
        MechanicalSeedRuntime::IsMaturing() || Clock().UnscaledTime() < emptiedAt_ + kDoubleClickSeconds)
        return;

    const GridUnitOverlaySystem::OverlaySolution solution{.popUnits = MovableUnits()};
    if (solution.popUnits.empty()) {
        unit_moves::PlaySound(AudioKey::_SFX_Interact_OnButtonClick);
        if (CanPutBack()) PutBack();
        return RefreshHint();
    }
    std::vector<Place> places;
    for (const Ref<GridUnit>& unit : solution.popUnits)
        if (const auto* binding = unit_moves::BindingOf(unit->TryGet<EntityWithData>()))
            places.push_back({binding->EntityID(), unit->GetPosition(), unit->GetRotationTimes(),
                              SurvivorWeaponSlot::IsHeld(&unit->Object())});
    if (!hand->OverlaySystem()->TryApplyOverlaySolution(solution)) return;
    emptied_ = std::move(places);
    emptiedAt_ = Clock().UnscaledTime();
    unit_moves::PlaySound(AudioKey::_SFX_Interact_StoreAllItems);
    RefreshHint();
}

bool StorageBoxMagnet::CanPutBack() const {
    return std::ranges::any_of(emptied_, [](const Place& place) { return FindStored(place.entityID); }) &&
           MovableUnits().empty();
}

void StorageBoxMagnet::PutBack() {
    for (const Place& place : std::exchange(emptied_, {})) {
        StorageBoxItem* item = FindStored(place.entityID);
        if (!item) continue;
        StorageBoxGridUnit& unit = *item->GridUnit();
        if (place.isHeld) {
            if (auto* hands = SurvivorWeaponSlot::Current()) hands->TryEquip(&unit);
            continue;
        }
        unit.Transform().SetAngle(0);
        unit.CellsGroup()->ClearRotation();
        unit.CellsGroup()->Rotate90Clockwise(place.turns);
        unit.SetPosition(place.position);
        GridUnit* placed = GridUnitOverlaySystem::CheckPositionValid(&unit, place.position, true)
                               ? unit.PlaceOnField()
                               : nullptr;
        if (placed)
            GridUnitPlaceHolder::OnPlaceGridUnit.Raise({.isSuccess = true, .unit = placed});
        else
            StorageBoxController::Instance()->SetStorageBoxOnSpawnPoint(&unit);
    }
    LinkManager::UpdateBoardLinks();
}

void StorageBoxMagnet::OnPointerEnter(PointerEvent*) {
    if (const auto* mouse = MouseInputManager::TryGetExisting(); mouse && !mouse->GameplayInputEnabled())
        return;
    if (tooltipPanel) tooltipPanel->SetActive(true);
    RefreshHint();
    MobileSideHintLayout::Place(tooltipPanel.Get(), &Object(), false);
    unit_moves::PlaySound(AudioKey::_SFX_Interact_MouseHover);
}

void StorageBoxMagnet::RefreshHint() {
    if (Label* text = tooltipPanel ? tooltipPanel->TryGetBelow<Label>(true) : nullptr)
        LocalizationKit::SetLocalization(text, "UI_Gameplay",
                                         CanPutBack() ? "Storage_PutBack" : "Storage_StoreAll");
}

void StorageBoxMagnet::HideHint() {
    if (tooltipPanel) tooltipPanel->SetActive(false);
}

void StorageBoxResetZone::OnTriggerEntered(const BodyContact& contact) {
    const SceneObject* other = contact.OtherObject();
    auto* unit = other ? other->TryGetAbove<StorageBoxGridUnit>() : nullptr;
    auto* box = StorageBoxController::TryGetExisting();
    if (!unit || !box || unit->Object().Tag() != "StorageBoxItem") return;
    box->SetStorageBoxOnSpawnPoint(unit);
    unit->Get<StorageBoxItem>().ResetVelocity();
}

}  // namespace game
