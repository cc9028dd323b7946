#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

#include <memory>
#include <string>

namespace game {

class GeneDataSO;
class ShopGridUnit;
class ShopSlot;
class TowerDataSO;
class UnitPersistenceBinding;

// One offer: what it is, what it costs, and the identity that the bought unit will keep.
class ShopItem : public Component {
public:
    void Init(const std::string& id);
    void InitAsTower(const TowerDataSO* record);
    void InitAsGene(const GeneDataSO* record);

    const std::string& ID() const { return id_; }
    // What a purchase takes, after any discount.
    std::int32_t Cost() const { return cost_; }
    // Always more than the item sells for, however many discounts come together.
    void SetCost(std::int32_t cost);
    ShopSlot* Slot() const { return shopSlot_.Get(); }
    void SetShopSlot(ShopSlot* slot);
    ShopGridUnit* GridUnit() const;
    UnitPersistenceBinding* Persistence() const { return persistence_.get(); }

private:
    std::string id_;
    std::int32_t cost_ = 0;
    Ref<ShopSlot> shopSlot_;
    std::shared_ptr<UnitPersistenceBinding> persistence_;
};

}  // namespace game
