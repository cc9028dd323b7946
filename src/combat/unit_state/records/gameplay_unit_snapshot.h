/*
 * Holds plain copies of unit, effect and hit data for readers outside the ability system.
 * CombatAttributeSchema::Snapshot fills a GameplayUnitSnapshot from a live component; the copy
 * does not follow later changes, so a reader who needs fresh values must take another.
 * GameplayUnitDetails wraps such a snapshot and adds ids and base values.
 */
#pragma once

#include "combat/ability_system/damage/damage_records.h"
#include "combat/ability_system/values/handles.h"

#include <cstdint>
#include <string>

namespace game {

// One unit's combat values at one moment.
struct GameplayUnitSnapshot {
    EntityHandle entity;
    std::int64_t health = 0;
    std::int64_t maximumHealth = 0;
    std::int64_t armor = 0;
    std::int64_t mana = 0;
    float attack = 0;
    float attackSpeed = 0;
    float criticalChance = 0;
    float criticalMultiplier = 0;
    float moveSpeed = 0;
    float mass = 0;
    bool isFrozen = false;
};

struct GameplayUnitDetails {
    std::string persistentId;
    std::string contentId;
    GameplayUnitSnapshot current;
    // The base value, whereas current.attack is read with bonuses counted in; the two differ while
    // a bonus is active.
    float baseAttack = 0;
    float baseAttackSpeed = 0;
    std::int64_t mana = 0;
};

struct GameplayEffectDetails {
    std::string contentId;
    EntityHandle source;
    std::string sourcePersistentId;
    std::int32_t stacks = 0;
    bool isInhibited = false;
    double remainingDuration = 0;
    double remainingPeriod = 0;
};

// One hit that did something, and who was part of it.
struct GameplayCombatRecord {
    GameplayDamageRequest request;
    GameplayDamageResult result;
    std::string sourcePersistentId;
    std::string sourceContentId;
    std::string targetPersistentId;
    std::string targetContentId;
};

}  // namespace game
