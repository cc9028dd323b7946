/*
 * Pairs each public event with a static function that raises it with the same arguments. Listeners
 * subscribe to the event, while the code that sees a fact calls the function and needs to know
 * none of them. All of it is static, so there is no object to create or pass around, and a
 * subscription hears reports from the whole program.
 */
#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"

#include <cstdint>
#include <string>

namespace game {

// Declarations are enough here, as only pointers are passed; a listener that looks into the object
// needs the full header.
class EnemyBase;
class GridUnit;
class TowerBase;

// Where the game reports facts that achievements count and no other event carries. It decides nothing: when
// an event is raised is its raiser's business. A listener that throws ends the raise.
class AchievementEvents {
public:
    // The unit, then its hp and its maxHp.
    static Event<GridUnit*, std::int32_t, std::int32_t> OnItemSold;
    static Event<> OnShopRefreshed;
    // The tower, its old armor and its new one.
    static Event<TowerBase*, std::int32_t, std::int32_t> OnAnyTowerArmorChanged;
    static Event<std::int32_t> OnWallAbsorbDamage;
    static Event<> OnSkillAdded;
    static Event<std::int32_t> OnBulletKillCount;
    static Event<std::int32_t> OnBulletDamageDealt;
    static Event<std::int32_t> OnBulletCountChanged;
    static Event<std::int32_t> OnSpikeDamage;
    static Event<std::int32_t> OnExplosionKillCount;
    static Event<EnemyBase*, std::int32_t> OnPoisonStackChanged;
    static Event<std::int32_t> OnBatchFreeze;
    static Event<EnemyBase*> OnBossSpawned;
    static Event<EnemyBase*> OnBossDead;
    static Event<float> OnDistanceFromBasement;
    static Event<std::int32_t> OnWrenchRepair;
    // The string is the raiser's own, passed by reference, so a listener that keeps the id has to
    // copy it.
    static Event<const std::string&> OnCombinationComplete;

    static void TriggerItemSold(GridUnit* unit, std::int32_t hp, std::int32_t maxHp);
    static void TriggerShopRefreshed();
    static void TriggerAnyTowerArmorChanged(TowerBase* tower, std::int32_t oldArmor, std::int32_t newArmor);
    static void TriggerWallAbsorbDamage(std::int32_t damage);
    static void TriggerSkillAdded();
    static void TriggerBulletKillCount(std::int32_t killCount);
    static void TriggerBulletDamageDealt(std::int32_t damage);
    static void TriggerBulletCountChanged(std::int32_t count);
    static void TriggerSpikeDamage(std::int32_t damage);
    static void TriggerExplosionKillCount(std::int32_t killCount);
    static void TriggerPoisonStackChanged(EnemyBase* enemy, std::int32_t stacks);
    static void TriggerBatchFreeze(std::int32_t count);
    static void TriggerBossSpawned(EnemyBase* boss);
    static void TriggerBossDead(EnemyBase* boss);
    static void TriggerDistanceFromBasement(float distance);
    static void TriggerWrenchRepair(std::int32_t amount);
    static void TriggerCombinationComplete(const std::string& resultID);
};

}  // namespace game
