#include "ui/recipe_help/storage_recipe_button.h"

#include "core/language/localization_kit.h"
#include "economy/unit_moves.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/process_hooks.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "ui/recipe_help/hover_combine_recipe_manager.h"
#include "ui/widgets/motion/mobile_side_hint_layout.h"

namespace game {

REGISTER_TYPE(StorageRecipeButton)
    .Field("normalSprite", &StorageRecipeButton::normalSprite)
    .Field("highlightedSprite", &StorageRecipeButton::highlightedSprite)
    .Field("storageHintTemplate", &StorageRecipeButton::storageHintTemplate);

namespace {

Ref<StorageRecipeButton> activeButton;

REGISTER_HOOK(ProcessStage::Reset, "StorageRecipeButton", [] { activeButton = nullptr; });

}  // namespace

bool StorageRecipeButton::HasActiveButton() {
    return activeButton && activeButton->IsActiveAndEnabled();
}

HoverCombineRecipeManager* StorageRecipeButton::EnsureManager() {
    if (auto* manager = HoverCombineRecipeManager::TryGetExisting(); manager && manager->IsActiveAndEnabled())
        return manager;
    return HoverCombineRecipeInstaller::TryInstallForScene(engine::World::Current().FindScene("Gameplay"));
}

void StorageRecipeButton::Open() {
    if (auto* manager = EnsureManager()) manager->OpenFromStorageButton();
}

void StorageRecipeButton::OnCreate() {
    button_ = Get<Button>();
    button_->SetTransition(LookTransition::None);
    button_->clicked.listeners.Add(this, &StorageRecipeButton::Open);
    if (!storageHintTemplate) return;
    hint_ = Instantiate(*storageHintTemplate, Object());
    hint_->SetName("RecipeHint");
    hint_->SetActive(false);
    if (Label* text = hint_->TryGetBelow<Label>(true))
        LocalizationKit::SetLocalization(text, "UI_Mobile", "Recipe_QuickViewHint");
}

void StorageRecipeButton::OnEnable() {
    activeButton = this;
}

void StorageRecipeButton::OnDisable() {
    if (activeButton == this) activeButton = nullptr;
    pressedPointerId_.reset();
    ShowHint(false);
    RefreshIcon(false);
}

void StorageRecipeButton::OnUpdate() {
    button_->SetInteractable(unit_moves::IsShopPhase() &&
                             GameplayInputGate::CanHandleGameplayPointerAction());
    if (!button_->IsInteractable()) ShowHint(false);
}

void StorageRecipeButton::OnLateUpdate() {
    const auto* manager = HoverCombineRecipeManager::TryGetExisting();
    RefreshIcon(manager && manager->IsRecipePanelOpen());
}

void StorageRecipeButton::RefreshIcon(bool isPanelOpen) {
    auto* icon = button_ ? dynamic_cast<Image*>(button_->TargetGraphic()) : nullptr;
    if (!icon) return;
    const bool isLit = isPanelOpen || (pressedPointerId_ && button_->IsInteractable());
    if (const auto& sprite = isLit && highlightedSprite ? highlightedSprite : normalSprite)
        icon->SetSprite(sprite);
}

void StorageRecipeButton::ShowHint(bool isVisible) {
    if (!hint_) return;
    hint_->SetActive(isVisible && button_->IsInteractable());
    // The tray stands at the right edge of the screen, so there is room on its left only.
    if (hint_->IsActiveSelf()) MobileSideHintLayout::Place(hint_.Get(), &Object(), false);
}

void StorageRecipeButton::OnPointerDown(PointerEvent* event) {
    if (!event || event->button != PointerButton::Left || !button_->IsInteractable()) return;
    pressedPointerId_ = event->pointerId;
    ShowHint(true);
}

void StorageRecipeButton::OnPointerUp(PointerEvent* event) {
    if (event && pressedPointerId_ == event->pointerId) pressedPointerId_.reset();
    ShowHint(false);
}

}  // namespace game
