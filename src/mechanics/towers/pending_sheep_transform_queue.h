#pragma once

#include "engine/base/ordered_map.h"
#include "mechanics/towers/bomb_sheep.h"

#include <functional>
#include <memory>

namespace game {

class AbilitySystemComponent;

// An enemy that is about to be a sheep. Its effect is what a cleanse removes.
struct PendingSheepTransformRegistration {
    Ref<EnemyBase> Enemy;
    EntityHandle Entity;
    EffectHandle Effect;
    std::weak_ptr<AbilitySystemComponent> AbilitySystem;
    std::string SheepEnemyId;
    // Is given the new sheep; may be empty.
    std::function<void(EnemyBase*)> OnTransformed;
    // What the new sheep is armed with, if anything.
    std::optional<BombSheepSnapshot> BombConfig;
    std::int32_t DueFrame = 0;

    bool IsEffectActive() const;
    void RemoveEffect() const;
};

// At most one registration for each object, in the order of the requests.
class PendingSheepTransformQueue {
public:
    using Registration = PendingSheepTransformRegistration;

    std::int32_t Count() const { return static_cast<std::int32_t>(items_.size()); }
    bool Contains(std::int32_t objectId) const { return items_.Contains(objectId); }
    void Add(std::int32_t objectId, Registration registration) { items_[objectId] = std::move(registration); }
    // Neither of these touches an effect.
    std::optional<Registration> TryTake(std::int32_t objectId);
    void TakeDue(std::int32_t frame, std::vector<Registration>& destination);
    // An enemy that died while it waited still counts. A registration that has lost its effect is dropped.
    bool IsPending(const EnemyBase* enemy);
    void Cancel(const SceneObject* target);

private:
    OrderedMap<std::int32_t, Registration> items_;
};

}  // namespace game
