/*
 * Declares the freeze registry, which gets both the rule for a duration and the act of freezing as
 * functions, so it holds only the data between them.
 */
#pragma once

#include "seeds/seed_data.h"

#include <functional>
#include <map>

namespace game {

class EnemyBase;

// Remembers which fruits freeze what they hit, for one combat session.
class FruitActivationService {
public:
    struct FreezeEffect {
        float Duration = 0;
        Ref<TowerBase> SourceTower;
    };
    using DurationResolver = std::function<float(TowerBase*)>;
    using FreezeApplier = std::function<void(EnemyBase*, TowerBase*, SceneObject*, float)>;

    // Both functions must be callable, since calling an empty std::function throws.
    FruitActivationService(DurationResolver freezeDurationResolver, FreezeApplier freezeApplier)
        : resolver_(std::move(freezeDurationResolver)), applier_(std::move(freezeApplier)) {}

    // Answers 0 without a tower or after disposal, and RegisterFreeze ignores a duration of 0, so
    // the result can be passed on unchecked.
    float ResolveFreezeDuration(TowerBase* tower) const { return disposed_ || !tower ? 0 : resolver_(tower); }
    void RegisterFreeze(SeedHandle fruit, float duration, TowerBase* sourceTower);
    void CopyFreeze(SeedHandle source, SeedHandle target);
    void ApplyOnFruitHit(SeedHandle fruit, EnemyBase* enemy) const;
    void Unregister(SeedHandle fruit) { freezeEffects_.erase(fruit); }
    void Clear() { freezeEffects_.clear(); }
    void Dispose();

    std::size_t Count() const { return freezeEffects_.size(); }
    // The pointer holds until this fruit's entry is erased; adding other fruits does not move a
    // map's nodes.
    const FreezeEffect* TryGetFreeze(SeedHandle fruit) const;

private:
    DurationResolver resolver_;
    FreezeApplier applier_;
    std::map<SeedHandle, FreezeEffect> freezeEffects_;
    bool disposed_ = false;
};

}  // namespace game
