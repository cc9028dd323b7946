// The check of a saved run. Sanitizing drops single bad entries and clamps values, and fails only for damage
// to the structure. Validating goes by the same rules for units and skills, but a bad entry fails the whole
// run.

#include "camp/food/camp_food_run_state.h"
#include "camp/rescue/in_run_event_catalog.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "camp/rescue/in_run_event_states.h"
#include "catalog/black_board/game_black_board.h"
#include "combat/content/definitions/unit_definition_factory.h"
#include "combat/unit_state/values/unit_id.h"
#include "core/helpers/game_utils.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/base/format.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "field/entities/base_register.h"
#include "field/entities/tower_stats.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_map_manager.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "field/obstacles/cursed_vault_curse_service.h"
#include "field/obstacles/obstacle_save_data.h"
#include "run/difficulty/difficulty_profile.h"
#include "run/difficulty/run_difficulty_state.h"
#include "run/modes/survivor_weapon_slot.h"
#include "run/waves/round_runtime_data.h"
#include "save/save_content_sanitizer.h"
#include "save/save_manager.h"
#include "save/saved_units.h"
#include "skills/catalogue/skill_dice.h"
#include "skills/dragon/dragon_skill_data.h"
#include "skills/dragon/dragon_skill_runtime.h"
#include "skills/loot/loot_chest_save_data.h"
#include "skills/night_market_piggy_bank.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"

