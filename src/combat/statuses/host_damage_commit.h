#pragma once

#include "field/entities/damageable.h"

namespace game {

class EntityWithData;

// Something with health, for whoever asks again and again whether it can be hurt: its classes are looked up
// once. Like a bare pointer it is only to be used while the target's object lives.
class DamageTarget {
public:
    DamageTarget() = default;
    explicit DamageTarget(IDamageable* target);
    IDamageable* Get() const { return target_; }
    bool CanReceiveDamage() const;

private:
    IDamageable* target_ = nullptr;
    const Component* component_ = nullptr;
    // Null for those that have no state of their own.
    const EntityWithData* unit_ = nullptr;
};

// How every source hands a hit to its target: first the target may refuse it, then it takes it. Sources that
// give the target no say (melee attacks, thorns, decay) only commit.
struct HostDamageCommit {
    static bool CanReceiveDamage(IDamageable* target) { return DamageTarget(target).CanReceiveDamage(); }
    // True when the hit may go on.
    static bool BeforeDamage(IDamageable* target, DamageInfo& damageInfo);
    static HostDamageResult CommitDamage(IDamageable* target, DamageInfo& damageInfo);
};

}  // namespace game
