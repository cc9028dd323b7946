#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"

#include <span>
#include <string>
#include <vector>

namespace game {

class EnemyDataSO;
class EnemyTagSO;
class ObstacleDataSO;

struct EnemyKillEntry {
    std::string enemyId;
    std::int32_t killCount = 0;
};

struct ObstacleDestroyEntry {
    std::string obstacleId;
    std::int32_t destroyCount = 0;
};

struct EnemyHandbookSaveData {
    std::vector<EnemyKillEntry> enemies;
    // Sorted.
    std::vector<std::string> enemyTags;
    std::vector<ObstacleDestroyEntry> obstacles;
    bool handbookFeatureSeen = false;
    bool enemyTabSeen = false;
    bool enemyTagTabSeen = false;
    bool obstacleTabSeen = false;
};

// What the player has discovered for the handbook. Every change is saved at once, but what a fight brings
// only when it is over or left. A count stops at what its entry needs. Absent records are ignored.
class EnemyHandbookProgress {
public:
    using EnemyHandbookSaveData = game::EnemyHandbookSaveData;
    using EnemyKillEntry = game::EnemyKillEntry;
    using ObstacleDestroyEntry = game::ObstacleDestroyEntry;

    static constexpr std::string_view SaveKey = "EnemyHandbookProgress";
    // Older builds kept the record there, and it is still written when the main save can't be.
    static constexpr std::string_view LegacySaveFileName = "enemy_handbook_progress.json";
    static constexpr std::int32_t NormalEnemyKillRequirement = 10, BossKillRequirement = 1,
                                  ObstacleDestroyRequirement = 3;

    // One of the four "seen" marks has changed; counts and traits raise nothing.
    static Event<> DiscoveryStateChanged;

    // Corpses and the like have no entry.
    static bool IsTrackable(const EnemyDataSO* enemy);
    static void RecordKill(const EnemyDataSO* enemy);
    static std::int32_t GetKillCount(const EnemyDataSO* enemy);
    static std::int32_t GetRequiredKillCount(const EnemyDataSO* enemy);
    static bool IsUnlocked(const EnemyDataSO* enemy) {
        return GetKillCount(enemy) >= GetRequiredKillCount(enemy);
    }

    static void RecordObstacleDestroyed(const ObstacleDataSO* obstacle);
    static std::int32_t GetObstacleDestroyCount(const ObstacleDataSO* obstacle);
    static std::int32_t GetRequiredObstacleDestroyCount(const ObstacleDataSO*) {
        return ObstacleDestroyRequirement;
    }
    static bool IsObstacleUnlocked(const ObstacleDataSO* obstacle) {
        return GetObstacleDestroyCount(obstacle) >= ObstacleDestroyRequirement;
    }

    static void RecordEnemyTagEncounter(std::string_view tagId);
    static bool IsEnemyTagUnlocked(std::string_view tagId);
    static bool IsEnemyTagUnlocked(const EnemyTagSO* tag);

    static bool HasSeenHandbookFeature() { return EnsureLoaded().handbookFeatureSeen; }
    static bool HasSeenEnemyTab() { return EnsureLoaded().enemyTabSeen; }
    static bool HasSeenEnemyTagTab() { return EnsureLoaded().enemyTagTabSeen; }
    static bool HasSeenObstacleTab() { return EnsureLoaded().obstacleTabSeen; }
    static void MarkHandbookFeatureSeen() { Mark(EnsureLoaded().handbookFeatureSeen); }
    static void MarkEnemyTabSeen() { Mark(EnsureLoaded().enemyTabSeen); }
    static void MarkEnemyTagTabSeen() { Mark(EnsureLoaded().enemyTagTabSeen); }
    static void MarkObstacleTabSeen() { Mark(EnsureLoaded().obstacleTabSeen); }
    static void ResetDiscoveryState();

    // For the developer's tools.
    static void UnlockAll(std::span<const EnemyDataSO* const> enemies,
                          std::span<const EnemyTagSO* const> tags);
    static void LockAll();
    static void UnlockAllObstacles(std::span<const ObstacleDataSO* const> obstacles);
    static void LockAllObstacles();

    // For a new profile. It writes nothing.
    static void Reset();
    static void Save();
    // What isn't on the disk yet, if anything.
    static void SaveFinds();

private:
    static EnemyHandbookSaveData& EnsureLoaded();
    static void Mark(bool& flag);
};

}  // namespace game
