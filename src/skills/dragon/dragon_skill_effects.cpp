// What each kind of the dragon's skills does.

#include "catalog/black_board/game_black_board.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/language/localization_kit.h"
#include "economy/coin_manager.h"
#include "economy/shop_item_pool.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "engine/base/random.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/obstacles/obstacle_spawner.h"
#include "skills/dragon/dragon_skill_runtime.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/loot/skill_selection_system.h"
#include "skills/new_meta_skill_helpers.h"
#include "skills/skill_ui_manager.h"

#include <algorithm>

namespace game {
namespace {

using Cells = std::vector<Vector2Int>;

// TakeRegion turns through all four of these and knows no diagonals, so tiles that touch only at a
// corner belong to different regions.
constexpr Vector2Int CardinalDirections[] = {{0, 1}, {1, 0}, {0, -1}, {-1, 0}};

// Empty slots are passed over. The forge asks twice: first to refuse a player without tokens, then
// again after its wait, because the tokens may have changed by then.
SkillDataList OwnedTokens(const SkillInventorySystem& inventory) {
    SkillDataList tokens;
    for (const Ref<SkillItemUI>& slot : inventory.PlayerSkill())
        if (slot && SkillDataManager::IsToken(slot->SkillData())) tokens.emplace_back(slot->SkillData());
    return tokens;
}

// Null while the skill UI does not exist, and callers must allow for it.
SkillSelectionSystem* TryGetPanel() {
    const SkillUIManager* ui = SkillUIManager::TryGetExisting();
    return ui ? ui->SkillSelectionSystem() : nullptr;
}

// What the button under the cards does with the chosen one.
void NameChoice(const SkillSelectionSystem& panel, std::string_view table, std::string_view key) {
    LocalizationKit::SetLocalization(panel.confirmButton->Object().TryGetBelow<Label>(true),
                                     std::string(table), std::string(key));
}

// A missing tile counts as not empty, so callers can pass on what the map returns for a cell
// without testing it first.
bool IsEmpty(const GridTile* tile) {
    return tile && !tile->gridUnit;
}

// Takes the cells that hang together with `start` out of `free`, nearest first. With `isRagged` each cell
// looks round from a direction of its own, so that the first few do not always form the same shape.
Cells TakeRegion(Cells& free, Vector2Int start, bool isRagged) {
    // `start` comes by value because it may be an element of `free`, whose elements move in the
    // erase that follows.
    Cells region{start};
    std::erase(free, start);
    // `region` is the result and the queue in one: cells are read from the front while their
    // neighbours are added behind, which gives the order by steps from `start`. It has to go by
    // index, as push_back may move the elements and break iterators.
    for (std::size_t next = 0; next < region.size(); ++next) {
        const std::size_t first = isRagged ? Random::Shared().Below(std::size(CardinalDirections)) : 0;
        for (std::size_t turn = 0; turn < std::size(CardinalDirections); ++turn) {
            // The turn wraps round: with `first` at 3 the directions are tried as 3, 0, 1, 2.
            const Vector2Int neighbour =
                region[next] + CardinalDirections[(first + turn) % std::size(CardinalDirections)];
            // The erase tells whether the cell was still free and takes it out at once, so a cell
            // reached from two sides enters the region once.
            if (std::erase(free, neighbour) > 0) region.push_back(neighbour);
        }
    }
    return region;
}

// Empty when no tile is free. Each pass takes at least its start cell out of `free`, so the loop
// ends. Of regions with 4, 7 and 7 cells the first with 7 is returned, since a later one must be
// larger to replace it.
Cells LargestFreeRegion(const GridTilesMap& tiles) {
    Cells free, largest;
    for (int x = 0; x < tiles.Width(); ++x)
        for (int y = 0; y < tiles.Height(); ++y)
            if (IsEmpty(tiles.At(x, y))) free.push_back({x, y});
    while (!free.empty())
        if (Cells region = TakeRegion(free, free.front(), false); region.size() > largest.size())
            largest = std::move(region);
    return largest;
}

// A weapon is an entry of the tower data that is no wall and has an attack speed. An id that is
// not in the tower data gives false.
bool IsPreferredWeapon(std::string_view itemId) {
    const Ref<TowerDataSO>* tower = GameBlackBoard::TowersSO.Find(itemId);
    return tower && (*tower)->IsWall <= 0 && (*tower)->AttackSpeed > 0;
}

// False when the box has not taken it.
bool TryPutBackInStorage(const DragonDestroyedItemRecord& record) {
    StorageBoxController* storage = StorageBoxController::TryGetExisting();
    const auto binding = StorageBoxController::CreatePersistenceBinding(record.ItemId);
    if (!storage || !binding || !record.Snapshot) return false;
    // The snapshot was captured as the item fell, so health and armour are set after it to have
    // the last word: full health, at least 1 even if a saved record holds 0, and no armour.
    binding->RestorePersistentSnapshot(*record.Snapshot);
    binding->SetResourceInput(EUnitProperty::Hp, std::max(record.MaximumHealth, 1));
    binding->SetResourceInput(EUnitProperty::Armor, 0);
    StorageBoxItem* item = storage->Store(record.ItemId, binding.get(), record.RotationTimes, true);
    if (!item) {
        GameLog::LogError("DragonSkillRuntime: Failed to create or register restored item " + record.ItemId +
                          " in storage.");
        return false;
    }
    item->SetReward(record.Reward);
    storage->SetStorageBoxOnSpawnPoint(item->GridUnit());
    return true;
}

}  // namespace

// The skill is tested before CanActivate, which reads it without a test of its own. The notice is
// dropped, so asking shows the player nothing. The search comes last because it walks the whole
// grid.
bool DragonSkillRuntime::CanHelp() const {
    std::string_view notice;
    const GridMapManager* map = GridMapManager::TryGetExisting();
    return currentSkill && currentSkill->kind == DragonSkillKind::Stonewall && CanActivate(notice) && map &&
           map->gridTilesMap && !LargestFreeRegion(map->gridTilesMap).empty();
}

// OnDragonSkillRequested counts a use only on true, so an effect has to return false when it has
// neither happened nor been queued.
bool DragonSkillRuntime::TryCarryOut(const DragonSkillDataSO& skill) {
    switch (skill.kind) {
        case DragonSkillKind::GambleWheel: return ArmGambleWheel();
        case DragonSkillKind::Dragonforge: return ArmDragonforge();
        case DragonSkillKind::GreatHaul: return ArmGreatHaul();
        case DragonSkillKind::HandOfCreation: return TryCopyRandomOwnedItem();
        case DragonSkillKind::Stonewall: return TryCreateStonewall(skill);
        case DragonSkillKind::Chronoreverse: return TryChronoreverse(skill);
    }
    return false;
}

// ---- the gamble

bool DragonSkillRuntime::ArmGambleWheel() {
    // The exchange tests and sets the flag in one step. A second use before the gamble is taken is
    // refused and leaves the first one queued.
    if (std::exchange(gamblePending, true)) return Refuse("DS_Notice_EffectPending");
    return Announce("DS_Notice_GambleQueued");
}

// Takes the queued gamble with it, so one use changes one shop. With nothing queued, or no
// runtime, the result is 1 and the coins stay as they are.
std::int32_t DragonSkillRuntime::ConsumeNextShopCoinMultiplier() {
    DragonSkillRuntime* runtime = Current();
    if (!runtime || !std::exchange(runtime->gamblePending, false)) return 1;
    // Looked up by id and not through currentSkill, which may be another skill by now if the skin
    // was changed after the gamble was queued.
    const DragonSkillDataSO* wheel = DragonSkillDataCatalog::FindById("DS_GambleWheel");
    const std::int32_t multiplier = wheel ? wheel->ResolveGambleMultiplier(Random::Shared().Unit()) : 1;
    constexpr std::string_view kWins[] = {"DS_Notice_GambleDraw", "DS_Notice_GambleWin",
                                          "DS_Notice_GambleJackpot"};
    // Multipliers 1, 2 and 3 take entries 0, 1 and 2 of kWins. 0 has to be kept away from the
    // table, as it would ask for entry -1.
    if (multiplier > 0)
        Announce(kWins[multiplier - 1]);
    else
        Refuse("DS_Notice_GambleLoss");
    runtime->RefreshFrontendState();
    return multiplier;
}

// ---- the forge

bool DragonSkillRuntime::ArmDragonforge() {
    // Unlike the gamble, the flag is only tested here and set further down, so that the refusals
    // in between leave nothing pending.
    if (dragonforgePending) return Refuse("DS_Notice_EffectPending");
    if (OwnedTokens(*inventory_).empty()) return Refuse("DS_Notice_NoTokens");
    // Its items would stay: there the shop sells what was picked, whatever the tokens.
    if (const ShopItemPool* pool = ShopItemPool::TryFind(); pool && pool->ShouldIgnoreTokenRule())
        return Refuse("DS_Notice_ShopWithoutTokens");
    // Set before the routine starts, because the routine gives up when it finds the flag cleared.
    dragonforgePending = true;
    BeginDragonforgeTokenSelection();
    return Announce("DS_Notice_SelectToken");
}

// Called when the skill is used, when a shop opens and when a run is restored inside a shop. The
// test keeps a second routine from starting while one still waits. An inactive runtime starts
// nothing but keeps the flag, so the next shop can try again.
void DragonSkillRuntime::BeginDragonforgeTokenSelection() {
    if (!dragonforgeSelectionRoutine.IsRunning() && IsActiveAndEnabled())
        dragonforgeSelectionRoutine = StartRoutine(ChooseTokenToGiveUp());
}

Routine DragonSkillRuntime::ChooseTokenToGiveUp() {
    // The use is counted after TryCarryOut has returned. Waiting a frame brings the cards after
    // that, so GiveBackUse finds the use it has to take back.
    co_await NextFrame();
    // What is being dragged would lie over the cards, and hang at the pointer after them.
    co_await Until([] {
        const GridUnitPlaceHolder* hand = GridUnitPlaceHolder::TryGetExisting();
        return !hand || !hand->IsHoldingUnit();
    });
    // A reset of the run during the wait clears the flag, and then no cards may appear.
    if (!dragonforgePending) co_return;
    SkillSelectionRequest request;
    request.options = OwnedTokens(*inventory_);
    SkillSelectionSystem* panel = TryGetPanel();
    // Without cards nothing would ever call FinishDragonforge, so the flag has to be cleared here
    // or the skill would stay refused as pending.
    if (request.options.empty() || !panel) {
        dragonforgePending = false;
        RefreshFrontendState();
        co_return;
    }
    request.isCancelable = request.allowsReroll = false;
    // Q lies beside W, and a token is for the whole run.
    request.canBeLeft = true;
    // The panel holds this callback while the player chooses, and the runtime may be gone by then,
    // hence the test of the Ref.
    request.onSelected = [self = Ref(this)](SkillDataSO* token) {
        if (self) self->FinishDragonforge(token);
    };
    // FinishDragonforge ends this state again, so the two calls have to stay paired.
    SkillUIManager::Instance()->SetChestOpeningState(true);
    panel->ShowSkillSelection(std::move(request));
    // The cards praise what a token brings, and this one goes.
    LocalizationKit::SetLocalization(panel->selectionTitle.Get(),
                                     std::string(DragonSkillDataSO::LocalizationTable),
                                     "DS_Notice_SelectToken");
    NameChoice(*panel, DragonSkillDataSO::LocalizationTable, "DS_MeltDown");
}

// A null token means that the player left without choosing: the tokens stay and the use is given
// back.
void DragonSkillRuntime::FinishDragonforge(SkillDataSO* token) {
    SkillUIManager& ui = *Ref(SkillUIManager::Instance());
    // Chests use the same panel, so the button gets its usual text back before anything else shows
    // it.
    if (const SkillSelectionSystem* panel = TryGetPanel()) NameChoice(*panel, "UI_Gameplay", "LootTake");
    dragonforgePending = false;
    ui.SetChestOpeningState(false);
    if (token)
        ui.RemoveSkill(token);
    else
        GiveBackUse("DS_Dragonforge");
    RefreshFrontendState();
}

// ---- the great haul

bool DragonSkillRuntime::ArmGreatHaul() {
    // Only one haul can wait for a chest; another use before that is refused and not counted.
    if (std::exchange(greatHaulPending, true)) return Refuse("DS_Notice_EffectPending");
    const SkillSelectionSystem* panel = TryGetPanel();
    // The sum serves the notice alone. A missing panel adds 0 and does not stop the skill.
    return Announce("DS_Notice_ChestChoices",
                    {SkillSelectionSystem::kGreatHaulChoices + (panel ? panel->ExtraOptionCount() : 0)});
}

// True for one chest per use: the exchange clears the flag, so the following chest gets false.
bool DragonSkillRuntime::TryConsumeGreatHaulForChest() {
    DragonSkillRuntime* runtime = Current();
    if (!runtime || !std::exchange(runtime->greatHaulPending, false)) return false;
    runtime->RefreshFrontendState();
    return true;
}

// ---- the hand of creation

bool DragonSkillRuntime::TryCopyRandomOwnedItem() {
    StorageBoxController* storage = StorageBoxController::TryGetExisting();
    if (!storage) {
        GameLog::LogError("DragonSkillRuntime: Cannot copy an item because StorageBoxController is missing.");
        return false;
    }
    // Items on the field and in the box have the same chance. A field item may bring a null unit
    // along, which the loop below skips.
    std::vector<Ref<GridUnit>> candidates;
    for (const Ref<FieldItem>& item : NewMetaSkillHelpers::FieldItems()) candidates.push_back(item->gridUnit);
    for (const StorageBoxItem* item : storage->Items())
        if (item->UnitState() && item->UnitState()->Context() == UnitContext::Stored)
            candidates.emplace_back(item->GridUnit());
    // The first candidate in shuffled order that the box accepts is copied. One that it turns down
    // only passes the turn to the next, so the use fails when none is accepted.
    Random::Shared().Shuffle(candidates);
    try {
        for (const Ref<GridUnit>& candidate : candidates)
            if (candidate && storage->StoreCopyOfOwnedItem(candidate.Get()))
                return Announce("DS_Notice_CopySuccess");
    } catch (...) {
        // An exception ends the search, and the false result keeps the use from being counted.
        GameLog::LogException(std::current_exception());
        return Refuse("DS_Notice_CopyFailed");
    }
    return Refuse("DS_Notice_NoCopyTargetOrSpace");
}

// ---- the wall of stones

bool DragonSkillRuntime::TryCreateStonewall(const DragonSkillDataSO& skill) {
    const GridMapManager* map = GridMapManager::TryGetExisting();
    ObstacleSpawner* spawner = engine::World::Current().FindFirst<ObstacleSpawner>();
    if (!map || !map->gridTilesMap || !spawner) {
        GameLog::LogError(
            "DragonSkillRuntime: Cannot create stones because the grid map or ObstacleSpawner is missing.");
        return false;
    }
    // TakeRegion lists the cells nearest to a random start first, so the stones stand close
    // together. Only stones that were really placed count: with 5 to place and one cell turned
    // down, a sixth cell is tried. A region of 3 cells gives 3 stones at most.
    std::int32_t placed = 0;
    if (Cells region = LargestFreeRegion(map->gridTilesMap); !region.empty())
        for (const Vector2Int cell : TakeRegion(region, Random::Shared().Pick(region), true)) {
            if (placed >= skill.stonewallSpawnCount) break;
            // With a chance of 0.15, a roll of 0.1 makes a gold mine and a roll of 0.4 a plain
            // stone.
            const char* kind = Random::Shared().Unit() < skill.goldMineChance ? "O_GoldMine" : "O_Stone";
            // The tile is looked at afresh, since the list of cells was made before the first
            // stone was placed.
            if (GridTile* tile = map->GetTileByGridPos(cell);
                IsEmpty(tile) && spawner->TrySpawnObstacleOnTile(tile, kind))
                ++placed;
        }
    // A single stone is enough for the use to count, even if more were wanted.
    return placed > 0 || Refuse("DS_Notice_NoEmptyTiles");
}

// ---- turning time back

void DragonSkillRuntime::OnTowerDead(TowerBase* tower) {
    RememberDestroyed(tower);
}

void DragonSkillRuntime::OnGeneDead(GeneBase* gene) {
    RememberDestroyed(gene);
}

// Only losses in combat are kept, and never the basement. An item without a content id or a unit
// state is left out too, as there would be nothing to build it from again.
void DragonSkillRuntime::RememberDestroyed(FieldItem* item) {
    if (!NewMetaSkillHelpers::IsInCombat() || !item || !item->gridUnit ||
        NewMetaSkillHelpers::IsBasement(item))
        return;
    const std::string id = item->ContentId();
    if (id.empty() || !item->UnitState()) return;
    try {
        destroyedItems.push_back({.ItemId = id,
                                  .IsWeapon = IsPreferredWeapon(id),
                                  .RotationTimes = item->gridUnit->GetRotationTimes(),
                                  .MaximumHealth = std::max(item->MaxHp(), 1),
                                  .Reward = item->Reward(),
                                  .Snapshot = item->UnitState()->CaptureStorageInput()});
    } catch (const std::exception& failure) {
        // The item is then missing from the history, but the handling of its death goes on.
        GameLog::LogWarning("DragonSkillRuntime: 无法记录已摧毁物品 " + id + ": " + failure.what());
    }
    // New records go to the back, so the one at the front is the oldest.
    if (destroyedItems.size() > MaxDestroyedHistory) destroyedItems.erase(destroyedItems.begin());
}

// An item that lies in the box must not be brought back as destroyed as well. Records are matched
// by the unit id in their snapshot; those without a snapshot stay.
void DragonSkillRuntime::ForgetDestroyed(StorageBoxItem* stored) {
    if (!stored || !stored->UnitState()) return;
    const std::string id = stored->UnitState()->Id().ToString();
    std::erase_if(destroyedItems, [&](const DragonDestroyedItemRecord& record) {
        return record.Snapshot && record.Snapshot->UnitId == id;
    });
}

bool DragonSkillRuntime::TryChronoreverse(const DragonSkillDataSO& skill) {
    CoinManager* coins = CoinManager::TryGetExisting();
    if (!coins || !coins->CollectFor(skill.coinCost))
        return Refuse("DS_Notice_GoldRequired", {skill.coinCost});
    if (destroyedItems.empty()) return Refuse("DS_Notice_NoDestroyedItems");
    std::vector<std::size_t> weapons;
    for (std::size_t i = 0; i < destroyedItems.size(); ++i) {
        // Records of a saved run carry the flag as it was when they were made, so it is worked out
        // anew from the present tower data.
        destroyedItems[i].IsWeapon = IsPreferredWeapon(destroyedItems[i].ItemId);
        if (destroyedItems[i].IsWeapon) weapons.push_back(i);
    }
    // With a gene at 0, towers at 1 and 3 and a wall at 2, `weapons` is {1, 3} and one of those
    // two is picked. Only without weapons does the choice go over the whole list, which is not
    // empty at this point.
    const std::size_t chosen =
        weapons.empty() ? Random::Shared().Below(destroyedItems.size()) : Random::Shared().Pick(weapons);
    try {
        if (!TryPutBackInStorage(destroyedItems[chosen])) return Refuse("DS_Notice_RestoreFailed");
        // Comes after the box has taken the item, so a restore that was turned down does not reach
        // the payment.
        coins->ConsumeCoin(skill.coinCost);
    } catch (...) {
        GameLog::LogException(std::current_exception());
        return Refuse("DS_Notice_RestoreFailed");
    }
    destroyedItems.erase(destroyedItems.begin() + static_cast<std::ptrdiff_t>(chosen));
    GameLog::LogInfo("DragonSkillRuntime: 已恢复1个被摧毁物品");
    return true;
}

}  // namespace game
