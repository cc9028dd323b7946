#include "run/waves/wave_manager.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/content/enemies/enemy_trait_configuration.h"
#include "core/events/events_manager.h"
#include "core/hooks/console_switches.h"
#include "core/hooks/game_telemetry.h"
#include "engine/base/exact_math.h"
#include "engine/base/random.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "field/enemies/enemy_boss.h"
#include "field/enemies/traits/enemy_trait_service.h"
#include "field/entities/detect_target_comp_base.h"
#include "meta/enemy_handbook_progress.h"
#include "presentation/effects/blackhole_controller.h"
#include "presentation/effects/classified_safe_open_effect.h"
#include "presentation/effects/feedback_manager.h"
#include "presentation/effects/particle_manager.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"
#include "skills/new_meta_skill_runtime.h"
#include "skills/skill_event_manager.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(WaveManager).Field("radius", &WaveManager::radius).Field("width", &WaveManager::width);

namespace {

constexpr float kSpawnDepth = 0.1f;
// The flags have announced the round's trait, so it mustn't stay away by chance. The smallest night has 23
// enemies.
constexpr std::int32_t kMostWithoutRoundTrait = 20;

struct EnemyPoolPreparation {
    EnemyDataSO* Data = nullptr;
    std::int32_t Count = 0;
};

float ChanceOf(const RandomTagData& tag) {
    return Clamp(tag.Probability, 0.0f, 100.0f);
}

bool RollPercent(float chance) {
    return chance > static_cast<float>(Random::Shared().Range(0, 100));
}

// A detector that is missing would show only as an enemy that never attacks.
bool CheckTemplate(const EnemyDataSO& data) {
    if (!data.EnemyPrefab->TryGet<EnemyBase>()) {
        GameLog::ErrorOnce(Format("敌人 {0} 的预制体缺少 EnemyBase，无法预热对象池。", data.ID));
        return false;
    }
    const std::ptrdiff_t required =
        data.AttackType.empty() ? 1 : std::ranges::count_if(data.AttackType, EnemyDataSO::RequiresDetector);
    const std::ptrdiff_t present = std::ssize(data.EnemyPrefab->GetAllBelow<DetectTargetCompBase>(true));
    if (present < required)
        GameLog::ErrorOnce(Format("敌人 {0} 需要 {1} 个 AtkDetector，但预制体只有 {2} 个。请在预制体中补齐。",
                                  data.ID, required, present));
    return true;
}

// Those whom others called, and who flee when these have fallen.
void RecycleUncountedEnemies() {
    const SpawnManager* spawner = SpawnManager::TryGetExisting();
    if (!spawner) return;
    std::vector<EnemyLife> uncounted;
    for (const Ref<EnemyBase>& enemy : spawner->EnemyList())
        if (enemy && enemy->IgnoreWaveClearRequirementKill()) uncounted.emplace_back(enemy.Get());
    ParticleManager* particles = ParticleManager::TryGetExisting();
    for (const EnemyLife& life : uncounted) {
        EnemyBase* enemy = life.Get();
        if (!enemy) continue;
        if (particles)
            particles->PlayOneShot(ParticleEffectId::OnEnemyDie, enemy->Transform().Position().XY());
        enemy->Recycle();
    }
}

}  // namespace

// ---- one spawn point

std::int32_t EnmeyPointSpawner::Advance(float seconds) {
    timer_ += seconds;
    if (IsFinished()) return 0;
    if (!isRunning_) {
        if (timer_ < spawnData_->Wait) return 0;
        isRunning_ = true;
        timer_ -= spawnData_->Wait;
    }
    std::int32_t due = spawnData_->Count - counter_;
    if (spawnData_->Interval > 0) {
        due = Clamp(FloorToInt(timer_ / spawnData_->Interval), 0, due);
        timer_ -= spawnData_->Interval * static_cast<float>(due);
    }
    counter_ += due;
    return due;
}

void EnmeyPointSpawner::RestoreProgress(float elapsedSeconds, std::int32_t released) {
    counter_ = Clamp(released, 0, std::max(0, spawnData_->Count));
    timer_ = std::max(0.0f, elapsedSeconds);
    isRunning_ = timer_ >= spawnData_->Wait;
    if (!isRunning_) return;
    const float sinceLast = timer_ - spawnData_->Wait - spawnData_->Interval * static_cast<float>(counter_);
    timer_ = spawnData_->Interval > 0 ? std::max(0.0f, sinceLast) : 0;
}

// ---- the round

void WaveManager::OnEnable() {
    EventsManager::AddEventListening<EventType::T2_OnEnemyDead>(this, &WaveManager::OnEnemyDead);
}

void WaveManager::OnDisable() {
    StopWave();
    EventsManager::RemoveEvent<EventType::T2_OnEnemyDead>(this, &WaveManager::OnEnemyDead);
}

