#pragma once

#include "combat/unit_state/service/unit_state_service.h"
#include "core/scene/singleton.h"
#include "engine/base/event.h"

#include <functional>
#include <memory>
#include <optional>

namespace game {

class GridUnit;
class StorageBoxItem;
class StorageBoxSlot;
class UnitPersistenceBinding;

// The tray beside the board, where units wait off the field. A stored unit keeps its identity and all that
// its snapshot holds. Operations that store give null when nothing was stored.
class StorageBoxController : public Singleton<StorageBoxController> {
public:
    // Carries the field unit, which is being destroyed by then.
    static Event<GridUnit*> OnUnitStored;
    static Event<StorageBoxItem*> OnStorageItemStored;

    Ref<SceneObject> storageBoxPanel;
    Ref<SceneObject> itemTemplate;

    // The combat session lends its service, and takes it back with null before it ends.
    void BindUnitStates(UnitStateService* unitStates) { unitStates_ = unitStates; }
    UnitStateService* UnitStates() const { return unitStates_; }
    [[nodiscard]] UnitStateService::TransitionScope BeginUnitTransition();
    bool HasPendingUnitTransitions() const;

    StorageBoxSlot* Slot() const;
    // In the order in which they came.
    std::vector<StorageBoxItem*> Items() const;

    // ---- from the field; an offer of the shop is bought into the box
    StorageBoxItem* Store(GridUnit* unit);
    StorageBoxItem* Store(GridUnit* unit, Vector3 worldPosition);
    // At the spawn point. Both callbacks run before the commit, so their failure undoes the move.
    StorageBoxItem* StoreFromField(GridUnit* unit, const std::function<void(GridUnit*)>& beforeDestroy = {},
                                   const std::function<void(StorageBoxItem*)>& prepareStored = {});
    StorageBoxItem* StoreForImmediateCombination(GridUnit* unit);
    // The pointer takes the new item in the next frame.
    StorageBoxItem* StoreAndPick(GridUnit* unit, std::optional<Vector3> worldPosition = {});
    StorageBoxItem* StoreAndPlace(GridUnit* unit);
    // Until then the hand is empty, and yet the player has something in it.
    bool IsHandingOver() const { return Clock().Frame() <= handOverFrame_; }

    // ---- copies get a new identity; the source stays
    StorageBoxItem* StoreCopyFromField(GridUnit* unit) { return StoreCopyOfOwnedItem(unit); }
    StorageBoxItem* StoreCopyOfOwnedItem(GridUnit* unit);

    // ---- from content and saves
    StorageBoxItem* Store(const std::string& id, UnitPersistenceBinding* binding,
                          std::int32_t rotateTimes = 0, bool clampHealth = false);
    StorageBoxItem* StoreNew(const std::string& id);
    // The binding of a fresh unit; null for what is neither a known tower nor a known gene.
    static std::shared_ptr<UnitPersistenceBinding> CreatePersistenceBinding(const std::string& id);
    static bool IsTowerUnitId(std::string_view id) { return id.starts_with('T') || id.starts_with('1'); }
    static bool IsGeneUnitId(std::string_view id) { return id.starts_with('P') || id.starts_with('3'); }

    // ---- stored fixed assets count as virtual coins
    static void RegisterStoredFixedAsset(StorageBoxItem* item, std::int32_t coinValue);
    static void TryRestoreStoredFixedAsset(StorageBoxItem* item, const std::string& id);
    static bool TryResolveFixedAssetCoinValue(const std::string& id, std::int32_t& coinValue);

    void OpenStorageBox();
    void CloseStorageBox();
    void SetStorageBoxOnSpawnPoint(GridUnit* unit);
    void SetStorageBoxOnMousePoint(GridUnit* unit);

    void OnStart() override;

private:
    struct StoreRequest;
    StorageBoxItem* StoreInternal(GridUnit* unit, const StoreRequest& request);
    void ReleaseFieldUnit(GridUnit& unit, StorageBoxItem& item, EntityHandle entity);
    StorageBoxItem* CreateStorageItemFromUnit(GridUnit& unit, const std::string& id, bool copy);
    StorageBoxItem* CreateCopyOfStoredItem(StorageBoxItem& source);
    StorageBoxItem* SpawnStorageBoxItem(const std::string& id,
                                        std::shared_ptr<UnitPersistenceBinding> binding,
                                        const UnitPersistentSnapshot& snapshot, bool clampHealth);
    bool TryPutIntoSlot(StorageBoxItem& item, std::optional<Vector3> worldPosition = {});
    Routine PickStoredItem(Ref<StorageBoxItem> item, bool placeAfterwards);
    void BindPanelToMapCenter();

    UnitStateService* unitStates_ = nullptr;
    mutable Ref<StorageBoxSlot> slot_;
    Ref<SceneObject> mapCenterAnchor_;
    // In which the pointer takes the last item that was stored for it.
    std::int32_t handOverFrame_ = -1;
    bool isOpen_ = false;
};

}  // namespace game
