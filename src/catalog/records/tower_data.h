#pragma once

#include "core/content/entity_data.h"
#include "core/vocabulary/audio_key.h"
#include "core/vocabulary/damage_type.h"
#include "core/vocabulary/grid_cells_shape.h"
#include "core/vocabulary/item_kinds.h"
#include "core/vocabulary/item_tag.h"
#include "core/vocabulary/mechanism_explanation_type.h"

namespace game {

// One kind of tower, wall, trap or dragon base, in "SO/Towers".
class TowerDataSO : public EntityDataSO {
public:
    std::vector<MechanismExplanationType> MechanismExplanationTypes;  // Charging marks a charging tower.
    std::vector<MechanismExplanationType> OnlyUses;                   // Of these, what others must bring.
    Ref<engine::Sprite> Sprite;                                       // Left open it is "Sprites/Towers/ID".
    Ref<SceneObject> TowerTemplate;
    std::vector<EItemTag> Tags;
    EItemRarity RankLevel = EItemRarity::Rank1;
    DamageType BulletDamageType = DamageType::Normal;
    std::string MechParams;  // Mechanism texts: values by position.
    std::string TagParams;
    std::vector<std::string> CombFormula;  // Ids in pairs: each pair makes this tower.
    std::string MechDescription;
    std::string MechDescription2;
    std::int32_t IsWall = 0;  // A wall when above 0.
    std::int32_t Hp = 10;
    std::int32_t Atk = 1;
    float AttackRange = 1;
    float AttackSpeed = 1;  // Shots a second.
    std::int32_t BulletNum = 1;
    float BulletSpeed = 5;
    float BulletSplitAngle = 30;
    std::int32_t TargetNumToAttack = 1;
    float BulletImpulseStrenth = 0;
    std::int32_t BulletPenetrationNum = 0;
    std::int32_t ClipCapacity = 1;
    float LoadDuration = 0;
    float RandomBulletSplitAngle = 5;
    float CriHitRate = 0;  // In percent.
    float CriHitDamage = 2;
    std::int32_t BuyCost = 0;
    std::int32_t SellCost = 0;
    std::int32_t UnlockCost = 0;  // Crystals; 0 is free from the start.
    GridCellsShape Shape = GridCellsShape::s1x1;
    bool CanSell = false;
    std::int32_t ItemType = 0;                         // An EItemType.
    Audio::AudioKey AudioKey = Audio::AudioKey::None;  // Of each attack.
    std::int32_t LinkEffectTargetMask = 5;             // Whom its link effects reach.

    // A trap may have a range, for its blast, but no bullets.
    bool IsGun() const { return IsWall <= 0 && AttackRange > 0 && BulletNum > 0; }

    void OnAssetEnabled() override;
};

}  // namespace game
