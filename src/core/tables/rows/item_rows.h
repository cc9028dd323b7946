/*
 * Declares the rows for towers, genes and obstacles as plain data. Each names a folder and a class
 * of records, from which DataTableUtils::TryReadRows makes one row for each record of that class.
 * Only fields that carry the same name in the record and the row are copied, apart from AssetPath,
 * which can come from the record's own path.
 */
#pragma once

#include "core/tables/table_data.h"
#include "core/vocabulary/audio_key.h"
#include "core/vocabulary/damage_type.h"
#include "core/vocabulary/grid_cells_shape.h"
#include "core/vocabulary/item_kinds.h"
#include "core/vocabulary/item_tag.h"
#include "core/vocabulary/mechanism_explanation_type.h"

#include <string_view>
#include <vector>

namespace game {

// Rows of what stands on the grid. Their tables aren't files: they are made from the records under "SO/", so
// that each number stands in one place.

struct TowerData : TableDataBase {
    // The second part is compared with the record's own class name, so a record of another class
    // in the folder, even a derived one, gives no row.
    static constexpr RecordSource kRecords{"SO/Towers", "TowerDataSO"};

    std::string Name, Description;
    std::vector<MechanismExplanationType> MechanismExplanationTypes;
    std::string MechParams, TagParams, MechDescription, MechDescription2;
    std::vector<EItemTag> Tags;
    std::string AssetPath;
    std::vector<std::string> CombFormula;
    std::int32_t AttackTraitsID = 0;
    std::string AttackPattern;
    // Where a record holds a whole number as a float, RowOf converts it for Int32 fields like this
    // one; float fields take the value as it is.
    std::int32_t Atk = 0;
    float AttackRange = 0, AttackInterval = 0, AttackSpeed = 0;
    std::int32_t ClipCapacity = 0;
    float LoadDuration = 0;
    std::int32_t BulletNum = 0;
    float BulletSpeed = 0, BulletSplitAngle = 0, RandomBulletSplitAngle = 0;
    std::int32_t TargetNumToAttack = 0;
    float BulletImpulseStrenth = 0;
    std::int32_t BulletPenetrationNum = 0;
    // The braces start the value at zero, so it is never left unset, whether or not zero is a
    // named member.
    DamageType BulletDamageType{};
    float CriHitRate = 0, CriHitDamage = 0, Defend = 0;
    std::int32_t Hp = 0;
    GridCellsShape Shape{};
    bool CanSell = false;
    std::int32_t BuyCost = 0, SellCost = 0;
    EItemRarity RankLevel{};
    // The type is written with its namespace, as the member has the same name.
    Audio::AudioKey AudioKey{};
    std::int32_t IsWall = 0, LinkEffectTargetMask = 0;
};

struct GeneData : TableDataBase {
    static constexpr RecordSource kRecords{"SO/Genes", "GeneDataSO"};

    std::string Name, Description, AssetPath, MechParams;
    std::vector<MechanismExplanationType> MechanismExplanationTypes;
    std::vector<EItemTag> Tags;
    std::vector<std::string> CombFormula;
    std::int32_t Hp = 0;
    GridCellsShape Shape{};
    bool CanSell = false;
    std::int32_t BuyCost = 0, SellCost = 0;
    EItemRarity RankLevel{};
    std::int32_t UnlockCost = 0, LinkEffectTargetMask = 0;
};

struct ObstacleData : TableDataBase {
    static constexpr RecordSource kRecords{"SO/Obstacles", "ObstacleDataSO"};

    std::string Name, Description, AssetPath, MechParams;
    std::vector<MechanismExplanationType> MechanismExplanationTypes;
    std::int32_t Hp = 0;
    float SpawnWeight = 0;
    std::int32_t ObstacleType = 0;
    GridCellsShape Shape{};
    // Ids are kept as text; the row itself doesn't check that they lead anywhere.
    std::string EffectOnDestroyID, SoundOnDestroyID;
};

}  // namespace game
