/*
 * Turns the chosen difficulty into a list of modifiers for one run and calls a handler for each of
 * them at the run's stages: start, restore, round build and shop entry. BuildSnapshot makes the
 * list from the profile and the selection; BeginRun and RestoreRunState put a whole state into
 * runState_, which then answers questions about the run. The queries on the current selection
 * build a list of their own and leave the run alone. Shop debuff targets are kept in runState_ by
 * modifier and round, so they travel with the exported state.
 */
#include "run/modes/difficulty_manager.h"

#include <algorithm>

#include "catalog/black_board/game_black_board.h"
#include "core/hooks/run_rules.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "field/enemies/enemy_base.h"
#include "field/obstacles/obstacle_spawner.h"
#include "run/difficulty/difficulty_parameters.h"
#include "run/difficulty/difficulty_profile.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/modes/difficulty_modifier_handlers.h"
#include "run/modes/gameplay_scene_entry.h"
#include "run/waves/endless_level_manager.h"
#include "run/waves/spawn_manager.h"
#include "save/save_manager.h"

namespace game {

REGISTER_TYPE(DifficultyManager);

namespace {

using Entry = DifficultyManager::Entry;
using Handler = DifficultyModifierHandler;

constexpr std::string_view kGameplaySceneName = "Gameplay";

REGISTER_HOOK(ProcessStage::BeforeFirstScene, "DifficultyManager", [] {
    // Lets code that knows only RunRules ask about modifiers. While there is no manager, the
    // answer is no.
    RunRules::hasDifficultyModifier = [](std::string_view id) {
        const auto* difficulty = DifficultyManager::TryGetExisting();
        return difficulty && difficulty->HasModifier(id);
    };
});

bool IsActive(const Entry& entry) {
    return entry.Level > 0 && !IsBlank(entry.ModifierId);
}

const DifficultySelectionState* CurrentSelection() {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    return board ? &board->GetDifficultySelectionState() : nullptr;
}

Entry MakeEntry(std::string modifierId, std::int32_t level, std::string_view types, std::string_view values) {
    Entry entry{.ModifierId = std::move(modifierId),
                .Level = level,
                .ParamValues = DifficultyParameterUtility::BuildTypedParamValues(types, values)};
    // The first parameter serves as the entry's number. The flag tells a real 0 from a parameter
    // that couldn't be read as one.
    entry.HasResolvedValue =
        DifficultyParameterUtility::TryGetFloatParam(entry.ParamValues, 0, entry.ResolvedValue);
    return entry;
}

void AddLinearEntries(RunDifficultySnapshot& snapshot, const DifficultyProfile& profile) {
    // The tier's line gives the level and the values, the profile's modifier gives their types. A
    // line whose id the profile doesn't know is left out.
    for (const auto& line : profile.GetResolvedLinearTierModifiers(snapshot.SelectedLinearTierIndex))
        if (const auto* modifier = profile.GetModifier(line.ModifierId))
            snapshot.ActiveModifiers.push_back(
                MakeEntry(modifier->Id, std::max(1, line.Level), modifier->ParamTypes, line.ParamValues));
}

void AddCustomEntry(RunDifficultySnapshot& snapshot, const DifficultyProfile& profile,
                    const DifficultyModifierSelection& choice) {
    // The selection key names one exact row. The modifier id is the second try and takes the first
    // row that has it.
    const auto* definition = profile.GetCustomModifier(choice.GetSelectionKey());
    if (!definition && !IsBlank(choice.ModifierId))
        definition = profile.GetFirstCustomModifierById(choice.ModifierId);
    if (!definition)
        return GameLog::LogWarning("[Difficulty] 找不到自定义难度词条行: " + choice.GetSelectionKey() + "。");
    // Keeps the level within the row: with a maximum of 3, a choice of 5 becomes 3. The inner max
    // matters because clamp needs an upper bound no lower than 1.
    const std::int32_t level = std::clamp(choice.Level, 1, std::max(definition->MaxLevel, 1));
    const std::string values = definition->GetParamValues(level);
    // A level without values gives a warning and no entry, so handlers don't get a modifier with
    // nothing to work on.
    if (IsBlank(values))
        return GameLog::LogWarningFormat("[Difficulty] 自定义难度词条 {0} 的等级 {1} 没有参数配置。",
                                         definition->SelectionKey, level);
    snapshot.ActiveModifiers.push_back(
        MakeEntry(definition->ModifierId, level, definition->ParamTypes, values));
    // Taken from the row that was found, which after the second try can differ from the key in the
    // choice.
    snapshot.ActiveModifiers.back().SelectionKey = definition->SelectionKey;
}

// The name is enough by itself, so this also works where no TransitionManager exists. With one,
// the build index counts too.
bool IsGameplayScene(const Scene* scene) {
    const TransitionManager* transitions = TransitionManager::TryGetExisting();
    return scene && (scene->Name() == kGameplaySceneName ||
                     (transitions && scene->BuildIndex() == transitions->gameplayIndex));
}

}  // namespace

// Two signals lead to the same callback, so it can run twice for one visit: when the scene has
// loaded and after the fade. It has to bear that. The second listener holds a reference to the
// world, so the bag must be cleared before the world goes.
void ListenForGameplayScene(World& world, SubscriptionBag& subscriptions,
                            const std::function<void()>& entered) {
    subscriptions.Add(world.sceneLoaded.Subscribe([entered](Scene& scene) {
        if (IsGameplayScene(&scene)) entered();
    }));
    subscriptions.Add(TransitionManager::OnAfterTransAfterFade.Subscribe([entered,
                                                                          &world](std::int32_t index) {
        const TransitionManager* transitions = TransitionManager::TryGetExisting();
        // Without a TransitionManager the index can't be compared, and the active scene alone
        // decides.
        if ((!transitions || index == transitions->gameplayIndex) && IsGameplayScene(&world.ActiveScene()))
            entered();
    }));
}

void DifficultyContext::Init(World& world) {
    // Fills just what is still empty, so it can be called often, and a later call picks up what
    // didn't exist at an earlier one.
    if (!levelManager) levelManager = LevelManager::TryGetExisting();
    if (!spawnManager) spawnManager = SpawnManager::TryGetExisting();
    if (!obstacleSpawner) obstacleSpawner = world.FindFirst<ObstacleSpawner>(true);
}

DifficultyManager::DifficultyManager() = default;

DifficultyManager::~DifficultyManager() = default;

void DifficultyManager::OnEnable() {
    EnableAttributeSources();
    ListenForGameplayScene(World(), sceneEvents_, [this] { Init(true); });
}

void DifficultyManager::OnDisable() {
    // The listeners hold this manager's pointer, so they must not outlast its being enabled.
    sceneEvents_.Clear();
    ClearDifficultyAttributeSources();
}

void DifficultyManager::ResolveDependencies() {
    difficultyProfile_ = DifficultyProfile::LoadRuntimeProfile();
    context_.Init(World());
}

std::int32_t DifficultyManager::CurrentRound() const {
    // -1 stands for no level manager.
    return context_.levelManager ? context_.levelManager->Round() : -1;
}

template <class Hook, class... Arguments>
void DifficultyManager::RunHandlers(Hook hook, Arguments&... arguments) {
    // The list is a sorted copy, so a handler may change the run's state while the loop goes on,
    // and the order doesn't depend on the order of selection. A modifier without a handler is
    // passed over. The arguments go on by reference, which lets handlers in turn change the same
    // round.
    for (const Entry& entry : GetActiveModifiers())
        if (const auto handler = DifficultyModifierHandlerRegistry::GetHandler(entry.ModifierId))
            std::invoke(hook, *handler, Handler::Call{*this, context_, entry}, arguments...);
}

// ---- the run

void DifficultyManager::Init(bool force) {
    ResolveDependencies();
    // Without force, a snapshot that is already there stays, be it a preview or a run's own.
    if (force || !initialized_) RebuildPreviewSnapshotFromSelection();
}

void DifficultyManager::RebuildPreviewSnapshotFromSelection() {
    // Replaces the snapshot alone; the random state and the shop state stay as they are.
    runState_.RunSnapshot = BuildSnapshot(CurrentSelection());
    initialized_ = true;
}

void DifficultyManager::AdoptRunState(RunDifficultyState state) {
    runState_ = std::move(state);
    // The first frame's preview must not take the place of a run that has begun before it.
    initialized_ = true;
    // The caches are read from the state, so it has to be in place first.
    LoadRuntimeCachesFromState();
    RegisterEnemyHook();
}

void DifficultyManager::RegisterEnemyHook() {
    // Without a spawn manager no hook is set, so callers resolve the dependencies before they come
    // here.
    if (!context_.spawnManager) return;
    enemyHook_ = context_.spawnManager->OnEnemyLoaded().Subscribe(
        [this](IDifficultyEnemy& enemy) { ApplyEnemyDifficultyModifiers(dynamic_cast<EnemyBase*>(&enemy)); });
}

void DifficultyManager::BeginRun(std::int32_t rootSeed) {
    // BuildSnapshot resolves the dependencies on the way, so the spawn manager, if there is one,
    // is known when the enemy hook is set.
    AdoptRunState({.RunSnapshot = BuildSnapshot(CurrentSelection()), .RandomState = {.RootSeed = rootSeed}});
    // All modifiers get OnRunStart before the first gets OnPassiveAttach. The event comes last,
    // when the handlers are done, so its listeners see the finished start.
    RunHandlers(&Handler::OnRunStart);
    RunHandlers(&Handler::OnPassiveAttach);
    OnRunDifficultyLocked.Raise(*runState_.RunSnapshot);
}

RoundRuntimeDataPtr DifficultyManager::BuildRoundRuntimeData(const RoundRuntimeDataPtr& round) {
    if (!round) return nullptr;
    // Handlers work on a copy, and a new round is made from it. The given round stays as it was
    // and can serve for another build after the difficulty has changed.
    RoundRuntimeDataSnapshot snapshot = round->CreateSnapshot();
    NotifyRoundBuild(snapshot);
    return RoundRuntimeData::FromSnapshot(snapshot);
}

void DifficultyManager::NotifyRoundBuild(RoundRuntimeDataSnapshot& round) {
    ResolveDependencies();
    RunHandlers(&Handler::OnRoundBuild, round);
}

void DifficultyManager::NotifyExitShop() {
    // Leaving clears the mark, so the next entry counts as a new visit and gets new targets.
    runState_.ShopState.IsInShop = false;
    owedRepairs_.clear();
}

void DifficultyManager::NotifyEnterShop() {
    ResolveDependencies();
    owedRepairs_.clear();
    const SaveManager* saves = SaveManager::TryGetExisting();
    // Sets the mark and keeps its old value in one step. Only a mark that was already set,
    // together with a scene being reloaded, means the same visit; then the recorded targets are
    // applied and no new ones are drawn.
    const bool wasInShop = std::exchange(runState_.ShopState.IsInShop, true);
    // A run that was saved in this shop has its targets already.
    if (wasInShop && saves && saves->IsReloadingScene()) return ApplyShopDebuffsToLiveUnits();
    // Clears this round's records of all modifiers before the handlers run, so none is left from a
    // modifier that no longer takes part.
    ClearRoundShopDebuffs(CurrentRound());
    RunHandlers(&Handler::OnEnterShop);
}

void DifficultyManager::RefreshLiveDifficultyEffects() {
    ApplyPassiveModifiersToLiveUnits();
    ApplyShopDebuffsToLiveUnits();
}

RunDifficultyState DifficultyManager::ExportRunState() {
    // What lives in the caches has to be written back first, or the export would miss it. The
    // clone keeps later changes in the run out of the exported state.
    SyncRuntimeCachesToState();
    return runState_.Clone();
}

void DifficultyManager::RestoreRunState(const RunDifficultyState* savedState) {
    ResolveDependencies();
    // Works on a clone, so the caller's state isn't changed by the run. Null gives a default
    // state.
    AdoptRunState(savedState ? savedState->Clone() : RunDifficultyState());
    // A restored run gets this call in place of OnRunStart and OnPassiveAttach.
    RunHandlers(&Handler::OnRestoreFromSave);
}

void DifficultyManager::RebuildFromCurrentSelection() {
    RebuildPreviewSnapshotFromSelection();
    RegisterEnemyHook();
    // The new snapshot is in place by now. The cached rounds are dropped before the current one is
    // refreshed, or the refresh could be answered with a round built under the old modifiers.
    if (auto* rounds = EndlessLevelManager::TryGetExisting()) rounds->InvalidateRoundRuntimeCache(true);
    if (context_.levelManager) context_.levelManager->RefreshCurrentRoundRuntimeDataAfterDifficultyChanged();
    RefreshLiveDifficultyEffects();
}

// ---- the run's modifiers

const Entry* DifficultyManager::FindActive(std::string_view id) const {
    const std::vector<Entry>& entries = runState_.RunSnapshot->ActiveModifiers;
    // Searches from the back, so the last active entry of an id counts: values of 10 and then 20
    // give 20. The pointer leads into the snapshot and is good until that is replaced.
    const auto last = std::find_if(entries.rbegin(), entries.rend(), [&](const Entry& entry) {
        return entry.ModifierId == id && IsActive(entry);
    });
    return last != entries.rend() ? &*last : nullptr;
}

std::int32_t DifficultyManager::GetModifierLevel(std::string_view id) const {
    const Entry* entry = FindActive(id);
    return entry ? entry->Level : 0;
}

float DifficultyManager::GetResolvedValue(std::string_view id) const {
    const Entry* entry = FindActive(id);
    // An id that isn't active and one without a readable number both give 0; HasModifier or the
    // level tells them apart.
    return entry && entry->HasResolvedValue ? entry->ResolvedValue : 0;
}

std::vector<TableValue> DifficultyManager::GetModifierParams(std::string_view id) const {
    const Entry* entry = FindActive(id);
    return entry ? DifficultyParameterUtility::ParseParams(entry->ParamValues) : std::vector<TableValue>();
}

std::vector<Entry> DifficultyManager::GetActiveModifiers() const {
    std::vector<Entry> active;
    std::ranges::copy_if(runState_.RunSnapshot->ActiveModifiers, std::back_inserter(active), IsActive);
    // Ordered by id and then by the text of the parameters, so the same modifiers run in the same
    // order whatever the selection's order was. Entries equal in both keep their places.
    std::ranges::stable_sort(active, [](const Entry& a, const Entry& b) {
        return a.ModifierId != b.ModifierId ? OrdinalLess()(a.ModifierId, b.ModifierId)
                                            : OrdinalLess()(a.ParamValues, b.ParamValues);
    });
    return active;
}

// ---- selections

RunDifficultySnapshot DifficultyManager::BuildSnapshot(const DifficultySelectionState* selection) {
    ResolveDependencies();
    // No selection counts as a default one.
    const DifficultySelectionState chosen = selection ? *selection : DifficultySelectionState();
    RunDifficultySnapshot snapshot{.Mode = chosen.Mode,
                                   .SelectedLinearTierIndex = chosen.SelectedLinearTierIndex};
    // Without a profile the mode and the tier are still recorded, with no modifiers.
    if (!difficultyProfile_) return snapshot;
    if (chosen.Mode != DifficultyMode::Custom) {
        AddLinearEntries(snapshot, *difficultyProfile_);
        return snapshot;
    }
    // Choices at level 0 have to be dropped here, because AddCustomEntry would raise them to 1.
    for (const DifficultyModifierSelection& choice : chosen.SelectedModifiers)
        if (choice.Level > 0) AddCustomEntry(snapshot, *difficultyProfile_, choice);
    return snapshot;
}

OrderedMap<std::string, std::int32_t> DifficultyManager::ResolveLinearModifierLevels(
    std::int32_t selectedTierIndex) const {
    OrderedMap<std::string, std::int32_t> levels;
    if (!difficultyProfile_) return levels;
    // If a tier lists an id more than once, the later line's level stays.
    for (const auto& line : difficultyProfile_->GetResolvedLinearTierModifiers(selectedTierIndex))
        if (line.Level > 0 && !IsBlank(line.ModifierId)) levels.InsertOrAssign(line.ModifierId, line.Level);
    return levels;
}

std::vector<Entry> DifficultyManager::GetActiveModifiersInCurrentSelectionById(std::string_view id) {
    // Built afresh at each call from what is selected now, so the answer can differ from the run's
    // own modifiers. Callers that ask often pay for a whole snapshot each time.
    std::vector<Entry> entries = BuildSnapshot(CurrentSelection()).ActiveModifiers;
    std::erase_if(entries, [&](const Entry& entry) { return entry.ModifierId != id || !IsActive(entry); });
    return entries;
}

bool DifficultyManager::HasModifierInCurrentSelection(std::string_view id) {
    return !GetActiveModifiersInCurrentSelectionById(id).empty();
}

float DifficultyManager::GetResolvedValueInCurrentSelection(std::string_view id) {
    const std::vector<Entry> entries = GetActiveModifiersInCurrentSelectionById(id);
    // Several rows can share one id; the first in the snapshot's order answers.
    return !entries.empty() && entries.front().HasResolvedValue ? entries.front().ResolvedValue : 0;
}

// ---- the shop's debuffs

void DifficultyManager::RecordShopDebuffTargets(std::string_view modifierId, std::int32_t roundIndex,
                                                std::span<const std::int32_t> entityIds) {
    DifficultyDebuffTargetRecord record{std::string(modifierId), roundIndex};
    // Ids of 0 or less and repeated ones are left out: 7, 0, 7, 12 becomes 7, 12.
    for (const std::int32_t id : entityIds)
        if (id > 0 && std::ranges::count(record.EntityIds, id) == 0) record.EntityIds.push_back(id);
    auto& records = runState_.ShopState.DebuffTargets;
    // The old record of the same modifier and round makes way, so there is at most one for each
    // pair, and GetRecordedShopDebuffTargets can stop at its first match. Records of other rounds
    // stay.
    std::erase_if(records, [&](const auto& old) {
        return old.ModifierId == modifierId && old.RoundIndex == roundIndex;
    });
    records.push_back(std::move(record));
}

std::vector<std::int32_t> DifficultyManager::GetRecordedShopDebuffTargets(std::string_view modifierId,
                                                                          std::int32_t roundIndex) const {
    for (const DifficultyDebuffTargetRecord& record : runState_.ShopState.DebuffTargets)
        if (record.ModifierId == modifierId && record.RoundIndex == roundIndex) return record.EntityIds;
    // No record and a record without targets look the same to the caller.
    return {};
}

bool DifficultyManager::IsShopDebuffTarget(std::string_view modifierId, std::int32_t entityId) const {
    // Without a level manager the round would be -1, so nothing counts as a target then.
    return context_.levelManager &&
           std::ranges::count(GetRecordedShopDebuffTargets(modifierId, CurrentRound()), entityId) > 0;
}

void DifficultyManager::ClearRoundShopDebuffs(std::int32_t roundIndex) {
    std::erase_if(runState_.ShopState.DebuffTargets,
                  [&](const auto& record) { return record.RoundIndex == roundIndex; });
}

}  // namespace game
