#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

namespace engine {
class Image;
class Label;
}  // namespace engine

namespace game {

class ShopCostLabel;
class ShopGridUnit;
class ShopItem;

// One place of the shop: an offer above its price tag, which is also the button that locks it.
class ShopSlot : public Component {
public:
    // Only for the player's own press.
    static Event<ShopSlot*, bool> OnPlayerLockStateChanged;

    // Offers stand at its position.
    Ref<SceneObject> body;
    Ref<SceneObject> costButton;
    Ref<Label> costLabel;
    // Pale while the offer is too dear, for eyes that don't tell red from black.
    Ref<Image> coin;
    Ref<SceneObject> lockMark;
    Ref<SceneObject> discountMark;
    Ref<Label> discountLabel;
    // Shines round the tag while a lesson is about it.
    Ref<SceneObject> tutorialMark;

    game::ShopItem* ShopItem() const { return shopItem_.Get(); }
    ShopGridUnit* GridUnit() const { return gridUnit_.Get(); }
    // The price on the tag: the one before the discount while there is one.
    std::int32_t Cost() const { return cost_; }
    bool Locked() const { return locked_; }
    bool HasDiscount() const { return hasDiscount_; }

    void SetGridUnitByItem(game::ShopItem* item);
    void UpdateGridUnit() { Recolour(); }
    // Destroys the offer; the two below only forget it.
    void RemoveGridUnit();
    void ClearItem();
    void ClearPurchasedItem();

    // Not at a reduced price, nor while everything is to be reduced: the next reroll would end the lock, also
    // of an offer that can't get any cheaper.
    bool CanBeLocked() const;
    void LockItem();
    void UnlockItem();
    void SwitchLockState();

    void SetCoin(std::int32_t price);
    void SetCoinLabel(std::string_view text);
    void SetDiscount(std::int32_t priceBefore, std::int32_t discountedPrice);
    void SetDiscountLabel(std::int32_t price);
    void ResetDiscount();
    // Colours the prices; `coins` counts only while there is no coin manager.
    void CheckInteractable(std::int32_t coins);

    // The answer to a pick that the player can't afford.
    void PlayShakeEffect();
    void SetTutorialCostTagHighlight(bool isHighlighted);
    engine::Transform* GetTutorialCostTagTransform() const;

    void OnCreate() override;
    void OnEnable() override;
    void OnStart() override;
    void OnDisable() override;

private:
    void SetShopItem(game::ShopItem* item);
    void SetCost(std::int32_t cost);
    void Recolour() { CheckInteractable(0); }
    void CompleteShakes();
    Routine ShowOfferNextFrame();

    Ref<game::ShopItem> shopItem_;
    Ref<ShopGridUnit> gridUnit_;
    Ref<ShopCostLabel> costLabelComponent_;
    std::int32_t cost_ = 0, originalCost_ = 0, discountedCost_ = 0;
    Vector3 defaultCostButtonScale_{1, 1, 1};
    bool locked_ = false;
    bool hasDiscount_ = false;
};

}  // namespace game
