/*
 * Stores on a tower's registration the rules that shape its shots. ApplySource copies the rules of
 * a linked gene there, and SetDirectProviders sets the tower's own; both go through Bind, which
 * makes the registration and ensures the passive ability. When a shot is built, AppendProviders
 * passes its writers on to the projectile runtime service. The registry belongs to the host
 * services, so Dispose only sets a flag here and leaves the registry as it is.
 */
#include "mechanics/links/linked_projectile_binding_service.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/content/rules/lifesteal_stack_limit.h"
#include "combat/session/combat_host_services.h"
#include "combat/session/gameplay_entity_map.h"
#include "field/bullets/projectile_runtime_service.h"
#include "field/entities/tower_base.h"
#include "mechanics/links/linked_projectile_registry.h"

namespace game {

using Service = LinkedProjectileBindingService;

LinkedProjectileRegistry& Service::Registry() const {
    return *session_.services.LinkedProjectiles();
}

// Gives null while the session is inactive, which turns the callers that look up a target into
// calls without effect.
LinkedProjectileTargetRegistration* Service::FindTarget(const SceneObject* tower) const {
    return IsActive() ? Registry().FindTarget(tower) : nullptr;
}

// Goes full circle: from the system to its owner entity, to that entity's object, and back to the
// system that the session has for the object. A system that has been replaced arrives at its
// successor and fails.
bool Service::IsCurrentOwner(const AbilitySystemComponent* system) const {
    return IsActive() && system && system->IsOperational() &&
           session_.Find(session_.entityMap.TryGetObject(system->Owner())) == system;
}

// The registration is bound before the ability is tried, so it can remain in the registry even
// when this returns null.
LinkedProjectileRegistry::TargetPtr Service::Bind(SceneObject* tower, AbilitySystemComponent* system) {
    if (!tower || !IsCurrentOwner(system)) return nullptr;
    const auto target = Registry().BindTarget(*tower, system->Owner());
    return target->EnsureAbility(session_, *system, LinkedProjectileContent::PassiveAbilityAssetId,
                                 "投射物配置")
               ? target
               : nullptr;
}

void Service::RegisterSource(SceneObject* gene, EntityHandle entity, const LinkedProjectileRuleSet& rules) {
    if (disposed_ || !gene) return;
    session_.services.ProjectileRuntime()->PreloadResources(rules);
    Registry().RegisterSource(*gene, entity, rules);
}

void Service::RemoveSource(std::int32_t objectId) {
    if (!disposed_) Registry().RemoveSource(objectId);
}

bool Service::ContainsSource(std::int32_t objectId) const {
    return !disposed_ && Registry().HasLiveSource(objectId);
}

void Service::ApplySource(SceneObject* tower, AbilitySystemComponent* system, std::int32_t sourceId,
                          std::int32_t applicationCount) {
    const auto source = Registry().FindLiveSource(sourceId);
    const auto target = source ? Bind(tower, system) : nullptr;
    // Bind may set up the ability, so the source is looked up once more. Rules are copied only if
    // the registration is still the same one.
    if (!target || Registry().FindLiveSource(sourceId) != source) return;
    // Taking the old contributions away first makes a repeated call replace them instead of adding
    // to them. An application count of zero therefore only removes.
    target->RemoveSource(sourceId);
    // With three applications, an ordinary rule is added three times and one marked
    // applyOncePerSource once.
    for (std::int32_t application = 0; application < applicationCount; ++application)
        for (std::int32_t i = 0; i < source->Providers.count; ++i)
            if (const LinkedProjectileRule& rule = source->Providers.Get(i);
                application == 0 || !rule.applyOncePerSource) {
                auto given = LinkedProjectileContribution::From(rule, source->OwnerObject.Get());
                // Gets the total number of applications for each copy, not the number of the copy.
                LinkedProjectileMergeRules::Strengthen(given, applicationCount);
                target->AddContribution(sourceId, given);
            }
}

void Service::SetDirectProviders(TowerBase* tower, AbilitySystemComponent* system,
                                 const LinkedProjectileRuleSet& rules) {
    const auto target = Bind(tower ? &tower->Object() : nullptr, system);
    if (!target) return;
    target->DirectProviders = rules;
    target->RefreshBalloonAttack();
    session_.services.ProjectileRuntime()->PreloadResources(rules);
}

// The rules are emptied before the magnitude is set, so the balloon attack is refreshed in
// SetDirectTagMagnitude after both are gone.
void Service::ClearDirectProviders(SceneObject* tower) {
    if (auto* target = FindTarget(tower)) target->DirectProviders = {};
    SetDirectTagMagnitude(tower, 0);
}

void Service::SetDirectTagMagnitude(const SceneObject* tower, float magnitude) {
    auto* target = FindTarget(tower);
    if (!target) return;
    target->DirectTagMagnitude = magnitude;
    target->RefreshBalloonAttack();
}

// Adds up the values of the tower's own life steal rules. The sum is made in 64 bits and clamped
// after each rule, so large values can't overflow. Without a target the result is 0.
std::int32_t Service::GetDirectLifeStealStack(const TowerBase* tower) const {
    const auto* target = FindTarget(tower ? &tower->Object() : nullptr);
    std::int32_t stacks = 0;
    for (std::int32_t i = 0; target && i < target->DirectProviders.count; ++i)
        if (const LinkedProjectileRule& rule = target->DirectProviders.Get(i);
            rule.kind == LinkedProjectileRuleKind::LifeSteal)
            stacks = LifestealStackLimit::Clamp(std::int64_t{stacks} + rule.value);
    return stacks;
}

void Service::AppendProviders(EntityHandle tower, ProjectileEffectSpecWriter*& effects,
                              ProjectileHitRuleWriter& rules,
                              ProjectileSpawnModifierWriter& modifiers) const {
    session_.services.ProjectileRuntime()->Append(tower, effects, rules, modifiers);
}

}  // namespace game
