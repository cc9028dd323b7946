#pragma once

#include <cstdint>
#include <functional>

#include "core/prelude.h"
#include "engine/base/event.h"

namespace engine {
class SceneObject;
}

namespace game {

class ManaChangeEventSnapshot;

// Tells of every change of a unit's mana.
class ManaChangeEventService {
public:
    using TotalEvent = Event<SceneObject*, std::int32_t>;
    using DeltaEvent = Event<SceneObject*, std::int32_t, std::int32_t>;

    // The unit and its total, after any change.
    TotalEvent TotalChanged;
    // The unit, what it gained or lost, and its total. A restore never raises it.
    DeltaEvent DeltaChanged;
    TotalEvent Restored;

    bool IsDisposed() const { return disposed_; }
    ManaChangeEventSnapshot Capture() const;
    // Empty once the service is disposed.
    [[nodiscard]] Subscription SubscribeDelta(
        std::function<void(SceneObject*, std::int32_t, std::int32_t)> handler);
    void Dispose();

private:
    bool disposed_ = false;
};

// The listeners of one change: who comes while it is told waits for the next one.
class ManaChangeEventSnapshot {
public:
    void NotifyTotal(SceneObject* target, std::int32_t total) const;
    void NotifyDelta(SceneObject* target, std::int32_t delta, std::int32_t total) const;
    void NotifyRestored(SceneObject* target, std::int32_t total) const;

private:
    friend class ManaChangeEventService;

    template <class Listeners, class... Arguments>
    void Tell(const Listeners& listeners, Arguments... arguments) const;

    const ManaChangeEventService* owner_ = nullptr;
    ManaChangeEventService::TotalEvent::Captured totalChanged_, restored_;
    ManaChangeEventService::DeltaEvent::Captured deltaChanged_;
};

}  // namespace game
