// The outcomes of a release, and the setting down of a combination's product.
#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_goods.h"
#include "economy/shop_grid_unit.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "engine/animation/feedback_player.h"
#include "engine/scene/routine.h"
#include "engine/tween/tween.h"
#include "field/entities/entity_with_data.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_overlay_system.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/unit_likeness.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/links/link_manager.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/effects/particle_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/loop/level_manager.h"
#include "run/modes/survivor_weapon_slot.h"

#include <algorithm>

namespace game {
namespace {

// From the combination until the product is set down.
constexpr int kProductFrames = 2;
// Real seconds until a product that came back to the hand shakes.
constexpr double kProductFeedbackDelay = 0.1;

// Offers and stored items only stand for a unit: they answer the announcement of a drop themselves.
bool IsFieldUnit(const GridUnit* unit) {
    return !dynamic_cast<const ShopGridUnit*>(unit) && !dynamic_cast<const StorageBoxGridUnit*>(unit);
}

// While the dragon is held in a fight, spores and fruits may grow where he stood. They would stay under him,
// where nobody can reach them.
void ClearForReturn(const GridTile& tile, const GridUnit& dragon) {
    const Ref<GridUnit> grown = tile.gridUnit;
    if (!grown || grown.Get() == &dragon) return;
    if (grown->UnitType() != GridUnitType::Obstacle) {
        Ref(StorageBoxController::Instance())->StoreFromField(grown.Get());
        return;
    }
    Ref(GridUnitManager::Instance())->UnregisterUnitFromGridTile(grown.Get());
    grown->Destroy();
}

void TurnTo(GridCellsGroup& footprint, int clockwiseTimes) {
    footprint.ClearRotation();
    footprint.Rotate90Clockwise(clockwiseTimes);
}

}  // namespace

class GridUnitPlaceHolder::DropRules final : public IGridDropRules {
public:
    explicit DropRules(GridUnitPlaceHolder& hand) : owner(hand) {}

    bool CanSell() override { return owner.CheckCanSell(); }
    bool CanStore() override { return owner.CheckCanStore(); }
    bool CanPlace() override { return owner.CheckAllCellsCanPlace(); }
    bool CanCombine() override { return owner.CheckCanCombine(); }
    bool TryResolveCoatingTarget() override {
        CoatingTarget = CheckIsCoating(owner.SelectedUnit()) ? owner.FindCoatingTargetFromDrag() : nullptr;
        return CoatingTarget != nullptr;
    }

