#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"

#include <memory>
#include <vector>

namespace game {

// A tower's mechanism, as far as the session drives it.
class ITowerMechanicDispatchTarget {
public:
    virtual bool IsDispatchActive() const = 0;
    virtual void RefreshWeightDependentBonus() = 0;
    virtual void RefreshCoinDependentBonus() = 0;
    virtual void Tick(float deltaSeconds) = 0;

protected:
    ~ITowerMechanicDispatchTarget() = default;
};

// Tells all tower mechanisms of each frame, of coins at once, and of weight once after any number of changes.
// A target that fails doesn't stop the others; the failures are thrown together after the pass.
class TowerMechanicDispatchService {
    struct Slot {
        // Null once the registration has ended.
        ITowerMechanicDispatchTarget* target;
    };

public:
    // The target is called until this is disposed or gone.
    class Registration {
    public:
        Registration() = default;
        Registration(Registration&&) noexcept = default;
        Registration& operator=(Registration&& other) noexcept;
        ~Registration() { Dispose(); }
        void Dispose();

    private:
        friend class TowerMechanicDispatchService;
        std::shared_ptr<Slot> slot_;
    };

    void StartListening();
    // One that is made during a pass waits for the next.
    [[nodiscard]] Registration Register(ITowerMechanicDispatchTarget& target);

    void NotifyWeightChanged() { weightDirty_ = !disposed_; }
    void NotifyCoinChanged(std::int32_t /*amount*/) { Dispatch(DispatchKind::Coin, 0); }
    void Tick(float deltaSeconds) { Dispatch(DispatchKind::Tick, deltaSeconds); }
    void FlushWeightConsumers();
    void Dispose();

private:
    enum class DispatchKind { Weight, Coin, Tick };

    void Dispatch(DispatchKind kind, float deltaSeconds);

    // Only grows while a pass runs; ended registrations are swept out before the next.
    std::vector<std::shared_ptr<Slot>> slots_;
    SubscriptionBag subscriptions_;
    int passDepth_ = 0;
    bool listening_ = false;
    bool disposed_ = false;
    bool weightDirty_ = false;
};

}  // namespace game
