#pragma once

#include "combat/unit_state/values/unit_definition.h"
#include "core/vocabulary/item_tag.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <string_view>

namespace game {

class TowerBase;

// No bonus takes a tower's numbers beyond these.
struct TowerStatLimits {
    static constexpr std::int32_t MaxArmor = kMostArmor;
    static constexpr std::int32_t MaxAttack = 2147483647;
    static constexpr float MaxAttackSpeed = 4;
    static constexpr float MaxAttackRange = 30;
    static constexpr float MaxBulletSpeedBonus = 18;
    static constexpr float MinChargeDuration = 0.1f;
    // The share of each load or charge that neighbors may give. Items that charge each other would otherwise
    // hardly charge at all, and a few of them act like a whole board.
    static constexpr float MostChargeFromNeighbors = 0.6f;

    // A negative value stays negative.
    static constexpr std::int32_t ClampArmor(std::int64_t armor) {
        return static_cast<std::int32_t>(std::clamp<std::int64_t>(armor, INT32_MIN, MaxArmor));
    }
    static constexpr float ClampChargeDuration(float seconds) { return std::max(seconds, MinChargeDuration); }
};

struct TowerSpecialRuleUtility {
    // The three that were the first to send a wave all round instead of bullets. Their waves take no bounces.
    // All that send waves, and so gain nothing from what helps bullets, are those of
    // `LinkEffectTargetRules::SendsWaves`.
    static bool IsForceWaveSeriesTower(const TowerBase* tower);
    static bool IsForceWaveSeriesTower(std::string_view id);
};

// The order in which lists show item tags.
struct ItemTagDisplayOrder {
    static constexpr std::array Tags = {
        EItemTag::Normal, EItemTag::Explosive, EItemTag::Poison, EItemTag::Freeze, EItemTag::Bullet,
        EItemTag::Defend, EItemTag::Wealth,    EItemTag::Blood,  EItemTag::Heavy,  EItemTag::Nature,
        EItemTag::Mana,   EItemTag::Laser,     EItemTag::Guard,
    };

    // Tags that are not listed come after all others.
    static constexpr std::int32_t GetIndex(EItemTag tag) {
        return static_cast<std::int32_t>(std::find(Tags.begin(), Tags.end(), tag) - Tags.begin());
    }
};

}  // namespace game