namespace game {
namespace {

using Content = SaveContentSanitizer;
using Cells = std::set<std::pair<int, int>>;

// Counters stay below the largest number, so that the next one exists.
constexpr std::int32_t kLargestCount = std::numeric_limits<std::int32_t>::max() - 1;
// Far beyond what anybody reaches. All enemies of a fight are made before it begins, so that a damaged number
// would take all memory.
constexpr std::int32_t kMostRounds = 1000, kMostEnemiesOfAPoint = 1000;
constexpr std::string_view kRetiredSkill = "S_SignalBooster";

void Require(bool holds, const std::string& message) {
    if (!holds) ThrowInvalidOperation(message);
}

template <class T>
void AtLeastZero(T& value) {
    value = std::max(T{}, value);
}

bool IsTurn(std::int32_t times) {
    return times >= 0 && times <= 3;
}

bool SkillExists(std::string_view id) {
    return SkillDataManager::GetPersistentSkillData(id) != nullptr;
}

const GridMapManager* LiveGrid() {
    const GridMapManager* grid = GridMapManager::TryGetExisting();
    return grid && grid->gridTilesMap ? grid : nullptr;
}

// Without a live grid no position can be told wrong.
bool IsOnGrid(Vector2 position) {
    Vector2Int cell;
    return !LiveGrid() || LiveGrid()->TryWorldPosToGridPosNoClamp(position, cell);
}

// Keeps, of the elements that are good, the first for each key.
template <class T, class IsGood, class KeyOf>
void KeepFirstGood(std::vector<T>& list, IsGood isGood, KeyOf keyOf) {
    std::set<decltype(keyOf(list.front()))> seen;
    std::erase_if(list,
                  [&](const T& element) { return !isGood(element) || !seen.insert(keyOf(element)).second; });
}

void SanitizeWave(RoundRuntimeDataSnapshot& wave) {
    Require(wave.RoundIndex >= 0, "波次结构无效。");
    std::erase_if(wave.Points, [](const auto& point) {
        return !GameBlackBoard::EnemysSO.Contains(point.ID) || point.Count < 0;
    });
    for (EnemySpawnDataPerPoint& point : wave.Points) {
        point.Count = std::min(point.Count, kMostEnemiesOfAPoint);
        AtLeastZero(point.Wait);
        AtLeastZero(point.Interval);
    }
    AtLeastZero(wave.Coins);
    // A chest that has no rarity to choose from would be empty. The content gives the list again.
    std::vector<float>& loot = wave.LootRarityDistribution;
    std::ranges::for_each(loot, AtLeastZero<float>);
    if (std::ranges::none_of(loot, [](float weight) { return weight > 0; })) loot.clear();
    Content::ValidateValues(wave);
}

void NormalizeLootChestParameters(LootChestSaveData& chest) {
    Content::ValidateValues(chest);
    std::erase_if(chest.FixedOptionIds, [](const std::string& id) { return !SkillExists(id); });
    if (!chest.FixedOptionIds.empty())
        chest.OptionCount = static_cast<std::int32_t>(chest.FixedOptionIds.size());
    Require(chest.OptionCount >= 1 && chest.SeedContext, "宝箱参数损坏。");
}

void SanitizeDragonSkill(DragonSkillRunState& state) {
    std::erase_if(state.Usage,
                  [](const auto& use) { return !DragonSkillDataCatalog::FindById(use.SkillId); });
    for (DragonSkillUsageSaveRecord& use : state.Usage) AtLeastZero(use.UsedCount);
    Content::CleanList(state.DestroyedItems, [](DragonDestroyedItemRecord& item) {
        Require(Content::UnitExists(item.ItemId), "物品已移除：" + item.ItemId);
        Require(item.Snapshot.has_value(), "单位身份或持久来源缺失。");
        Content::NormalizeUnit(*item.Snapshot, item.ItemId);
        Content::ValidateValues(item);
        Require(IsTurn(item.RotationTimes) && item.MaximumHealth >= 0, "龙技能回收物品参数无效。");
    });
    AtLeastZero(state.WaveUsedCount);
}

void SanitizeEvents(InRunEventRunState& events) {
    const auto isUnknown = [](const std::string& id) { return !InRunEventCatalog::Get(id); };
    std::erase_if(events.ScheduledEvents, [&](const auto& event) { return isUnknown(event.EventId); });
    std::erase_if(events.SeenEventIds, isUnknown);
    if (isUnknown(events.PendingEventId)) events.PendingEventId.clear();
    if (isUnknown(events.ActiveProtection.EventId)) events.ActiveProtection = {};
}

// Tells without a live grid what can't be on it: the middle of the board is the middle of the world.
bool IsNearBoard(Vector2 position, Vector2Int size) {
    const Vector2 reach = size.ToFloat();
    return size.x <= 0 || size.y <= 0 || (std::abs(position.x) <= reach.x && std::abs(position.y) <= reach.y);
}

void SanitizeLayoutAndLoot(SaveFieldBuffer& buffer, Vector2Int size) {
    const bool hasChunks =
        buffer.Change<std::vector<Vector2>>("UnopenedChunks", [size](std::vector<Vector2>& chunks) {
            Content::ValidateValues(chunks);
            Require(std::ranges::all_of(chunks,
                                        [size](Vector2 at) { return IsNearBoard(at, size) && IsOnGrid(at); }),
                    "关键地图地块坐标越界。");
            KeepFirstGood(
                chunks, [](Vector2) { return true; }, [](Vector2 at) { return std::pair(at.x, at.y); });
        });
    const bool hasObstacles =
        buffer.Change<std::vector<ObstacleSaveData>>("ObstacleSaveData", [](auto& obstacles) {
            KeepFirstGood(
                obstacles,
                [](const ObstacleSaveData& obstacle) {
                    return GameBlackBoard::ObstaclesSO.Contains(obstacle.id) &&
                           std::isfinite(obstacle.position.x) && std::isfinite(obstacle.position.y) &&
                           IsOnGrid(obstacle.position);
                },
                [](const ObstacleSaveData& obstacle) {
                    return std::pair(obstacle.position.x, obstacle.position.y);
                });
            for (ObstacleSaveData& obstacle : obstacles) {
                AtLeastZero(obstacle.hp);
                AtLeastZero(obstacle.growthRounds);
            }
        });
    Require(hasChunks && hasObstacles, "地图结构缺失。");
    buffer.Change<std::vector<LootChestSaveData>>(
        "LootChestSaveData", [](auto& chests) { Content::CleanList(chests, NormalizeLootChestParameters); });
}

void SanitizeRunFeatures(SaveFieldBuffer& buffer) {
    buffer.Change<std::vector<PendingCurseSaveData>>(
        CursedVaultCurseService::PendingCursesSaveKey, [](auto& curses) {
            Content::CleanList(curses, [](const PendingCurseSaveData& curse) {
                Require(curse.IsValid(), "诅咒条目无效。");
            });
        });
    buffer.Change<CampFoodRuntimeSaveData>("CampFoodRuntimeState", [](CampFoodRuntimeSaveData& dish) {
        if (!IsDefinedEnum(dish.Food)) dish.Food = CampFoodType::None;
        AtLeastZero(dish.RemainingRounds);
    });
    buffer.Change<DragonSkillRunState>("DragonSkill.RunState", SanitizeDragonSkill);
    buffer.Change<InRunEventRunState>(InRunEventPersistence::RunSaveKey, SanitizeEvents);
    buffer.Change<std::vector<RoundRuntimeDataSnapshot>>(
        "RoundRuntimeCache", [](auto& waves) { Content::CleanList(waves, SanitizeWave); });
    buffer.Change<RoundRuntimeDataSnapshot>("CurrentRoundRuntimeData", SanitizeWave);
    for (const std::string_view key :
         {Skill_Dice::FateChoiceLockedSkillSaveKey, Skill_Dice::FateChoiceAskedSkillSaveKey})
        buffer.Change<std::string>(key, [](std::string& id) {
            if (!SkillExists(id)) id.clear();
        });
}

// The unit must fit today's content as it stands.
void ValidateRunPersistentSnapshot(const std::string& id, UnitPersistentSnapshot& snapshot) {
    Require(snapshot.FormatVersion == UnitPersistentSnapshot::CurrentFormatVersion &&
                snapshot.DefinitionId == id && snapshot.Metadata,
            "检查点单位 " + id + " 缺少当前统一快照。");
    UnitDefinitionFactory::ValidateSnapshot(snapshot, id);
}

// One pass over a run. It remembers what it has accepted, so that later entries can't claim the same.
class RunSanitizer {
public:
    explicit RunSanitizer(SaveFieldBuffer& buffer, bool isStrict = false)
        : buffer_(buffer), isStrict_(isStrict) {}

