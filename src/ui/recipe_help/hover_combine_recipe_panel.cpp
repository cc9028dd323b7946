/*
 * Draws the recipe list and the tooltips of its pictures. Show takes finished rows and a side,
 * RefreshList lays them out under four titles with pooled row objects, and the slide moves the
 * panel in or out. Hovering goes from a slot to its row and on to the panel, which places the
 * tooltip. A click goes from the slot through the row to the manager, which changes the pinned
 * item and later calls Show with new rows; a tooltip under a resting pointer is then renewed from
 * them.
 */
#include "ui/recipe_help/hover_combine_recipe_panel.h"

#include "core/language/localization_kit.h"
#include "economy/unit_moves.h"
#include "engine/content/instantiate.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layout_element.h"
#include "engine/ui/layout/line_layout.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/scroll_view.h"
#include "field/grid/input/mouse_input_manager.h"
#include "ui/recipe_help/hover_combine_recipe_manager.h"
#include "ui/tooltips/tooltip_displayer.h"

namespace game {

REGISTER_TYPE(HoverCombineRecipePanel)
    .Field("contentRoot", &HoverCombineRecipePanel::contentRoot)
    .Field("panelVisualRoot", &HoverCombineRecipePanel::panelVisualRoot)
    .Field("canvasGroup", &HoverCombineRecipePanel::canvasGroup)
    .Field("outsideCloseButton", &HoverCombineRecipePanel::outsideCloseButton)
    .Field("emptyRecipeMessage", &HoverCombineRecipePanel::emptyRecipeMessage)
    .Field("listContent", &HoverCombineRecipePanel::listContent)
    .Field("scrollRect", &HoverCombineRecipePanel::scrollRect)
    .Field("itemTemplate", &HoverCombineRecipePanel::itemTemplate)
    .Field("currentItemRecipeTitleText", &HoverCombineRecipePanel::currentItemRecipeTitleText)
    .Field("combinableRecipeTitleText", &HoverCombineRecipePanel::combinableRecipeTitleText)
    .Field("nonCombinableRecipeTitleText", &HoverCombineRecipePanel::nonCombinableRecipeTitleText)
    .Field("lockedRecipeTitleText", &HoverCombineRecipePanel::lockedRecipeTitleText)
    .Field("hoverTip", &HoverCombineRecipePanel::hoverTip)
    .Field("itemTooltipAnchor", &HoverCombineRecipePanel::itemTooltipAnchor)
    .Field("itemTooltipOffset", &HoverCombineRecipePanel::itemTooltipOffset)
    .Field("itemHeight", &HoverCombineRecipePanel::itemHeight)
    .Field("itemSpacing", &HoverCombineRecipePanel::itemSpacing)
    .Field("listPaddingTop", &HoverCombineRecipePanel::listPaddingTop)
    .Field("listPaddingBottom", &HoverCombineRecipePanel::listPaddingBottom)
    .Field("previewAnchorWorldXThreshold", &HoverCombineRecipePanel::previewAnchorWorldXThreshold)
    .Field("slide", &HoverCombineRecipePanel::slide);
// Without this anchor the tooltip is shown for the panel itself and placed at the panel's inner
// edge.
MAY_STAY_EMPTY(HoverCombineRecipePanel, "itemTooltipAnchor");
REGISTER_TYPE(HoverCombineRecipeItemUI)
    .Field("recipeLayoutGroup", &HoverCombineRecipeItemUI::recipeLayoutGroup)
    .Field("leftSourceImage", &HoverCombineRecipeItemUI::leftSourceImage)
    .Field("rightSourceImage", &HoverCombineRecipeItemUI::rightSourceImage)
    .Field("targetImage", &HoverCombineRecipeItemUI::targetImage)
    .Field("backgroundImage", &HoverCombineRecipeItemUI::backgroundImage)
    .Field("normalBackgroundColor", &HoverCombineRecipeItemUI::normalBackgroundColor)
    .Field("lockedIconColor", &HoverCombineRecipeItemUI::lockedIconColor)
    .Field("normalIconColor", &HoverCombineRecipeItemUI::normalIconColor)
    .Field("uiCellSize", &HoverCombineRecipeItemUI::uiCellSize)
    .Field("itemVerticalPadding", &HoverCombineRecipeItemUI::itemVerticalPadding);
REGISTER_ENUM(HoverCombineRecipeSlotType).All();
REGISTER_TYPE(HoverCombineRecipeTooltipSlot)
    .Field("slotType", &HoverCombineRecipeTooltipSlot::slotType)
    .Field("hoverScale", &HoverCombineRecipeTooltipSlot::hoverScale);

namespace {

// Stretches the element across the list, `y` below its top.
void HangInList(RectTransform& rect, float y, float height) {
    // Anchored to both upper corners with a width of 0 beyond them, so it is as wide as the list.
    // y grows downwards here, hence the minus.
    rect.SetAll({0, 1}, {1, 1}, {0.5f, 1}, {0, -y}, {0, height});
}

// Uses the camera that belongs to the element itself, since the panel and the tooltip need not
// share one.
Vector2 ScreenPointOf(const SceneObject& element, Vector3 worldPoint) {
    return WorldToScreen(CameraOf(element.Transform()), worldPoint);
}

}  // namespace

void HoverCombineRecipePanel::OnCreate() {
    if (outsideCloseButton)
        outsideCloseButton->clicked.listeners.Add(this, &HoverCombineRecipePanel::CloseFromOutside);
    // The side comes first, because HideImmediate puts the panel away on the side that
    // showOnRight_ names.
    ApplyDisplaySide(false);
    HideImmediate();
}

// The order of the tests decides: a locked recipe is listed as locked whatever else holds, and an
// unlocked one that yields the current item goes under that title even if its ingredients aren't
// all available.
HoverCombineRecipePanel::RecipeSection HoverCombineRecipePanel::GetRecipeSection(
    const HoverCombineRecipeViewData& row) {
    if (!row.IsUnlocked) return RecipeSection::Locked;
    if (row.RelationType == HoverCombineRecipeRelationType::Result) return RecipeSection::CurrentItem;
    return row.IsFullyAvailable ? RecipeSection::Combinable : RecipeSection::NonCombinable;
}

void HoverCombineRecipePanel::ApplyDisplaySide(bool showOnRight) {
    showOnRight_ = showOnRight;
    // The same point serves as both anchors and as pivot, so the panel keeps its size and its
    // distance while changing from one screen edge to the other.
    const Vector2 edge{showOnRight ? 1.0f : 0.0f, 0.5f};
    RectTransform& rect = panelVisualRoot->Transform().MakeRect();
    rect.SetAll(edge, edge, edge, rect.AnchoredPosition(), rect.SizeDelta());
}

// Also runs at each Show, so an open tooltip is taken down first; RefreshList brings it back once
// the rows are laid out.
void HoverCombineRecipePanel::SetShowing(bool isShowing) {
    isShowing_ = isShowing;
    if (outsideCloseButton) outsideCloseButton->Object().SetActive(isShowing);
    canvasGroup->SetBlocksPointer(isShowing);
    canvasGroup->SetInteractable(isShowing);
    HideRecipeItemTooltip();
    if (!isShowing) HideTip();
}

void HoverCombineRecipePanel::Show(const RecipeRows& recipes, bool showOnRight, bool forceReplayAnimation) {
    // Both are read before SetShowing and ApplyDisplaySide overwrite what they compare with.
    const bool wasShowing = isShowing_, changesSide = showOnRight != showOnRight_;
    SetShowing(true);
    contentRoot->SetActive(true);
    ApplyDisplaySide(showOnRight);
    // Equal rows aren't laid out again, so a list that only changes sides keeps its scroll
    // position.
    if (!wasShowing || recipes != shownRows_) {
        shownRows_ = recipes;
        RefreshList();
    }
    // Slides in when it opens or when asked to. An open panel that changes sides is put there at
    // once, and otherwise it is left where it is.
    if (!wasShowing || forceReplayAnimation)
        slide.SlideIn(*panelVisualRoot, *canvasGroup, showOnRight_);
    else if (changesSide)
        slide.Put(*panelVisualRoot, *canvasGroup, showOnRight_, true);
}

void HoverCombineRecipePanel::Hide() {
    // A second call while the panel slides out would start the slide over.
    if (!isShowing_) return;
    SetShowing(false);
    // The content stays active until the slide has ended, or there would be nothing to see of it.
    // The pointer already passes through by then, thanks to SetShowing.
    slide.SlideOut(*panelVisualRoot, *canvasGroup, showOnRight_).OnComplete([this] {
        contentRoot->SetActive(false);
    });
}

void HoverCombineRecipePanel::HideImmediate() {
    // The manager also hides it while the scene is taken apart.
    if (!panelVisualRoot || !canvasGroup || !contentRoot) return;
    SetShowing(false);
    slide.Put(*panelVisualRoot, *canvasGroup, showOnRight_, false);
    contentRoot->SetActive(false);
}

void HoverCombineRecipePanel::CloseFromOutside() {
    auto* manager = HoverCombineRecipeManager::TryGetExisting();
    // The manager has to do it, because it holds the pin and the input lock; it calls Hide on this
    // panel in turn. Hiding alone is enough only where there is no manager.
    manager ? manager->CloseFromOutside() : Hide();
}

void HoverCombineRecipePanel::ShowTip() {
    if (!hoverTip) return;
    LocalizationKit::SetLocalization(hoverTip.Get(), "UI_Handbook", "HoverCombineRecipe_SwitchTip");
    hoverTip->Object().SetActive(true);
}

void HoverCombineRecipePanel::HideTip() {
    if (hoverTip) hoverTip->Object().SetActive(false);
}

// Makes rows until the index exists and keeps them for later lists. The caller must activate the
// row, as it may have been switched off by a shorter list.
HoverCombineRecipeItemUI& HoverCombineRecipePanel::PooledRow(std::size_t index) {
    while (itemPool_.size() <= index)
        itemPool_.emplace_back(Instantiate(*itemTemplate, *listContent).Get<HoverCombineRecipeItemUI>())
            ->BindPanel(this);
    return *itemPool_[index];
}

void HoverCombineRecipePanel::RefreshList() {
    if (emptyRecipeMessage) emptyRecipeMessage->SetActive(shownRows_.empty());
    shownRows_.empty() ? HideTip() : ShowTip();
    // Runs on through all four sections, so that each takes its rows from the pool where the one
    // before stopped.
    std::size_t rowsUsed = 0;
    float y = listPaddingTop;
    y = LayoutRecipeSection(RecipeSection::CurrentItem, currentItemRecipeTitleText.Get(), y, rowsUsed);
    y = LayoutRecipeSection(RecipeSection::Combinable, combinableRecipeTitleText.Get(), y, rowsUsed);
    y = LayoutRecipeSection(RecipeSection::NonCombinable, nonCombinableRecipeTitleText.Get(), y, rowsUsed);
    y = LayoutRecipeSection(RecipeSection::Locked, lockedRecipeTitleText.Get(), y, rowsUsed);
    // Rows left over from a longer list would otherwise still show their old recipes.
    for (std::size_t i = rowsUsed; i < itemPool_.size(); ++i) itemPool_[i]->Object().SetActive(false);

    listContent->Transform().MakeRect().SetHeight(y + listPaddingBottom);
    if (scrollRect) {
        // The old list may still be gliding, which would carry the new one away from its starting
        // position.
        scrollRect->StopMovement();
        scrollRect->SetVerticalPosition(1);
    }
    // Comes last because the tooltip takes its height from the slot, which must be in its final
    // place. The same slot may now show another item.
    for (std::size_t i = 0; i < rowsUsed; ++i) itemPool_[i]->RestoreTooltipIfNeeded();
}

// Places one section from y downwards and returns where it ends. With a top padding of 20, spacing
// 10, a title of 30 and rows of 60, the title hangs at 20, the rows at 60 and 130, and 190 is
// returned; the next section begins at 200. A section without rows hides its title and returns y
// unchanged.
float HoverCombineRecipePanel::LayoutRecipeSection(RecipeSection section, Label* title, float y,
                                                   std::size_t& rowsUsed) {
    const bool hasRows = CountRecipes(shownRows_, section) > 0;
    if (title) title->Object().SetActive(hasRows);
    if (!hasRows) return y;
    if (y > listPaddingTop) y += itemSpacing;
    if (title) {
        // A title that has no size yet is measured by its text.
        const float height = title->Rect().Size().y > 0 ? title->Rect().Size().y : title->PreferredSize().y;
        HangInList(title->Rect(), y, height);
        y += height;
    }
    for (const auto& recipe : shownRows_) {
        if (GetRecipeSection(recipe) != section) continue;
        HoverCombineRecipeItemUI& row = PooledRow(rowsUsed++);
        row.Object().SetActive(true);
        // The row has to be filled before its height is asked for, since that follows from its
        // pictures. itemHeight stands in when it has none.
        row.Refresh(recipe);
        const float height = row.PreferredHeight() > 0 ? row.PreferredHeight() : itemHeight;
        HangInList(row.Transform().MakeRect(), y + itemSpacing, height);
        y += itemSpacing + height;
    }
    return y;
}

// At the height of the slot, on the panel's edge that faces the middle of the screen.
Vector2 HoverCombineRecipePanel::TooltipScreenPoint(const SceneObject* slot) const {
    const auto corners = panelVisualRoot->Transform().MakeRect().WorldCorners();
    // On the right side of the screen the inner edge is the left one, between corners 0 and 1; on
    // the left side it is the one between corners 2 and 3.
    const Vector3 edge = showOnRight_ ? (corners[0] + corners[1]) / 2 : (corners[2] + corners[3]) / 2;
    Vector2 point = itemTooltipAnchor
                        ? ScreenPointOf(*itemTooltipAnchor, itemTooltipAnchor->Transform().Position())
                        : ScreenPointOf(*panelVisualRoot, edge);
    // Only the height follows the slot, so tooltips for all three pictures of a row stand at the
    // same distance from the panel.
    if (slot) point.y = ScreenPointOf(*slot, slot->Transform().Position()).y;
    return point;
}

void HoverCombineRecipePanel::ShowRecipeItemTooltip(const std::string& itemId, const SceneObject* slot) {
    TooltipDisplayer* tooltip =
        recipe_help::ShowItemTooltip(itemId, itemTooltipAnchor ? *itemTooltipAnchor : *panelVisualRoot);
    // Noted before the placing, which may break off below, so that HideRecipeItemTooltip closes
    // the tooltip in that case too.
    isRecipeItemTooltipShowing_ = tooltip != nullptr;
    if (!tooltip || !tooltip->UIPanel) return;
    engine::Transform& space = tooltip->UIPanel->Parent()->Transform();
    Vector2 position;
    // The point is on the screen, while the tooltip is placed in the space of its parent, which
    // may be drawn by another camera.
    if (!ScreenToLocal(space.MakeRect(), TooltipScreenPoint(slot), CameraOf(space), position)) return;
    // Mirrored so that the offset leads away from the panel: an x of 12 becomes -12 when the panel
    // is on the right.
    position += Vector2{showOnRight_ ? -itemTooltipOffset.x : itemTooltipOffset.x, itemTooltipOffset.y};
    tooltip->ApplyAnchoredLayoutAndFit({position, {showOnRight_ ? 1.0f : 0.0f, 0.5f}}, true);
}

void HoverCombineRecipePanel::HideRecipeItemTooltip() {
    // Closes only what this panel has opened, and only once, so a tooltip that belongs to somebody
    // else stays.
    if (std::exchange(isRecipeItemTooltipShowing_, false)) recipe_help::HideItemTooltip();
}

const std::string& HoverCombineRecipeItemUI::GetItemId(HoverCombineRecipeSlotType slot) const {
    if (slot == HoverCombineRecipeSlotType::Target) return row_.TargetId;
    return slot == HoverCombineRecipeSlotType::LeftSource ? row_.LeftSourceId : row_.RightSourceId;
}

void HoverCombineRecipeItemUI::Refresh(const HoverCombineRecipeViewData& row) {
    // A copy, because hovering and clicking ask for the ids long after this call.
    row_ = row;
    float tallest = 0;
    const auto fill = [&](Image& image, const std::string& itemId) {
        recipe_help::ShowItemPicture(image, itemId, uiCellSize);
        // The colour goes by availability and not by the lock: an unlocked recipe that lacks an
        // ingredient gets lockedIconColor as well.
        image.SetColor(row.IsFullyAvailable ? normalIconColor : lockedIconColor);
        tallest = std::max(tallest, image.Rect().Size().y);
    };
    fill(*leftSourceImage, row.LeftSourceId);
    fill(*rightSourceImage, row.RightSourceId);
    fill(*targetImage, row.TargetId);
    // Needs the sizes that the pictures have just been given.
    ApplySourceSpacing(row.SourceSpacing);
    if (backgroundImage) backgroundImage->SetColor(normalBackgroundColor);
    // With a padding of 12 and pictures 40, 64 and 50 high, the row wants 76.
    preferredHeight_ = itemVerticalPadding + tallest;
}

// Wide ingredients borrow room from the result's column, as far as the result leaves any.
void HoverCombineRecipeItemUI::ApplySourceSpacing(float spacing) {
    if (!recipeLayoutGroup) return;
    recipeLayoutGroup->SetSpacing(spacing);
    auto* sources = recipeLayoutGroup->TryGet<LayoutElement>();
    auto* target = targetImage->Object().Parent()->TryGet<LayoutElement>();
    if (!sources || !target) return;
    // Read once, before the first change. Rows are used again, and widths taken from an altered
    // layout would add up from one recipe to the next.
    if (!defaultWidths_) defaultWidths_ = Vector2{sources->PreferredWidth(), target->PreferredWidth()};
    const float wanted =
        leftSourceImage->Rect().Size().x + rightSourceImage->Rect().Size().x - defaultWidths_->x;
    // With columns of 100 and 80 and ingredients 70 and 60 wide, 30 more is wanted, but a result
    // 60 wide leaves 20, so the columns become 120 and 60. The sum stays 180, and narrow
    // ingredients give nothing back.
    const float extra = std::max(0.0f, std::min(wanted, defaultWidths_->y - targetImage->Rect().Size().x));
    sources->SetPreferredWidth(defaultWidths_->x + extra);
    target->SetPreferredWidth(defaultWidths_->y - extra);
}

// The slot is kept and not just shown, so that the tooltip can be renewed when the row gets
// another recipe under a resting pointer.
void HoverCombineRecipeItemUI::ShowTooltip(HoverCombineRecipeSlotType slot, SceneObject& slotObject) {
    activeSlot_ = slot;
    activeSlotObject_ = slotObject;
    RestoreTooltipIfNeeded();
}

void HoverCombineRecipeItemUI::RestoreTooltipIfNeeded() {
    // RefreshList calls this for each row in use; only one with an active slot answers.
    if (recipePanel_ && activeSlot_)
        recipePanel_->ShowRecipeItemTooltip(GetItemId(*activeSlot_), activeSlotObject_.Get());
}

void HoverCombineRecipeItemUI::HideTooltip(HoverCombineRecipeSlotType slot) {
    // If the pointer has entered the next slot before the last one reports its exit, that late
    // report must not close the new tooltip.
    if (activeSlot_ != slot) return;
    activeSlot_.reset();
    if (recipePanel_) recipePanel_->HideRecipeItemTooltip();
}

void HoverCombineRecipeItemUI::NavigateToSlotRecipe(HoverCombineRecipeSlotType slot) {
    auto* manager = HoverCombineRecipeManager::TryGetExisting();
    // The tooltip goes only if the manager accepts the item. activeSlot_ stays set, so the
    // refreshed list shows the tooltip for the new item in that slot.
    if (manager && manager->TryNavigatePinnedRecipe(GetItemId(slot)) && recipePanel_)
        recipePanel_->HideRecipeItemTooltip();
}

void HoverCombineRecipeTooltipSlot::OnCreate() {
    owner_ = Object().TryGetAbove<HoverCombineRecipeItemUI>();
    // Growing starts from this scale each time, so repeated entries don't add up, and leaving
    // restores it exactly.
    originalScale_ = Transform().LocalScale();
}

void HoverCombineRecipeTooltipSlot::SetTooltipShown(bool isShown) {
    // Only a change is passed on, as OnUpdate calls this in each frame. A slot with no row above
    // it has nobody to tell.
    if (std::exchange(isTooltipShown_, isShown) == isShown || !owner_) return;
    isShown ? owner_->ShowTooltip(slotType, Object()) : owner_->HideTooltip(slotType);
}

void HoverCombineRecipeTooltipSlot::OnUpdate() {
    const auto* mouse = MouseInputManager::TryGetExisting();
    // Asked in each frame, so the tooltip goes when tooltips are switched off under a resting
    // pointer and comes back without a new entry.
    SetTooltipShown(isHovering_ && (!mouse || mouse->TooltipInputEnabled()));
}

void HoverCombineRecipeTooltipSlot::OnPointerEnter(PointerEvent*) {
    unit_moves::PlaySound(AudioKey::_SFX_Interact_MouseHover);
    isHovering_ = true;
    Transform().SetLocalScale(originalScale_ * hoverScale);
}

void HoverCombineRecipeTooltipSlot::OnPointerExit(PointerEvent*) {
    isHovering_ = false;
    Transform().SetLocalScale(originalScale_);
    SetTooltipShown(false);
}

void HoverCombineRecipeTooltipSlot::OnPointerClick(PointerEvent* event) {
    // A call without an event counts as a left click; other buttons do nothing.
    if (owner_ && (!event || event->button == PointerButton::Left)) owner_->NavigateToSlotRecipe(slotType);
}

}  // namespace game
