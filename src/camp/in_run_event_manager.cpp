#include "camp/in_run_event_manager.h"

#include "camp/npcs/npc_presentation_view.h"
#include "camp/protection_event_objective.h"
#include "camp/rescue/in_run_event_panel.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "camp/rescue/in_run_event_planning.h"
#include "catalog/black_board/game_black_board.h"
#include "core/logging/game_log.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "engine/registry/register.h"
#include "field/entities/player_controller.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "presentation/camera/camera_controller.h"
#include "run/loop/level_manager.h"
#include "run/modes/difficulty_manager.h"
#include "save/save_manager.h"
#include "tutorials/dialogue/dialogue_manager.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(InRunEventManager);

namespace {

using enum InRunEventLifecycle;
using Planning = InRunEventPlanning;

constexpr std::string_view PresentationRenderingLayer = "GridUnit";
// World units a second.
constexpr float kEntrySpeed = 7, kWalkSpeed = 6;
// Unscaled seconds.
constexpr double kLongestExit = 3, kPauseWithoutDialogue = 0.45;

constexpr std::int32_t Stored(InRunEventLifecycle lifecycle) {
    return static_cast<std::int32_t>(lifecycle);
}

std::int32_t CurrentDifficulty() {
    const DifficultyManager* difficulty = DifficultyManager::TryGetExisting();
    if (const RunDifficultySnapshot* snapshot = difficulty ? difficulty->CurrentSnapshot() : nullptr;
        snapshot && snapshot->Mode == DifficultyMode::Linear)
        return std::max(0, snapshot->SelectedLinearTierIndex);
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    return board ? std::max(0, board->GetDifficulty()) : 0;
}

void ContinueLevel() {
    if (LevelManager* level = LevelManager::TryGetExisting()) level->ContinueAfterInRunEvent();
}

Planning::Placement PlacementOf(const ActiveProtectionEventState& protection) {
    return {protection.BaseGridPosition, protection.RotationTimes};
}

SceneObject* ResolvePlayerDialogueTarget() {
    const PlayerController* player = PlayerController::MainPlayer();
    return player ? &player->Object() : nullptr;
}

Routine FaceDirectionalNpcTowardPlayer(Ref<NpcPresentationView> view) {
    if (const SceneObject* player = ResolvePlayerDialogueTarget(); view && player)
        co_await view->PlayFacingTurn(player->Transform().Position());
}

Routine PlayDialogueGroups(InRunEventDefinition::DialogueGroups groups, Ref<SceneObject> npc,
                           Ref<SceneObject> player) {
    if (groups.empty()) co_return;
    std::vector<DialogueLine> lines;
    for (const InRunEventDialogueGroup& group : groups) {
        lines.push_back(DialogueLine::Over(npc.Get(), group.NpcText));
        lines.push_back(DialogueLine::Over(player.Get(), group.PlayerText));
    }
    DialogueManager* dialogue = DialogueManager::TryGetExisting();
    if (!dialogue) {
        co_await RealDelay(kPauseWithoutDialogue);
        co_return;
    }
    const DialoguePlayback playback = dialogue->Play(DialogueData(DialoguePlayMode::Interrupt, lines));
    co_await DialogueManager::HearOut(playback);
}

// Around the dragon, or straight where there is no way round.
Routine MovePresentationActorToObjective(Ref<NpcPresentationView> actor, Vector2 target) {
    if (!actor) co_return;
    std::vector<Vector2> path;
    if (const std::optional<Rect> dragon = Planning::TryGetBasementAvoidanceBounds())
        path = Planning::TryBuildAvoidancePath(actor->Transform().Position().XY(), target, *dragon);
    if (path.empty()) path.push_back(target);
    for (const Vector2 point : path)
        if (actor) co_await actor->MoveHoppingTo(point, kWalkSpeed);
}

}  // namespace

void InRunEventManager::OnCreate() {
    Singleton::OnCreate();
    InRunEventPersistence::TryLoadPermanentState(permanentState_);
}

void InRunEventManager::OnEnable() {
    subscriptions_ += LevelManager::OnVictory.Subscribe([this] {
        if (runState_)
            InRunEventPersistence::MarkAssistantRobotPostIntroductionVictory(runState_->BattleOrdinal);
    });
    if (LevelManager* level = LevelManager::TryGetExisting())
        subscriptions_ += level->OnCombatEnd.Subscribe([this] { OnCombatRoundCompleted(); });
}

void InRunEventManager::OnDisable() {
    subscriptions_.Clear();
    rescuedObjective_ = nullptr;
    CancelPresentation();
}

