/*
 * Lets what is linked to a unit act through the unit's ability system. Two passive abilities are
 * registered in the catalogs: one answers the building of a projectile, the other the start of a
 * combat. Both ask the bridge for the binding service at the moment of the event and do nothing if
 * there is none or if it no longer knows the owner. A link target then gets such an ability
 * granted by asset id, so registration has to come before the grant.
 */
#include "mechanics/links/link_sources.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/ability.h"
#include "combat/ability_system/definitions/ability_definition.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/combat_host_services.h"
#include "combat/statuses/passive_ability_grant.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/bullets/projectile_hit_rule.h"
#include "mechanics/links/linked_combat_session.h"
#include "mechanics/links/linked_projectile_binding_bridge.h"
#include "mechanics/links/linked_projectile_binding_service.h"

namespace game {

namespace {

// Adds what is linked to a tower to each shot that it builds.
class LinkedProjectileProvidersPassiveAbility final : public GameplayEventAbility {
public:
    explicit LinkedProjectileProvidersPassiveAbility(
        std::shared_ptr<const LinkedProjectileBindingBridge> bridge)
        : GameplayEventAbility(GameplayEventType::ProjectileBuilding), bridge_(std::move(bridge)) {}

    void ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) override {
        // Captured anew for each event instead of being stored, because the service may have gone
        // or changed since the ability was registered. Both writers must be present too, as they
        // are dereferenced in the call.
        const LinkedProjectileBindingService* bindings = bridge_->Capture();
        ProjectileHitRuleWriter* rules = ProjectileHitRuleWriter::Of(event);
        ProjectileSpawnModifierWriter* modifiers = ProjectileSpawnModifierWriter::Of(event);
        if (bindings && bindings->IsCurrentOwner(&owner) && rules && modifiers)
            bindings->AppendProviders(owner.Owner(), event.projectileEffects, *rules, *modifiers);
    }

private:
    std::shared_ptr<const LinkedProjectileBindingBridge> bridge_;
};

// Gives a unit the armor of its linked genes when a combat starts.
class LinkedCombatProvidersPassiveAbility final : public GameplayEventAbility {
public:
    explicit LinkedCombatProvidersPassiveAbility(std::shared_ptr<const LinkedProjectileBindingBridge> bridge)
        : GameplayEventAbility(GameplayEventType::Custom, LinkedCombatSession::CombatStartEventId),
          bridge_(std::move(bridge)) {}

    void ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& /*event*/) override {
        if (const LinkedProjectileBindingService* bindings = bridge_->Capture();
            bindings && bindings->IsCurrentOwner(&owner))
            bindings->Session().services.LinkedCombat()->Armor.ApplyTarget(owner.Owner());
    }

private:
    std::shared_ptr<const LinkedProjectileBindingBridge> bridge_;
};

void RegisterPassive(GameplayCatalogSet& catalogs, const char* assetId,
                     std::shared_ptr<GameplayAbility> logic) {
    const GameplayAbilityDefinitionBuilder builder{.assetId = assetId,
                                                   .executionPolicy = GameplayAbilityExecutionPolicy::Passive,
                                                   .logic = std::move(logic)};
    catalogs.abilities.Register(builder.Build());
}

}  // namespace

void LinkedAbilityRegistration::Register(GameplayCatalogSet& catalogs,
                                         const std::shared_ptr<const LinkedProjectileBindingBridge>& bridge) {
    RegisterPassive(catalogs, LinkedProjectileContent::PassiveAbilityAssetId,
                    std::make_shared<LinkedProjectileProvidersPassiveAbility>(bridge));
    RegisterPassive(catalogs, LinkedCombatContent::PassiveAbilityAssetId,
                    std::make_shared<LinkedCombatProvidersPassiveAbility>(bridge));
}

// Returns true only if the target ends up holding a valid ability on this system. Calling it again
// is harmless: a handle that is still valid is kept and nothing is granted twice.
bool LinkTarget::EnsureAbility(const StatusSession& session, AbilitySystemComponent& system,
                               std::string_view assetId, std::string_view displayName) {
    // A copy, so that the checks after the grant can tell whether the target has been bound to
    // another entity meanwhile.
    const EntityHandle entity = Entity;
    const auto isSameUnit = [&] { return system.IsOperational() && system.Owner() == entity; };
    const auto isStillBound = [&] {
        return session.isActive() && OwnerObject && isSameUnit() && Entity == entity;
    };
    if (!isStillBound()) return false;
    if (system.IsAbilityHandleValid(Ability)) return true;
    // Holds the system alive through the grant, even if code that runs during it drops the last
    // other reference.
    const auto held = system.shared_from_this();
    AbilityHandle granted;
    if (!PassiveAbilityGrant::TryGrant(system, session.world.Catalogs().abilities.Resolve(assetId),
                                       session.SourceOf(entity), displayName, granted))
        return false;
    // The grant may have run other code, so everything is checked again: the session may have
    // ended, the unit changed, or a nested call already stored a valid handle.
    if (isStillBound() && !system.IsAbilityHandleValid(Ability)) {
        Ability = granted;
        return true;
    }
    // The new ability wasn't stored, so it is taken back and doesn't stay on the unit unowned.
    // This is done only while the system still belongs to the same unit.
    if (isSameUnit()) system.RemoveAbility(granted);
    return false;
}

}  // namespace game
