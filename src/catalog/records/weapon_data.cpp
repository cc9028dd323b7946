/*
 * Registers the weapon record and its fields by name, and fills in the two pictures of an enabled
 * record where they were left open.
 */
#include "catalog/records/weapon_data.h"

#include "core/content/pictures.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"

namespace game {

REGISTER_TYPE(WeaponDataSO)
    .Base<EntityDataSO>()
    .Field("Sprite", &WeaponDataSO::Sprite)
    .Field("UISprite", &WeaponDataSO::UISprite)
    .Field("WeaponPrefab", &WeaponDataSO::WeaponPrefab)
    .Field("AttackSpeed", &WeaponDataSO::AttackSpeed)
    .Field("Range", &WeaponDataSO::Range)
    .Field("Damage", &WeaponDataSO::Damage)
    .Field("CritRate", &WeaponDataSO::CritRate)
    .Field("CritDamageMultiplier", &WeaponDataSO::CritDamageMultiplier)
    .Field("Brings", &WeaponDataSO::Brings);

void WeaponDataSO::OnAssetEnabled() {
    FillPicture(Sprite, "Sprites/Weapons/" + ID);
    // Has to follow the line above, so that a weapon with neither picture shows the one found by
    // its ID in both places.
    if (!UISprite) UISprite = Sprite;
}

}  // namespace game
