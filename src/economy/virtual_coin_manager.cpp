/*
 * Adds up coins that count towards the purse without being in CoinManager. Sources are registered
 * under integer keys, and a change updates the running total before listeners and skills are told.
 * Stored assets are kept apart and enter the total as one source, worked out anew when an asset or
 * the rule changes. A ChangeBatch holds back notices and lets purse reads see the totals from
 * before it, so a move of several steps appears as one change.
 */
#include "economy/virtual_coin_manager.h"

#include "economy/coin_manager.h"
#include "engine/base/numbers.h"
#include "engine/scene/process_hooks.h"
#include "skills/skill_event_manager.h"

#include <algorithm>
#include <unordered_map>

namespace game {

Event<std::int32_t> VirtualCoinManager::OnVirtualCoinChanged;

namespace {

// An ownerId of 0 means no owner; GetVirtualCoinByOwner gives 0 for it.
struct Source {
    std::int32_t value = 0;
    std::int32_t ownerId = 0;
    CoinOrigin origin = CoinOrigin::Other;
};

// Exact sums, also where they don't fit 32 bits.
struct Totals {
    std::int64_t all = 0;
    std::int64_t ofArmor = 0;

    // Armor coins are in both sums, so they can be subtracted from all. Coins are removed by
    // adding a negative number.
    void Add(CoinOrigin origin, std::int64_t coins) {
        all += coins;
        if (origin == CoinOrigin::Armor) ofArmor += coins;
    }
};

// total must equal the sum over sources, so a change of one needs an Add to the other.
// storageSources holds full values, and only their share enters sources, under
// StorageTotalSourceKey.
struct Registry {
    std::unordered_map<std::int32_t, Source> sources;
    std::unordered_map<std::int32_t, std::int32_t> storageSources;
    float storageAssetRatio = 0;
    std::int32_t storageAssetMaxCount = 0;
    Totals total;
    std::int32_t batchDepth = 0;
    Totals batchBaseline;
};

Registry registry;
// Batches that were opened before a Clear close nothing.
std::int32_t resetVersion = 0;

REGISTER_HOOK(ProcessStage::Reset, "VirtualCoinManager", VirtualCoinManager::Clear);

void NotifyCoinChanged() {
    if (registry.batchDepth > 0) return;
    VirtualCoinManager::OnVirtualCoinChanged.Raise(VirtualCoinManager::TotalVirtualCoin());
    SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnCoinChanged);
}

const Totals& CountedTotals() {
    return registry.batchDepth > 0 ? registry.batchBaseline : registry.total;
}

// Adds in 64 bits before clamping, so that large sums don't wrap. 5 real and -8 virtual coins give
// 0.
std::int32_t PurseWith(std::int64_t virtualCoins) {
    const CoinManager* coins = CoinManager::TryGetExisting();
    return std::max(0, ClampToInt32((coins ? coins->Coin() : 0) + virtualCoins));
}

}  // namespace

// The moved-from batch is closed, so that the depth goes down once per BeginChangeBatch.
VirtualCoinManager::ChangeBatch::ChangeBatch(ChangeBatch&& other) noexcept
    : version_(other.version_), isOpen_(std::exchange(other.isOpen_, false)) {}

// An exception that left the destructor would end the program, so a listener's failure is logged
// instead.
VirtualCoinManager::ChangeBatch::~ChangeBatch() {
    try {
        Dispose();
    } catch (...) {
        GameLog::LogException(std::current_exception());
    }
}

// Only the outermost close can notify, and only if the total moved: from 10 to 6 and back to 10
// says nothing. The depth is 0 by then, so listeners read the new totals.
void VirtualCoinManager::ChangeBatch::Dispose() {
    if (!std::exchange(isOpen_, false) || version_ != resetVersion) return;
    if (--registry.batchDepth == 0 && registry.total.all != registry.batchBaseline.all) NotifyCoinChanged();
}

VirtualCoinManager::ChangeBatch VirtualCoinManager::BeginChangeBatch() {
    // A nested batch keeps the baseline of the outer one.
    if (registry.batchDepth++ == 0) registry.batchBaseline = registry.total;
    return ChangeBatch(resetVersion);
}

std::int32_t VirtualCoinManager::CreateSourceKey() {
    // Counting starts above the storage key and isn't reset by Clear, so keys handed out earlier
    // don't come back.
    static std::int32_t lastKey = StorageTotalSourceKey;
    do ++lastKey;
    while (Contains(lastKey));
    return lastKey;
}

// A key that is taken keeps its value, and the call returns false.
bool VirtualCoinManager::Register(std::int32_t sourceKey, std::int32_t coinValue, std::int32_t sourceOwnerId,
                                  CoinOrigin origin) {
    if (!registry.sources.emplace(sourceKey, Source{coinValue, sourceOwnerId, origin}).second) return false;
    registry.total.Add(origin, coinValue);
    NotifyCoinChanged();
    return true;
}

