/*
 * Drives a run through its states. A round goes through Shop, Combat, Loot, OpenChunk and
 * EnemyEnhance, sometimes an Event, and NextRound then opens the next shop or ends in victory.
 * SwitchState decides whether a change is allowed, and ChangeState carries it out: it closes a
 * fight, stores the state, prepares it and only then tells the listeners. Delayed steps, and the
 * change that ends a fight, remember settlementVersion_ and give up when it has changed. The end
 * of a wave is only noted when requested and is carried out in OnLateUpdate.
 */
#include "run/loop/level_manager.h"

#include "camp/camp_food_run_effect_controller.h"
#include "camp/in_run_event_manager.h"
#include "catalog/black_board/game_black_board.h"
#include "combat/session/combat_session.h"
#include "core/events/events_manager.h"
#include "core/hooks/game_telemetry.h"
#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/storage_box_controller.h"
#include "economy/virtual_coin_manager.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "field/enemies/attacks/enemy_bullet_manager.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stats.h"
#include "field/grid/grid_map_intro_effect.h"
#include "field/grid/grid_map_manager.h"
#include "field/maps/day_night_transition.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "mechanics/weight/weight_manager.h"
#include "meta/enemy_handbook_progress.h"
#include "meta/meta_progress_runtime.h"
#include "player/weapon_manager.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/effects/particle_manager.h"
#include "run/hud/enemy_enhance_manager.h"
#include "run/hud/enemy_enhance_progress_system.h"
#include "run/hud/fight_button.h"
#include "run/hud/outline_visibility_manager.h"
#include "run/loop/time_manager.h"
#include "run/modes/difficulty_manager.h"
#include "run/modes/game_mode_unlock_progress.h"
#include "run/waves/endless_level_manager.h"
#include "run/waves/spawn_manager.h"
#include "run/waves/wave_manager.h"
#include "save/save_manager.h"
#include "skills/dragon/dragon_skill_runtime.h"
#include "skills/mechanical_seed_runtime.h"
#include "skills/skill_event_manager.h"
#include "skills/skill_ui_manager.h"
#include "tutorials/first_run/tutorial_coordinator.h"
#include "tutorials/guide_system_toggle_resolver.h"

