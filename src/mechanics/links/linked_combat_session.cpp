/*
 * Turns links into armor when a combat starts and into mana while it runs. Apply stores a gene's
 * rules on a unit through the registry; the event binding then passes level and enemy events to
 * the armor and mana services, which look for contributions of the fitting kind. Armor goes by way
 * of an event to each unit, and ApplyTarget does the giving. Since giving armor or mana can set
 * off listeners, both services work on copies and ask again whether the session is active. Dispose
 * ends the events before it clears the registry.
 */
#include "mechanics/links/linked_combat_session.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/combat_host_services.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/freezing_service.h"
#include "core/events/events_manager.h"
#include "engine/base/scratch_list.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/towers/ice_cream_armor_rule.h"
#include "mechanics/towers/sheep_runtime_service.h"
#include "run/loop/level_manager.h"

namespace game {

using enum LinkedCombatTrigger;

void LinkedCombatBindingService::Apply(SceneObject* unit, AbilitySystemComponent* system,
                                       std::int32_t sourceId, std::int32_t applicationCount) {
    LinkedCombatRegistry& registry = owner_.Registry;
    const auto source = registry.FindLiveSource(sourceId);
    // The system must be the one that the session has for this unit now, so a link that names a
    // replaced system is ignored.
    if (!owner_.IsActive() || !source || !system || owner_.Session.Find(unit) != system) return;
    const auto target = registry.BindTarget(*unit, system->Owner());
    // The source is looked up again after EnsureAbility and compared by pointer. A gene that was
    // removed or registered anew in the meantime must not give rules from its old registration.
    if (!target->EnsureAbility(owner_.Session, *system, LinkedCombatContent::PassiveAbilityAssetId,
                               "链接战斗事件") ||
        registry.FindLiveSource(sourceId) != source)
        return;
    registry.SetContributions(*target, *source, applicationCount);
}

// ---- armor

void LinkedCombatArmorService::Dispatch() {
    // The entities are collected before the first event goes out, because the answers give armor,
    // and its listeners may change the map of targets during the walk.
    const ScratchList<EntityHandle> entities;
    for (const auto& [id, target] : owner_.Registry.Targets())
        if (!target->Contributions.empty() && owner_.Registry.IsCurrentTarget(*target))
            entities->push_back(target->Entity);
    for (const EntityHandle entity : entities) {
        GameplayEvent event;
        event.customEventId = LinkedCombatSession::CombatStartEventId;
        event.source = event.target = entity;
        // Asked before each event, since the answer to an earlier one may have ended the session.
        if (owner_.IsActive()) owner_.Session.world.SendEvent(entity, event);
    }
}

void LinkedCombatArmorService::ApplyTarget(EntityHandle entity) {
    const LinkedCombatRegistry& registry = owner_.Registry;
    const CombatHostServices& services = owner_.Session.services;
    // The shared pointer keeps the registration alive even if a listener removes it from the
    // registry during the loop.
    const auto target = registry.FindTarget(owner_.Session.entityMap.TryGetObject(entity));
    if (!target) return;
    // Gaining armor has listeners, which may change the links or remove the unit.
    for (const LinkedCombatContribution& one : std::vector(target->Contributions)) {
        // The loop runs over a copy, so each round checks that the world still matches it. If the
        // unit has gone or has another entity, the rest is given up; if only the source has gone,
        // that one contribution is skipped.
        if (!owner_.IsActive() || !registry.IsCurrentTarget(*target) || target->Entity != entity) return;
        const auto source = registry.FindLiveSource(one.sourceId);
        auto* unit = target->OwnerObject->TryGet<FieldItem>();
        if (!source || !unit) continue;
        if (one.rule.kind == LanolinArmorOnCombatStart) {
            unit->AddArmor(services.SheepRuntime()->LanolinVial()->ResolveCombatStartArmor(
                source->OwnerObject.Get(), one.rule.value));
        } else if (one.rule.kind == ArmorOnCombatStart) {
            const float multiplier = services.IceCreamArmor()->Multiplier();
            unit->AddArmor(one.rule.usesIceCreamMultiplier
                               ? IceCreamGameplayRules::ResolveCombatStartArmor(one.rule.value, multiplier)
                               : one.rule.value);
        }
    }
}

// ---- mana

// All awards are collected before the first is given, since mana has listeners too.
void LinkedCombatManaService::DispatchLinkedManaEvent(LinkedCombatTrigger trigger, AmountDue amountDue) {
    // Holds the object and the entity itself, so an award doesn't depend on the target's
    // registration still being there when it is given.
    struct LinkedManaAward {
        Ref<SceneObject> TargetObject;
        EntityHandle Entity;
        std::int32_t Amount;
    };
    if (!owner_.IsActive()) return;
    const LinkedCombatRegistry& registry = owner_.Registry;
    const ScratchList<LinkedManaAward> awards;
    for (const auto& [id, target] : registry.Targets())
        for (LinkedCombatContribution& one : target->Contributions) {
            if (one.rule.kind != trigger || one.rule.value <= 0) continue;
            if (!registry.IsCurrentTarget(*target) || !registry.IsCurrentSource(one)) continue;
            // The callback may advance a timer or a counter, so it comes after the checks: a
            // contribution with a stale target or source makes no progress. An amount of zero
            // means that nothing is due yet.
            if (const std::int32_t amount = amountDue(*target, one); amount > 0)
                awards->push_back({target->OwnerObject, target->Entity, amount});
        }
    // If an award ends the session, those after it are dropped, although their timers and counters
    // have already moved on.
    for (const LinkedManaAward& award : awards)
        if (owner_.IsActive())
            owner_.Session.services.ManaResources()->AddMana(award.TargetObject.Get(), award.Entity,
                                                             award.Amount);
}

void LinkedCombatManaService::Tick(float deltaSeconds, bool isInCombat) {
    // Outside a combat the timers stand still; they go back to zero when the level reports the end
    // of the combat.
    if (deltaSeconds <= 0 || !isInCombat) return;
    DispatchLinkedManaEvent(ManaOnCombatInterval, [&](const LinkTarget&, LinkedCombatContribution& one) {
        return one.AdvanceInterval(deltaSeconds);
    });
}

// Guns that freeze renew the frost with every hit, so an enemy counts only once.
void LinkedCombatManaService::OnEnemyFrozen(const EnemyBase& enemy) {
    // Add fails for an entity that is already in the set. The set is emptied at the end of the
    // combat, after which the same entity can count again.
    if (!frozenEnemies_.Add(enemy.CombatEntity())) return;
    DispatchLinkedManaEvent(ManaOnEnemyFrozen,
                            [](const LinkTarget&, LinkedCombatContribution& one) { return one.rule.value; });
}

void LinkedCombatManaService::OnEnemyKilled(std::int32_t killerId) {
    DispatchLinkedManaEvent(ManaOnOwnerKill, [&](const LinkTarget& target, LinkedCombatContribution& one) {
        const auto* tower = target.OwnerObject->TryGet<TowerBase>();
        // The killer is matched by the entity id in the tower's persistence, not by the instance
        // id under which the registry knows the unit. Other targets return 0 without calling
        // AdvanceKill, so their counters don't move.
        return tower && tower->Persistence()->EntityID() == killerId ? one.AdvanceKill() : 0;
    });
}

// ---- events

LinkedCombatEventBinding::LinkedCombatEventBinding(LinkedCombatSession& owner) : owner_(owner) {
    freezes_ = owner.Session.services.Freezing()->EnemyFrozen.Subscribe(
        this, [this](EnemyBase* enemy, bool /*fromWaterPuddle*/) { owner_.Mana.OnEnemyFrozen(*enemy); });
    // Dispose has to remove this listening with the same receiver and method, whereas the freeze
    // subscription is ended through its handle.
    EventsManager::AddEventListening<EventType::T2_OnEnemyDeadIndividual>(
        this, &LinkedCombatEventBinding::OnKilled);
}

void LinkedCombatEventBinding::OnKilled(EnemyBase* /*enemy*/, std::int32_t killerId) {
    owner_.Mana.OnEnemyKilled(killerId);
}

void LinkedCombatEventBinding::BindLevel(LevelManager* level) {
    // RegisterSource and Apply come here each time, so the usual call finds the level already
    // bound and leaves its subscriptions alone.
    if (level_.Get() == level) return;
    // The subscriptions are collected in a bag, so the old ones must go first; otherwise the
    // former level would go on triggering armor.
    UnbindLevel();
    level_ = level;
    if (!level) return;
    levelEvents_ += level->OnCombatStart.Subscribe(this, [this] { owner_.Armor.Dispatch(); });
    levelEvents_ += level->OnCombatEnd.Subscribe(this, [this] {
        owner_.Registry.ResetIntervals();
        owner_.Mana.ForgetFrozenEnemies();
    });
}

void LinkedCombatEventBinding::UnbindLevel() {
    levelEvents_.Clear();
    level_ = nullptr;
}

void LinkedCombatEventBinding::Dispose() {
    UnbindLevel();
    freezes_.Disconnect();
    EventsManager::RemoveEvent<EventType::T2_OnEnemyDeadIndividual>(this,
                                                                    &LinkedCombatEventBinding::OnKilled);
}

// ---- the bundle

void LinkedCombatSession::BindLevel(LevelManager* level) {
    // Dispose does its work only once, so a level bound after it would keep its subscriptions with
    // nothing left to end them.
    if (!disposed_) Events.BindLevel(level);
}

void LinkedCombatSession::RegisterSource(SceneObject* gene, EntityHandle entity,
                                         const LinkedCombatRuleSet& rules) {
    if (disposed_ || !gene) return;
    Registry.RegisterSource(*gene, entity, rules);
    // A level may not exist yet when the session is made, so each registration and each link looks
    // for it again.
    BindLevel(LevelManager::TryGetExisting());
}

void LinkedCombatSession::Apply(SceneObject* unit, AbilitySystemComponent* system, std::int32_t sourceId,
                                std::int32_t applicationCount) {
    Bindings.Apply(unit, system, sourceId, applicationCount);
    if (IsActive()) BindLevel(LevelManager::TryGetExisting());
}

void LinkedCombatSession::Tick(float deltaSeconds) {
    // Without a bound level this counts as being out of combat, and no time is added.
    Mana.Tick(deltaSeconds, Events.Level() && Events.Level()->State() == LevelState::Combat);
}

void LinkedCombatSession::Dispose() {
    // The flag is set before the teardown, so calls that come in during it find the session
    // inactive. A second call returns here.
    if (std::exchange(disposed_, true)) return;
    // The events end first, so none of them reaches the services while the registry is being
    // emptied.
    Events.Dispose();
    Registry.Clear();
}

}  // namespace game
