/*
 * Fills a sale card from a tower or gene record and draws the cells that its shape covers.
 * Initialize copies the record's data, derives one cell size from the shape, and uses that size
 * for both the picture and the tiles. SetUnlockedState comes afterwards, since the name and price
 * it writes to the card are those that Initialize stored.
 */
#include "meta/unlocks/unlocker_item.h"

#include "catalog/records/gene_data.h"
#include "catalog/records/tower_data.h"
#include "core/helpers/game_utils.h"
#include "core/language/localization_kit.h"
#include "engine/base/format.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "ui/recipe_help/recipe_help_parts.h"

namespace game {

REGISTER_TYPE(UnlockerItem)
    .Field("cellSize", &UnlockerItem::cellSize)
    .Field("maximumSize", &UnlockerItem::maximumSize)
    .Field("gridTilePrefab", &UnlockerItem::gridTilePrefab)
    .Field("itemBackground", &UnlockerItem::itemBackground);
REGISTER_TYPE(ItemUnlocker_OnlyLockedSwitch).Base<OnlyLockedSwitch>();

void UnlockerItem::Initialize(const EntityDataSO& record) {
    ID = record.ID;
    Name = record.Name;
    const auto take = [this](const auto& item) {
        UnlockCost = item.UnlockCost;
        Tags = item.Tags;
        const auto [columns, rows] = GameUtils::GetShapeSize(item.Shape);
        // The tightest of three limits wins. With the default fields, a shape 2 wide and 3 high
        // gives min(63, 252/2, 126/3) = 42, while one of 4 by 2 just fits at 63.
        const float size = std::min({cellSize, maximumSize.x / static_cast<float>(columns),
                                     maximumSize.y / static_cast<float>(rows)});
        recipe_help::ShowItemPicture(*Card().Icon, ID, size);
        LayOutFootprint(columns, rows, size);
    };
    if (const auto* tower = dynamic_cast<const TowerDataSO*>(&record)) take(*tower);
    if (const auto* gene = dynamic_cast<const GeneDataSO*>(&record)) take(*gene);
}

// Adds tiles and removes none, so a second Initialize on the same object would stack another set
// on the first.
void UnlockerItem::LayOutFootprint(std::int32_t columns, std::int32_t rows, float size) const {
    if (!gridTilePrefab || !itemBackground) return;
    // Half of the last index centres the grid on its parent. For 2 columns the middle is 0.5, so
    // at size 63 the tiles sit at x = -31.5 and 31.5.
    const Vector2 middle = Vector2Int{columns - 1, rows - 1}.ToFloat() / 2;
    for (std::int32_t index = 0; index < columns * rows; ++index) {
        RectTransform& cell = Instantiate(*gridTilePrefab, *itemBackground).Transform().MakeRect();
        cell.SetSizeDelta({size, size});
        cell.SetAnchoredPosition((Vector2Int{index % columns, index / columns}.ToFloat() - middle) * size);
    }
}

std::string UnlockerItem::DisplayName() const {
    return LocalizationKit::GetLocalizedTextOrFallback(ID.starts_with("T_") ? "Tower" : "Prop", ID + "_Name",
                                                       Name);
}

void UnlockerItem::SetUnlockedState(bool isUnlocked) {
    // The flag is kept as well as shown, because the list reads it through IsUnlocked for its
    // filter and its button.
    isUnlocked_ = isUnlocked;
    Card().NameText->SetText(DisplayName());
    Card().ShowState(!isUnlocked, isUnlocked ? "" : ToText(UnlockCost));
}

}  // namespace game
