/*
 * Resolves the rounds of a run on demand and keeps them by index, next to a list of chosen tags
 * for each round. Init has to come first, since without the pipeline GetRoundData gives null, and
 * the display texts and tag choices build on it. Switching endless mode empties the round cache
 * but keeps the tags. Snapshots carry the cached rounds out and back in, with their loot
 * distribution brought up to date on the way.
 */
#include "run/waves/endless_level_manager.h"

#include "catalog/black_board/game_black_board.h"
#include "engine/registry/register.h"
#include "run/modes/difficulty_manager.h"
#include "save/save_manager.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(EndlessLevelManager);

RoundRuntimeDataPtr RoundRuntimeBuildPipeline::Build(std::int32_t roundIndex, bool isEndless) const {
    RoundRuntimeDataPtr round = resolver_.Resolve(roundIndex, isEndless);
    DifficultyManager* difficulty = DifficultyManager::TryGetExisting();
    return difficulty ? difficulty->BuildRoundRuntimeData(round) : round;
}

// Asks the resolver alone, without the difficulty step that Build adds.
std::optional<std::vector<float>> RoundRuntimeBuildPipeline::GetLootRarityDistribution(
    std::int32_t roundIndex, bool isEndless) const {
    const RoundRuntimeDataPtr round = resolver_.Resolve(roundIndex, isEndless);
    if (!round) return std::nullopt;
    return round->LootRarityDistribution();
}

void EndlessLevelManager::Init(Ref<EnemySpawnDataPerLevel> level) {
    roundRuntimeBuildPipeline_.emplace(std::move(level));
    ResetRuntimeState();
}

void EndlessLevelManager::ResetRuntimeState() {
    isEndlessMode_ = false;
    InvalidateRoundRuntimeCache(true);
}

std::int32_t EndlessLevelManager::FiniteRoundCount() const {
    return roundRuntimeBuildPipeline_ ? roundRuntimeBuildPipeline_->FiniteRoundCount() : 0;
}

// The cache goes because the mode is an input of Build, so the same index may now resolve
// differently.
void EndlessLevelManager::ApplyEndlessMode(bool isEndless) {
    isEndlessMode_ = isEndless;
    InvalidateRoundRuntimeCache(false);
}

void EndlessLevelManager::InvalidateRoundRuntimeCache(bool clearWaveTags) {
    roundRuntimeCache_.clear();
    if (clearWaveTags) waveTagDatas_.clear();
}

RoundRuntimeDataPtr EndlessLevelManager::GetRoundData(std::int32_t roundIndex) {
    if (roundIndex < 0 || !roundRuntimeBuildPipeline_) return nullptr;
    // A cached round is returned as it was built, so a later change of difficulty shows only after
    // the cache is cleared.
    if (const auto cached = roundRuntimeCache_.find(roundIndex); cached != roundRuntimeCache_.end())
        return cached->second;
    RoundRuntimeDataPtr round = roundRuntimeBuildPipeline_->Build(roundIndex, isEndlessMode_);
    // A null result isn't kept, so that round is tried again at the next call.
    if (round) roundRuntimeCache_[roundIndex] = round;
    return round;
}

RoundRuntimeDataPtr EndlessLevelManager::GetCurrentRoundData(std::int32_t roundIndex) {
    return GetRoundData(std::max(0, roundIndex));
}

std::string EndlessLevelManager::GetRoundDisplayText(std::int32_t roundIndex, std::int32_t roundCount) {
    const RoundRuntimeDataPtr round = GetRoundData(roundIndex);
    if (round && !round->RoundDisplayText().empty()) return round->RoundDisplayText();
    // Indices start at 0 but are shown from 1: index 0 of 20 gives "1/20".
    return Format("{0}/{1}", roundIndex + 1, roundCount);
}

std::string EndlessLevelManager::GetRoundDisplayText(std::int32_t roundIndex) {
    // With no finite rounds the round stands as its own total, so index 4 gives "5/5".
    return GetRoundDisplayText(roundIndex, FiniteRoundCount() > 0 ? FiniteRoundCount() : roundIndex + 1);
}

