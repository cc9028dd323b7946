/*
 * Declares rows about enemies and effects as plain data that DataTableUtils fills and hands out by
 * ID. EnemyData names content records as its source, while the other rows come from a JSON file
 * named after their class. Columns are matched by field name, so a name here has to agree with its
 * source.
 */
#pragma once

#include "core/tables/table_data.h"
#include "core/vocabulary/enemy_kinds.h"
#include "core/vocabulary/item_tag.h"
#include "core/vocabulary/unit_property.h"

#include <string_view>
#include <vector>

namespace game {

// Rows about enemies, their traits, and effects on units.

struct EnemyData : TableDataBase {
    // DataTableUtils looks for a member of exactly this name. Under another name the code would
    // still compile, but the table would be sought as a file.
    static constexpr RecordSource kRecords{"SO/Enemys", "EnemyDataSO"};

    std::string Name, DisplayName, Description;
    // A record may keep this as a float: RowOf writes 3.0 as 3 because the field here is an Int32.
    std::int32_t Rank = 0;
    bool IsBoss = false;
    // Filled with the path of the record itself when the record has no field of this name.
    std::string AssetPath;
    float Hp = 0, MoveSpeed = 0;
    EnemyMovementType MovementType{};
    bool UseFlyMoveVisual = false;
    float RbMaxSpeed = 0, RbDeceleration = 0, RbAcceleration = 0, RbMass = 0;
    std::vector<EnemyAttackType> AttackType;
    float MeleeDamage = 0, MeleeAttackSpeed = 0, MeleeAttackRange = 0, RangedDamage = 0,
          RangedAttackSpeed = 0, RangedAttackRange = 0, RangedAttackRangeVariance = 0, RangedBulletSpeed = 0;
    std::int32_t RangedProjectileCount = 0;
    float RangedSpreadAngle = 0, DisableProjectileDamage = 0, DisableProjectileAttackSpeed = 0,
          DisableProjectileAttackRange = 0, DisableProjectileAttackRangeVariance = 0,
          DisableProjectileBulletSpeed = 0, DisableProjectileInterval = 0, DisableProjectileDuration = 0,
          SummonInterval = 0;
    std::int32_t SummonCountPerWave = 0;
    float BuildDuration = 0, ChargeWindupDuration = 0, ChargeBackDistance = 0, SuicideDamage = 0,
          SuicideAttackSpeed = 0, SuicideAttackRange = 0, SuicideTriggerRange = 0, SuicideExplodeDelay = 0;
    EnemyAuraEffectType AuraEffectType{};
    EPropertyBonusType AuraBonusType{};
    float AuraRange = 0, AuraDuration = 0, AuraAmount = 0;
};

// The parameter texts are kept as written; nothing in the row splits them.
struct EnemyTag : TableDataBase {
    std::string Params, BuffParams, LocalizationParams;
    std::vector<EItemTag> RequiredTokenTags;
};

struct BossImmuneGE : TableDataBase {
    std::string GEID;
};

struct BuffEffect : TableDataBase {
    std::string Name;
    EUnitProperty buffPropertyType{};
    EPropertyBonusType buffBonusType{};
    float value = 0, duration = 0;
};

}  // namespace game