    void Run() {
        Content::RequireCatalog();
        RequireStructure();
        SanitizeNumbers();
        SanitizeUnitsAndSkills();
        buffer_.Change<std::vector<NightMarketPiggyBankSaveData>>("NightMarketPiggyBanks", [&](auto& banks) {
            AcceptEach(banks, [&](NightMarketPiggyBankSaveData& bank) { AcceptPiggyBank(bank); });
        });
        buffer_.Change<RunDifficultyState>("RunDifficultyState",
                                           [&](auto& state) { SanitizeDifficultyState(state); });
        SanitizeLayoutAndLoot(buffer_, size_);
        SanitizeRunFeatures(buffer_);
        buffer_.Change<TowerStatsSaveData>("TowerStatsData",
                                           [&](auto& statistics) { SanitizeStatistics(statistics); });
        SaveManager::SanitizeProgressInputs(buffer_);
        SaveManager::SanitizeSkinInputs(buffer_);
        SaveManager::SanitizeSavedDifficulty(buffer_, true);
        for (const auto& [key, value] : buffer_.Enumerate())
            if (value.HasValue()) CheckValues(*value.Type(), value.Data());
        if (dropped_ > 0) GameLog::LogWarning(Format("存档清理完成：跳过 {0} 个失效或损坏条目。", dropped_));
    }

    void SanitizeUnitsAndSkills() {
        SanitizeUnits();
        SanitizeSkills();
    }

private:
    template <class T, class Accept>
    void AcceptEach(std::vector<T>& list, Accept accept) {
        if (isStrict_)
            std::ranges::for_each(list, accept);
        else
            dropped_ += Content::CleanList(list, accept);
    }

    void RequireStructure() {
        const RunCheckpointData run = SaveManager::DecodeRunFields(buffer_);
        Require(run.Basement() && run.Basement()->persistentSnapshot.FormatVersion != 0 && run.Towers() &&
                    run.Genes() && run.StorageItems() && run.Skills() && run.SkillRuntimeStates(),
                "对局关键结构缺失。");
        round_ = run.Round();
        Require(run.HasRound() && round_ >= 0 && round_ <= kMostRounds && run.RandomSeed() != 0 &&
                    !run.RunId().empty(),
                "对局回合或结算身份无效。");
        const RunDifficultyState* difficulty = run.DifficultyState();
        Require(difficulty && difficulty->RunSnapshot && difficulty->RandomState.RootSeed != 0,
                "对局难度或随机状态损坏。");
        // Of the settlements only that of a victory is saved, after which the run may go on.
        const IdList calmStates{"Shop", "Loot", "OpenChunk", "EnemyEnhance", "Event", "Settlement"};
        Require(ListHolds(&calmStates, run.CurrentLevelState()), "对局阶段缺失或不允许恢复。");
    }

