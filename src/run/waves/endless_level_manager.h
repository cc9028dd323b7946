#pragma once

#include "core/scene/singleton.h"
#include "run/waves/round_runtime_resolver.h"

namespace game {

// Keeps the rounds of a run, each resolved when it is first asked for, and the enemy traits chosen for them.
// It sits on the level object.
class EndlessLevelManager : public Singleton<EndlessLevelManager> {
public:
    // By round; none where the tags are not chosen yet.
    using WaveTagLists = std::vector<std::optional<std::vector<RandomTagData>>>;

    void Init(Ref<EnemySpawnDataPerLevel> level);
    void ResetRuntimeState();

    // The run goes on beyond the finite rounds.
    bool IsEndlessMode() const { return isEndlessMode_; }
    bool HasFiniteEnd() const { return !isEndlessMode_; }
    std::int32_t FiniteRoundCount() const;
    // Rounds are resolved anew afterwards; their tags stay.
    void EnableEndlessMode() { ApplyEndlessMode(true); }
    void ApplyEndlessMode(bool isEndless);

    // Null for a round that the run doesn't have, and before Init.
    RoundRuntimeDataPtr GetRoundData(std::int32_t roundIndex);
    // Before the first round it gives the first.
    RoundRuntimeDataPtr GetCurrentRoundData(std::int32_t roundIndex);
    std::string GetRoundDisplayText(std::int32_t roundIndex, std::int32_t roundCount);
    std::string GetRoundDisplayText(std::int32_t roundIndex);
    void InvalidateRoundRuntimeCache(bool clearWaveTags);

    std::vector<RandomTagData> GetWaveTagData(std::int32_t roundIndex, std::int32_t runSeed);
    std::vector<RandomTagData> GetWaveTagData(std::int32_t roundIndex);
    WaveTagLists& WaveTagDatas() { return waveTagDatas_; }
    void SetWaveTagDatas(WaveTagLists lists) { waveTagDatas_ = std::move(lists); }
    // Drops the lists from that round on, so that they are chosen again. Forced tags stay.
    static void InvalidatePreviewTagsAfterTokenChange(WaveTagLists& lists, std::int32_t firstRound);
    // For the developer console: every enemy of the round gets this tag.
    bool TryReplaceWaveEnemyTag(std::int32_t roundIndex, std::string_view tagId);

    // In the order of their rounds.
    std::vector<RoundRuntimeDataSnapshot> GetRoundRuntimeCacheSnapshots() const;
    void RestoreRuntimeState(bool isEndless, std::span<const RoundRuntimeDataSnapshot> snapshots);
    void RestoreRoundRuntimeCacheSnapshots(std::span<const RoundRuntimeDataSnapshot> snapshots);

private:
    std::optional<RoundRuntimeBuildPipeline> roundRuntimeBuildPipeline_;
    std::map<std::int32_t, RoundRuntimeDataPtr> roundRuntimeCache_;
    WaveTagLists waveTagDatas_;
    bool isEndlessMode_ = false;
};

}  // namespace game
