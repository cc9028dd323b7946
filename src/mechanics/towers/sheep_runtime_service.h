#pragma once

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"
#include "mechanics/links/linked_sheep_growth_service.h"
#include "mechanics/towers/lanolin_vial_service.h"
#include "mechanics/towers/sheep_damage_service.h"
#include "mechanics/towers/sheep_replacement_service.h"
#include "mechanics/towers/sheep_transform_hit_service.h"
#include "mechanics/towers/sheep_transform_request_service.h"
#include "mechanics/towers/sheep_weapon_rule_service.h"

namespace game {

// The services of the sheep weapon.
class SheepRuntimeService {
public:
    LinkedSheepGrowthService* LinkedSheepGrowth() { return &linkedSheepGrowth_; }
    SheepWeaponRuleService* SheepWeaponRules() { return &sheepWeaponRules_; }
    SheepDamageService* SheepDamage() { return &sheepDamage_; }
    SheepTransformHitService* SheepTransformHits() { return &sheepTransformHits_; }
    SheepReplacementService* SheepReplacement() { return &sheepReplacement_; }
    SheepTransformRequestService* SheepTransformRequests() { return &sheepTransformRequests_; }
    LanolinVialService* LanolinVial() { return &lanolinVial_; }

    // UNBUILT: must answer the weapon's passive ability.
    AbilityRuntimeId SheepWeaponAbilityId() const { return {}; }

private:
    LinkedSheepGrowthService linkedSheepGrowth_;
    SheepWeaponRuleService sheepWeaponRules_;
    SheepDamageService sheepDamage_;
    SheepTransformHitService sheepTransformHits_;
    SheepReplacementService sheepReplacement_;
    SheepTransformRequestService sheepTransformRequests_;
    LanolinVialService lanolinVial_;
};

}  // namespace game