    void SanitizeNumbers() {
        for (const std::string key : {"Currency", "Coin"})
            Require(buffer_.Change<std::int32_t>(key, AtLeastZero<std::int32_t>),
                    "对局缺少经济字段：" + key + "。");
        buffer_.Change<float>("GameTime", [](float& seconds) {
            Content::ValidateValues(seconds);
            AtLeastZero(seconds);
        });
        if (!SaveManager::WeaponExists(buffer_.Load<std::string>("CurrentWeaponID")))
            buffer_.Save("CurrentWeaponID", "Gun");
        if (buffer_.Load("MapSize", size_)) Require(size_.x >= 1 && size_.y >= 1, "地图尺寸无效。");
        if (LiveGrid()) size_ = LiveGrid()->mapSize;
    }

    bool IsFree(std::pair<int, int> cell) const {
        const auto [x, y] = cell;
        return x >= 0 && y >= 0 && (size_.x <= 0 || x < size_.x) && (size_.y <= 0 || y < size_.y) &&
               !occupied_.contains(cell);
    }

    // `place` is none for a unit that takes no cells.
    void AcceptUnit(const std::string& id, UnitPersistentSnapshot& snapshot, std::int32_t entityId,
                    UnitContext context, std::optional<Vector2Int> place, std::int32_t turns) {
        Require(Content::UnitExists(id), "内容已移除：" + id);
        isStrict_ ? ValidateRunPersistentSnapshot(id, snapshot) : Content::NormalizeUnit(snapshot, id);
        const UnitId logicalId = UnitId::Parse(snapshot.UnitId);
        Require(snapshot.Context == context && entityId >= 1 && entityId <= kLargestCount &&
                    !logicalIds_.contains(logicalId) && !entityContent_.contains(entityId),
                "单位上下文或身份无效/重复。");
        Require(IsTurn(turns), "旋转超出0到3。");
        if (place) {
            Cells cells;
            SaveManager::ValidatePlacementInput(id, *place, turns, cells);
            Require(std::ranges::all_of(cells, [&](auto cell) { return IsFree(cell); }),
                    "单位占地越界或重叠。");
            occupied_.merge(cells);
        }
        logicalIds_.insert(logicalId);
        entityContent_.emplace(entityId, id);
    }

    template <class Record, class Accept>
    void SanitizeUnitList(std::string_view key, Accept accept) {
        buffer_.Change<std::vector<Record>>(key, [&](std::vector<Record>& records) {
            AcceptEach(records, [&](Record& record) {
                Content::ValidateValues(record.reward);
                AtLeastZero(record.reward);
                accept(record);
            });
        });
    }

    void SanitizeUnits() {
        buffer_.Change<BasementSaveData>("BasementSaveData", [&](BasementSaveData& base) {
            const std::string id = base.persistentSnapshot.DefinitionId;
            AcceptUnit(id, base.persistentSnapshot, base.entityID, UnitContext::Field, base.gridPos,
                       base.rotateTimes);
        });
        SanitizeUnitList<TowerSaveData>("Towers", [&](TowerSaveData& tower) {
            AcceptUnit(tower.id, tower.persistentSnapshot, tower.entityID, UnitContext::Field,
                       tower.heldByPrincess ? std::nullopt : std::optional(tower.gridPos), tower.rotateTimes);
        });
        SanitizeUnitList<GeneSaveData>("Genes", [&](GeneSaveData& gene) {
            StoredUnitPersistenceSaveData& state = gene.genePersistence;
            Require(state.IsPresent(), "因子快照缺失。");
            AcceptUnit(gene.id, state.persistentSnapshot, state.entityID, UnitContext::Field, gene.gridPos,
                       gene.rotateTimes);
        });
        SanitizeUnitList<StorageItemSaveData>("StorageItems", [&](StorageItemSaveData& item) {
            const bool isTower = SaveManager::IsTowerUnitId(item.id);
            // Not {}: when the second of the two is chosen, g++ 12 leaves its strings unconstructed.
            (isTower ? item.genePersistence : item.towerPersistence) = StoredUnitPersistenceSaveData();
            StoredUnitPersistenceSaveData& state = isTower ? item.towerPersistence : item.genePersistence;
            Require(state.IsPresent(), "仓库快照缺失。");
            StorageBoxItem::ValidateWarpPortalSnapshot(item.wasWarpPortalDestroyed, item.warpPortalRepairCost,
                                                       item.warpPortalRepairHp);
            AcceptUnit(item.id, state.persistentSnapshot, state.entityID, UnitContext::Stored, std::nullopt,
                       item.rotateTimes);
        });
    }

