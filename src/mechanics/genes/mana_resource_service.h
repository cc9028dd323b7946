#pragma once

#include <memory>

#include "combat/statuses/status_session.h"
#include "core/prelude.h"
#include "engine/base/ref.h"

namespace game {

struct UnitResourceChange;

// The one reader and writer of the units' mana. The value itself lives in each unit's state; what is handed
// out stops at the largest int32.
class ManaResourceService {
public:
    explicit ManaResourceService(const StatusSession& session) : session_(session) {}

    // Until this call, and after Dispose, there is no mana.
    void Initialize(IntegerAttributeId resource);
    void Dispose() { disposed_ = true; }

    std::int32_t GetMana(const SceneObject* owner) const { return GetMana(FindRegisteredEntity(owner)); }
    std::int32_t GetMana(EntityHandle entity) const;
    // A negative amount consumes. A gain may be locked, or go to the mana funnel.
    void AddMana(SceneObject* owner, std::int32_t amount) { Write(owner, amount, false, {}); }
    // Nothing happens when the object has become another unit meanwhile.
    void AddMana(SceneObject* owner, EntityHandle expectedEntity, std::int32_t amount);
    void Restore(SceneObject* owner, std::int32_t total) { Write(owner, total, true, {}); }
    // Announces the mana with which a unit came out of a save or the storage box.
    void SynchronizeRestored(SceneObject* owner) const;

    EntityHandle FindRegisteredEntity(const SceneObject* owner) const;
    bool Ensure(SceneObject* owner) const;
    bool IsCurrent(const SceneObject* owner, const AbilitySystemComponent* system, EntityHandle entity) const;

private:
    bool IsActive() const { return !disposed_ && session_.isActive(); }
    bool BlocksGain(const AbilitySystemComponent* system) const;
    void Write(SceneObject* owner, std::int32_t value, bool restored, EntityHandle expectedEntity);
    void OnCommitted(SceneObject* owner, EntityHandle entity, const UnitResourceChange& change,
                     bool restored) const;
    void Notify(SceneObject* owner, EntityHandle entity, std::int32_t delta, std::int32_t total,
                bool restored) const;

    const StatusSession& session_;
    IntegerAttributeId resource_;
    bool disposed_ = true;
    Receiver receiver_;
};

}  // namespace game
