#pragma once

#include "core/prelude.h"

namespace game {

class EnemyBase;
class TowerBase;
struct DamageInfo;

// UNBUILT: must apply them to a hit.
// The damage rules that concern sheep.
class SheepDamageService {
public:
    // UNBUILT: must deal a sheep the damage that the multiplier adds.
    void Apply(EnemyBase*, const DamageInfo&, TowerBase*, float /*multiplier*/) {}
};

}  // namespace game
