#pragma once

#include "core/scene/singleton.h"
#include "engine/base/vector.h"
#include "engine/scene/routine.h"

#include <memory>

namespace engine {
class Body;
}

namespace game {

// What the wallet has still to get for the pickups under way. Whoever takes it all credits it at once; the
// pickups that were out by then fly on, but bring nothing.
class PickupLedger {
public:
    // The claim of all pickups since the ledger was last taken.
    using Claim = std::shared_ptr<std::int32_t>;

    Claim Owe(std::int32_t amount);
    std::int32_t TakeAll();
    std::int32_t Owed() const { return owed_ ? *owed_ : 0; }
    // False when the amount was credited before.
    static bool Redeem(const Claim& claim, std::int32_t amount);

private:
    Claim owed_;
};

// A coin on its way: it bursts out, brakes, waits and flies to the counter.
class Coin : public Component {
public:
    std::int32_t value = 1;
    // False for a pickup that only moves the counter.
    bool creditOnArrival = true;
    float explosionForce = 5;
    float slowDownTime = 0.5f;
    float flyTime = 0.7f;
    // The least and the most by which the flight bulges upwards.
    Vector2 curveStrength{0, 2};
    PickupLedger::Claim claim;

    void SetTargetAndFly(Vector3 target);

    void OnCreate() override;
    void OnStart() override;

private:
    Routine Brake();
    void Fly();
    void Arrive();

    Ref<Body> body_;
    Vector3 targetPosition_;
    bool isMovingToTarget_ = false;
    bool isFlying_ = false;
};

// Bursts coins into the world.
class CoinGenerator : public Singleton<CoinGenerator> {
public:
    Ref<SceneObject> pickupTemplate;
    // The most that one pickup carries.
    std::int32_t maxCoinValue = 2;
    float spawnInterval = 0.05f;
    // The least and the most seconds before a pickup flies.
    Vector2 flyWaitRange{1, 1};
    // None means the icon of the scene's counter.
    Ref<SceneObject> coinUITarget;

    bool CanSpawn();
    void SpawnCoins(Vector3 position, std::int32_t coinValue, bool creditOnArrival);
    Routine SpawnCoinsRoutine(Vector3 position, std::int32_t coinValue, bool creditOnArrival);
    // The origin while there is no counter.
    Vector3 GetUIWorldPosition() const;
    std::int32_t TakeOwed() { return ledger_.TakeAll(); }
    std::int32_t Owed() const { return ledger_.Owed(); }

    void OnStart() override { FindCounter(); }

private:
    void FindCounter();
    Routine SendToCounter(Ref<Coin> coin);

    PickupLedger ledger_;
};

// A crystal on its way: it hops out, rests on the ground and flies to the counter.
class Currency : public Component {
public:
    enum class State { Dropping, Waiting, Flying };

    std::int32_t value = 1;
    Vector2 horizontalSpeedRange{2, 4}, upwardSpeedRange{3, 5};
    float gravity = 15;
    // How far below its start it lands.
    float dropHeight = 1.5f;
    float landingDelay = 0.3f;
    float flyTime = 0.7f;
    Vector2 curveStrength{0, 2};
    // Without one it is credited when its rest is over.
    Ref<SceneObject> targetUI;
    PickupLedger::Claim claim;

    void OnStart() override;
    void OnUpdate() override;

private:
    void Drop(float seconds);
    void Wait(float seconds);
    void Fly(float seconds);
    void Credit();

    State state_ = State::Dropping;
    Vector2 velocity_;
    float groundY_ = 0, waitTimer_ = 0, flyProgress_ = 0;
    Vector3 flyStartPos_, curveOffset_;
};

// Drops crystals into the world.
class CurrencyGenerator : public Singleton<CurrencyGenerator> {
public:
    Ref<SceneObject> pickupTemplate;
    // The most that one pickup carries.
    std::int32_t maxCurrencyValue = 2;
    float spawnInterval = 0.05f;
    // None means the icon of the scene's counter.
    Ref<SceneObject> currencyUITarget;

    void SpawnCurrencies(Vector3 position, std::int32_t currencyValue);
    std::int32_t TakeOwed() { return ledger_.TakeAll(); }

    void OnStart() override;

private:
    Routine SpawnPickups(Vector3 position, std::int32_t currencyValue);

    PickupLedger ledger_;
};

}  // namespace game
