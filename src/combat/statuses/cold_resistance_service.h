#pragma once

#include <memory>
#include <vector>

#include "combat/ability_system/values/handles.h"

namespace game {

class AbilitySystemComponent;
class ColdResistanceStatusContent;
class EnemyBase;
struct StatusSession;

// One enemy's cold resistance. The default one means that nothing was applied.
struct ColdResistanceHandle {
    std::shared_ptr<AbilitySystemComponent> Owner;
    EntityHandle Entity;
    EffectHandle SlowReduction;
    EffectHandle FrozenDurationReduction;

    bool IsValid() const;
    bool operator==(const ColdResistanceHandle&) const = default;
};

// Gives enemies their resistance to slowing and freezing, and takes it away again.
class ColdResistanceService {
public:
    ColdResistanceService(const StatusSession& session,
                          std::shared_ptr<const ColdResistanceStatusContent> definitions);
    void Dispose();

    // Both reductions run from 0 to 1.
    ColdResistanceHandle Apply(EnemyBase* enemy, float slowReduction, float frozenDurationReduction);
    // Only for a handle of this service, and only once.
    void Remove(const ColdResistanceHandle& handle);
    float GetFrozenDurationScale(const EnemyBase* enemy) const;

private:
    const StatusSession& session_;
    std::shared_ptr<const ColdResistanceStatusContent> definitions_;
    std::vector<ColdResistanceHandle> contributions_;
    bool disposed_ = false;
};

}  // namespace game
