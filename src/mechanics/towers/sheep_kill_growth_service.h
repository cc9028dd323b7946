#pragma once

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"
#include "engine/base/ordered_map.h"

#include <memory>

namespace game {

class SheepRuntimeService;
class TowerBase;
class UnitState;

// The towers that gain attack for good whenever a sheep dies, whoever killed it.
class SheepKillGrowthService {
public:
    explicit SheepKillGrowthService(const SheepRuntimeService& runtime) : runtime_(runtime) {}

    // A tower has one growth of its own and one from its tag.
    bool Set(TowerBase* tower, float growth, bool isTag);
    void Remove(std::int32_t objectId) { registrations_.Remove(objectId); }
    void NotifySheepKilled();
    void Clear() { registrations_.clear(); }

private:
    struct Registration {
        Ref<TowerBase> Tower;
        std::weak_ptr<UnitState> State;
        EntityHandle Entity;
        float BaseGrowth = 0, TagGrowth = 0;

        bool IsCurrent() const;
    };

    const SheepRuntimeService& runtime_;
    OrderedMap<std::int32_t, Registration> registrations_;
};

}  // namespace game
