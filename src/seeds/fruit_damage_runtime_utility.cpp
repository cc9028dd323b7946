/*
 * Adds up the damage bonus of a tower's fruits from its genes and from the red apple skill, as one
 * percentage.
 */
#include "seeds/fruit_damage_runtime_utility.h"

#include "field/entities/tower_base.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "skills/new_meta_skill_runtime.h"

namespace game {

float FruitDamageRuntimeUtility::ResolveTotalFruitDamageBonusPercent(const TowerBase* sourceTower) {
    // Without a tower or its gene service the gene share is 0, but the skill's share still counts.
    const DynamicGeneRuntimeService* genes = sourceTower ? sourceTower->DynamicGenes() : nullptr;
    return CombineFruitDamageBonusPercent(genes ? genes->ResolveGeneFruitDamageBonus(sourceTower) : 0,
                                          NewMetaSkillRuntime::RedAppleFruitDamageBonus());
}

void FruitDamageRuntimeUtility::ResolveFruitBonuses(const TowerBase* sourceTower,
                                                    std::int32_t& fruitMultiplier,
                                                    float& damageBonusPercent) {
    fruitMultiplier = 1;
    damageBonusPercent = ResolveTotalFruitDamageBonusPercent(sourceTower);
}

float FruitDamageRuntimeUtility::CombineFruitDamageBonusPercent(float geneBonusPercent,
                                                                float redAppleFraction) {
    // The first share is a percentage and the second a fraction: 15 and 0.2 give 15 + 20 = 35.
    // Each is clamped by itself, so -10 and 0.2 give 20, not 10.
    return std::max(geneBonusPercent, 0.0f) + std::max(redAppleFraction, 0.0f) * 100;
}

}  // namespace game
