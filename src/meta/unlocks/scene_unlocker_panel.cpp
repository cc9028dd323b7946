/*
 * Lists the lands and sells each for the same price. Show finds or makes the window, opens it,
 * then takes the input lock and the caller's callback; CompleteClose gives both back, whether the
 * next update, the disabling or another Show comes to it first. Cards and details are drawn from
 * unlockedIds_, a copy of the save that has to be loaded again after a purchase.
 */
#include "meta/unlocks/scene_unlocker_panel.h"

#include "core/language/localization_kit.h"
#include "engine/base/format.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/world.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "meta/item_unlocker_panel.h"
#include "run/modes/game_mode_unlock_progress.h"

namespace game {

REGISTER_TYPE(SceneUnlockerCard);
REGISTER_TYPE(SceneUnlockerPanel).Base<UnlockWindow>();

namespace {

std::string TextOf(const std::string& id, const char* suffix) {
    return LocalizationKit::GetLocalizedTextOrOriginal("UI_Teleport", "Scene" + id + suffix);
}

}  // namespace

void SceneUnlockerCard::Initialize(std::string_view sceneId) {
    sceneId_ = sceneId;
    Get<UnlockCard>().Icon->SetSprite(Load<Sprite>("Sprites/Unlock/Land" + sceneId_));
}

void SceneUnlockerCard::Refresh(bool isUnlocked) const {
    UnlockCard& card = Get<UnlockCard>();
    card.NameText->SetText(TextOf(sceneId_, "Name"));
    card.ShowState(!isUnlocked, isUnlocked ? "" : ToText(SceneUnlockProgress::Cost));
}

bool SceneUnlockerPanel::Show(std::string_view sceneId, std::function<void()> closed) {
    auto* window = World::Current().FindFirst<SceneUnlockerPanel>(true);
    if (!window) {
        const Ref<SceneObject> model = Load<SceneObject>(TemplatePath);
        if (!model) return false;
        window = Instantiate(*model, Placement{.parent = FindWindowCanvas()})
                     .TryGetBelow<SceneUnlockerPanel>(true);
    }
    if (!window || !window->Host() || window->IsOpen()) return false;
    // A window that has closed since its last update still holds the old callback and lock; they
    // are settled here, before new ones replace them.
    window->CompleteClose();
    window->Host()->Open();
    if (!window->IsOpen()) return false;
    // RefreshDetails reads unlockedIds_, so the save is loaded before the land is chosen.
    window->RefreshUnlockStatesFromSave();
    window->Select(std::string(sceneId));
    window->closed_ = std::move(closed);
    window->wasOpen_ = true;
    GameplayInputGate::LockAll(window);
    return true;
}

void SceneUnlockerPanel::CompleteClose() {
    if (!std::exchange(wasOpen_, false)) return;
    GameplayInputGate::UnlockAll(this);
    // The member is emptied and the input freed before the call, so a callback that calls Show
    // again doesn't wipe out the new callback.
    if (const auto closed = std::exchange(closed_, nullptr)) closed();
}

void SceneUnlockerPanel::OnUpdate() {
    if (!IsOpen()) CompleteClose();
    UnlockWindow::OnUpdate();
}

// Gives back the lock and the callback when the window is disabled before an update has seen it
// closed.
void SceneUnlockerPanel::OnDisable() {
    UnlockWindow::OnDisable();
    CompleteClose();
}

void SceneUnlockerPanel::Initialize() {
    // The spacing as designed. RefreshDetails starts from it each time, so adjustments for
    // languages don't add up.
    defaultSceneNameSpacing_ = selectedNameText->CharacterSpacing();
    for (const std::string_view id : SceneUnlockProgress::SceneIdsInOrderOfShow)
        AddCard(std::string(id)).Get<SceneUnlockerCard>().Initialize(id);
}

void SceneUnlockerPanel::LoadState() {
    const SceneUnlockProgress progress = SceneUnlockProgress::Load();
    unlockedIds_.clear();
    for (const std::string_view id : SceneUnlockProgress::SceneIds)
        if (progress.IsUnlocked(id)) unlockedIds_.emplace_back(id);
}

bool SceneUnlockerPanel::IsUnlocked(const std::string& id) const {
    return std::ranges::find(unlockedIds_, id) != unlockedIds_.end();
}

void SceneUnlockerPanel::Purchase() {
    // The celebration comes before the reload: UnlockCard::PlayUnlockFeedback opens the lock only
    // while the card still counts as locked, and RefreshCard changes that.
    if (SceneUnlockProgress::TryPurchase(SelectedId())) CelebratePurchase();
    RefreshUnlockStatesFromSave();
}

void SceneUnlockerPanel::RefreshCard(UnlockCard& card) {
    card.Get<SceneUnlockerCard>().Refresh(IsUnlocked(card.Id));
}

void SceneUnlockerPanel::RefreshDetails() {
    // The selected id must belong to a card, as the one found is used straight away.
    selectedIcon->SetSprite(FindCard(SelectedId())->Icon->Sprite());
    selectedNameText->SetText(TextOf(SelectedId(), "Name"));
    selectedNameText->SetCharacterSpacing(LocalizationKit::GetCharacterSpacing(defaultSceneNameSpacing_));
    selectedDescriptionText->SetText(TextOf(SelectedId(), "Description"));
    if (IsUnlocked(SelectedId())) return HideUnlockButton();
    OfferFor(SceneUnlockProgress::Cost);
}

}  // namespace game
