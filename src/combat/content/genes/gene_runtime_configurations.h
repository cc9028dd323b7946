#pragma once

#include "combat/content/reader/mechanism_table.h"

namespace game {

enum class ManaGeneBindingKind : std::uint8_t {
    ManaGoldOrb,
    AstralAnchor,
    ManaWateringCan,
    LeadManaOrb,
    ShadowBell,
    ManaSplitter,
    ManaFruit,
    PhantomManaBox,
    BlightedManaOrb,
    ManaNest
};

// How a gene turns mana into something else, or the other way.
struct ManaGeneRuntimeConfiguration {
    std::string contentId;
    ManaGeneBindingKind kind{};
    std::int32_t manaPerCoin = 0;
    std::int32_t coinPerThreshold = 0;
    std::int32_t maximumVirtualCoin = 0;
    float baseMultiplier = 0;
    std::int32_t manaThreshold = 0;
    float empoweredMultiplier = 0;
    std::int32_t attackPerThreshold = 0;
    float weightPerThreshold = 0;
    float durationPerThreshold = 0;
    std::int32_t baseSplitCount = 0;
    float damageReductionPercent = 0;
    std::int32_t splitPerThreshold = 0;
    std::int32_t maximumExtraSplit = 0;
    std::int32_t fruitThreshold = 0;
    std::int32_t manaPerFruitThreshold = 0;
    float spawnInterval = 0;
    std::int32_t phantomCount = 0;
    float phantomDuration = 0;
    float survivalThreshold = 0;
    std::int32_t manaPerPhantomThreshold = 0;
    std::int32_t empoweredAttacksPerTrigger = 0;
    float attackPercentPerThreshold = 0;

    static const MechanismTable<ManaGeneRuntimeConfiguration>& Table();
};

// Marks the genes that carry links on to their neighbours.
struct ConnectorGeneConfiguration {
    std::string contentId;

    static const MechanismTable<ConnectorGeneConfiguration>& Table();
};

// Lasers between genes of one kind.
struct GeneLaserNetworkConfiguration {
    std::string contentId;
    float damagePercent = 0;
    float interval = 0;
    std::int32_t maximumPools = 0;
    float explosionChance = 0;  // from 0 to 1
    float explosionDamagePercent = 0;
    float explosionRadius = 0;

    static const MechanismTable<GeneLaserNetworkConfiguration>& Table();
};

// Armor that grows with the sheep that were killed.
struct LanolinVialConfiguration {
    std::int32_t baseArmor = 0;
    std::int32_t sheepKillThreshold = 0;
    std::int32_t armorPerThreshold = 0;

    static const MechanismTable<LanolinVialConfiguration>& Table();
};

}  // namespace game
