#pragma once

#include "core/scene/singleton.h"
#include "core/vocabulary/level_state.h"
#include "engine/base/event.h"
#include "engine/base/ordered_map.h"
#include "engine/scene/routine.h"
#include "engine/tween/tween.h"

#include <memory>
#include <string>
#include <vector>

namespace game {

class CombatSession;
class EndlessLevelManager;
class EnemySpawnDataPerLevel;
class RoundRuntimeData;
class WaveManager;
struct RandomTagData;

struct TowerStat;

// Owns one run: the state of the round, the round's number, and how the run ends.
//
// A cleared wave, a victory and a defeat are only asked for during the frame. The late step commits them, so
// that the last kill and the dragon's death in one frame are judged together.
class LevelManager : public Singleton<LevelManager> {
public:
    // After the bullets and seeds of the frame have hit.
    static constexpr int kOrder = -20;
    static constexpr std::int32_t EndlessVictoryMinimumCompletedWaves = 12;

    enum class SettlementResult : std::int32_t { None, Victory, Defeat };

    static Event<LevelState> OnSwitchLevelState;
    // The round from 0, and the number of finite rounds. On Standby, and each time the shop opens.
    static Event<std::int32_t, std::int32_t> OnSwitchRound;
    // When Settlement is entered, after the slow motion.
    static Event<> OnVictory, OnDefeat;

    Event<> OnCombatStart;
    // After OnCombatStart and the skills that it triggers, before the wave starts.
    Event<> OnCombatStartResolved;
    // The state is still Combat.
    Event<> OnCombatEnd;
    Event<> OnEndlessContinuationStarted;

    LevelManager();
    ~LevelManager() override;

    // Empty outside the gameplay scene.
    static std::optional<LevelState> CurrentState();
    static bool IsInCombat() { return CurrentState() == LevelState::Combat; }
    // Null outside the gameplay scene.
    static CombatSession* CurrentSession();

    LevelState State() const { return state_; }
    // From 0; −1 until the first shop.
    std::int32_t Round() const { return round_; }
    std::int32_t MaxRound() const { return maxRound_; }
    bool IsEndlessMode() const;
    bool HasFiniteEnd() const { return !IsEndlessMode(); }
    bool IsResolvingCombatStart() const { return isResolvingCombatStart_; }
    bool IsWaveClearPending() const { return waveClearPending_; }
    std::int32_t ShopRewardSettledRound() const { return shopRewardSettledRound_; }

    EnemySpawnDataPerLevel* CurrentLevelData() const { return currentLevelData_.Get(); }
    // Before the first shop it is that of round 0. Null without level data.
    std::shared_ptr<RoundRuntimeData> CurrentRoundData() const;
    std::shared_ptr<RoundRuntimeData> CurrentRoundRuntimeData() const { return CurrentRoundData(); }
    std::vector<RandomTagData> GetWaveTagData(std::int32_t round) const;
    game::WaveManager* WaveManager() const { return waveManager_.Get(); }
    // What each tower had done when the round began.
    OrderedMap<std::string, TowerStat>& AlltowerStats();

    CombatSession* GameplaySession() const { return gameplaySession_.get(); }
    void BindGameplaySession(CombatSession* session);
    // Only when it is the bound one.
    void UnbindGameplaySession(const CombatSession* session);

    // ---- states and rounds; none of these acts once the run is being settled
    // Refuses Settlement, and Combat while the board drops into place or a mechanical seed matures.
    void SwitchState(LevelState state);
    void NextState();
    void NextRound();
    void ContinueAfterInRunEvent();
    void NextRound_TutorialSystem();
    void RequestWaveClear(bool forced);
    void CombatWaveClear() { RequestWaveClear(true); }
    void CompleteWaveClear();

    // ---- for a restored run, a changed difficulty and the developer's console
    void SetRound(std::int32_t round) { round_ = round; }
    void RestoreShopRewardSettledRound(std::int32_t round) { shopRewardSettledRound_ = round; }
    void CallSwitchRound(std::int32_t round, std::int32_t maxRound) { OnSwitchRound.Raise(round, maxRound); }
    void RefreshCurrentRoundRuntimeDataAfterDifficultyChanged();
    void PrewarmUpcomingCombatEnemies();
    void SkipRound(std::int32_t round);

