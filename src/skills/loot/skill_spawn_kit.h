#pragma once

#include "skills/loot/loot_chest_seed_context.h"
#include "skills/skill_data_manager.h"

namespace game {

class ShopItemPool;
class SkillNeeds;

// Draws what a chest offers. `rarities` holds the chance of rarity 1, then of rarity 2, and so on; a roll
// above their sum draws nothing, so an offer may come out shorter than asked.
class SkillSpawnKit {
public:
    // The same context and candidates give the same offer in the same order, also after a saved game.
    static SkillDataList GenerateDeterministicSkill(std::int32_t count, std::span<const float> rarities,
                                                    const LootChestSeedContext* context);
    static SkillDataList GenerateDeterministicToken(std::int32_t count, const LootChestSeedContext* context);
    // These draw from the game's generator instead.
    static SkillDataList GenerateRandomSkill(std::int32_t count, std::span<const float> rarities);
    static SkillDataList GenerateRandomToken(std::int32_t count);

    // Those that may be offered now.
    static SkillDataList GetSkillDataListByRarity(std::int32_t rarity);
    static bool PassesRuntimeSkillFilters(const SkillDataSO* skillData);
    static SkillDataList ApplyRuntimeSkillFilters(SkillDataList records);
    // Leaves out those that need a token which the player lacks.
    static SkillDataList FilterByTokenSystem(SkillDataList records);
    static ShopItemPool* GetShopItemPool();

private:
    static bool Passes(const SkillDataSO* skillData, SkillNeeds& needs);
};

}  // namespace game