// The angles of the points are drawn here too, so that the spawn markers show where the enemies will come
// from.
void WaveManager::SetWaveData(RoundRuntimeDataPtr round) {
    waveData_ = std::move(round);
    processedRandomPositions_.clear();
    if (!waveData_) return;
    DrawRandomAngles(waveData_->DistributionList());
    for (const EnemySpawnDataPerPoint& point : waveData_->Points())
        if (point.EnableDistributionControl) DrawRandomAngles(point.DistributionList);
}

void WaveManager::DrawRandomAngles(std::span<const DistributionData> directions) {
    for (const DistributionData& direction : directions)
        if (direction.UseRandomPosition)
            processedRandomPositions_[&direction] =
                Random::Shared().Range(direction.MinRandomPosition, direction.MaxRandomPosition);
}

RoundRuntimeDataSnapshot WaveManager::CreateSnapshot(const RoundRuntimeData& round) const {
    RoundRuntimeDataSnapshot snapshot = round.CreateSnapshot();
    KeepDrawnAngles(round.DistributionList(), snapshot.DistributionList);
    for (std::size_t i = 0; i < snapshot.Points.size(); ++i)
        KeepDrawnAngles(round.Points()[i].DistributionList, snapshot.Points[i].DistributionList);
    return snapshot;
}

void WaveManager::KeepDrawnAngles(std::span<const DistributionData> directions,
                                  std::vector<DistributionData>& kept) const {
    for (std::size_t i = 0; i < directions.size(); ++i)
        if (const auto drawn = processedRandomPositions_.find(&directions[i]);
            drawn != processedRandomPositions_.end())
            kept[i].MinRandomPosition = kept[i].MaxRandomPosition = drawn->second;
}

void WaveManager::RefreshCurrentWaveData(RoundRuntimeDataPtr round, std::vector<RandomTagData> tags) {
    if (!round) return;
    SetWaveData(std::move(round));
    selectTags = std::move(tags);
    if (!isWaveStart_) return;

    std::map<std::string, std::int32_t> releasedByFamily;
    std::int32_t releasedInAll = 0;
    for (const EnmeyPointSpawner& spawner : spawners_) {
        releasedByFamily[spawner.SpawnData().RuntimeSpawnFamilyKey] += spawner.Released();
        releasedInAll += spawner.Released();
    }
    CreateSpawners();
    for (EnmeyPointSpawner& spawner : spawners_) {
        std::int32_t& left = releasedByFamily[spawner.SpawnData().RuntimeSpawnFamilyKey];
        spawner.RestoreProgress(currentWaveElapsedTime_, left);
        left -= spawner.Released();
    }
    totalCount_ = std::max(totalCount_, releasedInAll) - skippedCount_;
    EndWaveIfClear();
}

void WaveManager::PrewarmEnemyPoolsAsync(const RoundRuntimeDataPtr& round) {
    SpawnManager* spawner = SpawnManager::TryGetExisting();
    if (!spawner || !round) return;
    std::vector<EnemyPoolPreparation> preparations;
    for (const EnemySpawnDataPerPoint& point : round->Points()) {
        if (IsBlank(point.ID) || point.Count < 1) continue;
        EnemyDataSO* data = SpawnManager::TryGetPrewarmRecord(point.ID);
        if (!data || !CheckTemplate(*data)) continue;
        const auto same = std::ranges::find_if(preparations, [&](const EnemyPoolPreparation& preparation) {
            return preparation.Data->EnemyPrefab == data->EnemyPrefab;
        });
        if (same == preparations.end())
            preparations.push_back({data, point.Count});
        else
            same->Count = AddSaturating(same->Count, point.Count);
    }
    spawner->ResetEnemyPoolPrewarmTargets();
    for (const EnemyPoolPreparation& preparation : preparations)
        spawner->AddEnemyPoolPrewarmTarget(preparation.Data, preparation.Count);
}

// ---- start and end

void WaveManager::StartWave() {
    if (isWaveStart_ || LevelManager::IsRunBeingSettled()) return;
    startRoutine_.Stop();
    combatOwnedEnemyTagTokenTags_ = GameBlackBoard::ResolveOwnedEnemyTagTokenTags();
    startRoutine_ = StartRoutine(StartAfterDelay());
    if (BlackholeController* blackhole = BlackholeController::TryGetExisting()) blackhole->ResumeBlackhole();
}

Routine WaveManager::StartAfterDelay() {
    co_await Delay(CombatStartDelay);
    if (!LevelManager::IsRunBeingSettled()) BeginSpawning();
}

