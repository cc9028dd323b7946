#pragma once

#include "combat/content/towers/sheep_configuration.h"
#include "field/enemies/enemy_base.h"

namespace game {

// Tells the enemies that are sheep from those that are not, or are only about to become one.
class SheepIdentity {
public:
    static bool IsActualSheep(const EnemyBase* enemy) {
        return enemy && enemy->Data() && SheepCatalog::IsSheepEnemyId(enemy->Data()->ID);
    }
};

}  // namespace game