namespace game {

REGISTER_TYPE(LevelManager);

Event<LevelState> LevelManager::OnSwitchLevelState;
Event<std::int32_t, std::int32_t> LevelManager::OnSwitchRound;
Event<> LevelManager::OnVictory, LevelManager::OnDefeat;

namespace {

constexpr std::string_view kLevelFolder = "SO/EnemySpawn/Level";
// Real seconds, so that they also pass while the game is paused or slowed.
constexpr double kDelayAfterChoice = 0.05;
constexpr double kDelayBeforeFirstRound = 0.5;

// The events are static and so outlive a manager; the hook below empties them when the process
// state is reset.
void ClearStaticEvents() {
    LevelManager::OnSwitchLevelState.Clear();
    LevelManager::OnSwitchRound.Clear();
    LevelManager::OnVictory.Clear();
    LevelManager::OnDefeat.Clear();
}

REGISTER_HOOK(ProcessStage::Reset, "LevelManager", ClearStaticEvents);

bool IsGuideEnabled() {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    return board && board->GuideSystemEnabled;
}

void SaveCheckpoint() {
    SaveManager* saves = SaveManager::TryGetExisting();
    if (!saves || saves->IsReloadingScene()) return;
    if (saves->SaveLevel()) saves->SaveAutoSave(false);
}

void ShowTimeOfDay(const RoundRuntimeData& round) {
    if (auto* sky = DayNightTransition::TryGetExisting()) sky->SwitchDayNight(!round.Night());
}

void ClearRoundArmor() {
    SpawnManager* units = SpawnManager::TryGetExisting();
    if (!units) return;
    // Both loops run over copies, so they hold even if clearing armor changes the live lists.
    for (const Ref<GeneBase>& gene : std::vector(units->GeneList()))
        if (gene) gene->ClearAllArmor();
    for (const Ref<TowerBase>& tower : std::vector(units->TowerList()))
        if (tower) tower->ClearAllArmor();
}

}  // namespace

LevelManager::LevelManager() : allTowerStats_(std::make_shared<OrderedMap<std::string, TowerStat>>()) {}
LevelManager::~LevelManager() = default;

// ---- life

void LevelManager::OnCreate() {
    Singleton::OnCreate();
    // A second manager stops here, before it looks up or adds components.
    if (TryGetExisting() != this) return;
    // The one part that is looked up and not added: if it is missing, Init logs that and Launch
    // goes no further.
    waveManager_ = TryGet<game::WaveManager>();
    endlessLevelManager_ = Object().GetOrAdd<EndlessLevelManager>();
    Object().GetOrAdd<MetaProgressRuntime>();
    Object().GetOrAdd<InRunEventManager>();
    Object().GetOrAdd<CampFoodRunEffectController>();
    Object().Add<OutlineVisibilityManager>();
}

void LevelManager::OnEnable() {
    // OnDisable must undo each of these. Three different choices lead to the same step, because
    // NextState picks the way on from the state.
    EventsManager::AddEventListening<EventType::TO_OnBasementDead>(this, &LevelManager::Defeat);
    UnlockChunkManager::OnAllRequiredChunksOpened.Add(this, &LevelManager::OnChoiceMade);
    SkillUIManager::OnAllSkillSelected.Add(this, &LevelManager::OnChoiceMade);
    EnemyEnhanceManager::OnEnemyEnhanceSelected.Add(this, &LevelManager::OnChoiceMade);
}

void LevelManager::OnDisable() {
    CancelPendingSteps();
    EventsManager::RemoveEvent<EventType::TO_OnBasementDead>(this, &LevelManager::Defeat);
    UnlockChunkManager::OnAllRequiredChunksOpened.RemoveAll(this);
    SkillUIManager::OnAllSkillSelected.RemoveAll(this);
    EnemyEnhanceManager::OnEnemyEnhanceSelected.RemoveAll(this);
    StopRoutines();
}

// The static events are not emptied here: the pointer and the cursor outlive the scene and keep listening,
// and the listeners that belong to the scene end with it.
void LevelManager::OnDestroy() {
    // A duplicate must not clear the coins and weights, which are shared with the manager that
    // stays.
    if (TryGetExisting() != this) return;
    CancelPendingSteps();
    VirtualCoinManager::Clear();
    WeightManager::Clear();
    gameplaySession_.reset();
    // Whoever leaves in the middle of a fight has seen its enemies all the same.
    EnemyHandbookProgress::SaveFinds();
}

void LevelManager::Launch() {
    // The flag is set before Init runs, so a launch that fails is not tried again.
    if (std::exchange(isLaunched_, true) || !Init()) return;
    // Comes first, because SwitchState does nothing during the settlement phase.
    ResetSettlementPhase();
    SwitchState(LevelState::Standby);
    if (!SaveManager::IsRunBeingRestored()) StartRoutine(PlayIntro());
}

bool LevelManager::Init() {
    if (!waveManager_) {
        GameLog::LogError("WaveManager组件未找到！", this);
        return false;
    }
    const auto levels = LoadAll<EnemySpawnDataPerLevel>(kLevelFolder);
    if (levels.empty()) throw Error(ErrorKind::BadContent, Format("'{0}' holds no level.", kLevelFolder));
    currentLevelData_ = levels.front();
    // Rounds count from 0: with 12 waves the last one is round 11, and reaching 12 means the run
    // is won unless it is endless.
    maxRound_ = static_cast<std::int32_t>(currentLevelData_->Waves.size());
    endlessLevelManager_->Init(currentLevelData_);
    return true;
}

Routine LevelManager::PlayIntro() {
    const GridMapManager* grid = GridMapManager::TryGetExisting();
    if (auto* intro = grid ? grid->TryGet<GridMapIntroEffect>() : nullptr) co_await intro->PlayOnce();
    // In a guided run the tutorial starts the first round, unless it has declined to run.
    const TutorialCoordinator* tutorials = TutorialCoordinator::TryGetExisting();
    if ((IsGuideEnabled() && tutorials && tutorials->IsTutorialRunning()) || state_ != LevelState::Standby)
        co_return;
    const std::int32_t version = settlementVersion_;
    co_await RealDelay(kDelayBeforeFirstRound);
    // The wait gives others time to start a round or a settlement, so both are checked again.
    if (version == settlementVersion_ && state_ == LevelState::Standby) NextRound();
}

Routine LevelManager::AfterRealDelay(double seconds, void (LevelManager::*step)()) {
    // If the number goes from 3 to 4 during the wait, the step is dropped, because it belonged to
    // a phase that is over.
    const std::int32_t version = settlementVersion_;
    co_await RealDelay(seconds);
    if (version == settlementVersion_) (this->*step)();
}

void LevelManager::OnChoiceMade() {
    StartRoutine(AfterRealDelay(kDelayAfterChoice, &LevelManager::NextState));
}

void LevelManager::OnLateUpdate() {
    // The wave goes first, so that a clear which ends the run is known before the settlement is
    // looked at in the same frame.
    CommitWaveClear();
    CommitSettlement();
}

// ---- questions

std::optional<LevelState> LevelManager::CurrentState() {
    const LevelManager* level = TryGetExisting();
    return level ? std::optional(level->state_) : std::nullopt;
}

CombatSession* LevelManager::CurrentSession() {
    const LevelManager* level = TryGetExisting();
    return level ? level->GameplaySession() : nullptr;
}

bool LevelManager::IsEndlessMode() const {
    return endlessLevelManager_ && endlessLevelManager_->IsEndlessMode();
}

RoundRuntimeDataPtr LevelManager::CurrentRoundData() const {
    return endlessLevelManager_ ? endlessLevelManager_->GetCurrentRoundData(round_) : nullptr;
}

std::vector<RandomTagData> LevelManager::GetWaveTagData(std::int32_t round) const {
    if (round < 0 || !endlessLevelManager_) return {};
    SaveManager* saves = SaveManager::TryGetExisting();
    // The tags depend on the run's seed; without a SaveManager, round + 1 takes its place, so
    // round 0 uses 1.
    return endlessLevelManager_->GetWaveTagData(round,
                                                saves ? saves->EnsureSingleRunRandomSeed() : round + 1);
}

OrderedMap<std::string, TowerStat>& LevelManager::AlltowerStats() {
    return *allTowerStats_;
}

void LevelManager::BindGameplaySession(CombatSession* session) {
    // The manager shares ownership, so the session must already belong to a shared_ptr; null lets
    // go of the one held.
    gameplaySession_ = session ? session->shared_from_this() : nullptr;
}

void LevelManager::UnbindGameplaySession(const CombatSession* session) {
    // A late call for an older session leaves the newer one bound.
    if (gameplaySession_.get() == session) gameplaySession_.reset();
}

// ---- states

void LevelManager::SwitchState(LevelState state) {
    // Settlement can't be entered through here, and while its phase lasts, requests are dropped
    // without a word.
    if (IsInSettlementPhase() || state == LevelState::Settlement) return;
    // A refused fight reports nothing to the caller: the state simply stays as it was.
    if (state == LevelState::Combat && (FightButton::IsIntroPlaying() || MechanicalSeedRuntime::IsMaturing()))
        return;
    ChangeState(state);
}

void LevelManager::ChangeState(LevelState state) {
    const std::int32_t version = settlementVersion_;
    // A clear requested for the old fight must not end the next one.
    if (state != LevelState::Combat) waveClearPending_ = forcedWaveClearPending_ = false;
    if (state_ == LevelState::Combat) {
        if (auto* particles = ParticleManager::TryGetExisting()) particles->EndDeathParticlePrewarm();
        // A listener that fails must not keep the run in a fight whose wave is over.
        OnCombatEnd.RaiseLogged();
        // A listener may have brought on the settlement; the state chosen before that no longer
        // applies.
        if (version != settlementVersion_) return;
    }

    // Stored before the calls below, so that whoever asks from inside them sees the new state.
    state_ = state;
    // The local copy keeps the session alive even if it is unbound during the call.
    if (const auto session = gameplaySession_) {
        try {
            session->SetCombatPhase(state == LevelState::Combat);
        } catch (...) {
            GameLog::LogException(std::current_exception(), this);
        }
    }
    if (state != LevelState::Combat) EnemyHandbookProgress::SaveFinds();
    // Done before the event goes out, so that listeners find the round and its wave data already
    // set up.
    EnterState(state);
    if (state == LevelState::Combat) GuideSystemToggleResolver::OnCombatStarted(round_);
    PrewarmUpcomingCombatEnemies();
    // The chests, the chunks and the fight sign all wait for this: each must hear it, whoever fails before
    // it.
    OnSwitchLevelState.RaiseLogged(state);
    GameTelemetry::PhaseEntered(state, round_);
    // The second checkpoint of a shop holds the coins that entering it has paid.
    if (state == LevelState::Shop) SaveCheckpoint();
}

void LevelManager::EnterState(LevelState state) {
    switch (state) {
        case LevelState::Standby: return EnterStandby();
        case LevelState::Shop: return EnterShop();
        case LevelState::Combat: return EnterCombat();
        // Its checkpoint is taken when the chests lie there: one without them would lose the wave's loot.
        case LevelState::Loot: return;
        case LevelState::OpenChunk: ApplyCurrentRoundRuntimeDataToWaveContext(); return SaveCheckpoint();
        case LevelState::EnemyEnhance:
            ApplyCurrentRoundRuntimeDataToWaveContext();
            if (auto* card = EnemyEnhanceManager::TryGetExisting()) card->EnterEnemyEnhanceState();
            return;
        case LevelState::Settlement: return;
        case LevelState::Event: return ApplyCurrentRoundRuntimeDataToWaveContext();
    }
}

void LevelManager::EnterStandby() {
    if (auto* weapons = WeaponManager::TryGetExisting()) weapons->EquipWeaponForCombat();
    const bool isRestoring = SaveManager::IsRunBeingRestored();
    SaveManager* saves = SaveManager::TryGetExisting();
    // The new seed must exist before BeginRun asks for it; a restored run gets no new one.
    if (saves && !isRestoring) saves->GenerateNewSingleRunRandomSeed();
    if (auto* difficulty = DifficultyManager::TryGetExisting()) {
        if (isRestoring)
            difficulty->Init(true);
        else if (saves)
            difficulty->BeginRun(saves->EnsureSingleRunRandomSeed());
    }
    if (endlessLevelManager_) endlessLevelManager_->ResetRuntimeState();
    // With -1 the first NextRound gives round 0, and the mark for paid shops matches no real
    // round, so shop 0 pays.
    round_ = shopRewardSettledRound_ = -1;
    if (auto* coins = CoinManager::TryGetExisting()) coins->SetCoin(0);
    if (!isRestoring) {
        if (auto* meta = MetaProgressRuntime::TryGetExisting()) meta->OnNewRunStarted();
        if (auto* events = InRunEventManager::TryGetExisting()) events->OnNewRunStarted();
    }
    // Listeners are given 0 although round_ is still -1.
    CallSwitchRound(0, maxRound_);
}

void LevelManager::EnterShop() {
    SaveCheckpoint();
    CallSwitchRound(round_, maxRound_);
    const RoundRuntimeDataPtr round = CurrentRoundData();
    // The launch has said what is missing.
    if (!round || !waveManager_) return;
    if (auto* meta = MetaProgressRuntime::TryGetExisting()) meta->OnEnterShopState(round.get());
    waveManager_->SetWaveData(round);
    waveManager_->selectTags = GetWaveTagData(round_);
    ClearRoundArmor();
    PayRoundCoins(*round);
    ShowTimeOfDay(*round);

    // Set by SkipRound: one step forward can't follow a jump, so the flags are built anew for the
    // round. Taking the mark down lets the next shop step normally. A restored run without the
    // mark does neither.
    const bool rebuildsFlags = std::exchange(shouldRebuildEnemyEnhanceProgressOnShop_, false);
    if (auto* flags = EnemyEnhanceProgressSystem::TryGetExisting()) {
        if (rebuildsFlags)
            flags->RebuildFlagsForCurrentRound();
        else if (!SaveManager::IsRunBeingRestored())
            flags->MoveToNextWave();
    }
    if (auto* difficulty = DifficultyManager::TryGetExisting()) {
        difficulty->NotifyEnterShop();
        difficulty->RefreshLiveDifficultyEffects();
    }
    if (auto* shop = ShopController::TryGetExisting()) shop->EnterShop();
    if (auto* storage = StorageBoxController::TryGetExisting()) storage->OpenStorageBox();
    // The night trigger for the start of a wave fires here, in the shop, not in EnterCombat.
    if (round->Night()) SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnWaveStartInNight);
}

