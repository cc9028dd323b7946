/*
 * Keeps a run's combat tallies in four maps: live damage by source, kills and saved damage by
 * source, damage by entity and round, and poison by source. Events reach the handlers between
 * OnEnable and OnDisable, and sums in the maps stop at the limit of their type. Live source damage
 * stays apart from the kill map until GetAllTowerStat copies it over, as an export does first;
 * CaptureDamageStatistics merges the maps into a snapshot and leaves them unchanged. A load
 * empties all four before it fills them from the save.
 */
#include "field/entities/tower_stats.h"

#include "catalog/black_board/game_black_board.h"
#include "core/events/events_manager.h"
#include "engine/registry/register.h"
#include "field/entities/unit_persistence_binding.h"
#include "run/loop/level_manager.h"
#include "save/format/save_fields.h"

namespace game {

// No field is listed here: the tallies go to a save as the TowerStatsSaveData that
// ExportToSaveData builds.
REGISTER_TYPE(TowerStats);
// The strings name the JSON members, so a changed string would no longer match runs saved under
// the old one.
REGISTER_TYPE(RoundDamageEntry)
    .Field("round", &RoundDamageEntry::round)
    .Field("damage", &RoundDamageEntry::damage);
REGISTER_TYPE(TowerStatEntry)
    .Field("towerID", &TowerStatEntry::towerID)
    .Field("damage", &TowerStatEntry::damage)
    .Field("killCount", &TowerStatEntry::killCount)
    .Field("roundDamageDict", &TowerStatEntry::roundDamageDict);
REGISTER_TYPE(TowerEntityStatEntry)
    .Field("entityID", &TowerEntityStatEntry::entityID)
    .Field("contentId", &TowerEntityStatEntry::contentId)
    .Field("damage", &TowerEntityStatEntry::damage)
    .Field("killCount", &TowerEntityStatEntry::killCount)
    .Field("roundDamageDict", &TowerEntityStatEntry::roundDamageDict);
REGISTER_TYPE(TowerPoisonStatEntry)
    .Field("towerID", &TowerPoisonStatEntry::towerID)
    .Field("totalPoisonDamage", &TowerPoisonStatEntry::totalPoisonDamage)
    .Field("poisonTicks", &TowerPoisonStatEntry::poisonTicks)
    .Field("maxStacks", &TowerPoisonStatEntry::maxStacks);
REGISTER_TYPE(TowerDamageEntry)
    .Field("towerID", &TowerDamageEntry::towerID)
    .Field("damage", &TowerDamageEntry::damage);
REGISTER_TYPE(TowerStatsSaveData)
    .Field("towerStats", &TowerStatsSaveData::towerStats)
    .Field("towerEntityStats", &TowerStatsSaveData::towerEntityStats)
    .Field("towerPoisonStats", &TowerStatsSaveData::towerPoisonStats)
    .Field("towerDamageStats", &TowerStatsSaveData::towerDamageStats);
REGISTER_SAVE_FIELDS({SaveField::Of<TowerStatsSaveData>("TowerStatsData", {.run = 41}, RunOnlyKeys)});

namespace {

// The entry under the source's normalised id, made when it is missing. Looking it up allocates nothing.
template <class Value>
Value& EntryOf(OrderedMap<std::string, Value>& map, std::string_view sourceId) {
    // Two names of one source share an entry, as T_Base and T_1000 do, because the map is keyed by
    // the normalised id and not by what the caller passed.
    const std::string_view id = GameBlackBoard::NormalizeTowerStatsId(sourceId);
    Value* known = map.Find(id);
    return known ? *known : map[std::string(id)];
}

// The reading twin of EntryOf. A source that was never counted gives null and no entry is made, so
// the getters can stay const.
template <class Value>
const Value* TryEntryOf(const OrderedMap<std::string, Value>& map, std::string_view sourceId) {
    return map.Find(GameBlackBoard::NormalizeTowerStatsId(sourceId));
}

// A saved file may hold any number, and a sum must not overflow on it.
template <class Number>
void Accumulate(Number& total, std::type_identity_t<Number> amount) {
    // The number type follows from the total alone, so a 32-bit hit is widened before it is added
    // to a 64-bit sum. On overflow the built-in leaves the wrapped result in total, which is then
    // replaced by the limit on the side of the amount's sign: a kill count of 2147483647 plus 1
    // stays 2147483647.
    if (__builtin_add_overflow(total, amount, &total))
        total = amount > 0 ? std::numeric_limits<Number>::max() : std::numeric_limits<Number>::min();
}

// The save holds a list of pairs in place of the map, and StatOf turns it back.
std::vector<RoundDamageEntry> RoundEntriesOf(const TowerStat& stat) {
    std::vector<RoundDamageEntry> entries;
    for (const auto& [round, damage] : stat.RoundDamageDict) entries.push_back({round, damage});
    return entries;
}

// Serves source and entity entries alike, since both name these fields the same. A round listed
// twice keeps its last damage, for the value is set and not added.
template <class Entry>
TowerStat StatOf(const Entry& entry) {
    TowerStat stat{entry.damage, entry.killCount, {}};
    for (const RoundDamageEntry& round : entry.roundDamageDict)
        stat.RoundDamageDict[round.round] = round.damage;
    return stat;
}

}  // namespace

std::int64_t TowerInstanceDamageSnapshot::GetRoundDamage(std::int32_t round) const {
    const std::int64_t* damage = Rounds.Find(round);
    return damage ? *damage : 0;
}

// Compares the id as it was passed, before it is normalised, so the debug id must match to the
// letter.
bool TowerStats::ShouldIgnoreStatsSource(std::string_view sourceId) {
    return sourceId.empty() || sourceId == DebugDummyKillSourceID;
}

std::string TowerStats::NormalizeTowerId(std::string_view sourceId) {
    return std::string(GameBlackBoard::NormalizeTowerStatsId(sourceId));
}

// Each event and method paired here needs the same pair in OnDisable. The tallies are not cleared,
// so a component switched off and on again counts on from where it stood, without the events in
// between.
void TowerStats::OnEnable() {
    using enum EventType;
    EventsManager::AddEventListening<T2_OnEnemyTakeDamage>(this, &TowerStats::OnEnemyTakeDamage);
    EventsManager::AddEventListening<T2_OnEnemyDead>(this, &TowerStats::OnEnemyKilled);
    EventsManager::AddEventListening<T2_OnEnemyTakeDamageIndividual>(
        this, &TowerStats::OnEnemyTakeDamageIndividual);
    EventsManager::AddEventListening<T2_OnPoisonDamage>(this, &TowerStats::OnPoisonDamage);
    EventsManager::AddEventListening<T2_OnPoisonDamageIndividual>(this,
                                                                  &TowerStats::OnPoisonDamageIndividual);
}

void TowerStats::OnDisable() {
    using enum EventType;
    EventsManager::RemoveEvent<T2_OnEnemyTakeDamage>(this, &TowerStats::OnEnemyTakeDamage);
    EventsManager::RemoveEvent<T2_OnEnemyDead>(this, &TowerStats::OnEnemyKilled);
    EventsManager::RemoveEvent<T2_OnEnemyTakeDamageIndividual>(this,
                                                               &TowerStats::OnEnemyTakeDamageIndividual);
    EventsManager::RemoveEvent<T2_OnPoisonDamage>(this, &TowerStats::OnPoisonDamage);
    EventsManager::RemoveEvent<T2_OnPoisonDamageIndividual>(this, &TowerStats::OnPoisonDamageIndividual);
}

// ---- counting

void TowerStats::OnEnemyTakeDamage(const std::string& sourceId, std::int32_t damage) {
    // Goes to the live map alone. The damage in towerStats_ stays behind until GetAllTowerStat is
    // called.
    AddDamageStat(sourceId, damage);
}

// A kill makes the entry in towerStats_ if need be, with a damage of 0 there even when the live
// map already holds some.
void TowerStats::OnEnemyKilled(EnemyBase* /*enemy*/, const std::string& sourceId) {
    if (!ShouldIgnoreStatsSource(sourceId)) Accumulate(EntryOf(towerStats_, sourceId).KillCount, 1);
}

void TowerStats::OnEnemyTakeDamageIndividual(std::int32_t entityId, std::int32_t damage) {
    if (entityId < 1) return;
    const auto* level = LevelManager::TryGetExisting();
    TowerStat& stat = towerEntityStats_[entityId];
    Accumulate(stat.Damage, damage);
    // The same amount goes to the tower's total and to its round, so the rounds add up to the
    // total unless a sum has hit its limit. Without a level the damage is booked under round 0.
    Accumulate(stat.RoundDamageDict[level ? level->Round() : 0], damage);
}

// One tick is entered twice: 7 damage at 3 stacks adds 7 and one tick to the poison entry, and 7
// to the source's damage. Reporting the same tick through OnEnemyTakeDamage as well would count it
// double.
void TowerStats::OnPoisonDamage(const std::string& sourceId, std::int32_t damage, std::int32_t stacks) {
    AddPoisonStat(sourceId, {damage, 1, stacks});
    AddDamageStat(sourceId, damage);
}

// Ticks below 1 end here, whereas OnEnemyTakeDamageIndividual would make an entry even for 0.
void TowerStats::OnPoisonDamageIndividual(std::int32_t entityId, std::int32_t damage) {
    if (damage >= 1) OnEnemyTakeDamageIndividual(entityId, damage);
}

void TowerStats::AddDamageStat(std::string_view sourceId, std::int64_t damage) {
    // A zero must not make an entry, because GetTowerDamage prefers the live map and would then
    // return 0 in place of the damage in towerStats_.
    if (damage != 0 && !ShouldIgnoreStatsSource(sourceId))
        Accumulate(EntryOf(towerDamageStats_, sourceId), damage);
}

void TowerStats::AddTowerStat(std::string_view sourceId, const TowerStat& stat) {
    if (ShouldIgnoreStatsSource(sourceId)) return;
    TowerStat& total = EntryOf(towerStats_, sourceId);
    Accumulate(total.Damage, stat.Damage);
    Accumulate(total.KillCount, stat.KillCount);
    for (const auto& [round, damage] : stat.RoundDamageDict) Accumulate(total.RoundDamageDict[round], damage);
}

// Serves the live tick and the load. Damage and ticks add up, but stacks keep their peak: ticks at
// 3, 5 and 2 stacks leave 5.
void TowerStats::AddPoisonStat(std::string_view sourceId, const TowerPoisonStat& stat) {
    if (ShouldIgnoreStatsSource(sourceId)) return;
    TowerPoisonStat& total = EntryOf(towerPoisonStats_, sourceId);
    Accumulate(total.TotalPoisonDamage, stat.TotalPoisonDamage);
    Accumulate(total.PoisonTicks, stat.PoisonTicks);
    total.MaxStacks = std::max(total.MaxStacks, stat.MaxStacks);
}

// ---- reading

std::int64_t TowerStats::GetTowerDamage(std::string_view sourceId) const {
    // The live tally wins, as the damage in towerStats_ may be older. The second map answers for a
    // source that has an entry only there, and gives 0 if that source has kills but no damage.
    if (const std::int64_t* live = TryEntryOf(towerDamageStats_, sourceId)) return *live;
    const TowerStat* saved = TryEntryOf(towerStats_, sourceId);
    return saved ? saved->Damage : 0;
}

std::int64_t TowerStats::GetTowerDamage(std::int32_t entityId) const {
    const TowerStat* stat = towerEntityStats_.Find(entityId);
    return stat ? stat->Damage : 0;
}

// A missing tower and a missing round both read as 0, and asking creates neither.
std::int64_t TowerStats::GetTowerRoundDamage(std::int32_t entityId, std::int32_t round) const {
    const TowerStat* stat = towerEntityStats_.Find(entityId);
    const std::int64_t* damage = stat ? stat->RoundDamageDict.Find(round) : nullptr;
    return damage ? *damage : 0;
}

std::int32_t TowerStats::GetTowerKillCount(std::string_view sourceId) const {
    const TowerStat* stat = TryEntryOf(towerStats_, sourceId);
    return stat ? stat->KillCount : 0;
}

TowerPoisonStat TowerStats::GetTowerPoisonStats(std::string_view sourceId) const {
    const TowerPoisonStat* stat = TryEntryOf(towerPoisonStats_, sourceId);
    return stat ? *stat : TowerPoisonStat();
}

OrderedMap<std::string, TowerStat> TowerStats::GetAllTowerStat() {
    // The live total replaces the older one; adding it would count the damage again at each call.
    // The index also makes an entry for a source that has not killed yet. The keys are normalised
    // already.
    for (const auto& [id, damage] : towerDamageStats_) towerStats_[id].Damage = damage;
    return towerStats_;
}

// Merges on a map of its own, so that taking a snapshot for display does not write to towerStats_
// as GetAllTowerStat does.
TowerDamageStatisticsSnapshot TowerStats::CaptureDamageStatistics() const {
    OrderedMap<std::string, TowerSourceDamageSnapshot> sources;
    for (const auto& [id, stat] : towerStats_) {
        sources[id].Damage = stat.Damage;
        sources[id].Kills = stat.KillCount;
    }
    // Has to follow the loop above, whose damage may be out of date. A source that is missing from
    // towerStats_ gets its entry here.
    for (const auto& [id, damage] : towerDamageStats_) sources[id].Damage = damage;
    for (const auto& [id, poison] : towerPoisonStats_) {
        TowerSourceDamageSnapshot& source = sources[id];
        source.PoisonDamage = poison.TotalPoisonDamage;
        source.PoisonTicks = poison.PoisonTicks;
        source.MaxPoisonStacks = poison.MaxStacks;
    }

    TowerDamageStatisticsSnapshot snapshot;
    // The totals are summed over the sources alone; the instances are listed afterwards and not
    // added.
    for (auto& [id, source] : sources) {
        source.SourceId = id;
        snapshot.TotalDamage += source.Damage;
        snapshot.TotalPoisonDamage += source.PoisonDamage;
        snapshot.TotalKills += source.Kills;
        snapshot.Sources.push_back(source);
    }
    for (const auto& [entityId, stat] : towerEntityStats_)
        snapshot.Instances.push_back({entityId, stat.Damage, stat.RoundDamageDict});
    return snapshot;
}

// ---- saving

void TowerStats::ResetStats() {
    towerDamageStats_.clear();
    towerStats_.clear();
    towerEntityStats_.clear();
    towerPoisonStats_.clear();
}

TowerStatsSaveData TowerStats::ExportToSaveData() {
    TowerStatsSaveData data;
    // Asks the getter and not the map itself, since the call first brings the damage up to date.
    // That write is why an export is not const.
    for (const auto& [id, stat] : GetAllTowerStat())
        data.towerStats.push_back({id, stat.Damage, stat.KillCount, RoundEntriesOf(stat)});
    // The content id travels with the entity id, so that a load can register it again. It is empty
    // when none is known.
    for (const auto& [entityId, stat] : towerEntityStats_)
        data.towerEntityStats.push_back({entityId,
                                         UnitPersistenceBinding::GetEntityContentId(entityId).value_or(""),
                                         stat.Damage, stat.KillCount, RoundEntriesOf(stat)});
    for (const auto& [id, poison] : towerPoisonStats_)
        data.towerPoisonStats.push_back({id, poison.TotalPoisonDamage, poison.PoisonTicks, poison.MaxStacks});
    for (const auto& [id, damage] : towerDamageStats_) data.towerDamageStats.push_back({id, damage});
    return data;
}

void TowerStats::LoadFromSaveData(const TowerStatsSaveData* data) {
    if (!data) return;
    // Must come first, because the Add methods add to whatever the maps hold.
    ResetStats();
    // Entries saved under two names of one source merge: T_Base with 5 and T_1000 with 7 give 12.
    // Entity entries are set outright, so a repeated entity id keeps its last one.
    for (const TowerStatEntry& entry : data->towerStats) AddTowerStat(entry.towerID, StatOf(entry));
    for (const TowerEntityStatEntry& entry : data->towerEntityStats) {
        towerEntityStats_[entry.entityID] = StatOf(entry);
        if (!entry.contentId.empty())
            UnitPersistenceBinding::RegisterEntityContentId(entry.entityID, entry.contentId);
    }
    for (const TowerPoisonStatEntry& entry : data->towerPoisonStats)
        AddPoisonStat(entry.towerID, {entry.totalPoisonDamage, entry.poisonTicks, entry.maxStacks});
    // The damage now stands in both source maps, yet is not doubled, since readers take one or
    // overwrite the other.
    for (const TowerDamageEntry& entry : data->towerDamageStats) AddDamageStat(entry.towerID, entry.damage);
    GameLog::LogFormat("[TowerStats] 已从存档恢复统计数据: Towers={0}, Entities={1}, Poison={2}, Damage={3}",
                       towerStats_.size(), towerEntityStats_.size(), towerPoisonStats_.size(),
                       towerDamageStats_.size());
}

}  // namespace game
