/*
 * Builds a checkpoint on a copy of the current one, and runs the named stages of captures and
 * restores. Whatever a stage or a listener throws leaves Run as one Error that names the stage and
 * carries the cause. HaltRun is for a run that can't go on: it pauses, locks the input and raises
 * the notice.
 */
#include "save/checkpoint_stage.h"

#include "core/logging/game_log.h"
#include "engine/base/error.h"
#include "engine/scene/process_hooks.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "save/save_manager.h"
#include "save/save_troubles.h"

namespace game {

RunCheckpointData CheckpointDraftBuilder::Build(const RunCheckpointData* current, Step capture,
                                                Step validate) {
    if (!current) ThrowArgumentNull("current");
    RunCheckpointData draft = *current;
    // Works on the copy, so a throw in here or below leaves the current checkpoint in force.
    capture(draft);
    // Asked before adding, since signed overflow is undefined.
    if (current->CheckpointRevision() == std::numeric_limits<std::int64_t>::max())
        throw Error(ErrorKind::Overflow, "Arithmetic operation resulted in an overflow.");
    draft.SetCheckpointRevision(current->CheckpointRevision() + 1);
    // Comes last, to see the draft with its new revision.
    validate(draft);
    return draft;
}

Event<std::string_view> CheckpointStageRunner::StageEnded;

namespace {
REGISTER_HOOK(ProcessStage::Reset, "CheckpointStageRunner",
              [] { CheckpointStageRunner::StageEnded.Clear(); });
}

void CheckpointStageRunner::Run(std::string_view stageName, FunctionRef<void()> stage) {
    try {
        stage();
        StageEnded.Raise(stageName);
    } catch (...) {
        const std::exception_ptr failure = std::current_exception();
        throw Error(ErrorKind::InvalidOperation,
                    "检查点阶段 [" + std::string(stageName) + "] 失败：" + ToError(failure).Message(), {},
                    {failure});
    }
}

void CheckpointStageRunner::LogFailureOf(std::string_view prefix, FunctionRef<void()> step) {
    try {
        step();
    } catch (...) {
        GameLog::LogError(std::string(prefix) + ToError(std::current_exception()).Message());
        // Passes on the same exception, which Run then wraps.
        throw;
    }
}

void HaltRun(const SaveManager& owner) {
    if (TimeManager* time = TimeManager::TryGetExisting()) time->PauseGame();
    // A restore that never left the title has no board to lock.
    if (LevelManager::TryGetExisting()) GameplayInputGate::LockAll(&owner);
    SaveTroubles::Occurred.RaiseLogged(SaveTrouble::RunIsHalted);
}

void ThrowMissingFromScene(std::string_view what) {
    ThrowInvalidOperation("场景缺少 " + std::string(what) + "。");
}

}  // namespace game
