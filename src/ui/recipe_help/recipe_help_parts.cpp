#include "ui/recipe_help/recipe_help_parts.h"

#include "catalog/black_board/game_black_board.h"
#include "core/variants/content_variant.h"
#include "economy/combinable_unit.h"
#include "economy/item_record.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/pointer_events.h"
#include "field/grid/input/overlay_input_blocker.h"
#include "ui/tooltips/tooltip_manager.h"

namespace game {

REGISTER_TYPE(SideSlide)
    .Field("hiddenPosX", &SideSlide::hiddenPosX)
    .Field("shownPosX", &SideSlide::shownPosX)
    .Field("slideInDuration", &SideSlide::slideInDuration)
    .Field("slideOutDuration", &SideSlide::slideOutDuration)
    .Field("slideInEase", &SideSlide::slideInEase)
    .Field("slideOutEase", &SideSlide::slideOutEase);

void SideSlide::Put(SceneObject& panel, CanvasGroup& group, bool isOnRight, bool isShown) const {
    KillTweens(panel.Transform());
    KillTweens(group);
    RectTransform& rect = panel.Transform().MakeRect();
    rect.SetAnchoredPosition(
        {isShown ? GetShownPosX(isOnRight) : GetHiddenPosX(isOnRight), rect.AnchoredPosition().y});
    group.SetAlpha(isShown ? 1 : 0);
}

void SideSlide::SlideIn(SceneObject& panel, CanvasGroup& group, bool isOnRight) const {
    Put(panel, group, isOnRight, false);
    AnchoredMoveXTo(panel.Transform(), GetShownPosX(isOnRight), slideInDuration)
        .SetEase(slideInEase)
        .SetUnscaled();
    FadeTo(group, 1, slideInDuration / 2).SetUnscaled();
}

Tween SideSlide::SlideOut(SceneObject& panel, CanvasGroup& group, bool isOnRight) const {
    KillTweens(panel.Transform());
    KillTweens(group);
    FadeTo(group, 0, slideOutDuration).SetUnscaled();
    return AnchoredMoveXTo(panel.Transform(), GetHiddenPosX(isOnRight), slideOutDuration)
        .SetEase(slideOutEase)
        .SetUnscaled();
}

namespace recipe_help {

void ShowItemPicture(Image& image, const std::string& itemId, float cellSize) {
    const auto record = ItemRecord::TryFind(itemId);
    const Ref<Sprite> sprite = record ? ContentVariantRuntime::ResolveSprite(record->sprite) : nullptr;
    image.SetSprite(sprite);
    image.SetEnabled(static_cast<bool>(sprite));
    image.Rect().SetSizeDelta(sprite ? sprite->Size() * cellSize : Vector2{});
}

TooltipDisplayer* ShowItemTooltip(const std::string& itemId, SceneObject& anchor) {
    auto* tooltips = TooltipManager::TryGetExisting();
    if (!tooltips) return nullptr;
    const GameBlackBoard& board = *GameBlackBoard::Instance();
    if (const auto tower = board.GetTowerData(itemId)) {
        tooltips->ShowByTowerDataSO(tower.Get(), &anchor);
        return tooltips->towerTooltipDisplayer.Get();
    }
    if (const auto gene = board.GetGeneData(itemId)) {
        tooltips->ShowByGeneDataSO(gene.Get(), &anchor);
        return tooltips->geneTooltipDisplayer.Get();
    }
    return nullptr;
}

void HideItemTooltip() {
    if (auto* tooltips = TooltipManager::TryGetExisting()) tooltips->ForceHide();
}

std::vector<CombinableUnit*> OfferProbe::OffersAt(World& world, Vector2 screenPoint, bool ignoresBlockers) {
    world.Module<PointerEvents>().CollectHits(screenPoint, hits_);
    std::vector<CombinableUnit*> offers;
    for (const PointerHit& hit : hits_) {
        if (!hit.object) continue;
        if (!ignoresBlockers && hit.object->TryGetAbove<OverlayInputBlocker>()) break;
        const auto* slot = hit.object->TryGetAbove<ShopSlot>();
        const ShopItem* item =
            slot && slot->ShopItem() ? slot->ShopItem() : hit.object->TryGetAbove<ShopItem>();
        if (auto* unit = item ? item->TryGet<CombinableUnit>() : nullptr) offers.push_back(unit);
    }
    return offers;
}

}  // namespace recipe_help

}  // namespace game
