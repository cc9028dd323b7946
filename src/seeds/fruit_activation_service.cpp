/*
 * Keeps a map from fruit to freeze effect: registering or copying fills it, a hit reads it and
 * hands the effect to the applier, and disposal empties it for good.
 */
#include "seeds/fruit_activation_service.h"

#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"

namespace game {

// A later call for the same fruit replaces its effect. A null tower is accepted; a duration of 0
// or less changes nothing, not even an older entry.
void FruitActivationService::RegisterFreeze(SeedHandle fruit, float duration, TowerBase* sourceTower) {
    if (!disposed_ && duration > 0 && fruit.IsValid()) freezeEffects_[fruit] = {duration, sourceTower};
}

void FruitActivationService::CopyFreeze(SeedHandle source, SeedHandle target) {
    if (const FreezeEffect* freeze = TryGetFreeze(source))
        RegisterFreeze(target, freeze->Duration, freeze->SourceTower.Get());
}

// The entry stays after a hit, so one fruit can freeze several enemies.
void FruitActivationService::ApplyOnFruitHit(SeedHandle fruit, EnemyBase* enemy) const {
    const FreezeEffect* freeze = TryGetFreeze(fruit);
    if (!freeze || !enemy || enemy->IsDead()) return;
    TowerBase* tower = freeze->SourceTower.Get();
    applier_(enemy, tower, tower ? &tower->Object() : nullptr, freeze->Duration);
}

void FruitActivationService::Dispose() {
    disposed_ = true;
    Clear();
}

const FruitActivationService::FreezeEffect* FruitActivationService::TryGetFreeze(SeedHandle fruit) const {
    const auto found = freezeEffects_.find(fruit);
    return found == freezeEffects_.end() ? nullptr : &found->second;
}

}  // namespace game
