#include "skills/loot/loot_chest_seed_context.h"

#include "engine/registry/register.h"

namespace game {

REGISTER_ENUM(LootChestType).All();
REGISTER_ENUM(LootChestSource).All();
REGISTER_TYPE(LootChestSeedContext)
    .Field("RunSeed", &LootChestSeedContext::RunSeed)
    .Field("Round", &LootChestSeedContext::Round)
    .Field("ChestSequence", &LootChestSeedContext::ChestSequence)
    .Field("ChestType", &LootChestSeedContext::ChestType)
    .Field("ChestSource", &LootChestSeedContext::ChestSource)
    .Field("RerollIndex", &LootChestSeedContext::RerollIndex);

}  // namespace game
