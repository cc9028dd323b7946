#include "testing/machine_player.h"

#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_controls.h"
#include "economy/shop_grid_unit.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/obstacles/unlock_chunk_unit.h"
#include "run/loop/level_manager.h"
#include "skills/loot/skill_chest.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"

namespace game {
namespace {

constexpr int kMostPurchases = 12, kMostRerolls = 2, kFirstDragonSkillRound = 7;
constexpr int kLongestFightSeconds = 300, kLongestPauseSeconds = 120;

bool IsIn(LevelState state) {
    return LevelManager::CurrentState() == state;
}

}  // namespace

bool MachinePlayer::PlayRound() {
    Shop();
    Fight();
    PlayToShopOrEnd();
    return IsIn(LevelState::Shop);
}

void MachinePlayer::Shop() {
    WaitForShop(game_);
    for (int rerolls = 0, purchases = 0; purchases < kMostPurchases; ++purchases) {
        if (TryBuy(true) || TryBuy(false)) continue;
        if (++rerolls > kMostRerolls || !CoinManager::Instance()->CheckCoin(4)) break;
        game_.Click(*ShopController::Instance()->RefreshBtn());
        game_.Run(0.3);
    }
    if (const std::string faults = DescribeBoardFaults(); !faults.empty()) ThrowInvalidOperation(faults);
}

bool MachinePlayer::TryBuy(bool gunsOnly) {
    for (const Ref<ShopSlot>& slot : ShopController::Instance()->Slots()) {
        const ShopItem* offer = slot->ShopItem();
        if (!offer || (gunsOnly && !offer->ID().starts_with('T')) ||
            !CoinManager::Instance()->CheckCoin(offer->Cost()))
            continue;
        const std::optional<Vector2> room = FindRoomFor(*slot->GridUnit());
        if (!room) continue;
        const Ref<GridUnit> dragged = slot->GridUnit();
        game_.Drag(*offer, Aim::InWorld(*room));
        game_.Run(0.4);
        // A coating, for one, has no use for an empty tile.
        if (slot->GridUnit() != dragged.Get() || !dragged) return true;
    }
    return false;
}

std::optional<Vector2> MachinePlayer::FindRoomFor(const GridUnit& unit) {
    const GridCellsGroup& shape = *unit.CellsGroup();
    const std::vector<Vector2Int> cells = shape.GetAllValidGridPos();
    Vector2Int far;
    for (const Vector2Int cell : cells) far = {std::max(far.x, cell.x), std::max(far.y, cell.y)};
    const Vector2 dragon = DragonUnit().Transform().Position().XY();

    std::optional<Vector2> best;
    for (int index = 0; index < Board().mapSize.x * Board().mapSize.y; ++index) {
        const Vector2Int corner = Board().IndexToGridPos(index);
        const auto isFree = [&](Vector2Int cell) {
            const GridTile* tile = Board().GetTileByGridPos(corner + cell);
            return tile && !tile->gridUnit;
        };
        if (!std::ranges::all_of(cells, isFree)) continue;
        const Vector2 middle =
            (Board().GridPosToWorldPos(corner) + Board().GridPosToWorldPos(corner + far)) * 0.5f;
        if (!best || (middle - dragon).Length() < (*best - dragon).Length()) best = middle;
    }
    return best;
}

void MachinePlayer::Fight() {
    StartFight(game_);
    for (int second = 0; IsIn(LevelState::Combat); ++second) {
        if (second > kLongestFightSeconds) ThrowInvalidOperation("The fight doesn't end.");
        const char way = "wasd"[random_.Range(0, 4)];
        game_.HoldKey(way);
        game_.Run(0.2);
        game_.ReleaseKey(way);
        if (second % 5 == 4) game_.PressKey(key::kSpace);
        // The dragon's stones would take the room that the first guns need.
        if (second == 10 && LevelManager::Instance()->Round() >= kFirstDragonSkillRound) game_.PressKey('q');
        game_.Run(0.8);
    }
}

void MachinePlayer::PlayToShopOrEnd() {
    for (int second = 0; !IsIn(LevelState::Shop) && !IsIn(LevelState::Settlement); ++second) {
        if (second > kLongestPauseSeconds)
            ThrowInvalidOperation("The state " + EnumName(*LevelManager::CurrentState()) + " can't be left.");
        game_.Run(1);
        if (const SkillChest* chest =
                IsIn(LevelState::Loot) ? game_.World().FindFirst<SkillChest>() : nullptr) {
            OpenChest(game_, chest->isTokenChest);
            TakeCard(game_, random_.Range(0, static_cast<int>(OfferedCards(game_).size())));
        } else if (IsIn(LevelState::OpenChunk)) {
            std::vector<UnlockChunkUnit*> offered = game_.World().FindAll<UnlockChunkUnit>();
            std::erase_if(offered, [](const UnlockChunkUnit* chunk) { return !chunk->IsInteractable(); });
            if (!offered.empty()) game_.Click(*random_.Pick(offered));
        } else if (const SceneObject* confirm = game_.TryFind("EnemyCard/Card/Main/Container/Body/Confirm")) {
            game_.Click(*confirm);
        }
    }
}

}  // namespace game
