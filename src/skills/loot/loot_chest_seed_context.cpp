#include "skills/loot/loot_chest_seed_context.h"

#include "engine/registry/register.h"

namespace game {

REGISTER_ENUM(LootChestType).Value("Skill", LootChestType::Skill).Value("Token", LootChestType::Token);
REGISTER_ENUM(LootChestSource)
    .Value("DefaultSkill", LootChestSource::DefaultSkill)
    .Value("DogeExtra", LootChestSource::DogeExtra)
    .Value("DefaultToken", LootChestSource::DefaultToken)
    .Value("FixedOptions", LootChestSource::FixedOptions);
REGISTER_TYPE(LootChestSeedContext)
    .Field("RunSeed", &LootChestSeedContext::RunSeed)
    .Field("Round", &LootChestSeedContext::Round)
    .Field("ChestSequence", &LootChestSeedContext::ChestSequence)
    .Field("ChestType", &LootChestSeedContext::ChestType)
    .Field("ChestSource", &LootChestSeedContext::ChestSource)
    .Field("RerollIndex", &LootChestSeedContext::RerollIndex);

}  // namespace game
