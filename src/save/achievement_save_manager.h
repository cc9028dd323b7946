#pragma once

#include "catalog/records/achievement_key.h"
#include "save/format/save_file_policy.h"

#include <optional>
#include <vector>

namespace game {

// Completed achievements and the lifetime counters, in a file of their own. A damaged one is kept aside, and
// the newest good backup takes its place, or else a new one begins. One of a newer build, or out of reach, is
// never touched: achievements then go on in memory alone.
class AchievementSaveManager {
public:
    struct AchievementSaveData {
        SaveHeader header;
        std::vector<std::string> completedAchievements;
        std::int32_t totalKillCount = 0;
        std::int32_t totalGoldSpent = 0;
        std::int32_t totalCombineCount = 0;
        std::int32_t sellLowDurabilityCount = 0;
        std::int32_t wallAbsorbDamage = 0;
    };

    static void Load();
    static FilePath GetSavePath();
    static void BackupBeforeRun();
    // Unforced, it writes only what has changed, and at most every five seconds.
    static void Save(bool force = false);
    // What the disk has refused, as when it was full, at once.
    static void SaveUnsaved();

    static bool IsAchievementCompleted(std::string_view key);
    static void MarkAchievementCompleted(const std::string& key);
    static std::vector<std::string> GetCompletedAchievements() {
        return EnsureLoaded().completedAchievements;
    }
    static std::vector<std::string> GetAllAchievementKeys();
    // True when something was there to be cleared.
    static bool ClearAchievement(AchievementKey key, bool resetProgress);
    static void Reset();

    // The counters stop at the largest number; adding doesn't save.
    static std::int32_t GetTotalKillCount() { return EnsureLoaded().totalKillCount; }
    static std::int32_t GetTotalGoldSpent() { return EnsureLoaded().totalGoldSpent; }
    static std::int32_t GetTotalCombineCount() { return EnsureLoaded().totalCombineCount; }
    static std::int32_t GetSellLowDurabilityCount() { return EnsureLoaded().sellLowDurabilityCount; }
    static std::int32_t GetWallAbsorbDamage() { return EnsureLoaded().wallAbsorbDamage; }
    static void AddKillCount(std::int32_t amount) { Add(EnsureLoaded().totalKillCount, amount); }
    static void AddGoldSpent(std::int32_t amount) { Add(EnsureLoaded().totalGoldSpent, amount); }
    static void AddCombineCount(std::int32_t amount) { Add(EnsureLoaded().totalCombineCount, amount); }
    static void AddSellLowDurabilityCount(std::int32_t amount) {
        Add(EnsureLoaded().sellLowDurabilityCount, amount);
    }
    static void AddWallAbsorbDamage(std::int32_t amount) { Add(EnsureLoaded().wallAbsorbDamage, amount); }

private:
    static AchievementSaveData& EnsureLoaded();
    static void Add(std::int32_t& counter, std::int32_t amount);
    static bool ResetProgressForAchievement(AchievementKey key);
};

}  // namespace game