std::vector<RandomTagData> EndlessLevelManager::GetWaveTagData(std::int32_t roundIndex,
                                                               std::int32_t runSeed) {
    if (roundIndex < 0) return {};
    const auto index = static_cast<std::size_t>(roundIndex);
    // An empty list that is present counts as chosen; only an unset entry leads to a new choice.
    if (index < waveTagDatas_.size() && waveTagDatas_[index]) return *waveTagDatas_[index];
    const RoundRuntimeDataPtr round = GetRoundData(roundIndex);
    std::vector<RandomTagData> tags = RoundRuntimeResolver::CreateSelectedTags(
        round.get(), roundIndex, runSeed, GameBlackBoard::ResolveOwnedEnemyTagTokenTags());
    // Rounds in between stay unset: storing index 5 in a list of two leaves 2 to 4 without a
    // choice.
    if (waveTagDatas_.size() <= index) waveTagDatas_.resize(index + 1);
    waveTagDatas_[index] = tags;
    return tags;
}

std::vector<RandomTagData> EndlessLevelManager::GetWaveTagData(std::int32_t roundIndex) {
    SaveManager* saves = SaveManager::TryGetExisting();
    // Without a save manager the seed comes from the round, so asking again gives the same one.
    return GetWaveTagData(roundIndex, saves ? saves->EnsureSingleRunRandomSeed() : roundIndex + 1);
}

void EndlessLevelManager::InvalidatePreviewTagsAfterTokenChange(WaveTagLists& lists,
                                                                std::int32_t firstRound) {
    // A single forced tag keeps its whole list. A negative start counts as 0.
    for (auto i = static_cast<std::size_t>(std::max(0, firstRound)); i < lists.size(); ++i)
        if (lists[i] && std::ranges::none_of(*lists[i], &RandomTagData::ForceApplyByDebug)) lists[i].reset();
}

bool EndlessLevelManager::TryReplaceWaveEnemyTag(std::int32_t roundIndex, std::string_view tagId) {
    // Also turns away negative indices, which the cast below relies on.
    if (!GetRoundData(roundIndex)) return false;
    const auto index = static_cast<std::size_t>(roundIndex);
    if (waveTagDatas_.size() <= index) waveTagDatas_.resize(index + 1);
    // Replaces the round's whole list. The force flag is what lets it outlast
    // InvalidatePreviewTagsAfterTokenChange.
    waveTagDatas_[index] = std::vector<RandomTagData>{
        {.TagID = std::string(tagId), .weight = 1, .Probability = 100, .ForceApplyByDebug = true}};
    return true;
}

std::vector<RoundRuntimeDataSnapshot> EndlessLevelManager::GetRoundRuntimeCacheSnapshots() const {
    std::vector<RoundRuntimeDataSnapshot> snapshots;
    // Holds only rounds that are cached by now, not the whole level.
    for (const auto& [index, round] : roundRuntimeCache_) snapshots.push_back(round->CreateSnapshot());
    return snapshots;
}

void EndlessLevelManager::RestoreRuntimeState(bool isEndless,
                                              std::span<const RoundRuntimeDataSnapshot> snapshots) {
    // Set first, because restoring the rounds reads it to tell endless ones apart.
    isEndlessMode_ = isEndless;
    RestoreRoundRuntimeCacheSnapshots(snapshots);
}

void EndlessLevelManager::RestoreRoundRuntimeCacheSnapshots(
    std::span<const RoundRuntimeDataSnapshot> snapshots) {
    roundRuntimeCache_.clear();
    for (RoundRuntimeDataSnapshot snapshot : snapshots) {
        // Saved endless rounds follow today's loot rule, whatever they were saved with.
        const bool isEndless = isEndlessMode_ && snapshot.RoundIndex >= FiniteRoundCount();
        // With 20 finite rounds in endless mode, index 20 is the first to have its loot replaced;
        // index 19 keeps its saved list unless that is empty. If the resolver has no answer, the
        // saved list stays.
        if (roundRuntimeBuildPipeline_ && (isEndless || snapshot.LootRarityDistribution.empty()))
            if (auto loot =
                    roundRuntimeBuildPipeline_->GetLootRarityDistribution(snapshot.RoundIndex, isEndless))
                snapshot.LootRarityDistribution = std::move(*loot);
        roundRuntimeCache_[snapshot.RoundIndex] = RoundRuntimeData::FromSnapshot(snapshot);
    }
}

}  // namespace game
