#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"

namespace engine {
class Image;
class Label;
}  // namespace engine

namespace game {

// A number beside an icon that jumps at each change.
class WalletCounter : public Component {
public:
    // The longest count-up, which a change of 10 or more takes.
    float animationDuration = 0.5f;
    Ease easeType = Ease::OutQuint;

    void OnDisable() override;

protected:
    virtual void Show(std::int32_t value) = 0;
    void CountTo(std::int32_t value);
    static void Punch(Image* icon);

    std::int32_t shown_ = 0;
    SubscriptionBag subscriptions_;

private:
    Tween countUp_;
};

// Shows the coins, and behind them in brackets the effective balance while there are virtual coins.
class CoinUI : public WalletCounter {
public:
    Ref<Image> coinIcon;
    Ref<Label> coinLabel;

    void UpdateCoinText(std::int32_t realCoin);
    void UpdateCoinTextWithAnimation(std::int32_t coin) { CountTo(coin); }

    void OnEnable() override;
    void OnStart() override { ShowBalance(); }

private:
    void Show(std::int32_t value) override { UpdateCoinText(value); }
    void ShowBalance();
};

// Shows the crystals.
class CurrencyUI : public WalletCounter {
public:
    Ref<Image> currencyIcon;
    Ref<Label> currencyLabel;

    void UpdateCurrencyText(std::int32_t value);
    void UpdateCurrencyTextWithAnimation(std::int32_t value) { CountTo(value); }

    void OnEnable() override;
    void OnStart() override;

private:
    void Show(std::int32_t value) override { UpdateCurrencyText(value); }
};

}  // namespace game
