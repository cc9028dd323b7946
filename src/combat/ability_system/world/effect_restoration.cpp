/*
 * Ends a restoration batch by queueing a re-evaluation for the recorded entities or by dropping
 * the records; either way the world and the batch are detached from each other first.
 */
#include "combat/ability_system/world/effect_restoration.h"

#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"

#include <utility>

namespace game {

void EffectRestorationBatch::Complete() {
    if (!world_) engine::ThrowInvalidOperation("恢复批次已经结束。");
    if (!world_->IsAtSafePoint()) engine::ThrowInvalidOperation("恢复批次只能在安全点提交。");
    GameplayAbilitySystemWorld& world = *std::exchange(world_, nullptr);
    world.restoration_ = nullptr;
    const auto pending = std::exchange(pending_, {});
    // One operation around the loop lets all the re-evaluations be queued before the first one
    // runs.
    world.RunOperation([&] {
        for (const EntityHandle entity : pending) world.QueueEffectReevaluation(entity);
    });
}

void EffectRestorationBatch::Dispose() {
    if (!world_) return;
    std::exchange(world_, nullptr)->restoration_ = nullptr;
    pending_.clear();
}

}  // namespace game