    void SanitizeSkills() {
        std::set<std::string> accepted;
        buffer_.Change<std::vector<StringIntPair>>("Skills_List", [&](auto& skills) {
            AcceptEach(skills, [&](StringIntPair& skill) {
                const SkillDataSO* record = SkillDataManager::GetPersistentSkillData(skill.key);
                Require(record && skill.value >= 1 && accepted.insert(skill.key).second,
                        "技能失效或重复：" + skill.key + "。");
                if (record->MaxStack > 0) skill.value = std::min(skill.value, record->MaxStack);
            });
        });
        buffer_.Change<SkillNumbers>("SkillRuntimeStates", [&](SkillNumbers& progress) {
            for (const auto& [key, value] : std::exchange(progress, {})) {
                try {
                    SkillManager::ValidateSkillRuntimeState(key, value);
                    progress.TryAdd(key, value);
                } catch (const Error& failure) {
                    if (isStrict_ || !failure.Is(ErrorKind::InvalidOperation)) throw;
                    ++dropped_;
                }
            }
        });
        buffer_.Change<std::vector<EItemTag>>("OwnedTokenTags", [](auto& tags) {
            std::erase_if(tags, [](EItemTag tag) { return !IsDefinedEnum(tag); });
        });
    }

    void AcceptPiggyBank(NightMarketPiggyBankSaveData& bank) {
        const std::pair cell(bank.gridPosition.x, bank.gridPosition.y);
        Require(IsFree(cell), "存钱罐占地越界或重叠。");
        Require(bank.growthRoundInterval >= 1, "存钱罐成长间隔无效。");
        AtLeastZero(bank.reward);
        AtLeastZero(bank.growthPerInterval);
        bank.pendingRoundCount = std::clamp(bank.pendingRoundCount, 0, bank.growthRoundInterval - 1);
        bank.lastObservedRound = std::clamp(bank.lastObservedRound, -1, round_);
        occupied_.insert(cell);
    }

    void SanitizeDifficultyState(RunDifficultyState& state) const {
        const auto profile = DifficultyProfile::LoadRuntimeProfile();
        Require(profile != nullptr, "难度目录尚未加载。");
        RunDifficultySnapshot& rules = *state.RunSnapshot;
        rules.SelectedLinearTierIndex =
            std::max(0, std::min(rules.SelectedLinearTierIndex, profile->GetMaxLinearTierIndex()));
        // Higher tiers bring several new enemies and obstacles under one id, and all of them count.
        std::set<std::string> seen;
        std::erase_if(rules.ActiveModifiers, [&](const DifficultyModifierSnapshotEntry& entry) {
            return !profile->GetModifier(entry.ModifierId) || entry.Level <= 0 ||
                   (!DifficultyProfile::ShouldAccumulateMultipleEntries(entry.ModifierId) &&
                    !seen.insert(entry.ModifierId).second);
        });
        seen.clear();
        for (const DifficultyRandomCounter& counter : state.RandomState.Counters)
            Require(!IsBlank(counter.Key) && counter.Count >= 0 && counter.Count <= kLargestCount &&
                        seen.insert(counter.Key).second,
                    "难度随机计数损坏，不能猜测下一次随机结果。");
        std::erase_if(state.ShopState.DebuffTargets, [&](const DifficultyDebuffTargetRecord& record) {
            return !profile->GetModifier(record.ModifierId) || record.RoundIndex < 0 ||
                   record.RoundIndex > round_;
        });
        for (DifficultyDebuffTargetRecord& record : state.ShopState.DebuffTargets)
            std::erase_if(record.EntityIds, [&](std::int32_t id) { return !entityContent_.contains(id); });
    }

