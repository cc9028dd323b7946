#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/base/ordered_map.h"

#include <optional>
#include <vector>

namespace game {

class GuardFormationService;
class TowerBase;

// A guard's place among those that follow the princess.
struct GuardFormationSlot {
    std::int32_t index = 0, count = 0;
};

// The formation services of a session, and the order in which the guards have joined the princess. A service
// leaves before it is destroyed.
class GuardFormationRegistry {
public:
    Event<GuardFormationService*, TowerBase*> ServiceAdded, ServiceRemoved;

    bool Register(TowerBase* tower, GuardFormationService* service);
    void Unregister(std::int32_t towerId, GuardFormationService* service);
    // Null for a tower that is no guard.
    GuardFormationService* TryGet(const TowerBase* tower) const;

    void AddActive(GuardFormationService* service);
    void RemoveActive(const GuardFormationService* service) { std::erase(activeGuards_, service); }
    // Slots close up as soon as a guard dies or is held at home. None while nobody follows.
    std::optional<GuardFormationSlot> TryGetActiveSlot(const GuardFormationService* service);

    bool IsDisposed() const { return disposed_; }
    void Dispose();

private:
    struct Entry {
        Ref<TowerBase> Tower;
        GuardFormationService* Service = nullptr;
    };

    // By the instance id of the tower component.
    OrderedMap<std::int32_t, Entry> entries_;
    std::vector<GuardFormationService*> activeGuards_;
    bool disposed_ = false;
};

}  // namespace game