void WaveManager::BeginSpawning() {
    PrewarmEnemyPoolsAsync(waveData_);
    if (SpawnManager* spawner = SpawnManager::TryGetExisting()) spawner->CompleteEnemyPoolPrewarm();
    isWaveStart_ = true;
    currentWaveElapsedTime_ = 0;
    lastWaveKill_.reset();
    killedCounter_ = skippedCount_ = comeWithoutRoundTrait_ = 0;
    CreateSpawners();
    EndWaveIfClear();
}

void WaveManager::CreateSpawners() {
    spawners_.clear();
    totalCount_ = 0;
    spawningData_ = waveData_;
    if (!spawningData_) return;
    for (const EnemySpawnDataPerPoint& point : spawningData_->Points()) {
        totalCount_ = AddSaturating(totalCount_, std::max(0, point.Count));
        spawners_.emplace_back(point);
    }
}

void WaveManager::StopWave() {
    startRoutine_.Stop();
    isWaveStart_ = false;
    spawners_.clear();
}

void WaveManager::EndWave(bool forced) {
    if (!isWaveStart_ || (!forced && ConsoleSwitches::IsCombatPhaseEndLocked())) return;
    if (LevelManager* level = LevelManager::TryGetExisting()) level->RequestWaveClear(forced);
}

void WaveManager::EndWaveIfClear() {
    if (IsClearCandidate()) EndWave(false);
}

void WaveManager::OnEnemyDead(EnemyBase* enemy, const std::string& /*sourceId*/) {
    if (!isWaveStart_ || !enemy || enemy->IgnoreWaveClearRequirementKill()) return;
    if (enemy->Data() && enemy->Data()->ID == GameBlackBoard::ENEMY_BODY_ID) return;
    lastSpawnPosition_ = enemy->Transform().Position();
    const SpriteRenderer* body = enemy->Sr();
    lastWaveKill_ = {lastSpawnPosition_, body ? body->SortingLayer() : 0, body ? body->SortingOrder() : 0};
    ++killedCounter_;
    EndWaveIfClear();
}

void WaveManager::CommitWaveClear(bool forced) {
    // The level may move on to the next round's data below.
    const bool wasNight = waveData_ && waveData_->Night();
    StopWave();
    if (!forced && lastWaveKill_ && killedCounter_ >= totalCount_) {
        const LastKill kill = *std::exchange(lastWaveKill_, std::nullopt);
        ClassifiedSafeOpenEffect::PlayWaveClear(kill.position, kill.sortingLayerId, kill.sortingOrder);
    }
    RecycleUncountedEnemies();
    GameTelemetry::WaveEnded("cleared", forced);
    if (LevelManager* level = LevelManager::TryGetExisting()) level->CompleteWaveClear();
    if (FeedbackManager* feedback = FeedbackManager::TryGetExisting()) feedback->PlayLastKillFeedback();
    if (BlackholeController* blackhole = BlackholeController::TryGetExisting()) {
        if (forced)
            blackhole->ClearBlackhole();
        else
            blackhole->ClearBlackholeWhenIdle();
    }
    SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnWaveEnd);
    if (wasNight) SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnWaveEndInNight);
}

// ---- spawning

// Finished spawners stay in the list, so that a rebuilt wave knows what they released.
void WaveManager::OnUpdate() {
    if (!isWaveStart_ || LevelManager::CurrentState() != LevelState::Combat) return;
    if (!ConsoleSwitches::IsCombatEnemySpawnEnabled()) return;
    currentWaveElapsedTime_ += Clock().Delta();
    // A spawn's listeners may stop or rebuild the wave.
    const RoundRuntimeDataPtr round = spawningData_;
    for (std::size_t i = spawners_.size(); i-- > 0 && isWaveStart_ && round == spawningData_;) {
        const EnemySpawnDataPerPoint& point = spawners_[i].SpawnData();
        for (std::int32_t due = spawners_[i].Advance(Clock().Delta()); due > 0 && isWaveStart_; --due)
            SpawnEnemyOf(point);
    }
}

void WaveManager::SpawnEnemyOf(const EnemySpawnDataPerPoint& point) {
    if (NewMetaSkillRuntime::TryConsumeGoldenIdolBossSkip(point.ID)) return DropFromTotal();
    EnemyBase* enemy = nullptr;
    try {
        if (SpawnManager* spawner = SpawnManager::TryGetExisting())
            enemy = spawner->SpawnEnemy(point.ID, Transform().Position() + GetRandomPosition(&point));
        if (enemy) RollTag(*enemy, point);
    } catch (...) {
        GameLog::LogException(std::current_exception(), this);
    }
    if (!enemy) DropFromTotal();
}

// An enemy that never comes can't be killed, and must not hold up the clear.
void WaveManager::DropFromTotal() {
    totalCount_ = std::max(0, totalCount_ - 1);
    ++skippedCount_;
    EndWaveIfClear();
}