// Returns whether the value changed. A new owner alone is stored without a notice, and a value
// below 1 removes the source.
bool VirtualCoinManager::SetSourceValue(std::int32_t sourceKey, std::int32_t coinValue,
                                        std::int32_t sourceOwnerId, CoinOrigin origin) {
    if (coinValue < 1) return Unregister(sourceKey);
    const auto found = registry.sources.find(sourceKey);
    if (found == registry.sources.end()) return Register(sourceKey, coinValue, sourceOwnerId, origin);
    Source& source = found->second;
    source.ownerId = sourceOwnerId;
    if (source.value == coinValue) return false;
    // Books the difference: from 7 to 4 adds -3, under the origin with which the source was
    // registered.
    registry.total.Add(source.origin, std::int64_t{coinValue} - std::exchange(source.value, coinValue));
    NotifyCoinChanged();
    return true;
}

bool VirtualCoinManager::Unregister(std::int32_t sourceKey) {
    const auto removed = registry.sources.extract(sourceKey);
    if (!removed) return false;
    // Widened before the minus, because the lowest 32-bit value has no positive counterpart in 32
    // bits.
    registry.total.Add(removed.mapped().origin, -std::int64_t{removed.mapped().value});
    NotifyCoinChanged();
    return true;
}

bool VirtualCoinManager::Contains(std::int32_t sourceKey) {
    return registry.sources.contains(sourceKey);
}

std::int32_t VirtualCoinManager::GetVirtualCoinByOwner(std::int32_t sourceOwnerId) {
    if (sourceOwnerId == 0) return 0;
    std::int64_t sum = 0;
    for (const auto& [key, source] : registry.sources)
        if (source.ownerId == sourceOwnerId) sum += source.value;
    return ClampToInt32(sum);
}

bool VirtualCoinManager::RegisterStorageAsset(std::int32_t sourceKey, std::int32_t fullCoinValue) {
    if (!registry.storageSources.emplace(sourceKey, fullCoinValue).second) return false;
    RecalculateStorageCoins();
    GameLog::LogFormat("[VirtualCoin] 仓库资产注册: key={0}, fullValue={1}, ratio={2}", sourceKey,
                       fullCoinValue, registry.storageAssetRatio);
    return true;
}

bool VirtualCoinManager::UnregisterStorageAsset(std::int32_t sourceKey) {
    if (registry.storageSources.erase(sourceKey) == 0) return false;
    RecalculateStorageCoins();
    GameLog::LogFormat("[VirtualCoin] 仓库资产注销: key={0}", sourceKey);
    return true;
}

void VirtualCoinManager::SetStorageAssetRule(float ratio, std::int32_t maxCount) {
    registry.storageAssetRatio = Clamp01(ratio);
    // Kept at 0 or more, because RecalculateStorageCoins casts it to an unsigned size.
    registry.storageAssetMaxCount = std::max(0, maxCount);
    RecalculateStorageCoins();
}

void VirtualCoinManager::SetStorageAssetRatio(float ratio) {
    SetStorageAssetRule(ratio, registry.storageAssetMaxCount);
}

// The most valuable assets count, up to the maximum, and each share is rounded down by itself.
// Values of 10, 7 and 5 with a ratio of 0.5 and a maximum of 2 give 5 + 3 = 8. A sum of 0 leaves
// no storage source.
void VirtualCoinManager::RecalculateStorageCoins() {
    Unregister(StorageTotalSourceKey);

    std::vector<std::int32_t> values;
    for (const auto& [key, value] : registry.storageSources) values.push_back(value);
    std::ranges::sort(values, std::greater());
    values.resize(std::min(values.size(), static_cast<std::size_t>(registry.storageAssetMaxCount)));

    std::int64_t sum = 0;
    for (const std::int32_t value : values)
        sum += FloorToInt(registry.storageAssetRatio * static_cast<float>(value));
    if (sum > 0) SetSourceValue(StorageTotalSourceKey, ClampToInt32(sum));
}

float VirtualCoinManager::StorageAssetRatio() {
    return registry.storageAssetRatio;
}

std::int32_t VirtualCoinManager::StorageAssetMaxCount() {
    return registry.storageAssetMaxCount;
}

// The live total, also inside a batch, unlike the two purse reads below.
std::int32_t VirtualCoinManager::TotalVirtualCoin() {
    return ClampToInt32(registry.total.all);
}

std::int32_t VirtualCoinManager::EffectiveCoin() {
    return PurseWith(CountedTotals().all);
}

std::int32_t VirtualCoinManager::EffectiveCoinWithoutArmor() {
    return PurseWith(CountedTotals().all - CountedTotals().ofArmor);
}

void VirtualCoinManager::Clear() {
    // This also sets the batch depth to 0; the new version keeps batches that are still open from
    // lowering it further. Listeners are dropped and must subscribe again.
    registry = {};
    ++resetVersion;
    OnVirtualCoinChanged.Clear();
}

}  // namespace game
