#include "save/checkpoint_stage.h"

#include "core/logging/game_log.h"
#include "engine/base/error.h"

namespace game {

void CheckpointStageRunner::Run(std::string_view stageName, FunctionRef<void()> stage) {
    try {
        stage();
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
        throw;
    }
}

void ThrowMissingFromScene(std::string_view what) {
    ThrowInvalidOperation("场景缺少 " + std::string(what) + "。");
}

}  // namespace game
