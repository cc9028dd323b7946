/*
 * Keeps two numbers on screen, each as text beside an icon, in step with the managers' events. A
 * value reaches the update method at once, or through CountTo, whose tween calls Show with one
 * step after another and so ends in the same method. That method stores the number in shown_,
 * where the next count-up begins. Subscriptions last from OnEnable to OnDisable.
 */
#include "economy/wallet_counters.h"

#include "economy/coin_manager.h"
#include "economy/currency_manager.h"
#include "economy/virtual_coin_manager.h"
#include "engine/registry/register.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"

namespace game {

REGISTER_TYPE(WalletCounter)
    .Field("animationDuration", &WalletCounter::animationDuration)
    .Field("easeType", &WalletCounter::easeType);
REGISTER_TYPE(CoinUI)
    .Base<WalletCounter>()
    .Field("coinIcon", &CoinUI::coinIcon)
    .Field("coinLabel", &CoinUI::coinLabel);
REGISTER_TYPE(CurrencyUI)
    .Base<WalletCounter>()
    .Field("currencyIcon", &CurrencyUI::currencyIcon)
    .Field("currencyLabel", &CurrencyUI::currencyLabel);

// Enabling subscribes anew, so bindings left here would double.
void WalletCounter::OnDisable() {
    subscriptions_.Clear();
    countUp_.Kill();
}

// With the default 0.5 seconds a change of 4 takes 0.5 * 4 / 10 = 0.2, and one of 30 is held at
// 0.5. A change of 1 is shown at once.
void WalletCounter::CountTo(std::int32_t value) {
    constexpr float kFullCount = 10, kShortestSeconds = 0.1f;
    countUp_.Kill();
    // Widened first, because the gap between two 32-bit values may not fit in 32 bits.
    const auto difference = static_cast<float>(std::abs(std::int64_t{value} - shown_));
    const float seconds = std::min(animationDuration, animationDuration * difference / kFullCount);
    if (seconds < kShortestSeconds || difference < 2) return Show(value);
    countUp_ = TweenValue<std::int32_t>([this] { return shown_; }, [this](std::int32_t step) { Show(step); },
                                        value, seconds)
                   .SetEase(easeType)
                   .SetTarget(*this);
}

void WalletCounter::Punch(Image* icon) {
    if (!icon) return;
    // A punch cut short may leave the icon off scale, so it goes back to 1 before the next.
    KillTweens(icon->Transform());
    icon->Transform().SetLocalScale(Vector3::One());
    // Coins are also spent while the game stands still for a choice.
    PunchScale(icon->Transform(), Vector3::One() * 0.2f, 0.5).SetUnscaled();
}

void CoinUI::OnEnable() {
    subscriptions_ += CoinManager::OnUpdateCoin.Subscribe(this, &CoinUI::UpdateCoinText);
    subscriptions_ +=
        VirtualCoinManager::OnVirtualCoinChanged.Subscribe([this](std::int32_t) { ShowBalance(); });
}

void CoinUI::ShowBalance() {
    // Not the balance: while pickups fly, the counter would run ahead and fall back as the next one lands.
    const CoinManager* coins = CoinManager::TryGetExisting();
    UpdateCoinText(coins ? coins->DisplayCoin() : 0);
}

// 100 coins with 30 virtual ones read 100(130); assets and debts that cancel out to 0 show no
// brackets.
void CoinUI::UpdateCoinText(std::int32_t realCoin) {
    shown_ = realCoin;
    if (coinLabel)
        coinLabel->SetText(VirtualCoinManager::TotalVirtualCoin() == 0
                               ? ToText(realCoin)
                               : Format("{0}({1})", realCoin, VirtualCoinManager::EffectiveCoin()));
    Punch(coinIcon.Get());
}

void CurrencyUI::OnEnable() {
    subscriptions_ += CurrencyManager::OnUpdateCurrency.Subscribe(this, &CurrencyUI::UpdateCurrencyText);
}

// Without a manager the label keeps its text, where CoinUI would write 0.
void CurrencyUI::OnStart() {
    if (const auto* wallet = CurrencyManager::TryGetExisting()) UpdateCurrencyText(wallet->Currency());
}

void CurrencyUI::UpdateCurrencyText(std::int32_t value) {
    shown_ = value;
    if (currencyLabel) currencyLabel->SetText(ToText(value));
    Punch(currencyIcon.Get());
}

}  // namespace game
