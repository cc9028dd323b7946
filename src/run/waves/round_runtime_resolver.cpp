/*
 * Works out what a round holds from the level's waves and the round's index, and picks its enemy
 * tags. Indexes inside the level give a copy of their wave; later ones, in an endless run, are
 * built from the last wave with growing counts and factors. Both paths fill a snapshot and wrap it
 * in RoundRuntimeData, whose constructor supplies the point keys. Choosing tags is a separate step
 * on the resolved round. No result is cached: health growth and tag availability read the
 * GameBlackBoard that exists at the time of the call.
 */
#include "run/waves/round_runtime_resolver.h"

#include "catalog/black_board/game_black_board.h"
#include "engine/base/exact_math.h"
#include "engine/base/format.h"
#include "engine/base/random.h"
#include "engine/base/text.h"

#include <algorithm>
#include <limits>

namespace game {
namespace {

// Goes into the seed of the tag draw, so changing it changes the tags that a given run seed and
// round produce.
constexpr std::uint32_t kTagChoiceSalt = 0x51F15EED;

// Very late rounds stop growing: an infinite factor could be neither saved nor multiplied.
float Finite(float factor) {
    return std::min(factor, std::numeric_limits<float>::max());
}

// Zero or negative steps give a factor of 1. With growth 1.35, two steps give 1.8225.
float Grown(float growth, std::int32_t steps) {
    return Finite(exact::Pow(growth, std::max(0, steps)));
}

std::int32_t WeightOf(const RandomTagData& tag) {
    return std::max(0, tag.weight);
}

// Walks the running sum of weights until it reaches the target. With weights 1, 3 and 6, a target
// of 3.5 passes the sum 1 and stops at the sum 4, index 1. If float rounding leaves the target
// above the full sum, the last tag is taken. The pool must not be empty, or the final index would
// wrap.
std::size_t IndexAtWeight(std::span<const RandomTagData> pool, float target) {
    float sum = 0;
    for (std::size_t i = 0; i < pool.size(); ++i) {
        sum += static_cast<float>(WeightOf(pool[i]));
        if (sum >= target) return i;
    }
    return pool.size() - 1;
}

}  // namespace

std::int32_t RoundRuntimeResolver::FiniteRoundCount() const {
    return level_ ? static_cast<std::int32_t>(level_->Waves.size()) : 0;
}

// The range check lets callers pass FiniteRoundCount() - 1 even for a level without waves: -1
// gives null.
const EnemySpawnDataPerWave* RoundRuntimeResolver::TryGetWave(std::int32_t index) const {
    if (index < 0 || index >= FiniteRoundCount()) return nullptr;
    return level_->Waves[static_cast<std::size_t>(index)].Get();
}

RoundRuntimeDataPtr RoundRuntimeResolver::Resolve(std::int32_t roundIndex, bool isEndless) const {
    if (roundIndex < 0 || !level_) return nullptr;
    // Past the last wave only an endless run goes on. Otherwise the index falls through to
    // ResolveFiniteRound, which finds no wave and gives null.
    if (isEndless && roundIndex >= FiniteRoundCount()) return ResolveEndlessRound(roundIndex);
    return ResolveFiniteRound(roundIndex, isEndless);
}

RoundRuntimeDataPtr RoundRuntimeResolver::ResolveFiniteRound(std::int32_t roundIndex, bool isEndless) const {
    const EnemySpawnDataPerWave* wave = TryGetWave(roundIndex);
    if (!wave) return nullptr;
    RoundRuntimeDataSnapshot round;
    round.RoundIndex = roundIndex;
    round.Points = wave->Points;
    round.Night = wave->Night;
    round.Coins = wave->Coins;
    round.LootRarityDistribution = wave->LootRarityDistribution;
    round.ShopRarityDistribution = wave->ShopRarityDistribution;
    round.DistributionList = wave->DistributionList;
    round.PickTagNum = wave->PickTagNum;
    round.TagPool = wave->TagPool;
    round.HealthFactor = GetFiniteHealthFactor(roundIndex);
    // The last finite round is a boss wave even when none of its points is a boss.
    round.IsBossWave = roundIndex == FiniteRoundCount() - 1 || ContainsBossPoint(wave->Points);
    round.HasFiniteEnd = !isEndless;
    // The early rounds of an endless run still show the finite total, such as "3/12"; only
    // HasFiniteEnd tells the two kinds of run apart.
    round.RoundDisplayText = BuildRoundDisplayText(roundIndex, false);
    return std::make_shared<RoundRuntimeData>(round);
}

RoundRuntimeDataPtr RoundRuntimeResolver::ResolveEndlessRound(std::int32_t roundIndex) const {
    const EnemySpawnDataPerWave* model = TryGetWave(FiniteRoundCount() - 1);
    if (!model) return nullptr;
    // With 12 waves, index 12 is endless round 1 and index 17 is endless round 6. Resolve comes
    // here only with indexes at or past the finite count, so the number is at least 1.
    const std::int32_t endlessRound = roundIndex - FiniteRoundCount() + 1;
    RoundRuntimeDataSnapshot round;
    round.RoundIndex = roundIndex;
    round.IsBossWave = endlessRound % EndlessBossCycleLength == 0;
    // Boss points of the last wave are dropped except in every sixth endless round. The density is
    // applied to the copy that emplace_back returns, so the level's own wave stays unchanged.
    for (const EnemySpawnDataPerPoint& point : model->Points)
        if (round.IsBossWave || !IsBossPoint(point))
            ApplyEndlessSpawnDensity(round.Points.emplace_back(point), endlessRound);
    // Every third endless round is a night, which includes each boss wave, as 6 is a multiple of
    // 3. Other rounds keep an empty tag pool and a PickTagNum of 0, so CreateSelectedTags gives
    // them no tags.
    round.Night = endlessRound % EndlessCycleLength == 0;
    if (round.Night) {
        round.DistributionList = model->DistributionList;
        round.TagPool = model->TagPool;
        round.PickTagNum = model->PickTagNum;
    }
    round.Coins = model->Coins;
    round.LootRarityDistribution = GetEndlessLootRarityDistribution(endlessRound);
    round.ShopRarityDistribution = model->ShopRarityDistribution;
    round.HealthFactor = GetEndlessHealthFactor(endlessRound);
    round.EnemyAttackFactor = GetEndlessEnemyAttackFactor(endlessRound);
    round.EnemySpeedFactor = GetEndlessEnemySpeedFactor(endlessRound);
    round.EnemyMassFactor = GetEndlessEnemyMassFactor(endlessRound);
    round.RoundDisplayText = BuildRoundDisplayText(roundIndex, true);
    return std::make_shared<RoundRuntimeData>(round);
}

bool RoundRuntimeResolver::ContainsBossPoint(std::span<const EnemySpawnDataPerPoint> points) {
    return std::any_of(points.begin(), points.end(), IsBossPoint);
}

float RoundRuntimeResolver::GetFiniteHealthFactor(std::int32_t roundIndex) const {
    // The factor list has its own length and may be shorter than Waves; a round without an entry
    // gets 1.
    if (!level_ || roundIndex < 0 || roundIndex >= std::ssize(level_->DifficultyWaveFactor)) return 1;
    return level_->DifficultyWaveFactor[static_cast<std::size_t>(roundIndex)];
}

float RoundRuntimeResolver::GetEndlessHealthFactor(std::int32_t endlessRound) const {
    // Both parts can be finite while their product is not, so the product is capped again.
    return Finite(GetFiniteHealthFactor(FiniteRoundCount() - 1) *
                  GetEndlessHealthGrowthMultiplier(endlessRound));
}

float RoundRuntimeResolver::GetEndlessHealthGrowthMultiplier(std::int32_t endlessRound) {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    // Without a board the steeper standard growth applies.
    const bool isGentle = board && board->GetGameMode() == EGameMode::NoConnector;
    return Grown(isGentle ? NoConnectorEndlessHealthGrowthPerRound : EndlessHealthGrowthPerRound,
                 endlessRound);
}

float RoundRuntimeResolver::GetEndlessEnemyAttackFactor(std::int32_t endlessRound) {
    // Integer division makes this grow in steps: endless rounds 1 and 2 give 1, rounds 3 to 5 give
    // 2, and round 6 gives 4.
    return Grown(EndlessEnemyAttackGrowthPerStep, endlessRound / EndlessAttackGrowthWaveStep);
}

float RoundRuntimeResolver::GetEndlessEnemySpeedFactor(std::int32_t endlessRound) {
    // Speed grows by addition, not by powers: endless round 10 gives 1.5.
    return 1 + EndlessEnemySpeedGrowthPerRound * static_cast<float>(std::max(0, endlessRound));
}

float RoundRuntimeResolver::GetEndlessEnemyMassFactor(std::int32_t endlessRound) {
    return Grown(EndlessEnemyMassGrowthPerRound, endlessRound);
}

std::vector<float> RoundRuntimeResolver::GetEndlessLootRarityDistribution(std::int32_t endlessRound) const {
    std::int32_t index = FiniteRoundCount() - 1;
    // Only a level with at least 12 waves has the whole cycle. Endless rounds 1, 2 and 3 then use
    // waves 9, 10 and 11, and round 4 returns to wave 9. Shorter levels repeat the last wave's
    // distribution.
    if (FiniteRoundCount() >= EndlessLootRarityCycleStartRoundIndex + EndlessLootRarityCycleLength)
        index = EndlessLootRarityCycleStartRoundIndex +
                std::max(0, endlessRound - 1) % EndlessLootRarityCycleLength;
    const EnemySpawnDataPerWave* wave = TryGetWave(index);
    return wave ? wave->LootRarityDistribution : std::vector<float>();
}

void RoundRuntimeResolver::ApplyEndlessSpawnDensity(EnemySpawnDataPerPoint& point,
                                                    std::int32_t endlessRound) {
    if (IsBossPoint(point)) return;
    const std::int32_t before = point.Count;
    point.Count = AddSaturating(before, MultiplySaturating(EndlessPointCountStep, endlessRound));
    // Count times Interval stays the same: 10 enemies at interval 2 in endless round 2 become 16
    // at 1.25, both 20. A point that had no enemies keeps its interval, since scaling by 0 would
    // erase it.
    if (before >= 1 && point.Count >= 1)
        point.Interval = point.Interval * static_cast<float>(before) / static_cast<float>(point.Count);
}

std::string RoundRuntimeResolver::BuildRoundDisplayText(std::int32_t roundIndex, bool isEndlessRound) const {
    return isEndlessRound ? Format("{0}/∞", roundIndex + 1)
                          : Format("{0}/{1}", roundIndex + 1, FiniteRoundCount());
}

std::vector<RandomTagData> RoundRuntimeResolver::CreateSelectedTags(const RoundRuntimeData* round,
                                                                    std::int32_t roundIndex,
                                                                    std::int32_t runSeed,
                                                                    const OwnedTokenTags& owned) {
    if (!round || round->PickTagNum() <= 0) return {};
    std::vector<RandomTagData> pool = BuildAvailableTagPool(round->TagPool(), owned);
    std::int64_t total = 0;
    for (const RandomTagData& tag : pool) total += WeightOf(tag);

    // The seed uses the roundIndex argument, not the round's own index, so callers must pass the
    // matching one to get repeatable tags.
    Random random(CreateDeterministicSeed(runSeed, roundIndex, kTagChoiceSalt));
    const std::size_t count = std::min(static_cast<std::size_t>(round->PickTagNum()), pool.size());
    std::vector<RandomTagData> chosen;
    // Draws without putting back: each chosen tag leaves the pool and the total, so no entry is
    // chosen twice. When only tags of weight 0 remain the loop ends, and the result can be shorter
    // than PickTagNum.
    while (chosen.size() < count && total > 0) {
        const auto target = static_cast<float>(random.UnitDouble() * static_cast<double>(total));
        const auto picked = pool.begin() + static_cast<std::ptrdiff_t>(IndexAtWeight(pool, target));
        // The weight must be read before the erase, which invalidates the iterator.
        total -= WeightOf(*picked);
        chosen.push_back(*picked);
        pool.erase(picked);
    }
    return chosen;
}

std::vector<RandomTagData> RoundRuntimeResolver::BuildAvailableTagPool(std::span<const RandomTagData> pool,
                                                                       const OwnedTokenTags& owned) {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    std::vector<RandomTagData> available = RoundRuntimeData::CloneTagPool(pool);
    // Without a board only tags with blank IDs are removed. Filtering comes before the weights are
    // summed, so unavailable tags take no share of the draw.
    std::erase_if(available, [&](const RandomTagData& tag) {
        return IsBlank(tag.TagID) || (board && !board->IsEnemyTagAvailableByOwnedTokenTags(tag.TagID, owned));
    });
    return available;
}

std::uint32_t RoundRuntimeResolver::CreateDeterministicSeed(std::int32_t runSeed, std::int32_t roundIndex,
                                                            std::uint32_t salt) {
    // Unsigned arithmetic wraps by definition, so negative seeds work too. Adding 1 to the index
    // keeps round 0 from dropping the multiplier.
    std::uint32_t hash = (static_cast<std::uint32_t>(runSeed) ^ 0x9E3779B9u) +
                         (static_cast<std::uint32_t>(roundIndex) + 1) * 0x85EBCA6Bu;
    hash ^= salt;
    hash ^= hash >> 16;
    hash *= 0x7FEB352Du;
    hash ^= hash >> 15;
    hash *= 0x846CA68Bu;
    // The mask clears the top bit and the shifted half reaches only the low 16 bits, so the result
    // stays below 2^31.
    return (hash & 0x7FFFFFFFu) ^ (hash >> 16);
}

}  // namespace game