    GridUnit* CoatingTarget = nullptr;

private:
    GridUnitPlaceHolder& owner;
};

void GridUnitPlaceHolder::OnPlace(GridUnit* unit) {
    if (!isSelected || !unit || selectedUnit != unit) return;
    // The release comes before this frame's following: the drop belongs where the pointer is now, and not
    // where the copy has got to.
    simulateMouse->Transform().SetPosition(modifiedMousePos());
    UpdateDragUnitPos();
    dragUnit->SetPosition(targetPos);
    const Vector2 position = unit->GetPosition();
    const int turns = unit->GetRotationTimes();
    try {
        ResolveDrop();
    } catch (...) {
        try {
            RecoverHeldUnit(position, turns);
        } catch (...) {
            GameLog::LogException(std::current_exception());
        }
        throw;
    }
}

void GridUnitPlaceHolder::RecoverHeldUnit(Vector2 position, int turns) {
    const Ref<GridUnit> unit = isSelected ? nullptr : selectedUnit;
    ClearTargets();
    ForgetHeldUnit();
    if (unit && unit->Object().IsActive()) {
        Ref(GridUnitManager::Instance())->UnregisterUnitFromGridTile(unit.Get());
        StorageBoxController& box = *Ref(StorageBoxController::Instance());
        const auto isFree = [](const Ref<GridTile>& tile) { return !tile->gridUnit; };
        if (unit->TryGet<StorageBoxItem>()) {
            box.SetStorageBoxOnSpawnPoint(unit.Get());
        } else if (std::ranges::all_of(startTiles, isFree)) {
            TurnTo(*unit->CellsGroup(), turns);
            unit->SetPosition(position);
            for (const Ref<GridTile>& tile : startTiles) tile->SetGridUnit(unit.Get());
        } else {
            // Another unit has been pushed into its old place.
            box.StoreFromField(unit.Get());
        }
    }
    LinkManager::UpdateBoardLinks();
}

void GridUnitPlaceHolder::ResolveDrop() {
    if (TryHandleSurvivorEquip() || TryHandleStorageBoxCombination()) return;

    ResetSelectState();
    DropRules dropRules(*this);
    switch (GridDropResolver::Resolve(&dropRules)) {
        case GridDropAction::Sell: return HandleSell();
        case GridDropAction::Store: return HandleStore();
        case GridDropAction::Coat: return HandlePlaceCoating(dropRules.CoatingTarget);
        case GridDropAction::Combine: return HandleCombine();
        case GridDropAction::Place: return HandlePlaceSuccess();
        case GridDropAction::Reject: return HandleReject();
    }
    ThrowInvalidOperation("未知拖放操作。");
}

void GridUnitPlaceHolder::CancelDragonPick(GridUnit* unit) {
    if (!isSelected || !unit || selectedUnit != unit || unit->UnitType() != GridUnitType::Basement) return;
    ResetSelectState();
    HandlePlaceFailed();
}

void GridUnitPlaceHolder::ClearTargets() {
    ResetCanPlaceColor();
    targetTiles.clear();
}

void GridUnitPlaceHolder::ForgetHeldUnit() {
    // A listener of the outcome may have begun the next drag already.
    if (isSelected) return;
    selectedUnit = nullptr;
    selectedCombinableUnit = nullptr;
    dragCellsGroup->UnloadCells();
}

void GridUnitPlaceHolder::Announce(int rotateTimes, bool isSuccess, PlaceResult result) {
    CallPlaceGridUnit(GetPlaceContext(selectedUnit.Get(), rotateTimes, isSuccess, result));
}

void GridUnitPlaceHolder::MoveHeldUnitToAnchor() {
    targetPos = GetSnappedCenter();
    selectedUnit->SetPosition(targetPos);
}

void GridUnitPlaceHolder::OccupyTargetTiles() {
    for (const Ref<GridTile>& tile : targetTiles) tile->SetGridUnit(selectedUnit.Get());
}

bool GridUnitPlaceHolder::TryHandleSurvivorEquip() {
    if (!IsAimedAtPrincess()) return false;
    SurvivorWeaponSlot* slot = SurvivorWeaponSlot::Current();
    ResetSelectState();
    if (slot->TryEquip(selectedUnit.Get())) {
        ResetDragState();
        return true;
    }
    if (auto* stored = selectedUnit.As<StorageBoxGridUnit>()) stored->ShowWarpPortalRepairFailureNotice();
    HandlePlaceFailed();
    return true;
}

bool GridUnitPlaceHolder::TryHandleStorageBoxCombination() {
    StorageBoxItem* partner = FindStoredPartner();
    if (!partner) return false;

    CombinationManager* combinations = CombinationManager::TryGetExisting();
    ResetSelectState();
    ClearTargets();
    auto* mainItem = selectedUnit->TryGet<StorageBoxItem>();
    const int steps = mainItem ? 0 : GetSignedRotateSteps();
    ApplyRotationToUnit(selectedUnit.Get(), steps);
    const bool hasCombined =
        mainItem ? combinations->TryCombineStorageBoxItems(mainItem, partner)
                 : combinations->TryCombineExternalItemWithStorageBox(selectedUnit.Get(), partner);
    if (hasCombined) {
        ForgetHeldUnit();
    } else {
        ApplyRotationToUnit(selectedUnit.Get(), -steps);
        HandlePlaceFailed();
    }
    return true;
}

void GridUnitPlaceHolder::HandleSell() {
    ClearTargets();
    const Ref<GridUnit> unit = selectedUnit;
    const auto reward = static_cast<float>(ShopGoods::SellingPrice(*unit));
    Announce(0, true, PlaceResult::Sell);
    LinkManager::UpdateBoardLinks();
    if (auto* shop = ShopController::TryGetExisting()) {
        if (unit)
            shop->Sell(unit.Get());
        else
            shop->Sell(reward);
    }
    ForgetHeldUnit();
}

void GridUnitPlaceHolder::HandleStore() {
    // An item that came out of the box goes back by its own answer to the failure.
    if (selectedUnit->TryGet<StorageBoxItem>()) {
        if (SurvivorWeaponSlot* slot = SurvivorWeaponSlot::Current()) slot->LetGo();
        return ReturnHeldUnit();
    }
    ClearTargets();
    const Vector2 position = selectedUnit->GetPosition();
    const int steps = GetSignedRotateSteps();
    ApplyRotationToUnit(selectedUnit.Get(), steps);
    {
        StorageBoxController& box = *Ref(StorageBoxController::Instance());
        const auto transition = box.BeginUnitTransition();
        if (!box.Store(selectedUnit.Get(), modifiedMousePos()))
            return RestoreFailedPlacement(position, steps);
    }
    Announce(0, true, PlaceResult::Store);
    LinkManager::UpdateBoardLinks();
    ForgetHeldUnit();
}

void GridUnitPlaceHolder::HandlePlaceCoating(GridUnit* target) {
    ClearTargets();
    const auto* entity = target->TryGet<EntityWithData>();
    GameplayCoatingService* coatings = entity ? entity->Coatings() : nullptr;
    if (!coatings) return HandlePlaceFailed();
    const auto result = coatings->ApplyCoating(target, GetCoatingID(selectedUnit.Get()), false);
    if (result.IsSameCoating) GameLog::LogInfo("[GridUnitPlaceHolder] 同名涂料，放回原位");
    if (result.IsSameCoating || !result.Success) {
        // The tiles were red, but they don't tell why.
        if (auto* texts = FloatingTextManager::TryGetExisting())
            texts->ShowItemActionFailure(target->Transform().Position(),
                                         result.IsSameCoating ? "CoatingAlreadyThere" : "CoatingOnlyForGuns");
        return HandlePlaceFailed();
    }

    if (auto* particles = ParticleManager::TryGetExisting())
        particles->PlayOneShot("OnCoatingApply", target->GetPosition());
    Announce(0, true, PlaceResult::Coating);
    if (selectedUnit && IsFieldUnit(selectedUnit.Get())) {
        Ref(GridUnitManager::Instance())->UnregisterUnitFromGridTile(selectedUnit.Get());
        selectedUnit->Destroy();
    }
    LinkManager::UpdateBoardLinks();
    StartRoutine(UpdateLinksNextFrame());
    ForgetHeldUnit();
}

// By then the coating that was used up is gone.
Routine GridUnitPlaceHolder::UpdateLinksNextFrame() {
    co_await NextFrame();
    LinkManager::UpdateBoardLinks();
}

void GridUnitPlaceHolder::HandleCombine() {
    const Vector2 position = selectedUnit->GetPosition();
    const int steps = GetSignedRotateSteps();
    MoveHeldUnitToAnchor();
    ApplyRotationToUnit(selectedUnit.Get(), steps);

    CombinationManager& combinations = *Ref(CombinationManager::Instance());
    const std::vector<CombinableUnit*> subs = GetCurrentOverlayCombinableUnits();
    const auto found = std::ranges::find_if(targetTiles, [&](const Ref<GridTile>& tile) {
        auto* partner = tile->gridUnit ? tile->gridUnit->TryGet<CombinableUnit>() : nullptr;
        return partner && combinations.CheckCanCombine(selectedCombinableUnit.Get(), partner);
    });
    if (found == targetTiles.end()) return RestoreFailedPlacement(position, steps);
    const Ref<GridTile> partnerTile = *found;
    const std::optional<ProductPlace> place =
        FindPlaceOfProduct(partnerTile->gridUnit->Get<CombinableUnit>());

    GridUnitManager& units = *Ref(GridUnitManager::Instance());
    const std::vector<GridUnit*> covered = GetOverlayUnits(*dragCellsGroup);
    for (GridUnit* unit : covered) units.UnregisterUnitFromGridTile(unit);
    OccupyTargetTiles();
    try {
        Announce(ConvertToClockwiseTimes(steps), true, PlaceResult::Placement);
    } catch (...) {
        for (GridUnit* unit : covered) units.RegisterUnitToGridTile(unit);
        throw;
    }
    ClearTargets();
    ForgetHeldUnit();
    // An offer or a stored item has made way for its unit by now.
    if (partnerTile->gridUnit)
        combinations.Combine(partnerTile->gridUnit->TryGet<CombinableUnit>(), subs, place);
}

bool GridUnitPlaceHolder::TryHandlePlaceOverlayProcess() {
    return overlaySystem->TryApplyOverlaySolution(overlaySystem->HandleOverlapping(targetTiles));
}

void GridUnitPlaceHolder::HandlePlaceSuccess() {
    if (IsObstacleCleaner(selectedUnit.Get())) return HandlePlaceObstacleCleaner();
    const Vector2 position = selectedUnit->GetPosition();
    const int steps = GetSignedRotateSteps();
    MoveHeldUnitToAnchor();
    ApplyRotationToUnit(selectedUnit.Get(), steps);
    if (!TryHandlePlaceOverlayProcess()) return RestoreFailedPlacement(position, steps);

    const Ref<GridTile> first = targetTiles.front();
    OccupyTargetTiles();
    ClearTargets();
    const bool isFromField = IsFieldUnit(selectedUnit.Get());
    Announce(ConvertToClockwiseTimes(steps), true, PlaceResult::Placement);
    ForgetHeldUnit();
    if (!first->gridUnit) return;
    first->gridUnit->PlayPlaceEffect();
    if (!isFromField) Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_OnButtonClick);
    LinkManager::UpdateBoardLinks();
}

