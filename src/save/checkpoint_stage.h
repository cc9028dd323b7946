#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/base/function_ref.h"

#include <span>
#include <string_view>

namespace game {

class RunCheckpointData;
class SaveManager;

// Makes the next checkpoint from the one in force, which stays as it is.
class CheckpointDraftBuilder {
public:
    using Step = FunctionRef<void(RunCheckpointData& draft)>;
    static RunCheckpointData Build(const RunCheckpointData* current, Step capture, Step validate);
};

class CheckpointStageRunner {
public:
    // By name. A listener that throws fails the stage.
    static Event<std::string_view> StageEnded;

    // A failure is thrown again under the stage's name.
    static void Run(std::string_view stageName, FunctionRef<void()> stage);
    // A failure is logged behind the prefix, and goes on.
    static void LogFailureOf(std::string_view prefix, FunctionRef<void()> step);
};

// One row of the table of a capture's or a restore's stages.
template <class Operation>
struct CheckpointStage {
    std::string_view name;
    void (Operation::*run)();
    // Where this isn't empty, the stage logs its failure itself too.
    std::string_view logPrefix = {};
};

// In order, up to the first failure.
template <class Operation>
void RunCheckpointStages(Operation& operation, std::span<const CheckpointStage<Operation>> stages) {
    for (const CheckpointStage<Operation>& stage : stages)
        CheckpointStageRunner::Run(stage.name, [&] {
            if (stage.logPrefix.empty()) return (operation.*stage.run)();
            CheckpointStageRunner::LogFailureOf(stage.logPrefix, [&] { (operation.*stage.run)(); });
        });
}

// Stops time and the pointer on a board that is only half there, and tells the player. The next change of
// scene lets go of both.
void HaltRun(const SaveManager& owner);

// A part of the gameplay scene without which no checkpoint is whole.
[[noreturn]] void ThrowMissingFromScene(std::string_view what);
template <class T>
T& RequiredInScene(T* part, std::string_view what) {
    if (!part) ThrowMissingFromScene(what);
    return *part;
}

}  // namespace game
