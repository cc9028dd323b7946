#pragma once

#include "core/prelude.h"
#include "core/vocabulary/level_state.h"
#include "engine/base/event.h"
#include "engine/scene/routine.h"

#include <optional>
#include <string_view>
#include <vector>

namespace game {

class EnemyBase;
class SpawnManager;

// One curse as a checkpoint holds it.
struct PendingCurseSaveData {
    std::int32_t RemainingCombats = 0;
    float HpMultiplier = 0;

    bool IsValid() const;
    bool operator==(const PendingCurseSaveData&) const = default;
};

// Keeps the curses of broken vaults: for some combats to come, every enemy spawns with more health. A curse
// that is laid during a combat begins with the next one.
class CursedVaultCurseService : public Receiver {
public:
    using PendingCurseSaveData = game::PendingCurseSaveData;
    // None in a checkpoint that lacks the entry, which makes it invalid.
    using SavedCurses = std::optional<std::vector<PendingCurseSaveData>>;

    static constexpr std::string_view PendingCursesSaveKey = "CursedVaultPendingCurses";

    CursedVaultCurseService() = default;
    CursedVaultCurseService(const CursedVaultCurseService&) = delete;
    ~CursedVaultCurseService() { pendingAutosave_.Stop(); }

    // A curse of no combats, or one that doesn't raise health, is ignored.
    void QueueCurse(std::int32_t combatCount, float hpMultiplier);
    std::int32_t PendingCount() const { return static_cast<std::int32_t>(pendingCurses.size()); }
    void EnsureRegistered();
    void Reset();
    void Dispose();

    std::vector<PendingCurseSaveData> CaptureCheckpoint() const { return pendingCurses; }
    static const std::vector<PendingCurseSaveData>& ValidateCheckpoint(const SavedCurses& curses);
    void RestoreCheckpoint(const SavedCurses& curses);

private:
    void RebindSpawnManager();
    void HandleLevelStateChanged(LevelState state);
    void HandleEnemySpawned(EnemyBase* enemy);
    void BeginCombat();
    void EndCombat();
    void RequestFullAutosave();

    std::vector<PendingCurseSaveData> pendingCurses;
    // So many of the first pending curses apply to the running combat.
    std::size_t activeCombatCurses = 0;
    bool combatActive = false;
    float currentCombatHpMultiplier = 1;
    Ref<SpawnManager> subscribedSpawnManager;
    Subscription levelStates_, spawns_;
    RoutineHandle pendingAutosave_;
    bool disposed = false;
};

}  // namespace game