// The cleaner's own answer to the announcement clears the obstacle and uses the cleaner up.
void GridUnitPlaceHolder::HandlePlaceObstacleCleaner() {
    ClearTargets();
    MoveHeldUnitToAnchor();
    Announce(0, true, PlaceResult::Placement);
    ForgetHeldUnit();
}

void GridUnitPlaceHolder::HandleReject() {
    auto* stored = selectedUnit.As<StorageBoxGridUnit>();
    if (stored && !GetOverlayTiles(*dragCellsGroup).empty()) stored->ShowWarpPortalRepairFailureNotice();
    HandlePlaceFailed();
}

void GridUnitPlaceHolder::HandlePlaceFailed() {
    const Ref<GridUnit> unit = selectedUnit;
    ReturnHeldUnit();
    if (SurvivorWeaponSlot* slot = SurvivorWeaponSlot::Current()) slot->TakeBack(unit.Get());
}

void GridUnitPlaceHolder::ReturnHeldUnit() {
    ClearTargets();
    if (selectedUnit && selectedUnit->UnitType() == GridUnitType::Basement)
        for (const Ref<GridTile>& tile : startTiles) ClearForReturn(*tile, *selectedUnit);
    for (const Ref<GridTile>& tile : startTiles) tile->SetGridUnit(selectedUnit.Get());
    if (auto* combinations = CombinationManager::TryGetExisting(); combinations && selectedCombinableUnit)
        combinations->ClearCombinationWhenHover();
    Announce(ConvertToClockwiseTimes(GetSignedRotateSteps()), false, PlaceResult::Placement);
    if (selectedUnit && selectedUnit->UnitType() == GridUnitType::Basement) LinkManager::UpdateBoardLinks();
    ForgetHeldUnit();
}

