// Permanent progress is never written whole. A commit reads the file, changes the named fields and writes it
// back, so that two writers with stale copies can't take each other's progress away.

#include "camp/rescue/in_run_event_states.h"
#include "catalog/black_board/game_black_board.h"
#include "economy/currency_manager.h"
#include "run/difficulty/difficulty_profile.h"
#include "run/modes/game_mode_unlock_progress.h"
#include "save/earned_progress.h"
#include "save/format/save_fields.h"
#include "save/save_manager.h"

namespace game {
namespace {

using Field = MainProgressField;
using Levels = std::vector<MetaProgressLevelSaveEntry>;

// RecordForestClear ignores a run with fewer waves: 11 completed waves leave the record alone, 12
// set it.
constexpr std::int32_t kWavesOfAClear = 12;

SaveManager::Keys KeysOfFields(const SaveManager::Fields& fields) {
    SaveManager::Keys keys;
    for (const Field field : fields) keys.push_back(ProgressFieldKey(field));
    return keys;
}

// Lets a patch name its own fields: of the declared main progress keys, those the patch has an
// entry for are kept. A caller fills in what it wants changed and needs no separate field list.
SaveManager::Keys KeysOfPatch(const MainProgressData& patch) {
    SaveManager::Keys keys = KeysOf(MainProgressKeys);
    std::erase_if(keys, [&](std::string_view key) { return !patch.TryGetValue(key); });
    return keys;
}

// Keeps the order of the given ids and appends stored ones that are missing from it: a, b with b,
// c stored gives a, b, c.
IdList United(IdList ids, const IdList* stored) {
    for (const std::string& id : CopyOf(stored))
        if (!ListHolds(&ids, id)) ids.push_back(id);
    return ids;
}

// Joins the two lists by ID and keeps the higher level. A at 2, with A at 3 and B at 1 stored,
// gives A at 3 and B at 1.
Levels HighestLevels(Levels levels, const Levels* stored) {
    if (!stored) return levels;
    for (const MetaProgressLevelSaveEntry& entry : *stored) {
        const auto found = std::ranges::find(levels, entry.ID, &MetaProgressLevelSaveEntry::ID);
        if (found == levels.end())
            levels.push_back(entry);
        else
            found->Level = std::max(found->Level, entry.Level);
    }
    return levels;
}

DifficultyFileData HighestDifficulty(DifficultyFileData progress, const DifficultyFileData* stored) {
    if (!stored) return progress;
    progress.MaxUnlockedLinearTierIndex =
        std::max(progress.MaxUnlockedLinearTierIndex, stored->MaxUnlockedLinearTierIndex);
    progress.CustomModeUnlocked |= stored->CustomModeUnlocked;
    return progress;
}

// What a field becomes when it is committed without replacement.
SaveValue Merged(std::string_view key, const SaveValue& value, const MainProgressData& source,
                 const MainProgressData& stored) {
    // The higher wave wins and the result is not below 0: a source of 20 against a stored 35 stays
    // 35.
    if (key == ProgressFieldKey(Field::HighestClearedEndlessWave))
        return std::max({0, source.HighestClearedEndlessWave(), stored.HighestClearedEndlessWave()});
    if (key == ProgressFieldKey(Field::ForestCleared))
        return source.ForestCleared() || stored.ForestCleared();
    if (const auto* levels = value.TryGet<Levels>())
        return HighestLevels(*levels, stored.Inputs.MetaProgressLevels());
    if (const auto* difficulty = value.TryGet<DifficultyFileData>())
        return HighestDifficulty(*difficulty, stored.DifficultyProgress());
    // Id lists are joined only if they are permanent unlocks. Others, such as the pure mode item
    // preferences, must be able to shrink, so they fall through and the caller's list stands.
    if (const auto* ids = value.TryGet<IdList>(); ids && SaveManager::IsPermanentUnlockList(key)) {
        const SaveValue* storedIds = stored.TryGetValue(key);
        return United(*ids, storedIds ? storedIds->TryGet<IdList>() : nullptr);
    }
    return value;
}

std::int32_t RevisionOf(const MainProgressData& record) {
    const InRunEventPermanentState* events = record.PermanentEvents();
    return events ? events->RescueProgressRevision : 0;
}

}  // namespace

// A list named here can only grow in a commit without replacement. One that is left out is
// overwritten by the caller's copy, so a stale copy could then drop unlocks.
bool SaveManager::IsPermanentUnlockList(std::string_view key) {
    constexpr Field kLists[] = {Field::UnlockedItems,   Field::UnlockedMetaProgress, Field::UnlockedTokens,
                                Field::UnlockedWeapons, Field::UnlockedSkinIds,      Field::RepairedWeaponIds,
                                Field::SeenModes,       Field::UnlockedScenes};
    return std::ranges::any_of(kLists, [&](Field field) { return ProgressFieldKey(field) == key; });
}

// During a run the wallet holds the run's own crystals, so a save of the permanent balance from
// mainProgress_ is refused. TrySpendMainSaveCurrency calls CommitMainProgress directly and isn't
// held back by this.
bool SaveManager::CanSubmitMainFields(const Fields& fields) const {
    return !currentRun_ || std::ranges::find(fields, Field::CurrencyBalance) == fields.end();
}

bool SaveManager::SaveMainProgress(const Fields& fields) {
    return CanSubmitMainFields(fields) && CommitMainProgress(mainProgress_, KeysOfFields(fields), false);
}

bool SaveManager::ReplaceMainProgress(const Fields& fields) {
    return CanSubmitMainFields(fields) && CommitMainProgress(mainProgress_, KeysOfFields(fields), true);
}

bool SaveManager::SaveMainProgressFrom(MainProgressData& source, const Fields& fields) {
    return CommitMainProgress(source, KeysOfFields(fields), false);
}

// The one path by which named fields reach the file. It builds the patched record from a fresh
// read, writes it, and only after a successful write updates the source, mainProgress_ and the
// run's inputs. A failed read, merge or write returns false before those updates. An empty key
// list or a profile reset in progress is refused at once.
bool SaveManager::CommitMainProgress(MainProgressData& source, const Keys& keys, bool replace) {
    if (keys.empty() || isResettingProfile_) return false;
    try {
        const auto stored = TryReadMainSaveSnapshot();
        if (!stored) return false;
        const bool createsProfile = mainSaveWasMissing_;
        MainProgressData patched = BuildMainProgressPatchFields(*stored, source, keys, replace);
        // A run that began without a main save must still belong to the one that is made now.
        if (createsProfile && !mainProgress_.ProfileId.empty()) patched.ProfileId = mainProgress_.ProfileId;
        if (!WriteMainSnapshot(patched)) return false;
        if (createsProfile) mainProgress_.ProfileId = patched.ProfileId;
        // The merged values go back to the source, so a caller with a stale copy catches up, for
        // example with unlocks that only the file had.
        for (const std::string_view key : keys)
            if (const SaveValue* value = patched.TryGetValue(key); value && value->HasValue())
                source.Apply(key, *value);
        CopyMainProgressFields(mainProgress_, patched, keys);
        SyncRunProgressInputs(patched, keys);
        return true;
    } catch (const Error& failure) {
        GameLog::LogError("[SaveManager] 永久进度保存失败，原主存档保持不变：" + failure.Message());
        return false;
    }
}

MainProgressData SaveManager::BuildMainProgressPatchFields(const MainProgressData& stored,
                                                           const MainProgressData& source, const Keys& keys,
                                                           bool replace) {
    MainProgressData patched = stored;
    for (const std::string_view key : keys) {
        // One undeclared key fails the whole commit: the throw comes before the write and
        // CommitMainProgress turns it into false.
        if (!IsInKeySet(key, MainProgressKeys))
            ThrowInvalidOperation("未声明的永久进度字段：" + std::string(key));
        const SaveValue* given = source.TryGetValue(key);
        // A named field without a value keeps what is stored, even when replacing, so a commit
        // can't delete a field this way.
        if (!given || !given->HasValue()) continue;
        SaveValue value;
        if (!TryCloneSaveValue(*given, value))
            ThrowInvalidOperation("无法隔离永久进度字段：" + std::string(key));
        if (key == ProgressFieldKey(Field::CurrencyBalance) && source.CurrencyBalance() < 0)
            ThrowInvalidOperation("永久能源水晶余额无效。");
        if (!replace) value = Merged(key, value, source, stored);
        // Rescues are merged even when replacing: only a higher revision takes them away.
        if (const auto* events = value.TryGet<InRunEventPermanentState>()) {
            InRunEventPermanentState merged;
            merged.MergeProgressFrom(events);
            merged.MergeProgressFrom(stored.PermanentEvents());
            value = std::move(merged);
        }
        patched.Apply(key, std::move(value));
    }
    return patched;
}

// Makes the destination match the committed record for these keys, removing those the record
// lacks. An undeclared key stops it midway with earlier keys already copied; CommitMainProgress
// can ignore the result because building the patch has already rejected such keys.
bool SaveManager::CopyMainProgressFields(MainProgressData& destination, const MainProgressData& committed,
                                         const Keys& keys) {
    for (const std::string_view key : keys) {
        if (!IsInKeySet(key, MainProgressKeys)) return false;
        if (const SaveValue* value = committed.TryGetValue(key))
            destination.Apply(key, *value);
        else
            destination.Remove(key);
    }
    return true;
}

// A run carries its own copy of some permanent fields. Those among the committed keys are brought
// up to date, so that the run doesn't go on with old values.
void SaveManager::SyncRunProgressInputs(const MainProgressData& committed, const Keys& keys) {
    if (!currentRun_) return;
    for (const std::string_view key : keys) {
        if (!IsInKeySet(key, RunInputKeys)) continue;
        if (const SaveValue* value = committed.TryGetValue(key))
            currentRun_->Apply(key, *value);
        else
            currentRun_->Remove(key);
    }
}

bool SaveManager::ReloadMainProgress(const Fields& fields) {
    const auto stored = TryReadMainSaveSnapshot();
    return stored && CopyMainProgressFields(mainProgress_, *stored, KeysOfFields(fields));
}

// ---- single fields

bool SaveManager::TrySpendMainSaveCurrency(std::int32_t amount, bool useCurrentBalance,
                                           MainProgressData bought) {
    // While a run is on, only the balance in the main save can be spent, not the wallet's.
    if (currentRun_ && useCurrentBalance) return false;
    if (amount < 1) return true;
    CurrencyManager* wallet = CurrencyManager::TryGetExisting();
    const auto stored = wallet ? TryReadMainSaveSnapshot() : nullptr;
    if (!stored) return false;
    const std::int32_t balance = useCurrentBalance ? wallet->Currency() : stored->CurrencyBalance();
    if (balance < amount) return false;
    bought.SetCurrencyBalance(balance - amount);
    // The price and whatever else is in the patch go out in one write, so they succeed or fail
    // together. Without replacement, unlock lists are joined with the stored ones, but the balance
    // is taken as given: 100 less 30 is written as 70.
    if (!CommitMainProgress(bought, KeysOfPatch(bought), false)) return false;
    // During a run the wallet holds the run's own crystals.
    if (!currentRun_) wallet->SetCurrency(balance - amount);
    return true;
}

// Gives nullopt both when the save can't be read and when no preference was stored; a stored empty
// list comes back as an empty list.
std::optional<IdList> SaveManager::GetPureModeItemPreferences() {
    const auto stored = TryReadMainSaveSnapshot();
    const IdList* ids = stored ? stored->PureModeItemPreferences() : nullptr;
    return ids ? std::optional(*ids) : std::nullopt;
}

bool SaveManager::SavePureModeItemPreferences(std::span<const std::string> itemIds) {
    IdList distinct;
    // Empty ids and repeats are dropped and the first place is kept: a, empty, b, a becomes a, b.
    for (const std::string& id : itemIds)
        if (!id.empty() && !ListHolds(&distinct, id)) distinct.push_back(id);
    MainProgressData patch;
    patch.SetPureModeItemPreferences(std::move(distinct));
    return SaveMainProgressFrom(patch, {Field::PureModeItemPreferences});
}

bool SaveManager::HasClearedForest() {
    const auto stored = TryReadMainSaveSnapshot();
    return stored && stored->ForestCleared();
}

void SaveManager::RecordForestClear(std::string_view mapId, std::int32_t completedWaves) {
    // HasClearedForest reads the main save, so it comes last, after the two cheap tests.
    if (completedWaves < kWavesOfAClear || mapId != "Forest" || HasClearedForest()) return;
    MainProgressData patch;
    patch.SetForestCleared(true);
    if (!EarnedProgress::Save(*this, patch, {Field::ForestCleared}))
        GameLog::LogError("[MapProgress] 森林通关进度未能写入主存档。");
}

bool SaveManager::TrySetTutorialCompleted(bool isCompleted) {
    MainProgressData patch;
    patch.SetGuideTutorialCompleted(isCompleted);
    return SaveMainProgressFrom(patch, {Field::GuideTutorialCompleted});
}

// ---- for the developer's tools

bool SaveManager::ReplaceMainSaveForDebug(MainProgressData record) {
    if (isResettingProfile_) return false;
    try {
        const auto stored = TryReadMainSaveSnapshot();
        if (!stored) return false;
        record.ProfileId = stored->ProfileId;
        if (const InRunEventPermanentState* given = record.PermanentEvents()) {
            InRunEventPermanentState events = *given;
            // Merging lets rescues go only for a higher revision. The new record must therefore
            // outrank both the file and mainProgress_, or the next commit from memory would bring
            // the old rescues back.
            events.OutrankRevision(std::max(RevisionOf(*stored), RevisionOf(mainProgress_)));
            record.SetPermanentEvents(std::move(events));
        }
        if (!WriteMainSnapshot(record)) return false;
        mainSaveWasMissing_ = false;
        return true;
    } catch (const Error& failure) {
        GameLog::LogError("[SaveManager] GM 主档替换失败：" + failure.Message());
        return false;
    }
}

bool SaveManager::SetDifficultyUnlockForDebug(std::int32_t tierIndex, bool unlock) {
    const auto profile = DifficultyProfile::LoadRuntimeProfile();
    if (!profile) return false;
    const std::int32_t highest = profile->GetMaxLinearTierIndex();
    // The index one above the highest linear tier stands for the custom mode. Tier 0 can be
    // unlocked but not locked, hence the different lower bound.
    if (tierIndex < (unlock ? 0 : 1) || tierIndex > highest + 1) return false;
    const auto stored = TryReadMainSaveSnapshot();
    if (!stored) return false;

    DifficultyFileData progress =
        stored->DifficultyProgress() ? *stored->DifficultyProgress() : DifficultyFileData();
    std::int32_t& open = progress.MaxUnlockedLinearTierIndex;
    // With a highest tier of 5, unlocking 6 opens tiers up to 5 and the custom mode. Locking 3
    // leaves at most tier 2 open and closes the custom mode too.
    open = unlock ? std::max(open, std::min(tierIndex, highest)) : std::min(open, tierIndex - 1);
    progress.CustomModeUnlocked = unlock && (progress.CustomModeUnlocked || tierIndex == highest + 1);
    MainProgressData patch;
    patch.SetDifficultyProgress(progress);
    // Replacement is needed for locking: a merge would take the higher stored tier and undo it.
    // The board is changed only after the write has succeeded.
    if (!CommitMainProgress(patch, KeysOfFields({Field::DifficultyProgress}), true)) return false;
    if (GameBlackBoard* board = GameBlackBoard::TryGetExisting()) {
        board->SetMaxUnlockedLinearTierIndex(open);
        board->SetCustomModeUnlocked(progress.CustomModeUnlocked);
    }
    return true;
}

// An absent argument leaves its group alone. For modes, 0 resets just the debug value, a positive
// number sets the wave that the pure mode requires, and a negative one sets the wave to 0.
MainProgressData SaveManager::BuildTeleportUnlockDebugUpdate(std::optional<std::int32_t> modes,
                                                             std::optional<std::int32_t> scenes) {
    MainProgressData update;
    if (modes) update.SetDebugModes(0);
    if (modes && *modes != 0) {
        update.SetHighestClearedEndlessWave(*modes > 0 ? GameModeUnlockProgress::RequiredWave(EGameMode::Pure)
                                                       : 0);
        update.SetSeenModes({});
    }
    if (scenes) {
        // Reduces the number to its sign: 7 becomes 1, -3 becomes -1 and 0 stays 0.
        update.SetDebugScenes((*scenes > 0) - (*scenes < 0));
        update.SetDebugUnlockedScenes({});
    }
    return update;
}

bool SaveManager::SetTeleportUnlocksForDebug(std::optional<std::int32_t> modes,
                                             std::optional<std::int32_t> scenes) {
    MainProgressData update = BuildTeleportUnlockDebugUpdate(modes, scenes);
    // Replacement lets the cleared wave fall and the lists become empty, which merging would
    // prevent.
    return CommitMainProgress(update, KeysOfPatch(update), true);
}

}  // namespace game
