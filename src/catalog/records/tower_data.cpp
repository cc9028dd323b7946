/*
 * Registers the tower record and its fields by name, on top of those of EntityDataSO, and
 * completes an enabled record that has no picture. The combat numbers are only declared here; no
 * range is checked and no default is set, as the defaults stand with the members in the class.
 */
#include "catalog/records/tower_data.h"

#include "core/content/pictures.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"

namespace game {

// A name in quotes is separate from the member beside it, so renaming a member in C++ leaves the
// registered name as it was. A new member is unknown to the registry until it gets a line here.
// IsGun has none because it is worked out from IsWall, AttackRange and BulletNum.
REGISTER_TYPE(TowerDataSO)
    .Base<EntityDataSO>()
    .Field("MechanismExplanationTypes", &TowerDataSO::MechanismExplanationTypes)
    .Field("OnlyUses", &TowerDataSO::OnlyUses)
    .Field("Sprite", &TowerDataSO::Sprite)
    .Field("TowerTemplate", &TowerDataSO::TowerTemplate)
    .Field("Tags", &TowerDataSO::Tags)
    .Field("RankLevel", &TowerDataSO::RankLevel)
    .Field("BulletDamageType", &TowerDataSO::BulletDamageType)
    .Field("MechParams", &TowerDataSO::MechParams)
    .Field("TagParams", &TowerDataSO::TagParams)
    .Field("CombFormula", &TowerDataSO::CombFormula)
    .Field("MechDescription", &TowerDataSO::MechDescription)
    .Field("MechDescription2", &TowerDataSO::MechDescription2)
    .Field("IsWall", &TowerDataSO::IsWall)
    .Field("Hp", &TowerDataSO::Hp)
    .Field("Atk", &TowerDataSO::Atk)
    .Field("AttackRange", &TowerDataSO::AttackRange)
    .Field("AttackSpeed", &TowerDataSO::AttackSpeed)
    .Field("BulletNum", &TowerDataSO::BulletNum)
    .Field("BulletSpeed", &TowerDataSO::BulletSpeed)
    .Field("BulletSplitAngle", &TowerDataSO::BulletSplitAngle)
    .Field("TargetNumToAttack", &TowerDataSO::TargetNumToAttack)
    .Field("BulletImpulseStrenth", &TowerDataSO::BulletImpulseStrenth)
    .Field("BulletPenetrationNum", &TowerDataSO::BulletPenetrationNum)
    .Field("ClipCapacity", &TowerDataSO::ClipCapacity)
    .Field("LoadDuration", &TowerDataSO::LoadDuration)
    .Field("RandomBulletSplitAngle", &TowerDataSO::RandomBulletSplitAngle)
    .Field("CriHitRate", &TowerDataSO::CriHitRate)
    .Field("CriHitDamage", &TowerDataSO::CriHitDamage)
    .Field("BuyCost", &TowerDataSO::BuyCost)
    .Field("SellCost", &TowerDataSO::SellCost)
    .Field("UnlockCost", &TowerDataSO::UnlockCost)
    .Field("Shape", &TowerDataSO::Shape)
    .Field("CanSell", &TowerDataSO::CanSell)
    .Field("ItemType", &TowerDataSO::ItemType)
    .Field("AudioKey", &TowerDataSO::AudioKey)
    .Field("LinkEffectTargetMask", &TowerDataSO::LinkEffectTargetMask);

void TowerDataSO::OnAssetEnabled() {
    // Needs ID to be set already, since the path of the picture ends in it.
    FillPicture(Sprite, "Sprites/Towers/" + ID);
}

}  // namespace game
