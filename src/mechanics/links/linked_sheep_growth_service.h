#pragma once

#include "combat/statuses/status_session.h"

#include <map>

namespace game {

class GeneBase;

// The genes that let a linked tower grow for good with every sheep that it kills.
class LinkedSheepGrowthService {
public:
    void RegisterSource(GeneBase* gene, EntityHandle entity, float attackPerKill);
    void RemoveSource(std::int32_t objectId);
    bool ContainsSource(std::int32_t objectId) const { return FindCurrent(objectId) != nullptr; }
    void ApplyProvider(SceneObject* target, AbilitySystemComponent* system, std::int32_t sourceId,
                       std::int32_t applicationCount);
    void ClearProviders(SceneObject* target);
    void RemoveTarget(std::int32_t objectId) { targets_.erase(objectId); }
    void NotifySheepKilled(std::int32_t killerEntityId);
    void Dispose();

private:
    struct SourceRegistration {
        Ref<GeneBase> Gene;
        EntityHandle Entity;
        float AttackPerKill = 0;
    };
    struct TargetRegistration {
        Ref<TowerBase> Tower;
        EntityHandle Entity;
        // Attack for each kill, by the ids of the genes' objects.
        std::map<std::int32_t, float> Contributions;
    };

    const SourceRegistration* FindCurrent(std::int32_t objectId) const;

    std::map<std::int32_t, SourceRegistration> sources_;
    std::map<std::int32_t, TargetRegistration> targets_;
    bool disposed_ = false;
};

}  // namespace game
