/*
 * Owns the sheep services of a session and hands them out by pointer, along with the session, the
 * definitions and the questions they share. Services that need one another go through their
 * reference to this object, as a hit does on its way to the request service. The integration is a
 * friend because it alone sets definitions_ and isInitialized_.
 */
#pragma once

#include "mechanics/links/linked_sheep_growth_service.h"
#include "mechanics/towers/lanolin_vial_service.h"
#include "mechanics/towers/sheep_catalog_definitions.h"
#include "mechanics/towers/sheep_damage_service.h"
#include "mechanics/towers/sheep_kill_growth_service.h"
#include "mechanics/towers/sheep_replacement_service.h"
#include "mechanics/towers/sheep_transform_hit_service.h"
#include "mechanics/towers/sheep_transform_request_service.h"
#include "mechanics/towers/sheep_weapon_rule_service.h"

namespace game {

class EntityWithData;
struct StatusSession;

// The sheep services of one combat session. They act only between the integration's Initialize and Dispose.
class SheepRuntimeService {
public:
    // Services get *this while it is still being built, so their constructors may keep the
    // reference but must not call through it.
    SheepRuntimeService(const StatusSession& session,
                        SheepTransformRequestService::ResolveSource resolveSource)
        : session_(session), sheepTransformRequests_(*this, std::move(resolveSource)) {}
    // The services of a copy would go on referring to the first runtime.
    SheepRuntimeService(const SheepRuntimeService&) = delete;
    SheepRuntimeService& operator=(const SheepRuntimeService&) = delete;

    PendingSheepTransformQueue* PendingSheepTransforms() { return &pendingSheepTransforms_; }
    SheepTransformRequestService* SheepTransformRequests() { return &sheepTransformRequests_; }
    SheepReplacementService* SheepReplacement() { return &sheepReplacement_; }
    SheepTransformHitService* SheepTransformHits() { return &sheepTransformHits_; }
    SheepWeaponRuleService* SheepWeaponRules() { return &sheepWeaponRules_; }
    SheepDamageService* SheepDamage() { return &sheepDamage_; }
    // The qualifier is needed, since inside this class the method's name hides that of the type.
    game::BombSheepRegistry* BombSheepRegistry() { return &bombSheepRegistry_; }
    BombSheepInfectionService* BombSheepInfection() { return &bombSheepInfection_; }
    BombSheepExplosionService* BombSheepExplosion() { return &bombSheepExplosion_; }
    SheepKillGrowthService* SheepKillGrowth() { return &sheepKillGrowth_; }
    LinkedSheepGrowthService* LinkedSheepGrowth() { return &linkedSheepGrowth_; }
    LanolinVialService* LanolinVial() { return &lanolinVial_; }
    // Gives the default id before Initialize and after Dispose, when the definitions are empty.
    AbilityRuntimeId SheepWeaponAbilityId() const { return definitions_.SheepWeaponAbilityId; }

    // ---- what the services share

    const StatusSession& Session() const { return session_; }
    const SheepCatalogDefinitions& Definitions() const { return definitions_; }
    bool IsActive() const;
    // The services are active, and the unit has a living entity.
    bool IsInPlay(const EntityWithData* unit) const;
    // It is a sheep, or is about to be one.
    bool IsSheep(const EnemyBase* enemy);

private:
    friend class SheepRuntimeIntegrationService;

    // Held by reference, so the session must outlive this object.
    const StatusSession& session_;
    SheepCatalogDefinitions definitions_;
    // Only half of IsActive: the session's own isActive must agree.
    bool isInitialized_ = false;

    // Begin adds to this queue, Tick takes from it and the integration cancels in it. An object id
    // has one entry at most.
    PendingSheepTransformQueue pendingSheepTransforms_;
    SheepTransformRequestService sheepTransformRequests_;
    SheepReplacementService sheepReplacement_{*this};
    SheepTransformHitService sheepTransformHits_{*this};
    SheepWeaponRuleService sheepWeaponRules_{*this};
    SheepDamageService sheepDamage_{*this};
    game::BombSheepRegistry bombSheepRegistry_;
    BombSheepInfectionService bombSheepInfection_{*this};
    BombSheepExplosionService bombSheepExplosion_{*this};
    SheepKillGrowthService sheepKillGrowth_{*this};
    // This service and the vial's get no runtime to ask, so the integration checks IsActive before
    // it reports a death to them.
    LinkedSheepGrowthService linkedSheepGrowth_;
    LanolinVialService lanolinVial_;
};

}  // namespace game
