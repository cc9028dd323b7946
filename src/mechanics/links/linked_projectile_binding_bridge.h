#pragma once

#include "core/prelude.h"

namespace game {

class GameplayCatalogSet;
class LinkedProjectileBindingService;

// The ability of linked shots is registered before the service that it calls exists: it reaches it through
// this.
class LinkedProjectileBindingBridge {
public:
    void Bind(LinkedProjectileBindingService* service) { service_ = service; }
    LinkedProjectileBindingService* Service() const { return service_; }

private:
    LinkedProjectileBindingService* service_ = nullptr;
};

struct LinkedAbilityRegistration {
    // UNBUILT: must register the ability that adds a tower's linked rules to its shots.
    static void RegisterProjectileAbility(GameplayCatalogSet&, LinkedProjectileBindingBridge&) {}
    // UNBUILT: must register the ability through which linked genes act in combat.
    static void RegisterCombatAbility(GameplayCatalogSet&) {}
};

}  // namespace game
