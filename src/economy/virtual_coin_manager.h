#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"

#include <cstdint>
#include <limits>

namespace game {

// What counts as the coins. Whoever turns coins into armor that counts as coins must leave those out, or
// armor that is kept after a fight breeds more of itself in each.
enum class CoinOrigin { Other, Armor };

// Coins that count for every rule that asks how rich the player is, but can't be spent: fixed assets, debts,
// skills. They are never saved; their sources register them again.
class VirtualCoinManager {
public:
    static constexpr std::int32_t StorageTotalSourceKey = std::numeric_limits<std::int32_t>::min();

    // Carries the total of all virtual coins.
    static Event<std::int32_t> OnVirtualCoinChanged;

    // While one is open, listeners hear nothing and EffectiveCoin stands still. Dispose it where a listener's
    // failure should reach the caller; the destructor can only log it.
    class ChangeBatch {
    public:
        ChangeBatch(ChangeBatch&& other) noexcept;
        ChangeBatch& operator=(ChangeBatch&&) = delete;
        ~ChangeBatch();
        void Dispose();

    private:
        friend class VirtualCoinManager;
        explicit ChangeBatch(std::int32_t version) : version_(version) {}

        std::int32_t version_;
        bool isOpen_ = true;
    };
    [[nodiscard]] static ChangeBatch BeginChangeBatch();

    // A key that no other call gives, far from the ids of objects.
    static std::int32_t CreateSourceKey();
    // Takes values of any sign. The owner is a unit's instance id, for its tooltip; 0 is none.
    static bool Register(std::int32_t sourceKey, std::int32_t coinValue, std::int32_t sourceOwnerId = 0,
                         CoinOrigin origin = CoinOrigin::Other);
    // A value below 1 removes the source.
    static bool SetSourceValue(std::int32_t sourceKey, std::int32_t coinValue, std::int32_t sourceOwnerId = 0,
                               CoinOrigin origin = CoinOrigin::Other);
    static bool Unregister(std::int32_t sourceKey);
    static bool Contains(std::int32_t sourceKey);
    static std::int32_t GetVirtualCoinByOwner(std::int32_t sourceOwnerId);

    // Fixed assets in the storage box count only as far as the storage rule says.
    static bool RegisterStorageAsset(std::int32_t sourceKey, std::int32_t fullCoinValue);
    static bool UnregisterStorageAsset(std::int32_t sourceKey);
    static void SetStorageAssetRule(float ratio, std::int32_t maxCount);
    static void SetStorageAssetRatio(float ratio);
    static void RecalculateStorageCoins();
    static float StorageAssetRatio();
    static std::int32_t StorageAssetMaxCount();

    static std::int32_t TotalVirtualCoin();
    // The balance and the virtual coins together; never below 0.
    static std::int32_t EffectiveCoin();
    // The same for those whose armor counts as coins.
    static std::int32_t EffectiveCoinWithoutArmor();

    // Also drops all listeners, and tells none of them.
    static void Clear();
};

}  // namespace game
