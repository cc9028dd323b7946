#pragma once

#include "combat/ability_system/first_failure.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/unit_state/inspection/unit_attribute_inspection.h"
#include "combat/unit_state/persistence/unit_snapshot.h"
#include "combat/unit_state/schema/attribute_transactions.h"
#include "combat/unit_state/schema/combat_attribute_schema.h"
#include "combat/unit_state/state/reuse_pool.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/base/numbers.h"

#include <optional>

// The insides of UnitState, for its own .cpp files: how every change is queued and committed.
namespace game {

// One change of one unit that waits for its turn. `Change` is a function of the unit; each kind of change has
// a pool of its own, since resources are written at every hit.
template <class Change>
class UnitStateCommand final : public IGameplayRecyclableStateCommand {
public:
    static GameplayStateCommandPtr Rent(UnitStatePtr state, const UnitBindingLease& lease, Change change) {
        std::unique_ptr<UnitStateCommand> command = ReusePool<UnitStateCommand>::Rent();
        command->state_ = std::move(state);
        command->lease_ = lease;
        command->change_.emplace(std::move(change));
        return GameplayStateCommandPtr(command.release());
    }

    void Execute(const GameplayStateCommandContext& context) override {
        UnitState& state = *state_;
        state.RunCommand(context, lease_, [&] { (*change_)(state); });
    }
    void Release() noexcept override {
        state_ = nullptr;
        change_.reset();
        ReusePool<UnitStateCommand>::Return(std::unique_ptr<UnitStateCommand>(this));
    }

private:
    UnitStatePtr state_;
    UnitBindingLease lease_;
    std::optional<Change> change_;
};

template <class Change>
void UnitState::Submit(const UnitBindingLease& lease, Change change) {
    World().SubmitStateCommand(UnitStateCommand<Change>::Rent(shared_from_this(), lease, std::move(change)));
}

template <class Change>
void UnitState::Submit(Change change) {
    Submit(UnitBindingLease(), std::move(change));
}

template <class Work>
void UnitState::Commit(Work&& work) {
    const std::int64_t next = AddChecked(version_, 1);
    changing_ = true;
    RunBracketed([this] { changing_ = false; },
                 [&] {
                     InAttributeTransactions(*asc_, [&] {
                         work();
                         version_ = next;
                     });
                 });
}

}  // namespace game
