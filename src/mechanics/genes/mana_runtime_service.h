/*
 * Gathers the mana services of one session behind a single object, so that they share its session
 * reference and one shutdown. Callers either fetch a service and work with it or use the
 * forwarding calls here. Gene gameplay has a start and a stop of its own, but the general shutdown
 * ends the gene runtime too. The receiver at the end passes the building of a unit's projectiles
 * on to the projectile runtime, until it is disposed.
 */
#pragma once

#include <cstdint>
#include <optional>

#include "combat/ability_system/events/event_router.h"
#include "core/prelude.h"
#include "core/vocabulary/unit_property.h"
#include "mechanics/genes/mana_catalog.h"
#include "mechanics/genes/mana_gene_runtime_service.h"
#include "mechanics/genes/mana_mechanic_runtime_service.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/genes/mana_weapon_runtime_service.h"

namespace game {

class ProjectileRuntimeService;

// The mana services of a session. They live as long as it does, and act between its start and its end.
class ManaRuntimeService {
public:
    explicit ManaRuntimeService(const StatusSession& session)
        : session_(session),
          manaResources_(session),
          manaWeapons_(session),
          manaMechanics_(session),
          manaGenes_(session) {}

    ManaResourceService* ManaResources() { return &manaResources_; }
    ManaWeaponRuntimeService* ManaWeapons() { return &manaWeapons_; }
    ManaMechanicRuntimeService* ManaMechanics() { return &manaMechanics_; }
    ManaGeneRuntimeService* ManaGenes() { return &manaGenes_; }
    // The reference stays good for the life of this object, but what it shows is replaced by
    // initialization and reset by shutdown; copy an id that must outlast either.
    const ManaCatalog& ManaDefinitions() const { return manaDefinitions_; }
    bool IsSessionCurrent() const { return session_.isActive(); }

    void InitializeManaGameplay(const ManaCatalog& catalog);
    void ShutdownManaGameplay();
    // Call this after InitializeManaGameplay: that one begins with a full shutdown, which would
    // end gene gameplay started before it.
    void InitializeManaGeneGameplay(const ManaGeneRuntimeDefinitions& definitions) {
        manaGenes_.InitializeManaGeneGameplay(definitions);
    }
    void ShutdownManaGeneGameplay() { manaGenes_.ShutdownManaGeneGameplay(); }

    void RefreshManaAdjacentRecipients(TowerBase* tower);
    void PrepareManaTowerForReload(TowerBase* tower);
    void NotifyManaTowerRestored(TowerBase* tower) { manaWeapons_.NotifyManaTowerRestored(tower); }
    void OnManaGameplayEntityReleased(std::int32_t objectId);
    void OnManaGeneGameplayEntityReleased(std::int32_t objectId, bool forgetReusableState) {
        manaGenes_.OnManaGeneGameplayEntityReleased(objectId, forgetReusableState);
    }

    // Each is empty for a tower that has no such value.
    std::optional<float> TryGetManaThresholdBonus(const TowerBase* tower, EUnitProperty property) const;
    std::optional<std::int32_t> TryGetManaOrbitExtraTrackBonus(const TowerBase* tower) const {
        return manaMechanics_.TryGetManaOrbitExtraTrackBonus(tower);
    }
    std::optional<float> TryGetManaTemporaryWeight(const TowerBase* tower) const {
        return manaMechanics_.TryGetManaTemporaryWeight(tower);
    }
    bool TryRestoreManaOrbitExtraTrackBonus(TowerBase* tower, std::int32_t bonus) {
        return manaMechanics_.TryRestoreManaOrbitExtraTrackBonus(tower, bonus);
    }

private:
    // Held by reference here and given to each service, so the session must outlive this object.
    const StatusSession& session_;
    ManaCatalog manaDefinitions_;
    ManaResourceService manaResources_;
    ManaWeaponRuntimeService manaWeapons_;
    ManaMechanicRuntimeService manaMechanics_;
    ManaGeneRuntimeService manaGenes_;
};

// Lets a mana tower or mana weapon add its rules to each shot that it builds.
class ManaProjectileEventReceiver final : public IGameplayEventReceiver {
public:
    ManaProjectileEventReceiver(ProjectileRuntimeService* projectileRuntime, EntityHandle entity,
                                bool isWeapon)
        : projectileRuntime_(projectileRuntime), entity_(entity), isWeapon_(isWeapon) {}

    void ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) override;
    // A receiver that is still registered after this ignores what it hears, since the null pointer
    // fails the first test in ReceiveGameplayEvent.
    void Dispose() { projectileRuntime_ = nullptr; }

private:
    ProjectileRuntimeService* projectileRuntime_;
    EntityHandle entity_;
    bool isWeapon_;
};

}  // namespace game
