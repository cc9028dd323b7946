#pragma once

#include <cstdint>

namespace game {

// How rare an item is: its price, its colour and when shops offer it.
enum class EItemRarity : std::int32_t { Rank1, Rank2, Rank3, Rank4, Rank5, Unique };

// How an item comes into play. DIABLE hides it, and every recipe that needs or makes it.
enum class EItemType : std::int32_t { Combination, Sellable, Spawnable, DIABLE };

// What a skill may need: a kind of item, or what items and other skills bring. "Anything" is for a skill
// whose text speaks of one of these, and which does without.
enum class ESkillNeed : std::int32_t {
    Anything,
    Acid,
    CommonItem,
    Connector,
    Explosion,
    FamilyGun,
    FixedAsset,
    Frost,
    Fruit,
    Guard,
    GunExplosion,
    GunInHand,
    Knockback,
    Laser,
    LaserHit,
    Lava,
    Mana,
    Mark,
    Orbit,
    Phantom,
    Poison,
    Rage,
    Seed,
    Sheep,
    Spike,
    StrayLaser,
    Wall,
    Wound
};

}  // namespace game
