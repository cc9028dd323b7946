#pragma once

#include <string_view>
#include <vector>

#include "combat/ability_system/interned_text.h"
#include "combat/statuses/status_session.h"
#include "engine/base/ordered_map.h"
#include "engine/base/ref.h"

namespace game {

// Gives charging towers attack in place of the attack speed that they cannot use.
class ChargingCompensationService {
public:
    static constexpr std::string_view SourceKey = "Tower.ChargingCompensation";

    explicit ChargingCompensationService(const StatusSession& session) : session_(session) {}

    // Takes a charging tower up, and lets any other go.
    void Refresh(TowerBase* tower);
    void Release(SceneObject* owner);
    // Keeps each bonus in step with its tower.
    void Tick();
    void Dispose();

private:
    struct Registration {
        std::int32_t Id = 0;
        Ref<TowerBase> Tower;
        Ref<SceneObject> Owner;
        EntityHandle Entity;
    };

    void RemoveBonus(SceneObject* owner) const;

    const StatusSession& session_;
    // Held so that asking for a bonus that no tower has doesn't copy the key in every frame.
    const InternedText heldKey_{SourceKey};
    OrderedMap<std::int32_t, Registration> targets_;
    std::vector<Registration> ticked_;
    bool disposed_ = false;
};

}  // namespace game
