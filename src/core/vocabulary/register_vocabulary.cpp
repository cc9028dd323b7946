#include "core/prelude.h"
#include "core/vocabulary/audio_key.h"
#include "core/vocabulary/damage_type.h"
#include "core/vocabulary/enemy_kinds.h"
#include "core/vocabulary/game_mode.h"
#include "core/vocabulary/grid_cells_shape.h"
#include "core/vocabulary/item_kinds.h"
#include "core/vocabulary/item_tag.h"
#include "core/vocabulary/level_state.h"
#include "core/vocabulary/link_effect_target_mask.h"
#include "core/vocabulary/mechanism_explanation_type.h"
#include "core/vocabulary/skill_attributes.h"
#include "core/vocabulary/spawn_distribution.h"
#include "core/vocabulary/unit_property.h"
#include "core/vocabulary/unit_stand_point.h"
#include "engine/registry/register.h"

namespace game {

REGISTER_ENUM(EItemTag)
    .Value("None", EItemTag::None)
    .Value("Normal", EItemTag::Normal)
    .Value("Bullet", EItemTag::Bullet)
    .Value("Poison", EItemTag::Poison)
    .Value("Freeze", EItemTag::Freeze)
    .Value("Explosive", EItemTag::Explosive)
    .Value("Defend", EItemTag::Defend)
    .Value("Connect", EItemTag::Connect)
    .Value("Coating", EItemTag::Coating)
    .Value("Blood", EItemTag::Blood)
    .Value("Wealth", EItemTag::Wealth)
    .Value("AllPowerful", EItemTag::AllPowerful)
    .Value("Nature", EItemTag::Nature)
    .Value("Heavy", EItemTag::Heavy)
    .Value("Mana", EItemTag::Mana)
    .Value("Energy", EItemTag::Energy)
    .Value("Laser", EItemTag::Laser)
    .Value("Guard", EItemTag::Guard);

REGISTER_ENUM(EItemRarity).All();
REGISTER_ENUM(EItemType).All();
REGISTER_ENUM(ESkillNeed).All();
REGISTER_ENUM(MechanismExplanationType).All();
REGISTER_ENUM(GridCellsShape).All();
REGISTER_ENUM(UnitStandPoint).All();
REGISTER_ENUM(DamageType).All();
REGISTER_ENUM(EUnitProperty).All();
REGISTER_ENUM(EPropertyBonusType).All();
REGISTER_ENUM(EGameMode).All();
REGISTER_ENUM(EnemyAttackType).All();
REGISTER_ENUM(EnemyMovementType).All();
REGISTER_ENUM(EnemyAuraEffectType).All();
REGISTER_ENUM(ESkillType).All();
REGISTER_ENUM(ESkillCastLimit).All();
REGISTER_ENUM(ESkillAttributeCalcFunc).All();
REGISTER_ENUM(EWeaponSkillAttributeCalcFunc).All();
REGISTER_ENUM(ESkillBondPowerRating).All();
REGISTER_ENUM(ESkillTriggerType).All();
REGISTER_ENUM(Audio::AudioKey).All();
REGISTER_ENUM(LevelState).All();

REGISTER_ENUM(LinkEffectTargetMask)
    .Flags()
    .Value("None", LinkEffectTargetMask::None)
    .Value("WeaponTower", LinkEffectTargetMask::WeaponTower)
    .Value("NonConnectorGene", LinkEffectTargetMask::NonConnectorGene)
    .Value("WallTower", LinkEffectTargetMask::WallTower)
    .Value("ConnectorGene", LinkEffectTargetMask::ConnectorGene)
    .Value("ShootingTower", LinkEffectTargetMask::ShootingTower)
    .Value("RangedTower", LinkEffectTargetMask::RangedTower)
    .Value("GuardTower", LinkEffectTargetMask::GuardTower)
    .Value("RareItem", LinkEffectTargetMask::RareItem)
    .Value("Safe", LinkEffectTargetMask::Safe)
    .Value("BulletTower", LinkEffectTargetMask::BulletTower)
    .Value("FreeBulletTower", LinkEffectTargetMask::FreeBulletTower);

REGISTER_TYPE(DistributionData)
    .Field("UseRandomPosition", &DistributionData::UseRandomPosition)
    .Field("Position", &DistributionData::Position)
    .Field("MinRandomPosition", &DistributionData::MinRandomPosition)
    .Field("MaxRandomPosition", &DistributionData::MaxRandomPosition)
    .Field("Scatter", &DistributionData::Scatter)
    .Field("Probability", &DistributionData::Probability);

REGISTER_TYPE(ItemRarityToWeight)
    .Field("rarity", &ItemRarityToWeight::rarity)
    .Field("weight", &ItemRarityToWeight::weight);

REGISTER_TYPE(ESkillAttributeConfig)
    .Field("BaseValue", &ESkillAttributeConfig::BaseValue)
    .Field("BonusValue", &ESkillAttributeConfig::BonusValue)
    .Field("CalcFunc", &ESkillAttributeConfig::CalcFunc);

REGISTER_TYPE(WeaponSkillAttributeConfig)
    .Field("BaseValue", &WeaponSkillAttributeConfig::BaseValue)
    .Field("BonusValue", &WeaponSkillAttributeConfig::BonusValue)
    .Field("CalcFunc", &WeaponSkillAttributeConfig::CalcFunc);

}  // namespace game