Vector3 WaveManager::GetRandomPosition(const EnemySpawnDataPerPoint* point) const {
    std::span<const DistributionData> directions;
    if (waveData_ && waveData_->EnableDistributionControl())
        directions = waveData_->DistributionList();
    else if (point && point->EnableDistributionControl)
        directions = point->DistributionList;
    return GetEllipseOffset(ChooseAngle(directions));
}

// Weights that sum to less than 1 leave the rest to any direction.
float WaveManager::ChooseAngle(std::span<const DistributionData> directions) const {
    Random& random = Random::Shared();
    float total = 0;
    for (const DistributionData& direction : directions) total += direction.Probability;
    if (directions.empty() || (total < 1 && total < random.Unit())) return random.Range(0.0f, 360.0f);

    const float target = total * random.Unit();
    const DistributionData* chosen = &directions.back();
    float sum = 0;
    for (const DistributionData& direction : directions) {
        sum += direction.Probability;
        if (sum < target) continue;
        chosen = &direction;
        break;
    }
    const float scatter = chosen->Scatter > 0 ? random.Range(-chosen->Scatter / 2, chosen->Scatter / 2) : 0;
    return GetWaveProcessedPosition(*chosen) + scatter;
}

Vector3 WaveManager::GetEllipseOffset(float degrees) const {
    const float radians = Repeat(degrees, 360) * kDegreesToRadians;
    const Vector2 direction{exact::Cos(radians), exact::Sin(radians)};
    const Vector2 relative{direction.x / (width / 2 + radius), direction.y / radius};
    return {direction / relative.Length(), kSpawnDepth};
}

float WaveManager::GetPreprocessedPosition(const DistributionData& direction, bool /*isWaveLevel*/) const {
    return GetWaveProcessedPosition(direction);
}

float WaveManager::GetWaveProcessedPosition(const DistributionData& direction) const {
    const auto drawn = processedRandomPositions_.find(&direction);
    return drawn == processedRandomPositions_.end() ? direction.Position : drawn->second;
}

// ---- traits

// One trait at most: one of the round's, or else one of the point's own.
void WaveManager::RollTag(EnemyBase& enemy, const EnemySpawnDataPerPoint& point) {
    float total = 0;
    for (const RandomTagData& tag : selectTags) total += ChanceOf(tag);
    const bool isOverdue = total > 0 && comeWithoutRoundTrait_ >= kMostWithoutRoundTrait;
    ++comeWithoutRoundTrait_;
    if (RollPercent(total) || isOverdue) {
        const float target = Random::Shared().Range(0.0f, total);
        float sum = 0;
        for (const RandomTagData& tag : selectTags) {
            if ((sum += ChanceOf(tag)) < target) continue;
            // Its tokens were asked when it was drawn. The flags have announced it since, so it comes even if
            // they were melted.
            ApplyTagFromID(&enemy, tag.TagID, true);
            // A boss may be immune.
            if (enemy.EnemyTraits() && enemy.EnemyTraits()->HasTrait(&enemy, tag.TagID))
                comeWithoutRoundTrait_ = 0;
            return;
        }
        return;
    }
    for (const RandomTagData& tag : point.RandomTagDatas)
        if (RollPercent(ChanceOf(tag))) return ApplyTagFromID(&enemy, tag.TagID, tag.ForceApplyByDebug);
}

void WaveManager::ApplyTagFromID(EnemyBase* enemy, const std::string& tagId, bool ignoreTokenRules) {
    if (IsBlank(tagId)) return GameLog::WarnOnce("敌人标签配置为空，已跳过本次标签应用。");
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    if (!enemy || !board) return;
    if (!ignoreTokenRules &&
        !board->IsEnemyTagAvailableByOwnedTokenTags(tagId, combatOwnedEnemyTagTokenTags_))
        return;
    if (const auto* boss = dynamic_cast<const EnemyBoss*>(enemy);
        boss && boss->IsImmuneToGameplayEffect(tagId))
        return;
    const std::vector<TableValue>* values = board->GetEnemyTagData(tagId);
    if (!values) return GameLog::WarnOnce("敌人标签 " + tagId + " 缺少参数表配置，已跳过本次标签应用。");

    EnemyTraitService* traits = enemy->EnemyTraits();
    if (!traits || !traits->Register(enemy, tagId, EnemyTraitConfiguration::Parse(tagId, *values)))
        return GameLog::ErrorOnce("敌人特性 " + tagId + " 尚未注册到新 GAS。");
    // An enemy that has a trait already keeps that one.
    if (traits->HasTrait(enemy, tagId)) EnemyHandbookProgress::RecordEnemyTagEncounter(tagId);
}

}  // namespace game
