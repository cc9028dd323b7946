#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"

namespace engine {
class Image;
class Label;
class Sprite;
}  // namespace engine

namespace game {

class GridUnit;

// Where units are sold. It names a dragged unit's worth, and lights up under it.
class ShopSellSlot : public Component {
public:
    Ref<Image> body;
    Ref<SceneObject> coinPanel;
    Ref<Label> coinLabel;
    Ref<Sprite> normalSprite, highlightSprite;
    Ref<SceneObject> sellHintPanel;
    Ref<Label> sellHintLabel;
    // The word "Sell", which makes room for the hint.
    Ref<SceneObject> caption;

    // Whether it is lit.
    bool IsInteractable() const;
    void SetInteractable(bool isOn);
    void SetSellTip(GridUnit* unit);
    void SetCoin(std::string_view text);

    void SetSellHintVisible(bool isVisible);
    void ShowSellHint(std::int32_t reward);
    void HideSellHint();

    void OnEnable() override;
    void OnStart() override { HideSellHint(); }
    void OnDisable() override { subscriptions_.Clear(); }

private:
    SubscriptionBag subscriptions_;
};

}  // namespace game
