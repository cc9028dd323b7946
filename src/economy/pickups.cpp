/*
 * Carries coins and crystals from where they are won to the counter on the screen, and credits
 * them as they arrive. A generator enters the whole amount in its ledger, then splits it into
 * pickups that appear one after another and share one claim. Each pickup redeems its own value
 * from that claim at the end of its flight. Once the ledger has been taken, the claim stands at
 * zero and the pickups still out bring nothing. Coins move by a physics body, a routine and a
 * tween, crystals by a small state machine that runs each frame.
 */
#include "economy/pickups.h"

#include "economy/coin_manager.h"
#include "economy/currency_manager.h"
#include "economy/wallet_counters.h"
#include "engine/base/random.h"
#include "engine/bodies/body.h"
#include "engine/content/instantiate.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/tween/tween.h"
#include "engine/ui/graphics/image.h"

namespace game {

REGISTER_TYPE(Coin)
    .Field("value", &Coin::value)
    .Field("explosionForce", &Coin::explosionForce)
    .Field("slowDownTime", &Coin::slowDownTime)
    .Field("flyTime", &Coin::flyTime)
    .Field("curveStrength", &Coin::curveStrength);
REGISTER_TYPE(CoinGenerator)
    .Field("pickupTemplate", &CoinGenerator::pickupTemplate)
    .Field("maxCoinValue", &CoinGenerator::maxCoinValue)
    .Field("spawnInterval", &CoinGenerator::spawnInterval)
    .Field("flyWaitRange", &CoinGenerator::flyWaitRange)
    .Field("coinUITarget", &CoinGenerator::coinUITarget);
// FindCounter fills it in when the scene leaves it empty.
MAY_STAY_EMPTY(CoinGenerator, "coinUITarget");
REGISTER_TYPE(Currency)
    .Field("value", &Currency::value)
    .Field("horizontalSpeedRange", &Currency::horizontalSpeedRange)
    .Field("upwardSpeedRange", &Currency::upwardSpeedRange)
    .Field("gravity", &Currency::gravity)
    .Field("dropHeight", &Currency::dropHeight)
    .Field("landingDelay", &Currency::landingDelay)
    .Field("flyTime", &Currency::flyTime)
    .Field("curveStrength", &Currency::curveStrength);
REGISTER_TYPE(CurrencyGenerator)
    .Field("pickupTemplate", &CurrencyGenerator::pickupTemplate)
    .Field("maxCurrencyValue", &CurrencyGenerator::maxCurrencyValue)
    .Field("spawnInterval", &CurrencyGenerator::spawnInterval)
    .Field("currencyUITarget", &CurrencyGenerator::currencyUITarget);
MAY_STAY_EMPTY(CurrencyGenerator, "currencyUITarget");

namespace {

float RandomIn(Vector2 range) {
    return Random::Shared().Range(range.x, range.y);
}

// In the plane of the board: the canvas stands nearer to the camera, and pickups are drawn by their layer.
Vector3 CenterOf(const SceneObject& element) {
    // Interface elements are measured by their corners, because their position need not be their
    // middle. Corners 0 and 2 lie opposite each other: (0, 0) and (4, 2) give (2, 1).
    const RectTransform* rect = element.Transform().TryRect();
    if (!rect) return element.Transform().Position().XY();
    const auto corners = rect->WorldCorners();
    return ((corners[0] + corners[2]) / 2).XY();
}

}  // namespace

// Calls between two takings add to one shared count: 5 and then 3 make both claims read 8. The sum
// stops at the limit of the type instead of overflowing.
PickupLedger::Claim PickupLedger::Owe(std::int32_t amount) {
    if (!owed_) owed_ = std::make_shared<std::int32_t>(0);
    *owed_ = AddSaturating(*owed_, amount);
    return owed_;
}

// Both exchanges are needed. The inner one empties the count that old pickups still hold, and the
// outer one makes the next Owe start a new count, so that old pickups cannot draw on new debts.
std::int32_t PickupLedger::TakeAll() {
    const Claim taken = std::exchange(owed_, nullptr);
    return taken ? std::exchange(*taken, 0) : 0;
}

bool PickupLedger::Redeem(const Claim& claim, std::int32_t amount) {
    // A pickup without a claim was never entered in a ledger, so nobody can have credited it
    // already.
    if (!claim) return true;
    // With 8 owed, a coin of 2 leaves 6. After TakeAll the count is 0, and the same coin is
    // refused.
    if (*claim < amount) return false;
    *claim -= amount;
    return true;
}

void Coin::OnCreate() {
    body_ = Object().GetOrAdd<Body>();
    body_->gravityScale = 0;
}

void Coin::OnStart() {
    // Normalized, so that only the force decides the speed: the default 5 gives an impulse between
    // 4 and 6.
    const Vector2 direction = Random::Shared().InsideUnitCircle().Normalized();
    body_->AddImpulse(direction * (explosionForce * RandomIn({0.8f, 1.2f})));
    StartRoutine(Brake());
}

// After the free flight the speed falls evenly to zero: with the default 0.5 seconds, half of it
// is left after 0.25. A slowDownTime of 0 skips the loop, and with it the division, and stops the
// coin at once.
Routine Coin::Brake() {
    constexpr double kFreeFlightSeconds = 0.2;
    co_await Delay(kFreeFlightSeconds);
    const double begin = Clock().Time();
    const Vector2 velocity = body_->velocity;
    for (float elapsed = 0; elapsed < slowDownTime; elapsed = static_cast<float>(Clock().Time() - begin)) {
        body_->velocity = velocity * (1 - elapsed / slowDownTime);
        co_await NextFrame();
    }
    body_->velocity = {};
    // The target came while the coin was still moving, so the flight that SetTargetAndFly put off
    // begins now.
    if (isMovingToTarget_) Fly();
}

void Coin::SetTargetAndFly(Vector3 target) {
    constexpr float kRestingSpeed = 0.1f;
    targetPosition_ = target;
    isMovingToTarget_ = true;
    if (body_->velocity.Length() < kRestingSpeed) Fly();
}

void Coin::Fly() {
    // A target that comes at the very end of braking would start the flight a second time.
    if (std::exchange(isFlying_, true)) return;
    // Otherwise the physics would go on moving the coin against the tween.
    body_->SetSimulated(false);
    const Vector3 middle =
        (Transform().Position() + targetPosition_) / 2 + Vector3(0, RandomIn(curveStrength));
    // The counter hangs on the camera, which may follow the princess meanwhile.
    const auto counterPlace = [] {
        const auto* generator = CoinGenerator::TryGetExisting();
        return generator ? generator->GetUIWorldPosition() : Vector3{};
    };
    // The path is fixed at the start. Each update adds the whole way the counter has moved since
    // then, so the coin ends at the counter's present place.
    FollowPath(Transform(), {middle, targetPosition_}, flyTime)
        .SetEase(Ease::InQuad)
        .OnUpdate([this, counterPlace, before = counterPlace()] {
            Transform().SetPosition(Transform().Position() + counterPlace() - before);
        })
        .OnComplete([this] { Arrive(); });
}

void Coin::Arrive() {
    World().Destroy(Object());
    // A coin that is only for show leaves the claim alone. The claim is settled even when there is
    // no manager to tell.
    const bool credits = creditOnArrival && PickupLedger::Redeem(claim, value);
    if (auto* coins = CoinManager::TryGetExisting()) coins->UpdateDisplayCoin(value, credits);
}

void CoinGenerator::FindCounter() {
    if (coinUITarget) return;
    if (const CoinUI* counter = World().FindFirst<CoinUI>(true))
        coinUITarget = counter->coinIcon ? counter->coinIcon->Object() : counter->Object();
}

bool CoinGenerator::CanSpawn() {
    // Looks again, since the counter may have appeared after OnStart.
    FindCounter();
    return pickupTemplate && coinUITarget && Object().IsActive();
}

Vector3 CoinGenerator::GetUIWorldPosition() const {
    return coinUITarget ? CenterOf(*coinUITarget) : Vector3{};
}

void CoinGenerator::SpawnCoins(Vector3 position, std::int32_t coinValue, bool creditOnArrival) {
    StartRoutine(SpawnCoinsRoutine(position, coinValue, creditOnArrival));
}

Routine CoinGenerator::SpawnCoinsRoutine(Vector3 position, std::int32_t coinValue, bool creditOnArrival) {
    if (coinValue < 1) co_return;
    // Entered in full before the first coin, so a ledger taken in the middle of the burst also
    // covers the coins still to come.
    const PickupLedger::Claim claim = creditOnArrival ? ledger_.Owe(coinValue) : nullptr;
    for (std::int32_t remaining = coinValue; remaining > 0;) {
        Coin& coin = Instantiate(*pickupTemplate, position).Get<Coin>();
        // An amount of 5 with a maximum of 2 becomes 2, 2 and 1. The lower bound of 1 keeps the
        // loop from running forever when maxCoinValue is 0 or less.
        coin.value = std::min(remaining, std::max(1, maxCoinValue));
        coin.creditOnArrival = creditOnArrival;
        coin.claim = claim;
        remaining -= coin.value;
        // A routine of its own, so that the wait of one coin does not hold up the next.
        StartRoutine(SendToCounter(coin));
        co_await Delay(spawnInterval);
    }
}

Routine CoinGenerator::SendToCounter(Ref<Coin> coin) {
    co_await Delay(RandomIn(flyWaitRange));
    // The coin may be gone after the wait. Without a counter it flies back to its own place and is
    // still credited.
    if (coin) coin->SetTargetAndFly(coinUITarget ? GetUIWorldPosition() : coin->Transform().Position());
}

void Currency::OnStart() {
    groundY_ = Transform().Position().y - dropHeight;
    velocity_.x = RandomIn(horizontalSpeedRange);
    // The range holds speeds only; the side is drawn here.
    if (Random::Shared().Unit() <= 0.5f) velocity_.x = -velocity_.x;
    velocity_.y = RandomIn(upwardSpeedRange);
}

void Currency::OnUpdate() {
    const float seconds = Clock().Delta();
    switch (state_) {
        case State::Dropping: return Drop(seconds);
        case State::Waiting: return Wait(seconds);
        case State::Flying: return Fly(seconds);
    }
}

void Currency::Drop(float seconds) {
    velocity_.y -= gravity * seconds;
    Vector3 position = Transform().Position() + Vector3(velocity_ * seconds);
    // Set onto the ground exactly, since a long frame could carry it below.
    if (position.y <= groundY_) {
        position.y = groundY_;
        state_ = State::Waiting;
        waitTimer_ = landingDelay;
    }
    Transform().SetPosition(position);
}

void Currency::Wait(float seconds) {
    waitTimer_ -= seconds;
    if (waitTimer_ > 0) return;
    state_ = State::Flying;
    flyStartPos_ = Transform().Position();
    curveOffset_ = {0, RandomIn(curveStrength)};
}

void Currency::Fly(float seconds) {
    // The target may also vanish during the flight; the value is then credited at once.
    if (!targetUI) return Credit();
    // A flyTime of 0 or less arrives in this frame and avoids the division.
    flyProgress_ = flyTime > 0 ? flyProgress_ + seconds / flyTime : 1;
    // Squared for a slow start. Half the time gives 0.25 of the way and, below, 4 * 0.25 * 0.75 =
    // 0.75 of the bulge, which is zero at both ends. The counter's place is read each frame, so a
    // moving one is still met.
    const float eased = std::min(1.0f, flyProgress_ * flyProgress_);
    Transform().SetPosition(LerpUnclamped(flyStartPos_, CenterOf(*targetUI), eased) +
                            curveOffset_ * (4 * eased * (1 - eased)));
    if (flyProgress_ >= 1) Credit();
}

void Currency::Credit() {
    World().Destroy(Object());
    auto* wallet = CurrencyManager::TryGetExisting();
    // Redeemed first, so the debt shrinks even when there is no wallet.
    if (PickupLedger::Redeem(claim, value) && wallet) wallet->UpdateDisplayCurrency(value);
}

void CurrencyGenerator::OnStart() {
    if (currencyUITarget) return;
    if (const CurrencyUI* counter = World().FindFirst<CurrencyUI>(true))
        currencyUITarget = counter->currencyIcon ? counter->currencyIcon->Object() : counter->Object();
}

void CurrencyGenerator::SpawnCurrencies(Vector3 position, std::int32_t currencyValue) {
    if (currencyValue > 0) StartRoutine(SpawnPickups(position, currencyValue));
}

Routine CurrencyGenerator::SpawnPickups(Vector3 position, std::int32_t currencyValue) {
    // As with coins, the whole amount is owed before the first crystal appears.
    const PickupLedger::Claim claim = ledger_.Owe(currencyValue);
    for (std::int32_t remaining = currencyValue; remaining > 0;) {
        Currency& crystal = Instantiate(*pickupTemplate, position).Get<Currency>();
        crystal.targetUI = currencyUITarget;
        crystal.value = std::min(remaining, std::max(1, maxCurrencyValue));
        crystal.claim = claim;
        remaining -= crystal.value;
        co_await Delay(spawnInterval);
    }
}

}  // namespace game