// ---- the run's schedule

void InRunEventManager::OnNewRunStarted() {
    suppressRoundEndDialogueOnce_ = false;
    permanentState_ = InRunEventPersistence::LoadPermanentState();
    permanentState_.BeginNextBattle();
    BeginRunState();
    GameLog::LogInfo(Format("[InRunEvent] Started battle #{0}, difficulty={1}, scheduled={2}",
                            runState_->BattleOrdinal, runState_->Difficulty,
                            runState_->ScheduledEvents.size()));
}

void InRunEventManager::BeginRunState() {
    runState_.emplace();
    runState_->BattleOrdinal = permanentState_.TotalBattleStarts;
    runState_->Difficulty = CurrentDifficulty();
    runState_->ScheduledEvents =
        Planning::BuildGuaranteedSchedule(permanentState_, *runState_, ScheduleSeed());
    InRunEventPersistence::SavePermanentState(permanentState_, true);
}

std::int32_t InRunEventManager::ScheduleSeed() const {
    SaveManager* saves = SaveManager::TryGetExisting();
    const std::uint32_t run =
        saves ? (static_cast<std::uint32_t>(saves->EnsureSingleRunRandomSeed()) * 397u) ^ 0x049D3A17u
              : 77413274u;
    return static_cast<std::int32_t>(run ^ (static_cast<std::uint32_t>(runState_->BattleOrdinal) * 7919u));
}

ScheduledInRunEventState* InRunEventManager::FindEntry(std::string_view eventId) {
    const auto entry =
        std::ranges::find(runState_->ScheduledEvents, eventId, &ScheduledInRunEventState::EventId);
    return entry == runState_->ScheduledEvents.end() ? nullptr : &*entry;
}

void InRunEventManager::OnCombatWaveCleared(std::int32_t completedWaves) {
    if (runState_ && permanentState_.TryRecordVictory(runState_->BattleOrdinal, completedWaves))
        InRunEventPersistence::SavePermanentState(permanentState_, false);
}

void InRunEventManager::RestoreRunState(const InRunEventRunState* state) {
    suppressRoundEndDialogueOnce_ = false;
    permanentState_ = InRunEventPersistence::LoadPermanentState();
    if (!state || state->BattleOrdinal < 1) {
        permanentState_.TotalBattleStarts = std::max(1, permanentState_.TotalBattleStarts);
        return BeginRunState();
    }
    runState_ = *state;
    // The profile may have been reset since.
    std::erase_if(runState_->ScheduledEvents, [&](const ScheduledInRunEventState& entry) {
        const InRunEventDefinition* definition = InRunEventCatalog::Get(entry.EventId);
        return entry.Lifecycle == Stored(Scheduled) && definition &&
               definition->NpcId == InRunEventCatalog::BlacksmithNpcId &&
               !definition->IsEligibleForRun(&permanentState_, state->BattleOrdinal, state->Difficulty);
    });
    if (!HasActiveProtection() ||
        SpawnProtectionObjective(InRunEventCatalog::Get(state->ActiveProtection.EventId)))
        return;
    GameLog::LogWarning("[InRunEvent] Failed to restore active protection event: " +
                        state->ActiveProtection.EventId);
    EndActiveProtection(Failed);
}

bool InRunEventManager::DebugForceSchedule(const std::string& eventId, std::int32_t triggerWave,
                                           std::string& message) {
    const InRunEventDefinition* definition = InRunEventCatalog::Get(eventId);
    const auto refuse = [&](std::string reason) {
        message = std::move(reason);
        return false;
    };
    if (!runState_) return refuse("当前没有可修改的局内事件运行状态");
    if (!definition) return refuse("找不到局内事件: " + eventId);
    if (triggerWave < 1) return refuse("触发波次必须大于或等于1");
    if (runState_->PendingEventId == eventId)
        return refuse(definition->NpcName() + "正在等待处理，不能覆盖排期");
    if (runState_->ActiveProtection.EventId == eventId)
        return refuse(definition->NpcName() + "正在保护中，不能覆盖排期");

    ScheduledInRunEventState* entry = FindEntry(eventId);
    (entry ? *entry : runState_->ScheduledEvents.emplace_back()) = {eventId, triggerWave, Stored(Scheduled)};
    std::ranges::sort(runState_->ScheduledEvents, {},
                      [](const auto& event) { return std::tie(event.TriggerWave, event.EventId); });
    message = Format("已强制安排 {0} 于第{1}波开始前触发", definition->NpcName(), triggerWave);
    GameLog::LogInfo("[InRunEvent] " + message);
    return true;
}

