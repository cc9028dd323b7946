#include "catalog/records/enemy_data.h"

#include "core/content/pictures.h"
#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(EnemyDataSO)
    .Base<EntityDataSO>()
    .Field("DisplayName", &EnemyDataSO::DisplayName)
    .Field("Rank", &EnemyDataSO::Rank)
    .Field("HandbookSprite", &EnemyDataSO::HandbookSprite)
    .Field("Hp", &EnemyDataSO::Hp)
    .Field("IsBoss", &EnemyDataSO::IsBoss)
    .Field("AttackType", &EnemyDataSO::AttackType)
    .Field("MeleeDamage", &EnemyDataSO::MeleeDamage)
    .Field("MeleeAttackSpeed", &EnemyDataSO::MeleeAttackSpeed)
    .Field("MeleeAttackRange", &EnemyDataSO::MeleeAttackRange)
    .Field("RangedDamage", &EnemyDataSO::RangedDamage)
    .Field("RangedAttackSpeed", &EnemyDataSO::RangedAttackSpeed)
    .Field("RangedAttackRange", &EnemyDataSO::RangedAttackRange)
    .Field("RangedAttackRangeVariance", &EnemyDataSO::RangedAttackRangeVariance)
    .Field("RangedBulletPrefab", &EnemyDataSO::RangedBulletPrefab)
    .Field("RangedBulletSpeed", &EnemyDataSO::RangedBulletSpeed)
    .Field("RangedProjectileCount", &EnemyDataSO::RangedProjectileCount)
    .Field("RangedSpreadAngle", &EnemyDataSO::RangedSpreadAngle)
    .Field("DisableProjectileDamage", &EnemyDataSO::DisableProjectileDamage)
    .Field("DisableProjectileAttackSpeed", &EnemyDataSO::DisableProjectileAttackSpeed)
    .Field("DisableProjectileAttackRange", &EnemyDataSO::DisableProjectileAttackRange)
    .Field("DisableProjectileAttackRangeVariance", &EnemyDataSO::DisableProjectileAttackRangeVariance)
    .Field("DisableProjectileBulletSpeed", &EnemyDataSO::DisableProjectileBulletSpeed)
    .Field("DisableProjectileInterval", &EnemyDataSO::DisableProjectileInterval)
    .Field("DisableProjectileDuration", &EnemyDataSO::DisableProjectileDuration)
    .Field("DisableProjectileBulletSprite", &EnemyDataSO::DisableProjectileBulletSprite)
    .Field("DisableProjectileEmpoweredBulletSprite", &EnemyDataSO::DisableProjectileEmpoweredBulletSprite)
    .Field("SummonInterval", &EnemyDataSO::SummonInterval)
    .Field("SummonCountPerWave", &EnemyDataSO::SummonCountPerWave)
    .Field("BuildDuration", &EnemyDataSO::BuildDuration)
    .Field("ChargeWindupDuration", &EnemyDataSO::ChargeWindupDuration)
    .Field("ChargeBackDistance", &EnemyDataSO::ChargeBackDistance)
    .Field("SuicideDamage", &EnemyDataSO::SuicideDamage)
    .Field("SuicideAttackSpeed", &EnemyDataSO::SuicideAttackSpeed)
    .Field("SuicideAttackRange", &EnemyDataSO::SuicideAttackRange)
    .Field("SuicideTriggerRange", &EnemyDataSO::SuicideTriggerRange)
    .Field("SuicideExplodeDelay", &EnemyDataSO::SuicideExplodeDelay)
    .Field("AuraEffectType", &EnemyDataSO::AuraEffectType)
    .Field("AuraBonusType", &EnemyDataSO::AuraBonusType)
    .Field("AuraRange", &EnemyDataSO::AuraRange)
    .Field("AuraDuration", &EnemyDataSO::AuraDuration)
    .Field("AuraAmount", &EnemyDataSO::AuraAmount)
    .Field("MovementType", &EnemyDataSO::MovementType)
    .Field("UseFlyMoveVisual", &EnemyDataSO::UseFlyMoveVisual)
    .Field("MoveSpeed", &EnemyDataSO::MoveSpeed)
    .Field("RbMass", &EnemyDataSO::RbMass)
    .Field("RbMaxSpeed", &EnemyDataSO::RbMaxSpeed)
    .Field("RbAcceleration", &EnemyDataSO::RbAcceleration)
    .Field("RbDeceleration", &EnemyDataSO::RbDeceleration)
    .Field("EnemyPrefab", &EnemyDataSO::EnemyPrefab);

