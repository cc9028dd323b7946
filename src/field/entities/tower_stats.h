#pragma once

#include "core/prelude.h"
#include "engine/base/ordered_map.h"
#include "engine/scene/component.h"
#include "field/entities/tower_stats_save_data.h"

#include <string_view>

namespace game {

class EnemyBase;

// Wide enough for any sum of 64-bit tallies.
__extension__ using DamageTotal = __int128;
using RoundDamageMap = OrderedMap<std::int32_t, std::int64_t>;

struct TowerStat {
    std::int64_t Damage = 0;
    std::int32_t KillCount = 0;
    RoundDamageMap RoundDamageDict;
};

struct TowerPoisonStat {
    std::int64_t TotalPoisonDamage = 0;
    std::int32_t PoisonTicks = 0;
    std::int32_t MaxStacks = 0;
};

struct TowerSourceDamageSnapshot {
    std::string SourceId;
    DamageTotal Damage = 0;  // Poison included.
    DamageTotal PoisonDamage = 0;
    std::int64_t Kills = 0;
    std::int64_t PoisonTicks = 0;
    std::int32_t MaxPoisonStacks = 0;
};

struct TowerInstanceDamageSnapshot {
    std::int32_t EntityId = 0;
    std::int64_t Damage = 0;
    RoundDamageMap Rounds;

    std::int64_t GetRoundDamage(std::int32_t round) const;
};

// All statistics of one moment, for display.
struct TowerDamageStatisticsSnapshot {
    std::vector<TowerSourceDamageSnapshot> Sources;
    std::vector<TowerInstanceDamageSnapshot> Instances;
    DamageTotal TotalDamage = 0;
    DamageTotal TotalPoisonDamage = 0;
    std::int64_t TotalKills = 0;
};

// Counts who dealt how much damage in this run: by kind of source, and by single tower and round. It hears
// of hits, kills and poison from the event bus. Every source id is normalised on its way in.
class TowerStats final : public Component {
public:
    static constexpr std::string_view DebugDummyKillSourceID = "DbgHelperVeskDummyKill";

    static bool ShouldIgnoreStatsSource(std::string_view sourceId);
    // Gives the names under which the dragon and the princess deal damage one id each.
    static std::string NormalizeTowerId(std::string_view sourceId);

    void OnEnable() override;
    void OnDisable() override;

    void OnEnemyTakeDamage(const std::string& sourceId, std::int32_t damage);
    void OnEnemyKilled(EnemyBase* enemy, const std::string& sourceId);
    void OnEnemyTakeDamageIndividual(std::int32_t entityId, std::int32_t damage);
    void OnPoisonDamage(const std::string& sourceId, std::int32_t damage, std::int32_t stacks);
    void OnPoisonDamageIndividual(std::int32_t entityId, std::int32_t damage);

    std::int64_t GetTowerDamage(std::string_view sourceId) const;
    std::int64_t GetTowerDamage(std::int32_t entityId) const;
    std::int64_t GetTowerRoundDamage(std::int32_t entityId, std::int32_t round) const;
    std::int32_t GetTowerKillCount(std::string_view sourceId) const;
    TowerPoisonStat GetTowerPoisonStats(std::string_view sourceId) const;
    // Every source that hurt or killed, with its damage so far.
    OrderedMap<std::string, TowerStat> GetAllTowerStat();
    OrderedMap<std::string, TowerPoisonStat> GetAllTowerPoisonStats() const { return towerPoisonStats_; }
    OrderedMap<std::int32_t, TowerStat> GetAllTowerEntityStats() const { return towerEntityStats_; }
    OrderedMap<std::string, std::int64_t> GetTowerDamageStatsDict() const { return towerDamageStats_; }
    TowerDamageStatisticsSnapshot CaptureDamageStatistics() const;

    void ResetStats();
    TowerStatsSaveData ExportToSaveData();
    // Null changes nothing.
    void LoadFromSaveData(const TowerStatsSaveData* data);

private:
    void AddDamageStat(std::string_view sourceId, std::int64_t damage);
    void AddTowerStat(std::string_view sourceId, const TowerStat& stat);
    void AddPoisonStat(std::string_view sourceId, const TowerPoisonStat& stat);

    OrderedMap<std::string, std::int64_t> towerDamageStats_;
    // Its damage is only brought up to date when it is read as a whole.
    OrderedMap<std::string, TowerStat> towerStats_;
    OrderedMap<std::int32_t, TowerStat> towerEntityStats_;
    OrderedMap<std::string, TowerPoisonStat> towerPoisonStats_;
};

}  // namespace game
