// Taking a checkpoint of the running game. It is filled as a draft, checked, and only then put in force; what
// no stage writes keeps the value of the checkpoint before.

#include "camp/in_run_event_manager.h"
#include "catalog/black_board/game_black_board.h"
#include "combat/session/combat_session.h"
#include "combat/unit_state/service/unit_state_service.h"
#include "core/hooks/game_telemetry.h"
#include "economy/coin_manager.h"
#include "economy/currency_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_item_pool.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/base/format.h"
#include "engine/base/scope_exit.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stats.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "field/maps/special_terrain_tiles.h"
#include "field/obstacles/cursed_vault_curse_service.h"
#include "field/obstacles/obstacle_runtime_service.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "meta/achievements/achievement_manager.h"
#include "meta/meta_progress_runtime.h"
#include "player/weapon_manager.h"
#include "run/hud/level_ui.h"
#include "run/loop/game_time_tracker.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "run/modes/difficulty_manager.h"
#include "run/waves/endless_level_manager.h"
#include "run/waves/spawn_manager.h"
#include "run/waves/wave_manager.h"
#include "save/checkpoint_stage.h"
#include "save/save_manager.h"
#include "save/saved_units.h"
#include "skills/catalogue/skill_dice.h"
#include "skills/dragon/dragon_skill_runtime.h"
#include "skills/loot/loot_chest_save_data.h"
#include "skills/night_market_piggy_bank.h"
#include "skills/skill_manager.h"
#include "skills/skill_ui_manager.h"

namespace game {
namespace {

// SaveLevel drops the oldest entry once this many are held, so after an eleventh save the history
// runs from the second checkpoint to the eleventh.
constexpr std::size_t kCheckpointHistoryLimit = 10;

bool IsBase(const TowerBase& tower) {
    return tower.Get<GridUnit>().UnitType() == GridUnitType::Basement;
}

// Gathers the spawner's non-null towers, or none when there is no SpawnManager. Dead towers and
// bases are still in the list, so CaptureBasement and CaptureTowers each filter it for themselves.
std::vector<TowerBase*> LiveTowers() {
    std::vector<TowerBase*> towers;
    if (SpawnManager* spawner = SpawnManager::TryGetExisting())
        for (const Ref<TowerBase>& tower : spawner->TowerList())
            if (tower) towers.push_back(tower.Get());
    return towers;
}

}  // namespace

// One capture pass over the running scene. It holds references to the manager and the draft, so it
// must not outlive the call in BuildDraft that makes it. The stages put their results in the
// draft, and currentRun_ is not replaced until SaveLevel has the finished result, so a throw out
// of BuildDraft leaves the last checkpoint in force.
class SaveManager::CheckpointCaptureOperation {
public:
    CheckpointCaptureOperation(SaveManager& owner, RunCheckpointData& draft) : owner_(owner), draft_(draft) {}

    void Execute() {
        using Self = CheckpointCaptureOperation;
        static constexpr CheckpointStage<Self> kStages[] = {
            {"CaptureRunState", &Self::CaptureRunState},
            {"CaptureMap", &Self::CaptureMap},
            {"CaptureSkills", &Self::CaptureSkills},
            {"CaptureWaveState", &Self::CaptureWaveState, "SaveManager.SaveLevel: 保存波次Tag数据失败 -> "},
            {"CaptureBasement", &Self::CaptureBasement, "SaveManager.SaveLevel: 保存基地状态失败 -> "},
            {"CaptureTowers", &Self::CaptureTowers, "SaveManager.SaveLevel: 保存塔数据失败 -> "},
            {"CaptureGenes", &Self::CaptureGenes, "SaveManager.SaveLevel: 保存因子数据失败 -> "},
            {"CaptureStorage", &Self::CaptureStorage, "SaveManager.SaveLevel: 保存储物箱数据失败 -> "},
            {"CaptureStatistics", &Self::CaptureStatistics,
             "SaveManager.SaveLevel: 保存 TowerStats 数据失败 -> "},
            {"CaptureLevelState", &Self::CaptureLevelState},
        };
        RunCheckpointStages<Self>(*this, kStages);
        TelemetryCheckpointText text;
        if (draft_.HasTelemetryCheckpoint()) text = draft_.TelemetryCheckpoint();
        GameTelemetry::AttachCheckpoint(text);
        if (text) draft_.SetTelemetryCheckpoint(*text);
    }

private:
    static LevelManager& Level() { return RequiredInScene(LevelManager::TryGetExisting(), "LevelManager"); }

