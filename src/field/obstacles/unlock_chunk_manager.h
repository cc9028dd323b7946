#pragma once

#include "core/prelude.h"
#include "core/vocabulary/level_state.h"
#include "engine/base/event.h"
#include "engine/base/ordered_set.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"
#include "engine/scene/routine.h"

#include <span>
#include <vector>

namespace game {

class GridMapManager;
class UnlockChunkUnit;

// Grows the board. After each wave it offers some locked chunks at the edge of the open area and waits until
// the player has opened enough of them. It sits on "UnlockChunkTilemap", and the chunks are its children.
class UnlockChunkManager : public Component {
public:
    using Cells = OrderedSet<Vector2Int>;

    // Both are raised by upgrades from the camp.
    std::int32_t requiredChunksToOpen = 3, maxSelectedChunks = 8;
    // Seconds before the chunks can be chosen, and after the last one.
    float openPhaseDelay = 0.75f, endOpenPhaseDelay = 0.75f;

    static Event<> OnAllRequiredChunksOpened;
    // Tells how many are opened, and how many are required.
    static Event<std::int32_t, std::int32_t> OnChunkProgressUpdated;

    // The unlocked cells that hang together with the middle of the board.
    const Cells& CenterConnectedOpenPositions() const { return centerConnectedOpenPositions; }
    void RefreshCenterConnectedOpenPositions();
    std::int32_t RequiredChunksToOpen() const { return currentRequiredChunksToOpen; }
    std::int32_t OpenedChunksCount() const { return openedChunksCount; }
    bool IsInOpenPhase() const { return isInOpenPhase; }

    void RegisterChunk(UnlockChunkUnit* chunk);
    void UnregisterChunk(UnlockChunkUnit* chunk);
    // Makes a chunk there, which locks the tile under it.
    UnlockChunkUnit* CreateChunk(Vector2 position);

    // These two don't count towards the phase.
    bool TryOpenChunkAtGridPos(Vector2Int cell, bool playFeedback);
    bool TryOpenChunkBelowWorldPosition(Vector3 position, bool playFeedback);
    void OpenAllChunks();

    bool CanSkipOpenPhaseForCoin() const;
    std::int32_t GetSkipChunkCoinReward() const;
    void SkipOpenPhaseForCoin();

    // The saved form of the board's locks: the world positions of the chunks.
    std::vector<Vector2> GetAllUnopenedChunk() const;
    void SyncChunk(std::span<const Vector2> positions);

    void PrepareOpenPhase(bool enableInteraction);
    void PrepareOpenPhasePreview() { PrepareOpenPhase(false); }
    void StartOpenPhase();
    void StartOpenPhaseWithDelay(float seconds);
    void EndOpenPhaseWithDelay(float seconds);
    // Locks the chunks again without telling anybody.
    void EndOpenPhase();

    // The `count` frontier cells that make the open area the most compact; ties are drawn by lot.
    static Cells SelectOptimalEdgePositions(const Cells& frontier, const Cells& open, Vector2Int mapSize,
                                            std::int32_t count);

    void OnEnable() override;
    void OnStart() override { RefreshCenterConnectedOpenPositions(); }
    void OnDisable() override;

private:
    void HandleLevelState(LevelState state);
    void HandleChunkOpened(UnlockChunkUnit* chunk);
    void OpenInitialChunks();
    void RebuildSelectableChunks();
    bool CanChunkBeOpened(const UnlockChunkUnit& chunk) const;
    void ApplyChunkInteractability(bool isEnabled);
    void CheckAndEndPhase();
    Routine OpenPhaseAfter(float seconds);
    Routine ClosePhaseAfter(float seconds);

    std::vector<Ref<UnlockChunkUnit>> emptyChunks;
    // The frontier is the locked cells beside the open ones; a part of it is offered.
    Cells centerConnectedOpenPositions, currentInnerRing, selectedInnerRing;
    std::int32_t openedChunksCount = 0, currentRequiredChunksToOpen = 0;
    bool isInOpenPhase = false;
    bool saveAfterSkippedOpenPhase = false;
};

}  // namespace game
