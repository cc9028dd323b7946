// The modifiers and tiers that the game has without any content.

#include "run/difficulty/difficulty_profile.h"

#include <algorithm>

namespace game {
namespace {

// Views of literals, so the table needs no allocation; the strings are made when definitions are.
struct DefaultModifier {
    std::string_view id, paramTypes;
};
// The definitions come out in this order. Each type list is matched by position with the values,
// which are separated by commas in the tiers below.
constexpr DefaultModifier kModifiers[] = {
    {"Enemy_Damage_Resist_Add", "float"},
    {"New_Enemy", "string;string;float;string;string;string;float;string"},
    {"Enemy_Num_Night_Add", "float"},
    {"Enemy_Boss_Num_Add", "int"},
    {"New_EnemyBoss", "bool"},
    {"EnhanceEnemy_Proportion_Add", "float"},
    {"New_Obstacle", "string"},
    {"Enemy_Allpower_Add", "float"},
    {"Item_Repair_Sub", "float"},
    {"Obstacle_Num_Add", "int"},
    {"Enemy_Tag_Buff", "bool"},
    {"Shop_Item_Fragile", "int"},
    {"Enemy_HP_Add", "float"},
    {"Enemy_MoveSpeed_Add", "float"},
    {"Enemy_ATKSpeed_Add", "float"},
    {"Enemy_Execute_Resist", "float"},
    {"Obstacle_HP_Add", "float"},
    {"Item_Durability_Sub", "float"},
    {"Weapon_Range_Sub", "float"},
    {"Shop_Weapon_Debuff", "int"},
    {"Event_Limit", "bool"},
};

// The tier's number isn't written down but follows from the row's place, so a row put in the
// middle moves all later ones up by one.
struct DefaultTier {
    std::string_view modifierId, paramValues;
};
// The first is tier 1.
constexpr DefaultTier kTiers[] = {
    {"Enemy_Damage_Resist_Add", "20"},
    {"New_Enemy", "Common,Archer,20,/"},
    {"Enemy_Num_Night_Add", "20"},
    {"New_Obstacle", "O_TombStone|O_LegacyBox|O_MagicStone|O_AncientTentacle|O_MineShaft|O_WineBucket"},
    {"Enemy_Allpower_Add", "20"},
    {"New_Enemy", "Assassin,Suicider,20,y=1+floor((x-1)/3)"},
    {"Item_Repair_Sub", "30"},
    {"New_Obstacle", "O_CursedVault|O_CreepSpore|O_Utopia|O_SilencePillar|O_Aetherium|O_LockedSafe"},
    {"Obstacle_Num_Add", "2"},
    {"New_Enemy", "Armor,Wizard|Priest,20,/"},
    {"Enemy_Tag_Buff", "true"},
    {"New_Enemy", "Common,Engineer,5,/"},
    {"Shop_Item_Fragile", "2"},
    {"Enemy_Boss_Num_Add", "1"},
    {"New_EnemyBoss", "true"},
};

}  // namespace

std::vector<DifficultyModifierDefinition> DifficultyProfile::CreateDefaultDefinitions() {
    std::vector<Modifier> definitions;
    // The id is passed twice, as the table has no separate text for the second argument.
    for (const DefaultModifier& modifier : kModifiers)
        definitions.push_back(Modifier::Create(std::string(modifier.id), std::string(modifier.id),
                                               std::string(modifier.paramTypes)));
    return definitions;
}

// Gives each row a tier of its own with a single entry. Rows whose modifier isn't among the
// definitions are left out.
std::vector<DifficultyLinearTierDefinition> DifficultyProfile::CreateDefaultLinearTiers(
    std::span<const Modifier> definitions) {
    // One default-made tier stands ahead of tier 1, so the result is never empty.
    std::vector<Tier> tiers(1);
    std::int32_t index = 0;
    for (const DefaultTier& tier : kTiers) {
        // Counted before the row can be skipped, so a gap stays a gap: if the second row is left
        // out, the third is still tier 3.
        ++index;
        if (std::ranges::find(definitions, tier.modifierId, &Modifier::Id) == definitions.end()) continue;
        tiers.push_back({index, {{std::string(tier.modifierId), 1, index, std::string(tier.paramValues)}}});
    }
    return tiers;
}

}  // namespace game
