/*
 * Forwards questions about an enemy's traits to the trait service that this same enemy hands out.
 * The order of the tests matters: the pointer is checked before EnemyTraits() is called on it, and
 * that result before it is used.
 */
#include "field/enemies/traits/enemy_trait_queries.h"

#include "field/enemies/enemy_base.h"
#include "field/enemies/traits/enemy_trait_service.h"

namespace game {

bool EnemyTraitQueries::HasTrait(const EnemyBase* enemy, std::string_view id) {
    return enemy && enemy->EnemyTraits() && enemy->EnemyTraits()->HasTrait(enemy, id);
}

bool EnemyTraitQueries::IsShapeShiftImmune(const EnemyBase* enemy) {
    return enemy && enemy->EnemyTraits() && enemy->EnemyTraits()->IsShapeShiftImmune(enemy);
}

float EnemyTraitQueries::GetRefractionRadius(const EnemyBase* enemy) {
    return enemy && enemy->EnemyTraits() ? enemy->EnemyTraits()->GetRefractionRadius(enemy) : 0;
}

float EnemyTraitQueries::GetPhantomLifetimeReduction(const EnemyBase* enemy) {
    return enemy && enemy->EnemyTraits() ? enemy->EnemyTraits()->GetPhantomLifetimeReduction(enemy) : 0;
}

}  // namespace game
