/*
 * Holds at most one explosion arming per tower, with its radius and damage percentage for TryGet
 * to read. An arming ends with the tower's next attack event, the returned disarm function, a new
 * Arm, Release or Dispose. All of these lead to Remove, which makes the ending happen once and
 * then tells the owner through the released callback.
 */
#include "skills/services/next_attack_explosion_service.h"

#include "combat/statuses/status_session.h"
#include "engine/base/cleanup_batch.h"
#include "field/entities/tower_base.h"

namespace game {

// Entity is kept beside the tower so that TryGet can reject an arming from an entity that is no
// longer current.
struct NextAttackExplosionService::Registration {
    std::int32_t Id = 0;
    Ref<TowerBase> Tower;
    EntityHandle Entity;
    float Radius = 0, DamagePercent = 0;
    std::function<void()> Released;
    Subscription AttackHandler;
    bool Removed = false;
};

// An earlier arming is ended first, and its callback runs before the new one exists. When Arm
// returns nothing, the released function passed to it is not called.
std::function<void()> NextAttackExplosionService::Arm(TowerBase* tower, float radius, float damagePercent,
                                                      std::function<void()> released) {
    if (disposed || !tower) return {};
    const EntityHandle entity = session_.EnsureEntity(&tower->Object());
    if (disposed || !entity.IsValid()) return {};
    const std::int32_t id = tower->Object().InstanceId();
    Release(&tower->Object());
    // Whoever heard of the earlier arming's end may have armed the tower again.
    if (disposed || registrations.Contains(id)) return {};

    const auto registration = std::make_shared<Registration>(Registration{.Id = id,
                                                                          .Tower = tower,
                                                                          .Entity = entity,
                                                                          .Radius = radius,
                                                                          .DamagePercent = damagePercent,
                                                                          .Released = std::move(released)});
    registrations.TryAdd(id, registration);
    // Holds the registration weakly: the handler is stored inside the registration, and a strong
    // reference would form a cycle that keeps it alive. Calling this after the arming is gone does
    // nothing.
    const auto disarm = [this, weak = std::weak_ptr(registration)] {
        if (auto armed = weak.lock()) Remove(std::move(armed));
    };
    registration->AttackHandler = tower->OnTowerAttack.Subscribe(disarm);
    return disarm;
}

// Both outputs are zero whenever the result is false.
bool NextAttackExplosionService::TryGet(const TowerBase* tower, float& radius, float& damagePercent) const {
    radius = damagePercent = 0;
    const auto* found =
        tower && !registrations.empty() ? registrations.Find(tower->Object().InstanceId()) : nullptr;
    if (!found || (*found)->Tower != tower || !session_.IsCurrent(&tower->Object(), (*found)->Entity))
        return false;
    radius = (*found)->Radius;
    damagePercent = (*found)->DamagePercent;
    return true;
}

void NextAttackExplosionService::Release(const SceneObject* owner) {
    if (const auto* found = owner ? registrations.Find(owner->InstanceId()) : nullptr) Remove(*found);
}

// Takes the pointer by value, so the registration outlives its map entry until the callback has
// run.
void NextAttackExplosionService::Remove(std::shared_ptr<Registration> registration) {
    // Attack, disarm and Dispose may all arrive here, and only the first passes.
    if (std::exchange(registration->Removed, true)) return;
    // The slot is cleared only if it still holds this registration, so a newer arming under the
    // same id stays.
    if (const auto* held = registrations.Find(registration->Id); held && *held == registration)
        registrations.Remove(registration->Id);
    registration->AttackHandler.Disconnect();
    // Last, when the map and the subscription are already settled, so the callback may arm the
    // tower again unless the service has ended.
    if (registration->Released) registration->Released();
}

void NextAttackExplosionService::Dispose() {
    disposed = true;
    CombatCleanupBatch batch;
    // The map is emptied first, so callbacks can't change the entries being walked.
    for (const auto& entry : std::exchange(registrations, {})) batch.Run([&] { Remove(entry.second); });
    batch.ThrowIfFailed();
}

}  // namespace game