void LevelManager::PayRoundCoins(const RoundRuntimeData& round) {
    // A restored shop has been paid already.
    if (shopRewardSettledRound_ == round_) return;
    MetaProgressRuntime* meta = MetaProgressRuntime::TryGetExisting();
    const std::int32_t wage = meta ? meta->ResolveWaveCoins(round.Coins()) : round.Coins();
    // Consumed only after the check above, so a shop that has been paid doesn't use up the
    // multiplier. A wage of 40 with a multiplier of 2 pays 80; a product too large for the type
    // stays at its limit.
    const std::int32_t coins = MultiplySaturating(wage, DragonSkillRuntime::ConsumeNextShopCoinMultiplier());
    // Marked before paying, and also when nothing is paid, so that this round can't pay again.
    shopRewardSettledRound_ = round_;
    if (auto* wallet = CoinManager::TryGetExisting(); wallet && coins > 0)
        wallet->GetCoinImmediatelyWithAnimation(ECoinSpawnPos::Base, coins);
}

void LevelManager::EnterCombat() {
    if (auto* particles = ParticleManager::TryGetExisting()) particles->BeginDeathParticlePrewarm();
    if (auto* difficulty = DifficultyManager::TryGetExisting()) difficulty->NotifyExitShop();
    if (auto* shop = ShopController::TryGetExisting()) shop->ExitShop();
    if (auto* storage = StorageBoxController::TryGetExisting()) storage->CloseStorageBox();
    // Taken before the start listeners run, as these may change the weights.
    WeightManager::CaptureCombatStartTotalWeightSnapshot();

    // Failures are only logged: with the shop closed and no wave, nothing would lead out of this state.
    isResolvingCombatStart_ = true;
    {
        // Whoever turns coins into armor or mana reads what there was before: many of them turn those into
        // coins again, and the last would be given for all that the others had just gained.
        const auto coins = VirtualCoinManager::BeginChangeBatch();
        // The batch lasts to the closing brace, so it is over before the skills below are
        // triggered.
        OnCombatStart.RaiseLogged();
    }
    SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnCombatStart);
    // Cleared first, so that listeners of the next event find the start resolved.
    isResolvingCombatStart_ = false;
    OnCombatStartResolved.RaiseLogged();

    GameTelemetry::WaveStarted(round_, true);
    waveManager_->StartWave();
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_StartBattle);
}

