#pragma once

#include "combat/ability_system/values/handles.h"
#include "engine/base/ordered_set.h"

namespace game {

class GameplayAbilitySystemWorld;

// Saved effects are put back one by one while this is open. Complete() then lets every unit they touched
// judge its effects once. Letting go of an open batch abandons it: nothing is judged.
class EffectRestorationBatch {
public:
    explicit EffectRestorationBatch(GameplayAbilitySystemWorld& world) : world_(&world) {}
    EffectRestorationBatch(const EffectRestorationBatch&) = delete;
    EffectRestorationBatch& operator=(const EffectRestorationBatch&) = delete;
    ~EffectRestorationBatch() { Dispose(); }

    void Record(EntityHandle entity) { pending_.Add(entity); }
    // Only at a safe point; elsewhere it is refused and the batch stays open.
    void Complete();
    void Dispose();

private:
    // Null once it is over.
    GameplayAbilitySystemWorld* world_;
    engine::OrderedSet<EntityHandle> pending_;
};

}  // namespace game
