#pragma once

#include "combat/ability_system/component/ability_system_component.h"

#include <utility>

namespace game {

// Runs `work` inside one transaction of the unit's whole numbers and one of its floats, so that everything is
// told together. Both end whatever happens; the first failure reaches the caller.
template <class Work>
auto InAttributeTransactions(AbilitySystemComponent& asc, Work&& work) {
    return asc.IntegerAttributes().RunTransaction(
        [&] { return asc.Attributes().RunTransaction(std::forward<Work>(work)); });
}

}  // namespace game
