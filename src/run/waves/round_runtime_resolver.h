#pragma once

#include "core/vocabulary/item_tag.h"
#include "run/waves/round_runtime_data.h"

namespace game {

// Makes the rounds of a level. A finite round is a copy of its wave; endless ones grow out of the last wave.
// An "endless round" here counts from 1, for the first one after the finite rounds.
class RoundRuntimeResolver {
public:
    using OwnedTokenTags = std::optional<std::vector<EItemTag>>;

    static constexpr std::int32_t EndlessCycleLength = 3;
    static constexpr std::int32_t EndlessLootRarityCycleStartRoundIndex = 9;
    static constexpr std::int32_t EndlessLootRarityCycleLength = 3;
    static constexpr std::int32_t EndlessBossCycleLength = 6;
    static constexpr std::int32_t EndlessPointCountStep = 3;
    static constexpr std::int32_t EndlessAttackGrowthWaveStep = 3;
    static constexpr float EndlessEnemyAttackGrowthPerStep = 2;
    static constexpr float EndlessEnemySpeedGrowthPerRound = 0.05f;
    static constexpr float EndlessHealthGrowthPerRound = 1.75f;
    static constexpr float NoConnectorEndlessHealthGrowthPerRound = 1.3f;
    static constexpr float EndlessEnemyMassGrowthPerRound = 1.35f;

    explicit RoundRuntimeResolver(Ref<EnemySpawnDataPerLevel> level) : level_(std::move(level)) {}

    std::int32_t FiniteRoundCount() const;
    // Each gives null for a round that the level doesn't have.
    RoundRuntimeDataPtr Resolve(std::int32_t roundIndex, bool isEndless) const;
    RoundRuntimeDataPtr ResolveFiniteRound(std::int32_t roundIndex, bool isEndless) const;
    RoundRuntimeDataPtr ResolveEndlessRound(std::int32_t roundIndex) const;

    static bool IsBossPoint(const EnemySpawnDataPerPoint& point) { return point.ID.starts_with('B'); }
    static bool ContainsBossPoint(std::span<const EnemySpawnDataPerPoint> points);
    float GetFiniteHealthFactor(std::int32_t roundIndex) const;
    float GetEndlessHealthFactor(std::int32_t endlessRound) const;
    static float GetEndlessHealthGrowthMultiplier(std::int32_t endlessRound);
    static float GetEndlessEnemyAttackFactor(std::int32_t endlessRound);
    static float GetEndlessEnemySpeedFactor(std::int32_t endlessRound);
    static float GetEndlessEnemyMassFactor(std::int32_t endlessRound);
    std::vector<float> GetEndlessLootRarityDistribution(std::int32_t endlessRound) const;
    // The point gets more enemies in the same span of time. Boss points stay as they are.
    static void ApplyEndlessSpawnDensity(EnemySpawnDataPerPoint& point, std::int32_t endlessRound);
    std::string BuildRoundDisplayText(std::int32_t roundIndex, bool isEndlessRound) const;

    // The same seed, round and tokens always give the same tags.
    static std::vector<RandomTagData> CreateSelectedTags(const RoundRuntimeData* round,
                                                         std::int32_t roundIndex, std::int32_t runSeed,
                                                         const OwnedTokenTags& owned);
    static std::vector<RandomTagData> BuildAvailableTagPool(std::span<const RandomTagData> pool,
                                                            const OwnedTokenTags& owned);
    static std::uint32_t CreateDeterministicSeed(std::int32_t runSeed, std::int32_t roundIndex,
                                                 std::uint32_t salt);

private:
    const EnemySpawnDataPerWave* TryGetWave(std::int32_t index) const;

    Ref<EnemySpawnDataPerLevel> level_;
};

// Resolves a round, then lets the run's difficulty rewrite it.
class RoundRuntimeBuildPipeline {
public:
    explicit RoundRuntimeBuildPipeline(Ref<EnemySpawnDataPerLevel> level) : resolver_(std::move(level)) {}

    std::int32_t FiniteRoundCount() const { return resolver_.FiniteRoundCount(); }
    RoundRuntimeDataPtr Build(std::int32_t roundIndex, bool isEndless) const;
    // Without the difficulty's changes.
    std::optional<std::vector<float>> GetLootRarityDistribution(std::int32_t roundIndex,
                                                                bool isEndless) const;

private:
    RoundRuntimeResolver resolver_;
};

}  // namespace game