void LevelManager::ApplyCurrentRoundRuntimeDataToWaveContext() {
    const RoundRuntimeDataPtr round = round_ >= 0 && waveManager_ ? CurrentRoundData() : nullptr;
    if (!round) return;
    waveManager_->SetWaveData(round);
    waveManager_->selectTags = GetWaveTagData(round_);
    ShowTimeOfDay(*round);
}

// ---- rounds

void LevelManager::NextState() {
    if (IsInSettlementPhase()) return;
    switch (state_) {
        case LevelState::Standby: return SwitchState(LevelState::Shop);
        // This way passes the fight by: Combat is asked for directly through SwitchState.
        case LevelState::Shop: return SwitchState(LevelState::Loot);
        case LevelState::Loot: return SwitchState(LevelState::OpenChunk);
        case LevelState::OpenChunk: return SwitchState(LevelState::EnemyEnhance);
        case LevelState::EnemyEnhance: {
            InRunEventManager* events = InRunEventManager::TryGetExisting();
            // An event that begins takes over; ContinueAfterInRunEvent then starts the next round.
            if (!events || !events->TryBeginScheduledEventBeforeNextRound()) NextRound();
            return;
        }
        // These have their own ways out, so a late choice can't push them on.
        case LevelState::Combat:
        case LevelState::Settlement:
        case LevelState::Event: return;
    }
}

