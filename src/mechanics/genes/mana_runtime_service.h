#pragma once

#include "core/prelude.h"
#include "mechanics/genes/mana_gene_runtime_service.h"
#include "mechanics/genes/mana_mechanic_runtime_service.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/genes/mana_weapon_runtime_service.h"

#include <cstdint>

namespace game {

class TowerBase;
struct ManaCatalog;
struct ManaGeneRuntimeDefinitions;

// The mana services of a session.
class ManaRuntimeService {
public:
    // UNBUILT: must keep the services and hooks that the session hands in.
    template <class... Dependencies>
    explicit ManaRuntimeService(Dependencies&&...) {}

    ManaResourceService* ManaResources() { return &manaResources_; }
    ManaWeaponRuntimeService* ManaWeapons() { return &manaWeapons_; }
    ManaMechanicRuntimeService* ManaMechanics() { return &manaMechanics_; }
    ManaGeneRuntimeService* ManaGenes() { return &manaGenes_; }

    // UNBUILT: must start the resource, weapon and mechanic services.
    void InitializeManaGameplay(const ManaCatalog&) {}
    // UNBUILT: must start the gene service.
    void InitializeManaGeneGameplay(const ManaGeneRuntimeDefinitions&) {}
    // UNBUILT: must forget the unit's weapon and mechanic.
    void OnManaGameplayEntityReleased(std::int32_t /*objectId*/) {}
    // UNBUILT: must forget the gene and its links.
    void OnManaGeneGameplayEntityReleased(std::int32_t /*objectId*/, bool /*forget*/) {}
    // UNBUILT: must stop the gene service.
    void ShutdownManaGeneGameplay() {}
    // UNBUILT: must stop the others.
    void ShutdownManaGameplay() {}
    // UNBUILT: must reset the tower's mana state.
    void PrepareManaTowerForReload(TowerBase*) {}
    // UNBUILT: must find the neighbours that share the tower's mana.
    void RefreshManaAdjacentRecipients(TowerBase*) {}
    // UNBUILT: must take up a restored tower's mana.
    void NotifyManaTowerRestored(TowerBase*) {}

private:
    ManaResourceService manaResources_;
    ManaWeaponRuntimeService manaWeapons_;
    ManaMechanicRuntimeService manaMechanics_;
    ManaGeneRuntimeService manaGenes_;
};

}  // namespace game
