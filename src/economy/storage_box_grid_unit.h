#pragma once

#include "field/grid/grid_unit.h"

namespace engine {
class Sprite;
}

namespace game {

class StorageBoxItem;
class SurvivorWeaponSlot;

// The side of a stored item that the player drags. A placement either gives the unit back to the field with
// all that it had, or leaves the item in the box as it was.
class StorageBoxGridUnit : public GridUnit {
public:
    // Holds the solid cells with which the item bumps into the others.
    Ref<SceneObject> hull;

    // Empty without an item.
    std::string ID() const;
    bool IsObstacleCleaner() const;
    void InitData(const Ref<Sprite>& sprite, GridCellsShape shape);
    void SetRigidbodyEnable(bool isDynamic);
    // Off while the item only passes through the tray.
    void SetShown(bool isShown);

    bool RequiresWarpPortalRepair() const;
    bool CanAffordWarpPortalRepair() const;
    void ShowWarpPortalRepairFailureNotice();

    // Onto the tiles under the item, or into the weapon slot. Null when the unit stays in the box.
    GridUnit* PlaceOnField(SurvivorWeaponSlot* weaponSlot = nullptr);

    std::optional<std::string> GetEntityID() const override;
    void OnOverlayMouseEnter() override {}
    void OnOverlayMouseExit() override {}
    void Pick() override { BeginPick(false); }
    void ClickPick() override { BeginPick(true); }
    void Place() override;
    void OnPlaceCallback(const PlaceContext& context) override;
    void Destroy() override;
    void OnCellsRotate() override;

private:
    StorageBoxItem& Item() const;
    // The coins for the repair, if it needs one, are in the balance now; false when they aren't enough.
    bool CollectRepair() const;
    void BuildHull();
    void BeginPick(bool clickFollowMode);
    void SetInTray(bool isInTray);
    GridUnit* CommitPlacement(SurvivorWeaponSlot* weaponSlot);
    void HandleObstacleCleanerPlacement();
};

}  // namespace game
