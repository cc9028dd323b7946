/*
 * Describes the rescue states to the type registry and the save system, and holds the rules by
 * which two copies of the permanent progress become one. Victories and the weapon guide are merged
 * whatever the revision. People and robot follow the revision: a lower one is ignored, a higher
 * one replaces what is here, and an equal one is combined. Battle ordinals are numbered from the
 * highest one known, so a merge must keep that mark up to date before the next battle begins.
 */
#include "camp/rescue/in_run_event_states.h"

#include "camp/rescue/in_run_event_catalog.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "save/format/save_fields.h"

#include <algorithm>

namespace game {

// The registered name is given apart from the member, so renaming a member in C++ leaves its
// string as it was.
REGISTER_TYPE(RescuedNpcRecord)
    .Field("NpcId", &RescuedNpcRecord::NpcId)
    .Field("BattleOrdinal", &RescuedNpcRecord::BattleOrdinal)
    .Field("CampIntroductionCompleted", &RescuedNpcRecord::CampIntroductionCompleted)
    .Field("CampFunctionUnlocked", &RescuedNpcRecord::CampFunctionUnlocked);
REGISTER_TYPE(InRunEventPermanentState)
    .Field("RescueProgressRevision", &InRunEventPermanentState::RescueProgressRevision)
    .Field("TotalBattleStarts", &InRunEventPermanentState::TotalBattleStarts)
    .Field("CampWeaponGuideCompleted", &InRunEventPermanentState::CampWeaponGuideCompleted)
    .Field("CampWeaponGuideCompletedBattleOrdinal",
           &InRunEventPermanentState::CampWeaponGuideCompletedBattleOrdinal)
    .Field("VictoriousBattleOrdinals", &InRunEventPermanentState::VictoriousBattleOrdinals)
    .Field("AssistantRobotDialogueStage", &InRunEventPermanentState::AssistantRobotDialogueStage)
    .Field("AssistantRobotIntroductionCompletedBattleOrdinal",
           &InRunEventPermanentState::AssistantRobotIntroductionCompletedBattleOrdinal)
    .Field("AssistantRobotBoxUnlockedBattleOrdinal",
           &InRunEventPermanentState::AssistantRobotBoxUnlockedBattleOrdinal)
    .Field("AssistantRobotBoxDebugAvailable", &InRunEventPermanentState::AssistantRobotBoxDebugAvailable)
    .Field("AssistantRobotUnlocked", &InRunEventPermanentState::AssistantRobotUnlocked)
    .Field("AssistantRobotUnlockStateInitialized",
           &InRunEventPermanentState::AssistantRobotUnlockStateInitialized)
    .Field("RescuedNpcs", &InRunEventPermanentState::RescuedNpcs);
REGISTER_TYPE(ScheduledInRunEventState)
    .Field("EventId", &ScheduledInRunEventState::EventId)
    .Field("TriggerWave", &ScheduledInRunEventState::TriggerWave)
    .Field("Lifecycle", &ScheduledInRunEventState::Lifecycle);
REGISTER_TYPE(ActiveProtectionEventState)
    .Field("EventId", &ActiveProtectionEventState::EventId)
    .Field("BaseGridPosition", &ActiveProtectionEventState::BaseGridPosition)
    .Field("RotationTimes", &ActiveProtectionEventState::RotationTimes)
    .Field("CurrentHp", &ActiveProtectionEventState::CurrentHp)
    .Field("SurvivedRounds", &ActiveProtectionEventState::SurvivedRounds)
    .Field("Lifecycle", &ActiveProtectionEventState::Lifecycle);
REGISTER_TYPE(InRunEventRunState)
    .Field("BattleOrdinal", &InRunEventRunState::BattleOrdinal)
    .Field("Difficulty", &InRunEventRunState::Difficulty)
    .Field("ScheduledEvents", &InRunEventRunState::ScheduledEvents)
    .Field("SeenEventIds", &InRunEventRunState::SeenEventIds)
    .Field("ActiveProtection", &InRunEventRunState::ActiveProtection)
    .Field("PendingEventId", &InRunEventRunState::PendingEventId)
    .Field("PendingBaseGridPosition", &InRunEventRunState::PendingBaseGridPosition)
    .Field("PendingRotationTimes", &InRunEventRunState::PendingRotationTimes);

// Permanent progress and the state of a run are separate fields with their own key sets, so the
// run's state isn't part of the main progress.
REGISTER_SAVE_FIELDS({
    SaveField::Of<InRunEventPermanentState>(InRunEventPersistence::PermanentSaveKey, {.main = 22},
                                            MainProgressKeys),
    SaveField::Of<InRunEventRunState>(InRunEventPersistence::RunSaveKey, {.run = 21}, RunOnlyKeys),
});

// Flags can only turn on, and the earliest known battle wins: 7 and 4 give 4, while 0 counts as
// unknown, so 0 and 7 give 7. The id is left alone; the caller has to match the records first.
void RescuedNpcRecord::MergeFrom(const RescuedNpcRecord& other) {
    BattleOrdinal = InRunEventPermanentState::EarliestOrdinal(BattleOrdinal, other.BattleOrdinal, 0);
    CampIntroductionCompleted |= other.CampIntroductionCompleted;
    CampFunctionUnlocked |= other.CampFunctionUnlocked;
}

// Both ids are normalized, so a record stored under another spelling of the same id is still
// found. The pointer leads into `RescuedNpcs` and doesn't outlive a change that moves or removes
// its elements.
const RescuedNpcRecord* InRunEventPermanentState::TryGetRescueRecord(std::string_view npcId) const {
    if (npcId.empty()) return nullptr;
    const std::string_view wanted = InRunEventCatalog::NormalizeNpcId(npcId);
    for (const RescuedNpcRecord& record : RescuedNpcs)
        if (InRunEventCatalog::NormalizeNpcId(record.NpcId) == wanted) return &record;
    return nullptr;
}

// Shares the const search so that both match ids alike. The cast only takes off the const added in
// this line.
RescuedNpcRecord* InRunEventPermanentState::TryGetRescueRecord(std::string_view npcId) {
    return const_cast<RescuedNpcRecord*>(std::as_const(*this).TryGetRescueRecord(npcId));
}

// True only when the ordinal is new, so a battle counts once however often it is reported. This
// doesn't raise `TotalBattleStarts`; that is left to PreserveBattleOrdinalHighWaterMark.
bool InRunEventPermanentState::TryRecordVictory(std::int32_t battleOrdinal, std::int32_t completedWaves) {
    if (battleOrdinal < 1 || completedWaves < kWavesOfAVictory ||
        std::ranges::find(VictoriousBattleOrdinals, battleOrdinal) != VictoriousBattleOrdinals.end())
        return false;
    VictoriousBattleOrdinals.push_back(battleOrdinal);
    return true;
}

// Keeps the count from falling behind a recorded victory. With 3 starts and victories in 2 and 5
// it becomes 5, so the next battle is 6 and not a second 4. A negative count becomes 0.
void InRunEventPermanentState::PreserveBattleOrdinalHighWaterMark() {
    TotalBattleStarts = std::max(0, TotalBattleStarts);
    for (const std::int32_t ordinal : VictoriousBattleOrdinals)
        TotalBattleStarts = std::max(TotalBattleStarts, ordinal);
}

std::int32_t InRunEventPermanentState::BeginNextBattle() {
    PreserveBattleOrdinalHighWaterMark();
    // At the largest value the count stays put, as going on would overflow; later battles then
    // share that ordinal.
    if (TotalBattleStarts < std::numeric_limits<std::int32_t>::max()) ++TotalBattleStarts;
    return TotalBattleStarts;
}

void InRunEventPermanentState::MergeVictoriesFrom(const InRunEventPermanentState* other) {
    if (!other || other == this) return;
    TotalBattleStarts = std::max(TotalBattleStarts, other->TotalBattleStarts);
    // Stored ordinals carry no wave count, so the required number is passed to get past that
    // check. Ordinals below 1 and duplicates are still refused.
    for (const std::int32_t ordinal : other->VictoriousBattleOrdinals)
        TryRecordVictory(ordinal, kWavesOfAVictory);
    PreserveBattleOrdinalHighWaterMark();
}

void InRunEventPermanentState::MergeProgressFrom(const InRunEventPermanentState* other) {
    if (!other || other == this) return;
    MergeVictoriesFrom(other);
    if (other->CampWeaponGuideCompleted) {
        std::int32_t& ordinal = CampWeaponGuideCompletedBattleOrdinal;
        const std::int32_t others = other->CampWeaponGuideCompletedBattleOrdinal;
        // Our own ordinal means something only if the guide was already completed here. The
        // exchange reads the old flag while setting it: completed in 4 here and 6 there gives 4,
        // not completed here gives 6.
        ordinal = std::exchange(CampWeaponGuideCompleted, true) ? std::min(ordinal, others) : others;
    }
    // The other's people and robot are from before a reset.
    if (other->RescueProgressRevision < RescueProgressRevision) return;

    const bool isNewer = other->RescueProgressRevision > RescueProgressRevision;
    // The newer copy replaces the people, so those missing from it must go before its records are
    // added.
    if (isNewer) RescuedNpcs.clear();
    for (const RescuedNpcRecord& record : other->RescuedNpcs) {
        if (IsBlank(record.NpcId)) continue;
        // Looked up afresh for every record, since adding one may move the others. It also joins
        // two records of the same person in the other copy.
        RescuedNpcRecord* own = TryGetRescueRecord(record.NpcId);
        if (!own)
            own = &RescuedNpcs.emplace_back(RescuedNpcRecord{
                std::string(InRunEventCatalog::NormalizeNpcId(record.NpcId)), record.BattleOrdinal});
        // For a record just added this brings over the two flags, as only the id and ordinal were
        // set.
        own->MergeFrom(record);
    }
    if (isNewer) {
        RescueProgressRevision = other->RescueProgressRevision;
        // Copies the robot's part alone, leaving the victories and guide merged above. Plain
        // assignment lets a false flag or lower stage from the newer copy win, which combining
        // would undo.
        static_cast<AssistantRobotProgress&>(*this) = *other;
        return;
    }
    AssistantRobotDialogueStage = std::max(AssistantRobotDialogueStage, other->AssistantRobotDialogueStage);
    // Here -1 is the unset value, so an ordinal of 0 counts: 0 and 5 give 0. For the box below, 0
    // is unset and the same pair gives 5.
    AssistantRobotIntroductionCompletedBattleOrdinal =
        EarliestOrdinal(AssistantRobotIntroductionCompletedBattleOrdinal,
                        other->AssistantRobotIntroductionCompletedBattleOrdinal, -1);
    AssistantRobotBoxUnlockedBattleOrdinal = EarliestOrdinal(
        AssistantRobotBoxUnlockedBattleOrdinal, other->AssistantRobotBoxUnlockedBattleOrdinal, 0);
    AssistantRobotBoxDebugAvailable |= other->AssistantRobotBoxDebugAvailable;
    AssistantRobotUnlocked |= other->AssistantRobotUnlocked;
    AssistantRobotUnlockStateInitialized |= other->AssistantRobotUnlockStateInitialized;
}

// Puts this state above both revisions, so that a later merge with the other copy can't bring back
// its people or robot: 3 against 5 gives 6. The limit is checked before adding, and on failure the
// revision is unchanged.
void InRunEventPermanentState::OutrankRevision(std::int32_t other) {
    const std::int32_t highest = std::max(RescueProgressRevision, other);
    if (highest == std::numeric_limits<std::int32_t>::max())
        throw Error(ErrorKind::Overflow, "Arithmetic operation resulted in an overflow.");
    RescueProgressRevision = highest + 1;
}

// Anything at or below `unset` counts as missing. If both sides are missing, the right one is
// returned as it is.
std::int32_t InRunEventPermanentState::EarliestOrdinal(std::int32_t left, std::int32_t right,
                                                       std::int32_t unset) {
    if (left <= unset) return right;
    return right <= unset ? left : std::min(left, right);
}

}  // namespace game