// ---- beginning an event

bool InRunEventManager::TryBeginScheduledEventBeforeNextRound() {
    LevelManager* level = LevelManager::TryGetExisting();
    if (!runState_ || activeObjective_ || HasActiveProtection() || !runState_->PendingEventId.empty() ||
        !level)
        return false;
    const std::int32_t comingWave = level->Round() + 2;
    const auto due =
        std::ranges::find_if(runState_->ScheduledEvents, [&](const ScheduledInRunEventState& entry) {
            return entry.Lifecycle == Stored(Scheduled) && entry.TriggerWave <= comingWave;
        });
    if (due == runState_->ScheduledEvents.end()) return false;
    const InRunEventDefinition* definition = InRunEventCatalog::Get(due->EventId);
    if (!definition || definition->Kind != InRunEventKind::Protection) {
        due->Lifecycle = Stored(Failed);
        return false;
    }
    const auto placement = Planning::TryFindProtectedPlacement(*definition, ScheduleSeed());
    if (!placement) {
        GameLog::LogWarning("[InRunEvent] No opened empty placement for " + due->EventId +
                            "; it remains queued.");
        return false;
    }

    due->Lifecycle = Stored(Offered);
    runState_->PendingEventId = due->EventId;
    runState_->PendingBaseGridPosition = placement->BasePosition;
    runState_->PendingRotationTimes = placement->RotationTimes;
    if (std::ranges::find(runState_->SeenEventIds, due->EventId) == runState_->SeenEventIds.end())
        runState_->SeenEventIds.push_back(due->EventId);
    level->SwitchState(LevelState::Event);
    // A run that is continued from here plays the whole arrival again.
    if (SaveManager* saves = SaveManager::TryGetExisting();
        saves && !saves->IsReloadingScene() && saves->SaveLevel())
        saves->SaveAutoSave();
    StartPendingEvent();
    return true;
}

void InRunEventManager::StartPendingEvent() {
    if (!runState_) return ContinueLevel();
    const std::string eventId = std::exchange(runState_->PendingEventId, {});
    const InRunEventDefinition* definition = InRunEventCatalog::Get(eventId);
    ScheduledInRunEventState* entry = FindEntry(eventId);
    if (!definition || !entry) return ContinueLevel();
    entry->Lifecycle = Stored(Active);
    runState_->ActiveProtection = {.EventId = eventId,
                                   .BaseGridPosition = runState_->PendingBaseGridPosition,
                                   .RotationTimes = runState_->PendingRotationTimes,
                                   .CurrentHp = definition->ObjectiveMaxHp,
                                   .Lifecycle = Stored(Active)};
    CancelPresentation();
    // The view is still that of the opened tiles, but for a run that is continued from here.
    if (CameraController* cameras = CameraController::TryGetExisting()) cameras->SwitchToOpenChunkCamera();
    activePresentationRoutine_ = StartRoutine(PlayAcceptedEventPresentation(definition));
}

bool InRunEventManager::SpawnProtectionObjective(const InRunEventDefinition* definition) {
    if (definition && !activeObjective_)
        activeObjective_ = ProtectionEventObjective::Create(*this, *definition, runState_->ActiveProtection);
    return static_cast<bool>(activeObjective_);
}

bool InRunEventManager::DisplaceUnitsForObjective(const InRunEventDefinition& definition) const {
    const auto occupants =
        Planning::TryCollectOccupants(definition, PlacementOf(runState_->ActiveProtection));
    if (!occupants) return false;
    StorageBoxController* box = StorageBoxController::TryGetExisting();
    for (GridUnit* unit : *occupants) {
        StorageBoxItem* item = box ? box->StoreFromField(unit) : nullptr;
        if (!item) return false;
        box->SetStorageBoxOnSpawnPoint(item->GridUnit());
        item->ApplyPopForce();
    }
    return true;
}

// ---- how it ends

void InRunEventManager::EndActiveProtection(InRunEventLifecycle outcome) {
    if (ScheduledInRunEventState* entry = FindEntry(runState_->ActiveProtection.EventId))
        entry->Lifecycle = Stored(outcome);
    runState_->ActiveProtection = {};
    activeObjective_ = nullptr;
}

void InRunEventManager::OnProtectionObjectiveHpChanged(const ProtectionEventObjective* objective,
                                                       std::int32_t currentHp) {
    if (HasActiveProtection() && activeObjective_ == objective)
        runState_->ActiveProtection.CurrentHp = std::max(0, currentHp);
}

