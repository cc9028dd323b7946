/*
 * Turns an amount into a negative entry in VirtualCoinManager and keeps the entry's key, so that
 * the end of combat, Clear or Dispose can take it back. After Dispose no further debt is accepted.
 */
#include "mechanics/genes/plunder_debt_service.h"

#include "economy/virtual_coin_manager.h"
#include "engine/scene/process_hooks.h"
#include "run/loop/level_manager.h"

namespace game {
namespace {

// Far from the ids of objects, which are keys too.
constexpr std::int32_t kFirstSourceKey = -(1 << 30);
std::int32_t nextSourceKey = kFirstSourceKey;

REGISTER_HOOK(ProcessStage::Reset, "PlunderDebtService", [] { nextSourceKey = kFirstSourceKey; });

}  // namespace

void PlunderDebtService::Register(std::int32_t amount) {
    LevelManager* level = LevelManager::TryGetExisting();
    if (amount < 1 || disposed_ || !level) return;
    if (sources_.empty()) combatEnd_ = level->OnCombatEnd.Subscribe([this] { Clear(); });
    const std::int32_t key = ++nextSourceKey;
    if (VirtualCoinManager::Register(key, -amount)) sources_.push_back(key);
}

void PlunderDebtService::Clear() {
    combatEnd_.Disconnect();
    // The list is emptied before the first call, so a debt registered meanwhile starts a new list
    // and subscribes again.
    for (const std::int32_t key : std::exchange(sources_, {})) VirtualCoinManager::Unregister(key);
}

void PlunderDebtService::Dispose() {
    if (!std::exchange(disposed_, true)) Clear();
}

}  // namespace game
