/*
 * Passes frame ticks, coin changes and weight changes on to the registered tower mechanisms. Coin
 * events start a pass at once, while weight events only set a flag that FlushWeightConsumers turns
 * into a pass. Each registration shares a slot with the service, and ending it empties the slot
 * without touching the list.
 */
#include "combat/session/tower_mechanic_dispatch_service.h"

#include "economy/coin_manager.h"
#include "economy/virtual_coin_manager.h"
#include "mechanics/weight/weight_manager.h"

namespace game {

using Dispatcher = TowerMechanicDispatchService;

Dispatcher::Registration& Dispatcher::Registration::operator=(Registration&& other) noexcept {
    if (this == &other) return *this;
    Dispose();
    slot_ = std::move(other.slot_);
    return *this;
}

void Dispatcher::Registration::Dispose() {
    // The slot is shared, so this also works after the service has dropped its list.
    if (const auto slot = std::exchange(slot_, nullptr)) slot->target = nullptr;
}

void Dispatcher::StartListening() {
    if (disposed_ || std::exchange(listening_, true)) return;
    const auto onCoins = [this](std::int32_t amount) { NotifyCoinChanged(amount); };
    subscriptions_ += WeightManager::OnWeightChanged.Subscribe([this] { NotifyWeightChanged(); });
    subscriptions_ += CoinManager::OnUpdateCoin.Subscribe(onCoins);
    subscriptions_ += VirtualCoinManager::OnVirtualCoinChanged.Subscribe(onCoins);
}

Dispatcher::Registration Dispatcher::Register(ITowerMechanicDispatchTarget& target) {
    if (disposed_) ThrowDisposed("TowerMechanicDispatchService");
    Registration registration;
    registration.slot_ = slots_.emplace_back(std::make_shared<Slot>(Slot{&target}));
    return registration;
}

void Dispatcher::FlushWeightConsumers() {
    // Cleared before the pass, so a weight change made by a target during it is kept for the next
    // flush.
    if (std::exchange(weightDirty_, false)) Dispatch(DispatchKind::Weight, 0);
}

void Dispatcher::Dispatch(DispatchKind kind, float deltaSeconds) {
    // Only the outermost pass sweeps, since a nested one would shift the indices that the outer
    // loop is using.
    if (passDepth_ == 0) std::erase_if(slots_, [](const auto& slot) { return !slot->target; });
    std::vector<std::exception_ptr> failures;
    ++passDepth_;
    // The count is fixed at the start, so later registrations wait. Disposal empties the list, so
    // it is checked before each access.
    for (std::size_t i = 0, count = slots_.size(); i < count && !disposed_; ++i) {
        try {
            ITowerMechanicDispatchTarget* target = slots_[i]->target;
            if (!target || !target->IsDispatchActive()) continue;
            switch (kind) {
                case DispatchKind::Weight: target->RefreshWeightDependentBonus(); break;
                case DispatchKind::Coin: target->RefreshCoinDependentBonus(); break;
                case DispatchKind::Tick: target->Tick(deltaSeconds); break;
            }
        } catch (...) {
            failures.push_back(std::current_exception());
        }
    }
    --passDepth_;
    if (!failures.empty()) throw Error(ErrorKind::Aggregate, "One or more errors occurred.", {}, failures);
}

void Dispatcher::Dispose() {
    disposed_ = true;
    weightDirty_ = listening_ = false;
    subscriptions_.Clear();
    slots_.clear();
}

}  // namespace game
