#pragma once

#include "combat/unit_state/state/unit_state.h"
#include "field/entities/entity_with_data.h"

// What towers, genes and obstacles share when their health changes.
namespace game {

// One stay of a unit on the field, noted before other code gets its turn. That code may reload, store or
// release the unit, and a change that was meant for the old stay must then be dropped.
class HostStay {
public:
    // The unit must be on the field.
    explicit HostStay(EntityWithData& unit)
        : unit_(unit), state_(unit.BoundUnitState()), lease_(state_->CaptureHostLease()) {}

    bool Lasts() const { return unit_ && unit_->UnitState() == state_.get() && state_->Accepts(lease_); }
    UnitState& State() const { return *state_; }

private:
    Ref<EntityWithData> unit_;
    UnitStatePtr state_;
    UnitBindingLease lease_;
};

struct UnitHealthRules {
    // Runs the target's own damage order as the second step of the combat commit, and reports what it did.
    static HostDamageResult CommitCombatDamage(IDamageable& target, DamageInfo& hit);
    // A heal of the unit as the run's difficulty leaves it. Ask once for each heal.
    static std::int32_t ScaleRepair(const EntityWithData& unit, std::int32_t amount);
    // False when the stay ended before or during the change.
    static bool LowerHealth(EntityWithData& unit, const DamageInfo& hit, const HostStay& stay);
};

}  // namespace game