    // ---- the end of the run
    void Victory() { RequestSettlement(SettlementResult::Victory); }
    void DebugVictory();
    // Overrides a victory of the same frame.
    void Defeat() { RequestSettlement(SettlementResult::Defeat); }
    bool RequestSettlement(SettlementResult result);
    bool IsInSettlementPhase() const;
    // False without a run.
    static bool IsRunBeingSettled();
    bool IsVictorySettlementPhase() const;
    // Changes whenever a settlement is committed or cleared: a step that waited gives up then.
    std::int32_t SettlementVersion() const { return settlementVersion_; }
    bool IsCurrentSettlement(SettlementResult result, std::int32_t version) const;
    bool CanFinishEndlessRun() const;
    bool ShouldDeferPostCombatChoiceUntilEndlessContinuation() const;
    // Credits the run's crystals, once, and deletes the autosave. After false it is safe to try again.
    bool TrySettleRunResult();
    bool CanContinueToEndlessMode() const;
    void ContinueToEndlessMode();
    // The same for a run that was won before it was saved: the program was closed in the victory's window.
    void ContinueWonRun();
    void ResetSettlementPhase();

    void OnCreate() override;
    void OnEnable() override;
    void OnStart() override { Launch(); }
    void OnLateUpdate() override;
    void OnDisable() override;
    void OnDestroy() override;
    void OnApplicationQuit() override;

    // Skills let the player lift obstacles and the dragon. Each has a vote, and one yes is enough.
    bool CanObstacleBeMoved() const { return !moveGrants_.empty(); }
    bool CanBasementBeMoved() const { return !moveGrants_.empty(); }
    void SetMoveGrant(const void* granter, bool isGranted) {
        std::erase(moveGrants_, granter);
        if (isGranted) moveGrants_.push_back(granter);
    }

private:
    void Launch();
    bool Init();
    Routine PlayIntro();
    Routine AfterRealDelay(double seconds, void (LevelManager::*step)());
    void OnChoiceMade();

    void ChangeState(LevelState state);
    void EnterState(LevelState state);
    void EnterStandby();
    void EnterShop();
    void PayRoundCoins(const RoundRuntimeData& round);
    void EnterCombat();
    void ApplyCurrentRoundRuntimeDataToWaveContext();
    void CommitWaveClear();

    void CommitSettlement();
    void BeginSettlementTransition(SettlementResult result, std::int32_t version);
    void EnterSettlement(SettlementResult result, std::int32_t version);
    void CancelSettlementTransition();
    void CancelPendingSteps();
    void SettleRunResultOnce();
    static void RecordDebugVictory();
    static void RecordFiniteClear(std::int32_t waves);

    Ref<game::WaveManager> waveManager_;
    Ref<EndlessLevelManager> endlessLevelManager_;
    Ref<EnemySpawnDataPerLevel> currentLevelData_;
    std::shared_ptr<CombatSession> gameplaySession_;
    std::shared_ptr<OrderedMap<std::string, TowerStat>> allTowerStats_;

    LevelState state_ = LevelState::Standby;
    std::int32_t round_ = -1;
    std::int32_t maxRound_ = 0;
    std::int32_t shopRewardSettledRound_ = -1;
    bool isLaunched_ = false;
    bool isResolvingCombatStart_ = false;
    bool shouldRebuildEnemyEnhanceProgressOnShop_ = false;
    bool waveClearPending_ = false;
    bool forcedWaveClearPending_ = false;

    SettlementResult pendingSettlement_ = SettlementResult::None;
    SettlementResult settlementResult_ = SettlementResult::None;
    std::int32_t settlementVersion_ = 0;
    bool pendingDebugVictory_ = false;
    bool hasSavedRunResult_ = false;
    Tween settlementTransition_;
    std::vector<const void*> moveGrants_;
};

}  // namespace game