    void SanitizeStatistics(TowerStatsSaveData& statistics) const {
        // The princess's weapons deal their damage under a tower's kind of name, such as "T_Bow".
        const auto isTower = [](const std::string& id) {
            return !id.empty() && (Content::ContentExists(TowerStats::NormalizeTowerId(id)) ||
                                   GameBlackBoard::TryGetExisting()->GetWeaponDataForDisplay(id));
        };
        const auto towerOf = [](const auto& entry) { return TowerStats::NormalizeTowerId(entry.towerID); };
        const auto cleanRounds = [&](std::vector<RoundDamageEntry>& rounds) {
            KeepFirstGood(
                rounds,
                [&](const auto& entry) {
                    return entry.round >= 0 && entry.round <= round_ && entry.damage >= 0;
                },
                [](const auto& entry) { return entry.round; });
        };
        KeepFirstGood(
            statistics.towerStats,
            [&](const auto& entry) {
                return isTower(entry.towerID) && entry.damage >= 0 && entry.killCount >= 0;
            },
            towerOf);
        for (TowerStatEntry& entry : statistics.towerStats) cleanRounds(entry.roundDamageDict);
        KeepFirstGood(
            statistics.towerDamageStats,
            [&](const auto& entry) { return isTower(entry.towerID) && entry.damage >= 0; }, towerOf);
        KeepFirstGood(
            statistics.towerPoisonStats,
            [&](const auto& entry) {
                return isTower(entry.towerID) && entry.totalPoisonDamage >= 0 && entry.poisonTicks >= 0 &&
                       entry.maxStacks >= 0;
            },
            towerOf);
        for (TowerEntityStatEntry& entry : statistics.towerEntityStats) {
            if (const auto known = entityContent_.find(entry.entityID);
                entry.contentId.empty() && known != entityContent_.end())
                entry.contentId = known->second;
            cleanRounds(entry.roundDamageDict);
        }
        KeepFirstGood(
            statistics.towerEntityStats,
            [&](const auto& entry) {
                return entry.entityID >= 1 && entry.entityID <= kLargestCount && entry.damage >= 0 &&
                       entry.killCount >= 0 && isTower(entry.contentId);
            },
            [](const auto& entry) { return entry.entityID; });
    }

