#pragma once

#include "core/scene/singleton.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"

#include <string>

namespace game {

class EnemyBase;
struct RunDifficultySnapshot;

// The wallet of crystals. In a run it counts what the run has earned; in the camp it is the saved balance.
class CurrencyManager : public Singleton<CurrencyManager> {
public:
    // Counted from 1.
    static constexpr std::int32_t EndlessDropDecayStartRound = 12;
    static constexpr float EndlessDropDecayPerWave = 0.02f;
    static constexpr float EndlessMinDropChance = 0.02f;

    static Event<std::int32_t> OnUpdateCurrency;

    // The least and the most that the balance can be.
    Vector2Int currencyRange{0, 9999};
    float dropChance = 0.2f;
    std::int32_t dropAmount = 1;

    std::int32_t Currency() const { return currency_; }
    bool CheckCurrency(std::int32_t amount) const { return currency_ >= amount; }

    void SetCurrency(std::int32_t value) { Store(value); }
    void GetCurrency(std::int32_t amount) { Store(std::int64_t{currency_} + amount); }
    void UpdateDisplayCurrency(std::int32_t amount) { GetCurrency(amount); }
    // Doesn't test whether the player can pay.
    void ConsumeCurrency(std::int32_t amount) { Store(std::int64_t{currency_} - amount); }
    // The wallet changes as each pickup arrives.
    void GetCurrencyWithAnimation(Vector3 position, std::int32_t amount);
    // Credits what is still on its way, so that a checkpoint or the settlement misses no crystal.
    void CreditPickupsInFlight();

    static void CallUpdateCurrency(std::int32_t balance);

    float GetCurrentDropChance() const;
    // `round` counts from 0.
    static float ResolveDropChance(float baseChance, bool isEndless, std::int32_t round,
                                   const RunDifficultySnapshot* snapshot);

    void OnEnable() override;
    void OnDisable() override;

private:
    void Store(std::int64_t requested);
    void OnEnemyDead(EnemyBase* enemy, const std::string& sourceId);

    std::int32_t currency_ = 0;
};

}  // namespace game
