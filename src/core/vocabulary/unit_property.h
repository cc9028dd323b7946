#pragma once

#include <cstdint>

namespace game {

// The values of a unit that bonuses change and screens show.
enum class EUnitProperty : std::int32_t {
    None,
    Hp,
    MaxHp,
    Armor,
    Atk,
    AttackRange,
    AttackSpeed,
    TargetNumToAttack,
    ClipCapacity,
    LoadDuration,
    RandomBulletSplitAngle,
    BulletNum,
    BulletSpeed,
    BulletSplitAngle,
    BulletImpulseStrenth,
    BulletPenetrationNum,
    CriHitRate,
    CriHitDamage,
    MoveSpeed
};

// How a bonus changes a value. A percentage is written in hundredths: 30 means 30 %.
enum class EPropertyBonusType : std::int32_t { None, BaseValue, AddValue, Percent };

}  // namespace game
