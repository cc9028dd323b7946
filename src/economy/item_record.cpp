/*
 * Finds an id among the towers, then among the genes, and copies what both kinds of record share
 * into one ItemRecord.
 */
#include "economy/item_record.h"

#include "catalog/black_board/game_black_board.h"
#include "engine/render/sprite.h"

namespace game {

namespace {

// A template serves both kinds through their equal field names. The tags remain a view of a list
// that the result doesn't own.
template <class Record>
ItemRecord ItemOf(const Record& record) {
    return {.sprite = record.Sprite,
            .shape = record.Shape,
            .rarity = static_cast<EItemRarity>(record.RankLevel),
            .tags = record.Tags,
            .sellCost = record.SellCost,
            .unlockCost = record.UnlockCost};
}

}  // namespace

std::optional<ItemRecord> ItemRecord::TryFind(std::string_view id) {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    // Before the board exists, each id counts as unknown.
    if (!board) return std::nullopt;
    if (const auto tower = board->GetTowerData(id)) return ItemOf(*tower);
    if (const auto gene = board->GetGeneData(id)) return ItemOf(*gene);
    return std::nullopt;
}

bool ItemRecord::HasUnlockCost(std::string_view id) {
    const auto record = TryFind(id);
    // An unknown id has no cost, so the answer for it is false.
    return record && record->unlockCost > 0;
}

}  // namespace game
