#pragma once

#include "combat/content/rules/linked_rules.h"
#include "mechanics/links/link_sources.h"

namespace game {

class GeneBase;

// The genes that give their neighbours spikes.
class LinkedSpikeRegistry {
public:
    explicit LinkedSpikeRegistry(const StatusSession& session) : session_(session), sources_(session) {}

    void Register(GeneBase* gene, EntityHandle entity, const LinkedSpikeProvider& provider);
    // Its spikes go from every unit at once.
    void Remove(std::int32_t objectId);
    bool Contains(std::int32_t objectId) const { return sources_.FindLive(objectId) != nullptr; }
    void Apply(SceneObject* target, AbilitySystemComponent* system, std::int32_t sourceId,
               std::int32_t applicationCount);

private:
    const StatusSession& session_;
    LinkSources<LinkedSpikeProvider> sources_;
};

}  // namespace game
