#include "economy/storage_box_controls.h"

#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "economy/unit_moves.h"
#include "engine/registry/register.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit_overlay_system.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/mouse_input_manager.h"
#include "field/obstacles/obstacle_placement_rules.h"
#include "run/modes/survivor_weapon_slot.h"
#include "run/waves/spawn_manager.h"
#include "skills/mechanical_seed_runtime.h"
#include "ui/widgets/motion/mobile_side_hint_layout.h"

namespace game {

REGISTER_TYPE(StorageBoxMagnet)
    .Field("tooltipPanel", &StorageBoxMagnet::tooltipPanel)
    .Operation("StoreAllItems", &StorageBoxMagnet::StoreAllItems);
REGISTER_TYPE(StorageBoxResetZone);

void StorageBoxMagnet::StoreAllItems() {
    auto* hand = GridUnitPlaceHolder::TryGetExisting();
    auto* spawner = SpawnManager::TryGetExisting();
    // While a seed ripens, nothing leaves the board: it would miss its turn.
    if (!hand || hand->HasSelectedUnit() || !spawner || MechanicalSeedRuntime::IsMaturing()) return;

    GridUnitOverlaySystem::OverlaySolution solution;
    const auto collect = [&](const auto& entities) {
        for (const auto& entity : entities) {
            GridUnit* unit = entity && !entity->IsDead() ? entity->template TryGet<GridUnit>() : nullptr;
            // A survivor keeps her gun: who builds the board anew would begin the fight without one.
            if (unit && unit->UnitType() != GridUnitType::Basement &&
                !SurvivorWeaponSlot::IsHeld(&unit->Object()) &&
                !ObstaclePlacementRules::IsMovementBlocked(unit))
                solution.popUnits.emplace_back(unit);
        }
    };
    collect(spawner->TowerList());
    collect(spawner->GeneList());
    if (solution.popUnits.empty()) return unit_moves::PlaySound(AudioKey::_SFX_Interact_OnButtonClick);
    if (hand->OverlaySystem()->TryApplyOverlaySolution(solution))
        unit_moves::PlaySound(AudioKey::_SFX_Interact_StoreAllItems);
}

void StorageBoxMagnet::OnPointerEnter(PointerEvent*) {
    if (const auto* mouse = MouseInputManager::TryGetExisting(); mouse && !mouse->GameplayInputEnabled())
        return;
    if (tooltipPanel) tooltipPanel->SetActive(true);
    MobileSideHintLayout::Place(tooltipPanel.Get(), &Object(), false);
    unit_moves::PlaySound(AudioKey::_SFX_Interact_MouseHover);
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
