/*
 * Holds one shared instance of each event and passes every Trigger call on to its event. The
 * arguments go through unchanged and unchecked, so zeros, repeats and null pointers reach the
 * listeners as the caller gave them. Listeners run inside the call, and what one of them throws
 * comes out at the code that reported the fact. Nothing is remembered between calls, so a listener
 * that subscribes late learns nothing of earlier facts.
 */
#include "meta/achievement_events.h"

#include "core/logging/game_log.h"

namespace game {

// The language sets no order between the dynamic initialisation of statics in different source
// files, so a static elsewhere can't count on these while it is itself being built.
Event<GridUnit*, std::int32_t, std::int32_t> AchievementEvents::OnItemSold;
Event<> AchievementEvents::OnShopRefreshed;
Event<TowerBase*, std::int32_t, std::int32_t> AchievementEvents::OnAnyTowerArmorChanged;
Event<std::int32_t> AchievementEvents::OnWallAbsorbDamage;
Event<> AchievementEvents::OnSkillAdded;
Event<std::int32_t> AchievementEvents::OnBulletKillCount;
Event<std::int32_t> AchievementEvents::OnBulletDamageDealt;
Event<std::int32_t> AchievementEvents::OnBulletCountChanged;
Event<std::int32_t> AchievementEvents::OnSpikeDamage;
Event<std::int32_t> AchievementEvents::OnExplosionKillCount;
Event<EnemyBase*, std::int32_t> AchievementEvents::OnPoisonStackChanged;
Event<std::int32_t> AchievementEvents::OnBatchFreeze;
Event<EnemyBase*> AchievementEvents::OnBossSpawned;
Event<EnemyBase*> AchievementEvents::OnBossDead;
Event<float> AchievementEvents::OnDistanceFromBasement;
Event<std::int32_t> AchievementEvents::OnWrenchRepair;
Event<const std::string&> AchievementEvents::OnCombinationComplete;

void AchievementEvents::TriggerItemSold(GridUnit* unit, std::int32_t hp, std::int32_t maxHp) {
    OnItemSold.Raise(unit, hp, maxHp);
}

void AchievementEvents::TriggerShopRefreshed() {
    OnShopRefreshed.Raise();
}

// Both numbers have the same type, so the compiler won't notice when old and new are swapped.
void AchievementEvents::TriggerAnyTowerArmorChanged(TowerBase* tower, std::int32_t oldArmor,
                                                    std::int32_t newArmor) {
    OnAnyTowerArmorChanged.Raise(tower, oldArmor, newArmor);
}

void AchievementEvents::TriggerWallAbsorbDamage(std::int32_t damage) {
    // The text is built inside the check, so with the flag off a hit costs no string. Logging
    // before the raise keeps the line even when a listener throws.
    if (GameLog::EnableCombatHotPathLogs)
        GameLog::Log("AchievementEvents.TriggerWallAbsorbDamage: " + std::to_string(damage));
    OnWallAbsorbDamage.Raise(damage);
}

void AchievementEvents::TriggerSkillAdded() {
    OnSkillAdded.Raise();
}

void AchievementEvents::TriggerBulletKillCount(std::int32_t killCount) {
    OnBulletKillCount.Raise(killCount);
}

void AchievementEvents::TriggerBulletDamageDealt(std::int32_t damage) {
    OnBulletDamageDealt.Raise(damage);
}

void AchievementEvents::TriggerBulletCountChanged(std::int32_t count) {
    OnBulletCountChanged.Raise(count);
}

void AchievementEvents::TriggerSpikeDamage(std::int32_t damage) {
    OnSpikeDamage.Raise(damage);
}

void AchievementEvents::TriggerExplosionKillCount(std::int32_t killCount) {
    OnExplosionKillCount.Raise(killCount);
}

void AchievementEvents::TriggerPoisonStackChanged(EnemyBase* enemy, std::int32_t stacks) {
    OnPoisonStackChanged.Raise(enemy, stacks);
}

void AchievementEvents::TriggerBatchFreeze(std::int32_t count) {
    OnBatchFreeze.Raise(count);
}

void AchievementEvents::TriggerBossSpawned(EnemyBase* boss) {
    OnBossSpawned.Raise(boss);
}

// Listeners get the bare pointer and no share in its lifetime; the boss has to exist until this
// call returns.
void AchievementEvents::TriggerBossDead(EnemyBase* boss) {
    OnBossDead.Raise(boss);
}

void AchievementEvents::TriggerDistanceFromBasement(float distance) {
    OnDistanceFromBasement.Raise(distance);
}

void AchievementEvents::TriggerWrenchRepair(std::int32_t amount) {
    OnWrenchRepair.Raise(amount);
}

void AchievementEvents::TriggerCombinationComplete(const std::string& resultID) {
    OnCombinationComplete.Raise(resultID);
}

}  // namespace game
