#pragma once

#include "field/entities/damageable.h"

namespace game {

// How every source hands a hit to its target: first the target may refuse it, then it takes it. Sources that
// give the target no say (melee attacks, thorns, decay) only commit.
struct HostDamageCommit {
    static bool CanReceiveDamage(IDamageable* target);
    // True when the hit may go on.
    static bool BeforeDamage(IDamageable* target, DamageInfo& damageInfo);
    static HostDamageResult CommitDamage(IDamageable* target, DamageInfo& damageInfo);
};

}  // namespace game
