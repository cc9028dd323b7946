#pragma once

#include "core/prelude.h"

#include <memory>

namespace game {

class GameplayCatalogSet;
class LinkedProjectileBindingService;

// The abilities of linked units are registered before the session that they call exists: they reach it
// through this.
class LinkedProjectileBindingBridge {
public:
    void Bind(LinkedProjectileBindingService* bindings) { bindings_ = bindings; }
    LinkedProjectileBindingService* Capture() const { return bindings_; }

private:
    LinkedProjectileBindingService* bindings_ = nullptr;
};

struct LinkedAbilityRegistration {
    // The passive ability of linked shots, then that of linked combat rules.
    static void Register(GameplayCatalogSet& catalogs,
                         const std::shared_ptr<const LinkedProjectileBindingBridge>& bridge);
};

}  // namespace game
