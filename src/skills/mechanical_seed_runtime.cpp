/*
 * Follows every mechanical seed on the field from shop to shop and swaps a ripe one for a
 * recommended gene. Entering a shop starts one routine that locks input, raises the count kept in
 * each seed's UnitState and then takes the ripe seeds one by one: roll a rarity, search for a
 * gene, play the feedback, replace. The static functions reach the single component through a
 * file-wide reference that OnCreate sets. The maturing flag and the input lock belong together,
 * and EndMaturation releases both however the routine ends. Granting a seed and ripening one are
 * each followed by an autosave attempt.
 */
#include "skills/mechanical_seed_runtime.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/session/combat_entity_lifecycle.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/variants/content_variant.h"
#include "economy/items_to_be_had.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "engine/animation/feedback_player.h"
#include "engine/base/random.h"
#include "engine/base/scope_exit.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/gene_base.h"
#include "field/grid/grid_drop.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "mechanics/links/link_manager.h"
#include "recommendation/gene_recommendation_module.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"
#include "skills/new_meta_skill_helpers.h"

namespace game {

REGISTER_TYPE(MechanicalSeedRuntime);

namespace {

// The rest is the chance of the third rank.
constexpr float Rank1RewardChance = 0.5f, Rank2RewardChance = 0.3f;
// One seed takes at least 1.2 seconds: 0.5 with its own picture, then 0.7 with the picture of the
// reward.
constexpr double kShakeSeconds = 0.5, kShowSeconds = 0.7;
// Handed to each step of the search in FindReward, which waits a frame between steps so that a
// long gene list does not stall the game.
constexpr std::int32_t kGeneChecksPerFrame = 12;
constexpr std::string_view LogPrefix = "[MechanicalSeedRuntime]";
// For following a seed through its shops in the log.
constexpr bool EnableVerboseLog = false;

Ref<MechanicalSeedRuntime> instance;

// The prefix is passed first and fills {0}, so a caller's own arguments start at {1}. They are
// evaluated even while the log is switched off.
template <class... Arguments>
void LogVerbose(std::string_view format, const Arguments&... arguments) {
    if (EnableVerboseLog) GameLog::LogFormat(format, LogPrefix, arguments...);
}

GeneRecommendationOptions RecommendationOptions() {
    return {.MaxResultCount = 0,
            .ExcludedGeneIds = {std::string(MechanicalSeedRuntime::MechanicalSeedGeneId)}};
}

// Tells seeds from other genes by content id, the same id that the recommendation options exclude.
bool IsMechanicalSeedGene(std::string_view id) {
    return id == MechanicalSeedRuntime::MechanicalSeedGeneId;
}

// Only genes of exactly this rarity, and never another seed.
GeneRecommendationOptions GetRecommendationOptionsForRewardRarity(EItemRarity rarity) {
    // The rarity is enforced by exclusion: the seed's own id is in the set from the start, and
    // each gene of another rank, or without data, is added. For Rank2 only the Rank2 genes stay
    // open.
    GeneRecommendationOptions options = RecommendationOptions();
    for (const auto& [id, gene] : GameBlackBoard::GenesSO)
        if (!gene || gene->RankLevel != static_cast<std::int32_t>(rarity)) options.ExcludedGeneIds.insert(id);
    return options;
}

// A mode may sell only a part of the items.
GeneRecommendationOptions OfThisRun(GeneRecommendationOptions options) {
    // Adds to the exclusions and takes none away, so the rarity filter put in before still holds.
    // Ids already excluded skip the lookup.
    ItemsToBeHad toBeHad;
    for (const auto& [id, gene] : GameBlackBoard::GenesSO)
        if (!options.ExcludedGeneIds.contains(id) && !toBeHad.Contain(id)) options.ExcludedGeneIds.insert(id);
    return options;
}

// Does nothing without a save manager, during a restore, or outside the shop and loot states. The
// level is saved first, and the autosave is written only when that succeeded.
void SaveAutosaveSnapshotImmediately() {
    SaveManager* saves = SaveManager::TryGetExisting();
    const auto state = LevelManager::CurrentState();
    if (saves && !SaveManager::IsRunBeingRestored() &&
        (state == LevelState::Shop || state == LevelState::Loot) && saves->SaveLevel())
        saves->SaveAutoSave(false);
}

// Each cell that the unit covers must point back at the unit, so a seed in the box or in the
// player's hand does not grow. An empty list is refused explicitly, since all_of would accept it.
bool IsPlacedOnField(const GeneBase& gene) {
    const GridMapManager* map = GridMapManager::TryGetExisting();
    if (!map || !gene.gridUnit) return false;
    const std::vector<Vector2Int> cells = GridUnitManager::GetMapGridPosList(gene.gridUnit.Get());
    return !cells.empty() && std::ranges::all_of(cells, [&](Vector2Int cell) {
        const GridTile* tile = map->GetTileByGridPos(cell);
        return tile && tile->gridUnit == gene.gridUnit;
    });
}

// One roll is cut into three ranges: below 0.5 gives Rank1, from there to below 0.8 gives Rank2,
// and the rest Rank3. A roll of 0.65 therefore gives Rank2.
EItemRarity RollRewardRarity() {
    const float roll = Random::Shared().Unit();
    if (roll < Rank1RewardChance) return EItemRarity::Rank1;
    return roll < Rank1RewardChance + Rank2RewardChance ? EItemRarity::Rank2 : EItemRarity::Rank3;
}

// The rolled rarity first, and then the nearest others.
std::array<EItemRarity, 3> GetRewardRaritySearchOrder(EItemRarity rolled) {
    using enum EItemRarity;
    if (rolled == Rank1) return {Rank1, Rank2, Rank3};
    if (rolled == Rank2) return {Rank2, Rank1, Rank3};
    return {Rank3, Rank2, Rank1};
}

// All in one frame, on the board as it is now. Empty when no gene suits.
std::string FindBestRewardGeneId(EItemRarity rolled) {
    // The search stops at the first rarity with a candidate. It leaves out the OfThisRun filter,
    // so it can still find a gene when FindReward came back with nothing.
    for (const EItemRarity rarity : GetRewardRaritySearchOrder(rolled))
        if (const GeneRecommendationResult result = GeneRecommendationModule::RecommendBestGeneFast(
                GetRecommendationOptionsForRewardRarity(rarity));
            result.BestCandidate)
            return result.BestCandidate->GeneID;
    return {};
}

// The item is put on the spawn point before the force acts on it.
void PopIntoBox(StorageBoxItem& item) {
    StorageBoxController::Instance()->SetStorageBoxOnSpawnPoint(item.GridUnit());
    item.ApplyPopForce();
}

}  // namespace

// May be called repeatedly: an existing component is looked up before a new one is made, and the
// new one enters itself as the instance in OnCreate.
void MechanicalSeedRuntime::EnsureInstance() {
    if (!instance) instance = engine::World::Current().FindFirst<MechanicalSeedRuntime>(true);
    if (!instance) engine::World::Current().Create("MechanicalSeedRuntime").Add<MechanicalSeedRuntime>();
}

bool MechanicalSeedRuntime::IsMaturing() {
    return instance && instance->_isMaturing;
}

// Creates the seed in the storage box and either hands it to the mouse or lets it pop in at the
// spawn point. Returns false, with a warning in the log, if there is no storage or it yields no
// item; nothing is saved then.
bool MechanicalSeedRuntime::GrantMechanicalSeedToStorage(bool pickOnSpawn) {
    StorageBoxController* storage = StorageBoxController::TryGetExisting();
    StorageBoxItem* seed = storage ? storage->StoreNew(std::string(MechanicalSeedGeneId)) : nullptr;
    if (!seed) {
        GameLog::LogWarning(storage
                                ? "[MechanicalSeedRuntime] 发放机械种子失败，未生成仓库物品。"
                                : "[MechanicalSeedRuntime] 未找到 StorageBoxController，无法发放机械种子。");
        return false;
    }
    // The count starts at 0 and is written before the snapshot below, so the saved seed carries
    // it.
    if (UnitState* state = seed->UnitState()) state->SetMechanicalSeedPlacedRoundCount(0);
    if (pickOnSpawn)
        storage->SetStorageBoxOnMousePoint(seed->GridUnit());
    else
        PopIntoBox(*seed);
    SaveAutosaveSnapshotImmediately();
    LogVerbose("{0} 已发放机械种子到仓库，pickOnSpawn={1}", pickOnSpawn);
    return true;
}

void MechanicalSeedRuntime::OnCreate() {
    // A second component destroys its own object and leaves the first as the instance.
    if (instance && instance != this) return World().Destroy(Object());
    instance = this;
}

void MechanicalSeedRuntime::OnEnable() {
    // The lambda holds this component, so the subscription is kept in a member and cut in
    // OnDisable.
    levelState_ = LevelManager::OnSwitchLevelState.Subscribe([this](LevelState state) {
        if (state == LevelState::Shop) OnShopEntered();
    });
    LogVerbose("{0} 已订阅放置与Shop状态事件");
}

void MechanicalSeedRuntime::OnDisable() {
    // Disconnecting first keeps a shop from starting a new routine during the shutdown. The flag
    // and the lock are then released here as well, so a maturation cut off halfway leaves neither
    // behind.
    levelState_.Disconnect();
    StopRoutines();
    EndMaturation();
}

void MechanicalSeedRuntime::EndMaturation() {
    _isMaturing = false;
    GameplayInputGate::Unlock(this);
}

// The shop of a continued run has been counted before it was saved.
void MechanicalSeedRuntime::OnShopEntered() {
    const std::int32_t round = LevelManager::Instance()->Round();
    // The round is stored and compared in one step, so a second entry into the shop of round 3 is
    // ignored. During a restore the routine starts even for a stored round, because ripe seeds in
    // the loaded run may still be due.
    if (std::exchange(_lastAdvancedShopRound, round) == round && !SaveManager::IsRunBeingRestored()) return;
    LogVerbose("{0} 进入Shop回合，Round={1}，开始推进机械种子成长", round);
    // Whether the round counts is decided now and passed as a value. The routine waits until the
    // restore is over, and asking afterwards would count the saved shop twice.
    StartRoutine(AdvanceAllPlacedMechanicalSeeds(!SaveManager::IsRunBeingRestored()));
}

Routine MechanicalSeedRuntime::AdvanceAllPlacedMechanicalSeeds(bool advancesRound) {
    // Set before the first wait, so IsMaturing is true and input stays locked during a restore
    // too, and even when no seed turns out to be ripe.
    _isMaturing = true;
    GameplayInputGate::Lock(this);
    // However this ends, the run must not stay locked.
    const ScopeExit unlock([this] { EndMaturation(); });
    while (SaveManager::IsRunBeingRestored()) co_await NextFrame();
    std::vector<Ref<GeneBase>> mature;
    const SaveManager* saves = SaveManager::TryGetExisting();
    // With gameplay restore blocked, no count is changed and no seed ripens.
    if (saves && saves->IsGameplayRestoreBlocked()) co_return;
    const std::vector<Ref<GeneBase>> genes = NewMetaSkillHelpers::LivingGenes();
    if (genes.empty()) {
        LogVerbose("{0} 当前场上没有任何Gene，跳过成长推进");
        co_return;
    }
    std::int32_t placedSeeds = 0;
    for (const Ref<GeneBase>& gene : genes) {
        if (!IsMechanicalSeedGene(gene->ContentId()) || !gene->UnitState()) continue;
        if (!IsPlacedOnField(*gene)) {
            LogVerbose("{0} 检测到机械种子未被识别为场上有效单位，EntityID={1}", gene->InstanceId());
            continue;
        }
        ++placedSeeds;
        // Clamping comes before adding. A seed that failed to ripen goes from 2 to 3, and in the
        // next shop is clamped back to 2 and raised to 3 again, so it stays due. A negative count
        // is treated as 0. In a continued run nothing is added: 1 stays 1, while 2 is already
        // enough to ripen.
        const std::int32_t shops =
            std::clamp(gene->UnitState()->MechanicalSeedPlacedRoundCount(), 0, MatureRoundRequirement) +
            (advancesRound ? 1 : 0);
        gene->UnitState()->SetMechanicalSeedPlacedRoundCount(shops);
        LogVerbose("{0} 推进机械种子成长，EntityID={1}，PlacedRoundCount={2}", gene->InstanceId(), shops);
        // Ripe seeds are only collected here. Replacing them changes the board, and that must wait
        // until all seeds have been counted.
        if (shops >= MatureRoundRequirement) mature.push_back(gene);
    }
    LogVerbose("{0} 本次Shop共跟踪到 {1} 个场上机械种子，待成熟数量={2}", placedSeeds, mature.size());
    // One at a time, with a fresh snapshot in each FindReward, so a gene placed for the first seed
    // is on the board when the second reward is chosen.
    for (const Ref<GeneBase>& seed : mature) {
        const EItemRarity rarity = RollRewardRarity();
        std::string rewardId;
        co_await FindReward(rarity, rewardId);
        // The picks of a pure run may have no charm, and yet the seed ripens.
        if (rewardId.empty()) rewardId = FindBestRewardGeneId(rarity);
        co_await MatureMechanicalSeed(seed, rewardId);
        co_await NextFrame();
    }
    // After the last swap, so that the snapshot holds the finished board.
    if (!mature.empty()) SaveAutosaveSnapshotImmediately();
}

// Leaves rewardId untouched if no rarity yields a candidate, and the caller reads the empty string
// as a failure. The reference stays valid over the waits because the caller is suspended in
// co_await and keeps the string alive.
Routine MechanicalSeedRuntime::FindReward(EItemRarity rolled, std::string& rewardId) {
    using Module = GeneRecommendationModule;
    // Captured once, so all three rarities are judged on the same board even though the search
    // runs over several frames.
    const GeneRecommendationSnapshot board = Module::CaptureSnapshot(RecommendationOptions());
    for (const EItemRarity rarity : GetRewardRaritySearchOrder(rolled)) {
        const GeneRecommendationOptions options = OfThisRun(GetRecommendationOptionsForRewardRarity(rarity));
        // The search is given the address of the options, so they are kept in a local that
        // outlives the stepping loop.
        Module::TopCandidateSearchState search = Module::BeginBestCandidateSearch(board, &options);
        while (!Module::StepBestCandidateSearch(search, kGeneChecksPerFrame)) co_await NextFrame();
        if (!search.BestCandidate) continue;
        rewardId = search.BestCandidate->GeneID;
        co_return;
    }
}

// A seed that fails stays as it is, and tries again in the next shop.
Routine MechanicalSeedRuntime::MatureMechanicalSeed(Ref<GeneBase> seed, std::string rewardId) {
    // Everything needed is checked before the first visible effect. An empty or unknown id ends
    // here with the seed unchanged.
    const Ref<GeneDataSO>* found = GameBlackBoard::GenesSO.Find(rewardId);
    if (!found) GameLog::LogWarning("[MechanicalSeedRuntime] 推荐结果无效，机械种子成熟失败。");
    if (!found || !seed || !seed->sr) co_return;
    if (!StorageBoxController::TryGetExisting()) {
        GameLog::LogWarning("[MechanicalSeedRuntime] 缺少仓库控制器，机械种子无法成熟。");
        co_return;
    }
    // Both pictures are fetched up front, since the seed's own has to be put back after the reward
    // has been shown.
    const Ref<Sprite> ownPicture = seed->sr->Sprite(),
                      rewardPicture = ContentVariantRuntime::ResolveSprite((*found)->Sprite);
    if (const SceneObject* feedback = seed->Object().FindPath("Feedbacks/FeedbackOnMature"))
        feedback->Get<FeedbackPlayer>().Play();
    co_await Delay(kShakeSeconds);
    // The seed may have been destroyed during the wait, so the reference is tested after each
    // delay before it is used.
    if (!seed) co_return;
    seed->sr->SetSprite(rewardPicture.Get());
    co_await Delay(kShowSeconds);
    if (!seed) co_return;
    // Restored before the swap, so that a seed whose replacement fails still looks like a seed.
    seed->sr->SetSprite(ownPicture.Get());
    if (!TryReplace(*seed, rewardId))
        GameLog::LogWarning("[MechanicalSeedRuntime] 无法生成推荐道具 -> " + rewardId);
}

// Makes the reward in storage first and gives the seed up only when the reward exists. Returns
// false before the board is touched if no usable item came out. A reward that does not fit on the
// field goes into the box, which still counts as success.
bool MechanicalSeedRuntime::TryReplace(GeneBase& seed, const std::string& rewardId) {
    StorageBoxController* storage = StorageBoxController::TryGetExisting();
    const Ref<StorageBoxItem> reward = storage ? storage->StoreNew(rewardId) : nullptr;
    if (!reward || !reward->GridUnit()) return false;
    const auto transition = reward->BeginTransition();
    GridUnit& unit = *seed.gridUnit;
    GridUnitManager& units = *Ref(GridUnitManager::Instance());
    GridUnit* placed = nullptr;
    try {
        // The seed has to leave its tiles first, or TryPlaceMatureReward would find them occupied
        // and refuse the place.
        units.UnregisterUnitFromGridTile(&unit);
        placed = TryPlaceMatureReward(unit, *reward);
    } catch (...) {
        // An exception undoes both steps: the reward is destroyed and the seed gets its tiles
        // back, before the error travels on.
        if (reward) reward->GridUnit()->Destroy();
        units.RegisterUnitToGridTile(&unit);
        throw;
    }
    if (!placed) PopIntoBox(*reward);
    // From here on the seed is given up: its links and its entity are released while the object
    // still exists, and the grid unit is destroyed last.
    seed.ReleaseLinkTopology();
    if (seed.EntityLifecycle()) seed.EntityLifecycle()->ReleaseEntity(&seed.Object(), true);
    unit.Destroy();
    // Raised after the seed is gone, and only for a reward on the field. The links are updated
    // after that, so they are worked out for the new gene.
    if (placed) GridUnitPlaceHolder::OnPlaceGridUnit.Raise({.isSuccess = true, .unit = placed});
    LinkManager::UpdateBoardLinks();
    LogVerbose("{0} 机械种子成熟，获得推荐道具: {1}", rewardId);
    return true;
}

// Tries the reward at the seed's place and in its rotation. Returns null without placing it as
// soon as one filled cell lies off the map or on a taken tile.
GridUnit* MechanicalSeedRuntime::TryPlaceMatureReward(GridUnit& seed, StorageBoxItem& reward) {
    GridCellsGroup& cells = *reward.GridUnit()->CellsGroup();
    // Starts from the unrotated shape, so the turns copied from the seed are not added to earlier
    // ones. Units with locked rotation keep that shape.
    cells.ClearRotation();
    if (!RotationLockedGridUnitHelper::IsRotationLockedUnitId(reward.ID()))
        cells.Rotate90Clockwise(seed.GetRotationTimes());
    // Lines up the bottom left of the reward with the seed's pivot. The cell positions tested
    // below depend on this, so it must come first.
    reward.Transform().SetPosition({seed.CellsGroup()->Pivot() - cells.BottomLeftOffset(), 0});
    const GridMapManager& map = *Ref(GridMapManager::Instance());
    for (int x = 0; x < cells.Width(); ++x)
        for (int y = 0; y < cells.Height(); ++y) {
            // A zero marks a gap in the shape, and what lies under a gap does not matter. A reward
            // with two filled cells needs the seed's tile and a free neighbour.
            if (cells.Cells().At(x, y) == 0) continue;
            Vector2Int cell;
            const GridTile* tile = map.TryWorldPosToGridPosNoClamp(cells.GridPosToWorldPos(x, y), cell)
                                       ? map.GetTileByGridPos(cell)
                                       : nullptr;
            if (!tile || tile->gridUnit) return nullptr;
        }
    return reward.GridUnit()->PlaceOnField();
}

}  // namespace game