    void CaptureRunState() {
        // SaveLevel compares this stamp with the same constant during combat, to decide whether
        // the checkpoint in hand still counts.
        draft_.SetAttributeSourceFormatVersion(CurrentRunAttributeSourceFormatVersion);
        draft_.SetMapSize(RequiredInScene(GridMapManager::TryGetExisting(), "GridMapManager").mapSize);
        if (!owner_.cursedVaultCurses_) ThrowInvalidOperation("诅咒宝库服务尚未绑定，不能采集完整检查点。");
        draft_.SetCursedVaultPendingCurses(owner_.cursedVaultCurses_->CaptureCheckpoint());
        // Upgrades and achievements write their own fields. If either is absent, the draft keeps
        // what the earlier checkpoint had for it, since the draft starts from CurrentRun().
        if (MetaProgressRuntime* upgrades = MetaProgressRuntime::TryGetExisting())
            upgrades->CaptureCheckpoint(draft_);
        if (const auto* achievements = owner_.World().FindFirst<AchievementManager>(true))
            achievements->CaptureCheckpoint(draft_);
        draft_.SetRandomSeed(owner_.EnsureSingleRunRandomSeed());
        if (InRunEventManager* rescues = InRunEventManager::TryGetExisting())
            draft_.SetEvents(rescues->ExportRunState());
        CaptureRunDifficultySelection(draft_);
        draft_.SetRound(Level().Round());
        const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
        // Here absence is written down: without a board the mode becomes 0 and the item list
        // empty, replacing the values carried over from the earlier checkpoint.
        draft_.SetGameMode(board ? static_cast<std::int32_t>(board->GetGameMode()) : 0);
        draft_.SetPureModeItemIds(board ? board->GetPureModeSelectedItemIds() : IdList());
        draft_.SetShopRewardSettledRound(Level().ShopRewardSettledRound());
        draft_.SetIsEndlessMode(rounds_ && rounds_->IsEndlessMode());
        CaptureMoney();
        DifficultyManager* difficulty = DifficultyManager::TryGetExisting();
        draft_.SetDifficultyState(difficulty ? difficulty->ExportRunState() : RunDifficultyState());
        const WeaponManager* weapons = WeaponManager::TryGetExisting();
        const std::string weapon = weapons ? weapons->CurrentWeaponID() : "";
        draft_.SetWeaponId(weapon.empty() ? "Gun" : weapon);
        if (const GameTimeTracker* time = GameTimeTracker::TryGetExisting())
            draft_.SetGameTime(time->TotalGameTime());
        if (const auto* display = owner_.World().FindFirst<LevelUI>(true)) display->CaptureCheckpoint(draft_);
    }

    // What is still flying to its counter is the player's, and would be lost with the scene.
    void CaptureMoney() {
        CoinManager& coins = RequiredInScene(CoinManager::TryGetExisting(), "CoinManager");
        CurrencyManager& crystals = RequiredInScene(CurrencyManager::TryGetExisting(), "CurrencyManager");
        // Crediting has to come before the totals are read. With 40 coins counted and 5 still in
        // flight, reading first would save 40 instead of 45. The credit goes to the live managers,
        // so it stands even if a later stage fails.
        coins.CreditPickupsInFlight();
        crystals.CreditPickupsInFlight();
        draft_.SetCoin(coins.Coin());
        draft_.SetEarnedCurrency(crystals.Currency());
    }

