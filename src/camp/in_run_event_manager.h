#pragma once

#include "camp/rescue/in_run_event_catalog.h"
#include "camp/rescue/in_run_event_states.h"
#include "core/scene/singleton.h"
#include "engine/scene/routine.h"

namespace game {

class NpcPresentationView;
class ProtectionEventObjective;

// The numbers are saved.
enum class InRunEventLifecycle : std::int32_t { Scheduled, Offered, Active, Succeeded, Failed, Declined };

// Brings rescues into a run. Between two rounds somebody walks in and takes a place on the board; whoever
// lives through enough fights there joins the camp for good. There is one rescue at a time.
class InRunEventManager : public Singleton<InRunEventManager> {
public:
    // Null until a run has started.
    const InRunEventRunState* RunState() const { return runState_ ? &*runState_ : nullptr; }
    ProtectionEventObjective* ActiveObjective() const { return activeObjective_.Get(); }
    std::int32_t ActiveSurvivedRounds() const {
        return runState_ ? runState_->ActiveProtection.SurvivedRounds : 0;
    }
    bool IsNpcRescued(std::string_view npcId) const {
        return permanentState_.TryGetRescueRecord(npcId) != nullptr;
    }

    // ---- for the level
    void OnNewRunStarted();
    void OnCombatWaveCleared(std::int32_t completedWaves);
    // When true, the level is in its Event state until the manager lets it go on.
    bool TryBeginScheduledEventBeforeNextRound();
    // True once after a rescue, whose own lines take the place of the winning line.
    bool ConsumeRoundEndDialogueSuppression() { return std::exchange(suppressRoundEndDialogueOnce_, false); }

    // ---- for checkpoints
    InRunEventRunState ExportRunState() const { return runState_.value_or(InRunEventRunState{}); }
    void RestoreRunState(const InRunEventRunState* state);
    void ResumePendingEventAfterLoad() { StartPendingEvent(); }

    // ---- for the objective
    void OnProtectionObjectiveHpChanged(const ProtectionEventObjective* objective, std::int32_t currentHp);
    void OnProtectionObjectiveFailed(const ProtectionEventObjective* objective);

    // For the developer's console. The event comes before this wave, counted from 1.
    bool DebugForceSchedule(const std::string& eventId, std::int32_t triggerWave, std::string& message);

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    void BeginRunState();
    std::int32_t ScheduleSeed() const;
    ScheduledInRunEventState* FindEntry(std::string_view eventId);
    bool HasActiveProtection() const { return runState_ && !runState_->ActiveProtection.EventId.empty(); }
    void EndActiveProtection(InRunEventLifecycle outcome);
    void StartPendingEvent();
    bool SpawnProtectionObjective(const InRunEventDefinition* definition);
    void OnCombatRoundCompleted();
    void RecordRescue(const InRunEventDefinition& definition);

    Routine PlayAcceptedEventPresentation(const InRunEventDefinition* definition);
    Routine PlaySuccessfulEventPresentation(const InRunEventDefinition* definition);
    Routine Converse(Ref<NpcPresentationView> view, InRunEventDefinition::DialogueGroups groups);
    bool DisplaceUnitsForObjective(const InRunEventDefinition& definition) const;
    void LockPresentationInput();
    void UnlockPresentationInput();
    // Lets go of all that a presentation holds.
    void EndPresentation();
    void CancelPresentation();

    InRunEventPermanentState permanentState_;
    std::optional<InRunEventRunState> runState_;
    Ref<ProtectionEventObjective> activeObjective_, rescuedObjective_;
    RoutineHandle activePresentationRoutine_;
    Ref<NpcPresentationView> activePresentationActor_;
    SubscriptionBag subscriptions_;
    bool suppressRoundEndDialogueOnce_ = false, presentationInputLocked_ = false;
};

}  // namespace game
