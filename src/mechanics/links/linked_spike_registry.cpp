#include "mechanics/links/linked_spike_registry.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/session/combat_host_services.h"
#include "combat/statuses/spike_target_registry.h"
#include "field/entities/gene_base.h"

namespace game {

namespace {

// What a destroyed gene has left goes too.
void RemoveLinkedSpikeSourceContribution(SpikeTargetRegistration& target, std::int32_t sourceId) {
    std::erase_if(target.Contributions, [&](const LinkedSpikeProvider& one) {
        return !one.sourceObject || one.sourceObject->InstanceId() == sourceId;
    });
}

}  // namespace

void LinkedSpikeRegistry::Register(GeneBase* gene, EntityHandle entity, const LinkedSpikeProvider& provider) {
    if (!gene) return;
    Remove(gene->Object().InstanceId());
    sources_.Add(gene->Object(), entity, provider);
}

void LinkedSpikeRegistry::Remove(std::int32_t objectId) {
    if (!sources_.Remove(objectId)) return;
    for (const auto& [id, target] : session_.services.Spikes()->Values())
        RemoveLinkedSpikeSourceContribution(*target, objectId);
}

void LinkedSpikeRegistry::Apply(SceneObject* target, AbilitySystemComponent* system, std::int32_t sourceId,
                                std::int32_t applicationCount) {
    const auto source = sources_.FindLive(sourceId);
    if (!source || !target || !system) return;
    SpikeTargetRegistration& spikes = session_.services.Spikes()->Ensure(*target, system->Owner());
    RemoveLinkedSpikeSourceContribution(spikes, sourceId);
    LinkedSpikeProvider provider = source->Providers;
    provider.sourceObject = source->OwnerObject;
    spikes.Contributions.insert(spikes.Contributions.end(),
                                static_cast<std::size_t>(std::max(0, applicationCount)), provider);
}

}  // namespace game
