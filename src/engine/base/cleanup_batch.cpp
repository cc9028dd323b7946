/*
 * Throws the gathered failures as the inner errors of a single Aggregate error, in the order they
 * were recorded.
 */
#include "engine/base/cleanup_batch.h"

#include "engine/base/error.h"

namespace engine {

void CombatCleanupBatch::ThrowIfFailed() const {
    if (failures_.empty()) return;
    throw Error(ErrorKind::Aggregate, "战斗清理中有步骤失败，其余步骤已继续执行。", {}, failures_);
}

}  // namespace engine