void EnemyDataSO::OnAssetEnabled() {
    FillPicture(HandbookSprite, "Sprites/Enemies/" + ID);
}

namespace {

// The fields that hold one kind of attack's values; null where it has none.
struct AttackFields {
    EnemyAttackType type;
    float EnemyDataSO::*damage = nullptr;
    float EnemyDataSO::*speed = nullptr;
    float EnemyDataSO::*range = nullptr;
    float EnemyDataSO::*variance = nullptr;
    float EnemyDataSO::*projectileSpeed = nullptr;
    bool needsDetector = true;
};
constexpr AttackFields kAttacks[] = {
    {.type = EnemyAttackType::Melee,
     .damage = &EnemyDataSO::MeleeDamage,
     .speed = &EnemyDataSO::MeleeAttackSpeed,
     .range = &EnemyDataSO::MeleeAttackRange},
    {.type = EnemyAttackType::Ranged,
     .damage = &EnemyDataSO::RangedDamage,
     .speed = &EnemyDataSO::RangedAttackSpeed,
     .range = &EnemyDataSO::RangedAttackRange,
     .variance = &EnemyDataSO::RangedAttackRangeVariance,
     .projectileSpeed = &EnemyDataSO::RangedBulletSpeed},
    {.type = EnemyAttackType::Suicide,
     .damage = &EnemyDataSO::SuicideDamage,
     .speed = &EnemyDataSO::SuicideAttackSpeed,
     .range = &EnemyDataSO::SuicideAttackRange},
    {.type = EnemyAttackType::Aura, .range = &EnemyDataSO::AuraRange, .needsDetector = false},
    {.type = EnemyAttackType::DisableProjectile,
     .damage = &EnemyDataSO::DisableProjectileDamage,
     .speed = &EnemyDataSO::DisableProjectileAttackSpeed,
     .range = &EnemyDataSO::DisableProjectileAttackRange,
     .variance = &EnemyDataSO::DisableProjectileAttackRangeVariance,
     .projectileSpeed = &EnemyDataSO::DisableProjectileBulletSpeed},
    {.type = EnemyAttackType::Summon, .needsDetector = false},
    {.type = EnemyAttackType::Build, .needsDetector = false},
    {.type = EnemyAttackType::Charge},
};

static_assert(std::ranges::equal(kAttacks, kEvery<EnemyAttackType>, {}, &AttackFields::type),
              "each has one row, in this order");

const AttackFields& FieldsOf(EnemyAttackType type) {
    static constexpr AttackFields kNone{.type = EnemyAttackType::Charge};
    const auto found = std::ranges::find(kAttacks, type, &AttackFields::type);
    return found == std::end(kAttacks) ? kNone : *found;
}

float Read(const EnemyDataSO& data, float EnemyDataSO::*field) {
    return field ? data.*field : 0;
}

}  // namespace

float EnemyDataSO::GetAttackDamage(EnemyAttackType type) const {
    return Read(*this, FieldsOf(type).damage);
}
float EnemyDataSO::GetAttackSpeed(EnemyAttackType type) const {
    return Read(*this, FieldsOf(type).speed);
}
float EnemyDataSO::GetAttackRange(EnemyAttackType type) const {
    return Read(*this, FieldsOf(type).range);
}
float EnemyDataSO::GetProjectileSpeed(EnemyAttackType type) const {
    return Read(*this, FieldsOf(type).projectileSpeed);
}
bool EnemyDataSO::RequiresDetector(EnemyAttackType type) {
    return FieldsOf(type).needsDetector;
}

float EnemyDataSO::GetRandomizedAttackRange(EnemyAttackType type) const {
    const float range = GetAttackRange(type), variance = Read(*this, FieldsOf(type).variance);
    if (!(variance > 0)) return range;
    const float low = std::max(0.0f, range - variance);
    return Random::Shared().Range(low, std::max(low, range + variance));
}

Ref<SceneObject> EnemyDataSO::GetProjectilePrefab(EnemyAttackType type) const {
    return FieldsOf(type).projectileSpeed ? RangedBulletPrefab : nullptr;
}

std::int32_t EnemyDataSO::GetProjectileCount(EnemyAttackType type) const {
    return type == EnemyAttackType::Ranged ? std::max(1, RangedProjectileCount) : 1;
}

float EnemyDataSO::GetProjectileSpreadAngle(EnemyAttackType type) const {
    return type == EnemyAttackType::Ranged ? std::max(0.0f, RangedSpreadAngle) : 0;
}

}  // namespace game
