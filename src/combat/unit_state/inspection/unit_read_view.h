#pragma once

#include "combat/unit_state/values/source_kinds.h"
#include "combat/unit_state/values/unit_id.h"
#include "core/vocabulary/unit_property.h"

#include <array>
#include <memory>

namespace game {

inline constexpr std::size_t kUnitPropertyCount = 19;

// A unit's committed values at one moment; the versions tell which. Never changes.
struct UnitReadView {
    // What a view holds and an inspection explains, in this order.
    static constexpr std::array<EUnitProperty, 15> ScalarProperties = {
        EUnitProperty::Atk,
        EUnitProperty::AttackSpeed,
        EUnitProperty::AttackRange,
        EUnitProperty::CriHitRate,
        EUnitProperty::CriHitDamage,
        EUnitProperty::MoveSpeed,
        EUnitProperty::TargetNumToAttack,
        EUnitProperty::ClipCapacity,
        EUnitProperty::LoadDuration,
        EUnitProperty::RandomBulletSplitAngle,
        EUnitProperty::BulletNum,
        EUnitProperty::BulletSpeed,
        EUnitProperty::BulletSplitAngle,
        EUnitProperty::BulletImpulseStrenth,
        EUnitProperty::BulletPenetrationNum,
    };

    UnitId unitId;
    std::string contentId;
    std::string contentVersion;
    UnitContext context{};
    std::int64_t version = 0;
    std::int64_t attributeVersion = 0;
    std::int64_t resourceVersion = 0;
    std::int64_t health = 0;
    std::int64_t maximumHealth = 0;
    std::int64_t armor = 0;
    std::int64_t mana = 0;
    // By property; those that are no scalars stay 0.
    std::array<float, kUnitPropertyCount> values{};

    // Atk to MoveSpeed.
    float Read(EUnitProperty property) const;
};
using UnitReadViewPtr = std::shared_ptr<const UnitReadView>;

}  // namespace game