void LevelManager::NextRound() {
    if (IsInSettlementPhase()) return;
    ++round_;
    GameLog::LogFormat("下一轮：{0}/{1}", round_, maxRound_);
    if (!IsEndlessMode() && round_ >= maxRound_) return Victory();
    SwitchState(LevelState::Shop);

    TowerStats* stats = World().FindFirst<TowerStats>();
    // The totals are then copied into the map that is already there, so references from
    // AlltowerStats stay valid and show the new numbers.
    if (!stats) return;
    *allTowerStats_ = stats->GetAllTowerStat();
    for (const auto& [id, stat] : *allTowerStats_)
        GameLog::LogFormat("TowerID: {0} 造成总伤害: {1} 杀敌数：{2}", id, stat.Damage, stat.KillCount);
}

void LevelManager::ContinueAfterInRunEvent() {
    if (state_ == LevelState::Event) NextRound();
}

void LevelManager::NextRound_TutorialSystem() {
    if (IsGuideEnabled()) NextRound();
}

void LevelManager::SkipRound(std::int32_t round) {
    // A jump past the end turns endless mode on first, so that the check below can ask for an
    // endless round. With 12 rounds, round 12 is the first to do this.
    if (round >= maxRound_ && !IsEndlessMode() && endlessLevelManager_)
        endlessLevelManager_->EnableEndlessMode();
    const bool exists = round >= 0 && (IsEndlessMode() ? endlessLevelManager_->GetRoundData(round) != nullptr
                                                       : round < maxRound_);
    // The message counts from 1; the number is widened first, so that the largest round can't
    // overflow.
    if (!exists)
        return GameLog::LogErrorFormat("跳波失败：第 {0} 波超出当前模式范围", std::int64_t{round} + 1);
    // Without this reset, SwitchState would ignore the jump during a settlement.
    ResetSettlementPhase();
    if (auto* time = TimeManager::TryGetExisting()) {
        time->ResetIsPaused();
        time->RestoreGameSpeed();
    }
    // The round and the mark must be set before SwitchState, because EnterShop reads them at once.
    round_ = round;
    shouldRebuildEnemyEnhanceProgressOnShop_ = true;
    SwitchState(LevelState::Shop);
}

