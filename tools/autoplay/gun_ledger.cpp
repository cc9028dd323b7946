/*
 * Measures a gun's part of the damage in a fight against its part of the worth on the board. When
 * the player pauses at "bought", OpenFight notes the worth of the living towers and the damage so
 * far. CloseFight, called from outside, books the difference by content id, and ToJson gives the
 * sums over all booked fights.
 */
#include "gun_ledger.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/tower_data.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stats.h"
#include "run/waves/spawn_manager.h"

namespace game::autoplay {

GunLedger::GunLedger(GameDriver& game, MachinePlayer& player) : game_(game) {
    pausing_ = player.pausing.Subscribe([this](std::string_view moment) {
        if (moment == "bought") OpenFight();
    });
}

void GunLedger::OpenFight() {
    damageBefore_ = DamageSoFar();
    for (const Ref<TowerBase>& tower : SpawnManager::Instance()->TowerList()) {
        if (!tower || tower->IsDead()) continue;
        const Ref<TowerDataSO> record = GameBlackBoard::Instance()->GetTowerData(tower->ContentId());
        if (const float worth = record ? BoardPlanner::WorthOfGun(*record).value_or(0) : 0; worth > 0)
            worth_[tower->ContentId()] += worth;
    }
}

void GunLedger::CloseFight() {
    // The worths are emptied as they are taken, so a second CloseFight in a row books nothing.
    const Amounts guns = std::exchange(worth_, {});
    Amounts damage = DamageSoFar();
    double allWorth = 0, allDamage = 0;
    for (const auto& [id, worth] : guns) {
        allWorth += worth;
        // Turns the running total into this fight's damage, then adds that: 500 now and 300 before
        // leave 200.
        allDamage += damage[id] -= damageBefore_[id];
    }
    if (allDamage <= 0) return;
    for (const auto& [id, worth] : guns) {
        Entry& entry = entries_[id];
        ++entry.fights;
        entry.share += damage[id] / allDamage;
        entry.due += worth / allWorth;
    }
}

GunLedger::Amounts GunLedger::DamageSoFar() const {
    Amounts damage;
    for (const TowerSourceDamageSnapshot& source : game_.Find<TowerStats>().CaptureDamageStatistics().Sources)
        damage[source.SourceId] = static_cast<double>(source.Damage);
    return damage;
}

JsonValue GunLedger::ToJson() const {
    JsonValue guns = JsonValue::NewObject();
    for (const auto& [id, entry] : entries_)
        guns.Set(id, JsonValue::Object{{"fights", entry.fights}, {"share", entry.share}, {"due", entry.due}});
    return guns;
}

}  // namespace game::autoplay
