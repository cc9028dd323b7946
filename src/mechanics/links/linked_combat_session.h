#pragma once

#include "engine/base/function_ref.h"
#include "engine/base/ordered_set.h"
#include "mechanics/links/linked_combat_registry.h"

namespace game {

class LevelManager;
class LinkedCombatSession;

// Turns a link into contributions, and gives the unit the ability through which it hears that a combat
// starts.
class LinkedCombatBindingService {
public:
    explicit LinkedCombatBindingService(LinkedCombatSession& owner) : owner_(owner) {}
    // Replaces what this gene has given the unit before with so many copies of each of its rules.
    void Apply(SceneObject* unit, AbilitySystemComponent* system, std::int32_t sourceId,
               std::int32_t applicationCount);

private:
    LinkedCombatSession& owner_;
};

// The armor that linked genes give when a combat starts.
class LinkedCombatArmorService {
public:
    explicit LinkedCombatArmorService(LinkedCombatSession& owner) : owner_(owner) {}
    // Tells each unit's ability, which answers with ApplyTarget.
    void Dispatch();
    void ApplyTarget(EntityHandle entity);

private:
    LinkedCombatSession& owner_;
};

// The mana that linked genes give as time passes, for kills, and for frozen enemies.
class LinkedCombatManaService {
public:
    explicit LinkedCombatManaService(LinkedCombatSession& owner) : owner_(owner) {}
    void Tick(float deltaSeconds, bool isInCombat);
    void OnEnemyFrozen(const EnemyBase& enemy);
    void OnEnemyKilled(std::int32_t killerId);
    void ForgetFrozenEnemies() { frozenEnemies_.clear(); }

private:
    using AmountDue = FunctionRef<std::int32_t(const LinkTarget&, LinkedCombatContribution&)>;
    void DispatchLinkedManaEvent(LinkedCombatTrigger trigger, AmountDue amountDue);

    LinkedCombatSession& owner_;
    // In this fight.
    OrderedSet<EntityHandle> frozenEnemies_;
};

// Passes the events of the level and of enemies on to the services.
class LinkedCombatEventBinding : public Receiver {
public:
    explicit LinkedCombatEventBinding(LinkedCombatSession& owner);
    LevelManager* Level() const { return level_.Get(); }
    void BindLevel(LevelManager* level);
    void UnbindLevel();
    void Dispose();

private:
    void OnKilled(EnemyBase* enemy, std::int32_t killerId);

    LinkedCombatSession& owner_;
    Ref<LevelManager> level_;
    SubscriptionBag levelEvents_;
    Subscription freezes_;
};

// What linked genes do for their neighbours in combat.
class LinkedCombatSession {
public:
    static constexpr std::int32_t CombatStartEventId = 1195593043;

    const StatusSession& Session;
    LinkedCombatRegistry Registry{Session};
    LinkedCombatBindingService Bindings{*this};
    LinkedCombatArmorService Armor{*this};
    LinkedCombatManaService Mana{*this};
    LinkedCombatEventBinding Events{*this};

    explicit LinkedCombatSession(const StatusSession& session) : Session(session) {}
    bool IsActive() const { return !disposed_ && Session.isActive(); }
    void BindLevel(LevelManager* level);
    void RegisterSource(SceneObject* gene, EntityHandle entity, const LinkedCombatRuleSet& rules);
    void RemoveSource(std::int32_t objectId) { Registry.RemoveSource(objectId); }
    void ReleaseEntity(std::int32_t objectId, bool forgetReusableState) {
        Registry.ReleaseEntity(objectId, forgetReusableState);
    }
    void Apply(SceneObject* unit, AbilitySystemComponent* system, std::int32_t sourceId,
               std::int32_t applicationCount);
    void Tick(float deltaSeconds);
    void Dispose();

private:
    bool disposed_ = false;
};

}  // namespace game
