#include "economy/shop_goods.h"

#include "economy/item_record.h"
#include "economy/shop_item.h"
#include "economy/unit_moves.h"
#include "engine/base/numbers.h"
#include "field/entities/entity_with_data.h"
#include "field/entities/unit.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_manager.h"
#include "run/loop/level_manager.h"

namespace game {
namespace {

// Kept with the unit, so that a continued run and the tray know it too.
const NoteKey kBoughtInRound("Shop.BoughtInRound"), kGift("Shop.Gift");

std::int32_t ThisRound() {
    const LevelManager* level = LevelManager::TryGetExisting();
    return level ? level->Round() + 1 : 0;
}

const GameplayModifierValue* TryGetMark(const Component& unit, const NoteKey& mark) {
    const UnitPersistenceBinding* binding = unit_moves::BindingOf(&unit);
    return binding ? binding->PersistenceMetadata()->TryGetMechanismValue(mark) : nullptr;
}

}  // namespace

void ShopGoods::MarkAsBought(UnitPersistenceBinding& offered) {
    offered.RestorePersistenceMetadata(
        offered.PersistenceMetadata()->WithMechanismValue({kBoughtInRound, ThisRound()}));
}

void ShopGoods::MarkResult(UnitPersistenceBinding& result, const Component& main, const Component& sub) {
    if (IsNew(&main) || IsNew(&sub)) MarkAsBought(result);
}

bool ShopGoods::IsNew(const Component* unit) {
    if (!unit) return false;
    if (unit->TryGet<ShopItem>()) return true;
    const GameplayModifierValue* round = TryGetMark(*unit, kBoughtInRound);
    return round && *round == GameplayModifierValue(ThisRound());
}

void ShopGoods::MarkAsGift(const Component& unit) {
    if (UnitPersistenceBinding* binding = unit_moves::BindingOf(&unit))
        binding->RestorePersistenceMetadata(binding->PersistenceMetadata()->WithMechanismValue({kGift, 1}));
}

bool ShopGoods::IsGift(const Component& unit) {
    return TryGetMark(unit, kGift) != nullptr;
}

std::int32_t ShopGoods::SellingPrice(const GridUnit& unit) {
    const ISalable* salable = unit.TryGet<ISalable>();
    if (!salable) return 0;
    const std::int32_t price = ToInt32(static_cast<double>(salable->Reward()));
    const auto record = IsNew(&unit) ? ItemRecord::TryFind(GridUnitManager::GetUnitID(&unit)) : std::nullopt;
    return record ? std::min(price, record->sellCost) : price;
}

}  // namespace game
