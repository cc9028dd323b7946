#pragma once

#include "core/scene/singleton.h"
#include "engine/base/event.h"
#include "ui/recipe_help/recipe_help_parts.h"
#include "ui/recipe_help/recipe_rows.h"
#include "ui/widgets/windows/open_window.h"

#include <optional>

namespace game {

class GridUnit;
class HoverCombineRecipePanel;

// Decides whose recipes are listed. Hovering alone shows nothing: the recipe key or the tray's button pins
// the list, and while it is pinned the board takes no presses.
class HoverCombineRecipeManager : public Singleton<HoverCombineRecipeManager> {
public:
    Ref<HoverCombineRecipePanel> recipePanel;

    bool IsRecipePanelOpen() const;
    bool IsPinnedPanelActive() const { return pin_.has_value(); }
    bool CanKeepPinnedPanelVisible() const;
    // The pinned item, or else the hovered one.
    CombinableUnit* GetCurrentDisplayUnit() const { return Displayed().unit.Get(); }
    std::string GetCurrentDisplayItemId() const { return Displayed().itemId; }
    Vector3 GetCurrentDisplayWorldPosition() const { return Displayed().worldPosition; }
    static bool HasAnyRecipeToDisplay(const std::string& itemId) { return !BuildRecipeRows(itemId).empty(); }

    // Lists the recipes of the item that was last dragged or looked at.
    void OpenFromStorageButton();
    void CloseFromOutside();
    // False when the item has no recipes, or is listed already.
    bool TryNavigatePinnedRecipe(const std::string& itemId);
    // Obstacles and ground are passed over.
    void RememberInspectedItem(const std::string& itemId, Vector3 worldPosition);
    // The pointer has left the item. One that it only crossed, as on the way to the button, is forgotten
    // again.
    void LookAway();

    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;
    void OnApplicationFocus(bool hasFocus) override;

private:
    struct Subject {
        Ref<CombinableUnit> unit;
        std::string itemId;
        Vector3 worldPosition;
    };

    static Subject SubjectOf(CombinableUnit* unit);
    // The pinned item, else the one under the pointer, which is looked for only when somebody asks.
    Subject Displayed() const;
    bool CanHandleBaseDisplayState(bool allowDragging) const;
    bool CanShowByCurrentState() const;
    CombinableUnit* FindHoveredUnit() const;
    void HandleRecipeKey();
    void Pin(Subject subject, bool isFromStorageButton);
    void Unpin();
    void RefreshPanel();
    bool ShouldShowPanelOnRight() const;
    void HideAtOnce();
    void OnBeginDragGridUnit(GridUnit* unit);

    // The second is what was looked at before the first.
    Subject remembered_, rememberedBefore_;
    double rememberedSince_ = 0;
    std::optional<Subject> pin_;
    OpenWindow place_{[this] { CloseFromOutside(); }, OpenWindow::Manner::GivesWay};
    // Of the pinned item; none after anything that may have changed them.
    std::optional<RecipeRows> rows_;
    bool openedFromStorageButton_ = false;
    bool isDraggingUnit_ = false;
    mutable recipe_help::OfferProbe offerProbe_;
    SubscriptionBag subscriptions_;
};

// Sees to it that the gameplay scene has a recipe list.
class HoverCombineRecipeInstaller {
public:
    // Null for any other scene.
    static HoverCombineRecipeManager* TryInstallForScene(Scene* scene);
    static SceneObject* FindCanvasRootInScene(const Scene& scene);
};

}  // namespace game