    void CaptureMap() {
        const GameplayMapThemeController* theme = GameplayMapThemeController::TryGetExisting();
        draft_.SetGameplayMapId(theme ? theme->CurrentMapId() : "Forest");
        if (theme)
            for (const auto* tiles : theme->Object().GetAll<SpecialTerrainTiles>()) tiles->Capture(draft_);
        draft_.SetUnopenedChunks(
            RequiredInScene(owner_.World().FindFirst<UnlockChunkManager>(true), "UnlockChunkTilemap")
                .GetAllUnopenedChunk());
        draft_.SetObstacles(
            RequiredInScene(owner_.World().FindFirst<ObstacleSpawner>(true), "ObstacleTilemap")
                .GetAllObstacleSaveData());
        const CombatSession* session = LevelManager::CurrentSession();
        draft_.SetPendingShopRewards(session ? session->Obstacles()->PendingShopRewards() : 0);
    }

    void CaptureSkills() {
        const SkillManager& skills = RequiredInScene(SkillManager::TryGetExisting(), "SkillManager");
        std::vector<StringIntPair> owned;
        for (const auto& [id, level] : skills.GetSkillIdAndLevel()) owned.push_back({id, level});
        draft_.SetSkills(std::move(owned));
        const ShopItemPool* pool = owner_.World().FindFirst<ShopItemPool>(true);
        const ShopController* shop = ShopController::TryGetExisting();
        draft_.SetLockedOffers(shop ? shop->GetLockedOffers() : std::vector<LockedOfferSaveData>());
        draft_.SetOpeningOffers(shop ? shop->GetOpenOffers() : std::vector<OpeningOfferSaveData>());
        draft_.SetTokenSystemEnabled(!pool || pool->tokenSystemEnabled);
        draft_.SetOwnedTokenTags(pool ? pool->tokenList : std::vector<EItemTag>());
        draft_.SetSkillRuntimeStates(skills.GetSkillRuntimeStates());
        const DragonSkillRuntime* dragon = DragonSkillRuntime::Current();
        draft_.SetDragonSkill(dragon ? dragon->ExportState() : DragonSkillRunState());
        // The cast gives null when the skill isn't owned and also when it is of another type. Both
        // ids are then saved empty, which wipes a choice left from an earlier checkpoint.
        const auto* dice = dynamic_cast<const Skill_Dice*>(skills.FindSkillById("S_Dice"));
        draft_.SetFateChoiceLockedSkillId(dice ? dice->GetFateChoiceLockedSkillId() : "");
        draft_.Apply(Skill_Dice::FateChoiceAskedSkillSaveKey,
                     SaveValue(dice ? dice->GetFateChoiceAskedSkillId() : std::string()));
        draft_.SetNightMarketPiggyBanks(NightMarketPiggyBankFactory::ExportSaveData());
    }

    void CaptureWaveState() {
        std::vector<RoundRuntimeDataSnapshot> cache;
        if (rounds_) cache = rounds_->GetRoundRuntimeCacheSnapshots();
        // The current round gets a fresh snapshot from the WaveManager, which also goes over the
        // cache entry with the same RoundIndex, so that the two can't disagree. With rounds 3, 4
        // and 5 cached and 5 current, the entry for 5 is replaced. If no entry matches, the cache
        // is not extended.
        if (const RoundRuntimeDataPtr round =
                rounds_ ? rounds_->GetCurrentRoundData(Level().Round()) : nullptr) {
            const RoundRuntimeDataSnapshot current =
                RequiredInScene(Level().WaveManager(), "WaveManager").CreateSnapshot(*round);
            for (RoundRuntimeDataSnapshot& cached : cache)
                if (cached.RoundIndex == current.RoundIndex) cached = current;
            draft_.SetCurrentRoundRuntimeData(current);
        } else {
            // The draft starts from the earlier checkpoint, so without this the data of a round
            // that is no longer current would be carried on.
            draft_.ClearCurrentRoundRuntimeData();
        }
        draft_.SetRoundRuntimeCache(std::move(cache));
        if (!rounds_) return;
        std::vector<WaveTagListWrapper> waves;
        // The flag keeps a wave that has no tag list apart from one whose list is empty; value_or
        // alone would save both as an empty list.
        for (const auto& tags : rounds_->WaveTagDatas())
            waves.push_back({tags.has_value(), tags.value_or(std::vector<RandomTagData>())});
        draft_.SetWaveTagDatas(std::move(waves));
    }

