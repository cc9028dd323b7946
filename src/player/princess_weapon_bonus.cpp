/*
 * Puts one attack bonus on either the tower or the plain weapon that the main player fights with.
 * Set looks up the current weapon at each call and clears the side that it does not use, so the
 * two never hold the bonus together.
 */
#include "player/princess_weapon_bonus.h"

#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "player/weapon_base.h"
#include "run/modes/survivor_weapon_slot.h"

namespace game {

PrincessWeaponBonus::PrincessWeaponBonus(std::string_view towerRuleId, std::string_view weaponSourceKey)
    : towerWeaponSource_(towerRuleId, EUnitProperty::Atk, EPropertyBonusType::Percent, "Primary"),
      weaponSourceKey_(weaponSourceKey) {}

TowerBase* PrincessWeaponBonus::WeaponTower(const WeaponBase* weapon) {
    // Survivor mode ignores the weapon passed in and asks the slot.
    if (!SurvivorWeaponSlot::IsSurvivorMode()) return weapon ? weapon->TryGet<TowerBase>() : nullptr;
    const SurvivorWeaponSlot* slot = SurvivorWeaponSlot::Current();
    return slot ? slot->HeldTower() : nullptr;
}

void PrincessWeaponBonus::Set(float percent) {
    const PlayerController* player = PlayerController::MainPlayer();
    WeaponBase* weapon = player ? player->Object().TryGetBelow<WeaponBase>() : nullptr;
    if (const TowerBase* tower = WeaponTower(weapon)) {
        towerWeaponSource_.Set(tower, percent);
        SetOnWeapon(nullptr, 0);
    } else {
        towerWeaponSource_.Clear();
        SetOnWeapon(weapon, percent);
    }
}

void PrincessWeaponBonus::Clear() {
    towerWeaponSource_.Clear();
    SetOnWeapon(nullptr, 0);
}

void PrincessWeaponBonus::SetOnWeapon(WeaponBase* weapon, float percent) {
    // Must run before appliedWeapon_ is overwritten, or the old weapon would keep its bonus.
    // Setting the same weapon again skips the removal and only updates the percentage.
    if (appliedWeapon_ && appliedWeapon_.Get() != weapon)
        appliedWeapon_->RemoveAttackContribution(weaponSourceKey_);
    appliedWeapon_ = weapon;
    if (weapon) weapon->SetAttackPercentContribution(weaponSourceKey_, percent);
}

}  // namespace game