void InRunEventManager::OnProtectionObjectiveFailed(const ProtectionEventObjective* objective) {
    if (HasActiveProtection() && activeObjective_ == objective) EndActiveProtection(Failed);
}

// A fight in which the run is lost counts too.
void InRunEventManager::OnCombatRoundCompleted() {
    if (!HasActiveProtection() || !activeObjective_ || activeObjective_->IsDead()) return;
    ActiveProtectionEventState& protection = runState_->ActiveProtection;
    const InRunEventDefinition* definition = InRunEventCatalog::Get(protection.EventId);
    if (!definition) return;
    protection.CurrentHp = activeObjective_->Hp();
    if (++protection.SurvivedRounds < definition->RequiredSurvivalRounds) return;

    RecordRescue(*definition);
    CancelPresentation();
    rescuedObjective_ = activeObjective_;
    EndActiveProtection(Succeeded);
    suppressRoundEndDialogueOnce_ = true;
    activePresentationRoutine_ = StartRoutine(PlaySuccessfulEventPresentation(definition));
}

// The robot comes with the blacksmith.
void InRunEventManager::RecordRescue(const InRunEventDefinition& definition) {
    if (IsNpcRescued(definition.NpcId)) return;
    permanentState_.RescuedNpcs.push_back({definition.NpcId, runState_->BattleOrdinal});
    if (definition.NpcId == InRunEventCatalog::BlacksmithNpcId)
        permanentState_.AssistantRobotUnlocked = permanentState_.AssistantRobotUnlockStateInitialized = true;
    InRunEventPersistence::SavePermanentState(permanentState_, true);
}

// ---- presentations

// One who was interrupted in giving thanks still leaves.
void InRunEventManager::EndPresentation() {
    if (const NpcPresentationView* actor = std::exchange(activePresentationActor_, nullptr).Get())
        World().Destroy(actor->Object());
    if (ProtectionEventObjective* rescued = std::exchange(rescuedObjective_, nullptr).Get())
        rescued->BeginSuccessExit();
    UnlockPresentationInput();
}

void InRunEventManager::CancelPresentation() {
    activePresentationRoutine_.Stop();
    EndPresentation();
}

void InRunEventManager::LockPresentationInput() {
    if (!std::exchange(presentationInputLocked_, true)) GameplayInputGate::LockAll(this);
}

void InRunEventManager::UnlockPresentationInput() {
    if (std::exchange(presentationInputLocked_, false)) GameplayInputGate::UnlockAll(this);
}

Routine InRunEventManager::Converse(Ref<NpcPresentationView> view,
                                    InRunEventDefinition::DialogueGroups groups) {
    co_await FaceDirectionalNpcTowardPlayer(view);
    if (view) co_await PlayDialogueGroups(groups, &view->DialogueAnchor(), ResolvePlayerDialogueTarget());
}

Routine InRunEventManager::PlayAcceptedEventPresentation(const InRunEventDefinition* definition) {
    LockPresentationInput();
    if (const auto way = Planning::TryResolvePresentationPositions(
            *definition, PlacementOf(runState_->ActiveProtection))) {
        const Ref<NpcPresentationView> actor = activePresentationActor_ =
            NpcPresentationView::Create(definition->NpcId);
        actor->SetCharacterRenderingLayer(PresentationRenderingLayer);
        actor->Transform().SetPosition(way->entry);
        co_await actor->MoveHoppingTo(way->edge, kEntrySpeed);
        co_await Converse(actor, definition->GetIntroDialogueGroups());
        co_await MovePresentationActorToObjective(actor, way->objective);
    }
    const bool isPlaced = DisplaceUnitsForObjective(*definition) && SpawnProtectionObjective(definition);
    EndPresentation();
    if (!isPlaced) {
        EndActiveProtection(Failed);
        InRunEventPanel::Instance().ShowResult(
            InRunEventLocalization::Get("UI_SpawnFailed", {definition->NpcName()}), false);
    }
    ContinueLevel();
}

Routine InRunEventManager::PlaySuccessfulEventPresentation(const InRunEventDefinition* definition) {
    LockPresentationInput();
    if (rescuedObjective_)
        co_await Converse(rescuedObjective_->PresentationView(), definition->GetSuccessDialogueGroups());
    if (rescuedObjective_) rescuedObjective_->BeginSuccessExit();
    for (const double end = Clock().UnscaledTime() + kLongestExit;
         rescuedObjective_ && Clock().UnscaledTime() < end;)
        co_await NextFrame();
    EndPresentation();
}

}  // namespace game