    void CaptureBasement() {
        std::vector<TowerBase*> bases = LiveTowers();
        // Exactly one base is required. None or several throws instead of picking one, since the
        // checkpoint takes a single basement state.
        std::erase_if(bases, [](const TowerBase* tower) { return !IsBase(*tower); });
        if (bases.empty()) ThrowInvalidOperation("场景缺少基地，无法保存完整检查点。");
        if (bases.size() > 1) ThrowInvalidOperation("场景包含多个基地，无法保存检查点。");
        TowerBase& base = *bases.front();
        draft_.SetBasement(CaptureBasementState(base));
        GameLog::LogInfo(Format("SaveManager: 保存基地状态 -> ID: {0}, Hp: {1}, MaxHp: {2}", base.ContentId(),
                                base.Hp(), base.MaxHp()));
    }

    void CaptureTowers() {
        std::vector<TowerSaveData> towers;
        // The base is left out because CaptureBasement stores it, and adding it here would save it
        // twice. Dead towers can still be in the spawner's list and are skipped.
        for (TowerBase* tower : LiveTowers())
            if (!IsBase(*tower) && !tower->IsDead()) towers.push_back(CaptureTower(*tower));
        draft_.SetTowers(std::move(towers));
    }

    void CaptureGenes() {
        std::vector<GeneSaveData> genes;
        for (GeneBase* gene : owner_.World().FindAll<GeneBase>(true))
            if (!gene->IsDead() && !gene->Object().IsDoomed()) genes.push_back(CaptureGene(*gene));
        draft_.SetGenes(std::move(genes));
    }

    void CaptureStorage() {
        std::vector<StorageItemSaveData> items;
        if (const StorageBoxController* box = StorageBoxController::TryGetExisting())
            for (const StorageBoxItem* item : box->Items())
                if (!item->Object().IsDoomed()) items.push_back(CaptureStoredItem(*item));
        draft_.SetStorageItems(std::move(items));
    }

    void CaptureStatistics() {
        if (auto* statistics = owner_.World().FindFirst<TowerStats>(true))
            draft_.SetTowerStatistics(statistics->ExportToSaveData());
    }

    // Standby, Combat and a Settlement that isn't won return early, which leaves the level state
    // of the earlier checkpoint in the draft. Other states write their name. A won run adds the
    // loot position but no chests, while Loot without a win adds the position, the unopened chests
    // and the chest sequence. Shop without a win gets the name alone.
    void CaptureLevelState() {
        const LevelState state = Level().State();
        const bool isWon = Level().CanContinueToEndlessMode();
        if (state == LevelState::Standby || state == LevelState::Combat ||
            (state == LevelState::Settlement && !isWon))
            return;
        draft_.SetCurrentLevelState(EnumName(state));
        if (state != LevelState::Loot && !isWon) return;
        draft_.SetLootPosition(RequiredInScene(Level().WaveManager(), "WaveManager").LastSpawnPosition());
        if (isWon) return;
        if (const SkillUIManager* loot = SkillUIManager::TryGetExisting()) {
            draft_.SetLootChests(loot->ExportUnopenedLootChestSaveData());
            draft_.SetLootChestSequence(loot->ExportNextLootChestSequence());
        }
    }

