#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"

#include <vector>

namespace game {

// What dead plunderers have taken: virtual coins that the player lacks until the combat ends.
class PlunderDebtService {
public:
    void Register(std::int32_t amount);
    void Clear();
    void Dispose();

private:
    // The debts' keys at VirtualCoinManager.
    std::vector<std::int32_t> sources_;
    Subscription combatEnd_;
    bool disposed_ = false;
};

}  // namespace game