void GridUnitPlaceHolder::RestoreFailedPlacement(Vector2 position, int steps) {
    ApplyRotationToUnit(selectedUnit.Get(), -steps);
    if (selectedUnit) selectedUnit->SetPosition(position);
    HandlePlaceFailed();
}

void GridUnitPlaceHolder::OnCombination(GridUnit* unit) {
    GameLog::LogInfo("[GridUnitPlaceHolder] 开始合成: unit=" + unit->Name());
    const Vector2 position = unit->GetPosition();
    auto likeness = std::make_unique<UnitLikeness>(*unit);
    const StorageBoxItem* item = Ref(StorageBoxController::Instance())->StoreAndPick(unit);
    if (!item) ThrowInvalidOperation("合成产物未能进入储物箱。");
    productArrival_ = Clock().Frame() + kProductFrames;
    StartRoutine(SetDownProduct(item->GridUnit(), position, std::move(likeness)));
}

void GridUnitPlaceHolder::MoveHandTo(Vector2 position) {
    simulateMouse->Transform().SetPosition(position);
    dragUnit->SetPosition(position);
    selectedUnit->SetPosition(position);
}

// The storage box puts the product into the hand in the next frame, but for one that a finger has combined:
// that is taken from the tray here. Nothing else may have been picked or dropped by the frame after.
Routine GridUnitPlaceHolder::SetDownProduct(Ref<GridUnit> expectedUnit, Vector2 position,
                                            std::unique_ptr<UnitLikeness> likeness) {
    // Until the product is there, a player sees it where it was made, as if it had never been away.
    const std::unique_ptr<UnitLikeness> seen = std::move(likeness);
    const std::int32_t expectedVersion = interactionVersion_ + 1;
    for (int frame = 0; frame < kProductFrames; ++frame) co_await NextFrame();
    const LevelManager* level = LevelManager::TryGetExisting();
    if (!expectedUnit || !expectedUnit->IsActiveAndEnabled()) co_return;
    if (!isSelected && interactionVersion_ + 1 == expectedVersion) expectedUnit->Pick();
    if (!isSelected || selectedUnit != expectedUnit) co_return;
    if (interactionVersion_ != expectedVersion || !level || level->State() != LevelState::Shop) co_return;

    MoveHandTo(position);
    if (!CheckAllCellsCanPlace()) {
        const auto fit = overlaySystem->TryFindValidPlacementPosition(selectedUnit.Get(), position);
        if (fit.success) {
            TurnTo(*selectedUnit->CellsGroup(), fit.rotationTimes);
            TurnTo(*dragCellsGroup, fit.rotationTimes);
            startRot = targetRot = selectedUnit->GetRotation();
            MoveHandTo(fit.targetPos);
        }
        if (!fit.success || !CheckAllCellsCanPlace()) {
            if (_feedbackOnCombination) _feedbackOnCombination->Play();
            co_return;
        }
    }
    ResetSelectState();
    HandleCombineCallback();
    if (isSelected) {
        // Back in the hand, it comes from where it was seen.
        dragUnit->SetPosition(position);
        co_return;
    }
    seen->LeaveOnlyRange();
    co_await NextFrame();
}

