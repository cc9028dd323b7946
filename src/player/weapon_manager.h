#pragma once

#include "core/scene/singleton.h"

namespace game {

class ConnectorRuntimeService;
class ICheckpointSkillProgress;

// Holds the princess's weapon and its skill.
class WeaponManager : public Singleton<WeaponManager> {
public:
    // UNBUILT: take the weapon that the permanent progress names.
    void ResetSelectionFromMainSave() {}
    // UNBUILT: the id of the carried weapon; empty without one.
    std::string CurrentWeaponID() const { return {}; }
    // UNBUILT: the id of the carried weapon's own skill.
    std::string_view ActiveWeaponSkillId() const { return {}; }
    // UNBUILT: the carried weapon's skill, when it is the jack.
    ICheckpointSkillProgress* ActiveJackProgress() const { return nullptr; }
    // UNBUILT: show the weapon's skill and the survivor's among the player's skills.
    void SyncWeaponSkillInventoryItem() {}
    // UNBUILT: must give the princess her chosen weapon.
    void EquipWeaponForCombat() {}
    // UNBUILT: must hand the service to the weapon skills.
    void BindConnectorService(ConnectorRuntimeService*) {}
    // UNBUILT: must take it back.
    void UnbindConnectorService(ConnectorRuntimeService*) {}
};

}  // namespace game
