#pragma once

#include "core/content/entity_data.h"
#include "core/vocabulary/item_kinds.h"

namespace game {

// One of the princess's weapons, in "SO/Weapons".
class WeaponDataSO : public EntityDataSO {
public:
    Ref<engine::Sprite> Sprite;    // Left open it is "Sprites/Weapons/ID".
    Ref<engine::Sprite> UISprite;  // Left open it is the same picture.
    Ref<SceneObject> WeaponPrefab;
    float AttackSpeed = 0;  // Seconds between two attacks, not a rate.
    float Range = 0;
    float Damage = 0;
    float CritRate = 0;
    float CritDamageMultiplier = 0;
    // What it does for the needs of skills.
    std::vector<ESkillNeed> Brings;

    void OnAssetEnabled() override;
};

}  // namespace game
