#pragma once

#include "field/enemies/enemy_base.h"

namespace game {

// A hero. Some effects pass it by, and it can't be frozen again at once. Times are scaled game time.
class EnemyBoss : public EnemyBase {
public:
    static constexpr double FrozenReapplyImmuneDuration = 3;

    void LoadData(EntityDataSO* data, const LoadCallback& onLoaded = {}) override;

    bool IsImmuneToGameplayEffect(std::string_view effectId) const;
    bool CanApplyFrozen(double time) const { return time >= nextFrozenAllowedTime_; }
    void MarkFrozenApplied(double time) { nextFrozenAllowedTime_ = time + FrozenReapplyImmuneDuration; }
    void ResetFrozenReapplyState() { nextFrozenAllowedTime_ = 0; }

private:
    double nextFrozenAllowedTime_ = 0;
};

}  // namespace game
