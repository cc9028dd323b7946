/*
 * Moves units between the field, the hand and the storage tray, and builds the tray's items. A
 * field unit's state is captured as a snapshot, a prepared item is made from it and listed in the
 * slot, the item is committed or published, and then the field original is released. Until that
 * commit a failure discards the new item, which is why creation, placing and committing keep their
 * order. The slot holds the listed units and scales them to the crowd, while the controller opens
 * the panel and runs the routine that passes a stored item on to the hand. Creation goes through
 * the run's state service, which must be bound beforehand.
 */
#include "economy/storage_box_controller.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/content/definitions/unit_definition_factory.h"
#include "combat/content/genes/gene_definition.h"
#include "combat/content/obstacles/coating_configuration.h"
#include "combat/unit_state/persistence/unit_snapshot_codec.h"
#include "core/tables/table_row_parser.h"
#include "economy/item_record.h"
#include "economy/shop_grid_unit.h"
#include "economy/storage_box_entrance.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "economy/unit_moves.h"
#include "economy/virtual_coin_manager.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/rect_transform.h"
#include "field/entities/field_item.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/input_helper.h"
#include "mechanics/genes/fixed_asset_service.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/links/linkable.h"
#include "run/loop/level_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "ui/widgets/motion/ui_follow.h"

namespace game {

Event<GridUnit*> StorageBoxController::OnUnitStored;
Event<StorageBoxItem*> StorageBoxController::OnStorageItemStored;

REGISTER_TYPE(StorageBoxController)
    .Field("storageBoxPanel", &StorageBoxController::storageBoxPanel)
    .Field("itemTemplate", &StorageBoxController::itemTemplate);
REGISTER_TYPE(StorageBoxSlot).Field("spawnPoint", &StorageBoxSlot::spawnPoint);

// The options by which the public store methods differ; StoreInternal reads them at fixed points
// of the handover.
struct StorageBoxController::StoreRequest {
    // None is the spawn point.
    std::optional<Vector3> worldPosition = {};
    // False keeps back OnStorageItemStored alone; OnUnitStored is raised all the same.
    bool announcesItem = true;
    // Runs once the item is in the slot but before its state is committed. If it throws, the new
    // item is discarded and the field unit isn't released.
    std::function<void(GridUnit*)> beforeDestroy = {};
    // Gets the new item after beforeDestroy and before the commit, under the same rule for
    // exceptions.
    std::function<void(StorageBoxItem*)> prepareStored = {};
};

namespace {

// Canvas units for a cell of a stored item.
constexpr float kItemScale = 67;
// So many cells lie loosely in the tray at that size.
constexpr float kRoomyCells = 15;
// Added to the size factor per fixed update, so growing from 0.5 back to 1 takes about 100
// updates.
constexpr float kGrowthPerStep = 0.005f;

// The events are static and outlive a controller, so without this listeners from before the reset
// would still be called.
REGISTER_HOOK(ProcessStage::Reset, "StorageBoxController", [] {
    StorageBoxController::OnUnitStored.Clear();
    StorageBoxController::OnStorageItemStored.Clear();
});

// Checks the entity and its state together, so callers may use UnitState() on the result without a
// check of their own.
EntityWithData& RequireEntityWithState(GridUnit& unit, const std::string& id) {
    auto* entity = unit.TryGet<EntityWithData>();
    if (!entity || !entity->UnitState()) ThrowInvalidOperation("场上单位 " + id + " 缺少正式逻辑状态。");
    return *entity;
}

// For whoever is knocked off the board the fight is over, and with it goes the armor that a fight gives. One
// that is saved from its death comes as it is.
void EndFightFor(GridUnit& unit) {
    auto* item = unit.TryGet<FieldItem>();
    if (item && item->Hp() > 0 && LevelManager::IsInCombat()) item->ClearAllArmor();
}

void Turn(StorageBoxItem& item, std::int32_t clockwiseTimes) {
    if (clockwiseTimes > 0) item.GridUnit()->CellsGroup()->Rotate90Clockwise(clockwiseTimes);
}

// An item on its way to the hand isn't seen in the tray, unless it stays there.
class PassingItem {
public:
    // A null item makes both constructor and destructor do nothing.
    explicit PassingItem(const StorageBoxItem* item) : unit_(item ? item->GridUnit() : nullptr) {
        if (unit_) unit_->SetShown(false);
    }
    // A copy would show the unit again as soon as it went out of scope, while the first still
    // means to hide it.
    PassingItem(const PassingItem&) = delete;
    PassingItem& operator=(const PassingItem&) = delete;
    // As a local of the routine it runs at whichever co_return ends it, so an item that never
    // reached the hand becomes visible again.
    ~PassingItem() {
        if (unit_ && !unit_->isPicked) unit_->SetShown(true);
    }

private:
    Ref<StorageBoxGridUnit> unit_;
};

// Finishes a new item. When a step refuses or fails, the item is destroyed and its state released with it.
StorageBoxItem* FinishOrDiscard(StorageBoxItem* item, FunctionRef<bool()> finish) {
    if (!item) return nullptr;
    try {
        if (finish()) return item;
    } catch (...) {
        unit_moves::DestroyAndLog(item->GridUnit());
        throw;
    }
    item->GridUnit()->Destroy();
    return nullptr;
}

}  // namespace

// Without a spawn point of its own the slot uses its own position.
Vector3 StorageBoxSlot::SpawnPosition() const {
    return (spawnPoint ? spawnPoint->Transform() : Transform()).Position();
}

// Refuses when locked or without a unit, and then nothing has been changed; callers inside
// FinishOrDiscard answer that by discarding the item.
bool StorageBoxSlot::SetGridUnitByItem(StorageBoxItem* item, std::optional<Vector3> worldPosition) {
    if (Locked || !item || !item->GridUnit()) return false;
    // Dropped on the same spot they would stand on each other like a tower.
    constexpr float kAside[] = {0, 0.6f, -0.3f, 0.3f, -0.6f};
    // The count before adding picks the offset: the first item gets 0, the second 0.6, the fifth
    // -0.6, and the sixth starts again at 0. Items with a given position don't use it.
    const Vector2 above = SpawnPosition().XY() + Vector2{kAside[gridUnits.size() % std::size(kAside)], 0};
    gridUnits.emplace_back(item->GridUnit());
    // The parent comes first, since the local scale set below is relative to it.
    item->Object().SetParent(&Object());
    // A given position counts for x and y alone; depth is taken from the spawn position, so that
    // items lie in one plane.
    item->Transform().SetPosition({worldPosition ? worldPosition->XY() : above, SpawnPosition().z});
    item->Transform().SetLocalScale(Vector3::One() * kItemScale * itemSize_);
    return true;
}

bool StorageBoxSlot::RemoveGridUnitByItem(StorageBoxItem* item) {
    const GridUnit* unit = item ? item->GridUnit() : nullptr;
    // Nothing erased means the unit wasn't listed here, and then its parent must stay as it is.
    if (!unit || std::erase_if(gridUnits, [&](const auto& listed) { return listed == unit; }) == 0)
        return false;
    item->Object().SetParent(nullptr);
    return true;
}

void StorageBoxSlot::LayDown(StorageBoxItem& item, Vector2 place, float angle) {
    const RectTransform* edges = Transform().TryRect();
    // The place is in the slot's local coordinates. Outside the rectangle, or without one, the
    // item keeps both its position and its angle.
    if (!edges || !edges->LocalRect().Contains(place)) return;
    item.Transform().SetLocalPosition({place, item.Transform().LocalPosition().z});
    item.Transform().SetLocalAngle(angle);
}

// Area grows with the square of the scale, hence the root: 60 cells give sqrt(15 / 60) = 0.5, so
// they take up the room of 15 at full size. Up to 15 cells the factor stays 1, so a nearly empty
// tray doesn't enlarge its items.
float StorageBoxSlot::FittingSize() const {
    int cells = 0;
    for (const auto& unit : gridUnits)
        if (unit && unit->CellsGroup()) cells += unit->CellsGroup()->CellsCount();
    return cells > kRoomyCells ? std::sqrt(kRoomyCells / static_cast<float>(cells)) : 1;
}

// Recounts the cells on each update, so adding and removing needn't announce a new size. With 60
// cells the factor drops to 0.5 at once, which makes the local scale 67 * 0.5 = 33.5.
void StorageBoxSlot::OnFixedUpdate() {
    const float fitting = FittingSize();
    if (itemSize_ == fitting) return;
    // They may shrink at once. Growing, they need time to make room for each other.
    itemSize_ = fitting < itemSize_ ? fitting : MoveTowards(itemSize_, fitting, kGrowthPerStep);
    for (const auto& unit : gridUnits)
        if (unit) unit->Transform().SetLocalScale(Vector3::One() * kItemScale * itemSize_);
}

void StorageBoxController::OnStart() {
    BindPanelToMapCenter();
    // A continued run may have opened the box before this hook.
    if (storageBoxPanel) storageBoxPanel->SetActive(isOpen_);
}

void StorageBoxController::BindPanelToMapCenter() {
    auto* follower = storageBoxPanel ? storageBoxPanel->TryGet<UIFollowTarget>() : nullptr;
    if (!follower) return;
    // Made once and then reused, so binding again doesn't leave a second anchor behind.
    if (!mapCenterAnchor_) {
        // Made below the box, so that it belongs to the box's scene.
        mapCenterAnchor_ = Object().AddChild("StorageBoxMapCenterAnchor");
        // Taken out from under the box, the anchor no longer moves with it.
        mapCenterAnchor_->SetParent(nullptr, false);
    }
    follower->SetTarget(mapCenterAnchor_);
}

void StorageBoxController::OpenStorageBox() {
    // Noted even without a panel, because OnStart applies this flag to the panel later.
    isOpen_ = true;
    if (storageBoxPanel) storageBoxPanel->Get<StorageBoxEntrance>().Come();
}

void StorageBoxController::CloseStorageBox() {
    isOpen_ = false;
    if (storageBoxPanel) storageBoxPanel->Get<StorageBoxEntrance>().Leave();
}

// Looked up at first use and kept. While none is found the search is repeated at the next call, so
// callers must reckon with null.
StorageBoxSlot* StorageBoxController::Slot() const {
    if (!slot_) slot_ = Object().TryGetBelow<StorageBoxSlot>(true);
    return slot_.Get();
}

// Passes over emptied references, so the result can be shorter than the slot's list. A listed unit
// must carry a StorageBoxItem.
std::vector<StorageBoxItem*> StorageBoxController::Items() const {
    std::vector<StorageBoxItem*> items;
    if (const StorageBoxSlot* slot = Slot())
        for (const auto& unit : slot->gridUnits)
            if (unit) items.push_back(&unit->Get<StorageBoxItem>());
    return items;
}

bool StorageBoxController::TryPutIntoSlot(StorageBoxItem& item, std::optional<Vector3> worldPosition) {
    return Slot() && Slot()->SetGridUnitByItem(&item, worldPosition);
}

// Only moves the unit; it isn't listed in the slot by this, which is TryPutIntoSlot's task.
void StorageBoxController::SetStorageBoxOnSpawnPoint(GridUnit* unit) {
    if (unit && Slot()) unit->Transform().SetPosition(Slot()->SpawnPosition());
}

void StorageBoxController::SetStorageBoxOnMousePoint(GridUnit* unit) {
    const Camera* camera = World().Module<Cameras>().Main();
    if (!unit || !camera) return;
    const Vector3 pointer = camera->ScreenToWorld(GameplayInputGate::PointerScreenPosition());
    // The pointer gives x and y, while the unit keeps its own depth.
    unit->Transform().SetPosition({pointer.XY(), unit->Transform().Position().z});
}

// Callers keep the returned scope in a local variable, so that the transition spans their whole
// work. Without a bound state service there is nothing to begin, and it throws.
UnitStateService::TransitionScope StorageBoxController::BeginUnitTransition() {
    if (!unitStates_) ThrowInvalidOperation("储物箱尚未绑定本局状态服务。");
    return unitStates_->BeginTransition();
}

bool StorageBoxController::HasPendingUnitTransitions() const {
    return unitStates_ && unitStates_->HasPendingTransitions();
}

StorageBoxItem* StorageBoxController::Store(GridUnit* unit) {
    return unit ? Store(unit, unit->Transform().Position()) : nullptr;
}

StorageBoxItem* StorageBoxController::Store(GridUnit* unit, Vector3 worldPosition) {
    return StoreInternal(unit, {.worldPosition = worldPosition});
}

// Sets no position, so the item appears at the spawn point and not where the unit stood.
StorageBoxItem* StorageBoxController::StoreFromField(
    GridUnit* unit, const std::function<void(GridUnit*)>& beforeDestroy,
    const std::function<void(StorageBoxItem*)>& prepareStored) {
    return StoreInternal(unit, {.beforeDestroy = beforeDestroy, .prepareStored = prepareStored});
}

// The item's own event is left out here, though listeners of OnUnitStored still hear of the unit.
StorageBoxItem* StorageBoxController::StoreForImmediateCombination(GridUnit* unit) {
    return StoreInternal(unit, {.announcesItem = false});
}

// Builds and places the stored item first and releases the field unit last, so a refusal by the
// slot or a failing callback costs the new item and not the original. Null, a missing grid manager
// and basements are turned away before anything is touched.
StorageBoxItem* StorageBoxController::StoreInternal(GridUnit* unit, const StoreRequest& request) {
    if (!unit || !GridUnitManager::TryGetExisting() || unit->UnitType() == GridUnitType::Basement)
        return nullptr;
    // Goods still in the shop are bought instead of converted, and the purchase decides what is
    // returned.
    if (auto* offer = dynamic_cast<ShopGridUnit*>(unit)) return offer->PurchaseToStorage(this);
    // Done before the state is captured below, so the stored item takes over the unit as it is
    // without its armor.
    EndFightFor(*unit);

    auto transition = BeginUnitTransition();
    const std::string id = GridUnitManager::GetUnitID(unit);
    if (id.empty()) return nullptr;
    const UnitStatePtr fieldState = RequireEntityWithState(*unit, id).BoundUnitState();
    // Read before the snapshot is taken and the callbacks run, so the commit is given the version
    // from which this handover started.
    const std::int64_t version = fieldState->Version();
    // Kept now because the state service needs the handle after the unit's entity has been
    // released.
    const EntityHandle fieldEntity = fieldState->Entity();

    StorageBoxItem* item = CreateStorageItemFromUnit(*unit, id, false);
    item = FinishOrDiscard(item, [&] {
        if (!TryPutIntoSlot(*item, request.worldPosition)) return false;
        if (request.beforeDestroy) request.beforeDestroy(unit);
        if (request.prepareStored) request.prepareStored(item);
        // Last of the steps that can still discard the item; after it the stored state is the
        // valid one.
        item->CommitStorage(fieldState, version);
        return true;
    });
    if (!item) return nullptr;
    ReleaseFieldUnit(*unit, *item, fieldEntity);
    // Ended by hand before the events, so that listeners run outside this transition.
    transition.Dispose();

    if (request.announcesItem) OnStorageItemStored.RaiseLogged(item);
    OnUnitStored.RaiseLogged(unit);
    return item;
}

// The stored state has taken over by now, so nothing here can be undone.
void StorageBoxController::ReleaseFieldUnit(GridUnit& unit, StorageBoxItem& item, EntityHandle entity) {
    // Steps run one by one through the batch, and the outcome is judged once at the end, when all
    // have had their turn.
    CombatCleanupBatch batch;
    const auto release = [&] {
        batch.Run([&] { GridUnitManager::Instance()->UnregisterUnitFromGridTile(&unit); });
        if (auto* linkable = unit.TryGet<ILinkable>()) {
            batch.Run([&] { linkable->ClearLinks(); });
            batch.Run([&] { linkable->ClearLinkEffects(); });
        }
        // While the unit still gives what it gave: only so does the update tell its neighbours what they
        // lose. A gun in the princess's hands would be linked once more, though its state is the tray's by
        // now.
        if (!SurvivorWeaponSlot::IsHeld(&unit.Object())) batch.Run(LinkManager::UpdateBoardLinks);
        // The unit is switched off before its entity and state go, and the object itself is
        // destroyed after them.
        batch.Run([&] { unit.Object().SetActive(false); });
        batch.Run([&] { unit_moves::ReleaseEntity(unit.Get<EntityWithData>()); });
        batch.Run([&] { unitStates_->RemoveByEntity(entity); });
        batch.Run([&] { unit.Destroy(); });
        // The coin value was noted on the item at its creation; here it is registered under the
        // item's own instance.
        batch.Run([&] { RegisterStoredFixedAsset(&item, item.FixedAssetCoinValue); });
        // Now that the unit is gone, the links are worked out among those that remain. For a held
        // weapon this is the only update.
        batch.Run(LinkManager::UpdateBoardLinks);
    };
    batch.Run([&] { unit_moves::WithoutAuxiliaryTexts(release); });
    unit_moves::RejectIfFailed(batch);
}

// Gives an item that is prepared but neither in the slot nor committed; both are left to the
// caller. With copy set, the snapshot goes through CreateCopy and the item takes the new binding's
// number. Otherwise it carries on the field unit's number.
StorageBoxItem* StorageBoxController::CreateStorageItemFromUnit(GridUnit& unit, const std::string& id,
                                                                bool copy) {
    EntityWithData& entity = RequireEntityWithState(unit, id);
    UnitPersistentSnapshot snapshot = entity.UnitState()->CaptureStorageInput();
    const UnitPersistenceBinding* fieldBinding = unit_moves::BindingOf(&entity);
    if (!fieldBinding) ThrowInvalidOperation(id + " 不支持储物箱转换。");
    if (copy) snapshot = UnitSnapshotCodec::CreateCopy(snapshot);

    const auto binding = CreatePersistenceBinding(id);
    if (!binding) ThrowInvalidOperation("储物箱单位 " + id + " 缺少内容定义。");
    binding->RestorePersistentSnapshot(snapshot);
    const std::int32_t entityNumber = copy ? binding->EntityID() : fieldBinding->EntityID();

    // Replaced after the binding has been restored, so the binding keeps the captured value, while
    // SpawnStorageBoxItem compares this reading with what the tray's state shows.
    snapshot.Health = entity.UnitState()->ReadHealth();
    StorageBoxItem* item = SpawnStorageBoxItem(id, binding, snapshot, true);
    return FinishOrDiscard(item, [&] {
        // The turn of a weapon held in the hand isn't carried over; a unit on the board keeps its
        // rotation.
        if (!SurvivorWeaponSlot::IsHeld(&unit.Object())) Turn(*item, unit.GetRotationTimes());
        item->entityID = entityNumber;
        if (const auto* salable = unit.TryGet<ISalable>()) item->SetReward(salable->Reward());
        std::int32_t coinValue = 0;
        // If the lookup finds nothing, the item's value isn't touched and no asset comes from the
        // field unit.
        if (auto* assets = entity.FixedAssets(); assets && assets->TryGet(&unit.Object(), false, coinValue))
            item->FixedAssetCoinValue = coinValue;
        return true;
    });
}

// Works from the stored item's own snapshot, as there is no field entity to read. What the
// snapshot doesn't bring along is copied by hand: rotation, reward, coin value and the warp
// portal's damage. A source that isn't in stored state gives null.
StorageBoxItem* StorageBoxController::CreateCopyOfStoredItem(StorageBoxItem& source) {
    const UnitState* state = source.UnitState();
    const auto binding = CreatePersistenceBinding(source.ID());
    if (!state || state->Context() != UnitContext::Stored || !binding) return nullptr;
    const UnitPersistentSnapshot snapshot = UnitSnapshotCodec::CreateCopy(*source.PersistentSnapshot());
    binding->RestorePersistentSnapshot(snapshot);

    StorageBoxItem* item = SpawnStorageBoxItem(source.ID(), binding, snapshot, true);
    return FinishOrDiscard(item, [&] {
        Turn(*item, source.GridUnit()->GetRotationTimes());
        item->SetReward(source.Reward());
        item->FixedAssetCoinValue = source.FixedAssetCoinValue;
        item->RestoreWarpPortalDestroyedState(source.WasWarpPortalDestroyed(), source.WarpPortalRepairCost(),
                                              source.WarpPortalRepairHp());
        item->entityID = binding->EntityID();
        return true;
    });
}

// The source stays where it is, on the field or in the tray. There is no field state to take over,
// so the copy is published instead of committed, and neither of the two events is raised here.
StorageBoxItem* StorageBoxController::StoreCopyOfOwnedItem(GridUnit* unit) {
    const auto transition = BeginUnitTransition();
    const std::string id = unit && GridUnitManager::TryGetExisting() ? GridUnitManager::GetUnitID(unit) : "";
    if (id.empty()) return nullptr;
    auto* stored = unit->TryGet<StorageBoxItem>();
    StorageBoxItem* item =
        stored ? CreateCopyOfStoredItem(*stored) : CreateStorageItemFromUnit(*unit, id, true);
    return FinishOrDiscard(item, [&] {
        // Placed before publishing, so that a locked slot can refuse while the state is still
        // merely prepared.
        if (!TryPutIntoSlot(*item)) return false;
        item->PublishPreparedState();
        RegisterStoredFixedAsset(item, item->FixedAssetCoinValue);
        item->ApplyPopForce();
        return true;
    });
}

// Builds an item from an id and a binding, without any unit on the field. The caller's binding is
// only read: its snapshot is restored into a fresh one that the item keeps, so the caller may let
// go of its own after the call. A null binding or an id without content throws.
StorageBoxItem* StorageBoxController::Store(const std::string& id, UnitPersistenceBinding* binding,
                                            std::int32_t rotateTimes, bool clampHealth) {
    const auto transition = BeginUnitTransition();
    const auto ownBinding = binding ? CreatePersistenceBinding(id) : nullptr;
    if (!ownBinding) ThrowInvalidOperation("储物箱单位 " + id + " 缺少统一属性状态。");
    const UnitPersistentSnapshot snapshot =
        binding->CapturePersistentSnapshot(UnitDefinitionFactory::Create(id).get(), UnitContext::Stored);
    ownBinding->RestorePersistentSnapshot(snapshot);

    StorageBoxItem* item = SpawnStorageBoxItem(id, ownBinding, snapshot, clampHealth);
    return FinishOrDiscard(item, [&] {
        // The number of the given binding lives on in the item, unlike with a copy.
        item->entityID = binding->EntityID();
        Turn(*item, rotateTimes);
        if (!TryPutIntoSlot(*item)) return false;
        item->PublishPreparedState();
        // No field entity can tell the coin value here, so it is worked out from the id.
        TryRestoreStoredFixedAsset(item, id);
        return true;
    });
}

StorageBoxItem* StorageBoxController::StoreNew(const std::string& id) {
    // The temporary binding lives until Store returns, which is long enough because Store keeps
    // its own. For an unknown id it is null, and Store throws.
    return Store(id, CreatePersistenceBinding(id).get());
}

// Prepares the state first and then the object that takes it over. Callers must see to the slot
// and to publishing or committing.
StorageBoxItem* StorageBoxController::SpawnStorageBoxItem(const std::string& id,
                                                          std::shared_ptr<UnitPersistenceBinding> binding,
                                                          const UnitPersistentSnapshot& snapshot,
                                                          bool clampHealth) {
    if (!unitStates_ || unitStates_->IsDisposed()) ThrowInvalidOperation("储物箱尚未绑定本局状态服务。");
    const UnitStatePtr state =
        unitStates_->PrepareStored(snapshot, UnitDefinitionFactory::Create(id), clampHealth);
    SceneObject* object = nullptr;
    try {
        // The tray doesn't count what a coating adds, so that is noted apart.
        const std::string coating = state->GetAttachmentContentId(UnitAttachmentSlot::Coating);
        // If the snapshot says 500 and the tray's state reads 400, the 100 beyond are noted on the
        // state, provided that its coating keeps such a note. Equal or lower health leaves nothing
        // to note.
        if (const std::int64_t beyond = snapshot.Health - state->ReadHealth();
            beyond > 0 && CoatingRuntimeConfiguration::CreateDefault(coating).notesHealth)
            state->SetMechanismValue(unit_moves::kHealthBeyondTray, beyond);
        // Stays below the controller until the slot becomes its parent.
        object = &Instantiate(*itemTemplate, Vector3{}, Quaternion::Identity(), &Object());
        auto& item = object->Get<StorageBoxItem>();
        item.BindPreparedState(*unitStates_, state, std::move(binding));
        item.Init(id);
        return &item;
    } catch (...) {
        // The state was prepared before the object existed, so it has to be released even when no
        // object was made. Failures in this rollback are logged, and the first exception is the
        // one passed on.
        CombatCleanupBatch rollback;
        rollback.Run([&] { unitStates_->ReleaseOwned(state); });
        if (object) rollback.Run([&] { World().Destroy(*object); });
        unit_moves::LogIfFailed(rollback);
        throw;
    }
}

std::shared_ptr<UnitPersistenceBinding> StorageBoxController::CreatePersistenceBinding(
    const std::string& id) {
    // Null stands for an id that is neither tower nor gene, or has no item record. Some callers
    // turn that into an exception, others into a null item.
    if (!(IsTowerUnitId(id) || IsGeneUnitId(id)) || !ItemRecord::TryFind(id)) return nullptr;
    std::shared_ptr<UnitPersistenceBinding> binding;
    if (IsTowerUnitId(id))
        binding = std::make_shared<TowerPersistenceBinding>();
    else
        binding = std::make_shared<GenePersistenceBinding>();
    const auto definition = UnitDefinitionFactory::Create(id);
    // Maximum and current health both start from the definition, so a new unit is whole; callers
    // restoring a snapshot do so after this.
    binding->SetResourceInput(EUnitProperty::MaxHp, definition->Health());
    binding->SetResourceInput(EUnitProperty::Hp, definition->Health());
    binding->SetResourceInput(EUnitProperty::Armor, definition->Armor());
    return binding;
}

void StorageBoxController::RegisterStoredFixedAsset(StorageBoxItem* item, std::int32_t coinValue) {
    // Zero or less means there is no asset, and the item's noted value is left alone.
    if (!item || coinValue <= 0) return;
    item->FixedAssetCoinValue = coinValue;
    VirtualCoinManager::RegisterStorageAsset(item->InstanceId(), coinValue);
}

void StorageBoxController::TryRestoreStoredFixedAsset(StorageBoxItem* item, const std::string& id) {
    std::int32_t coinValue = 0;
    if (TryResolveFixedAssetCoinValue(id, coinValue)) RegisterStoredFixedAsset(item, coinValue);
}

// Only genes with table data can yield a value. The output is set to 0 first, so after a false
// result it never holds what the caller had in it.
bool StorageBoxController::TryResolveFixedAssetCoinValue(const std::string& id, std::int32_t& coinValue) {
    coinValue = 0;
    const auto gene = IsGeneUnitId(id) ? GameBlackBoard::Instance()->GetGeneData(id) : nullptr;
    if (!gene) return false;
    const auto values = TableRowParser::ParseMechData(gene->MechParams);
    coinValue = GeneDefinitionRegistry::TryResolveFixedAssetCoinValue(id, values).value_or(0);
    return coinValue > 0;
}

// Without a position the item goes where the unit stood, not to the spawn point. It is returned at
// once, still in the tray; the hand gets it in a later frame, if at all.
StorageBoxItem* StorageBoxController::StoreAndPick(GridUnit* unit, std::optional<Vector3> worldPosition) {
    StorageBoxItem* item = worldPosition ? Store(unit, *worldPosition) : Store(unit);
    if (item) StartRoutine(PickStoredItem(item, false));
    return item;
}

StorageBoxItem* StorageBoxController::StoreAndPlace(GridUnit* unit) {
    StorageBoxItem* item = Store(unit);
    if (item) StartRoutine(PickStoredItem(item, true));
    return item;
}

// Gives up as soon as the player has done something else with the hand. What a finger's drop has pushed out
// of its place stays in the tray: there is no pointer under which it could wait.
Routine StorageBoxController::PickStoredItem(Ref<StorageBoxItem> item, bool placeAfterwards) {
    const Ref<GridUnitPlaceHolder> hand = GridUnitPlaceHolder::TryGetExisting();
    if (!hand) co_return;
    // Asked before the first wait, because a lifted finger could no longer be told from a mouse
    // afterwards.
    const bool isFromFinger = InputHelper::IsTouchInUse();
    // Any interaction that changes this number during the waits ends the handover.
    std::int32_t version = hand->InteractionVersion();
    const auto isUndisturbed = [&] {
        return item && item->Object().IsActive() && hand && hand->InteractionVersion() == version &&
               unit_moves::IsShopPhase();
    };
    const PassingItem passing(item.Get());
    handOverFrame_ = Clock().Frame() + 1;
    co_await NextFrame();
    // Once this frame is drawn: what is set down at once in the next one is never seen in the hand.
    co_await EndOfFrame();
    if (!isUndisturbed() || hand->HasSelectedUnit() || item->IsCombinationInteractionLocked()) co_return;
    // Whatever motion it had in the tray must not go on in the hand or at the spawn point.
    item->ResetVelocity();
    if (isFromFinger && !InputHelper::GetInput()) {
        SetStorageBoxOnSpawnPoint(item->GridUnit());
        co_return;
    }
    // Colliders go off and the item moves to the pointer before it is picked, so it doesn't push
    // through the tray on its way.
    item->GridUnit()->SetCollsEnable(false);
    SetStorageBoxOnMousePoint(item->GridUnit());
    item->GridUnit()->Pick();
    if (!placeAfterwards) co_return;

    // Picking may itself have changed the number, so it is read anew; against the old one the
    // check below could fail by our own doing.
    version = hand->InteractionVersion();
    co_await NextFrame();
    // The hand must still hold this very item, or something else would be in play when it is set
    // down.
    if (isUndisturbed() && hand->SelectedUnit() == item->GridUnit()) item->GridUnit()->Place();
}

}  // namespace game