void GridUnitPlaceHolder::HandleCombineCallback() {
    std::string names;
    for (const Ref<GridTile>& tile : targetTiles) names += (names.empty() ? "" : ", ") + tile->Name();
    GameLog::LogInfo("[GridUnitPlaceHolder] 合成放置成功：" + names);
    MoveHeldUnitToAnchor();
    if (!TryAdjustSelfPositionForCombination()) return ResumeCombinedItemPickup();
    GameLog::LogInfo("[GridUnitPlaceHolder] 成功通过调整自身位置避免挤兑");

    const std::vector<GridTile*> tiles = GetOverlayTiles(*dragCellsGroup);
    const auto isTaken = [](const GridTile* tile) { return static_cast<bool>(tile->gridUnit); };
    if (tiles.empty() || std::ranges::any_of(tiles, isTaken)) return ResumeCombinedItemPickup();
    targetTiles.assign(tiles.begin(), tiles.end());
    OccupyTargetTiles();
    ClearTargets();
    try {
        Announce(0, true, PlaceResult::Placement);
    } catch (...) {
        // A product that didn't reach the field goes back into the hand.
        if (selectedUnit && selectedUnit->Object().IsActive()) {
            Ref(GridUnitManager::Instance())->UnregisterUnitFromGridTile(selectedUnit.Get());
            ResumeCombinedItemPickup();
        } else {
            ForgetHeldUnit();
        }
        throw;
    }
    ForgetHeldUnit();

    const Ref<GridUnit> product = tiles.back()->gridUnit;
    if (!product) return;
    product->PlayCombinationEffect();
    if (auto* links = LinkManager::TryGetExisting()) {
        links->UpdateLinks();
        links->DrawUnitPath(product.Get());
    }
}

// A product never pushes other units aside.
bool GridUnitPlaceHolder::TryAdjustSelfPositionForCombination() {
    if (GetOverlayUnits(*dragCellsGroup).empty()) return true;
    const auto fit =
        overlaySystem->TryFindEmptyPlacementPosition(selectedUnit.Get(), selectedUnit->GetPosition());
    if (!fit.success) return false;
    TurnTo(*selectedUnit->CellsGroup(), fit.rotationTimes);
    MoveHandTo(fit.targetPos);
    return true;
}

void GridUnitPlaceHolder::ResumeCombinedItemPickup() {
    GridUnit& product = *selectedUnit;
    ClearTargets();
    ForgetHeldUnit();
    product.RestorePickedPresentation();
    product.Get<StorageBoxItem>().ResetVelocity();
    Ref(StorageBoxController::Instance())->SetStorageBoxOnMousePoint(&product);
    product.Pick();

    const SceneObject* holder = dragUnit->Object().FindBelow("FeedbackOnCombination");
    if (const Ref<FeedbackPlayer> feedback = holder ? holder->TryGet<FeedbackPlayer>() : nullptr)
        DelayedCall(kProductFeedbackDelay, [feedback] { feedback->Play(); })
            .SetUnscaled()
            .SetTarget(*feedback);
}

}  // namespace game
