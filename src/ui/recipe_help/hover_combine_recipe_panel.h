#pragma once

#include "engine/base/color.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "ui/recipe_help/recipe_help_parts.h"
#include "ui/recipe_help/recipe_rows.h"

#include <algorithm>
#include <optional>

namespace engine {
class Button;
class Label;
class LineLayout;
class ScrollView;
}  // namespace engine

namespace game {

class HoverCombineRecipeItemUI;

// The list of an item's recipes, in four sections.
class HoverCombineRecipePanel : public Component {
public:
    // The recipes that make the item; those that use it, with and without the tokens for them; the locked
    // ones.
    enum class RecipeSection : std::int32_t { CurrentItem, Combinable, NonCombinable, Locked };

    Ref<SceneObject> contentRoot;
    // The rectangle that slides.
    Ref<SceneObject> panelVisualRoot;
    Ref<CanvasGroup> canvasGroup;
    Ref<Button> outsideCloseButton;
    Ref<SceneObject> emptyRecipeMessage;
    Ref<SceneObject> listContent;
    Ref<ScrollView> scrollRect;
    Ref<SceneObject> itemTemplate;
    Ref<Label> currentItemRecipeTitleText, combinableRecipeTitleText, nonCombinableRecipeTitleText,
        lockedRecipeTitleText;
    // Says that a click on a picture leads to that item's recipes.
    Ref<Label> hoverTip;
    // None puts the tooltips of the items beside the panel.
    Ref<SceneObject> itemTooltipAnchor;
    Vector2 itemTooltipOffset{20, 0};
    float itemHeight = 92, itemSpacing = 10, listPaddingTop = 12, listPaddingBottom = 12;
    // An item left of this place of the world has its list on the right.
    float previewAnchorWorldXThreshold = 2;
    SideSlide slide{.hiddenPosX = 420, .shownPosX = 22, .slideInDuration = 0.28f, .slideOutDuration = 0.18f};

    bool IsShowing() const { return isShowing_; }
    bool ShowOnRight() const { return showOnRight_; }
    bool IsWorldAnchorOnLeftSide(float worldX) const { return worldX < previewAnchorWorldXThreshold; }
    const RecipeRows& ShownRows() const { return shownRows_; }
    static RecipeSection GetRecipeSection(const HoverCombineRecipeViewData& row);
    static std::ptrdiff_t CountRecipes(const RecipeRows& recipes, RecipeSection section) {
        return std::ranges::count(recipes, section, GetRecipeSection);
    }

    // The list that is shown already isn't laid out again.
    void Show(const RecipeRows& recipes, bool showOnRight, bool forceReplayAnimation);
    void Hide();
    void HideImmediate();
    void CloseFromOutside();
    void ShowTip();
    void HideTip();
    void ShowRecipeItemTooltip(const std::string& itemId, const SceneObject* slot);
    void HideRecipeItemTooltip();

    void OnCreate() override;

private:
    void ApplyDisplaySide(bool showOnRight);
    void SetShowing(bool isShowing);
    void RefreshList();
    // Gives the place below the section; `rowsUsed` counts on.
    float LayoutRecipeSection(RecipeSection section, Label* title, float y, std::size_t& rowsUsed);
    HoverCombineRecipeItemUI& PooledRow(std::size_t index);
    Vector2 TooltipScreenPoint(const SceneObject* slot) const;

    std::vector<Ref<HoverCombineRecipeItemUI>> itemPool_;
    RecipeRows shownRows_;
    bool isShowing_ = false, showOnRight_ = false;
    bool isRecipeItemTooltipShowing_ = false;
};

enum class HoverCombineRecipeSlotType : std::int32_t { LeftSource, RightSource, Target };

// One recipe: its two ingredients and its result.
class HoverCombineRecipeItemUI : public Component {
public:
    // Holds the two ingredients.
    Ref<LineLayout> recipeLayoutGroup;
    Ref<Image> leftSourceImage, rightSourceImage, targetImage, backgroundImage;
    Color normalBackgroundColor{1, 1, 1, 0.1f}, lockedIconColor{1, 1, 1, 0.45f}, normalIconColor;
    float uiCellSize = 67.5f, itemVerticalPadding = 24;

    void BindPanel(HoverCombineRecipePanel* panel) { recipePanel_ = panel; }
    void Refresh(const HoverCombineRecipeViewData& row);
    float PreferredHeight() const { return preferredHeight_; }
    const std::string& GetItemId(HoverCombineRecipeSlotType slot) const;

    void ShowTooltip(HoverCombineRecipeSlotType slot, SceneObject& slotObject);
    void HideTooltip(HoverCombineRecipeSlotType slot);
    // After the row has got another recipe under the resting pointer.
    void RestoreTooltipIfNeeded();
    void NavigateToSlotRecipe(HoverCombineRecipeSlotType slot);

private:
    void ApplySourceSpacing(float spacing);

    Ref<HoverCombineRecipePanel> recipePanel_;
    HoverCombineRecipeViewData row_;
    std::optional<HoverCombineRecipeSlotType> activeSlot_;
    Ref<SceneObject> activeSlotObject_;
    // Of the ingredients' column and the result's, as the template has them.
    std::optional<Vector2> defaultWidths_;
    float preferredHeight_ = 0;
};

// One picture of a recipe: it shows its item's tooltip, and a click lists that item's recipes.
class HoverCombineRecipeTooltipSlot : public Component,
                                      public PointerEnterHandler,
                                      public PointerExitHandler,
                                      public PointerClickHandler {
public:
    HoverCombineRecipeSlotType slotType = HoverCombineRecipeSlotType::LeftSource;
    float hoverScale = 1.05f;

    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnPointerClick(PointerEvent* event) override;
    void OnCreate() override;
    void OnUpdate() override;
    void OnDisable() override { OnPointerExit(nullptr); }

private:
    void SetTooltipShown(bool isShown);

    Ref<HoverCombineRecipeItemUI> owner_;
    Vector3 originalScale_;
    bool isHovering_ = false, isTooltipShown_ = false;
};

}  // namespace game
