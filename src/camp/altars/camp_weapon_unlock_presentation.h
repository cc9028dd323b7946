#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

class WeaponStand;

// UNBUILT: must show the blacksmith forging a weapon, and its arrival on an altar.
class CampWeaponUnlockPresentation : public Component {
public:
    static bool TryPlay(const std::string& /*weaponId*/, class CollectionUnlockPanel*) { return false; }
};

class CampAltarRepairPresentation : public Component {
public:
    // UNBUILT: must take the crystals, and show the restorer mending the altar.
    bool TryPlay(WeaponStand*) { return false; }
};

}  // namespace game
