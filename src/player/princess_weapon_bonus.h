#pragma once

#include "combat/unit_state/contributions/attribute_contribution_binding.h"
#include "core/prelude.h"

namespace game {

class TowerBase;
class WeaponBase;

// A bonus in percent on the attack of whatever the princess fights with: a plain weapon, or a tower in her
// hands. It follows her when she changes it, if it is set again.
class PrincessWeaponBonus {
public:
    // The first name is that of the bonus on a tower, the second that on a plain weapon.
    PrincessWeaponBonus(std::string_view towerRuleId, std::string_view weaponSourceKey);

    // The tower that she fights with: the one in a survivor's hands, or her weapon if that is a tower.
    static TowerBase* WeaponTower(const WeaponBase* weapon);

    void Set(float percent);
    void Clear();

private:
    void SetOnWeapon(WeaponBase* weapon, float percent);

    AttributeContributionBinding towerWeaponSource_;
    std::string weaponSourceKey_;
    Ref<WeaponBase> appliedWeapon_;
};

}  // namespace game
