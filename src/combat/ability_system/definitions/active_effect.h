#pragma once

#include "combat/ability_system/definitions/effect_types.h"

#include <string>

namespace game {

// What one live effect keeps besides the common record: who poisoned with how many stacks, for example.
class ICustomEffectState {
public:
    virtual ~ICustomEffectState() = default;
    // Clears it before it goes back to its pool.
    virtual void Reset() = 0;
};

// Owns the states and lends them to live effects.
class ICustomEffectStateFactory {
public:
    virtual ~ICustomEffectStateFactory() = default;
    virtual ICustomEffectState* Rent() = 0;
    virtual void Return(ICustomEffectState* state) = 0;
};

// Turns entities into ids that outlast a saved game, and back.
class IGameplayPersistentEntityResolver {
public:
    virtual ~IGameplayPersistentEntityResolver() = default;
    virtual std::string GetPersistentId(EntityHandle entity) = 0;
    // The invalid handle when no live entity has the id.
    virtual EntityHandle ResolvePersistentId(const std::string& persistentId) = 0;
};

// A factory is one of these too when its states survive a save.
class ICustomEffectStatePersistence {
public:
    virtual ~ICustomEffectStatePersistence() = default;
    virtual std::string PersistenceId() const = 0;
    virtual std::int32_t PersistenceVersion() const = 0;
    virtual std::string Capture(const ICustomEffectState& state,
                                IGameplayPersistentEntityResolver& entities) = 0;
    virtual void Restore(ICustomEffectState& state, const std::string& data,
                         IGameplayPersistentEntityResolver& entities) = 0;
};

struct GameplayCustomEffectStateSnapshot {
    std::string codecId;
    std::int32_t version = 0;
    std::string data;
};

// One live effect, as its container knows it. What callers hold is a copy.
struct ActiveGameplayEffect {
    EffectHandle handle;
    EffectRuntimeId effectRuntimeId;
    EffectConfigHandle effectConfigHandle;
    EffectStackKey stackKey;
    GameplaySource source;
    std::int32_t stackCount = 0;
    std::int32_t level = 0;
    float magnitude = 0;
    double startTime = 0;
    float duration = 0;           // infinity when it has no end
    double expirationTime = 0;    // infinity when it never expires
    float period = 0;             // 0 when nothing is periodic
    double nextPeriodicTime = 0;  // infinity when none is to come
    // Its ongoing requirements aren't met: modifiers are withdrawn, periods pass unused.
    bool isInhibited = false;
    SchedulerHandle scheduler;
    ModifierHandle modifierHead;
    CueHandle persistentCue;
    ICustomEffectState* customState = nullptr;
};

}  // namespace game