void LevelManager::RefreshCurrentRoundRuntimeDataAfterDifficultyChanged() {
    const RoundRuntimeDataPtr round = round_ >= 0 && waveManager_ ? CurrentRoundData() : nullptr;
    if (!round) return;
    std::vector<RandomTagData> tags = GetWaveTagData(round_);
    // A wave under way takes the new data through its own refresh; otherwise the data is replaced
    // and the pools for the coming fight are warmed.
    if (state_ == LevelState::Combat && waveManager_->IsWaveRunning())
        return waveManager_->RefreshCurrentWaveData(round, std::move(tags));
    waveManager_->SetWaveData(round);
    waveManager_->selectTags = std::move(tags);
    PrewarmUpcomingCombatEnemies();
}

void LevelManager::PrewarmUpcomingCombatEnemies() {
    if (state_ == LevelState::Standby || state_ == LevelState::Combat || state_ == LevelState::Settlement)
        return;
    // In the shop the fight ahead belongs to the current round, after the fight to the next: in
    // the loot of round 3 it is round 4.
    const std::int32_t coming = state_ == LevelState::Shop ? std::max(round_, 0) : round_ + 1;
    if (!endlessLevelManager_ || !waveManager_ || (HasFiniteEnd() && coming >= maxRound_)) return;
    waveManager_->PrewarmEnemyPoolsAsync(endlessLevelManager_->GetRoundData(coming));
}

// ---- the end of a wave

void LevelManager::RequestWaveClear(bool forced) {
    if (!IsActiveAndEnabled() || state_ != LevelState::Combat || IsInSettlementPhase()) return;
    waveClearPending_ = true;
    // One forced request is enough: later plain ones don't take it back.
    forcedWaveClearPending_ |= forced;
}

void LevelManager::CommitWaveClear() {
    // Both marks are taken down at once, so a request refused below is lost and must be made
    // again.
    const bool isRequested = std::exchange(waveClearPending_, false);
    const bool isForced = std::exchange(forcedWaveClearPending_, false);
    if (!isRequested || IsInSettlementPhase() || state_ != LevelState::Combat || !waveManager_) return;
    // Asked now, at the end of the frame, because the field may have changed since the request.
    if (!isForced && !waveManager_->IsClearCandidate()) return;
    if (waveManager_->IsWaveRunning()) return waveManager_->CommitWaveClear(isForced);
    waveManager_->StopWave();
    CompleteWaveClear();
}

void LevelManager::CompleteWaveClear() {
    if (IsInSettlementPhase()) return;
    EnemyBulletManager::EndBulletsInFlight();
    // Round 0 is the first wave cleared, so the count is one ahead.
    const std::int32_t cleared = round_ + 1;
    GuideSystemToggleResolver::OnCombatWaveCleared(cleared);
    GameModeUnlockProgress::RecordClear(IsEndlessMode(), cleared);
    RecordFiniteClear(cleared);
    GameTelemetry::WaveEnded("cleared", false);
    if (cleared >= EndlessVictoryMinimumCompletedWaves) GameTelemetry::Milestone("cleared_wave_12");
    // Told before the state changes, so that this clear counts before NextState asks for a
    // scheduled event.
    if (auto* events = InRunEventManager::TryGetExisting()) events->OnCombatWaveCleared(cleared);
    // With 12 rounds, clearing the 11th wave leads to the loot, but clearing the 12th wins at
    // once, without it.
    if (IsEndlessMode() || cleared < maxRound_)
        SwitchState(LevelState::Loot);
    else
        Victory();
}

}  // namespace game
