#pragma once

#include <cstdint>

namespace game {

enum class ESkillType : std::int32_t { Active, Passive };

// What keeps a skill from being cast again at once.
enum class ESkillCastLimit : std::int32_t { Cooldown, UseTimes };

// How a value grows with the level: by a sum, or by a share of the base.
enum class ESkillAttributeCalcFunc : std::int32_t { Add, Multiply };

enum class EWeaponSkillAttributeCalcFunc : std::int32_t { Add, Multiply };

// How strong a bond is meant to be, for those who balance them.
enum class ESkillBondPowerRating : std::int32_t { Normal, Strong, Extreme };

// What happens in play that skills may answer.
enum class ESkillTriggerType : std::int32_t {
    OnManual,
    OnItemTouched,
    OnEnemyTouched,
    OnWaveEnd,
    OnWaveEndInNight,
    OnShopRefreshed,
    OnLootChestSpawned,
    OnUnitDestroyed,
    OnPlayerMoved,
    OnPlayerAttacked,
    OnFixedUpdate,
    OnLootGot,
    OnTowerSpawned,
    OnCoinChanged,
    OnActiveSkillCooldownConsumed,
    OnWaveStartInNight,
    OnCombatStart,
    OnPropSpawned,
    OnLinkChanged,
    OnCurrencyChanged
};

}  // namespace game
