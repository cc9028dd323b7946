// The bond by which skills from a chest may come with extra levels.

#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/scene/process_hooks.h"
#include "skills/bonds/skill_bond_combat_effects.h"
#include "skills/bonds/skill_bond_runtime_service.h"
#include "skills/loot/loot_chest_seed_context.h"
#include "skills/skill_manager.h"

namespace game {
namespace {

// Rolls extra levels for the skills a chest offers and keeps them in one shared map. Preparing
// replaces the whole map, reading checks a stored bonus against the bond and the skill's present
// level once more, and consuming reads one bonus and then drops them all. Scene reset and the
// bond's cleanup empty the map as well.
constexpr std::string_view kBond = "B_FarTreasure";

OrderedMap<Ref<SkillDataSO>, std::int32_t> farTreasureOfferLevelBonusBySkill;

REGISTER_HOOK(ProcessStage::Reset, "FarTreasure", &SkillBondCombatEffects::ClearFarTreasureOffers);

// Taking the skill gives one level; the extra ones never pass its highest.
std::int32_t ResolveFarTreasureOfferLevelBonus(const SkillDataSO& skill, std::int32_t configured) {
    const SkillManager* skills = SkillManager::TryGetExisting();
    const Skill* owned = skills ? skills->FindSkillById(skill.ID) : nullptr;
    // With MaxStack 5 and 3 levels owned there is room for 5 - 3 - 1 = 1, so a configured 2
    // becomes 1. The inner max keeps the upper bound from going below zero at the highest level.
    return Clamp(configured, 0, std::max(skill.MaxStack - (owned ? owned->Stack() : 0) - 1, 0));
}

class SkillBond_FarTreasure final : public SkillBondRuntime {
public:
    using SkillBondRuntime::SkillBondRuntime;
    void Cleanup() override { SkillBondCombatEffects::ClearFarTreasureOffers(); }
};
REGISTER_SKILL_BOND(SkillBond_FarTreasure);

}  // namespace

void SkillBondCombatEffects::PrepareFarTreasureOffers(std::span<const Ref<SkillDataSO>> options,
                                                      const LootChestSeedContext* seedContext) {
    // Cleared before the checks, so a chest of another type still removes what an earlier one
    // left.
    ClearFarTreasureOffers();
    const bool isSkillChest =
        seedContext && seedContext->ChestType == static_cast<std::int32_t>(LootChestType::Skill);
    if (!isSkillChest || !SkillBondRuntimeService::IsActive(kBond)) return;
    const float percent = SkillBondRuntimeService::GetAttributeValue(kBond, 0, 25);
    const std::int32_t bonus = RoundToInt(SkillBondRuntimeService::GetAttributeValue(kBond, 1, 1));
    // Each option rolls for itself; one without room for a bonus gets no entry.
    for (const Ref<SkillDataSO>& option : options)
        if (const std::int32_t levels = ResolveFarTreasureOfferLevelBonus(*option, bonus);
            levels > 0 && Random::Shared().Chance(percent))
            farTreasureOfferLevelBonusBySkill.InsertOrAssign(option, levels);
}

std::int32_t SkillBondCombatEffects::GetFarTreasureOfferLevelBonus(SkillDataSO* skillData) {
    const std::int32_t* levels = farTreasureOfferLevelBonusBySkill.Find(Ref(skillData));
    if (!levels || !SkillBondRuntimeService::IsActive(kBond)) return 0;
    // Limited again, because the skill may have gained levels since the roll.
    return ResolveFarTreasureOfferLevelBonus(*skillData, *levels);
}

std::int32_t SkillBondCombatEffects::ConsumeFarTreasureOfferLevelBonus(SkillDataSO* skillData) {
    const std::int32_t levels = GetFarTreasureOfferLevelBonus(skillData);
    // Taking one skill ends the offer, so the bonuses of the others go too.
    ClearFarTreasureOffers();
    return levels;
}

void SkillBondCombatEffects::ClearFarTreasureOffers() {
    farTreasureOfferLevelBonusBySkill.clear();
}

}  // namespace game
