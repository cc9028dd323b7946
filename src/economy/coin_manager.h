#pragma once

#include "core/scene/singleton.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"

#include <string>
#include <string_view>

namespace game {

// Where coin pickups start. Base and Sell both mean the dragon's tower.
enum class ECoinSpawnPos : std::int32_t { Player, Base, Sell };

// The run's money: the real balance, and a display balance that lags behind it while pickups fly.
class CoinManager : public Singleton<CoinManager> {
public:
    // While pickups land it carries the display balance: ask CanPay for what the player can afford.
    static Event<std::int32_t> OnUpdateCoin;

    // The least and the most that the balance can be.
    Vector2Int coinRange{0, 99};
    // None means the princess of the scene.
    Ref<SceneObject> player;

    std::int32_t Coin() const { return coin_; }
    std::int32_t DisplayCoin() const { return displayCoin_; }
    bool CheckCoin(std::int32_t coin) const { return coin_ >= coin; }
    // Counts what still flies to the counter too: who sells can buy at once.
    bool CanPay(std::int32_t price) const;
    // The same, for whoever is about to pay: what the balance lacks is credited now.
    bool CollectFor(std::int32_t price);

    // A new baseline rather than a transaction: the start of a run, a restore, a rollback.
    void SetCoin(std::int32_t coinValue);
    void GetCoin(std::int32_t coinValue);
    // None of these tests whether the player can pay; the balance stops at its minimum.
    void ConsumeCoin(std::int32_t coinValue);
    void ConsumeCoinWithoutAudio(std::int32_t coinValue);
    void ConsumeCoinWithTelemetry(std::int32_t coinValue, std::string_view reason,
                                  std::string_view transactionId, bool playAudio);
    // Raises no event and leaves the counter to the pickups that follow.
    void AddCoinImmediately(std::int32_t coinValue);
    // A pickup has reached the counter.
    void UpdateDisplayCoin(std::int32_t coinValue, bool creditCoin);

    // The coins reach the balance one pickup at a time.
    void GetCoinWithAnimation(Vector3 position, std::int32_t coinValue);
    void GetCoinWithAnimation(ECoinSpawnPos spawnPos, std::int32_t coinValue);
    // The coins are in the balance at once; only the counter waits for the pickups.
    void GetCoinImmediatelyWithAnimation(Vector3 position, std::int32_t coinValue);
    void GetCoinImmediatelyWithAnimation(ECoinSpawnPos spawnPos, std::int32_t coinValue);
    void GetSaleCoinWithAnimation(Vector3 fallbackPosition, std::int32_t coinValue);
    bool TryGetCoinSpawnPosition(ECoinSpawnPos spawnPos, Vector3& position) const;

    // Credits what is still on its way, so that a checkpoint misses no coin. The pickups fly on for show.
    void CreditPickupsInFlight();

    static void CallUpdateCoin(std::int32_t coin);

private:
    struct Cause {
        std::string_view reason = "unknown";
        bool isBaseline = false;
        std::string_view transactionId;
    };
    void StoreBalance(std::int64_t requested, const Cause& cause);
    void ChangeBalance(std::int64_t requested, const Cause& cause);
    void Burst(Vector3 position, std::int32_t coinValue, bool creditOnArrival);

    std::int32_t coin_ = 0;
    std::int32_t displayCoin_ = 0;
};

}  // namespace game
