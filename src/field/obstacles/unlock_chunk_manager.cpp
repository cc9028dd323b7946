#include "field/obstacles/unlock_chunk_manager.h"
#include <algorithm>
#include "engine/base/random.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/unlock_chunk_unit.h"
#include "presentation/camera/camera_controller.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"

// UNBUILT: the bodies of this file follow with the classes that they call.
#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace game {

using Cells = UnlockChunkManager::Cells;
REGISTER_TYPE(UnlockChunkManager)
    .Field("requiredChunksToOpen", &UnlockChunkManager::requiredChunksToOpen)
    .Field("maxSelectedChunks", &UnlockChunkManager::maxSelectedChunks)
    .Field("openPhaseDelay", &UnlockChunkManager::openPhaseDelay)
    .Field("endOpenPhaseDelay", &UnlockChunkManager::endOpenPhaseDelay);
Event<> UnlockChunkManager::OnAllRequiredChunksOpened;
Event<std::int32_t, std::int32_t> UnlockChunkManager::OnChunkProgressUpdated;
void UnlockChunkManager::OnEnable() {}
void UnlockChunkManager::OnDisable() {}
void UnlockChunkManager::HandleLevelState(LevelState state) {}
void UnlockChunkManager::RegisterChunk(UnlockChunkUnit* chunk) {}
void UnlockChunkManager::UnregisterChunk(UnlockChunkUnit* chunk) {}
UnlockChunkUnit* UnlockChunkManager::CreateChunk(Vector2 position) {
    return {};
}
void UnlockChunkManager::RefreshCenterConnectedOpenPositions() {}
Cells UnlockChunkManager::SelectOptimalEdgePositions(const Cells& frontier, const Cells& open,
                                                     Vector2Int mapSize, std::int32_t count) {
    return {};
}
void UnlockChunkManager::RebuildSelectableChunks() {}
bool UnlockChunkManager::CanChunkBeOpened(const UnlockChunkUnit& chunk) const {
    return {};
}
void UnlockChunkManager::ApplyChunkInteractability(bool isEnabled) {}
void UnlockChunkManager::PrepareOpenPhase(bool enableInteraction) {}
void UnlockChunkManager::StartOpenPhase() {}
void UnlockChunkManager::StartOpenPhaseWithDelay(float seconds) {}
Routine UnlockChunkManager::OpenPhaseAfter(float seconds) {
    co_return;
}
void UnlockChunkManager::CheckAndEndPhase() {}
void UnlockChunkManager::HandleChunkOpened(UnlockChunkUnit*) {}
void UnlockChunkManager::EndOpenPhase() {}
void UnlockChunkManager::EndOpenPhaseWithDelay(float seconds) {}
Routine UnlockChunkManager::ClosePhaseAfter(float seconds) {
    co_return;
}
bool UnlockChunkManager::CanSkipOpenPhaseForCoin() const {
    return {};
}
std::int32_t UnlockChunkManager::GetSkipChunkCoinReward() const {
    return {};
}
void UnlockChunkManager::SkipOpenPhaseForCoin() {}
void UnlockChunkManager::OpenInitialChunks() {}
bool UnlockChunkManager::TryOpenChunkAtGridPos(Vector2Int cell, bool playFeedback) {
    return {};
}
bool UnlockChunkManager::TryOpenChunkBelowWorldPosition(Vector3 position, bool playFeedback) {
    return {};
}
void UnlockChunkManager::OpenAllChunks() {}
std::vector<Vector2> UnlockChunkManager::GetAllUnopenedChunk() const {
    return {};
}
void UnlockChunkManager::SyncChunk(std::span<const Vector2> positions) {}

}  // namespace game
