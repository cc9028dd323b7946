/*
 * Pins the recipe list of one item during the shop phase and keeps its panel up to date. The key
 * pins the hovered item, the tray's button the held or remembered one; both go through Pin, which
 * locks gameplay input, and RefreshPanel then fills and shows the panel. Events that may change
 * the recipes only reset rows_, and the next refresh builds them again. Both ways of closing go
 * through Unpin, which gives the lock back. The installer puts the manager into the gameplay scene
 * when that is loaded.
 */
#include "ui/recipe_help/hover_combine_recipe_manager.h"

#include "economy/combinable_unit.h"
#include "economy/shop_item.h"
#include "economy/shop_item_pool.h"
#include "economy/storage_box_item.h"
#include "economy/unit_moves.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/key_board_manager.h"
#include "field/grid/input/mouse_input_manager.h"
#include "field/grid/input/overlay_mouse_input_manager.h"
#include "field/physics2d/light_collider.h"
#include "meta/achievement_events.h"
#include "run/loop/level_manager.h"
#include "ui/recipe_help/hover_combine_recipe_panel.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"

namespace game {

REGISTER_TYPE(HoverCombineRecipeManager).Field("recipePanel", &HoverCombineRecipeManager::recipePanel);

namespace {

void OnSceneLoaded(Scene& scene) {
    HoverCombineRecipeInstaller::TryInstallForScene(&scene);
}

// Subscribes before the first scene is loaded, so that one is caught as well.
REGISTER_HOOK(ProcessStage::BeforeFirstScene, "HoverCombineRecipeInstaller", [] {
    if (World* world = World::TryCurrent()) world->sceneLoaded.Add(OnSceneLoaded);
});

// Nobody reads a tooltip in less.
constexpr double kGlanceSeconds = 0.25;

// An empty id is refused too, so a Subject without a unit never replaces what is remembered.
bool MayBeRemembered(std::string_view itemId) {
    return !itemId.empty() && !itemId.starts_with("O_") && !itemId.starts_with("Grid_");
}

// A unit that rests somewhere, and isn't on its way.
bool IsStaticHoverUnit(const CombinableUnit* unit) {
    if (!unit || unit->ID().empty() || !unit->Object().IsActive()) return false;
    if (const auto* gridUnit = unit->TryGet<GridUnit>(); gridUnit && !gridUnit->IsEnabled()) return false;
    if (const auto* hand = GridUnitPlaceHolder::TryGetExisting();
        hand && hand->GetSelectedCombinableUnit() == unit)
        return false;
    // Offers and tray items count without further conditions. Any other unit needs at least one
    // enabled collider on or below its object.
    if (unit->TryGet<ShopItem>() || unit->TryGet<StorageBoxItem>()) return true;
    // Asked in every frame of a hover, so the list keeps its memory.
    static std::vector<LightCollider2D*> colliders;
    colliders.clear();
    unit->Object().CollectBelow(colliders, true);
    return std::ranges::any_of(colliders, &Component::IsEnabled);
}

}  // namespace

// Resetting the rows leaves the pin alone: an open list stays open and gets new contents at the
// next refresh.
void HoverCombineRecipeManager::OnEnable() {
    const auto forgetRows = [this] { rows_.reset(); };
    subscriptions_ += ShopItemPool::TokenStateChanged.Subscribe(forgetRows);
    subscriptions_ += AchievementEvents::OnShopRefreshed.Subscribe(forgetRows);
    subscriptions_ += GridUnitPlaceHolder::OnBeginDragGridUnit.Subscribe(
        this, &HoverCombineRecipeManager::OnBeginDragGridUnit);
    subscriptions_ +=
        GridUnitPlaceHolder::OnEndDragGridUnit.Subscribe([this](GridUnit*) { isDraggingUnit_ = false; });
    subscriptions_ += GridUnitPlaceHolder::OnPlaceGridUnit.Subscribe([this](const PlaceContext&) {
        isDraggingUnit_ = false;
        rows_.reset();
    });
    subscriptions_ += LevelManager::OnSwitchLevelState.Subscribe([this](LevelState) { HideAtOnce(); });
}

void HoverCombineRecipeManager::OnDisable() {
    // Before anything else the pin goes, for it holds a lock on gameplay input that would
    // otherwise outlast the manager.
    HideAtOnce();
    subscriptions_.Clear();
}

// With Alt the player began to leave for another program, by Alt+Tab, and asked for no recipes.
void HoverCombineRecipeManager::OnApplicationFocus(bool hasFocus) {
    const auto* keys = KeyBoardManager::TryGetExisting();
    if (!hasFocus && !openedFromStorageButton_ && keys && keys->GetKey(EKeyBoardType::HoverCombineRecipe))
        HideAtOnce();
}

void HoverCombineRecipeManager::OnUpdate() {
    // Outside the shop phase nothing is refreshed here, so taking the list down at a change of
    // phase rests on the subscription to OnSwitchLevelState.
    if (!unit_moves::IsShopPhase()) return;
    // The key comes before the refresh, so that a press shows the list in the same frame.
    HandleRecipeKey();
    RefreshPanel();
}

void HoverCombineRecipeManager::OnBeginDragGridUnit(GridUnit* unit) {
    // Has to come before rememberedBefore_ is cleared, because it may fill that with the former
    // item. With it empty, LookAway returns early and the dragged item stays remembered.
    if (const auto* dragged = unit ? unit->TryGet<CombinableUnit>() : nullptr)
        RememberInspectedItem(dragged->ID(), dragged->Transform().Position());
    // However short the pointer was on it, nobody takes hold of what he only crosses.
    rememberedBefore_ = {};
    isDraggingUnit_ = true;
    HideAtOnce();
}

HoverCombineRecipeManager::Subject HoverCombineRecipeManager::SubjectOf(CombinableUnit* unit) {
    return unit ? Subject{unit, unit->ID(), unit->Transform().Position()} : Subject();
}

HoverCombineRecipeManager::Subject HoverCombineRecipeManager::Displayed() const {
    if (pin_) return *pin_;
    return unit_moves::IsShopPhase() ? SubjectOf(FindHoveredUnit()) : Subject();
}

// Asks the overlay's hovered listeners first, each for a unit on or above its object, and takes
// the first that rests. Only if none does are the offers under the pointer probed.
CombinableUnit* HoverCombineRecipeManager::FindHoveredUnit() const {
    if (const auto* pointer = OverlayMouseInputManager::TryGetExisting()) {
        for (const auto& listener : pointer->CurrentHoveredListeners()) {
            const SceneObject* object = listener ? listener->GetSceneObject() : nullptr;
            if (auto* unit = object ? object->TryGetAbove<CombinableUnit>() : nullptr;
                IsStaticHoverUnit(unit))
                return unit;
        }
    }
    for (CombinableUnit* offer :
         offerProbe_.OffersAt(World(), GameplayInputGate::PointerScreenPosition().XY(), false))
        if (IsStaticHoverUnit(offer)) return offer;
    return nullptr;
}

bool HoverCombineRecipeManager::CanHandleBaseDisplayState(bool allowDragging) const {
    return GameplayInputGate::CanHandleGameplayHover() && (allowDragging || !isDraggingUnit_) &&
           unit_moves::IsShopPhase();
}

// Stricter than what keeps a list open: neither a unit nor anything in the overlay may be in
// mid-drag. A missing input manager forbids nothing.
bool HoverCombineRecipeManager::CanShowByCurrentState() const {
    const auto* pointer = OverlayMouseInputManager::TryGetExisting();
    const auto* mouse = MouseInputManager::TryGetExisting();
    return CanHandleBaseDisplayState(false) && !(pointer && pointer->IsDragging()) &&
           (!mouse || mouse->DragUnitInputEnabled());
}

// The tray's button may open the list while a unit is in the hand, so for such a list
// isDraggingUnit_ is no reason to close.
bool HoverCombineRecipeManager::CanKeepPinnedPanelVisible() const {
    return CanHandleBaseDisplayState(openedFromStorageButton_);
}

bool HoverCombineRecipeManager::IsRecipePanelOpen() const {
    return IsActiveAndEnabled() && pin_ && recipePanel && recipePanel->IsShowing();
}

void HoverCombineRecipeManager::HandleRecipeKey() {
    const auto* keys = KeyBoardManager::TryGetExisting();
    if (!keys || !keys->GetKeyDown(EKeyBoardType::HoverCombineRecipe)) return;
    if (pin_) {
        if (IsRecipePanelOpen()) unit_moves::PlaySound(AudioKey::_SFX_Interact_Recipe_Close);
        CloseFromOutside();
    } else if (CanShowByCurrentState()) {
        // An item without recipes isn't pinned at all, so the key does nothing there.
        if (Subject hovered = Displayed(); HasAnyRecipeToDisplay(hovered.itemId))
            Pin(std::move(hovered), false);
    }
}

// The rows belong to the former item and must go. Enter and LockAction have their counterparts in
// Unpin.
void HoverCombineRecipeManager::Pin(Subject subject, bool isFromStorageButton) {
    pin_ = std::move(subject);
    openedFromStorageButton_ = isFromStorageButton;
    rows_.reset();
    place_.Enter();
    GameplayInputGate::LockAction(this);
}

// Also called when nothing is pinned, as from OnDisable or at a change of level state, so each
// step here must bear being repeated.
void HoverCombineRecipeManager::Unpin() {
    place_.Leave();
    GameplayInputGate::UnlockAction(this);
    pin_.reset();
    openedFromStorageButton_ = false;
}

void HoverCombineRecipeManager::CloseFromOutside() {
    Unpin();
    if (recipePanel) recipePanel->Hide();
}

void HoverCombineRecipeManager::HideAtOnce() {
    Unpin();
    if (recipePanel) recipePanel->HideImmediate();
}

void HoverCombineRecipeManager::RefreshPanel() {
    if (!pin_) return;
    if (!recipePanel || !CanKeepPinnedPanelVisible()) return CloseFromOutside();
    // Noted before the rows are built, since afterwards rows_ is set in either case.
    const bool areRowsNew = !rows_;
    if (areRowsNew) rows_ = BuildRecipeRows(pin_->itemId);
    // The button opens the list also to say that there is nothing in it.
    if (rows_->empty() && !openedFromStorageButton_) return CloseFromOutside();

    const bool showOnRight = ShouldShowPanelOnRight();
    // The sound belongs to the opening alone. An open list is shown again only when its rows were
    // rebuilt or its side has changed, which spares the panel that work in most frames.
    if (!recipePanel->IsShowing())
        unit_moves::PlaySound(AudioKey::_SFX_Interact_Recipe_Check);
    else if (!areRowsNew && showOnRight == recipePanel->ShowOnRight())
        return;
    recipePanel->Show(*rows_, showOnRight, false);
}

// The list stands on the side away from its item.
bool HoverCombineRecipeManager::ShouldShowPanelOnRight() const {
    float x = 0;
    // The preview of a dragged unit comes first, then the pinned unit where it is now, then the
    // place noted when it was pinned, for the unit may be gone by then.
    if (const auto* hand = GridUnitPlaceHolder::TryGetExisting();
        !hand || !hand->TryGetCurrentPreviewAnchorWorldX(x))
        x = pin_->unit ? pin_->unit->Transform().Position().x : pin_->worldPosition.x;
    return recipePanel->IsWorldAnchorOnLeftSide(x);
}

// Coming to the same id again only updates its place; the time isn't restarted. The unit isn't
// kept, so what is remembered doesn't depend on its life.
void HoverCombineRecipeManager::RememberInspectedItem(const std::string& itemId, Vector3 worldPosition) {
    if (!MayBeRemembered(itemId)) return;
    if (itemId != remembered_.itemId) {
        // Settles first whether the current item was only crossed. If A was read, B crossed in 0.1
        // seconds and C comes next, this brings A back, and A rather than B becomes the one before
        // C.
        LookAway();
        rememberedBefore_ = std::exchange(remembered_, {});
        rememberedSince_ = Clock().UnscaledTime();
    }
    remembered_ = {nullptr, itemId, worldPosition};
}

void HoverCombineRecipeManager::LookAway() {
    // A finger crosses nothing.
    if (rememberedBefore_.itemId.empty() || MobileTooltipInteraction::Enabled()) return;
    // Crossed for 0.1 seconds, the item gives way to the one before it; after 0.25 it stays. The
    // exchange empties rememberedBefore_, so a second call changes nothing.
    if (Clock().UnscaledTime() - rememberedSince_ < kGlanceSeconds)
        remembered_ = std::exchange(rememberedBefore_, {});
}

void HoverCombineRecipeManager::OpenFromStorageButton() {
    if (!recipePanel || pin_ || !GameplayInputGate::CanHandleGameplayPointerAction()) return;
    if (!CanHandleBaseDisplayState(true)) return;
    const auto* hand = GridUnitPlaceHolder::TryGetExisting();
    // With nothing looked at yet, the hand's last dragged item has to do.
    if (hand && remembered_.itemId.empty())
        RememberInspectedItem(hand->LastDraggedRecipeItemId(), hand->LastDraggedRecipeWorldPosition());
    const Subject held =
        SubjectOf(hand && hand->HasSelectedUnit() ? hand->GetSelectedCombinableUnit() : nullptr);
    RememberInspectedItem(held.itemId, held.worldPosition);
    // The held subject is preferred because it still has its unit, whose position then decides the
    // side. If nothing suitable is held or remembered, the list opens empty, which RefreshPanel
    // allows for this button.
    Pin(MayBeRemembered(held.itemId) ? held : remembered_, true);
    RefreshPanel();
}

bool HoverCombineRecipeManager::TryNavigatePinnedRecipe(const std::string& itemId) {
    if (!pin_ || itemId == pin_->itemId || !HasAnyRecipeToDisplay(itemId)) return false;
    // Only the id changes. The unit and its place stay, so the list keeps to the side of the item
    // it was opened for.
    pin_->itemId = itemId;
    rows_.reset();
    unit_moves::PlaySound(AudioKey::_SFX_Interact_OnButtonClick);
    return true;
}

SceneObject* HoverCombineRecipeInstaller::FindCanvasRootInScene(const Scene& scene) {
    for (int index = 0; index < scene.RootCount(); ++index)
        if (EqualsIgnoringCase(scene.Root(index).Name(), "Canvas")) return &scene.Root(index);
    return nullptr;
}

HoverCombineRecipeManager* HoverCombineRecipeInstaller::TryInstallForScene(Scene* scene) {
    if (!scene || !EqualsIgnoringCase(scene->Name(), "Gameplay")) return nullptr;
    // Looks for one before making one, so a scene that is loaded again or brings its own doesn't
    // end up with two.
    if (auto* existing = World::Current().FindFirst<HoverCombineRecipeManager>(true)) {
        existing->Object().SetActive(true);
        existing->SetEnabled(true);
        return existing;
    }
    const auto panel = Load<SceneObject>("Prefabs/UI/HoverCombineRecipe/HoverCombineRecipePanel");
    if (!panel) {
        GameLog::LogError("[HoverCombineRecipeInstaller] 未找到悬浮合成配方面板预制体");
        return nullptr;
    }
    Placement placement;
    placement.parent = FindCanvasRootInScene(*scene);
    return Instantiate(*panel, placement).TryGet<HoverCombineRecipeManager>();
}

}  // namespace game
