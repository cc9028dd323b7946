/*
 * Appends a fight's state to the caller's list as bare numbers that only their position tells
 * apart, so two fights compare only when both note the same things in the same order.
 */
#include "testing/fight_outcome.h"

#include "economy/storage_box_controller.h"
#include "economy/virtual_coin_manager.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/field_item.h"
#include "mechanics/weight/weight_manager.h"
#include "testing/play_enemies.h"

namespace game {

void NoteField(std::span<const Ref<FieldItem>> items, FightOutcome& outcome) {
    // The fold pushes its values from left to right.
    const auto note = [&](auto... values) { (outcome.push_back(static_cast<double>(values)), ...); };
    for (const EnemyBase* enemy : EnemiesOnField())
        note(enemy->Health(), enemy->Transform().Position().x, enemy->Transform().Position().y);
    // An empty reference or an item without unit state adds nothing, which shortens the list by
    // two numbers.
    for (const Ref<FieldItem>& item : items)
        if (item && item->UnitState()) note(item->Hp(), item->Armor());
    note(VirtualCoinManager::EffectiveCoin(), StorageBoxController::Instance()->Items().size());
}

void NoteNumbers(const FieldItem& item, FightOutcome& outcome) {
    outcome.push_back(WeightManager::GetWeight(&item.Object()));
    for (const EUnitProperty property :
         {EUnitProperty::Atk, EUnitProperty::AttackSpeed, EUnitProperty::AttackRange,
          EUnitProperty::CriHitRate, EUnitProperty::CriHitDamage, EUnitProperty::MaxHp})
        outcome.push_back(item.ReadPropertyValue(property));
}

}  // namespace game