    SaveManager& owner_;
    RunCheckpointData& draft_;
    // Looked up once, when the operation is made. It may be null, so the stages that use it check
    // it first.
    EndlessLevelManager* const rounds_ = EndlessLevelManager::TryGetExisting();
};

bool SaveManager::HasPendingUnitTransitions() const {
    return unitStates_ && unitStates_->HasPendingTransitions();
}

// Returns a finished candidate and puts nothing in force. Build gets CurrentRun() to start from,
// the stages to fill the draft and ValidateRunUnitSnapshots as the check; the caller decides
// whether the result replaces currentRun_.
RunCheckpointData SaveManager::BuildDraft() {
    capturingCheckpoint_ = true;
    // The flag is lowered on a throw as well; otherwise one failed capture would block the saves
    // after it. While it is up, a save asked for from within a stage is turned down instead of
    // starting a nested capture.
    const ScopeExit done([this] { capturingCheckpoint_ = false; });
    return CheckpointDraftBuilder::Build(
        CurrentRun(),
        [this](RunCheckpointData& draft) { CheckpointCaptureOperation(*this, draft).Execute(); },
        &ValidateRunUnitSnapshots);
}

bool SaveManager::SaveLevel() {
    if (IsGameplayRestoreBlocked() || HasPendingUnitTransitions()) return false;
    // No capture is made in combat. True here means that a checkpoint of the current format
    // already exists and stands, not that a new one was written.
    if (LevelManager::CurrentState() == LevelState::Combat)
        return currentRun_ &&
               currentRun_->AttributeSourceFormatVersion() == CurrentRunAttributeSourceFormatVersion;
    try {
        ValidateStorageSaveSources();
    } catch (const Error& failure) {
        GameLog::LogError("无法保存检查点：" + failure.Message());
        return false;
    }
    if (capturingCheckpoint_) return false;
    try {
        currentRun_ = BuildDraft();
    } catch (const Error& failure) {
        GameLog::LogError("检查点采集失败，保留上次提交：" + failure.Message());
        return false;
    }
    if (checkpointHistory_.size() >= kCheckpointHistoryLimit)
        checkpointHistory_.erase(checkpointHistory_.begin());
    // The history gets a copy, so a later commit that syncs permanent fields into currentRun_
    // doesn't change the entries kept here.
    checkpointHistory_.push_back(*currentRun_);
    return true;
}

// Makes the checkpoint that RecoverFailedBuild can go back to. Unlike SaveLevel it throws when
// refused, works in the Shop state alone, and adds nothing to currentRun_ or the history.
RunCheckpointData SaveManager::CaptureBuildRecoveryCheckpoint() {
    if (isReloadingScene_ || checkpointRestoreFailed_ || capturingCheckpoint_ ||
        HasPendingUnitTransitions() || LevelManager::CurrentState() != LevelState::Shop)
        ThrowInvalidOperation("构筑只能在商店阶段的已提交状态导入。");
    return BuildDraft();
}

void SaveManager::RecoverFailedBuild(RunCheckpointData checkpoint) {
    // The checkpoint is put in force and the failed flag raised before loading starts. If
    // LoadLevel returns false, the throw comes with the recovery data already kept, and the flag
    // bars another recovery capture.
    currentRun_ = std::move(checkpoint);
    checkpointRestoreFailed_ = true;
    if (TimeManager* time = TimeManager::TryGetExisting()) time->PauseGame();
    if (!LoadLevel()) ThrowInvalidOperation("构筑失败且恢复未能启动；已保留恢复检查点并禁止保存部分状态。");
}

// The units may be half converted at this point, so the scene is not captured. currentRun_ keeps
// the last checkpoint, and the run is halted until it is loaded again.
void SaveManager::RejectIncompleteUnitTransition(const std::exception_ptr& failure) {
    checkpointRestoreFailed_ = true;
    GameLog::LogError(
        Format("单位转换未能完整提交，已暂停并保留原检查点，请重新加载：{0}", DescribeFailure(failure)));
    HaltRun(*this);
}

}  // namespace game
