#pragma once

#include "core/content/entity_data.h"
#include "core/vocabulary/enemy_kinds.h"
#include "core/vocabulary/unit_property.h"

namespace game {

// One kind of enemy, in "SO/Enemys". Times are in seconds, lengths in tiles, attack speeds in attacks a
// second.
class EnemyDataSO : public EntityDataSO {
public:
    std::string DisplayName;  // Shown when there is no text for the id.
    std::int32_t Rank = 1;
    Ref<engine::Sprite> HandbookSprite;  // Left open it is "Sprites/Enemies/ID".
    float Hp = 0;
    bool IsBoss = false;
    std::vector<EnemyAttackType> AttackType{EnemyAttackType::Melee};  // Each has its own values below.
    float MeleeDamage = 0;
    float MeleeAttackSpeed = 1;
    float MeleeAttackRange = 0;
    float RangedDamage = 0;
    float RangedAttackSpeed = 1;
    float RangedAttackRange = 0;
    float RangedAttackRangeVariance = 0;
    Ref<SceneObject> RangedBulletPrefab;
    float RangedBulletSpeed = 0;
    std::int32_t RangedProjectileCount = 1;
    float RangedSpreadAngle = 0;
    float DisableProjectileDamage = 0;
    float DisableProjectileAttackSpeed = 1;
    float DisableProjectileAttackRange = 0;
    float DisableProjectileAttackRangeVariance = 0;
    float DisableProjectileBulletSpeed = 0;
    float DisableProjectileInterval = 5;
    float DisableProjectileDuration = 3;
    Ref<engine::Sprite> DisableProjectileBulletSprite;
    Ref<engine::Sprite> DisableProjectileEmpoweredBulletSprite;
    float SummonInterval = 1;
    std::int32_t SummonCountPerWave = 3;
    float BuildDuration = 1;
    float ChargeWindupDuration = 1.25f;
    float ChargeBackDistance = 0.65f;
    float SuicideDamage = 0;
    float SuicideAttackSpeed = 1;
    float SuicideAttackRange = 0;
    float SuicideTriggerRange = 0;
    float SuicideExplodeDelay = 0;
    EnemyAuraEffectType AuraEffectType = EnemyAuraEffectType::None;
    EPropertyBonusType AuraBonusType = EPropertyBonusType::None;
    float AuraRange = 0;
    float AuraDuration = 0;  // Pulse and length of the effect; 0 is off.
    float AuraAmount = 0;
    EnemyMovementType MovementType = EnemyMovementType::FlowField;
    bool UseFlyMoveVisual = false;
    float MoveSpeed = 0;
    float RbMass = 0;
    float RbMaxSpeed = 0;
    float RbAcceleration = 0;
    float RbDeceleration = 0;
    Ref<SceneObject> EnemyPrefab;  // Left open it is "Prefabs/Enemys/E_NAME".

    float GetAttackDamage(EnemyAttackType type) const;
    float GetAttackSpeed(EnemyAttackType type) const;
    float GetAttackRange(EnemyAttackType type) const;
    // Reaches of shots vary from enemy to enemy; the others are as GetAttackRange says.
    float GetRandomizedAttackRange(EnemyAttackType type) const;
    Ref<SceneObject> GetProjectilePrefab(EnemyAttackType type) const;
    float GetProjectileSpeed(EnemyAttackType type) const;
    std::int32_t GetProjectileCount(EnemyAttackType type) const;
    float GetProjectileSpreadAngle(EnemyAttackType type) const;
    // Whether the attack needs a collider that finds targets.
    static bool RequiresDetector(EnemyAttackType type);

    void OnAssetEnabled() override;
};

}  // namespace game
