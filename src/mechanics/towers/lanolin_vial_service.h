#pragma once

#include "combat/ability_system/values/handles.h"
#include "combat/content/genes/gene_runtime_configurations.h"
#include "engine/base/ordered_map.h"

namespace engine {
class SceneObject;
}

namespace game {

class GeneBase;

// The lanolin vials, which earn armor from every death of a sheep. What they have earned is in their unit's
// state, and is saved with it.
class LanolinVialService {
public:
    void Register(GeneBase* gene, const LanolinVialConfiguration& configuration);
    void Remove(std::int32_t objectId) { registrations_.Remove(objectId); }
    void NotifyGeneRestored(GeneBase* gene);
    void NotifySheepKilled();
    // The fallback for what is no vial.
    std::int32_t ResolveCombatStartArmor(const SceneObject* owner, std::int32_t fallback) const;
    void Clear() { registrations_.clear(); }

private:
    struct Registration {
        Ref<GeneBase> Gene;
        EntityHandle Entity;
        LanolinVialConfiguration Configuration;
    };
    using Step = void (*)(std::int32_t& progress, std::int32_t& armor, std::int32_t threshold,
                          std::int32_t reward);

    // Null unless it is current.
    const Registration* TryGet(std::int32_t objectId) const;
    void Advance(std::int32_t objectId, Step step) const;

    OrderedMap<std::int32_t, Registration> registrations_;
};

}  // namespace game
