/*
 * Keeps the lasting progress with the rescued people and the robot in step between two copies, the
 * live main progress and the stored main save. Loading merges the stored copy into the live one,
 * repairs old data and puts the result back in memory. Saving merges with the store once more,
 * writes, and only then updates memory. The methods that ask or mark something work on a copy of
 * their own, so a change to it counts only once it is saved or handed to the live progress.
 */
#include "camp/rescue/in_run_event_persistence.h"

#include "camp/npcs/camp_npc_function_unlock_catalog.h"
#include "camp/rescue/in_run_event_catalog.h"
#include "economy/currency_manager.h"
#include "meta/enemy_handbook_progress.h"
#include "meta/skin_selection_save_service.h"
#include "save/earned_progress.h"
#include "save/save_manager.h"

namespace game {

Event<> InRunEventPersistence::PermanentStateChanged;
Event<const std::string&> InRunEventPersistence::CampIntroductionCompleted;

namespace {

using State = InRunEventPermanentState;

// Gives everybody the current name and one record.
void RepairPeople(State& state) {
    // The list is emptied first, so the lookup below finds only records already taken over. A save
    // with both "Groya" and "BlackSmith" ends with one record under the second name, the later
    // merged into the earlier.
    std::vector<RescuedNpcRecord> records = std::exchange(state.RescuedNpcs, {});
    for (RescuedNpcRecord& record : records) {
        record.NpcId = std::string(InRunEventCatalog::NormalizeNpcId(record.NpcId));
        if (RescuedNpcRecord* earlier = state.TryGetRescueRecord(record.NpcId))
            earlier->MergeFrom(record);
        else
            state.RescuedNpcs.push_back(std::move(record));
    }
}

// Older saves lack some of the robot's fields, which follow from the others.
void RepairRobot(State& state) {
    const std::int32_t stage = state.AssistantRobotDialogueStage;
    std::int32_t& introduction = state.AssistantRobotIntroductionCompletedBattleOrdinal;
    std::int32_t& box = state.AssistantRobotBoxUnlockedBattleOrdinal;
    // The exchange sets the flag and tells whether it was set before, so the unlock is worked out
    // once and a later value isn't overridden. The blacksmith's rescue or any trace of progress
    // with the robot is proof enough.
    if (!std::exchange(state.AssistantRobotUnlockStateInitialized, true))
        state.AssistantRobotUnlocked = state.TryGetRescueRecord(InRunEventCatalog::BlacksmithNpcId) ||
                                       stage > 0 || introduction > 0 || box > 0;
    // A talk that took place without a usable battle number gets one from the battle count: 5
    // starts give 5 at stage 1, and 4 at later stages, which leaves room for a win after it. An
    // introduction in battle 1 with no battle started can't be right and becomes 0.
    if (stage > 0 && (introduction < 0 || (introduction == 1 && state.TotalBattleStarts == 0)))
        introduction = std::max(0, state.TotalBattleStarts - (stage == 1 ? 0 : 1));
    // Stage 2 implies an opened box, so its battle is set later than the introduction: 5 starts
    // and an introduction at 4 give 5. The inner minimum keeps the added 1 from overflowing. A box
    // opened by the debug flag needs no number.
    if (stage > 1 && !state.AssistantRobotBoxDebugAvailable && box < 1)
        box = std::max(state.TotalBattleStarts,
                       std::min(introduction, std::numeric_limits<std::int32_t>::max() - 1) + 1);
}

// A negative introduction never counts, and the box must come strictly later: with an introduction
// at 4, a box at 4 says no and one at 5 says yes.
bool HasWonSinceIntroduction(const State& state) {
    return state.AssistantRobotIntroductionCompletedBattleOrdinal >= 0 &&
           state.AssistantRobotIntroductionCompletedBattleOrdinal <
               state.AssistantRobotBoxUnlockedBattleOrdinal;
}

}  // namespace

// On false the state still holds the live copy, or a blank one if there is none, so callers that
// ignore the answer go on from memory.
bool InRunEventPersistence::TryLoadPermanentState(State& state) {
    SaveManager* saves = SaveManager::TryGetExisting();
    const State* live = saves ? saves->MainProgress().PermanentEvents() : nullptr;
    state = live ? *live : State();
    const auto stored = saves ? saves->TryReadMainSaveSnapshot() : nullptr;
    if (!stored) return false;
    // Two copies are kept to compare with: this one shows whether the live progress is out of
    // date, and the one after the merge whether the repairs changed anything. Only repairs are
    // worth a write; a plain merge just goes to memory.
    const State before = state;
    state.MergeProgressFrom(stored->PermanentEvents());

    const State merged = state;
    RepairPeople(state);
    RepairRobot(state);
    // A mere question must not make the main save: its absence is what tells a new player from an old one.
    if (state != merged && saves->HasMainSave()) SavePermanentState(state, false);
    if (state != before) saves->MainProgress().SetPermanentEvents(state);
    return true;
}

InRunEventPermanentState InRunEventPersistence::LoadPermanentState() {
    State state;
    TryLoadPermanentState(state);
    return state;
}

// The caller's state is itself changed by the merge. False means that no stored save could be read
// or the write was refused, and the live progress then stays as it was.
bool InRunEventPersistence::SavePermanentState(State& state, bool notifyListeners, bool replaceNpcProgress) {
    SaveManager* saves = SaveManager::TryGetExisting();
    const auto stored = saves ? saves->TryReadMainSaveSnapshot() : nullptr;
    if (!stored) return false;
    const State* storedState = stored->PermanentEvents();
    // An ordinary merge would bring back the rescues that a reset has just cleared. A replacement
    // therefore takes only the victories from the store and is made to outrank the stored
    // revision, or 0 if nothing is stored.
    if (replaceNpcProgress) {
        state.MergeVictoriesFrom(storedState);
        state.OutrankRevision(storedState ? storedState->RescueProgressRevision : 0);
    } else {
        state.MergeProgressFrom(storedState);
    }
    // The patch is blank but for the permanent events, and the list of fields keeps the write to
    // just those.
    MainProgressData patch;
    patch.SetPermanentEvents(state);
    if (!EarnedProgress::Save(*saves, patch, {MainProgressField::PermanentEvents})) return false;
    // Memory follows a successful write, and the listeners come last, so they find the new state
    // when they ask.
    saves->MainProgress().SetPermanentEvents(state);
    if (notifyListeners) NotifyPermanentStateChanged();
    return true;
}

// ---- people

bool InRunEventPersistence::IsNpcRescued(std::string_view npcId) {
    return LoadPermanentState().TryGetRescueRecord(npcId) != nullptr;
}

bool InRunEventPersistence::IsCampIntroductionCompleted(std::string_view npcId) {
    const State state = LoadPermanentState();
    const RescuedNpcRecord* record = state.TryGetRescueRecord(npcId);
    return record && record->CampIntroductionCompleted;
}

bool InRunEventPersistence::MarkCampIntroductionCompleted(std::string_view npcId) {
    State state = LoadPermanentState();
    RescuedNpcRecord* record = state.TryGetRescueRecord(npcId);
    if (!record) return false;
    // The answer is true for the first completion only, and later calls neither save nor raise the
    // event.
    const bool isFirstTime = !std::exchange(record->CampIntroductionCompleted, true);
    // After a refused write the introduction still counts until the game ends.
    if (isFirstTime && !SavePermanentState(state, false))
        if (MainProgressData* live = SaveManager::ActiveMainProgress()) live->SetPermanentEvents(state);
    const std::string id(InRunEventCatalog::NormalizeNpcId(npcId));
    // This stands outside the first-time check, so each call for the illusionist asks for the
    // gifts again.
    if (id == InRunEventCatalog::IllusionistNpcId) SkinSelectionSaveService::GrantIllusionistGifts();
    // The state is already in place, so a listener that loads it sees the introduction as
    // completed. It is given the current name even if the caller used an old one.
    if (isFirstTime) CampIntroductionCompleted.Raise(id);
    return isFirstTime;
}

void InRunEventPersistence::MarkCampWeaponGuideCompleted() {
    State state;
    // The exchange tests and sets at once, so a second call can't move the battle number of the
    // first. That number is what the blacksmith's eligibility is measured against.
    if (!TryLoadPermanentState(state) || std::exchange(state.CampWeaponGuideCompleted, true)) return;
    state.CampWeaponGuideCompletedBattleOrdinal = state.TotalBattleStarts;
    SavePermanentState(state, true);
}

bool InRunEventPersistence::IsNpcFunctionUnlocked(std::string_view npcId) {
    const State state = LoadPermanentState();
    const RescuedNpcRecord* record = state.TryGetRescueRecord(npcId);
    if (!record) return false;
    const CampNpcFunctionUnlockDefinition* function = CampNpcFunctionUnlockCatalog::TryGet(npcId);
    // Somebody with no entry in the unlock catalog, or with a cost below 1, is unlocked by the
    // rescue alone; the others need the purchase.
    return !function || function->Cost < 1 || record->CampFunctionUnlocked;
}

// Every refusal comes before anything is stored or paid. The change is made to a local copy, so
// leaving early needs no undoing.
CampNpcFunctionUnlockResult InRunEventPersistence::TryUnlockNpcFunction(std::string_view npcId) {
    using Result = CampNpcFunctionUnlockResult;
    State state = LoadPermanentState();
    RescuedNpcRecord* record = state.TryGetRescueRecord(npcId);
    if (!record) return Result::NpcNotRescued;
    const CampNpcFunctionUnlockDefinition* function = CampNpcFunctionUnlockCatalog::TryGet(npcId);
    if (!function || function->Cost <= 0 || record->CampFunctionUnlocked) return Result::AlreadyUnlocked;
    // A prerequisite who hasn't been rescued counts as locked too, even if that function costs
    // nothing.
    if (!function->PrerequisiteNpcId.empty() && !IsNpcFunctionUnlocked(function->PrerequisiteNpcId))
        return Result::PrerequisiteLocked;
    SaveManager* saves = SaveManager::TryGetExisting();
    CurrencyManager* wallet = CurrencyManager::TryGetExisting();
    if (!saves || !wallet) return Result::SaveUnavailable;
    if (!wallet->CheckCurrency(function->Cost)) return Result::InsufficientCurrency;
    // During a run the wallet holds the run's crystals, not the profile's.
    if (saves->CurrentRun()) return Result::SaveUnavailable;

    record->CampFunctionUnlocked = true;
    // The unlock and the new balance go out in one write, so neither is saved by a request that
    // lacks the other.
    MainProgressData purchase;
    purchase.SetPermanentEvents(state);
    purchase.SetCurrencyBalance(wallet->Currency() - function->Cost);
    if (!saves->SaveMainProgressFrom(
            purchase, {MainProgressField::PermanentEvents, MainProgressField::CurrencyBalance}))
        return Result::SaveUnavailable;
    // The wallet pays only once the write has succeeded: with 50 in it and a cost of 30, it is set
    // to 20, while a refused write leaves it at 50.
    wallet->SetCurrency(purchase.CurrencyBalance());
    return Result::Success;
}

// ---- the robot

bool InRunEventPersistence::IsAssistantRobotBoxAvailable(const State& state) {
    // The debug flag stands in for both the talk and the win, but not for the robot's own unlock.
    return state.AssistantRobotUnlocked &&
           (state.AssistantRobotBoxDebugAvailable ||
            (state.AssistantRobotDialogueStage > 0 && HasWonSinceIntroduction(state)));
}

bool InRunEventPersistence::IsAssistantRobotBoxInteractionUnlocked() {
    const State state = LoadPermanentState();
    // A win after the introduction makes the box available at stage 1, but it can be used only
    // after the second talk.
    return state.AssistantRobotDialogueStage > 1 && IsAssistantRobotBoxAvailable(state);
}

// Answers 1 while the introduction is due, 2 once the box is available and its talk hasn't been
// held, and 0 when the robot is locked or has nothing new to say.
std::int32_t InRunEventPersistence::GetPendingAssistantRobotDialogueStage() {
    const State state = LoadPermanentState();
    if (!state.AssistantRobotUnlocked) return 0;
    if (state.AssistantRobotDialogueStage < 1) return 1;
    return state.AssistantRobotDialogueStage < 2 && IsAssistantRobotBoxAvailable(state) ? 2 : 0;
}

bool InRunEventPersistence::MarkAssistantRobotDialogueCompleted(std::int32_t dialogueStage) {
    State state = LoadPermanentState();
    // Anything above 1 counts as the second talk and anything else as the first. The stage only
    // rises, so repeating a talk changes nothing and answers false.
    const std::int32_t target = dialogueStage > 1 ? 2 : 1;
    if (state.AssistantRobotDialogueStage >= target) return false;
    // The battle count at the introduction is the mark a win has to pass: after a talk at 5
    // starts, a win in battle 5 doesn't open the box, but one in battle 6 does.
    if (target == 1)
        state.AssistantRobotIntroductionCompletedBattleOrdinal = std::max(0, state.TotalBattleStarts);
    state.AssistantRobotDialogueStage = target;
    if (!SavePermanentState(state, false))
        if (MainProgressData* live = SaveManager::ActiveMainProgress()) live->SetPermanentEvents(state);
    return true;
}

bool InRunEventPersistence::CanUnlockAssistantRobotBoxAfterVictory(const State& state,
                                                                   std::int32_t battleOrdinal) {
    const std::int32_t introduction = state.AssistantRobotIntroductionCompletedBattleOrdinal;
    // The last condition lets only the first such win through, so later wins don't move the box's
    // number.
    return state.AssistantRobotUnlocked && state.AssistantRobotDialogueStage > 0 && introduction >= 0 &&
           introduction < battleOrdinal && state.AssistantRobotBoxUnlockedBattleOrdinal < 1;
}

bool InRunEventPersistence::MarkAssistantRobotPostIntroductionVictory(std::int32_t battleOrdinal) {
    State state = LoadPermanentState();
    if (!CanUnlockAssistantRobotBoxAfterVictory(state, battleOrdinal)) return false;
    state.AssistantRobotBoxUnlockedBattleOrdinal = battleOrdinal;
    SavePermanentState(state, true);
    return true;
}

void InRunEventPersistence::ResetNpcRescueProgress() {
    State state = LoadPermanentState();
    state.RescuedNpcs.clear();
    // Assigning through the base replaces the robot's part alone and leaves the rest of the state.
    // The flag is set so that the next load doesn't work the unlock out again from older traces.
    static_cast<AssistantRobotProgress&>(state) = {.AssistantRobotUnlockStateInitialized = true};
    SavePermanentState(state, true, true);
    EnemyHandbookProgress::ResetDiscoveryState();
}

}  // namespace game
