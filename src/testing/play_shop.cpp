#include "testing/play_shop.h"

#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "run/loop/level_manager.h"

namespace game {

void WaitForShop(GameDriver& game) {
    const UnwatchedTime wait(game);
    constexpr double kCameraAndCoinsSeconds = 3;
    if (!game.RunUntil([] { return LevelManager::CurrentState() == LevelState::Shop; }, 30))
        ThrowInvalidOperation("The shop has not opened.");
    game.Run(kCameraAndCoinsSeconds);
}

void StockShop(GameDriver& game, std::vector<std::string> ids) {
    ShopController& shop = *ShopController::Instance();
    shop.ShopPoolCommands().push_back({std::move(ids)});
    shop.RefreshAllShopItems();
    game.Step(2);
}

ShopSlot& ShopSlotAt(std::size_t index) {
    return *ShopController::Instance()->Slots().at(index);
}

Vector2 FreeSpot(int width) {
    const GridMapManager& map = *GridMapManager::Instance();
    for (const auto& tile : map.gridTiles) {
        const Vector2Int first = map.WorldPosToGridPos(tile->Transform().Position().XY());
        int free = 0;
        for (const GridTile* next = tile.Get(); next && !next->gridUnit && free < width;)
            next = map.GetTileByGridPos(first + Vector2Int{++free, 0});
        if (free == width)
            return map.GridPosToWorldPos(first) + Vector2{static_cast<float>(width - 1) / 2, 0};
    }
    ThrowInvalidOperation("The board has no such free spot.");
}

GridUnit* UnitAtSpot(Vector2 spot) {
    return GridMapManager::Instance()->GetTileByWorldPos(spot)->gridUnit.Get();
}

GridUnit* BuyOnto(GameDriver& game, const std::string& id, Vector2 spot) {
    const UnwatchedTime wait(game);
    StockShop(game, {id});
    game.Drag(*ShopSlotAt(0).ShopItem(), Aim::InWorld(spot));
    game.Run(0.5);
    return UnitAtSpot(spot);
}

StorageBoxItem& DropIntoTray(GameDriver& game, const std::string& id) {
    const UnwatchedTime wait(game);
    const Ref<StorageBoxItem> item = StorageBoxController::Instance()->StoreNew(id);
    game.Run(1.5);
    return *item;
}

}  // namespace game
