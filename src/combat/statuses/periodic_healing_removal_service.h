#pragma once

#include <deque>

#include "combat/ability_system/values/handles.h"

namespace game {

class AbilitySystemComponent;
class GameplayAbilitySystemWorld;

// Takes one source out of a unit's regeneration: at once, or at the next flush when the world is busy.
class PeriodicHealingRemovalService {
public:
    explicit PeriodicHealingRemovalService(GameplayAbilitySystemWorld& world) : world_(world) {}
    void Dispose();

    void Remove(AbilitySystemComponent* target, EffectHandle effect, EntityHandle source);
    void Flush();
    void Clear() { pending_.clear(); }

private:
    struct Removal {
        EntityHandle target;
        EffectHandle effect;
        EntityHandle source;
    };

    bool IsLive() const;

    GameplayAbilitySystemWorld& world_;
    std::deque<Removal> pending_;
    bool disposed_ = false;
};

}  // namespace game