    SaveFieldBuffer& buffer_;
    bool isStrict_;
    std::int32_t round_ = 0;
    // A side of 0 sets no bound.
    Vector2Int size_;
    std::set<UnitId> logicalIds_;
    std::map<std::int32_t, std::string> entityContent_;
    Cells occupied_;
    int dropped_ = 0;
};

// ---- what only a whole checkpoint can be wrong about

void DropRetiredSkill(RunCheckpointData& checkpoint) {
    std::vector<StringIntPair> skills = *checkpoint.Skills();
    if (std::erase_if(skills, [](const StringIntPair& skill) { return skill.key == kRetiredSkill; }) > 0)
        checkpoint.SetSkills(std::move(skills));
}

void ValidateBase(const BasementSaveData* base) {
    Require(base && base->persistentSnapshot.FormatVersion != 0, "检查点缺少基地统一持久快照。");
    const std::string& id = base->persistentSnapshot.DefinitionId;
    Require(BaseRegister::IsDragonTowerId(id), "检查点基地类型无效。");
    if (!base->skinId.empty()) BaseRegister::ValidateSkin(id, base->skinId);
}

void ValidateUnitKinds(const RunCheckpointData& checkpoint) {
    const auto requireKind = [](const std::string& id, bool isOfKind) {
        Require(isOfKind, "检查点单位种类无效：" + id + "。");
    };
    int held = 0;
    for (const TowerSaveData& tower : *checkpoint.Towers()) {
        requireKind(tower.id, SaveManager::IsTowerUnitId(tower.id));
        if (!tower.heldByPrincess) continue;
        Require(++held == 1 && checkpoint.GameMode() == static_cast<std::int32_t>(EGameMode::Survivor),
                "检查点公主持枪数量或游戏模式无效。");
        Require(SurvivorWeaponSlot::IsEquippable(GameBlackBoard::TowersSO.At(tower.id).Get()),
                "检查点 " + tower.id + " 不是可持有的枪械。");
    }
    for (const GeneSaveData& gene : *checkpoint.Genes())
        requireKind(gene.id, SaveManager::IsGeneUnitId(gene.id));
}

// Or the player would find out in the middle of the loaded scene.
void ValidateMap(const std::string& id) {
    Require(id.empty() || EqualsIgnoringCase(id, GameplayMapThemeController::OriginalMapId) ||
                std::ranges::any_of(
                    LoadAll<GameplayMapTheme>("SO/Maps"),
                    [&](const Ref<GameplayMapTheme>& map) { return EqualsIgnoringCase(map->mapId, id); }),
            "地图已移除：" + id);
}

GridCellsShape ShapeOf(const std::string& id) {
    if (SaveManager::IsTowerUnitId(id)) return GameBlackBoard::TowersSO.At(id)->Shape;
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    const Ref<GeneDataSO> gene = board ? board->GetGeneData(id) : nullptr;
    Require(gene != nullptr, "内容已移除：" + id);
    return gene->Shape;
}

}  // namespace

void SaveManager::SanitizeRunFields(SaveFieldBuffer& buffer) {
    RunSanitizer(buffer).Run();
}

void SaveManager::SanitizeRunCheckpoint(RunCheckpointData& checkpoint) {
    SaveFieldBuffer buffer = checkpoint.ToFields();
    SanitizeRunFields(buffer);
    checkpoint.ApplyAll(buffer);
}

void SaveManager::ValidateRunUnitSnapshots(RunCheckpointData& checkpoint) {
    Require(checkpoint.CheckpointRevision() > 0 && checkpoint.HasCoin() && checkpoint.HasRound() &&
                checkpoint.Skills() && checkpoint.SkillRuntimeStates() && checkpoint.UnopenedChunks() &&
                checkpoint.Obstacles(),
            "检查点缺少提交号或必要的本局输入。");
    Require(IsDefinedEnum(static_cast<EGameMode>(checkpoint.GameMode())), "检查点游戏模式无效。");
    ValidateMap(checkpoint.GameplayMapId());
    DropRetiredSkill(checkpoint);
    const auto* curses = checkpoint.CursedVaultPendingCurses();
    CursedVaultCurseService::ValidateCheckpoint(curses ? std::optional(*curses) : std::nullopt);
    Require(checkpoint.Towers() && checkpoint.Genes() && checkpoint.StorageItems(), "检查点缺少单位集合。");
    ValidateBase(checkpoint.Basement());
    ValidateUnitKinds(checkpoint);
    SaveFieldBuffer fields = checkpoint.ToFields();
    RunSanitizer(fields, true).SanitizeUnitsAndSkills();
}

void SaveManager::ValidatePlacementInput(const std::string& id, Vector2Int position, std::int32_t rotation,
                                         Cells& occupied) {
    Require(IsTurn(rotation), "单位 " + id + " 的旋转无效。");
    IntMatrix cells = GridCellsGroup::MatrixOf(ShapeOf(id));
    for (std::int32_t turn = 0; turn < rotation; ++turn) cells = GameUtils::Rotate90Clockwise(cells);
    if (position.x > kLargestCount - cells.Rows() || position.y > kLargestCount - cells.Columns())
        throw Error(ErrorKind::Overflow, "Arithmetic operation resulted in an overflow.");
    for (int x = 0; x < cells.Rows(); ++x)
        for (int y = 0; y < cells.Columns(); ++y)
            if (cells.At(x, y) != 0 && !occupied.emplace(position.x + x, position.y + y).second)
                ThrowInvalidOperation(
                    Format("单位 {0} 与其他单位占地重叠：({1}, {2})。", id, position.x + x, position.y + y));
}

void SaveManager::ValidateStorageSaveSources() {
    const StorageBoxController* box = StorageBoxController::TryGetExisting();
    if (!box) return;
    for (const StorageBoxItem* item : box->Items()) {
        const UnitPersistenceBinding* binding = item->Persistence();
        const bool isOfItsKind =
            IsTowerUnitId(item->ID())
                ? dynamic_cast<const TowerPersistenceBinding*>(binding) != nullptr
                : IsGeneUnitId(item->ID()) && dynamic_cast<const GenePersistenceBinding*>(binding);
        Require(item->ID().empty() || isOfItsKind, "仓库单位 " + item->ID() + " 的持久状态缺失或类型错误。");
    }
}

}  // namespace game
