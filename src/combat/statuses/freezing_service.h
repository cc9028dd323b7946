#pragma once

#include <functional>
#include <unordered_set>

#include "core/prelude.h"
#include "engine/base/event.h"

namespace engine {
class SceneObject;
}

namespace game {

class EnemyBase;

// How long an incoming freeze lasts, and who hears of it.
class FreezingService {
public:
    // Both are raised for every new or renewed freeze; the flag says that it has spread through water.
    Event<EnemyBase*, bool> EnemyFrozen;
    Event<EnemyBase*, SceneObject*> EnemyFrozenBySource;

    FreezingService(std::function<float(EnemyBase*)> coldDurationScale,
                    std::function<float()> frozenExtension);
    void Dispose();

    // Resistance shortens it, then the player's extra time is added. A negative one, without end, stays.
    float ResolveIncomingFrozenDuration(EnemyBase* target, float duration) const;
    void NotifyEnemyFrozen(EnemyBase* enemy, SceneObject* source, bool fromWaterPuddlePropagation);

private:
    std::function<float(EnemyBase*)> coldDurationScale_;
    std::function<float()> frozenExtension_;
    // Those whom one source has frozen within one frame, for the achievement.
    std::unordered_set<const EnemyBase*> batch_;
    const SceneObject* batchSource_ = nullptr;
    std::int32_t batchFrame_ = -1;
    bool disposed_ = false;
};

}  // namespace game
