#pragma once

#include "core/vocabulary/item_tag.h"
#include "engine/scene/routine.h"
#include "run/waves/round_runtime_data.h"

#include <unordered_map>

namespace game {

class EnemyBase;

// Releases the enemies of one spawn point of the running wave.
class EnmeyPointSpawner {
public:
    explicit EnmeyPointSpawner(const EnemySpawnDataPerPoint& point) : spawnData_(&point) {}

    const EnemySpawnDataPerPoint& SpawnData() const { return *spawnData_; }
    std::int32_t Released() const { return counter_; }
    bool IsFinished() const { return counter_ >= spawnData_->Count; }
    // Lets time pass, and answers how many enemies fall due. They count as released.
    std::int32_t Advance(float seconds);
    void RestoreProgress(float elapsedSeconds, std::int32_t released);

private:
    const EnemySpawnDataPerPoint* spawnData_;
    float timer_ = 0;
    std::int32_t counter_ = 0;
    // The point's wait is over.
    bool isRunning_ = false;
};

// Runs the wave of a round: spawns its enemies on an ellipse round the level's centre, counts the kills, and
// asks the level for the clear. It sits on the level object.
class WaveManager : public Component {
public:
    static constexpr float CombatStartDelay = 1;

    // The ellipse's upright half axis is `radius`, its level one `width` / 2 + `radius`.
    float radius = 9.2f;
    float width = 10;
    // The traits chosen for this round.
    std::vector<RandomTagData> selectTags;

    // Draws the round's random directions; they hold until the next call.
    void SetWaveData(RoundRuntimeDataPtr round);
    // For another form of the same round: what was drawn still holds.
    void ExchangeWaveData(RoundRuntimeDataPtr round) { waveData_ = std::move(round); }
    const RoundRuntimeDataPtr& CurrentWaveData() const { return waveData_; }
    // As a checkpoint keeps it: with the directions that were drawn and nothing else to draw, since the
    // player has built his board for them.
    RoundRuntimeDataSnapshot CreateSnapshot(const RoundRuntimeData& round) const;
    // A running wave goes on with the new points from where it stands.
    void RefreshCurrentWaveData(RoundRuntimeDataPtr round, std::vector<RandomTagData> tags);
    // The pools grow to what the round needs over the following frames.
    void PrewarmEnemyPoolsAsync(const RoundRuntimeDataPtr& round);

    void StartWave();
    void StopWave();
    // Asks the level for the clear, which it commits late in the frame through CommitWaveClear.
    void EndWave(bool forced = false);
    void CommitWaveClear(bool forced);
    bool IsWaveRunning() const { return isWaveStart_; }
    bool IsClearCandidate() const { return isWaveStart_ && killedCounter_ >= totalCount_; }
    std::int32_t TotalCount() const { return totalCount_; }
    std::int32_t KilledCount() const { return killedCounter_; }

    // Where the last counted enemy fell: the round's chests land there.
    Vector3 LastSpawnPosition() const { return lastSpawnPosition_; }
    void SetSpawnPosition(Vector3 position) { lastSpawnPosition_ = position; }

    // An offset from the level's centre, for an enemy of that point or of none.
    Vector3 GetRandomPosition(const EnemySpawnDataPerPoint* point = nullptr) const;
    // The offset at which the ellipse lies in this direction.
    Vector3 GetEllipseOffset(float degrees) const;
    // The angle of a direction. Hand in the entry of CurrentWaveData itself, not a copy of it.
    float GetPreprocessedPosition(const DistributionData& direction, bool isWaveLevel) const;
    float GetWaveProcessedPosition(const DistributionData& direction) const;

    void ApplyTagFromID(EnemyBase* enemy, const std::string& tagId, bool ignoreTokenRules);

    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    Routine StartAfterDelay();
    void BeginSpawning();
    void CreateSpawners();
    void DrawRandomAngles(std::span<const DistributionData> directions);
    void KeepDrawnAngles(std::span<const DistributionData> directions,
                         std::vector<DistributionData>& kept) const;
    float ChooseAngle(std::span<const DistributionData> directions) const;
    void SpawnEnemyOf(const EnemySpawnDataPerPoint& point);
    void RollTag(EnemyBase& enemy, const EnemySpawnDataPerPoint& point);
    void DropFromTotal();
    void EndWaveIfClear();
    void OnEnemyDead(EnemyBase* enemy, const std::string& sourceId);

    struct LastKill {
        Vector3 position;
        std::int32_t sortingLayerId = 0;
        std::int32_t sortingOrder = 0;
    };

    RoundRuntimeDataPtr waveData_;
    // The round that the spawners point into.
    RoundRuntimeDataPtr spawningData_;
    std::vector<EnmeyPointSpawner> spawners_;
    std::unordered_map<const DistributionData*, float> processedRandomPositions_;
    std::optional<std::vector<EItemTag>> combatOwnedEnemyTagTokenTags_;
    RoutineHandle startRoutine_;
    Vector3 lastSpawnPosition_;
    std::optional<LastKill> lastWaveKill_;
    std::int32_t totalCount_ = 0;
    std::int32_t killedCounter_ = 0;
    // Enemies that fell due and never came.
    std::int32_t skippedCount_ = 0;
    // In a row, up to now.
    std::int32_t comeWithoutRoundTrait_ = 0;
    float currentWaveElapsedTime_ = 0;
    bool isWaveStart_ = false;
};

}  // namespace game
