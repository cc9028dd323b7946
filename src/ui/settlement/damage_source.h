#pragma once

#include "core/content/entity_data.h"
#include "engine/base/ordered_map.h"
#include "engine/base/vector.h"
#include "field/entities/tower_stats.h"

namespace game {

// What stands behind a key of the damage statistics, and how it looks.
struct DamageSource {
    enum class Kind { Unknown, Player, Weapon, Tower, Gene, MetaProgress, Skill };

    Kind kind = Kind::Unknown;
    std::string name = "NULL";
    // Only weapons, towers and genes have one.
    Ref<EntityDataSO> record;
    // None for the princess, who has no record.
    Ref<Sprite> picture;
    Vector2Int cells{1, 1};

    static DamageSource Resolve(const std::string& id);
    std::string_view KindName() const;
    // The princess and a dragon get the picture of what they wear in this run, and he its name and footprint
    // too. She is given her plain dress.
    void ApplySkin(const Ref<Sprite>& plainPrincess = {});
};

using DamageRanking = std::vector<std::pair<std::string, TowerStat>>;

// The sources with the most damage first; equal ones keep their order.
DamageRanking RankByDamage(const OrderedMap<std::string, TowerStat>& stats, std::size_t places);

}  // namespace game
