#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace engine {
class SceneObject;
}

namespace game {

class BulletRuntime;
class BulletWorld;
class LightCollider2D;
class TowerBase;
struct BulletInfo;
struct DamageInfo;

enum class BulletEndReason : std::int32_t { None, LifeExpired, FinalHit, ManualRecycle, FirstHit };

// A hit that has been accepted. Nothing in it may be kept beyond the call.
struct BulletHitContext {
    SceneObject* TargetObject = nullptr;
    LightCollider2D* TargetCollider = nullptr;
    Vector3 HitPosition;
    Vector2 BulletDirection;
    bool IsFinalHit = false;
    // Null until the damage is dealt, and for hits that were refused or that an effect resolved.
    game::DamageInfo* DamageInfo = nullptr;
};

// How a bullet ends. Nothing in it may be kept beyond the call.
struct BulletEndContext {
    BulletEndReason Reason = BulletEndReason::None;
    SceneObject* TargetObject = nullptr;
    SceneObject* RawTargetObject = nullptr;  // The object of the collider that was touched.
    Vector3 EndPosition;
    Vector3 BulletPosition;
    Vector2 BulletDirection;
    game::BulletInfo* BulletInfo = nullptr;  // Only for a final hit.
    SceneObject* SourceObject = nullptr;
    TowerBase* SourceTower = nullptr;
};

// A behaviour that a bullet carries. It may also derive from any of the companion interfaces below.
class IBulletRuntimeEffect {
public:
    virtual ~IBulletRuntimeEffect() = default;
    virtual void OnSpawn(BulletRuntime& /*bullet*/, BulletWorld& /*world*/) {}
    virtual void OnHit(BulletRuntime& /*bullet*/, const BulletHitContext& /*hit*/, BulletWorld& /*world*/) {}
    virtual void OnEnd(BulletRuntime& /*bullet*/, const BulletEndContext& /*end*/, BulletWorld& /*world*/) {}
};

// Effects are shared: one may serve all shots of a tower, and a bullet may outlive its tower and the pool
// that its effect came from.
using BulletEffectPtr = std::shared_ptr<IBulletRuntimeEffect>;

// Takes the place of the damage. False makes the hit a refused one.
class IBulletRuntimeValidatedHitHandler {
public:
    virtual ~IBulletRuntimeValidatedHitHandler() = default;
    virtual bool ResolveValidatedHit(BulletRuntime& bullet, const BulletHitContext& hit,
                                     BulletWorld& world) = 0;
};

class IBulletRuntimeBeforeDamageEffect {
public:
    virtual ~IBulletRuntimeBeforeDamageEffect() = default;
    virtual void BeforeDamage(BulletRuntime& bullet, DamageInfo& damageInfo) = 0;
};

class IBulletRuntimeTickEffect {
public:
    virtual ~IBulletRuntimeTickEffect() = default;
    virtual void OnTick(BulletRuntime& bullet, float deltaTime, BulletWorld& world) = 0;
};

class IBulletRuntimeRecycleEffect {
public:
    virtual ~IBulletRuntimeRecycleEffect() = default;
    virtual void OnBulletRuntimeRecycled() = 0;
};

class IBulletBounceBudget {
public:
    virtual ~IBulletBounceBudget() = default;
    // How many of the requested bounces are granted.
    virtual std::int32_t ConsumeBounceBudget(std::int32_t requestedCount) = 0;
};

// True when it has bounced the bullet.
class IBulletRuntimeExternalBounceHandler {
public:
    virtual ~IBulletRuntimeExternalBounceHandler() = default;
    virtual bool TryHandleExternalBounce(BulletRuntime& bullet, Vector2 hitPosition,
                                         Vector2 reflectedDirection) = 0;
};

// Asked after each move, until one answers true.
class IBulletRuntimeBoundaryBounceHandler {
public:
    virtual ~IBulletRuntimeBoundaryBounceHandler() = default;
    virtual bool TryHandleBoundaryBounce(BulletRuntime& bullet) = 0;
};

// Gives the bullets that are derived from this one an effect of their own, or null.
class IBulletRuntimeDerivedEffectFactory {
public:
    virtual ~IBulletRuntimeDerivedEffectFactory() = default;
    virtual BulletEffectPtr CreateDerivedEffect(BulletRuntime& sourceBullet, Vector2 derivedDirection,
                                                Vector3 derivedSpawnPosition, std::int32_t derivedDamage,
                                                SceneObject* derivedTargetObject) = 0;
};

// The effects of one bullet. Walk it by index and read the count anew: effects add effects.
class BulletEffectList {
public:
    // The companion interfaces that every tick and hit ask for are looked up once, when an effect is added.
    struct Slot {
        BulletEffectPtr effect;
        IBulletRuntimeTickEffect* tick = nullptr;
        IBulletRuntimeBoundaryBounceHandler* boundaryBounce = nullptr;
        IBulletRuntimeValidatedHitHandler* validatedHit = nullptr;
        IBulletRuntimeBeforeDamageEffect* beforeDamage = nullptr;
    };

    std::int32_t Count() const { return static_cast<std::int32_t>(slots_.size()); }
    IBulletRuntimeEffect& Item(std::int32_t index) const { return *SlotAt(index).effect; }
    const Slot& SlotAt(std::int32_t index) const { return slots_[static_cast<std::size_t>(index)]; }
    // Null when that effect is no T.
    template <class T>
    T* As(std::int32_t index) const {
        return dynamic_cast<T*>(&Item(index));
    }
    template <class T>
    T* FindFirst() const {
        for (std::int32_t i = 0; i < Count(); ++i)
            if (T* found = As<T>(i)) return found;
        return nullptr;
    }

    // Null is left out.
    void Add(BulletEffectPtr effect);
    // Empties the list, and tells the effects that want to know.
    void Recycle();

private:
    std::vector<Slot> slots_;
};

}  // namespace game
